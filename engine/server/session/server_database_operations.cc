// What a database does for its client: the checks of names, and the frame around the work.

#include <algorithm>
#include <optional>

#include "engine/interface/abstract_cursor.h"
#include "engine/interface/abstract_task_info.h"
#include "engine/interface/names.h"
#include "engine/server/folder/server_folder.h"
#include "engine/server/session/server_database.h"
#include "engine/server/session/server_statement.h"
#include "engine/storage/file/buffer_manager.h"

namespace nx {
namespace {

using enum TnxEngineAction;

// Checks the name of a table that must exist.
ErrorCode CheckTable(std::string_view table, bool allow_system = false) {
  // SystemNames is made from the flag, so a caller that leaves allow_system out gets the treatment
  // for false.
  return CheckTableNamePart(table, Existence::kRequired, SystemNames(allow_system));
}

// The table's error wins when both names are bad. An empty index name passes, because callers hand
// an index_id along with it.
ErrorCode CheckTableAndIndex(std::string_view table, std::string_view index) {
  const ErrorCode check = CheckTableName(table, Existence::kRequired, SystemNames::kRefuse);
  return check != ErrorCode::kSuccess ? check
                                      : nxCheckIdentifier(index, ErrorCode::kInvalidIndexName,
                                                          EmptyNames::kAllow, SystemNames::kAllow);
}

// True for a text that is nothing but a ROLLBACK.
bool IsRollback(std::string_view text) {
  // The match ignores case and surrounding blanks. "rollback work;" loses its final semicolon and
  // matches by its first eight characters, while "ROLLBACK; SELECT 1" still holds a semicolon and
  // is false. A text shorter than the verb can't match, since substr just returns what there is.
  constexpr std::string_view kVerb = "ROLLBACK";
  text = Trim(text);
  if (text.ends_with(';')) text.remove_suffix(1);
  return EqualIgnoringAsciiCase(text.substr(0, kVerb.size()), kVerb) && text.find(';') == text.npos;
}

const InxTableTasks& Tasks() { return *DatabaseServices::Instance().tasks; }

// Through an exclusive cursor, between the notices to the extenders of folder and database.
template <typename... Arguments>
void ChangeIndices(TnxServerDatabase& database, std::string_view table, std::string_view password,
                   FunctionRef<void(InxTableCursor&)> change, TnxEngineAction action,
                   Arguments... arguments) {
  // Comes before the notices, so that on a read-only database no extender hears of a change that
  // won't happen.
  database.CheckWritable();
  // The folder is told first here and last afterwards, so its notices enclose those of the
  // database. An exception from the cursor or from `change` skips both NotifyAfter calls.
  database.Folder().NotifyBefore(action, table, arguments...);
  database.NotifyBefore(action, table, arguments...);
  {
    // The inner block drops this cursor before the NotifyAfter calls, so the extenders are told
    // when this function no longer holds the table exclusively.
    const Owned cursor = database.sdCursorOpen(
        {.table = table, .password = password, .share_mode = TnxShareMode::smExclusive},
        database.Timeout());
    // A cast to a reference throws std::bad_cast, rather than giving null, if the cursor has no
    // InxTableCursor.
    change(dynamic_cast<InxTableCursor&>(*cursor));
  }
  database.NotifyAfter(action, table, arguments...);
  database.Folder().NotifyAfter(action, table, arguments...);
}

}  // namespace

ErrorCode TnxServerDatabase::IfNamed(ErrorCode name_check, FunctionRef<void()> work) {
  // The check was an argument, so it has already run outside the session, and a bad name costs no
  // entry into it.
  return name_check == ErrorCode::kSuccess ? InSession(work) : name_check;
}

ErrorCode TnxServerDatabase::StartTask(ErrorCode name_check, Task& task,
                                       FunctionRef<Task()> start) {
  // Cleared before the name check, so a refused call can't leave the caller with the task of an
  // earlier one.
  task = nullptr;
  return IfNamed(name_check, [&] {
    HandOut(task);
    task = start();
  });
}

ErrorCode TnxServerDatabase::TableBuild(bool overwrite, std::string_view table,
                                        std::string_view password,
                                        const TnxDataDictionary& dictionary, TnxTableScope scope,
                                        bool allow_system) {
  // An enum variable can hold a number beyond its enumerators, for example after a cast from an
  // integer. This test relies on tsTempUnnamed staying the last scope.
  if (scope > TnxTableScope::tsTempUnnamed) return ErrorCode::kInvalidParameter;
  return IfNamed(CheckTableNamePart(table, Existence::kOptional, SystemNames(allow_system)), [&] {
    // CheckValid works on a copy, and sdTableBuild gets the caller's dictionary, so nothing that
    // the check does to `checked` reaches the new table. No result is read here: an invalid
    // dictionary can stop the build only by an exception.
    TnxDataDictionary checked;
    checked.Assign(dictionary);
    checked.CheckValid(/*for_build=*/true);
    sdTableBuild(overwrite, table, password, dictionary, scope);
  });
}

ErrorCode TnxServerDatabase::TableDelete(std::string_view table, std::string_view password) {
  return IfNamed(CheckTable(table), [&] { sdTableDelete(table, password); });
}

ErrorCode TnxServerDatabase::TableEmpty(std::string_view table, std::string_view password) {
  return IfNamed(CheckTable(table), [&] { sdTableEmpty(table, password); });
}

ErrorCode TnxServerDatabase::TableRename(std::string_view old_name, std::string_view new_name,
                                         std::string_view password) {
  ErrorCode check = CheckTable(old_name);
  // The new name is looked at only when the old one passed, so with two bad names the caller gets
  // the error of the old one. The new name may be of a table that doesn't exist yet, but never a
  // system name.
  if (check == ErrorCode::kSuccess)
    check = CheckTableNamePart(new_name, Existence::kOptional, SystemNames::kRefuse);
  return IfNamed(check, [&] { sdTableRename(old_name, new_name, password); });
}

ErrorCode TnxServerDatabase::TableChangePassword(std::string_view table,
                                                 std::string_view old_password,
                                                 std::string_view new_password) {
  return IfNamed(CheckTable(table), [&] {
    // The old password has to open the table before the new one is set. The request keeps its
    // defaults, read-write and shared.
    const Owned cursor = sdCursorOpen({.table = table, .password = old_password}, Timeout());
    // The lambda returns nothing, so an error code of the cursor must become an exception or it
    // would be lost.
    nxCheckErrorCode(cursor->ChangePassword(new_password));
  });
}

ErrorCode TnxServerDatabase::TableAddIndex(std::string_view table, std::string_view password,
                                           const TnxIndexDescriptor& index, bool new_default) {
  return IfNamed(CheckTableName(table, Existence::kRequired, SystemNames::kRefuse), [&] {
    const auto add = [&](InxTableCursor& cursor) { cursor.stcAddIndex(index, new_default); };
    // Extenders get the address of the caller's descriptor and not a copy, so that pointer is good
    // only during the call.
    ChangeIndices(*this, table, password, add, eaTableAddIndex, &index, new_default);
  });
}

ErrorCode TnxServerDatabase::TableDropIndex(std::string_view table, std::string_view password,
                                            std::string_view index_name, int32_t index_id) {
  return IfNamed(CheckTableAndIndex(table, index_name), [&] {
    // Name and number both go to the cursor. CheckTableAndIndex lets an empty name through, so the
    // index can be given by index_id alone.
    const auto drop = [&](InxTableCursor& cursor) { cursor.stcDropIndex(index_name, index_id); };
    ChangeIndices(*this, table, password, drop, eaTableDropIndex, index_name, index_id);
  });
}

ErrorCode TnxServerDatabase::TableExists(std::string_view table, std::string_view password,
                                         bool& exists, bool allow_system) {
  exists = false;
  // An empty name is answered with "doesn't exist" and success, instead of the error that a
  // required name would give.
  if (table.empty()) return ErrorCode::kSuccess;
  return IfNamed(CheckTableName(table, Existence::kRequired, SystemNames(allow_system)), [&] {
    // What an extender writes to `exists` here is overwritten by the next line. What it writes in
    // NotifyAfter stays and is what the caller sees.
    NotifyBefore(eaTableExists, table, &exists);
    exists = sdTableExists(table, password);
    NotifyAfter(eaTableExists, table, &exists);
  });
}

ErrorCode TnxServerDatabase::TableGetDictionary(std::string_view table, std::string_view password,
                                                TnxDataDictionary& dictionary) {
  return IfNamed(CheckTable(table), [&] { sdTableGetDictionary(table, password, dictionary); });
}

ErrorCode TnxServerDatabase::TableGetList(TnxStrings& list) {
  list.clear();
  return InSession([&] { list = sdTableGetList(ExplicitAllowSystem()); });
}

ErrorCode TnxServerDatabase::TableAutoIncGet(std::string_view table, std::string_view password,
                                             uint32_t& value) {
  return IfNamed(CheckTableName(table, Existence::kRequired, SystemNames::kRefuse), [&] {
    // Reading the counter needs no write access, so the table is opened read-only.
    const Owned cursor = sdCursorOpen(
        {.table = table, .password = password, .open_mode = TnxOpenMode::omReadOnly}, Timeout());
    nxCheckErrorCode(cursor->AutoIncGet(value));
  });
}

ErrorCode TnxServerDatabase::GetChangedTables(TnxStrings& tables) {
  return InSession([&] {
    NotifyBefore(eaGetChangedTables, &tables);
    const TnxServerTransaction* const running = Transaction();
    // Taken before the scan, so a change made during it has a higher number and is found next
    // time. A running transaction isn't counted as checked: with its LSN at 50, `now` is 49, and a
    // table whose last change is 50 is reported again by the next call.
    const TnxLSN now = running != nullptr ? running->LSN() - 1 : BufferManager().CurrentLSN();
    // Asks the tables and not the cursors, since other sessions may end a cursor that a statement
    // keeps.
    for (const OpenTables* const open : {&folder_->Tables(), own_tables_.get()}) {
      for (const auto& [open_name, table] : open->All()) {
        if (table->LastChange(running) <= last_check_) continue;
        for (const TableUsers::User& user : table->Users().All()) {
          // Tables of the folder may be in use by other databases too; only those that this
          // database uses are reported. The cast selects the base class whose address is compared.
          if (user.database != static_cast<const TnxAbstractDatabase*>(this)) continue;
          std::string name = user.table->FullName();
          // Several uses of a table give its name once. `tables` isn't cleared at the start, so
          // names that the caller left in it stay and aren't repeated.
          if (std::ranges::find(tables, name) == tables.end()) tables.push_back(std::move(name));
        }
      }
    }
    NotifyAfter(eaGetChangedTables, &tables);
    // Set last: if anything above throws, the next call covers the same span again and no change
    // is missed.
    last_check_ = now;
  });
}

ErrorCode TnxServerDatabase::TablePack(std::string_view table, std::string_view password,
                                       Task& task) {
  return StartTask(CheckTable(table), task, [&] { return Tasks().Pack({*this, table, password}); });
}

ErrorCode TnxServerDatabase::TableBackup(std::string_view table, std::string_view password,
                                         TnxAbstractDatabase& target, Task& task) {
  return StartTask(CheckTable(table), task, [&] {
    // Only the name of the source table was checked here; the target database is passed on as it
    // came.
    return Tasks().Backup({*this, table, password}, target);
  });
}

ErrorCode TnxServerDatabase::TableRebuildIndex(std::string_view table, std::string_view password,
                                               std::string_view index_name, int32_t index_id,
                                               Task& task) {
  return StartTask(CheckTableAndIndex(table, index_name), task, [&] {
    return Tasks().RebuildIndex({*this, table, password}, index_name, index_id);
  });
}

ErrorCode TnxServerDatabase::TableRestructure(std::string_view table, std::string_view password,
                                              const TnxDataDictionary& dictionary,
                                              const TnxTableMapperDescriptor& mapper,
                                              bool allow_system, Task& task) {
  // Of the operations that start a task, this is the only one that lets its caller allow system
  // names.
  return StartTask(CheckTable(table, allow_system), task, [&] {
    return Tasks().Restructure({*this, table, password}, dictionary, mapper);
  });
}

ErrorCode TnxServerDatabase::TableRecover(std::string_view table, std::string_view password,
                                          Task& task) {
  return StartTask(CheckTable(table), task, [&] {
    return Tasks().Recover({*this, table, password});
  });
}

ErrorCode TnxServerDatabase::TableVerifyChecksum(std::string_view table, std::string_view password,
                                                 bool raw, bool force_recheck, Task& task) {
  return StartTask(CheckTable(table), task, [&] {
    return Tasks().VerifyChecksum({*this, table, password}, raw, force_recheck);
  });
}

ErrorCode TnxServerDatabase::CursorOpen(std::shared_ptr<TnxAbstractCursor>& cursor,
                                        std::string_view table, std::string_view password,
                                        TnxOpenMode open_mode, TnxShareMode share_mode,
                                        uint32_t timeout, bool allow_system) {
  cursor = nullptr;
  return IfNamed(CheckTableName(table, Existence::kRequired, SystemNames(allow_system)), [&] {
    HandOut(cursor);
    // Filled by position, so it depends on the order of the fields in CursorRequest. Table and
    // password have the same type, and swapping them there would still compile. The remaining
    // flags stay false.
    cursor = sdCursorOpen({table, password, open_mode, share_mode}, timeout);
  });
}

ErrorCode TnxServerDatabase::StatementAlloc(std::shared_ptr<TnxAbstractStatement>& statement,
                                            uint32_t timeout) {
  statement = nullptr;
  return InSession([&] {
    HandOut(statement);
    statement = sdStatementAlloc(timeout);
  });
}

ErrorCode TnxServerDatabase::StatementExecDirect(const DirectStatement& statement,
                                                 std::shared_ptr<TnxAbstractCursor>& cursor,
                                                 TnxStatementExecDirectPhase& phase) {
  cursor = nullptr;
  // Set before the session is entered, since the handler at the end takes sedAlloc as the sign
  // that no statement has begun.
  phase = TnxStatementExecDirectPhase::sedAlloc;
  const bool rolls_back = IsRollback(statement.text);
  const auto run = [&] {
    return InSessionThrowing(statement.timeout, [&] {
      HandOut(cursor);
      try {
        const KeepThreadTimeout keep;
        std::optional<UninterruptedWork> uninterrupted;
        // Made only for a ROLLBACK. Being declared outside the `if`, it lasts through the
        // allocation and the run of the statement.
        if (rolls_back) uninterrupted.emplace();
        // The Owned temporary holds the statement until RunDirect has returned; a result outlives
        // it through `cursor`.
        return Owned(sdStatementAlloc(statement.timeout))->RunDirect(statement, cursor, phase);
      } catch (...) {
        // With an exec_stream the error is returned as a code from inside the session; without one
        // the exception goes on to the caller.
        if (statement.exec_stream == nullptr) throw;
        return asoConvertException();
      }
    });
  };
  try {
    return run();
  } catch (const EnxBaseException& refusal) {
    // As for TransactionRollback. Only the session refuses before there is a statement.
    const bool refused =
        refusal.Code() == ErrorCode::kTimeout && phase == TnxStatementExecDirectPhase::sedAlloc;
    // A timeout in a later phase may come from the statement itself, so it isn't retried, and
    // neither is anything but a ROLLBACK.
    if (!refused || !rolls_back) throw;
    // Outside the try block, so a second refusal reaches the caller and there are at most two
    // runs.
    return run();  // the cancel is used up
  }
}

ErrorCode TnxServerDatabase::GetFreespace(int64_t& free_space) {
  return InSession([&] {
    FileSystem& disk = FileSystem::Instance();
    const std::string& path = folder_->Path();
    // A folder in memory is sorted out first, so the disk is never asked about such a path. On
    // this error free_space keeps its old value.
    if (TnxServerFolder::IsMemoryPath(path) || !disk.FolderExists(path)) return ErrorCode::kOsError;
    // The division drops the remainder: 2047 from the disk becomes 1.
    free_space = static_cast<int64_t>(disk.FreeSpace(path) / 1024);
    return ErrorCode::kSuccess;
  });
}

ErrorCode TnxServerDatabase::GetPath(std::string& path) {
  // An ended database answers here, before its session or folder is touched.
  if (Ended()) return ErrorCode::kInvalidHandle;
  return Session().BesideSession([&] { path = folder_->Path(); });
}

TnxStrings TnxServerDatabase::GetTablesNeedingPack() {
  TnxStrings tables;
  const auto note = [&](const TnxDataDictionary& dictionary) {
    if (dictionary.RequiresPack()) tables.push_back(dictionary.BaseName());
    return TnxIteratorResult::irContinue;
  };
  // The function returns a list and no error code, so a failure of the session can only be thrown.
  nxCheckErrorCode(InSession(
      [&] { sdIterateDictionaries(note, ExplicitAllowSystem(), /*ignore_errors=*/true); }));
  return tables;
}

HResult TnxServerDatabase::CreateInstance(const InstanceRequest& request,
                                          std::shared_ptr<InxInterface>& instance) {
  instance = nullptr;
  // An object that is to be part of an outer one is refused, as is any other class.
  if (request.class_id != kClassID || request.outer != nullptr) return HResult::E_NOINTERFACE;
  // Shares ownership with the database but points to its interface base, so whoever holds the
  // interface keeps the whole database alive.
  const std::shared_ptr<InxAbstractDatabase31000> self(shared_from_this(), this);
  return nxHandOut(self, request.interface_id, instance);
}

}  // namespace nx
