#include "engine/protocol/client/remote_session.h"

#include <algorithm>

#include "engine/base/program_info.h"
#include "engine/base/scope_exit.h"
#include "engine/base/text.h"
#include "engine/interface/names.h"
#include "engine/protocol/client/remote_database.h"
#include "engine/protocol/client/remote_engine.h"
#include "engine/protocol/client/remote_task_info.h"
#include "engine/protocol/client/remote_trans_context.h"
#include "engine/protocol/message/session_messages.h"

namespace nx {

using enum ErrorCode;
using enum TnxEngineAction;

TnxRemoteSession::TnxRemoteSession(std::shared_ptr<SessionLink> link, TnxRemoteServerEngine& engine,
                                   const Login& login)
    : RemoteTimed({link, link->Address().id, engine.RemoteThreadPriority()}, engine, login) {}

// Sends a description of this program, which the server shows to users who wait for its locks.
void TnxRemoteSession::Open() {
  RemoteTimed::Open();
  IgnoreFailure([&] { (void)esoOptionSet("_CurrentClientInfo", DescribeProgram()); });
}

void TnxRemoteSession::DoEnd() noexcept {
  IgnoreFailure([&] { link_->Close(Timeout()); });
  TnxAbstractSession::DoEnd();
}

// A cancel goes to the server, which ends the running call. Cancelling the session in this process
// too would also refuse the next call.
void TnxRemoteSession::Failed(bool permanent) {
  if (!permanent)
    return IgnoreFailure([&] { (void)link_->Cancel(Target(), message::SessionFailed{}); });
  IgnoreFailure([&] { link_->GiveUp(Target(), message::SessionFailedPermanent{}); });
  TnxAbstractSession::Failed(/*permanent=*/true);
}

TnxRemoteServerEngine& TnxRemoteSession::Engine() const {
  return static_cast<TnxRemoteServerEngine&>(ServerEngine());
}

ErrorCode TnxRemoteSession::AliasAdd(std::string_view alias, std::string_view path, bool enforce) {
  if (const ErrorCode check = CheckAliasName(alias, Existence::kOptional); check != kSuccess)
    return check;
  const ScopeExit changed([&] { Engine().AliasesChanged(); });
  const auto add = [&] { return SendBeside(message::AliasAdd{alias, path, enforce}); };
  return Beside(add, eaAliasAdd, alias, path, enforce);
}

ErrorCode TnxRemoteSession::AliasDelete(std::string_view alias) {
  if (const ErrorCode check = CheckAliasName(alias, Existence::kRequired); check != kSuccess)
    return check;
  const ScopeExit changed([&] { Engine().AliasesChanged(); });
  const auto remove = [&] { return SendBeside(message::AliasDelete{alias}); };
  return Beside(remove, eaAliasDelete, alias);
}

ErrorCode TnxRemoteSession::AliasModify(std::string_view alias, std::string_view new_name,
                                        std::string_view new_path, bool enforce) {
  if (const ErrorCode check = CheckAliasName(alias, Existence::kRequired); check != kSuccess)
    return check;
  const ScopeExit changed([&] { Engine().AliasesChanged(); });
  const auto modify = [&] {
    return SendBeside(message::AliasModify{alias, new_name, new_path, enforce});
  };
  return Beside(modify, eaAliasModify, alias, new_name, new_path, enforce);
}

std::optional<std::vector<TnxAliasDescriptor>> TnxRemoteSession::CachedAliases() const {
  if (!Engine().CacheAliases()) return std::nullopt;
  const std::lock_guard lock(aliases_mutex_);
  if (!aliases_ || aliases_->generation != Engine().AliasGeneration()) return std::nullopt;
  return aliases_->list;
}

ErrorCode TnxRemoteSession::AliasGetList(std::vector<TnxAliasDescriptor>& list) {
  const auto get = [&] {
    std::optional<std::vector<TnxAliasDescriptor>> aliases = CachedAliases();
    if (!aliases) {
      const uint64_t generation = Engine().AliasGeneration();
      message::AliasGetList reply;
      if (const ErrorCode code = SendBeside(reply); code != kSuccess) return code;
      // Leaves out aliases with names that no call accepts.
      std::erase_if(reply.list, [](const TnxAliasDescriptor& alias) {
        return CheckAliasName(alias.adAlias, Existence::kOptional) != kSuccess;
      });
      aliases = std::move(reply.list);
      if (Engine().CacheAliases()) {
        const std::lock_guard lock(aliases_mutex_);
        aliases_ = {*aliases, generation};
      }
    }
    std::ranges::move(*aliases, std::back_inserter(list));
    return kSuccess;
  };
  return Beside(get, eaAliasGetList, &list);
}

ErrorCode TnxRemoteSession::AliasGetPath(std::string_view alias, std::string& path) {
  if (const ErrorCode check = CheckAliasName(alias, Existence::kRequired); check != kSuccess)
    return check;
  const auto get = [&] {
    path.clear();
    if (const auto aliases = CachedAliases()) {
      const auto known = std::ranges::find_if(*aliases, [&](const TnxAliasDescriptor& other) {
        return EqualIgnoringAsciiCase(other.adAlias, alias);
      });
      if (known == aliases->end()) return kUnknownDatabase;
      path = known->adPath;
      return kSuccess;
    }
    message::AliasGetPath reply{alias};
    const ErrorCode code = SendBeside(reply);
    path = std::move(reply.path);
    return code;
  };
  return Beside(get, eaAliasGetPath, alias, &path);
}

ErrorCode TnxRemoteSession::PasswordAdd(std::string_view password) {
  return Ask(message::PasswordAdd{password});
}

ErrorCode TnxRemoteSession::PasswordRemove(std::string_view password) {
  return Ask(message::PasswordRemove{password});
}

ErrorCode TnxRemoteSession::PasswordRemoveAll() { return Ask(message::PasswordRemoveAll{}); }

ErrorCode TnxRemoteSession::CloseInactiveFolders() {
  return Beside([&] { return SendBeside(message::CloseInactiveFolders{}); },
                eaCloseInactiveFolders);
}

ErrorCode TnxRemoteSession::CloseInactiveTables() {
  return Beside([&] { return SendBeside(message::CloseInactiveTables{}); }, eaCloseInactiveTables);
}

ErrorCode TnxRemoteSession::DatabaseOpen(std::shared_ptr<TnxAbstractDatabase>& database,
                                         std::string_view alias_type, std::string_view alias,
                                         TnxAbstractTransContext* context, TnxOpenMode open_mode,
                                         TnxShareMode share_mode, uint32_t timeout) {
  database = nullptr;
  if (alias_type == "Name")
    if (const ErrorCode check = CheckAliasName(alias, Existence::kRequired); check != kSuccess)
      return check;
  if (context != nullptr && context->asoSession() != this) return kDifferentSessions;
  return BesideSession([&] {
    const Handle shared =
        context == nullptr ? 0 : dynamic_cast<InxRemoteObject&>(*context).RemoteID();
    message::DatabaseOpen reply{alias_type, alias, shared, open_mode, share_mode, timeout};
    const ErrorCode code = SendBeside(reply);
    if (code == kSuccess)
      database =
          Make<TnxRemoteDatabase>(Made(reply.database), reply.own_context, *this, context, timeout);
    return code;
  });
}

ErrorCode TnxRemoteSession::TransContextCreate(std::shared_ptr<TnxAbstractTransContext>& context,
                                               uint32_t timeout) {
  context = nullptr;
  return BesideSession([&] {
    message::TransContextCreate reply{timeout};
    const ErrorCode code = SendBeside(reply);
    if (code == kSuccess)
      context = Make<TnxRemoteTransContext>(Made(reply.context), *this, timeout);
    return code;
  });
}

ErrorCode TnxRemoteSession::GetRegisteredClassList(TnxClassListType type, TnxStrings& list) {
  list.clear();
  const auto get = [&] {
    message::GetRegisteredClassList reply{type};
    const ErrorCode code = SendBeside(reply);
    list = std::move(reply.list);
    return code;
  };
  return Beside(get, eaGetRegisteredClassList, type, &list);
}

std::shared_ptr<TnxAbstractTaskInfo> TnxRemoteSession::CreateTaskInfo(Handle task) {
  return Make<TnxRemoteTaskInfo>(Made(task), *this);
}

}  // namespace nx
