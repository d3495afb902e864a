#include "engine/sql/query/index_iteration.h"

#include <algorithm>
#include <string>
#include <utility>

namespace nx {
namespace {

// True if the expression has a query. Then it can't be evaluated while a walk through the keys
// holds a block of the index.
bool ReadsTables(TnxSqlContext& context, TnxSqlExprNode& expression) {
  return expression.Holds<QueryNode>() || expression.CallsStoredFunction(context);
}

// True if the selected columns are the keys in their order, with nothing but counts behind them.
bool FollowKeys(TnxSqlContext& context, const ResultColumns& columns,
                const std::vector<TnxSqlFieldProxy*>& keys) {
  auto key = keys.begin();
  bool behind_count = false;
  return std::ranges::all_of(columns.All(), [&](const ResultColumns::Column& column) {
    TnxSqlExprNode* expression = column.source.expression;
    if (column.source.field != nullptr)
      return !behind_count && key != keys.end() && *key++ == column.source.field;
    const bool counts = expression->ContainsAggregate();
    return (!std::exchange(behind_count, counts) || counts) && !ReadsTables(context, *expression);
  });
}

}  // namespace

IndexIteration::IndexIteration(TnxSqlContext& context, const TnxSqlSELECT& select,
                               const ResultColumns& columns,
                               const std::vector<TnxSqlFieldProxy*>& keys,
                               std::span<TnxSqlAggregate* const> aggregates)
    : grouped_(select.group_by) {
  const auto counts_rows = [&](TnxSqlAggregate* one) {
    return one->kind == TnxSqlAggregate::Kind::kCount && !one->distinct &&
           (!one->argument || one->argument->GetFieldProxy(context) == keys.front());
  };
  const SourceRows& sources = select.Sources();
  if (sources.OnlyTable() == nullptr || sources.Condition() != nullptr || select.having ||
      !std::ranges::all_of(aggregates, counts_rows) || (!grouped_ && select.IsInRoutineOrLoop()))
    return;
  outcome_ = Outcome::kOtherColumns;
  const auto is_own = [&](const TnxSqlFieldProxy* field) { return field && sources.Owns(*field); };
  if (!std::ranges::all_of(keys, is_own) || !FollowKeys(context, columns, keys)) return;
  TnxSqlTableProxy& table = *sources.OnlyTable();
  if (!table.IsResult()) groups_ = KeyGroups::Find(table, keys);
  outcome_ = groups_ ? Outcome::kIndex : Outcome::kNoIndex;
}

// The log shows groups that an index serves as a query with DISTINCT, which looks for the index
// again.
void IndexIteration::Log(StatementLog& log) const {
  if (outcome_ == Outcome::kNotAsked || !log.Logging()) return;
  constexpr std::string_view kLooking = "Looking for index to iterate grouping";
  log.LogVerbose("{}", kLooking);
  if (outcome_ != Outcome::kOtherColumns && !groups_) log.LogVerbose("No current index found");
  if (!groups_) return;
  const std::string found = fmt::format("Using index \"{}\" to iterate.", groups_->IndexName());
  log.Log("{}", found);
  if (!grouped_) return;
  log.LogVerbose("Aggregates can be built on the fly using an index.");
  log.LogVerbose("*** Distinct query");
  log.LogVerbose("{}", kLooking);
  log.Log("{}", found);
}

}  // namespace nx
