#include "engine/sql/plan/join/join_condition.h"

#include <algorithm>
#include <iterator>
#include <string>

#include "engine/dictionary/descriptor/locale_descriptor.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

// False when the factor is neither an equality between the tables nor a filter.
bool AddFactor(TnxSqlContext& context, TnxSqlCondFactor& factor, JoinCondition& join) {
  auto& [first, second] = join.sides;
  const auto relation = GetJoinRelation(context, factor, *first.table);
  if (relation && &relation->other->Table() == second.table) {
    join.relations.push_back(*relation);
    first.columns.push_back(relation->own);
    second.columns.push_back(relation->other);
    return true;
  }
  for (JoinSide& side : join.sides) {
    if (side.preserved || !RestrictsTable(context, factor, *side.table)) continue;
    side.filters.push_back(&factor);
    return true;
  }
  return false;
}

bool IsOn(const TnxSqlIndexSegmentInfo& segment, const TnxSqlFieldProxy& column) {
  return segment.field == column.Number() &&
         (column.GetType() != TnxFieldType::nxtGuid || segment.text_key);
}

void LogCandidate(StatementLog& log, const TnxSqlTableProxy& table, const IndexInfo& index,
                  bool for_range) {
  if (!log.Verbose()) return;
  std::string segments;
  for (const TnxSqlIndexSegmentInfo& segment : index.segments) {
    const bool has_locale = segment.text_key && segment.locale != nullptr;
    segments += fmt::format(
        "{} [{}{}{}{}]", table.GetField(segment.field).GetName(),
        NullBehaviourText(segment.null_behaviour),
        for_range && !segment.ascending ? ", descending " : "", for_range ? ", " : "",
        has_locale ? fmt::format("locale:{}", segment.locale->Locale()) : "no expl. locale");
  }
  log.Log("  possible candidate key:{} ( {})", index.name, segments);
}

}  // namespace

JoinCondition JoinCondition::SplitJoinCondition(TnxSqlContext& context,
                                                const TableExpression& expression,
                                                TableFilters& filters) {
  JoinCondition join;
  join.sides[0] = {expression.tables[0], {}, {}, PreservesFirst(expression.join_type)};
  join.sides[1] = {expression.tables[1], {}, {}, PreservesSecond(expression.join_type)};
  for (const auto& factor : expression.condition->terms[0].factors) {
    join.failing = &*factor;
    if (!AddFactor(context, *factor, join)) return join;
  }
  if (join.relations.empty()) return join;
  join.failing = nullptr;
  if (expression.kind == TableExpression::Kind::kSelect) return join;
  for (JoinSide& side : join.sides) {
    const auto to_filters = std::back_inserter(side.filters);
    std::ranges::copy(filters.For(*side.table), to_filters);
    std::ranges::copy(filters.TransferTo(context, *side.table, join.relations), to_filters);
  }
  return join;
}

bool JoinCondition::IsSimple(StatementLog& log) const {
  if (failing != nullptr && log.Verbose()) {
    log.Log("{} is not a simple relation between {} and {}", failing->GetSqlText(),
            TableDisplayName(*sides[0].table), TableDisplayName(*sides[1].table));
  }
  return failing == nullptr;
}

bool JoinCondition::HasSystemTable() const {
  return sides[0].table->IsSystemTable() || sides[1].table->IsSystemTable();
}

Factors JoinCondition::AllFactors() const {
  Factors factors;
  std::ranges::transform(relations, std::back_inserter(factors), &JoinRelation::factor);
  for (const JoinSide& side : sides) std::ranges::copy(side.filters, std::back_inserter(factors));
  return factors;
}

void JoinCondition::LogTables(StatementLog& log) const {
  if (!log.Verbose()) return;
  log.Log("Simple join between {} and {}", TableDisplayName(*sides[0].table),
          TableDisplayName(*sides[1].table));
  for (const JoinSide& side : sides) {
    log.Log("{} - Rows in table:{}", TableDisplayName(*side.table),
            CountText(side.table->GetRecordCount()));
  }
}

void JoinCondition::LogColumns(StatementLog& log) const {
  log.LogVerbose("Join attributes:");
  for (const JoinRelation& relation : relations)
    log.LogVerbose(" {} and {}", relation.own->GetName(), relation.other->GetName());
}

JoinIndex FindJoinIndex(StatementLog& log, const JoinSide& side, bool for_merge) {
  const auto fits = [&](const TnxSqlIndexSegmentInfo& segment, const TnxSqlFieldProxy* column) {
    if (!IsOn(segment, *column)) return false;
    if (!for_merge) return true;
    return segment.ascending && !segment.ignore_case &&
           (!segment.text_key || segment.locale == nullptr ||
            segment.locale->Locale() == column->GetLocale());
  };
  log.LogVerbose("Looking for existing join index");
  JoinIndex found;
  const size_t count = side.columns.size();
  for (const IndexInfo& index : side.table->Indices()) {
    if (!HoldsAllRows(index)) continue;
    LogCandidate(log, *side.table, index, /*for_range=*/false);
    if (index.segments.size() < count ||
        !std::ranges::equal(std::span(index.segments).first(count), side.columns, fits))
      continue;
    log.LogVerbose("Found suitable join index: {}", index.name);
    found = {&index, index.dups != TnxIndexDups::idAll && index.segments.size() == count};
    if (found.unique) break;
  }
  if (found.unique) log.LogVerbose("Join index is unique");
  if (found.index == nullptr) log.LogVerbose("No suitable index found");
  return found;
}

JoinRangeIndex FindJoinRangeIndex(StatementLog& log, const JoinSide& side) {
  if (log.Verbose()) log.Log("Looking for join range index on {}", TableDisplayName(*side.table));
  JoinRangeIndex found;
  for (const IndexInfo& index : side.table->Indices()) {
    if (!HoldsAllRows(index)) continue;
    LogCandidate(log, *side.table, index, /*for_range=*/true);
    for (size_t i = 0; i < side.columns.size(); ++i) {
      if (!index.segments.front().ascending || !IsOn(index.segments.front(), *side.columns[i]))
        continue;
      log.LogVerbose("Found suitable join range index: {}", index.name);
      log.LogVerbose("Join field:{}", side.columns[i]->GetName());
      found = {&index, i};
      if (index.dups == TnxIndexDups::idAll || index.segments.size() > 1) continue;
      log.LogVerbose("Join index is unique");
      return found;
    }
  }
  if (found.index == nullptr) log.LogVerbose("No suitable join range index found");
  return found;
}

}  // namespace nx
