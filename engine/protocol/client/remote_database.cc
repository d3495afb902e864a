#include "engine/protocol/client/remote_database.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/identifiers.h"
#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/protocol/client/remote_cursor.h"
#include "engine/protocol/client/remote_session.h"
#include "engine/protocol/client/remote_statement.h"
#include "engine/protocol/client/remote_trans_context.h"
#include "engine/protocol/message/database_messages.h"
#include "engine/protocol/message/statement_messages.h"

namespace nx {
namespace {

using enum ErrorCode;
using enum TnxEngineAction;

// Checks the name of a table that must exist.
ErrorCode CheckTable(std::string_view table, bool allow_system = false) {
  return CheckTableNamePart(table, Existence::kRequired, SystemNames(allow_system));
}

ErrorCode CheckTableAndIndex(std::string_view table, std::string_view index) {
  const ErrorCode check = CheckTableName(table, Existence::kRequired, SystemNames::kRefuse);
  return check == kSuccess
             ? nxCheckIdentifier(index, kInvalidIndexName, EmptyNames::kAllow, SystemNames::kAllow)
             : check;
}

}  // namespace

TnxRemoteDatabase::TnxRemoteDatabase(Counterpart counterpart, Handle own_context,
                                     TnxAbstractSession& session, TnxAbstractTransContext* context,
                                     uint32_t timeout)
    : RemoteTimed(std::move(counterpart), session, context, timeout), own_context_(own_context) {}

std::shared_ptr<TnxAbstractTransContext> TnxRemoteDatabase::MakeOwnContext() {
  Counterpart counterpart = Made(std::exchange(own_context_, 0));
  if (counterpart.id == 0) {
    counterpart.id = RemoteID();
    counterpart.kind = ObjectKind::kDatabase;
  }
  return Make<TnxRemoteTransContext>(std::move(counterpart), *this);
}

template <typename... Arguments>
ErrorCode TnxRemoteDatabase::AskIfNamed(ErrorCode name_check, const message::MessageRef& request,
                                        TnxEngineAction action, Arguments... arguments) {
  return name_check == kSuccess ? Ask(request, action, arguments...) : name_check;
}

template <typename Message, typename... Arguments>
ErrorCode TnxRemoteDatabase::StartTask(ErrorCode name_check, Task& task, Message&& request,
                                       TnxEngineAction action, Arguments... arguments) {
  task = nullptr;
  if (name_check != kSuccess) return name_check;
  return InSessionUntimed([&] {
    NotifyBefore(action, arguments...);
    return Start(request, task);
  });
}

template <typename Message>
ErrorCode TnxRemoteDatabase::Start(Message&& request, Task& task) {
  const ErrorCode code = Send(request);
  if (code == kSuccess)
    task = static_cast<TnxRemoteSession&>(Session()).CreateTaskInfo(request.task);
  return code;
}

ErrorCode TnxRemoteDatabase::WithOwnPriority(ErrorCode started, const Task& task) const {
  if (task != nullptr)
    dynamic_cast<InxRemoteObject&>(*task).SetRemoteThreadPriority(RemoteThreadPriority());
  return started;
}

ErrorCode TnxRemoteDatabase::TableBuild(bool overwrite, std::string_view table,
                                        std::string_view password,
                                        const TnxDataDictionary& dictionary, TnxTableScope scope,
                                        bool allow_system) {
  if (const ErrorCode check =
          CheckTableNamePart(table, Existence::kOptional, SystemNames(allow_system));
      check != kSuccess)
    return check;
  return InSessionUntimed([&] {
    TnxDataDictionary checked;
    checked.Assign(dictionary);
    checked.CheckValid(/*for_build=*/true);
    const auto build = [&] {
      return Send(message::TableBuild{overwrite, {table, password}, scope, {&dictionary}});
    };
    return Announced(build, eaTableBuild, overwrite, table, &dictionary, &scope);
  });
}

ErrorCode TnxRemoteDatabase::TableDelete(std::string_view table, std::string_view password) {
  return AskIfNamed(CheckTable(table), message::TableDelete{{table, password}}, eaTableDelete,
                    table);
}

ErrorCode TnxRemoteDatabase::TableEmpty(std::string_view table, std::string_view password) {
  return AskIfNamed(CheckTable(table), message::TableEmpty{{table, password}}, eaTableEmpty, table);
}

ErrorCode TnxRemoteDatabase::TableRename(std::string_view old_name, std::string_view new_name,
                                         std::string_view password) {
  ErrorCode check = CheckTable(old_name);
  if (check == kSuccess)
    check = CheckTableNamePart(new_name, Existence::kOptional, SystemNames::kRefuse);
  return AskIfNamed(check, message::TableRename{old_name, new_name, password}, eaTableRename,
                    old_name, new_name);
}

ErrorCode TnxRemoteDatabase::TableChangePassword(std::string_view table,
                                                 std::string_view old_password,
                                                 std::string_view new_password) {
  const ErrorCode check = CheckTable(table);
  return check == kSuccess ? Ask(message::TableChangePassword{{table, old_password}, new_password})
                           : check;
}

ErrorCode TnxRemoteDatabase::TableAddIndex(std::string_view table, std::string_view password,
                                           const TnxIndexDescriptor& index, bool new_default) {
  return AskIfNamed(CheckTableName(table, Existence::kRequired, SystemNames::kRefuse),
                    message::TableAddIndex{{table, password}, {&index}, new_default},
                    eaTableAddIndex, table, &index, new_default);
}

ErrorCode TnxRemoteDatabase::TableDropIndex(std::string_view table, std::string_view password,
                                            std::string_view index_name, int32_t index_id) {
  return AskIfNamed(CheckTableAndIndex(table, index_name),
                    message::TableDropIndex{{table, password}, index_name, index_id},
                    eaTableDropIndex, table, index_name, index_id);
}

ErrorCode TnxRemoteDatabase::TableExists(std::string_view table, std::string_view password,
                                         bool& exists, bool allow_system) {
  exists = false;
  if (table.empty()) return kSuccess;
  if (const ErrorCode check =
          CheckTableName(table, Existence::kOptional, SystemNames(allow_system));
      check != kSuccess)
    return check;
  return InSessionUntimed([&] {
    const auto ask = [&] {
      return Get(message::TableExists{{table, password}}, &message::TableExists::exists, exists);
    };
    return Announced(ask, eaTableExists, table, &exists);
  });
}

ErrorCode TnxRemoteDatabase::TableGetDictionary(std::string_view table, std::string_view password,
                                                TnxDataDictionary& dictionary) {
  if (const ErrorCode check = CheckTable(table); check != kSuccess) return check;
  return InSessionUntimed([&] {
    const auto get = [&] {
      message::TableGetDictionary reply{{table, password}};
      const ErrorCode code = Send(reply);
      if (code == kSuccess) dictionary.ReadFromStream(reply.dictionary, table);
      return code;
    };
    return Announced(get, eaTableGetDictionary, table, &dictionary);
  });
}

ErrorCode TnxRemoteDatabase::TableGetList(TnxStrings& list) {
  list.clear();
  return InSessionUntimed([&] {
    const auto get = [&] {
      return Get(message::TableGetList{}, &message::TableGetList::list, list);
    };
    return Announced(get, eaTableGetList, &list);
  });
}

ErrorCode TnxRemoteDatabase::TableAutoIncGet(std::string_view table, std::string_view password,
                                             uint32_t& value) {
  if (const ErrorCode check = CheckTableName(table, Existence::kRequired, SystemNames::kRefuse);
      check != kSuccess)
    return check;
  return InSessionUntimed([&] {
    return Get(message::TableAutoIncGet{{table, password}}, &message::TableAutoIncGet::value,
               value);
  });
}

ErrorCode TnxRemoteDatabase::GetChangedTables(TnxStrings& tables) {
  return InSessionUntimed([&] {
    const auto get = [&] {
      message::GetChangedTables reply;
      const ErrorCode code = Send(reply);
      std::ranges::move(reply.tables, std::back_inserter(tables));
      return code;
    };
    return Announced(get, eaGetChangedTables, &tables);
  });
}

ErrorCode TnxRemoteDatabase::TablePack(std::string_view table, std::string_view password,
                                       Task& task) {
  return StartTask(CheckTable(table), task, message::TablePack{{table, password}}, eaTablePack,
                   table);
}

ErrorCode TnxRemoteDatabase::TableBackup(std::string_view table, std::string_view password,
                                         TnxAbstractDatabase& target, Task& task) {
  ErrorCode check = CheckTable(table);
  const auto* const to = dynamic_cast<const TnxRemoteDatabase*>(&target);
  if (check == kSuccess && to == nullptr) check = kInvalidParameter;
  if (check == kSuccess && target.asoSession() != asoSession()) check = kDifferentSessions;
  return StartTask(check, task,
                   message::TableBackup{{table, password}, to == nullptr ? 0 : to->RemoteID()},
                   eaTableBackup, table, &target);
}

ErrorCode TnxRemoteDatabase::TableRebuildIndex(std::string_view table, std::string_view password,
                                               std::string_view index_name, int32_t index_id,
                                               Task& task) {
  return StartTask(CheckTableAndIndex(table, index_name), task,
                   message::TableRebuildIndex{{table, password}, index_name, index_id},
                   eaTableRebuildIndex, table, index_id);
}

ErrorCode TnxRemoteDatabase::TableRestructure(std::string_view table, std::string_view password,
                                              const TnxDataDictionary& dictionary,
                                              const TnxTableMapperDescriptor& mapper,
                                              bool allow_system, Task& task) {
  return WithOwnPriority(
      StartTask(CheckTable(table, allow_system), task,
                message::TableRestructure{{table, password}, {&dictionary}, {&mapper}},
                eaTableRestructure, table, &dictionary, &mapper),
      task);
}

ErrorCode TnxRemoteDatabase::TableRecover(std::string_view table, std::string_view password,
                                          Task& task) {
  return WithOwnPriority(StartTask(CheckTable(table), task,
                                   message::TableRecover{{table, password}}, eaTableRecover, table),
                         task);
}

ErrorCode TnxRemoteDatabase::TableVerifyChecksum(std::string_view table, std::string_view password,
                                                 bool raw, bool force_recheck, Task& task) {
  constexpr int32_t kSince = 30900;
  task = nullptr;
  if (const ErrorCode check = CheckTable(table); check != kSuccess) return check;
  if (link_->ServerVersion() < kSince)
    return nxSetMessage(kIncompatibleVersion, fmt::format("{}\r\nMinimum required Version: 3.09.00",
                                                          kStandardMessageMark));
  return InSessionUntimed([&] {
    NotifyBefore(eaTableVerifyChecksum, table, &raw, &force_recheck);
    const ErrorCode code = WithOwnPriority(
        Start(message::TableVerifyChecksum{{table, password}, raw, force_recheck}, task), task);
    if (code == kSuccess)
      NotifyAfter(eaTableVerifyChecksum, table, &raw, &force_recheck, task.get());
    return code;
  });
}

ErrorCode TnxRemoteDatabase::CursorOpen(std::shared_ptr<TnxAbstractCursor>& cursor,
                                        std::string_view table, std::string_view password,
                                        TnxOpenMode open_mode, TnxShareMode share_mode,
                                        uint32_t timeout, bool allow_system) {
  cursor = nullptr;
  if (const ErrorCode check =
          CheckTableName(table, Existence::kRequired, SystemNames(allow_system));
      check != kSuccess)
    return check;
  return InSessionUntimed([&] {
    message::CursorOpen reply{{table, password}, open_mode, share_mode, timeout};
    const ErrorCode code = Send(reply);
    if (code == kSuccess)
      cursor = Make<TnxRemoteCursor>(Made(reply.cursor), *this, timeout, table, reply.dictionary,
                                     reply.index);
    return code;
  });
}

ErrorCode TnxRemoteDatabase::StatementAlloc(std::shared_ptr<TnxAbstractStatement>& statement,
                                            uint32_t timeout) {
  statement = nullptr;
  return InSessionUntimed([&] {
    message::StatementAlloc reply{timeout};
    const ErrorCode code = Send(reply);
    if (code == kSuccess)
      statement = Make<TnxRemoteStatement>(Made(reply.statement), *this, timeout);
    return code;
  });
}

ErrorCode TnxRemoteDatabase::GetFreespace(int64_t& free_space) {
  return InSessionUntimed(
      [&] { return Get(message::GetFreespace{}, &message::GetFreespace::free_space, free_space); });
}

ErrorCode TnxRemoteDatabase::GetPath(std::string& path) {
  if (Ended()) return kInvalidHandle;
  return Session().BesideSession([&] {
    message::GetPath reply;
    const ErrorCode code = SendBeside(reply);
    if (code == kSuccess) path = std::move(reply.path);
    return code;
  });
}

}  // namespace nx
