#include "engine/sql/query/ordering.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/sql/plan/access/key_relation.h"
#include "engine/sql/plan/access/output_order.h"
#include "engine/sql/plan/access/row_filter.h"
#include "engine/sql/query/fixed_columns.h"
#include "engine/sql/query/table_exp.h"
#include "engine/sql/result/result_operations.h"
#include "engine/sql/table/table_definition.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

using enum TnxNullBehaviour;

size_t ColumnOf(TnxSqlContext& context, const TnxSqlSELECT& select, const TnxSqlOrderItem& item,
                ResultColumns& columns, bool grouped) {
  if (item.IsNumber()) {
    if (item.column_number < 1 || std::cmp_greater(item.column_number, columns.VisibleCount())) {
      throw EnxInternalSQLException(
          fmt::format("Column index in ORDER BY out of range: {}", item.column_number));
    }
    return static_cast<size_t>(item.column_number - 1);
  }
  if (const auto found = columns.Find(context, *item.column)) return *found;
  if (grouped) {
    RaiseUnknownColumn(item.column->QualifiedName() +
                       ". Beside GROUP BY or an aggregate, ORDER BY takes only what is selected");
  }
  if (select.distinct) {
    throw EnxInternalSQLException(
        "For DISTINCT queries, ORDER BY can list only items present in the selection list");
  }
  return columns.AddHidden(context, *item.column);
}

// True if rows that are equal in the keys before this one are equal in it, too. In "WHERE a.kind =
// 'x' AND b.day = a.day ORDER BY a.kind, a.day, b.day, b.id" that holds for the first and the third
// key.
bool IsDecided(TnxSqlContext& context, const Factors& where, const OrderKey& key,
               std::span<const OrderKey> before) {
  return std::ranges::any_of(where, [&](TnxSqlCondFactor* factor) {
    TnxSqlSimpleExpression* value = FindEqualValue(context, *factor, key);
    if (value == nullptr) return false;
    if (value->GetSteadiness(context) != Steadiness::kRow) return true;
    const std::optional<OrderKey> equal = ForEqualColumn(context, key, *value);
    return equal && std::ranges::any_of(before, [&](const OrderKey& earlier) {
             return earlier.column == equal->column && earlier.ignore_case == key.ignore_case &&
                    CollatorOf(earlier.locale) == CollatorOf(key.locale);
           });
  });
}

}  // namespace

Ordering::Ordering(TnxSqlContext& context, TnxSqlSELECT& select, ResultColumns& columns,
                   bool grouped) {
  if (!select.order_by || SetQuery::EndingIn(context, select) != nullptr) return;
  for (const auto& item : select.order_by->items) {
    const size_t number = ColumnOf(context, select, *item, columns, grouped);
    const ColumnSource source = columns.All()[number].source;
    const bool own = source.field != nullptr && select.Sources().Owns(*source.field);
    Add(context, item->options, number, source, own ? source.field : nullptr);
  }
  FollowIndex();
  DropFixed(context, select);
}

Ordering::Ordering(TnxSqlContext& context, const TnxSqlOrderList& items, TnxSqlTableProxy& result) {
  for (const auto& item : items.items) {
    TnxSqlFieldProxy& field = item->IsNumber() ? result.GetField(item->column_number - 1)
                                               : *result.FieldByName(item->column->column.Text());
    Add(context, item->options, static_cast<size_t>(field.Number()), {&field}, nullptr);
  }
  UseResult(result);
}

void Ordering::Add(TnxSqlContext& context, const OrderOptions& options, size_t number,
                   const ColumnSource& source, const TnxSqlFieldProxy* table_column) {
  const TnxNullBehaviour nulls = options.NullBehaviour();
  const TnxLocaleDescriptor* locale = LocaleOf(context, options.collation, source);
  keys_.push_back({table_column, !options.descending, nulls, options.ignore_case, locale});
  fields_.push_back({.number = static_cast<int32_t>(number),
                     .descending = options.descending,
                     .nulls_last = nulls == nbBottom || (nulls == nbAsAscend && options.descending),
                     .ignore_case = options.ignore_case,
                     .guid_as_text = true,  // as "<" compares them
                     .locale = locale});
  drops_rows_ |= nulls == nbFilterNull || nulls == nbFilterNonNull;
}

// The locale of the item, else that of the column, else that of the database.
const TnxLocaleDescriptor* Ordering::LocaleOf(TnxSqlContext& context, const SqlCollation& collation,
                                              const ColumnSource& source) {
  const TnxSqlColumnDef column = source.Define(context, {});
  if (!IsCharacterFieldType(column.type)) return nullptr;
  if (collation.locale == 0 && !collation.name.Empty())
    throw EnxInternalSQLException("Unknown collation:" + collation.name.Text());
  if (!column.locale && collation.GetLocale() == 0 && !collation.flags) {
    if (databases_ == nullptr) databases_ = Keep({context.Database().Locale()});
    return databases_;
  }
  LocaleDef wanted = column.locale.value_or(LocaleDef{context.Database().Locale()});
  if (collation.GetLocale() != 0) wanted.locale = collation.GetLocale();
  if (collation.flags) wanted.flags = collation.Flags();
  return Keep(wanted);
}

const TnxLocaleDescriptor* Ordering::Keep(const LocaleDef& locale) {
  if (locale.locale == 0) return nullptr;
  TnxLocaleDescriptor& kept =
      *locales_.emplace_back(std::make_unique<TnxLocaleDescriptor>(nullptr));
  kept.SetLocale(locale.locale);
  kept.SetFlags(locale.flags);
  return &kept;
}

// Text without a locale is ordered by its codes, as "<" compares it, if an index has that order. So
// with an index on `name`, a query for the page behind the last one misses nobody:
//
//   SELECT TOP 20 ... WHERE name > ? OR (name = ? AND id > ?) ORDER BY name, id
//
// It doesn't matter which index finds the rows, and whether the index has all columns of the ORDER
// BY or only the first ones.
void Ordering::FollowIndex() {
  if (databases_ == nullptr || keys_.front().column == nullptr) return;
  const TnxSqlTableProxy& table = keys_.front().column->Table();
  std::vector<OrderKey> by_codes;
  for (const OrderKey& key : keys_) {
    if (key.column == nullptr || &key.column->Table() != &table) break;
    by_codes.push_back(key);
    if (key.locale == databases_) by_codes.back().locale = nullptr;
  }
  const auto has_order = [&](const IndexInfo& index) { return SortsValuesAs(index, by_codes); };
  while (!by_codes.empty() && std::ranges::none_of(table.Indices(), has_order)) by_codes.pop_back();
  for (size_t i = 0; i < by_codes.size(); ++i) {
    keys_[i] = by_codes[i];
    fields_[i].locale = by_codes[i].locale;
  }
}

// Removes the items that the WHERE or earlier items fix. So an index on `given` serves "WHERE class
// = 7 ORDER BY class, given", and one on `id` serves "ORDER BY id, name".
void Ordering::DropFixed(TnxSqlContext& context, const TnxSqlSELECT& select) {
  TnxSqlCondExp* const condition = select.Sources().Condition();
  if (drops_rows_ || (condition == nullptr && keys_.size() < 2)) return;
  const Factors where = CommonFactors(TermsOf(condition));
  FixedColumns fixed(context, where, select.Sources().Tables());
  std::vector<size_t> left;
  for (size_t i = 0; i < keys_.size(); ++i) {
    const OrderKey& key = keys_[i];
    const auto is_fixed = [&] {
      return fixed.Has(*key.column) || IsDecided(context, where, key, std::span(keys_).first(i));
    };
    // To order by a large object is an error, which UseResult raises.
    if (key.column == nullptr || key.column->IsBlob() || !is_fixed()) left.push_back(i);
    if (key.column != nullptr) fixed.Fix(*key.column);
  }
  if (left.size() == keys_.size()) return;
  written_ = keys_;
  for (size_t i = 0; i < left.size(); ++i) {
    keys_[i] = keys_[left[i]];
    fields_[i] = fields_[left[i]];
  }
  keys_.resize(left.size());
  fields_.resize(left.size());
}

void Ordering::UseResult(TnxSqlTableProxy& result) {
  result_ = &result;
  if (Empty()) return;
  for (const RowOrder::Field& item : fields_) {
    const TnxSqlFieldProxy& field = result.GetField(item.number);
    if (IsBlobType(field.GetType())) RaiseLargeObjectInKey(field.GetName());
  }
  order_ = RowOrder(result.Descriptor(), fields_);
}

RowOrder Ordering::OrderByFirst(size_t items) const {
  return {result_->Descriptor(), std::span(fields_).first(items)};
}

RowOrder Ordering::OrderOfDistinctRows() const {
  std::vector<RowOrder::Field> fields = fields_;
  for (const TnxSqlFieldProxy& field : result_->Fields()) fields.push_back({field.Number()});
  return {result_->Descriptor(), fields};
}

void Ordering::Sort() const {
  for (size_t i = 0; drops_rows_ && i < keys_.size(); ++i) {
    const TnxNullBehaviour nulls = keys_[i].null_behaviour;
    if (nulls != nbFilterNull && nulls != nbFilterNonNull) continue;
    const FieldSlot& slot = result_->GetField(fields_[i].number).Slot();
    RewriteRecords(*result_, [&](std::byte* record) {
      return slot.IsNull(record) == (nulls == nbFilterNonNull);
    });
  }
  if (!Empty()) SortRecords(*result_, order_);
}

}  // namespace nx
