// The changes of a table cursor: records, the counter, the password, named streams, indices.

#include <algorithm>
#include <cassert>
#include <cstring>

#include "engine/base/identifiers.h"
#include "engine/server/cursor/blob_handler.h"
#include "engine/server/cursor/record_changer.h"
#include "engine/storage/fulltext/fulltext_table_engine.h"

namespace nx {
namespace {

using namespace record_batch;

// The entries of a batch that a client has sent.
class BatchEntries {
 public:
  BatchEntries(MutableBytes batch, const TnxServerBaseTable& table)
      : batch_(batch), table_(table), record_length_(table.RecordEngine().RecordLength()) {}

  // Every entry has a whole record, and the BLOBs of that stand behind it in the same entry. So
  // nothing that is written into records changes what was checked.
  [[nodiscard]] bool IsSound() const {
    if (batch_.size() < kEntries) return false;
    size_t entry = kEntries;
    for (uint32_t i = Count(); i > 0; --i, entry = Next(entry)) {
      if (!HoldsBlock(entry, batch_.size()) || Load<uint32_t>(batch_, entry) < record_length_)
        return false;
      for (const int32_t field : table_.BlobFields()) {
        const std::optional<size_t> block = BlockOf(entry, field);
        if (block &&
            (table_.BlobEngine() == nullptr || *block < entry + kLengthSize + record_length_ ||
             !HoldsBlock(*block, Next(entry))))
          return false;
      }
    }
    return true;
  }

  [[nodiscard]] uint32_t Count() const { return Load<uint32_t>(batch_, kCount); }
  [[nodiscard]] size_t Next(size_t entry) const {
    return entry + kLengthSize + Load<uint32_t>(batch_, entry);
  }
  [[nodiscard]] std::byte* Record(size_t entry) const { return &batch_[entry + kLengthSize]; }

  // The record's BLOB fields hold offsets in the batch. Stores the BLOBs in the table, and replaces
  // the offsets by their numbers.
  void StoreBlobs(size_t entry, TnxServerTransaction& transaction) const {
    for (const int32_t field : table_.BlobFields()) {
      const std::optional<size_t> block = BlockOf(entry, field);
      if (!block) continue;
      const Bytes content = batch_.subspan(*block + kLengthSize, Load<uint32_t>(batch_, *block));
      RefNr blob = 0;
      if (!content.empty()) {
        blob = table_.BlobEngine()->AddBlob(transaction);
        table_.BlobEngine()->Write(transaction, blob, 0, content);
      }
      SetBlob(table_, Record(entry), field, blob);
    }
  }

 private:
  // True if a length stands at `at`, and that many bytes follow before `end`.
  [[nodiscard]] bool HoldsBlock(size_t at, size_t end) const {
    return Fits(at, kLengthSize, end) && Fits(at + kLengthSize, Load<uint32_t>(batch_, at), end);
  }
  [[nodiscard]] std::optional<size_t> BlockOf(size_t entry, int32_t field) const {
    const std::byte* value =
        table_.TableDescriptor().FieldsDescriptor().GetRecordField(field, Record(entry));
    return value == nullptr ? std::nullopt : std::optional<size_t>(Load<uint32_t>(value));
  }

  const MutableBytes batch_;
  const TnxServerBaseTable& table_;
  const uint32_t record_length_;
};

ErrorCode CheckStreamName(std::string_view name, bool internal) {
  return nxCheckIdentifier(name, ErrorCode::kInvalidName, EmptyNames::kRefuse,
                           SystemNames(internal));
}

}  // namespace

ErrorCode TnxServerTableCursor::sbcRecordInsert(TnxLockType lock, TnxInsertOptions options,
                                                std::byte* record) try {
  generated_auto_inc_ = 0;
  TableChange change(*this);
  ErrorCode error = change.CheckAllowed();
  if (!IsError(error)) error = change.Guard();
  if (IsError(error)) return error;
  if (WasLight()) Result()->RenumberBlobs(Table(), record);
  RecordChanger changer(change);
  change.Begin(changer.NeedsLevel(record));
  return changer.Insert(lock, options, record);
} catch (...) {
  return asoConvertException();
}

ErrorCode TnxServerTableCursor::sbcRecordModify(std::byte* record, bool release_lock) try {
  TableChange change(*this);
  ErrorCode error = change.CheckAllowed();
  if (IsError(error)) return error;
  if (WasLight()) Result()->RenumberBlobs(Table(), record);
  RecordChanger changer(change);
  if (const auto* defaults = DefaultValueHandler()) defaults->SetDefaultValuesModify(record);
  if (!release_lock) error = changer.CheckVisible(record, position_.path.RefNr());
  if (!IsError(error)) error = position_.path.CheckCurrentState();
  if (!IsError(error))
    error = change.LockRecord(position_.path.RefNr(), ErrorCode::kRecordLockFailed);
  if (IsError(error)) return error;
  change.Begin(changer.NeedsLevel());
  error = changer.Modify(record, release_lock);
  if (!IsError(error) && release_lock) change.ReleaseLock();
  return error;
} catch (...) {
  return asoConvertException();
}

ErrorCode TnxServerTableCursor::sbcRecordDelete(std::byte* record) try {
  TableChange change(*this);
  ErrorCode error = change.CheckAllowed();
  if (!IsError(error)) error = Position().path.CheckCurrentState();
  if (!IsError(error)) error = change.LockRecord(position_.path.RefNr(), ErrorCode::kRecordLocked);
  if (IsError(error)) return error;
  RecordChanger changer(change);
  change.Begin();
  error = changer.Delete();
  if (IsError(error)) return error;
  change.ReleaseLock();
  if (record != nullptr) std::memcpy(record, Scratch(), RecordLength());
  return ErrorCode::kSuccess;
} catch (...) {
  return asoConvertException();
}

// An extender or a reference may also answer kRecordDeleted, and means another record. The path
// tells whether this one is gone.
bool TnxServerTableCursor::stcRecordDeleteByRef(RefNr ref) {
  TnxBaseIndexPath& path = Position().path;
  assert(path.IndexEngine() == nullptr);
  path.SetToNumber(MovedRow(ref));
  seen_ = {};
  const ErrorCode error = sbcRecordDelete(nullptr);
  if (error == ErrorCode::kRecordDeleted && path.IsDeleted()) return false;
  nxCheckErrorCode(error);
  return true;
}

void TnxServerTableCursor::stcUpdateFulltext(TnxBaseTransaction& transaction,
                                             const std::byte* old_record,
                                             const std::byte* new_record, RefNr ref) {
  TnxFulltextTableEngine* const fulltext = Table().FulltextEngine();
  if (fulltext == nullptr) return;
  const auto read = [this](RefNr blob, TnxStream& content) {
    const KeepThreadTimeout keep;
    return !IsError(blobs_.ReadWhole(blob, content));
  };
  const auto read_original = [&](RefNr blob, TnxStream& content) {
    const CursorBlobs::ReadingOriginals originals(blobs_);
    return read(blob, content);
  };
  fulltext->UpdateIndex(transaction, *Table().IndicesEngine(), ref, {old_record, read_original},
                        {new_record, read});
}

ErrorCode TnxServerTableCursor::sbcRecordInsertBatch(MutableBytes batch) {
  generated_auto_inc_ = 0;
  TableChange change(*this);
  ErrorCode error = change.CheckAllowed();
  if (IsError(error)) return error;
  const BatchEntries entries(batch, Table());
  error = entries.IsSound() ? change.Guard() : ErrorCode::kInvalidParameter;
  if (IsError(error)) return error;
  RecordChanger changer(change);
  change.PassPointOfNoReturn();
  TnxServerTransaction& transaction = change.Begin();
  size_t entry = kEntries;
  for (uint32_t left = entries.Count(); left > 0; entry = entries.Next(entry)) {
    entries.StoreBlobs(entry, transaction);
    error = changer.InsertOneOfMany({}, entries.Record(entry), RecordChanger::RecordBlobs::kOwn);
    if (IsError(error)) return error;
    if (--left % 100 == 0) CheckThreadTimeout();
  }
  change.Commit();
  return ErrorCode::kSuccess;
}

ErrorCode TnxServerTableCursor::stcRecordInsertAll(MutableBytes records, bool own_level) try {
  generated_auto_inc_ = 0;
  TableChange change(*this);
  ErrorCode error = change.CheckAllowed();
  if (!IsError(error)) error = change.Guard();
  if (IsError(error)) return error;
  RecordChanger changer(change);
  change.Begin(own_level);
  change.PassPointOfNoReturn();
  for (size_t at = 0, length = RecordLength(); at < records.size(); at += length) {
    if (WasLight()) Result()->RenumberBlobs(Table(), &records[at]);
    error = changer.InsertOneOfMany({.ioSetDefault = false}, &records[at],
                                    RecordChanger::RecordBlobs::kToCopy);
    if (IsError(error)) return error;
  }
  change.Commit();
  return ErrorCode::kSuccess;
} catch (...) {
  return asoConvertException();
}

ErrorCode TnxServerTableCursor::sbcDeleteRecords() {
  TableChange change(*this);
  ErrorCode error = change.CheckAllowed();
  if (IsError(error)) return error;
  RecordChanger changer(change);
  change.PassPointOfNoReturn();
  change.Begin();
  sbcSetToBegin();
  for (uint32_t count = 0; stcRecordGetNextUntimed(Scratch()); ++count) {
    error = changer.DeleteOneOfMany(Scratch());
    if (IsError(error)) return error;
    if (count % 500 == 0) CheckThreadTimeout();
  }
  change.Commit();
  return ErrorCode::kSuccess;
}

uint32_t TnxServerTableCursor::sbcAutoIncGet() {
  if (IsLight() && !Fields().HasAutoIncField()) return 0;
  const TnxSimpleAutoIncEngine* counter = Table().AutoIncEngine();
  const Reading reading(*this, ContentUse::kOneRow);
  return counter == nullptr ? 0 : counter->ReadAutoIncValue(reading.Transaction());
}

ErrorCode TnxServerTableCursor::sbcAutoIncSet(uint32_t value) {
  return TableChange::Run(*this, [&](TnxServerTransaction& transaction) {
    if (Table().AutoIncEngine() == nullptr)
      return nxSetMessage(ErrorCode::kNotSupported,
                          "AutoIncSet is only supported for tables with autoinc engines");
    const BlockScope scope;
    Table().AutoIncEngine()->SetAutoIncValue(transaction, value);
    return ErrorCode::kSuccess;
  });
}

ErrorCode TnxServerTableCursor::sbcChangePassword(std::string_view password) {
  return TableChange::Run(*this, [&](TnxServerTransaction& transaction) {
    Use().Root().srtChangePassword(transaction, password);
    return ErrorCode::kSuccess;
  });
}

// Named streams

TnxStrings TnxServerTableCursor::sbcTableStreamGetList(bool internal) {
  const TnxSimpleStreamEngine& streams = Use().Root().StreamEngine();
  const Reading reading(*this);
  TnxStrings names = InScope([&] { return streams.GetNamedStreamList(reading.Transaction()); });
  std::erase_if(names, [&](const auto& name) { return IsError(CheckStreamName(name, internal)); });
  return names;
}

ErrorCode TnxServerTableCursor::sbcTableStreamRead(std::string_view name, TnxMemoryStream& content,
                                                   bool internal) {
  if (const ErrorCode error = CheckStreamName(name, internal); IsError(error)) return error;
  const TnxSimpleStreamEngine& streams = Use().Root().StreamEngine();
  const Reading reading(*this);
  return InScope([&] { return streams.ReadNamedStream(reading.Transaction(), name, content); });
}

ErrorCode TnxServerTableCursor::ChangeStream(
    std::string_view name, bool internal,
    FunctionRef<ErrorCode(TnxSimpleStreamEngine&, TnxBaseTransaction&)> change) {
  if (const ErrorCode error = CheckStreamName(name, internal); IsError(error)) return error;
  // Without its description a table can never be opened again.
  if (EqualIgnoringAsciiCase(name, "DICT")) return ErrorCode::kInvalidName;
  return TableChange::Run(*this, [&](TnxServerTransaction& transaction) {
    return InScope([&] { return change(Use().Root().StreamEngine(), transaction); });
  });
}

ErrorCode TnxServerTableCursor::sbcTableStreamWrite(std::string_view name, Bytes content,
                                                    bool internal) {
  return ChangeStream(name, internal, [&](auto& streams, auto& transaction) {
    streams.WriteNamedStream(transaction, name, content);
    return ErrorCode::kSuccess;
  });
}

ErrorCode TnxServerTableCursor::sbcTableStreamDelete(std::string_view name, bool internal) {
  return ChangeStream(name, internal, [&](auto& streams, auto& transaction) {
    return streams.DeleteNamedStream(transaction, name);
  });
}

// Indices

// Isn't CheckWritable: a table that must be packed first refuses changes of records, but its
// indices can still be changed.
void TnxServerTableCursor::CheckIndicesMayChange() {
  if (Use().OpenMode() == TnxOpenMode::omReadOnly)
    throw EnxServerException(ErrorCode::kTableReadOnly);
  nxCheckErrorCode(TableChange(*this).CheckTransaction());
  if (Dictionary().Version() < 3) throw EnxServerException(ErrorCode::kHigherTableLevelRequired);
}

void TnxServerTableCursor::ChangeIndices(FunctionRef<void(TnxServerTransaction&)> change) {
  TableUse& use = Use();
  TransactionLevel level(ServerDatabase().Context());
  const ContentLock lock(use, &level.Transaction(), ContentUse::kChange);
  change(level.Transaction());
  ServerDatabase().sdStructureChanged(use.Root());
  level.Commit();
}

void TnxServerTableCursor::stcAddIndex(const TnxIndexDescriptor& index, bool new_default) {
  constexpr int32_t kMostIndices = 256;
  CheckIndicesMayChange();
  const TnxBaseTableDescriptor& table = Table().TableDescriptor();
  if (!table.IsIndexDescValid(index)) throw EnxServerException(ErrorCode::kInvalidIndexDescriptor);
  if (table.GetIndexFromName(index.Name()) >= 0) throw EnxServerException(ErrorCode::kIndexExists);
  if (IndexCount() >= kMostIndices) throw EnxServerException(ErrorCode::kTooManyIndices);
  ChangeIndices([&](TnxServerTransaction& transaction) {
    Use().Root().AddIndex(Use(), transaction, index, new_default);
  });
}

void TnxServerTableCursor::stcFillIndex(int32_t number, FunctionRef<void(uint32_t)> progress) {
  nxCheckErrorCode(TableChange::Run(*this, [&](TnxServerTransaction& transaction) {
    if (number < 0 || number >= IndexCount()) return ErrorCode::kIndexDoesNotExist;
    Table().IndicesEngine()->RebuildIndex(transaction, static_cast<uint32_t>(number), progress);
    return ErrorCode::kSuccess;
  }));
}

void TnxServerTableCursor::stcDropIndex(std::string_view index_name, int32_t index_id) {
  CheckIndicesMayChange();
  if (!index_name.empty()) index_id = TableDescriptor().GetIndexFromName(index_name);
  if (IndexCount() == 0) throw EnxServerException(ErrorCode::kTableNotIndexed);
  if (index_id < 0 || index_id >= IndexCount())
    throw EnxServerException(ErrorCode::kIndexDoesNotExist);
  ChangeIndices([&](TnxServerTransaction& transaction) {
    Use().Root().DropIndex(Use(), transaction, index_id);
  });
  SwitchToDefaultIndex();
}

}  // namespace nx
