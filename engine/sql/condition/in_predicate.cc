#include "engine/sql/condition/in_predicate.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <numeric>
#include <utility>

#include "engine/base/thread/thread_context.h"
#include "engine/sql/value/arithmetic.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

constexpr size_t kStepsOfItem = 16;
// The numbers of records lie closer together than this. Marking them costs less than sorting them.
constexpr size_t kDistancePerInteger = 8;

// Sorts pointers to the values, not the values themselves. A deadline may end the sort, which then
// frees its buffer. With millions of values in the buffer, that would take too long.
void Sort(ManyValues& values, const ValueOrder& order) {
  TimeoutPace pace;
  std::vector<Variant*> places(values.items.size());
  std::iota(places.begin(), places.end(), values.items.data());
  std::ranges::stable_sort(places, [&](const Variant* a, const Variant* b) {
    pace.Step();
    return order.CompareVariantValues(*a, *b) < 0;
  });
  ManyValues sorted;
  sorted.items.reserve(places.size());
  for (Variant* const place : places) {
    pace.Step();
    sorted.items.push_back(std::move(*place));
  }
  values = std::move(sorted);
}

// Each integer once, in ascending order. A subquery such as "SELECT pupil FROM marks" may have many
// rows but few different values.
std::vector<int64_t> DifferentIntegers(const std::vector<Variant>& values) {
  TimeoutPace pace;
  std::vector<int64_t> integers;
  integers.reserve(values.size());
  for (const Variant& value : values) {
    pace.Step();
    integers.push_back(value.Get<int64_t>());
  }
  if (integers.empty()) return integers;
  const auto [least, greatest] = std::ranges::minmax(integers);
  const uint64_t distance = static_cast<uint64_t>(greatest) - static_cast<uint64_t>(least);
  if (distance / kDistancePerInteger < integers.size()) {
    std::vector<bool> found(distance + 1);
    for (const int64_t integer : integers) found[static_cast<size_t>(integer - least)] = true;
    integers.clear();
    for (size_t i = 0; i < found.size(); ++i) {
      pace.Step();
      if (found[i]) integers.push_back(least + static_cast<int64_t>(i));
    }
    return integers;
  }
  std::ranges::sort(integers, [&](int64_t a, int64_t b) {
    pace.Step();
    return a < b;
  });
  integers.erase(std::unique(integers.begin(), integers.end()), integers.end());
  return integers;
}

}  // namespace

RowSet TnxSqlIn::Select(TnxSqlContext& context, const RowBatch& batch, const Values& values,
                        RowSet rows, bool wanted, RowList& room) {
  return KeepRows(rows, room, [&](RowNumber row) {
    StandOn(context, batch, row);
    return Contains(context, values.At(row)) == wanted;
  });
}

void ValueSet::Assign(ManyValues values, const Comparer& comparer) {
  comparer_ = comparer;
  values_ = std::move(values);
  integers_.clear();
  texts_.clear();
  std::vector<Variant>& items = values_.items;
  TimeoutPace pace;
  for (Variant& value : items) {
    pace.Step();
    value = Trimmed(value, comparer.trim_right);
  }
  ordered_ = std::ranges::all_of(items, IsText) || std::ranges::none_of(items, IsText);
  if (!ordered_) return;
  if (std::ranges::all_of(items, [](const Variant& value) { return IsInteger(value); })) {
    integers_ = DifferentIntegers(items);
    values_ = ManyValues();
    items.reserve(integers_.size());
    for (const int64_t integer : integers_) items.emplace_back(integer);
    return;
  }
  Sort(values_, comparer.order);
  const auto is_text = [](const Variant& value) { return value.GetKind() == Variant::Kind::kText; };
  if (std::ranges::all_of(items, is_text)) HashTexts();
}

void ValueSet::HashTexts() {
  TimeoutPace pace;
  texts_.reserve(values_.items.size());
  for (const Variant& value : values_.items) {
    pace.Step();
    texts_.emplace_back(comparer_.order.HashText(value.Text()), &value);
  }
  std::ranges::sort(texts_);
}

bool ValueSet::Contains(const Variant& value) const {
  if (!integers_.empty() && IsInteger(value))
    return std::ranges::binary_search(integers_, value.Get<int64_t>());
  if (!texts_.empty() && value.GetKind() == Variant::Kind::kText) return HasText(value.Text());
  const auto equals = [&](const Variant& other) {
    return comparer_.Holds(SqlOperator::kEqual, value, other);
  };
  const std::vector<Variant>& items = values_.items;
  if (!ordered_ || items.empty() || IsText(value) != IsText(items[0]))
    return std::ranges::any_of(items, equals);
  const Variant wanted = Trimmed(value, comparer_.trim_left);
  const auto place = std::ranges::partition_point(items, [&](const Variant& other) {
    return comparer_.order.CompareVariantValues(other, wanted) < 0;
  });
  // A value that is a little less may be equal within the tolerance.
  return (place != items.end() && equals(*place)) ||
         (place != items.begin() && !IsText(value) && equals(*std::prev(place)));
}

RowSet ValueSet::Select(const Values& values, RowSet rows, bool wanted, RowList& room) const {
  if (values.form == ValueForm::kInt64 && !integers_.empty()) {
    return KeepRows(rows, room, [&](RowNumber row) {
      return std::ranges::binary_search(integers_, values.cells[row].integer) == wanted;
    });
  }
  if (!texts_.empty() && StoredTexts::CanRead(values) &&
      (comparer_.trim_left || values.shape.decimals == 0)) {
    return StoredTexts(values).Select(
        rows, room, [&](std::u16string_view text) { return HasText(text) == wanted; });
  }
  if (values.form == ValueForm::kVariant) {
    return KeepRows(rows, room,
                    [&](RowNumber row) { return Contains(values.variants[row]) == wanted; });
  }
  return KeepRows(rows, room, [&](RowNumber row) { return Contains(values.At(row)) == wanted; });
}

bool ValueSet::HasText(std::u16string_view text) const {
  if (comparer_.trim_left) text = TrimTrailingBlanks(text);
  const ValueOrder& order = comparer_.order;
  const auto [first, last] =
      std::ranges::equal_range(texts_, order.HashText(text), {}, &HashedText::first);
  return std::any_of(first, last, [&](const HashedText& one) {
    return order.CompareTexts(text, one.second->Text()) == 0;
  });
}

void TnxSqlInSimple::Stream(RoutineStream& stream) {
  TnxSqlIn::Stream(stream);
  if (list->items.Empty()) RoutineStream::RaiseDamaged();
}

void TnxSqlInSimple::Prepare(TnxSqlContext& context, TnxSqlSimpleExpression& tested) {
  comparers_.clear();
  if (IsCharacterFieldType(tested.GetType(context))) {
    // The first item always has a type. A later NULL has none, but is never compared: any comparer
    // does.
    for (const auto& item : list->items) {
      context.CountSteps(kStepsOfItem);
      comparers_.push_back(item->IsNullLiteral() ? comparers_.front()
                                                 : Comparer(context, tested, *item));
    }
  }
  if (std::ranges::adjacent_find(comparers_, std::not_equal_to()) == comparers_.end())
    comparers_.resize(1);
  steadiness_ = GetComparer() ? SteadinessOfChildren(context, *list) : Steadiness::kRow;
  set_run_ = 0;
}

bool TnxSqlInSimple::Contains(TnxSqlContext& context, const Variant& value) {
  if (steadiness_ != Steadiness::kRow) return SteadyValues(context).Contains(value);
  context.CountSteps(list->items.Count() * kStepsOfItem);
  for (size_t i = 0; i < list->items.Count(); ++i) {
    const Variant other = list->items[i].GetValue(context);
    const Comparer& comparer = comparers_[GetComparer() ? 0 : i];
    if (!other.IsEmptyOrNull() && comparer.Holds(SqlOperator::kEqual, value, other)) return true;
  }
  return false;
}

RowSet TnxSqlInSimple::Select(TnxSqlContext& context, const RowBatch& batch, const Values& values,
                              RowSet rows, bool wanted, RowList& room) {
  if (steadiness_ == Steadiness::kRow)
    return TnxSqlIn::Select(context, batch, values, rows, wanted, room);
  return SteadyValues(context).Select(values, rows, wanted, room);
}

const ValueSet& TnxSqlInSimple::SteadyValues(TnxSqlContext& context) {
  if (set_run_ == context.Run() || (set_run_ != 0 && steadiness_ == Steadiness::kConstant))
    return set_;
  ManyValues values;
  for (const auto& item : list->items) {
    context.CountSteps(kStepsOfItem);
    if (Variant value = item->GetValue(context); !value.IsEmptyOrNull())
      values.items.push_back(std::move(value));
  }
  set_.Assign(std::move(values), *GetComparer());
  set_run_ = context.Run();
  return set_;
}

std::optional<KeyCondition> TnxSqlCPIn::GetKeyRelation(TnxSqlContext& context,
                                                       const TnxSqlTableProxy& table,
                                                       bool follow_functions) {
  const auto use = ColumnOf(context, *tested, table, follow_functions);
  if (use.column == nullptr) return std::nullopt;
  TnxSqlNode* source = operand->GetKeySource(context);
  BindTypes(context);
  if (source == nullptr || operand->negated || !operand->GetComparer()) return std::nullopt;
  return KeyCondition{use.column, SqlOperator::kIn, source, use.same_case, false, use.same_case};
}

void TnxSqlCPIn::Prepare(TnxSqlContext& context) {
  // The first value stands for all. Clients send NULL with any type.
  auto* const simple = FastCast<TnxSqlInSimple>(&*operand);
  auto* const first = simple != nullptr ? &simple->list->items[0] : nullptr;
  if (first == nullptr || !first->IsParameter() || !first->IsNull(context)) {
    if (simple != nullptr && simple->of_equalities)
      first->CheckResultType(context, tested->GetType(context));
    CheckComparable(context, operand->GetValueType(context), tested->GetType(context),
                    [&] { return tested->position.Text(); });
  }
  operand->Prepare(context, *tested);
}

TnxSqlTriState TnxSqlCPIn::Decide(TnxSqlContext& context) {
  const Variant value = tested->GetValue(context);
  if (value.IsEmptyOrNull()) return TnxSqlTriState::kUnknown;
  return Truth(operand->Contains(context, value) != operand->negated);
}

RowSet TnxSqlCPIn::SelectRows(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                              bool wanted, RowList& room) {
  Values values;
  tested->Evaluate(context, batch, rows, values);
  rows = values.NotNull(rows, room);
  if (rows.empty()) return rows;
  return operand->Select(context, batch, values, rows, wanted != operand->negated, room);
}

}  // namespace nx
