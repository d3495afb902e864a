#include "engine/sql/plan/access/output_order.h"

#include <algorithm>
#include <string>

#include "engine/base/scope_exit.h"
#include "engine/dictionary/descriptor/field_descriptor.h"
#include "engine/dictionary/descriptor/locale_descriptor.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

// Read in the direction that the key's own asks for, the segment has its NULLs where the key has.
bool NullsFit(const TnxSqlIndexSegmentInfo& segment, const OrderKey& key) {
  const bool reversed = segment.ascending != key.ascending;
  return key.column->Descriptor().Required() ||
         (NullsComeFirst(segment.null_behaviour, segment.ascending) != reversed) ==
             NullsComeFirst(key.null_behaviour, key.ascending);
}

// Empty when the segment has the key's order, in one direction or the other.
std::string_view Mismatch(const TnxSqlIndexSegmentInfo& segment, const OrderKey& key,
                          bool any_end_for_nulls) {
  if (key.column == nullptr || key.column->Number() != segment.field || !segment.whole)
    return "Column name mismatch";
  if (segment.null_behaviour > TnxNullBehaviour::nbAsAscend ||
      !(NullsFit(segment, key) ||
        (any_end_for_nulls && segment.null_behaviour == key.null_behaviour)))
    return "Null-behavior mismatch";
  if (IsCharacterFieldType(key.column->GetType()) && segment.ignore_case != key.ignore_case)
    return "Casing mismatch";
  return SortsValuesAs(segment, key) ? "" : "Locale mismatch";
}

// Where the NULLs of the first `ranged` segments stand is the caller's concern.
std::optional<Direction> Match(StatementLog& log, std::span<const TnxSqlIndexSegmentInfo> segments,
                               std::span<const OrderKey> order, size_t ranged) {
  if (segments.size() < order.size()) return std::nullopt;
  const bool forward = segments.front().ascending == order.front().ascending;
  for (size_t i = 0; i < order.size(); ++i) {
    if (const std::string_view mismatch = Mismatch(segments[i], order[i], i < ranged);
        !mismatch.empty()) {
      log.LogVerbose("{}", mismatch);
      return std::nullopt;
    }
    if ((segments[i].ascending == order[i].ascending) != forward) return std::nullopt;
  }
  return forward ? Direction::kForward : Direction::kBackward;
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

}  // namespace

bool SortsValuesAs(const TnxSqlIndexSegmentInfo& segment, const OrderKey& key) {
  const TnxFieldType type = key.column->GetType();
  if (!segment.whole) return false;
  if (type == TnxFieldType::nxtGuid) return segment.text_key;
  return !IsCharacterFieldType(type) ||
         (segment.ignore_case == key.ignore_case &&
          CollatorOf(segment.locale, false) == CollatorOf(key.locale, false));
}

bool SortsValuesAs(const IndexInfo& index, std::span<const OrderKey> order) {
  return HoldsAllRows(index) && index.segments.size() >= order.size() &&
         std::ranges::equal(order, std::span(index.segments).first(order.size()),
                            [](const OrderKey& key, const TnxSqlIndexSegmentInfo& segment) {
                              return key.column->Number() == segment.field &&
                                     SortsValuesAs(segment, key);
                            });
}

std::optional<OutputOrder> ChooseOutputIndex(StatementLog& log, TnxSqlTableProxy& table,
                                             std::span<const OrderKey> order) {
  log.Log("Looking for index that matches requested output order");
  const std::span<const IndexInfo> indices = table.Indices();
  const IndexInfo* best = nullptr;
  std::optional<Direction> direction;
  for (size_t number = 0; const IndexInfo& index : indices) {
    LogIndex(log, table, number++, index);
    if (!HoldsAllRows(index)) continue;
    const std::optional<Direction> match = Match(log, index.segments, order, 1);
    if (match ? !direction || *match < *direction : best == nullptr && order.size() > 1) {
      best = &index;
      direction = match;
    }
  }
  if (best == nullptr) return std::nullopt;
  if (direction == Direction::kForward) {
    log.Log("Match! :{}: {}", best - indices.data(), best->name);
  } else {
    log.Log("{}{}", direction ? "Reverse match! :" : "No match. Best candidate:", best->name);
  }
  table.SetIndex(best->name);
  if (!direction) return std::nullopt;
  return OutputOrder{*direction, !NullsFit(best->segments.front(), order.front())};
}

std::optional<Direction> DirectionOfOrder(const IndexInfo& index, std::span<const OrderKey> order) {
  StatementLog silent;
  return Match(silent, index.segments, order, 0);
}

std::optional<OutputOrder> CheckPlanOrder(StatementLog& log, const TnxSqlKeyRelation& relation,
                                          std::span<const OrderKey> order) {
  // The values behind IN would have to be sorted just as the index sorts its texts.
  const KeyFactor& first = relation.segments.front().primary;
  const TnxFieldType type = first.column->GetType();
  if (first.operation == SqlOperator::kIn && !IsNumericFieldType(type) &&
      !IsDateTimeFieldType(type))
    return std::nullopt;
  StatementLog silent;
  const std::optional<Direction> direction =
      Match(silent, relation.key, order, relation.segments.size());
  if (!direction) return std::nullopt;
  log.LogVerbose("Output will already be sorted correctly{}",
                 direction == Direction::kForward ? "" : ", but reversed");
  return OutputOrder{*direction};
}

std::optional<OutputOrder> CheckOrderBehindEqualKeys(const TnxSqlRowRange& range,
                                                     std::span<const OrderKey> order) {
  const TnxSqlKeyRelation& relation = *range.Relation();
  const size_t equal = range.EqualSegments();
  if (equal == 0) return std::nullopt;
  StatementLog silent;
  const std::optional<Direction> direction = Match(silent, std::span(relation.key).subspan(equal),
                                                   order, relation.segments.size() - equal);
  return direction ? std::optional(OutputOrder{*direction}) : std::nullopt;
}

void ReadNullsApart(TnxSqlTableProxy& table, FunctionRef<bool()> read) {
  const TnxSqlIndexSegmentInfo& first = table.ActiveIndex()->segments.front();
  const bool nulls_first = NullsComeFirst(first.null_behaviour, first.ascending);
  const Variant null = Variant::Null();
  const KeyBound beside_nulls{{&null, 1}, /*inclusive=*/false};
  const ScopeExit reset([&] { table.ResetRange(); });
  for (const bool nulls : {nulls_first, !nulls_first}) {
    if (nulls) {
      table.SetRangeToValue(null);
    } else {
      table.SetRange(nulls_first ? beside_nulls : KeyBound(),
                     nulls_first ? KeyBound() : beside_nulls);
    }
    if (!read()) return;
  }
}

}  // namespace nx
