#include "engine/sql/plan/choice/table_sample.h"

#include <algorithm>
#include <cmath>
#include <string>

#include "engine/base/scope_exit.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/access/key_relation.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/tree/root_node.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

// A few rows are read at each of some places of an index; without one, many at both ends.
constexpr uint64_t kPlaces = 16;
constexpr uint32_t kRowsAtPlace = 20;
constexpr uint32_t kRowsAtEnd = 200;

// The assumed share of rows that pass a factor which isn't tried.
constexpr double kUntriedShare = 0.3;

bool CanBeTried(TnxSqlContext& context, TnxSqlCondFactor& factor) {
  bool has_query = false;
  factor.ForEach<TnxSqlRootNode>([&](TnxSqlRootNode&) { has_query = true; });
  return !has_query && !factor.MayFail() && !factor.CallsStoredFunction(context);
}

// The share of pairs with equal hashes among all pairs. If there are none, a value that the sample
// is just too small to show.
double ShareOfEqualPairs(std::vector<uint64_t>& hashes) {
  std::ranges::sort(hashes);
  double pairs = 0;
  for (size_t i = 0, first = 0; i < hashes.size(); ++i) {
    if (hashes[i] != hashes[first]) first = i;
    pairs += static_cast<double>(i - first);
  }
  const auto count = static_cast<double>(hashes.size());
  return std::max(pairs, 0.5) / std::max(count * (count - 1) / 2, 1.0);
}

// An index that begins with a numeric column; null when there is none.
const IndexInfo* IndexOverNumbers(const TnxSqlTableProxy& table) {
  const std::span<const IndexInfo> indices = table.Indices();
  const auto fits = [&](const IndexInfo& index) {
    return HoldsAllRows(index) && index.segments.front().ascending &&
           IsIntegerFieldType(table.GetField(index.segments.front().field).GetType());
  };
  const auto found = std::ranges::find_if(indices, fits);
  return found == indices.end() ? nullptr : &*found;
}

// Afterwards the table has no range, but maybe another index.
void ReadHereAndThere(TnxSqlTableProxy& table, FunctionRef<void(const RowBatch&)> take) {
  const auto read = [&](uint32_t most, Direction direction) {
    uint32_t count = 0;
    const auto take_some = [&](const RowBatch& batch) {
      take(batch);
      return (count += batch.count) < most;
    };
    return table.Scan(take_some, direction);
  };
  const IndexInfo* index = IndexOverNumbers(table);
  if (index == nullptr || table.GetRecordCount(/*estimate=*/true) <= kRowsAtEnd) {
    table.SetIndex({});
    if (!read(kRowsAtEnd, Direction::kForward)) read(kRowsAtEnd, Direction::kBackward);
    return;
  }
  table.SetIndex(index->name);
  const TnxSqlIndexSegmentInfo& segment = index->segments.front();
  const Variant null = Variant::Null();
  const KeyBound beside_nulls{{&null, 1}, /*inclusive=*/false};
  if (NullsComeFirst(segment.null_behaviour, segment.ascending)) {
    table.SetRange(beside_nulls, {});
  } else {
    table.SetRange({}, beside_nulls);
  }
  const TnxSqlFieldProxy& column = table.GetField(segment.field);
  const int64_t least = table.First() ? column.GetValue().ToInt64() : 0;
  const int64_t greatest = table.Last() ? column.GetValue().ToInt64() : 0;
  // Two numbers of 64 bits may lie further apart than the greatest of them.
  const uint64_t step = (static_cast<uint64_t>(greatest) - static_cast<uint64_t>(least)) / kPlaces;
  for (uint64_t place = 0; place < kPlaces; ++place) {
    const Variant start(static_cast<int64_t>(static_cast<uint64_t>(least) + step * place));
    table.SetRange({{&start, 1}}, {});
    read(kRowsAtPlace, Direction::kForward);
  }
  table.ResetRange();
}

}  // namespace

TableSample::TableSample(PlanRun& run, TnxSqlTableProxy& table, const std::vector<Factors>& terms,
                         const std::vector<const TnxSqlFieldProxy*>& columns) {
  const std::vector<Factors> tried =
      Having(terms, [&](TnxSqlCondFactor& factor) { return CanBeTried(run.context, factor); });
  const RowFilter filter(tried);
  const auto untried = static_cast<double>(terms.front().size() - tried.front().size());
  std::vector<std::vector<uint64_t>> hashes(columns.size());
  double read = 0;
  double passed = 0;
  const IndexInfo* active = table.ActiveIndex();
  const ScopeExit restore(
      [&, index = std::string(active != nullptr ? active->name : "")] { table.SetIndex(index); });
  ReadHereAndThere(table, [&](const RowBatch& batch) {
    read += batch.count;
    const auto count = [&](const RowBatch& /*same*/, RowSet rows) {
      passed += static_cast<double>(rows.size());
      return true;
    };
    try {
      filter.Pass(run, batch, batch.Rows(), count);
    } catch (const EnxBaseException& error) {
      // The join may never ask that of the row.
      if (StopsOperation(error)) throw;
    }
    for (size_t i = 0; i < columns.size(); ++i) {
      for (uint32_t row = 0; row < batch.count; ++row) {
        const Variant value = columns[i]->GetValueIn(batch.sources.front().records[row]);
        if (!value.IsEmptyOrNull()) hashes[i].push_back(ValueOrder().Hash(value));
      }
    }
  });
  passing_share_ = (passed + 0.5) / (read + 1) * std::pow(kUntriedShare, untried);
  for (size_t i = 0; i < columns.size(); ++i)
    equal_shares_[columns[i]] = ShareOfEqualPairs(hashes[i]);
}

}  // namespace nx
