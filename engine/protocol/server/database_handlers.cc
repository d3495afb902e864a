/*
 * Answers the messages that are sent to a database. A handler passes the request's fields to the
 * database, which fills the reply fields of the same message, and the code it returns becomes the
 * code of the answer. Work that runs as a task goes through Start, so that the reply carries the
 * task's ID. AddDatabaseHandlers files the handlers by message number, which has to happen before
 * the first request is processed.
 */
#include "engine/interface/abstract_cursor.h"
#include "engine/interface/abstract_session.h"
#include "engine/interface/abstract_task_info.h"
#include "engine/protocol/message/database_messages.h"
#include "engine/protocol/server/handlers.h"

namespace nx::message {
namespace {

using enum ErrorCode;
using Database = TnxAbstractDatabase;

// Starts a task. Its ID is the reply.
template <typename Work>
ErrorCode Start(Handle& id, Work work) {
  Database::Task task;
  // The ID is taken after the call, because work fills in the task. This happens on failure too:
  // with no task made IdOf gives 0, so a refused start still has a defined ID in its reply.
  const ErrorCode code = work(task);
  id = IdOf(task);
  return code;
}

ErrorCode GetDictionary(Database& database, TableGetDictionary& m) {
  TnxDataDictionary dictionary;
  const ErrorCode code = database.TableGetDictionary(m.table.name, m.table.password, dictionary);
  // The session's MinVersion picks the format, so that an older client can read the bytes. On
  // failure nothing is written, and the client gets the code without a dictionary.
  if (code == kSuccess) dictionary.WriteToStream(m.dictionary, database.Session().MinVersion());
  return code;
}

ErrorCode Backup(Database& database, TableBackup& m) {
  std::shared_ptr<Database> target;
  const ErrorCode found =
      TnxAbstractServerObject::LookupByID(database.Session().ID(), m.target, target);
  if (found != kSuccess) return found;
  // Start runs the lambda before it returns, so its references to target and m stay valid
  // throughout. The local pointer keeps the target alive during the call.
  return Start(m.task, [&](Database::Task& task) {
    return database.TableBackup(m.table.name, m.table.password, *target, task);
  });
}

ErrorCode Open(Database& database, CursorOpen& m) {
  std::shared_ptr<TnxAbstractCursor> made;
  ErrorCode code = database.CursorOpen(made, m.table.name, m.table.password, m.open_mode,
                                       m.share_mode, m.timeout, database.ExplicitAllowSystem());
  if (code != kSuccess) return code;
  // The client learns the cursor's ID only on success. Until Release the cursor is held here, so a
  // failure in between must not leave it open with nobody knowing its ID.
  Opened<TnxAbstractCursor> cursor(made);
  code = cursor->InSession([&] {
    cursor->FileDescription()->WriteToStream(m.dictionary, database.Session().MinVersion());
    return cursor->GetIndexID(m.index);
  });
  if (code == kSuccess) m.cursor = cursor.Release()->ID();
  return code;
}

void AddChanges(Dispatcher& d) {
  // The plus turns the lambda into a plain function pointer. Add deduces the target and message
  // types from that pointer's signature, and deduction doesn't look through a lambda's conversion.
  d.Add(+[](Database& database, TableBuild& m) {
    return database.TableBuild(m.overwrite, m.table.name, m.table.password, *m.dictionary.received,
                               m.scope, database.ExplicitAllowSystem());
  });
  d.Add(+[](Database& database, TableRename& m) {
    return database.TableRename(m.old_name, m.new_name, m.password);
  });
  d.Add(+[](Database& database, TableDelete& m) {
    return database.TableDelete(m.table.name, m.table.password);
  });
  d.Add(+[](Database& database, TableEmpty& m) {
    return database.TableEmpty(m.table.name, m.table.password);
  });
  d.Add(+[](Database& database, TableChangePassword& m) {
    return database.TableChangePassword(m.table.name, m.table.password, m.new_password);
  });
  d.Add(+[](Database& database, TableAddIndex& m) {
    return database.TableAddIndex(m.table.name, m.table.password, *m.index.received, m.new_default);
  });
  d.Add(+[](Database& database, TableDropIndex& m) {
    return database.TableDropIndex(m.table.name, m.table.password, m.index_name, m.index_id);
  });
}

void AddTasks(Dispatcher& d) {
  d.Add(+[](Database& database, TablePack& m) {
    return Start(m.task, [&](Database::Task& task) {
      return database.TablePack(m.table.name, m.table.password, task);
    });
  });
  d.Add(+[](Database& database, TableRebuildIndex& m) {
    return Start(m.task, [&](Database::Task& task) {
      return database.TableRebuildIndex(m.table.name, m.table.password, m.index_name, m.index_id,
                                        task);
    });
  });
  d.Add(+[](Database& database, TableRestructure& m) {
    return Start(m.task, [&](Database::Task& task) {
      return database.TableRestructure(m.table.name, m.table.password, *m.dictionary.received,
                                       *m.mapper.received, database.ExplicitAllowSystem(), task);
    });
  });
  d.Add(+[](Database& database, TableRecover& m) {
    return Start(m.task, [&](Database::Task& task) {
      return database.TableRecover(m.table.name, m.table.password, task);
    });
  });
  // Registered although it does no work: an unregistered number would be answered as unknown,
  // while this reply tells the client which call to use instead.
  d.Add(+[](Database&, OldTableRecover&) {
    return nxSetMessage(kNotSupported,
                        "nxnmDatabaseTableRecover is not supported, use "
                        "nxnmDatabaseTableRecover2 instead");
  });
  d.Add(&Backup);
  d.Add(+[](Database& database, TableVerifyChecksum& m) {
    return Start(m.task, [&](Database::Task& task) {
      return database.TableVerifyChecksum(m.table.name, m.table.password, m.raw, m.force_recheck,
                                          task);
    });
  });
}

void AddQuestions(Dispatcher& d) {
  d.Add(+[](Database& database, TableExists& m) {
    // Both must agree: a message with may_be_system unset asks without system access, even on a
    // database that allows it.
    return database.TableExists(m.table.name, m.table.password, m.exists,
                                m.may_be_system && database.ExplicitAllowSystem());
  });
  d.Add(&GetDictionary);
  d.Add(+[](Database& database, TableGetList& m) { return database.TableGetList(m.list); });
  d.Add(
      +[](Database& database, GetChangedTables& m) { return database.GetChangedTables(m.tables); });
  d.Add(+[](Database& database, TableAutoIncGet& m) {
    return database.TableAutoIncGet(m.table.name, m.table.password, m.value);
  });
  d.Add(+[](Database& database, GetFreespace& m) { return database.GetFreespace(m.free_space); });
  d.Add(+[](Database& database, GetPath& m) { return database.GetPath(m.path); });
}

}  // namespace

void AddDatabaseHandlers(Dispatcher& d) {
  AddChanges(d);
  AddTasks(d);
  AddQuestions(d);
  d.Add(&Open);
}

}  // namespace nx::message
