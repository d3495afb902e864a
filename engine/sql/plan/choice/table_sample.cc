#include "engine/sql/plan/choice/table_sample.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "engine/base/scope_exit.h"
#include "engine/sql/condition/comparison.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/access/key_relation.h"
#include "engine/sql/table/active_index.h"
#include "engine/sql/table/key_interval.h"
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
constexpr size_t kMostSampled = 2 * kRowsAtEnd;
// Of very long rows, fewer are kept.
constexpr size_t kMostBytes = 1 << 20;

// A value of one row, and the place from which the row was taken.
struct SampledValue {
  uint64_t hash;
  uint64_t place;

  friend auto operator<=>(const SampledValue&, const SampledValue&) = default;
};

double Pairs(double count) { return count * (count - 1) / 2; }

template <typename Test>
double CountPairs(const std::vector<SampledValue>& sorted, Test are_equal) {
  double pairs = 0;
  for (size_t i = 0, first = 0; i < sorted.size(); ++i) {
    if (!are_equal(sorted[i], sorted[first])) first = i;
    pairs += static_cast<double>(i - first);
  }
  return pairs;
}

// The probability that two rows have the same value. Rows that lie side by side are no random pair:
// what is entered on one day has one date.
double EqualShareOf(std::vector<SampledValue>& values, uint64_t places, double table_rows) {
  std::ranges::sort(values);
  const double equal = CountPairs(values, [](auto& a, auto& b) { return a.hash == b.hash; });
  const double beside = CountPairs(values, std::equal_to());
  const auto count = static_cast<double>(values.size());
  const auto parts = static_cast<double>(places);
  const double apart = Pairs(count) - parts * Pairs(count / parts);
  // If there is no such pair, the sample is just too small to show one.
  const double random = apart > 0 ? std::max(equal - beside, 0.5) / apart : 0;
  return std::max(random, (2 * beside / std::max(count, 1.0) + 1) / std::max(table_rows, 1.0));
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

// Divides the rows between two values of the active index into places, by their estimated number. A
// value that half of the rows have gets half of the places. Each call of `read` gets a number of
// places, which begin where the range begins.
void ChoosePlaces(TnxSqlTableProxy& table, int64_t least, int64_t greatest, double rows,
                  uint64_t places, FunctionRef<void(uint64_t places)> read) {
  if (places == 0) return;
  const auto set_range = [&](int64_t last) {
    table.SetRange({}, {.low = Variant(least), .high = Variant(last)});
  };
  if (places == 1 || least == greatest) {
    set_range(greatest);
    return read(places);
  }
  const int64_t middle = std::midpoint(least, greatest);
  set_range(middle);
  const double below = std::min<double>(table.GetRecordCount(/*estimate=*/true), rows);
  const auto places_below =
      static_cast<uint64_t>(std::lround(static_cast<double>(places) * below / std::max(rows, 1.0)));
  ChoosePlaces(table, least, middle, below, places_below, read);
  ChoosePlaces(table, middle + 1, greatest, rows - below, places - places_below, read);
}

// Afterwards the table has no range, but maybe another index.
void ReadHereAndThere(TnxSqlTableProxy& table,
                      FunctionRef<void(const RowBatch&, uint64_t place)> take) {
  uint64_t places = 0;
  const auto read = [&](uint64_t chosen, uint32_t rows_at_place, Direction direction) {
    uint64_t count = 0;
    const auto take_some = [&](const RowBatch& batch) {
      take(batch, places + count / rows_at_place);
      return (count += batch.count) < chosen * rows_at_place;
    };
    const bool read_all = table.Scan(take_some, direction);
    places += chosen;
    return read_all;
  };
  const IndexInfo* index = IndexOverNumbers(table);
  if (index == nullptr || table.GetRecordCount(/*estimate=*/true) <= kRowsAtEnd) {
    table.SetIndex({});
    if (!read(1, kRowsAtEnd, Direction::kForward)) read(1, kRowsAtEnd, Direction::kBackward);
    return;
  }
  table.SetIndex(index->name);
  const ScopeExit reset([&] { table.ResetRange(); });
  const TnxSqlIndexSegmentInfo& segment = index->segments.front();
  KeyInterval numbers{.low_inclusive = false, .high_inclusive = false};
  const bool nulls_first = NullsComeFirst(segment.null_behaviour, segment.ascending);
  (nulls_first ? numbers.low : numbers.high) = Variant::Null();
  table.SetRange({}, numbers);
  const TnxSqlFieldProxy& column = table.GetField(segment.field);
  const int64_t least = table.First() ? column.GetValue().ToInt64() : 0;
  const int64_t greatest = table.Last() ? column.GetValue().ToInt64() : 0;
  ChoosePlaces(table, least, greatest, table.GetRecordCount(/*estimate=*/true), kPlaces,
               [&](uint64_t chosen) { read(chosen, kRowsAtPlace, Direction::kForward); });
}

}  // namespace

bool CanBeTried(TnxSqlContext& context, TnxSqlCondFactor& factor) {
  const auto is_column = [&](const auto& side) { return side->GetFieldProxy(context) != nullptr; };
  const TnxSqlCPSimple* comparison = factor.Comparison();
  if (comparison != nullptr && is_column(comparison->left) && is_column(comparison->right))
    return true;
  return !factor.Holds<TnxSqlRootNode>() && !factor.MayFail() &&
         !factor.CallsStoredFunction(context);
}

void SampledRows::ForEachBatch(TnxSqlTableProxy& table,
                               FunctionRef<void(const RowBatch&)> take) const {
  const size_t length = table.RecordLength();
  std::array<const std::byte*, kMostRows> batch;
  for (size_t first = 0; first < refs.size(); first += kMostRows) {
    const size_t count = std::min<size_t>(kMostRows, refs.size() - first);
    for (size_t i = 0; i < count; ++i) batch[i] = &records[(first + i) * length];
    const RowBatch::Source source{&table, batch.data(), &refs[first]};
    take({{&source, 1}, static_cast<uint32_t>(count)});
  }
}

SampledRows& SampledTables::Of(TnxSqlTableProxy& table) {
  const auto [known, is_new] = tables_.try_emplace(&table);
  SampledRows& sample = known->second;
  if (!is_new) return sample;
  const size_t length = table.RecordLength();
  sample.records.reserve(std::min(kMostBytes, kMostSampled * length));
  const KeepsActiveIndex keeps(table);
  const auto take = [&](const RowBatch& batch, uint64_t place) {
    const RowBatch::Source& source = batch.sources.front();
    for (const RowNumber row : batch.Rows()) {
      if (sample.records.size() + length > kMostBytes) return;
      const std::byte* record = source.records[row];
      sample.records.insert(sample.records.end(), record, record + length);
      sample.refs.push_back(source.refs[row]);
      sample.places.push_back(place);
    }
  };
  try {
    ReadHereAndThere(table, take);
  } catch (const EnxBaseException& error) {
    // The query itself may never read a block that is damaged.
    if (StopsOperation(error)) throw;
  }
  return sample;
}

double PassingShare(PlanRun& run, TnxSqlTableProxy& table, const SampledRows& rows,
                    const std::vector<Factors>& terms) {
  const std::vector<Factors> tried =
      Having(terms, [&](TnxSqlCondFactor& factor) { return CanBeTried(run.context, factor); });
  const RowFilter filter(tried);
  const auto untried = static_cast<double>(terms.front().size() - tried.front().size());
  double passed = 0;
  const auto count = [&](const RowBatch& /*same*/, RowSet some) {
    passed += static_cast<double>(some.size());
    return true;
  };
  rows.ForEachBatch(table, [&](const RowBatch& batch) {
    try {
      filter.Pass(run, batch, batch.Rows(), count);
    } catch (const EnxBaseException& error) {
      // The join may never test this factor for the row, as in "z <> 0 AND a / z > 1".
      if (StopsOperation(error)) throw;
    }
  });
  table.SetNullRow();  // it may stand on a row of the sample
  return (passed + 0.5) / (static_cast<double>(rows.refs.size()) + 1) *
         std::pow(kAssumedShare, untried);
}

double SampledRows::EqualShare(const TnxSqlFieldProxy& column) {
  const auto [known, is_new] = equal_shares.try_emplace(&column, 0);
  if (!is_new) return known->second;
  const size_t length = column.Table().RecordLength();
  std::vector<SampledValue> values;
  values.reserve(places.size());
  for (size_t i = 0; i < places.size(); ++i) {
    const Variant value = column.GetValueIn(&records[i * length]);
    if (!value.IsEmptyOrNull()) values.push_back({ValueOrder().Hash(value), places[i]});
  }
  return known->second = EqualShareOf(values, places.empty() ? 0 : places.back() + 1,
                                      column.Table().GetRecordCount(/*estimate=*/true));
}

}  // namespace nx
