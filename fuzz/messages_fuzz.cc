// Requests of a client, one behind the other, each behind its number and its length in two bytes.
// The bytes 1D F1 FF nn in a body stand for the ID of the client's object nn, which no fuzzer could
// guess.

#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

#include "engine/host/query.h"
#include "engine/interface/abstract_task_info.h"
#include "engine/protocol/server/handlers.h"
#include "engine/server/session/known_folders.h"
#include "engine/server/session/server_session.h"
#include "engine/sql/host/embedded_engine.h"

namespace {

using namespace nx;

constexpr std::array kMark = {std::byte{0x1D}, std::byte{0xF1}, std::byte{0xFF}};

// The request log is formatted, and forgotten.
struct NoLog final : TnxBaseLog {
  void Write(std::string_view, Bytes, const TnxLogInfo&) override {}
};

// A client with an object of each kind, in a store in memory of its own. It reaches no folder.
class Client {
 public:
  explicit Client(TnxBaseServerEngine& engine) : session_(OpenSession(engine)) {
    std::shared_ptr<TnxAbstractDatabase> database;
    std::shared_ptr<TnxAbstractCursor> cursor;
    std::shared_ptr<TnxAbstractStatement> statement;
    std::shared_ptr<TnxAbstractTransContext> context;
    std::shared_ptr<TnxAbstractTaskInfo> task;
    nxCheckErrorCode(session_->DatabaseOpen(database, "Path", "", nullptr, TnxOpenMode::omReadWrite,
                                            TnxShareMode::smShared, kTimeout));
    for (const char* const text :
         {"CREATE TABLE \"##T\" (Id AUTOINC PRIMARY KEY, V VARCHAR(9), B CLOB)",
          "INSERT INTO \"##T\" (V, B) VALUES ('a', 'text'), ('b', NULL)"})
      Query(*database, text).Execute();
    nxCheckErrorCode(database->CursorOpen(cursor, "##T", "", TnxOpenMode::omReadWrite,
                                          TnxShareMode::smShared, kTimeout, true));
    nxCheckErrorCode(cursor->RecordGetNext(TnxLockType::nxltNoLock, {}));
    nxCheckErrorCode(database->StatementAlloc(statement, kTimeout));
    nxCheckErrorCode(session_->TransContextCreate(context, kTimeout));
    nxCheckErrorCode(cursor->GetRecordCountAsync(task));
    ids_ = {database->ID(), cursor->ID(), statement->ID(), context->ID(), task->ID()};
  }

  [[nodiscard]] TnxSessionID Session() const { return session_->ID(); }
  void PutIDs(std::vector<std::byte>& body) const {
    for (auto at = body.begin();; at += 4) {
      at = std::search(at, body.end(), kMark.begin(), kMark.end());
      if (body.end() - at < 4) return;
      Store<Handle>(&*at, ids_[std::to_integer<size_t>(at[3]) % ids_.size()]);
    }
  }

 private:
  static constexpr uint32_t kTimeout = 1000;

  static std::shared_ptr<TnxAbstractSession> OpenSession(TnxBaseServerEngine& engine) {
    std::shared_ptr<TnxAbstractSession> session;
    nxCheckErrorCode(engine.SessionOpenEx(session, {.timeout = kTimeout}));
    KnownFolders::Guard(dynamic_cast<TnxServerSession&>(*session));
    return session;
  }

  Owned<TnxAbstractSession> session_;
  std::array<Handle, 5> ids_{};
};

const message::Dispatcher& Handlers() {
  static message::Dispatcher* const dispatcher = [] {
    auto* const made = new message::Dispatcher;  // kept for the whole run
    message::AddHandlers(*made);
    return made;
  }();
  return *dispatcher;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static auto* const engine = new EmbeddedEngine;  // kept likewise
  NoLog log;
  const Client client(engine->Server());
  Bytes input = std::as_bytes(std::span(data, size));
  while (input.size() >= 4) {
    const auto number = Load<uint16_t>(input, 0);
    const size_t length = std::min<size_t>(Load<uint16_t>(input, 2), input.size() - 4);
    const Bytes sent = input.subspan(4, length);
    std::vector<std::byte> body(sent.begin(), sent.end());
    client.PutIDs(body);
    (void)Handlers().Process({client.Session(), number, body, size % 2 == 0 ? &log : nullptr});
    input = input.subspan(4 + length);
  }
  return 0;
}
