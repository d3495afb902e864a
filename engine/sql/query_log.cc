/*
 * Keeps a table of executed statements. The start of a statement makes an entry, which the caller
 * holds until the end, and both events put that entry in one queue. Each call that queues
 * something then writes the queue from front to back under the mutex, opening the log's own
 * session when there is none. A lock stops the writing and leaves the rest for a later call, while
 * another failure drops only the entry at hand.
 */
#include "engine/sql/query_log.h"

#include <vector>

#include "engine/base/thread/thread_context.h"
#include "engine/base/value/date_time.h"
#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/server/session/server_database.h"
#include "engine/sql/text/passwords.h"

namespace nx {
namespace {

constexpr uint32_t kTimeout = 10'000;
constexpr uint32_t kLastWait = 2'000;
constexpr int32_t kNameLength = 100;

void DescribeLog(TnxDataDictionary& dictionary) {
  using enum TnxFieldType;
  const auto add = [&](std::string_view name, TnxFieldType type, int32_t units, bool required) {
    dictionary.FieldsDescriptor().AddField(name, "",
                                           {.type = type, .units = units, .required = required});
  };
  add("LogID", nxtAutoInc, 10, true);
  add("Finished", nxtBoolean, 0, true);
  add("StartTime", nxtDateTime, 0, true);
  add("EndTime", nxtDateTime, 0, false);
  add("AliasName", nxtWideString, kNameLength, true);
  add("UserName", nxtWideString, kNameLength, false);
  add("Timeout", nxtWord32, 10, false);
  add("ErrorCode", nxtInt32, 0, false);
  add("ErrorString", nxtBlobMemo, 0, false);
  add("Query", nxtBlobMemo, 0, false);
}

// Cuts the name to 100 UTF-16 units, the width of the name columns, so that a long name can't make
// the row fail.
Variant NameValue(std::string_view name) { return Variant(ToUtf16(name).substr(0, kNameLength)); }

// With the queue full, a new entry isn't queued. If that happens at its start, its end may still
// bring it in, and the row is then inserted already finished.
constexpr size_t kMostWaiting = 100'000;

// True if somebody has locked the table or the row, so that a later attempt may succeed.
bool IsLocked(ErrorCode code) {
  using enum ErrorCode;
  return code == kLockTimeout || code == kDeadlock || code == kFileLocked ||
         code == kRecordLocked || code == kRecordLockFailed || code == kExclusiveUseRefused;
}

}  // namespace

// One statement in the log.
struct QueryLog::Entry {
  TnxBaseServerEngine& engine;
  Variant alias;
  Variant user;
  std::u16string text;
  // 0 if the thread has no timeout.
  uint32_t time_left;
  // Taken when the entry is made, not when it is written, so a row that had to wait still shows
  // the real time.
  Variant start = Variant(Now());
  struct Finish {
    ErrorCode code;
    std::u16string message;
    Variant time = Variant(Now());
  };
  std::optional<Finish> finish{};
  // Empty means that the row has yet to be inserted. Write chooses between Insert and Edit by
  // this.
  std::vector<std::byte> bookmark{};  // once the row is in the table
  // Keeps an entry from standing in the queue twice.
  bool waits = false;                 // in the queue
};

void QueryLog::SetPlace(std::string_view path, std::string_view table) {
  const std::lock_guard lock(mutex_);
  CloseSession();
  path_ = path;
  table_name_ = table;
}

QueryLog::Row QueryLog::LogStatementStart(TnxServerDatabase& database,
                                          std::string_view text) noexcept try {
  const uint32_t time_left = GetThreadTimeoutRemaining().value_or(0);
  const auto row = std::make_shared<Entry>(Entry{
      .engine = database.Session().ServerEngine(),
      .alias = NameValue(database.Alias()),
      .user = NameValue(database.Session().UserName()),
      .text = ToUtf16(HidePasswords(text)),
      .time_left = time_left,
  });
  Queue(row);
  return row;
} catch (const std::exception&) {
  // The statement goes on without a log row. LogStatementEnd dereferences its row, so this null
  // must not be passed to it.
  return nullptr;
}

void QueryLog::LogStatementEnd(const Row& row, ErrorCode code, std::string_view message) noexcept {
  IgnoreFailure([&] {
    {
      // Guards the entry against a thread that is just writing the queue. The lock ends before
      // Queue, which takes the same mutex, and a std::mutex can't be locked twice by one thread.
      const std::lock_guard lock(mutex_);
      row->finish = {.code = code, .message = ToUtf16(message)};
    }
    Queue(row);
  });
}

void QueryLog::Queue(const Row& row) {
  const UninterruptedWork uninterrupted;
  const std::lock_guard lock(mutex_);
  // An entry still waiting since its start isn't added again. Its one write then inserts the row
  // with the end already filled in.
  if (!row->waits && queue_.size() < kMostWaiting) {
    queue_.push_back(row);
    row->waits = true;
  }
  WriteQueue();
}

void QueryLog::WriteQueue() noexcept {
  // The entry leaves the queue in the loop's step, so the return below keeps it at the front for
  // the next attempt and the order of the rows is kept.
  for (; !queue_.empty(); queue_.pop_front()) {
    Entry& entry = *queue_.front();
    try {
      Write(entry);
    } catch (const EnxBaseException& error) {
      // Gives up the insert or edit that was begun. There is no table if opening it was what
      // failed.
      if (table_) IgnoreFailure([&] { table_->Cancel(); });
      if (IsLocked(error.Code())) return;
      CloseSession();  // it may have been thrown out
    } catch (const std::exception&) {
      CloseSession();
    }
    entry.waits = false;
  }
}

void QueryLog::Write(Entry& entry) {
  if (!table_) Open(entry.engine);
  // Remembered here because the bookmark is filled in further down.
  const bool is_new = entry.bookmark.empty();
  if (is_new) {
    table_->Insert();
    table_->SetValueByName("AliasName", entry.alias);
    table_->SetValueByName("UserName", entry.user);
    table_->SetValueByName("Finished", Variant(false));
    table_->SetValueByName("StartTime", entry.start);
    table_->SetValueByName("Timeout", Variant(entry.time_left));
    table_->SetBlobFromString("Query", entry.text);
  } else {
    nxCheckErrorCode(cursor_->SetToBookmark(entry.bookmark));
    table_->Edit();
  }
  if (entry.finish) {
    table_->SetValueByName("Finished", Variant(true));
    table_->SetValueByName("EndTime", entry.finish->time);
    table_->SetValueByName("ErrorCode", Variant(static_cast<int32_t>(entry.finish->code)));
    if (!entry.finish->message.empty())
      table_->SetBlobFromString("ErrorString", entry.finish->message);
  }
  table_->Post();
  if (!is_new) return;
  int32_t index = -1;
  nxCheckErrorCode(cursor_->GetIndexID(index));
  // The size of a bookmark depends on the index the cursor uses, so that is asked first.
  entry.bookmark.resize(cursor_->Description()->BookmarkSize(index));
  nxCheckErrorCode(cursor_->GetBookmark(entry.bookmark));
}

// Only here does the log wait for a lock, since no later statement will write the waiting rows.
void QueryLog::Close() noexcept {
  const UninterruptedWork uninterrupted;
  ForceThreadTimeout(kLastWait);
  const std::lock_guard lock(mutex_);
  WriteQueue();
  // Rows that are still locked out after this last wait are given up.
  queue_.clear();
  CloseSession();
}

void QueryLog::Open(TnxBaseServerEngine& engine) {
  using enum TnxOpenMode;
  using enum TnxShareMode;
  nxCheckErrorCode(engine.SessionOpenEx(session_, {.timeout = kTimeout}));
  std::shared_ptr<TnxAbstractDatabase> database;
  nxCheckErrorCode(
      session_->DatabaseOpen(database, "Path", path_, nullptr, omReadWrite, smShared, kTimeout));
  bool exists = false;
  nxCheckErrorCode(database->TableExists(table_name_, "", exists, /*allow_system=*/true));
  if (!exists) {
    TnxDataDictionary dictionary;
    DescribeLog(dictionary);
    nxCheckErrorCode(database->TableBuild(false, table_name_, "", dictionary,
                                          TnxTableScope::tsPersistent, true));
  }
  nxCheckErrorCode(database->CursorOpen(cursor_, table_name_, "", omReadWrite, smShared, kTimeout,
                                        /*allow_system=*/true));
  table_.emplace(cursor_, table_name_, false);
}

void QueryLog::CloseSession() noexcept {
  // From the inside out: the wrapper uses the cursor, and the cursor belongs to the session.
  table_.reset();
  cursor_.reset();
  if (session_) IgnoreFailure([&] { (void)session_->Close(); });
  session_.reset();
}

}  // namespace nx
