#include "engine/sql/result/result_operations.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>
#include <vector>

#include "engine/base/thread/thread_context.h"
#include "engine/server/cursor/table_cursor.h"
#include "engine/sql/result/distinct_rows.h"
#include "engine/sql/result/repetition_filter.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/schema_changes.h"
#include "engine/sql/table/table_definition.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

constexpr uint32_t kRowsBetweenChecks = 4096;

void DropRepetitions(TnxSqlTableProxy& result) {
  RowStore& rows = RowStoreOf(result);
  std::vector<TnxSqlFieldProxy*> columns;
  for (TnxSqlFieldProxy& field : result.Fields()) columns.push_back(&field);
  RepetitionFilter filter(rows.Cache(), std::move(columns));
  DistinctRows seen(result);
  RowStore kept(rows.Cache(), rows.RowLength());
  RowStore::Reader reader(rows);
  std::array<const std::byte*, kMostRows> records;
  std::array<RowNumber, kMostRows> room;
  const RowBatch::Source source{&result, records.data(), nullptr};
  for (uint32_t done = 0; done < rows.Count();) {
    CheckThreadTimeout();
    const RowBatch batch{{&source, 1}, reader.Read(done, true, records)};
    for (const RowNumber row : filter.Pass(batch, batch.Rows(), room))
      if (seen.IsNew(records[row])) std::memcpy(kept.Append(), records[row], rows.RowLength());
    done += batch.count;
  }
  result.SetNullRow();
  rows.Swap(kept);
}

}  // namespace

RowStore& RowStoreOf(const TnxSqlTableProxy& result) { return *result.Cursor().LightRows(); }

TnxSqlRecordCopier RowCopier(const TnxSqlTableProxy& source, const TnxSqlTableProxy& result,
                             BlobCopy blobs) {
  TnxSqlRecordCopier copier(blobs);
  for (const TnxSqlFieldProxy& field : result.Fields())
    copier.AddField(source.GetField(field.Number()), field);
  return copier;
}

void AppendRows(TnxSqlTableProxy& source, TnxSqlTableProxy& result, BlobCopy blobs) {
  TnxSqlRecordCopier copier = RowCopier(source, result, blobs);
  AppendRows(source, copier);
}

void AppendRows(TnxSqlTableProxy& source, TnxSqlRecordCopier& copier) {
  source.Scan([&](const RowBatch& batch) {
    copier.InsertRows(batch, batch.Rows());
    return true;
  });
}

bool ForEachRecord(const TnxSqlTableProxy& result, FunctionRef<bool(const std::byte*)> visit) {
  const RowStore& rows = RowStoreOf(result);
  RowStore::Reader reader(rows);
  for (uint32_t row = 0; row < rows.Count(); ++row) {
    if ((row + 1) % kRowsBetweenChecks == 0) CheckThreadTimeout();
    if (!visit(reader.Row(row))) return false;
  }
  return true;
}

void RewriteRecords(TnxSqlTableProxy& result, FunctionRef<bool(std::byte*)> keep) {
  RowStore& rows = RowStoreOf(result);
  RowStore kept(rows.Cache(), rows.RowLength());
  ForEachRecord(result, [&](const std::byte* record) {
    std::byte* const copy = kept.Append();
    std::memcpy(copy, record, rows.RowLength());
    if (!keep(copy)) kept.RemoveLast();
    return true;
  });
  result.SetNullRow();
  rows.Swap(kept);
}

void KeepRowRange(TnxSqlTableProxy& result, uint64_t skip, uint64_t count) {
  RowStore& rows = RowStoreOf(result);
  if (skip == 0 && count >= rows.Count()) return;
  RowStore kept(rows.Cache(), rows.RowLength());
  RowStore::Reader reader(rows);
  for (uint64_t row = skip; row < rows.Count() && kept.Count() < count; ++row) {
    if (row % kRowsBetweenChecks == 0) CheckThreadTimeout();
    std::memcpy(kept.Append(), reader.Row(static_cast<uint32_t>(row)), rows.RowLength());
  }
  result.SetNullRow();
  rows.Swap(kept);
}

void SortRecords(TnxSqlTableProxy& result, const RowOrder& order) {
  if (RowStoreOf(result).Count() < 2) return;
  result.SetNullRow();
  result.Cursor().stcSortRecords(order);
}

RowOrder OrderByFirstColumns(const TnxSqlTableProxy& result, size_t count) {
  std::vector<RowOrder::Field> fields;
  for (const TnxSqlFieldProxy& field : result.Fields().first(count)) {
    if (IsLargeObjectType(field.GetType())) RaiseLargeObjectInKey(field.GetName());
    fields.push_back({field.Number()});
  }
  return {result.Descriptor(), fields};
}

// Hashing comes first, since it leaves fewer rows to be sorted.
void MakeDistinct(TnxSqlTableProxy& result) {
  const RowOrder order = OrderByFirstColumns(result, result.Fields().size());
  if (RowStoreOf(result).Count() > 1) DropRepetitions(result);
  SortRecords(result, order);
}

bool HasDuplicateRows(TnxSqlTableProxy& result) {
  const std::span<TnxSqlFieldProxy> fields = result.Fields();
  SortRecords(result, OrderByFirstColumns(result, fields.size()));
  DistinctRows seen(result);
  return !ForEachRecord(result, [&](const std::byte* record) {
    const auto is_null = [&](const TnxSqlFieldProxy& field) { return field.Slot().IsNull(record); };
    return std::ranges::any_of(fields, is_null) || seen.IsNew(record);
  });
}

TnxSqlFieldDefList VisibleColumns(const TnxSqlTableProxy& table) {
  TnxSqlFieldDefList columns;
  for (const TnxSqlFieldProxy& field : table.Fields()) {
    if (!field.GetNoClientAccess())
      columns.AddField(ColumnLike(field, std::string(field.GetName())));
  }
  return columns;
}

TnxSqlColumnDef ColumnLike(const TnxSqlFieldProxy& field, std::string name) {
  const bool text = IsCharacterFieldType(field.GetType());
  return {std::move(name), field.GetType(), field.GetUnits(), field.GetDecimals(),
          LocaleDef::Of(text ? field.GetLocaleDescriptor() : nullptr)};
}

}  // namespace nx
