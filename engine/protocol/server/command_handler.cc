#include "engine/protocol/server/command_handler.h"

#include <fmt/format.h>

#include "engine/protocol/remoting/register_remoting.h"
#include "engine/protocol/server/handlers.h"
#include "engine/protocol/server/request_log.h"
#include "engine/protocol/transport/base_transport.h"
#include "engine/server/session/known_folders.h"
#include "engine/server/session/server_engine.h"
#include "engine/server/session/server_session.h"
#include "engine/server/table/lock_wait.h"
#include "engine/storage/cache/memory_share.h"
#include "engine/storage/file/buffer_manager.h"

namespace nx {

using enum ErrorCode;
using message::RequestLog;

namespace {

// Bytes that messages have taken beyond their share, since their sessions keep others waiting.
// Those others may have the whole share, and keep it until the sessions give up their locks.
std::atomic<uint64_t> beyond_share = 0;

bool KeepsOthersWaiting(TnxSessionID id) {
  std::shared_ptr<TnxAbstractSession> session;
  return TnxAbstractSession::LookupByID(id, session) == kSuccess &&
         LockWait::AnyoneWaitsFor(*session);
}

}  // namespace

TnxServerCommandHandler::TnxServerCommandHandler() {
  RegisterRemoting();
  message::AddHandlers(dispatcher_);
}

void TnxServerCommandHandler::SetServerEngine(TnxBaseServerEngine* engine) {
  if (engine == engine_) return;
  CheckInactive();
  if (TnxBaseServerEngine* const old = engine_) UnlinkComponent(*old);
  engine_ = engine;
  if (engine != nullptr) LinkComponent(*engine);
}

void TnxServerCommandHandler::SetAllowAnyFolder(bool allow) {
  if (allow == allow_any_folder_) return;
  CheckInactive();
  allow_any_folder_ = allow;
}

void TnxServerCommandHandler::SetNeededAlias(std::string alias) {
  if (alias == needed_alias_) return;
  CheckInactive();
  needed_alias_ = std::move(alias);
}

bool TnxServerCommandHandler::DependsOn(const TnxStateComponent& other) const {
  return &other == engine_;
}

void TnxServerCommandHandler::RemoveDependent(TnxComponent& other) {
  if (&other == engine_) engine_ = nullptr;
  TnxBaseCommandHandler::RemoveDependent(other);
}

ErrorCode TnxServerCommandHandler::bchAddSession(TnxBaseTransport& transport, const Login& login,
                                                 TnxSessionID& session, int32_t& server_version) {
  lcLog(fmt::format("AddSession\n{}\n{}\n{}", RequestLog::Line("UserID", login.user_name),
                    RequestLog::Line("Timeout", std::to_string(login.timeout)),
                    RequestLog::Line("ClientVers", std::to_string(login.client_version))));
  session = 0;
  server_version = nxEngineVersion;
  ErrorCode code = kNoServerEngine;
  if (TnxBaseServerEngine* const engine = engine_) {
    std::shared_ptr<TnxAbstractSession> opened;
    code = engine->SessionOpenEx(opened, login);
    if (code == kSuccess) {
      // The sessions of an engine elsewhere are guarded by the server there.
      auto* const here = dynamic_cast<TnxServerSession*>(opened.get());
      if (here != nullptr && !allow_any_folder_) KnownFolders::Guard(*here, needed_alias_);
      server_version = opened->ServerVersion();
      session = opened->ID();
      NotifyAddSession(transport, login.user_name, opened->MinVersion(), session);
    }
  }
  lcLog(RequestLog::ResultLine(code));
  return code;
}

ErrorCode TnxServerCommandHandler::ForSession(std::string_view action, TnxSessionID id,
                                              FunctionRef<void(TnxAbstractSession&)> work) {
  lcLog(fmt::format("{}\n{}", action, RequestLog::Line("SessionID", fmt::format("{:X}", id))));
  ErrorCode code = engine_ == nullptr ? kNoServerEngine : kSuccess;
  if (code == kSuccess) {
    try {
      std::shared_ptr<TnxAbstractSession> session;
      code = TnxAbstractSession::LookupByID(id, session);
      if (code == kSuccess) work(*session);
    } catch (const std::exception&) {
      code = kInvalidHandle;
    }
  }
  lcLog(RequestLog::ResultLine(code));
  return code;
}

// A session that has failed is closed also while a call runs in it, or is called off.
ErrorCode TnxServerCommandHandler::RemoveSession(TnxBaseTransport& transport,
                                                 TnxSessionID session) {
  return ForSession("RemoveSession", session, [&](TnxAbstractSession& removed) {
    NotifyRemoveSession(transport, session, removed.MinVersion());
    removed.Failed(/*permanent=*/true);
    nxCheckErrorCode(removed.Close());
  });
}

void TnxServerCommandHandler::SessionFailed(TnxBaseTransport& transport, TnxSessionID session) {
  (void)ForSession("SessionFailed", session, [&](TnxAbstractSession& failed) {
    NotifySessionFailed(transport, session, nxEngineVersion);
    failed.Failed(/*permanent=*/true);
  });
}

std::optional<Answer> TnxServerCommandHandler::ProcessMessage(const TnxDataMessage& message) {
  std::optional<Answer> answer =
      dispatcher_.Process({.session = message.session_id,
                           .number = message.msg_id,
                           .body = message.data,
                           .log = EventLogEnabled() ? EventLog() : nullptr});
  return answer ? std::move(answer) : TnxBaseCommandHandler::ProcessMessage(message);
}

std::optional<std::shared_ptr<void>> TnxServerCommandHandler::TakeMemory(TnxSessionID session,
                                                                         uint64_t bytes,
                                                                         bool alone) {
  auto* const here = dynamic_cast<TnxServerEngine*>(engine_.load());
  if (here == nullptr) return nullptr;
  TnxBufferManager& manager = here->BufferManager();
  auto share = std::make_shared<MemoryShare>(manager.Cache());
  if (share->Reserve(bytes)) return share;
  if (!alone && !KeepsOthersWaiting(session)) return std::nullopt;
  // The other half is left to queries that begin meanwhile.
  const uint64_t most = manager.AvailableRAM() / 2;
  if (bytes > most) return std::nullopt;
  if (alone) return nullptr;
  const bool too_much = (beyond_share += bytes) > most;
  std::shared_ptr<void> taken(nullptr, [bytes](void*) { beyond_share -= bytes; });
  if (too_much) return std::nullopt;
  return taken;
}

Guid TnxServerCommandHandler::GetServerGuid() const {
  const ReadAccess hold = HoldLinks();
  const TnxBaseServerEngine* const engine = engine_;
  return engine == nullptr ? Guid() : engine->ServerGuid();
}

std::string TnxServerCommandHandler::GetServerName() const {
  const ReadAccess hold = HoldLinks();
  const TnxBaseServerEngine* const engine = engine_;
  return engine == nullptr ? std::string() : engine->ServerName();
}

}  // namespace nx
