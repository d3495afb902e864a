/*
 * Decides whether reading an index forwards or backwards gives the wanted order of one table's
 * rows. Both public functions rest on Match, which compares segments and keys pair by pair and
 * requires the same direction for all of them. ChooseOutputIndex tries the indices of the table
 * and activates the best, while CheckPlanOrder looks only at the key that a relation already uses.
 */
#include "engine/sql/plan/output_order.h"

#include <string>

#include "engine/dictionary/field_descriptor.h"
#include "engine/dictionary/locale_descriptor.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

// With nbAsAscend, NULLs count as the lowest values: first when ascending, last when descending.
bool NullsComeFirst(TnxNullBehaviour behaviour, bool ascending) {
  return behaviour == TnxNullBehaviour::nbAsAscend ? ascending
                                                   : behaviour == TnxNullBehaviour::nbTop;
}

// Empty when the segment, read in the direction that the key's own asks for, has the key's order.
std::string_view Mismatch(const TnxSqlIndexSegmentInfo& segment, const OrderKey& key) {
  if (key.column == nullptr || key.column->Number() != segment.field || !segment.whole)
    return "Column name mismatch";
  const bool reversed = segment.ascending != key.ascending;
  // Reading backwards moves the NULLs to the other end. An ascending nbAsAscend segment has them
  // first, so for a descending key it gives them last, just as a descending nbAsAscend key wants.
  const bool nulls_first = NullsComeFirst(segment.null_behaviour, segment.ascending) != reversed;
  // Behaviours behind nbAsAscend never match. For the others, the wrong end matters only if the
  // column can hold NULLs.
  if (segment.null_behaviour > TnxNullBehaviour::nbAsAscend ||
      (nulls_first != NullsComeFirst(key.null_behaviour, key.ascending) &&
       !key.column->Descriptor().Required()))
    return "Null-behavior mismatch";
  const TnxFieldType type = key.column->GetType();
  if (type == TnxFieldType::nxtGuid) return segment.text_key ? "" : "Locale mismatch";
  if (!IsCharacterFieldType(type)) return "";
  if (segment.ignore_case != key.ignore_case) return "Casing mismatch";
  // Compares the collators and not the locales, so two locales that share a collator match.
  return CollatorOf(segment.locale, false) != CollatorOf(key.locale, false) ? "Locale mismatch"
                                                                            : "";
}

std::optional<Direction> Match(StatementLog& log, std::span<const TnxSqlIndexSegmentInfo> segments,
                               std::span<const OrderKey> order) {
  // An index may have more segments than there are keys: one on (a, b, c) also sorts by a, b. The
  // order must have at least one key, since the first pair is read next.
  if (segments.size() < order.size()) return std::nullopt;
  const bool forward = segments.front().ascending == order.front().ascending;
  for (size_t i = 0; i < order.size(); ++i) {
    if (const std::string_view mismatch = Mismatch(segments[i], order[i]); !mismatch.empty()) {
      log.LogVerbose("{}", mismatch);
      return std::nullopt;
    }
    // An index on a, b, both ascending, serves "a, b" forwards and "a DESC, b DESC" backwards. For
    // "a, b DESC" the second pair disagrees with the first.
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

std::optional<Direction> ChooseOutputIndex(StatementLog& log, TnxSqlTableProxy& table,
                                           std::span<const OrderKey> order) {
  log.Log("Looking for index that matches requested output order");
  const std::span<const IndexInfo> indices = table.Indices();
  const IndexInfo* best = nullptr;
  std::optional<Direction> direction;
  for (size_t number = 0; const IndexInfo& index : indices) {
    LogIndex(log, table, number++, index);
    // An index that leaves out rows can't replace a read of the whole table.
    if (!HoldsAllRows(index)) continue;
    const std::optional<Direction> match = Match(log, index.segments, order);
    // The first match beats having none, and a forward one beats a backward one, as kForward is
    // the lower value. If nothing matches and there are several keys, the first index that holds
    // all rows stays as a candidate; any later match still replaces it, because the direction is
    // empty.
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
  // The table is switched even to a mere candidate. The empty direction then tells the caller that
  // it has to sort.
  table.SetIndex(best->name);
  return direction;
}

std::optional<Direction> CheckPlanOrder(StatementLog& log, const TnxSqlKeyRelation& relation,
                                        std::span<const OrderKey> order) {
  // The values behind IN would have to be sorted just as the index sorts its texts.
  const KeyFactor& first = relation.segments.front().primary;
  const TnxFieldType type = first.column->GetType();
  if (first.operation == SqlOperator::kIn && !IsNumericFieldType(type) &&
      !IsDateTimeFieldType(type))
    return std::nullopt;
  StatementLog silent;
  // The mismatches aren't logged here, only the success.
  const std::optional<Direction> direction = Match(silent, relation.key, order);
  if (!direction) return std::nullopt;
  log.LogVerbose("Output will already be sorted correctly{}",
                 direction == Direction::kForward ? "" : ", but reversed");
  return direction;
}

}  // namespace nx
