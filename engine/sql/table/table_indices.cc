#include "engine/sql/table/table_indices.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/locale/code_page.h"
#include "engine/dictionary/descriptor/table_descriptor.h"
#include "engine/dictionary/fulltext/token_key_descriptor.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/record_copier.h"
#include "engine/sql/table/schema_changes.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/tree/sql_error.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

using enum TnxNullBehaviour;

bool HoldsWholeField(const TnxKeyFieldDescriptor& key) {
  using enum TnxFieldType;
  const TnxFieldDescriptor* field = key.GetField();
  if (field == nullptr || key.GetKeyLength() < field->Length() || !key.kfdKeyFieldEngine.empty())
    return false;
  const TnxFieldType type = field->FieldType();
  const TnxLocaleDescriptor* locale = key.UsedLocaleDescriptor();
  const bool has_locale = locale != nullptr && locale->Locale() != 0;
  if (type == nxtWideChar || type == nxtWideString)
    return has_locale || key.UseByteOrderForWideString();
  return !has_locale || !IsCharacterFieldType(type) ||
         &CodePage::For(locale->CompareCodepage()) == &CodePage::For(field->Shape().code_page);
}

// The indices without the temporary ones.
std::span<const IndexInfo> OwnIndices(const TnxSqlTableProxy& table) {
  const TnxMainIndicesDescriptor* indices = table.Descriptor().IndicesDescriptor();
  return table.Indices().first(indices == nullptr ? 0 : static_cast<size_t>(indices->IndexCount()));
}

template <typename Test>
const IndexInfo* FindIndex(std::span<const IndexInfo> indices, Test test) {
  const auto found = std::ranges::find_if(indices, test);
  return found == indices.end() ? nullptr : &*found;
}

bool HoldsWantedRows(const TnxSqlIndexSegmentInfo& segment, IndexWanted wanted) {
  return segment.null_behaviour != (wanted.nulls ? nbFilterNull : nbFilterNonNull);
}

bool ServesColumn(const IndexInfo& index, const TnxSqlFieldProxy& column, IndexWanted wanted) {
  if (index.has_filter || index.segments.empty()) return false;
  const TnxSqlIndexSegmentInfo& first = index.segments.front();
  if (first.field != column.Number() || !HoldsWantedRows(first, wanted)) return false;
  if (wanted.no_locale_text && first.IsCaseSensitiveLocaleText()) return false;
  if (!wanted.ignore_case) return true;
  return first.ignore_case && column.GetLocaleDescriptor() != nullptr &&
         (first.locale == nullptr ? 0 : first.locale->Locale()) == column.GetLocale();
}

// True if one of the key fields after the first leaves rows out of the index, which a search would
// miss then.
bool LeavesRowsOut(std::span<const TnxSqlIndexSegmentInfo> further) {
  return std::ranges::any_of(further,
                             [](const auto& s) { return s.null_behaviour >= nbFilterNull; });
}

void AddIndicesForColumn(std::span<const IndexInfo> indices, const TnxSqlFieldProxy& column,
                         IndexWanted wanted, std::vector<const IndexInfo*>& found) {
  for (const IndexInfo& index : indices) {
    if (!ServesColumn(index, column, wanted)) continue;
    if (!wanted.nulls && index.segments.front().null_behaviour == nbFilterNull) return;
    if (!LeavesRowsOut(std::span(index.segments).subspan(1))) found.push_back(&index);
  }
}

// Whether an index begins with the first two of the fields and has at least as many fields.
bool HasIndexStartingWithColumns(const TnxSqlTableProxy& table, std::span<const int32_t> fields) {
  const auto first = fields.first(std::min<size_t>(fields.size(), 2));
  return std::ranges::any_of(table.Indices(), [&](const IndexInfo& index) {
    return !index.has_filter && index.segments.size() >= fields.size() &&
           std::ranges::equal(std::span(index.segments).first(first.size()), first, {},
                              &TnxSqlIndexSegmentInfo::field);
  });
}

// Makes a result with these columns of all rows and, behind them, the rows' reference numbers.
std::unique_ptr<TnxSqlTableProxy> CopyWithRefNrs(TnxSqlTableProxy& table,
                                                 std::span<const int32_t> fields) {
  const TnxSqlFieldDefList all = table.GetFieldDefList();
  TnxSqlFieldDefList columns;
  for (const int32_t field : fields) columns.AddField(all.GetField(static_cast<size_t>(field)));
  columns.AddField({.name = "$$REC#", .type = TnxFieldType::nxtInt64});
  auto copy = table.Database().CreateResultTable(columns);

  TnxSqlRecordCopier copier;
  for (size_t i = 0; i < fields.size(); ++i)
    copier.AddField(table.GetField(fields[i]), copy->Fields()[i]);
  const FieldSlot ref = copy->Fields().back().Slot();
  table.Scan([&](const RowBatch& batch) {
    std::byte* row = copy->NewRows(batch.count);
    copier.CopyRows(batch, batch.Rows(), row);
    for (uint32_t i = 0; i < batch.count; ++i, row += copy->RecordLength()) {
      Store<RefNr>(row + ref.offset, batch.sources.front().refs[i]);
      ref.SetNull(row, false);
    }
    copy->InsertNewRows(batch.count);
    return true;
  });
  return copy;
}

}  // namespace

bool TnxSqlIndexSegmentInfo::IsCaseSensitiveLocaleText() const {
  return text_key && !ignore_case && locale != nullptr && locale->Locale() != 0;
}

IndexInfo IndexInfo::Of(const TnxIndexDescriptor& descriptor) {
  IndexInfo info{descriptor.Name(),
                 descriptor.ConstraintName(),
                 descriptor.idDups,
                 descriptor.KeyDescriptor().Filter != nullptr,
                 {},
                 &descriptor};
  const auto* key = dynamic_cast<const TnxCompKeyDescriptor*>(&descriptor.KeyDescriptor());
  for (int32_t i = 0; key != nullptr && i < key->KeyFieldCount(); ++i) {
    const TnxKeyFieldDescriptor& field = key->KeyFields(i);
    const auto* text = dynamic_cast<const TnxTextKeyFieldDescriptor*>(&field);
    info.segments.push_back({field.FieldNumber(), field.kfdAscend, text != nullptr,
                             text != nullptr && text->tkfIgnoreCase, field.kfdNullBehaviour,
                             field.UsedLocaleDescriptor(), HoldsWholeField(field)});
  }
  return info;
}

bool IndexInfo::HoldsTokens() const {
  return descriptor != nullptr &&
         &descriptor->KeyDescriptor().GetClass() == &TnxMainIndexTokenKeyDescriptor::kClass;
}

const IndexInfo* GetIndexInfo(const TnxSqlTableProxy& table, std::string_view name) {
  return FindIndex(table.Indices(), [&](const IndexInfo& index) {
    return EqualIgnoringAsciiCase(index.name, name);
  });
}

std::string MakeUniqueIndexName(const TnxSqlTableProxy& table, std::string_view base) {
  for (int number = 0;; ++number) {
    std::string name = fmt::format("{}{}", base, number);
    if (!IndexNameExists(table, name)) return name;
  }
}

std::string GetDefaultIndexName(const TnxSqlTableProxy& table) {
  const TnxMainIndicesDescriptor* indices = table.Descriptor().IndicesDescriptor();
  if (indices == nullptr || indices->DefaultIndex() < 0) return {};
  return indices->IndexDescriptor(indices->DefaultIndex()).Name();
}

bool HasPrimaryKey(const TnxSqlTableProxy& table) {
  const std::string name = GetDefaultIndexName(table);
  return !name.empty() && name != kSequentialAccessIndex;
}

std::string GetConstraintIndexName(const TnxSqlTableProxy& table, std::string_view constraint,
                                   bool missing_allowed) {
  const IndexInfo* found = FindIndex(OwnIndices(table), [&](const IndexInfo& index) {
    return EqualIgnoringAsciiCase(index.constraint_name, constraint);
  });
  if (found != nullptr) return std::string(found->name);
  if (missing_allowed) return {};
  throw EnxBaseException(fmt::format("No such constraint found:\"{}\"", constraint));
}

std::string FindIndexStartingWithColumn(const TnxSqlTableProxy& table, std::string_view column) {
  const TnxSqlFieldProxy* field = table.FieldByName(column);
  if (field == nullptr) throw EnxInternalSQLException(fmt::format("Unknown column:{}", column));
  const IndexInfo* found = FindIndex(OwnIndices(table), [&](const IndexInfo& index) {
    return !index.segments.empty() && index.segments.front().field == field->Number();
  });
  if (found == nullptr) return {};
  return fmt::format("Index: {} - Constraint: {}", found->name, found->constraint_name);
}

std::vector<const IndexInfo*> GetIndexNamesForColumn(const TnxSqlFieldProxy& column,
                                                     IndexWanted wanted) {
  const std::span<const IndexInfo> all = column.Table().Indices();
  const auto own =
      static_cast<size_t>(std::ranges::find(all, nullptr, &IndexInfo::descriptor) - all.begin());
  std::vector<const IndexInfo*> found;
  if (own < all.size()) AddIndicesForColumn(all.subspan(own), column, wanted, found);
  AddIndicesForColumn(all.first(own), column, wanted, found);
  return found;
}

const IndexInfo* FindIndexForFields(const TnxSqlTableProxy& table,
                                    std::span<const int32_t> fields) {
  const auto serves = [](const TnxSqlIndexSegmentInfo& segment, int32_t field) {
    return segment.field == field && !segment.ignore_case;
  };
  return FindIndex(OwnIndices(table), [&](const IndexInfo& index) {
    const std::span segments(index.segments);
    return !index.has_filter && !LeavesRowsOut(segments) && segments.size() >= fields.size() &&
           std::ranges::equal(segments.first(fields.size()), fields, serves);
  });
}

bool HasIndexWithinFields(const TnxSqlTableProxy& table, std::span<const int32_t> fields,
                          bool also_unique_but_for_nulls) {
  const TnxIndexDups most = also_unique_but_for_nulls ? TnxIndexDups::idNull : TnxIndexDups::idNone;
  const auto among_fields = [&](const TnxSqlIndexSegmentInfo& segment) {
    return std::ranges::find(fields, segment.field) != fields.end();
  };
  return std::ranges::any_of(table.Indices(), [&](const IndexInfo& index) {
    return !index.has_filter && index.dups <= most && !index.segments.empty() &&
           std::ranges::all_of(index.segments, among_fields);
  });
}

bool IsWorthTemporaryIndex(const TnxSqlTableProxy& table, std::span<const int32_t> fields) {
  return fields.size() <= 3 && !HasIndexStartingWithColumns(table, fields) &&
         !HasIndexWithinFields(table, fields.first(1), true);
}

bool AddTemporaryIndex(TnxSqlTableProxy& table, std::string_view name,
                       std::span<const int32_t> fields) {
  if (IndexNameExists(table, name)) {
    throw EnxInternalSQLException(
        fmt::format("An index named {} already exists on this table", name));
  }
  table.SetIndex({});
  std::unique_ptr<TnxSqlTableProxy> index = CopyWithRefNrs(table, fields);
  std::vector<std::string> columns;
  for (const int32_t field : fields) columns.emplace_back(table.GetField(field).GetName());
  if (!CreateIndexOnColumns(*index, name, columns)) return false;
  index->SetIndex(name);
  table.temporary_indices_.push_back(std::move(index));
  table.indices_of_ = nullptr;
  return true;
}

}  // namespace nx
