#include "engine/server/task/recovery.h"

#include <algorithm>
#include <cstring>
#include <list>
#include <memory>
#include <optional>

#include "engine/dictionary/rules/validation_engine.h"
#include "engine/storage/fulltext/fulltext_table_engine.h"
#include "engine/storage/index/index_bulk_builder.h"
#include "engine/storage/table/chained_record_engine.h"
#include "engine/storage/table/variable_record_engine.h"

namespace nx {
namespace {

constexpr uint32_t kTimeLimit = 24 * 60 * 60 * 1000;

TnxBaseFile& RecordFile(const TnxServerBaseTable& table) {
  return FileAt(table.Files(), table.TableDescriptor().RecordDescriptor()->FileNumber()).File();
}

// Runs a step, and returns false when it fails because of what the record holds. Other failures are
// thrown, since they would stop every record.
bool Passes(FunctionRef<void()> step) {
  try {
    step();
    return true;
  } catch (const EnxBaseException& error) {
    if (StopsOperation(error)) throw;
    return false;
  }
}

// One of the two tables that take records, together with the record that is inserted next.
class Receiver {
 public:
  Receiver(const TaskTable& table, const TaskTable& source)
      : table_(table),
        source_(source),
        lock_(table.Lock(ContentUse::kChange)),
        transaction_(*table.Database().Transaction()),
        layout_(table.Cursor().Fields().Layout()),
        source_flags_(source.Cursor().Fields().LogicalRecordLength()),
        record_(layout_.record_length),
        counter_(source.Counter()) {}

  [[nodiscard]] const std::byte* Record() const { return record_.data(); }

  // Copies the record and its BLOBs. Returns false if a BLOB can't be read, which is null in the
  // copy.
  bool Take(const std::byte* record) {
    // Tables of different ages have their null flags in different places.
    std::memcpy(record_.data(), record, std::min(source_flags_, layout_.null_flags));
    std::memcpy(&record_[layout_.null_flags], record + source_flags_,
                (layout_.fields.size() + 7) / 8);
    table_.Table().sbtInitRecRev(record_.data());
    bool whole = true;
    for (const int32_t field : table_.Table().BlobFields()) whole &= CopyBlob(field);
    return whole;
  }

  RefNr Add() {
    const BlockScope scope;
    return table_.Table().RecordEngine().AddRecord(transaction_, Record());
  }

  // Takes back Take and, unless `ref` is 0, Add.
  void Drop(RefNr ref) {
    if (ref != 0) {
      const BlockScope scope;
      table_.Table().RecordEngine().DeleteRecord(transaction_, ref);
    }
    for (const int32_t field : table_.Table().BlobFields()) {
      const FieldSlot& slot = layout_[static_cast<size_t>(field)];
      if (!slot.IsNull(Record()))
        table_.Table().BlobEngine()->DeleteBlob(transaction_, Load<RefNr>(slot.Value(Record())));
    }
  }

  // Raises the table's counter above the record's number, so that the counter doesn't give it out
  // again.
  void Count() {
    const int32_t field = table_.Table().AutoIncField();
    if (field < 0) return;
    const FieldSlot& slot = layout_[static_cast<size_t>(field)];
    if (!slot.IsNull(Record())) counter_ = std::max(counter_, Load<uint32_t>(slot.Value(Record())));
  }
  void Finish() { table_.SetCounter(counter_); }

 private:
  bool CopyBlob(int32_t field) {
    const FieldSlot& slot = layout_[static_cast<size_t>(field)];
    const RefNr blob = slot.IsNull(Record()) ? 0 : Load<RefNr>(slot.Value(Record()));
    RefNr copy = 0;
    const bool readable =
        blob == 0 || Passes([&] {
          TransactionLevel level(table_.Database().Context(), {});
          copy = table_.Cursor().Blobs().sbcBlobCopyPrim(source_.Cursor().Blobs(), blob);
          level.Commit();
        });
    Store<RefNr>(&record_[slot.offset], readable ? copy : 0);
    slot.SetNull(record_.data(), !readable || blob == 0);
    return readable;
  }

  const TaskTable& table_;
  const TaskTable& source_;
  const ContentLock lock_;
  TnxServerTransaction& transaction_;
  const RecordLayout layout_;
  const uint32_t source_flags_;
  std::vector<std::byte> record_;
  uint32_t counter_;
};

}  // namespace

// The work on one node. Indices that may refuse a record get their keys one by one; the others are
// built at the end.
class TableRecovery::Salvage {
 public:
  Salvage(const Node& node, TnxServerTransaction& transaction)
      : source_(node.source.Table()),
        transaction_(transaction),
        cursor_(node.recovered.Cursor()),
        validations_(TnxValidationsHandler::CreateFor(cursor_.Fields(), aaServer, &cursor_,
                                                      WithoutSql::kAccept)),
        recovered_(node.recovered, node.source),
        failed_(node.failed, node.source) {
    const TnxServerBaseTable& target = node.recovered.Table();
    const TnxMainIndicesDescriptor* indices = target.TableDescriptor().IndicesDescriptor();
    const BlockScope scope;
    for (int32_t number = 0; indices != nullptr && number < indices->IndexCount(); ++number) {
      const TnxIndexDescriptor& index = indices->IndexDescriptor(number);
      auto& engine = target.IndicesEngine()->Index(static_cast<uint32_t>(number));
      if (index.idDups == TnxIndexDups::idAll ||
          &index.KeyDescriptor().GetClass() == &TnxRefKeyDescriptor::kClass) {
        builder_.AddIndex(transaction, engine);
      } else {
        unique_.push_back({&engine, std::vector<std::byte>(engine.KeyEngine().KeyLength())});
      }
    }
  }

  // Passes over blocks that hold none of the node's records. Called in the order of their numbers.
  //
  // Behind the used blocks may stand records of a transaction that was rolled back, or cut off.
  // They count only if a used block leads there, since then the number of used blocks is damaged.
  void FromBlock(TnxBaseFile& file, TnxBlockNumber number, Bytes block) {
    const TnxBaseRecordEngine& records = source_.RecordEngine();
    if (&file != &RecordFile(source_) ||
        file.Blocks().Format().GetID(block.data(), number) != records.GetRecoverID())
      return;
    const TnxBlockNumber used = file.Blocks().UsedBlocks(nullptr);
    if (number < used) goes_on_ |= Load<TnxBlockNumber>(block, data_block::kNext) >= used;
    if (number >= used && !goes_on_) return;
    records.RecoverIterate(block, number, [&](RefNr ref, const std::byte* record) {
      return Save(record, ref != kCutShort);
    });
  }

  void Finish() {
    // A table in memory can't be damaged, so its records are read in the usual way.
    if (RecordFile(source_).Has(nxfaTemporary))
      source_.RecordEngine().Iterate(&transaction_, [&](RefNr, const std::byte* record) {
        return Save(record, /*whole=*/true);
      });
    builder_.Finalize(transaction_);
    recovered_.Finish();
    failed_.Finish();
  }

 private:
  struct UniqueIndex {
    TnxStaticKeyBstarTreeIndexEngine* engine;
    std::vector<std::byte> key;
    bool holds_key = false;
  };

  TnxRecordIteratorResult Save(const std::byte* record, bool whole) {
    if (whole && Recover(record)) {
      recovered_.Count();
    } else {
      failed_.Take(record);
      failed_.Add();
      failed_.Count();
    }
    return TnxRecordIteratorResult::rirContinue;
  }

  bool Recover(const std::byte* record) {
    const auto validate = [&] { validations_->ValidateRecord(nullptr, recovered_.Record()); };
    const bool valid = recovered_.Take(record) && (validations_ == nullptr || Passes(validate));
    const RefNr ref = valid ? recovered_.Add() : 0;
    const bool has_keys = valid && InsertUniqueKeys(ref);
    const bool has_tokens = has_keys && InsertTokens(ref);
    if (has_keys && !has_tokens) DeleteKeys(unique_, ref);
    if (has_tokens) {
      nxCheckErrorCode(builder_.InsertKey(ref, recovered_.Record()));
    } else {
      recovered_.Drop(ref);
    }
    return has_tokens;
  }

  // Adds the record to the full-text indices, either to all or to none. Called outside a
  // BlockScope, since this may write the words of many records together.
  bool InsertTokens(RefNr ref) {
    const auto insert = [&] {
      cursor_.stcUpdateFulltext(transaction_, nullptr, recovered_.Record(), ref);
    };
    const TnxFulltextTableEngine* const fulltext = cursor_.Table().FulltextEngine();
    if (fulltext == nullptr || !fulltext->MayRefuse()) {
      insert();
      return true;
    }
    return Passes([&] {
      TransactionLevel level(cursor_.ServerDatabase().Context(), {});
      insert();
      level.Commit();
    });
  }

  // Adds the record's keys to the unique indices, either to all or to none.
  bool InsertUniqueKeys(RefNr ref) {
    const BlockScope scope;
    const auto refusing = std::ranges::find_if(unique_, [&](UniqueIndex& index) {
      const ErrorCode built =
          index.engine->KeyEngine().BuildKey(recovered_.Record(), ref, index.key.data());
      index.holds_key = built == ErrorCode::kSuccess &&
                        index.engine->InsertKey(transaction_, index.key.data(), ref);
      return !index.holds_key && built != kNotIndexed;
    });
    if (refusing == unique_.end()) return true;
    DeleteKeys({unique_.begin(), refusing}, ref);
    return false;
  }

  void DeleteKeys(std::span<const UniqueIndex> indices, RefNr ref) {
    const BlockScope scope;
    for (const UniqueIndex& index : indices) {
      if (index.holds_key)
        std::ignore = index.engine->DeleteKey(transaction_, index.key.data(), ref);
    }
  }

  const TnxServerBaseTable& source_;
  TnxServerTransaction& transaction_;
  TnxServerTableCursor& cursor_;
  const std::unique_ptr<TnxValidationsHandler> validations_;
  Receiver recovered_;
  Receiver failed_;
  bool goes_on_ = false;  // behind the used blocks
  std::vector<UniqueIndex> unique_;
  TnxBaseBulkBuilder builder_;
};

TableRecovery::TableRecovery(Owned<TnxServerDatabase> database, TaskTable source)
    : database_(std::move(database)),
      recovered_(*database_, source.Root().NameInScope() + "_Recovered", true,
                 source.Root().Dictionary(), source.Root()),
      failed_(*database_, source.Root().NameInScope() + "_Failed", true,
              *OnlyFieldsOf(source.Root().Dictionary()), source.Root()) {
  nodes_.push_back({std::move(source), recovered_.Open(), failed_.Open()});
  AddInnerNodes(nodes_.front().source.Root().Dictionary(), "");
}

void TableRecovery::AddInnerNodes(const TnxBaseTableDescriptor& table, const std::string& path) {
  for (int32_t number = 0; number < table.TablesDescriptor().TableCount(); ++number) {
    const TnxNestedTableDescriptor& inner = table.TablesDescriptor().TableDescriptor(number);
    const std::string name = path + ':' + inner.Name();
    const Node& root = nodes_.front();
    nodes_.push_back(
        {root.source.Inner(name), root.recovered.Inner(name), root.failed.Inner(name)});
    AddInnerNodes(inner, name);
  }
}

std::vector<TnxBaseFile*> TableRecovery::FilesWithRecords() const {
  std::vector<TnxBaseFile*> files;
  for (const TnxBlockAccess* access : nodes_.front().source.Table().Files()) {
    const auto lives_there = [&](const Node& node) {
      return &RecordFile(node.source.Table()) == &access->File();
    };
    if (std::ranges::any_of(nodes_, lives_there)) files.push_back(&access->File());
  }
  return files;
}

uint32_t TableRecovery::Total() const {
  uint32_t blocks = 0;
  for (const TnxBaseFile* file : FilesWithRecords()) blocks += file->PhysicalBlockCount();
  return blocks;
}

void TableRecovery::Execute(TaskProgress& progress) {
  ForceThreadTimeout(kTimeLimit);
  TransactionLevel level(database_->Context(), {});
  nodes_.front().recovered.CopyStreamsFrom(nodes_.front().source, TaskTable::Damaged::kSkip);
  std::list<Salvage> salvages;
  for (const Node& node : nodes_) salvages.emplace_back(node, level.Transaction());

  uint32_t blocks = 0;
  uint32_t readable = 0;
  for (TnxBaseFile* file : FilesWithRecords()) {
    file->IterateBlocks([&](TnxBlockNumber number, Bytes block) {
      if (!block.empty()) {
        ++readable;
        for (Salvage& salvage : salvages) salvage.FromBlock(*file, number, block);
      }
      progress.MakeSnapshot(++blocks, readable);
      return TnxBlockIteratorResult::birContinue;
    });
  }
  for (Salvage& salvage : salvages) salvage.Finish();
  salvages.clear();
  progress.PassPointOfNoReturn();
  level.Commit();
  recovered_.Keep();
  failed_.Keep();
}

}  // namespace nx
