// What a table cursor does for results: making them, making tables of them, sorting them.

#include <cstring>

#include "engine/server/cursor/table_change.h"
#include "engine/storage/file/buffer_manager.h"
#include "engine/storage/rows/sort_engine.h"

namespace nx {

std::shared_ptr<TnxServerTableCursor> TnxServerTableCursor::CreateResultSet(
    TnxServerDatabase& database, std::shared_ptr<const TnxDataDictionary> dictionary,
    uint32_t timeout) {
  return CreateResultSet(
      database,
      std::make_shared<ResultRows>(database.BufferManager().Cache(), std::move(dictionary)),
      timeout);
}

std::shared_ptr<TnxServerTableCursor> TnxServerTableCursor::CreateResultSet(
    TnxServerDatabase& database, std::shared_ptr<ResultRows> rows, uint32_t timeout) {
  return Make<TnxServerTableCursor>(database, nullptr, std::move(rows), TnxOpenMode::omReadWrite,
                                    timeout);
}

std::unique_ptr<TableUse> TnxServerTableCursor::JoinResult(TnxServerBaseTable& table,
                                                           TnxOpenMode mode) {
  auto use = TableUse::TryJoin(table, Database(), {.open = mode, .ignore_exclusive = true});
  if (use == nullptr) throw EnxServerException(ErrorCode::kExclusiveUseRefused);
  return use;
}

// All that can fail comes first, so that the cursors of a result change over together.
void TnxServerTableCursor::MakeTable() {
  std::unique_ptr<TableUse> first = ServerDatabase().sdCreateUnnamedTable(Dictionary());
  TnxServerBaseTable& table = first->Table();
  ResultRows& result = *Result();
  result.CopyInto(table);
  struct Changeover {
    TnxServerTableCursor& cursor;
    std::unique_ptr<TableUse> use;
    TnxBaseIndexPath path;
  };
  std::vector<Changeover> changeovers;
  for (TnxServerTableCursor* cursor : result.cursors) {
    TnxBaseIndexPath path = cursor->position_.path;
    if (path.IsOnKey()) nxCheckErrorCode(path.SetToRecord(nullptr, result.MovedRow(path.RefNr())));
    auto use = first != nullptr ? std::move(first) : JoinResult(table, cursor->OpenMode());
    changeovers.push_back({*cursor, std::move(use), std::move(path)});
  }
  for (auto& [cursor, use, path] : changeovers) {
    cursor.generation_ = table.Root().DescriptionGeneration();
    cursor.table_.use = std::move(use);
    cursor.content_ = &cursor.table_;
    cursor.position_.path = std::move(path);
  }
  result.Retire();
}

Bytes TnxServerTableCursor::MovedBookmark(Bytes bookmark,
                                          std::array<std::byte, kBookmarkHeader>& room) const {
  const TnxBookmarkHandler without_index;
  BookmarkPlace place;
  if (!WasLight() || IsError(without_index.ReadBookmark(bookmark, place))) return bookmark;
  place.ref = MovedRow(place.ref);
  nxCheckErrorCode(without_index.WriteBookmark(place, room));
  return room;
}

bool TnxServerTableCursor::stcClearLightRows() {
  if (LightRows() == nullptr || Result()->cursors.size() > 1) return false;
  Result()->Clear();
  Result()->linked.clear();
  position_.path.SetToBof();
  return true;
}

ErrorCode TnxServerTableCursor::sbcRenameField(int32_t field, std::string_view name) {
  if (!IsResultSet() || Result()->cursors.size() > 1) return NotSupported("sbcRenameField");
  if (const ErrorCode error = CheckNewFieldName(field, name); IsError(error)) return error;
  if (!IsLight()) {
    TransactionLevel level(ServerDatabase().Context());
    const ContentLock lock(Use(), &level.Transaction(), ContentUse::kChange);
    Use().Root().RenameField(Use(), level.Transaction(), field, name);
    level.Commit();
    return ErrorCode::kSuccess;
  }
  auto renamed = std::make_shared<TnxDataDictionary>();
  renamed->Assign(Dictionary());
  renamed->FieldsDescriptor().FieldDescriptor(field).ChangeName(name);
  renamed->MakeReadOnly();
  ResultRows& result = *Result();
  result.earlier_dictionaries.push_back(std::exchange(result.dictionary, std::move(renamed)));
  return ErrorCode::kSuccess;
}

void TnxServerTableCursor::stcSortRecords(const TnxIndexDescriptor& index) {
  stcSortRecords(RowOrder(TableDescriptor(), index));
}

void TnxServerTableCursor::stcSortRecords(const RowOrder& order) {
  if (RowStore* rows = LightRows()) {
    TnxMergeSortEngine(order).Sort(*rows);
  } else {
    nxCheckErrorCode(TableChange::Run(*this, [&](TnxServerTransaction& transaction) {
      SortTable(order, transaction);
      return ErrorCode::kSuccess;
    }));
  }
  sbcSetToBegin();
}

// The records change their places, so all of them take part, and the indices are built anew.
void TnxServerTableCursor::SortTable(const RowOrder& order, TnxServerTransaction& transaction) {
  TnxBaseRecordEngine& records = Table().RecordEngine();
  RowStore rows(ServerDatabase().BufferManager().Cache(), RecordLength());
  records.IterateBatches(&transaction, {}, [&](RecordBatch& batch) {
    for (const std::byte* record : batch.Records())
      std::memcpy(rows.Append(), record, RecordLength());
    return true;
  });
  TnxMergeSortEngine(order).Sort(rows);

  RowStore::Reader sorted(rows);
  uint32_t next = 0;
  records.ReplaceAllRecords(transaction, [&](std::byte* record) {
    if (next == rows.Count()) return ErrorCode::kEndOfTable;
    std::memcpy(record, sorted.Row(next++), RecordLength());
    return ErrorCode::kSuccess;
  });
  if (next != rows.Count()) throw EnxServerException(ErrorCode::kNoErrorCode);
  for (int32_t index = 0; index < IndexCount(); ++index)
    Table().IndicesEngine()->RebuildIndex(transaction, static_cast<uint32_t>(index));
}

}  // namespace nx
