#include "engine/server/task/table_copy.h"

#include <fmt/format.h>

#include <utility>

#include "engine/dictionary/rules/validation_engine.h"
#include "engine/server/folder/server_folder.h"
#include "engine/server/mapping/record_mapper.h"
#include "engine/storage/index/index_bulk_builder.h"

namespace nx {
namespace {

constexpr uint32_t kRecordsPerSnapshot = 10;

// Adds records to an empty table, in its database's transaction, and builds the indices at the end.
class Filler {
 public:
  Filler(const TaskTable& table, RecordChecks checks)
      : table_(table.Table()),
        lock_(table.Lock(ContentUse::kChange)),
        transaction_(*table.Database().Transaction()),
        validations_(checks == RecordChecks::kAll ? table.Cursor().ValidationsHandler() : nullptr),
        cursor_(table.Cursor()) {
    const BlockScope scope;
    if (const TnxSimpleIndicesEngine* indices = table_.IndicesEngine()) {
      for (uint32_t i = 0; i < indices->IndexCount(); ++i)
        builder_.AddIndex(transaction_, indices->Index(i));
    }
  }

  void Add(std::byte* record) {
    if (validations_ != nullptr) validations_->ValidateRecord(nullptr, record);
    table_.sbtInitRecRev(record);
    RefNr ref = 0;
    {
      const BlockScope scope;
      ref = table_.RecordEngine().AddRecord(transaction_, record);
      nxCheckErrorCode(builder_.InsertKey(ref, record));
    }
    cursor_.stcUpdateFulltext(transaction_, nullptr, record, ref);
  }

  void BuildIndices() { builder_.Finalize(transaction_); }

 private:
  const TnxServerBaseTable& table_;
  const ContentLock lock_;
  TnxServerTransaction& transaction_;
  const TnxValidationsHandler* const validations_;
  TnxServerTableCursor& cursor_;
  TnxBaseBulkBuilder builder_;
};

}  // namespace

TableCopy::TableCopy(TaskTable source, TaskTable target, TnxTableMapperDescriptor mapper,
                     RecordChecks checks)
    : mapper_(std::move(mapper)), checks_(checks) {
  AddNode(std::move(source), std::move(target), mapper_, "");
}

void TableCopy::AddNode(TaskTable source, TaskTable target, const TnxTableMapperDescriptor& mapper,
                        const std::string& path) {
  if (mapper.RecordMapper) total_ += source.RecordCount();
  nodes_.push_back({std::move(source), std::move(target),
                    mapper.RecordMapper ? &*mapper.RecordMapper : nullptr});
  for (const TnxTableMapperDescriptor& inner : mapper.TableDescriptor) {
    const std::string from = fmt::format("{}:{}", path, inner.btmdName);
    const bool relative = inner.btmdMapTo.empty() || inner.btmdMapTo.starts_with('.');
    const std::string to = fmt::format("{}:{}", relative ? from : "", inner.btmdMapTo);
    AddNode(nodes_.front().source.Inner(from), nodes_.front().target.Inner(to), inner, from);
  }
}

void TableCopy::Execute(TaskProgress& progress) {
  for (const Node& node : nodes_) {
    TransactionLevel level(node.target.Database().Context(), {});
    if (&node == &nodes_.front())
      node.target.CopyStreamsFrom(node.source, TaskTable::Damaged::kRefuse);
    const uint32_t copied = node.mapper == nullptr ? 0 : CopyRecords(node, progress);
    progress.MakeSnapshot(committed_ + copied, committed_);
    level.Commit();
    committed_ += copied;
    progress.MakeSnapshot(committed_, committed_);
  }
}

uint32_t TableCopy::CopyRecords(const Node& node, TaskProgress& progress) const {
  const ContentLock reading = node.source.Lock(ContentUse::kManyRows);
  TnxRecordMapperEngine mapper(*node.mapper, node.source.Cursor(), node.target.Cursor(),
                               node.source.Counter());
  Filler filler(node.target, checks_);
  const TnxServerBaseTable& source = node.source.Table();
  std::vector<std::byte> record(node.target.Cursor().RecordLength());
  const bool touches_many_blocks =
      !source.BlobFields().empty() || node.target.Table().FulltextEngine() != nullptr;
  uint32_t read = 0;
  source.RecordEngine().IterateBatches(reading.Transaction(), {}, [&](RecordBatch& batch) {
    if (touches_many_blocks) batch.Detach();
    for (const std::byte* old_record : batch.Records()) {
      mapper.MapRecord(old_record, record.data());
      filler.Add(record.data());
      if (++read % kRecordsPerSnapshot == 0) progress.MakeSnapshot(committed_ + read, committed_);
    }
    return true;
  });
  if (node.source.RecordCount() != node.target.RecordCount())
    throw EnxBaseException(ErrorCode::kCorruptFile);
  filler.BuildIndices();
  // A client may have set the table's counter even if no field uses it. A new field without rows
  // keeps its own start.
  const uint32_t counter = mapper.HighAutoInc().value_or(node.source.Counter());
  if (counter != 0) node.target.SetCounter(counter);
  return read;
}

TableReplacement::TableReplacement(Owned<TnxServerDatabase> database, TaskTable source,
                                   const TnxDataDictionary& dictionary,
                                   TnxTableMapperDescriptor mapper, RecordChecks checks)
    : database_(std::move(database)),
      name_(source.Root().NameInScope()),
      built_(*database_, TableFiles::PassingName(), false, dictionary, source.Root()),
      copy_(std::in_place, std::move(source), built_.Open(), std::move(mapper), checks) {}

void TableReplacement::Execute(TaskProgress& progress) {
  try {
    copy_->Execute(progress);
    progress.PassPointOfNoReturn();
    database_->sdTableReplace(name_, built_.Name(), built_.Password(), [&] { copy_.reset(); });
    built_.Keep();
  } catch (const EnxBaseException& error) {
    // The message of a failure gets the name that the table's users know, in place of the copy's.
    std::string message = error.ProcessedErrorString();
    size_t place = message.find(built_.Name());
    if (place == std::string::npos) throw;
    for (; place != std::string::npos; place = message.find(built_.Name(), place + name_.size()))
      message.replace(place, built_.Name().size(), name_);
    throw EnxServerException(error.Code(), message);
  }
}

TableBackup::TableBackup(Owned<TnxServerDatabase> source, Owned<TnxServerDatabase> target,
                         std::string_view table, std::string_view password)
    : source_(std::move(source)),
      target_(std::move(target)),
      snapshot_(source_->Context(), {.snapshot = true}) {
  TaskTable original(*source_, table, password, TnxOpenMode::omReadOnly, TnxShareMode::smShared);
  const TnxServerRootTable& root = original.Root();
  const auto fields = OnlyFieldsOf(root.Dictionary());
  TnxTableMapperDescriptor mapper;
  mapper.MapAllTablesAndFieldsByName(root.Dictionary(), *fields, TnxDataLossAction::dlaFail);
  built_.emplace(*target_, root.NameInScope(), false, *fields, root);
  copy_.emplace(std::move(original), built_->Open(), std::move(mapper), RecordChecks::kNone);
}

void TableBackup::Execute(TaskProgress& progress) {
  copy_->Execute(progress);
  // Closing the copy makes its files durable, so that they can be moved.
  const bool on_disk = copy_->TargetScope() == TnxTableScope::tsPersistent;
  OpenTables& tables = target_->Folder().Tables();
  const auto hold = tables.Take({built_->Name()});
  copy_.reset();
  if (on_disk && tables.Unused(built_->Name())) tables.Close(built_->Name());
  built_->Keep();
}

}  // namespace nx
