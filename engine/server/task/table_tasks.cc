#include "engine/server/task/table_tasks.h"

#include <fmt/format.h>

#include "engine/server/folder/server_folder.h"
#include "engine/server/table/table_in_use.h"
#include "engine/server/task/recovery.h"
#include "engine/server/task/server_task_info.h"
#include "engine/server/task/table_copy.h"

namespace nx {
namespace {

using enum TnxEngineAction;
using enum TnxOpenMode;
using Table = InxTableTasks::Table;

// Asks the extenders of the folder, then those of the database.
template <typename... Arguments>
void AskForChange(const Table& table, TnxEngineAction action, Arguments... arguments) {
  table.database.CheckWritable();
  table.database.Folder().NotifyBefore(action, table.name, arguments...);
  table.database.NotifyBefore(action, table.name, arguments...);
}

void CheckOutermost(const Table& table) {
  if (table.name.find(':') != std::string_view::npos)
    throw EnxBaseException(ErrorCode::kInvalidParameter);
}

// Opens the table exclusively, once no snapshot needs its old blocks.
TaskTable OpenUnwatched(TnxServerDatabase& database, const Table& table) {
  database.Folder().Tables().AwaitSnapshots(table.name);
  TaskTable source(database, table.name, table.password, omReadOnly);
  CheckNoSnapshot(source.Root());
  return source;
}

// For a task that puts new files in place of the table's. Whoever may not write the old ones may
// not replace them either: the new ones would be his, and might shut out their former owner.
TaskTable OpenToReplace(TnxServerDatabase& database, const Table& table) {
  TaskTable source = OpenUnwatched(database, table);
  CheckNoOtherTransaction(source.Root(), table.database.asoSession());
  if (source.Root().OpenMode() == omReadOnly) throw EnxServerException(ErrorCode::kTableReadOnly);
  return source;
}

std::unique_ptr<TaskWork> PrepareRestructure(const Table& table,
                                             const TnxDataDictionary& dictionary,
                                             const TnxTableMapperDescriptor& mapper) {
  CheckOutermost(table);
  AskForChange(table, eaTableRestructure, &dictionary, &mapper);
  Owned<TnxServerDatabase> database = table.database.OpenPrivateDatabase();
  if (table.database.ExplicitAllowSystem())
    nxCheckErrorCode(database->esoOptionSet("ALLOWSYSTEMTABLEACCESS", "1"));
  TaskTable source = OpenToReplace(*database, table);
  return std::make_unique<TableReplacement>(std::move(database), std::move(source), dictionary,
                                            mapper, RecordChecks::kAll);
}

int32_t FindIndex(const TnxServerBaseTable& table, std::string_view name, int32_t number) {
  if (!name.empty()) number = table.TableDescriptor().GetIndexFromName(name);
  const TnxSimpleIndicesEngine* indices = table.IndicesEngine();
  if (indices == nullptr || number < 0 || static_cast<uint32_t>(number) >= indices->IndexCount())
    throw EnxBaseException(ErrorCode::kIndexDoesNotExist);
  if (!indices->Index(static_cast<uint32_t>(number)).KeyEngine().SupportsReindex())
    throw EnxBaseException(ErrorCode::kNotSupported, "Rebuilding is not supported for this index");
  return number;
}

// Commits once, so that a failure leaves the old index.
class IndexRebuild final : public TaskWork {
 public:
  IndexRebuild(Owned<TnxServerDatabase> database, TaskTable table, int32_t index)
      : database_(std::move(database)), table_(std::move(table)), index_(index) {}

  [[nodiscard]] uint32_t Total() const override { return table_.RecordCount(); }

  void Execute(TaskProgress& progress) override {
    TransactionLevel level(database_->Context());
    table_.Cursor().stcFillIndex(index_, [&](uint32_t read) { progress.MakeSnapshot(read, 0); });
    const uint32_t count = table_.RecordCount();
    progress.PassPointOfNoReturn();
    level.Commit();
    progress.MakeSnapshot(count, count);
  }

 private:
  Owned<TnxServerDatabase> database_;
  TaskTable table_;
  int32_t index_;
};

class Tasks final : public InxTableTasks {
 public:
  Task Pack(const Table& table) const override {
    AskForChange(table, eaTablePack);
    Owned<TnxServerDatabase> database = table.database.OpenPrivateDatabase();
    TaskTable source = OpenToReplace(*database, table);
    const TnxDataDictionary& dictionary = source.Root().Dictionary();
    TnxTableMapperDescriptor mapper;
    mapper.MapAllTablesAndFieldsByName(dictionary, dictionary, TnxDataLossAction::dlaFail);
    return Start(table, std::make_unique<TableReplacement>(std::move(database), std::move(source),
                                                           dictionary, std::move(mapper),
                                                           RecordChecks::kNone));
  }

  Task Restructure(const Table& table, const TnxDataDictionary& dictionary,
                   const TnxTableMapperDescriptor& mapper) const override {
    return Start(table, PrepareRestructure(table, dictionary, mapper));
  }

  Task Backup(const Table& table, TnxAbstractDatabase& to) const override {
    auto* target = dynamic_cast<TnxServerDatabase*>(&to);
    if (target == nullptr) throw EnxBaseException(ErrorCode::kInvalidParameter);
    if (&target->Session() != &table.database.Session())
      throw EnxBaseException(ErrorCode::kDifferentSessions);
    if (target->Ended()) throw EnxBaseException(ErrorCode::kInvalidHandle);
    if (&target->Folder() == &table.database.Folder())
      throw EnxBaseException(ErrorCode::kSameTable);
    target->CheckWritable();
    table.database.NotifyBefore(eaTableBackup, table.name, &to);
    return Start(table, std::make_unique<TableBackup>(table.database.OpenPrivateDatabase(),
                                                      target->OpenPrivateDatabase(), table.name,
                                                      table.password));
  }

  Task RebuildIndex(const Table& table, std::string_view index_name,
                    int32_t index_id) const override {
    table.database.CheckWritable();
    Owned<TnxServerDatabase> database = table.database.OpenPrivateDatabase();
    TaskTable indexed(*database, table.name, table.password, omReadWrite);
    const int32_t index = FindIndex(indexed.Table(), index_name, index_id);
    AskForChange(table, eaTableRebuildIndex, index);
    return Start(table,
                 std::make_unique<IndexRebuild>(std::move(database), std::move(indexed), index));
  }

  Task Recover(const Table& table) const override {
    CheckOutermost(table);
    table.database.CheckWritable();
    table.database.NotifyBefore(eaTableRecover, table.name);
    Owned<TnxServerDatabase> database = table.database.OpenPrivateDatabase();
    TaskTable source = OpenUnwatched(*database, table);
    return Start(table, std::make_unique<TableRecovery>(std::move(database), std::move(source)));
  }

  // None of the encryption engines keeps a checksum of whole files.
  Task VerifyChecksum(const Table& table, bool raw, bool force_recheck) const override {
    CheckOutermost(table);
    table.database.NotifyBefore(eaTableVerifyChecksum, table.name, &raw, &force_recheck);
    const Owned<TnxServerDatabase> database = table.database.OpenPrivateDatabase();
    const TaskTable source(*database, table.name, table.password, omReadOnly);
    throw EnxBaseException(
        ErrorCode::kNotSupported,
        fmt::format("Table {} is not using an encryption engine that supports file checksums.",
                    table.name));
  }

 private:
  static Task Start(const Table& table, std::unique_ptr<TaskWork> work) {
    return TnxServerTaskInfo::Start(table.database.Session(), std::move(work));
  }
};

}  // namespace

const InxTableTasks& TableTasks() {
  static const Tasks tasks;
  return tasks;
}

void RestructureTable(TnxServerDatabase& database, std::string_view table,
                      const TnxDataDictionary& dictionary, const TnxTableMapperDescriptor& mapper) {
  const std::unique_ptr<TaskWork> work =
      PrepareRestructure({database, table, {}}, dictionary, mapper);
  TaskProgress progress(work->Total());
  work->Execute(progress);
}

}  // namespace nx
