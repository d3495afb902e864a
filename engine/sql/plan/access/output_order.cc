#include "engine/sql/plan/access/output_order.h"

#include <algorithm>
#include <string>
#include <utility>

#include "engine/dictionary/descriptor/field_descriptor.h"
#include "engine/dictionary/descriptor/locale_descriptor.h"
#include "engine/sql/condition/comparison.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

// Whether the NULLs of the segment come where the key wants them, when the segment is read in the
// key's direction.
bool NullsFit(const TnxSqlIndexSegmentInfo& segment, const OrderKey& key) {
  const bool reversed = segment.ascending != key.ascending;
  return key.column->Descriptor().Required() ||
         (NullsComeFirst(segment.null_behaviour, segment.ascending) != reversed) ==
             NullsComeFirst(key.null_behaviour, key.ascending);
}

// Why the segment doesn't have the key's order. Empty if it has, in one direction or the other.
std::string_view Mismatch(const TnxSqlIndexSegmentInfo& segment, const OrderKey& key,
                          bool any_end_for_nulls) {
  if (key.column == nullptr || key.column->Number() != segment.field || !segment.whole)
    return "Column name mismatch";
  if (segment.null_behaviour > TnxNullBehaviour::nbAsAscend ||
      !(any_end_for_nulls || NullsFit(segment, key)))
    return "Null-behavior mismatch";
  if (IsCharacterFieldType(key.column->GetType()) && segment.ignore_case != key.ignore_case)
    return "Casing mismatch";
  return SortsValuesAs(segment, key) ? "" : "Locale mismatch";
}

// Compares the segments of an index with the keys of an ORDER BY. Returns nothing if the index
// sorts by fewer than `least_keys` of them.
//
// The rows have no NULLs in the first `ranged` segments, since factors such as "a > 5" refuse them.
// In the next `apart` segments, the index may have the NULLs at the wrong end. They are then read
// as ranges of their own.
std::optional<IndexOrder> Match(StatementLog& log, std::span<const TnxSqlIndexSegmentInfo> segments,
                                std::span<const OrderKey> order, size_t ranged, size_t apart,
                                size_t least_keys) {
  if (segments.size() < least_keys) return std::nullopt;
  const bool forward = segments.front().ascending == order.front().ascending;
  size_t keys = 0;
  size_t columns = 0;
  for (; keys < std::min(order.size(), segments.size()); ++keys) {
    const TnxSqlIndexSegmentInfo& segment = segments[keys];
    const OrderKey& key = order[keys];
    const std::string_view mismatch = Mismatch(segment, key, keys < ranged + apart);
    if (!mismatch.empty()) log.LogVerbose("{}", mismatch);
    if (!mismatch.empty() || (segment.ascending == key.ascending) != forward) break;
    if (keys < ranged || NullsFit(segment, key)) continue;
    if (ranged > 0) break;
    columns = keys + 1;
  }
  if (keys < least_keys) return std::nullopt;
  IndexOrder match{forward ? Direction::kForward : Direction::kBackward, keys};
  for (const OrderKey& key : order.first(columns))
    match.nulls_first.push_back(NullsComeFirst(key.null_behaviour, key.ascending));
  return match;
}

void LogIndex(StatementLog& log, const TnxSqlTableProxy& table, size_t number,
              const IndexInfo& index) {
  if (!log.Verbose()) return;
  log.Log("Index {} name:{} Dups?:{} Segments:{}", number, index.name, static_cast<int>(index.dups),
          index.segments.size());
  std::string segments;
  for (size_t i = 0; const TnxSqlIndexSegmentInfo& segment : index.segments) {
    segments += fmt::format(
        "seg#:{} column#:{}: {} {}{}", i++, segment.field, table.GetField(segment.field).GetName(),
        NullBehaviourText(segment.null_behaviour), segment.ignore_case ? " I/C " : "");
    if (segment.text_key && segment.locale != nullptr)
      segments += fmt::format(" locale:{}", segment.locale->Locale());
  }
  log.Log("({})", segments);
}

// True if the relation has texts behind IN. These would have to be sorted exactly as the index
// sorts them.
bool ListsTexts(const TnxSqlKeyRelation& relation) {
  return std::ranges::any_of(relation.segments, [](const auto& segment) {
    const TnxFieldType type = segment.primary.column->GetType();
    return segment.primary.operation == SqlOperator::kIn && !IsNumericFieldType(type) &&
           !IsDateTimeFieldType(type);
  });
}

}  // namespace

bool SortsValuesAs(const TnxSqlIndexSegmentInfo& segment, const OrderKey& key) {
  const TnxFieldType type = key.column->GetType();
  if (!segment.whole) return false;
  if (type == TnxFieldType::nxtGuid) return segment.text_key;
  return !IsCharacterFieldType(type) || (segment.ignore_case == key.ignore_case &&
                                         CollatorOf(segment.locale) == CollatorOf(key.locale));
}

bool SortsValuesAs(const IndexInfo& index, std::span<const OrderKey> order) {
  return HoldsAllRows(index) && index.segments.size() >= order.size() &&
         std::ranges::equal(order, std::span(index.segments).first(order.size()),
                            [](const OrderKey& key, const TnxSqlIndexSegmentInfo& segment) {
                              return key.column->Number() == segment.field &&
                                     SortsValuesAs(segment, key);
                            });
}

TnxSqlSimpleExpression* FindEqualValue(TnxSqlContext& context, TnxSqlCondFactor& factor,
                                       const OrderKey& key) {
  const TnxSqlCPSimple* comparison = factor.Comparison();
  if (comparison == nullptr) return nullptr;
  const auto equality = KeyFactor::Of(context, factor, key.column->Table());
  if (!equality || equality->column != key.column || equality->operation != SqlOperator::kEqual)
    return nullptr;
  auto* value = dynamic_cast<TnxSqlSimpleExpression*>(equality->argument);
  if (value == nullptr) return nullptr;
  const TnxFieldType type = key.column->GetType();
  if (!IsCharacterFieldType(type))
    return IsIntegerFieldType(type) || type == TnxFieldType::nxtDate ? value : nullptr;
  const Comparer& comparer = comparison->GetComparer();
  const Collator* compared_by = comparer.order.TextCollator();
  const bool exact =
      compared_by == nullptr || (compared_by == CollatorOf(key.locale) && !key.ignore_case);
  return exact && equality->same_case && !comparer.trim_left && !comparer.trim_right &&
                 IsCharacterFieldType(value->GetType(context))
             ? value
             : nullptr;
}

std::optional<OrderKey> ForEqualColumn(TnxSqlContext& context, const OrderKey& key,
                                       TnxSqlSimpleExpression& value) {
  const TnxSqlFieldProxy* column = value.GetFieldProxy(context);
  if (column == nullptr) return std::nullopt;
  const TnxFieldType type = column->GetType();
  if (type != key.column->GetType() &&
      !(IsIntegerFieldType(type) && IsIntegerFieldType(key.column->GetType())))
    return std::nullopt;
  OrderKey equal = key;
  equal.column = column;
  return equal;
}

std::optional<IndexOrder> ChooseOutputIndex(StatementLog& log, TnxSqlTableProxy& table,
                                            std::span<const OrderKey> order, bool first_rows,
                                            size_t least_keys) {
  log.Log("Looking for index that matches requested output order");
  const std::span<const IndexInfo> indices = table.Indices();
  const IndexInfo* best = nullptr;
  std::optional<IndexOrder> found;
  for (size_t number = 0; const IndexInfo& index : indices) {
    LogIndex(log, table, number++, index);
    if (!HoldsAllRows(index)) continue;
    const bool same_end = index.segments.front().null_behaviour == order.front().null_behaviour;
    const auto match = Match(log, index.segments, order, 0,
                             first_rows ? order.size()
                             : same_end ? 1
                                        : 0,
                             least_keys);
    const bool better = match && (!found || std::pair(found->keys, match->direction) <
                                                std::pair(match->keys, found->direction));
    if (!better && (best != nullptr || match || order.size() == 1)) continue;
    best = &index;
    found = match;
  }
  if (best == nullptr) return std::nullopt;
  if (found && found->direction == Direction::kForward) {
    log.Log("Match! :{}: {}", best - indices.data(), best->name);
  } else {
    log.Log("{}{}", found ? "Reverse match! :" : "No match. Best candidate:", best->name);
  }
  table.SetIndex(best->name);
  return found;
}

std::optional<Direction> DirectionOfOrder(const IndexInfo& index, std::span<const OrderKey> order) {
  StatementLog silent;
  const std::optional<IndexOrder> match = Match(silent, index.segments, order, 0, 0, order.size());
  return match ? std::optional(match->direction) : std::nullopt;
}

std::optional<IndexOrder> CheckPlanOrder(StatementLog& log, const TnxSqlKeyRelation& relation,
                                         std::span<const OrderKey> order, size_t least_keys) {
  if (ListsTexts(relation)) return std::nullopt;
  StatementLog silent;
  const auto match = Match(silent, relation.key, order, relation.segments.size(), 0, least_keys);
  if (match && match->keys == order.size()) {
    log.LogVerbose("Output will already be sorted correctly{}",
                   match->direction == Direction::kForward ? "" : ", but reversed");
  }
  return match;
}

std::optional<IndexOrder> CheckOrderBehindEqualKeys(const TnxSqlRowRange& range,
                                                    std::span<const OrderKey> order,
                                                    bool first_rows, size_t least_keys) {
  const TnxSqlKeyRelation& relation = *range.Relation();
  const size_t equal = range.EqualSegments();
  if (equal == 0 || ListsTexts(relation)) return std::nullopt;
  const size_t ranged = relation.segments.size() - equal;
  StatementLog silent;
  return Match(silent, std::span(relation.key).subspan(equal), order, ranged,
               first_rows && ranged == 0 ? order.size() : 0, least_keys);
}

}  // namespace nx
