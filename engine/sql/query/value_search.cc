#include "engine/sql/query/value_search.h"

#include <algorithm>
#include <utility>

#include "engine/base/scope_exit.h"
#include "engine/sql/plan/access/costs.h"
#include "engine/sql/plan/choice/filter_range.h"
#include "engine/sql/query/subqueries.h"
#include "engine/sql/table/active_index.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

// Searches go on until they have cost as much as the set of all values would. So at worst, both
// together take twice as long as the better one. Texts are hashed by their locale, which takes
// long.
constexpr double kCostOfTextInSet = 40;
// If the subquery has a WHERE, the set may be small, and a search may find many rows of which none
// passes. This number is too high on purpose, so that such searches end soon.
constexpr double kCostOfTestedRow = 96;

// True if the rows of the subquery are some of the rows of one table.
bool PicksRows(TnxSqlContext& context, const TnxSqlSELECT& select) {
  const TnxSqlTableProxy* table = select.OnlyTable();
  if (table == nullptr || !table->IsStored() || select.IsGrouped() || select.top_count.IsWritten())
    return false;
  const std::vector<Factors> terms = TermsOf(select.Condition());
  return std::ranges::all_of(terms, [&](const Factors& factors) {
    return std::ranges::none_of(factors, [&](TnxSqlCondFactor* factor) {
      return factor->MayFail() || HoldsQuery(*factor) || factor->CallsStoredFunction(context);
    });
  });
}

}  // namespace

std::unique_ptr<ValueSearch> ValueSearch::Plan(TnxSqlContext& context, TnxSqlInSub& operand) {
  TnxSqlSELECT& select = *operand.select;
  const Comparer& comparer = *operand.GetComparer();
  TnxSqlFieldProxy* column = select.IsCorrelated(context) ? nullptr : select.SourceOf(0);
  auto* factor = operand.FindParentOfType<TnxSqlCondFactor>();
  if (column == nullptr || factor == nullptr || comparer.trim_left || comparer.trim_right ||
      !PicksRows(context, select))
    return nullptr;
  const std::vector<const IndexInfo*> indices = GetIndexNamesForColumn(*column, {});
  if (indices.empty()) return nullptr;
  auto& in = *operand.FindParentOfType<TnxSqlCPIn>();
  const KeyFactor key{{column, SqlOperator::kEqual, &*in.tested}, factor};
  auto search = std::make_unique<ValueSearch>(context, operand, key, *indices.front());
  return search->bounds_.Narrows() ? std::move(search) : nullptr;
}

ValueSearch::ValueSearch(TnxSqlContext& context, TnxSqlInSub& operand, const KeyFactor& key,
                         const IndexInfo& index)
    : operand_(operand),
      table_(key.column->Table()),
      index_(index.name),
      bounds_(context, key, index.segments.front()) {
  std::vector<Factors> terms = TermsOf(operand.select->Condition());
  if (terms.size() == 1) own_ = terms.front();
  filter_ = RowFilter(std::move(terms));
}

bool ValueSearch::Pays(TnxSqlContext& context, size_t values) {
  if (run_ != context.Run()) {
    run_ = context.Run();
    cost_ = 0;
    most_ = table_.GetRecordCount(/*estimate=*/true);
    if (most_ >= kCostOfSearch && !own_.empty()) {
      StatementLog silent;
      PlanRun run{context, silent};
      most_ = EstimateRange(run, table_, own_);
    }
  }
  cost_ += static_cast<double>(values) * kCostOfSearch;
  if (!filter_.PassesAll()) return cost_ <= most_;
  const bool is_text = IsCharacterFieldType(bounds_.Key().column->GetType());
  return cost_ <= most_ * (is_text ? kCostOfTextInSet : kCostOfKeptRow);
}

bool ValueSearch::Contains(TnxSqlContext& context, const Variant& value) {
  const KeyInterval interval = bounds_.For(value);
  if (interval.nothing) return false;
  const KeepsActiveIndex keeps(table_);
  const ScopeExit reset([this] { table_.ResetRange(); });
  table_.SetIndex(index_);
  KeyBound low{{&interval.low, interval.low.IsEmpty() ? 0U : 1U}, interval.low_inclusive};
  KeyBound high{{&interval.high, interval.high.IsEmpty() ? 0U : 1U}, interval.high_inclusive};
  if (!table_.ActiveIndex()->segments.front().ascending) std::swap(low, high);
  table_.SetRange(low, high, interval.prefix_length);
  if (interval.exact && filter_.PassesAll()) {
    cost_ += kCostOfFoundRow;
    return !table_.Scan([](const RowBatch& /*batch*/) { return false; }, Direction::kForward,
                        {.first_only = true, .keys_only = true});
  }
  StatementLog silent;
  PlanRun run{context, silent};
  const TnxSqlFieldProxy& column = *bounds_.Key().column;
  const auto differs = [&](const RowBatch& batch, RowSet rows) {
    return std::ranges::none_of(rows, [&](RowNumber row) {
      const Variant other = column.GetValueIn(batch.sources.front().records[row]);
      return !other.IsEmptyOrNull() &&
             operand_.GetComparer()->Holds(SqlOperator::kEqual, value, other);
    });
  };
  return !table_.Scan([&](const RowBatch& batch) {
    cost_ += batch.count * (filter_.PassesAll() ? kCostOfFoundRow : kCostOfTestedRow);
    return filter_.Pass(run, batch, batch.Rows(), differs);
  });
}

}  // namespace nx
