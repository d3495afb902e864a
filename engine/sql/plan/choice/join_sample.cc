#include "engine/sql/plan/choice/join_sample.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <limits>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/thread/thread_context.h"
#include "engine/sql/plan/access/row_range.h"
#include "engine/sql/plan/choice/relation_search.h"
#include "engine/sql/table/active_index.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

// So many combinations are joined with the next table. They share the rows that are read of it.
constexpr size_t kMostFollowed = 24;
constexpr size_t kMostRead = 480;
// Of very long rows, fewer are read.
constexpr size_t kMostBytes = 1 << 20;
// If fewer rows of the outermost table's sample pass, others are looked for among its first rows.
constexpr size_t kFewestPassing = 8;
// So many orders are tried at most.
constexpr double kMostTrials = 8;

// A row of each table that is joined so far, and the null row of the others. Stands for `weight`
// such combinations.
struct Combination {
  std::vector<CurrentRow> rows;  // by the places of the tables
  double weight;
};

double TotalWeight(const std::vector<Combination>& all) {
  double total = 0;
  for (const Combination& one : all) total += one.weight;
  return total;
}

// Keeps kMostFollowed combinations at most, which stand for all of them. Goes through the weights
// in equal steps, and keeps the combinations on which a step ends.
std::vector<Combination> Thin(std::vector<Combination> all) {
  if (all.size() <= kMostFollowed) return all;
  const double step = TotalWeight(all) / kMostFollowed;
  std::vector<Combination> kept;
  double passed = step / 2;
  for (Combination& one : all) {
    const double before = std::floor(passed / step);
    passed += one.weight;
    const double steps = std::floor(passed / step) - before;
    if (steps > 0) kept.push_back({std::move(one.rows), steps * step});
  }
  return kept;
}

// Some combinations of rows of the tables that are joined so far.
class JoinSample {
 public:
  // Corrects the estimates that it is given.
  explicit JoinSample(JoinCosts& costs)
      : costs_(costs), run_(costs.Run()), common_(costs.Common()), search_(run_, no_indices_) {
    Combination& nothing = combinations_.emplace_back(Combination{{}, 1});
    for (const JoinTerm::Table& table : common_.tables) {
      table.proxy->SetNullRow();
      nothing.rows.push_back(*table.proxy);
    }
  }
  ~JoinSample() {
    for (const JoinTerm::Table& table : common_.tables) table.proxy->SetNullRow();
  }
  JoinSample(const JoinSample&) = delete;
  JoinSample& operator=(const JoinSample&) = delete;

  // Joins one more table, unless only a scan would find the partners. Returns false if no
  // combination is left.
  bool Join(size_t place);
  // True if all rows were tried, and no combination is left. Then the whole join has no row.
  [[nodiscard]] bool IsEmpty() const { return empty_; }
  // About how many the joined tables have.
  [[nodiscard]] double Combinations() const { return TotalWeight(combinations_); }

 private:
  // The next table's rows for the combinations.
  struct Partners {
    double found = 0;  // by an index
    double read = 0;   // of these
    std::vector<Combination> passing = {};
    std::vector<Combination> refused = {};  // some of them, while none passes
  };

  // True if the factor can be tested once this table is joined.
  [[nodiscard]] bool IsReady(const JoinTerm::Factor& factor, size_t place) const {
    return std::ranges::all_of(factor.tables,
                               [&](size_t other) { return other == place || joined_[other]; });
  }
  // True if also trying the factor for some rows is harmless.
  [[nodiscard]] bool CanBeTested(const JoinTerm::Factor& factor, size_t place) const {
    return IsReady(factor, place) && factor.CanBeTried(run_.context);
  }
  [[nodiscard]] RowFilter FilterAt(size_t place) const;
  // The share of the rows that pass the factors which can't be tried.
  [[nodiscard]] double UntriedShare(size_t place) const;
  bool BeginWithSample(size_t place);
  void JoinRange(size_t place, TnxSqlRowRange range);
  void AddPartners(size_t place, TnxSqlRowRange& range, const RowFilter& filter,
                   const Combination& outer, Partners& partners);

  JoinCosts& costs_;
  PlanRun& run_;
  const JoinTerm& common_;
  const AutomaticIndices no_indices_;
  RelationSearch search_;
  JoinCosts::Tables joined_;
  std::vector<Combination> combinations_;
  bool empty_ = false;
  std::deque<std::vector<std::byte>> records_;  // of the combinations
};

bool JoinSample::Join(size_t place) {
  JoinTerm::Table table = common_.tables[place];
  std::erase_if(table.keys,
                [&](const JoinTerm::Key& key) { return !CanBeTested(*key.source, place); });
  std::optional<TnxSqlKeyRelation> relation = search_.Find(table).relation;
  if (joined_.any() && !relation) return true;
  if (relation || !BeginWithSample(place))
    JoinRange(place, {run_.context, *table.proxy, std::move(relation)});
  joined_.set(place);
  return !combinations_.empty();
}

RowFilter JoinSample::FilterAt(size_t place) const {
  std::vector<Factors> tested;
  for (const JoinTerm& term : costs_.Terms()) {
    Factors& factors = tested.emplace_back();
    for (const JoinTerm::Factor& factor : term.factors) {
      // With an OR, a combination may have passed the earlier factors of another term only.
      const bool is_new = costs_.Terms().size() > 1 || std::ranges::count(factor.tables, place) > 0;
      if (is_new && CanBeTested(factor, place)) factors.push_back(factor.factor);
    }
  }
  return RowFilter(std::move(tested));
}

double JoinSample::UntriedShare(size_t place) const {
  return std::pow(kAssumedShare, std::ranges::count_if(common_.factors, [&](const auto& factor) {
                    return std::ranges::count(factor.tables, place) > 0 && IsReady(factor, place) &&
                           !CanBeTested(factor, place);
                  }));
}

// Returns false, and does nothing, if too few rows of the sample pass.
bool JoinSample::BeginWithSample(size_t place) {
  std::vector<Combination> passing;
  const auto keep = [&](const RowBatch& batch, RowSet rows) {
    const RowBatch::Source& source = batch.sources.front();
    for (const RowNumber row : rows) {
      passing.push_back(combinations_.front());
      passing.back().rows[place] = {source.records[row], source.refs[row]};
    }
    return true;
  };
  const RowFilter filter = FilterAt(place);
  TnxSqlTableProxy& table = *common_.tables[place].proxy;
  costs_.Samples().Of(table).ForEachBatch(
      table, [&](const RowBatch& batch) { filter.Pass(run_, batch, batch.Rows(), keep); });
  if (passing.size() < kFewestPassing) return false;
  const double weight =
      std::max(costs_.PassingRows(place), 1.0) / static_cast<double>(passing.size());
  for (Combination& one : passing) one.weight = weight;
  combinations_ = Thin(std::move(passing));
  return true;
}

void JoinSample::JoinRange(size_t place, TnxSqlRowRange range) {
  range.ReadAsStored();
  const KeepsActiveIndex keeps(range.Table());
  const RowFilter filter = FilterAt(place);
  Partners partners;
  for (const Combination& outer : combinations_) AddPartners(place, range, filter, outer, partners);
  const double before = TotalWeight(combinations_);
  double passing = TotalWeight(partners.passing);
  if (partners.passing.empty()) {
    const auto tried = static_cast<double>(combinations_.size());
    empty_ = before == tried && partners.found == partners.read;
    // If there are more rows, one of twice as many would probably have passed. For the tables to
    // come, those that were refused stand for it.
    passing = empty_ ? 0 : std::max(partners.found, before) / (2 * std::max(partners.read, tried));
    if (!empty_) partners.passing = std::move(partners.refused);
    for (Combination& one : partners.passing)
      one.weight = passing / static_cast<double>(partners.passing.size());
  }
  costs_.NotePartners(joined_, place, partners.found / before,
                      UntriedShare(place) * passing / before);
  combinations_ = Thin(std::move(partners.passing));
}

// Adds the partners of one combination.
void JoinSample::AddPartners(size_t place, TnxSqlRowRange& range, const RowFilter& filter,
                             const Combination& outer, Partners& partners) {
  for (size_t other = 0; other < outer.rows.size(); ++other)
    static_cast<CurrentRow&>(*common_.tables[other].proxy) = outer.rows[other];
  const size_t length = range.Table().RecordLength();
  const auto join = [&](const RowBatch& batch, RowNumber row) {
    const RowBatch::Source& source = batch.sources.front();
    const std::byte* record = source.records[row];
    records_.emplace_back(record, record + length);
    Combination joined = outer;
    joined.rows[place] = {records_.back().data(), source.refs[row]};
    return joined;
  };
  std::vector<Combination>& passing = partners.passing;
  const size_t first = passing.size();
  const auto keep = [&](const RowBatch& batch, RowSet rows) {
    for (const RowNumber row : rows) passing.push_back(join(batch, row));
    return true;
  };
  const size_t most =
      std::max<size_t>(std::min(kMostRead, kMostBytes / length) / combinations_.size(), 1);
  // Two partners for each of many combinations are enough.
  const size_t enough = std::max<size_t>(kMostFollowed / combinations_.size(), 2);
  size_t read = 0;
  const bool complete = range.Scan(run_, [&](const RowBatch& batch, RowSet rows, bool /*exact*/) {
    rows = rows.first(std::min(rows.size(), most - read));
    read += rows.size();
    filter.Pass(run_, batch, rows, keep);
    if (passing.empty()) partners.refused.push_back(join(batch, rows.front()));
    return read < most && passing.size() < first + enough;
  });
  // The rows that were read stand for the whole range.
  const auto count = static_cast<double>(read);
  const double all = complete ? count : std::max<double>(range.Estimate(run_), count);
  for (size_t i = first; i < passing.size(); ++i) passing[i].weight *= all / count;
  partners.found += outer.weight * all;
  partners.read += count;
}

// What a trial has shown.
enum class Shown : uint8_t {
  kCost,   // about what the order costs
  kNoRow,  // that the join has no row at all
};

// Joins some rows in this order. Ends early if joining the other tables is known to cost less than
// trying them, or far more than `most`.
Shown Try(JoinCosts& costs, const JoinOrder& order,
          double most = std::numeric_limits<double>::infinity()) {
  JoinSample sample(costs);
  try {
    double price = kCostOfTrial * static_cast<double>(order.size());
    for (const size_t place : order) {
      CheckThreadTimeout();
      if (!IsFarCheaper(price, CostOf(costs, order))) break;
      const bool more = sample.Join(place);
      if (!more) return sample.IsEmpty() ? Shown::kNoRow : Shown::kCost;
      if (kCostOfFoundRow * sample.Combinations() > most) break;
      price -= kCostOfTrial;
    }
  } catch (const EnxBaseException& error) {
    // The join itself may never test the condition for this row.
    if (StopsOperation(error)) throw;
  }
  return Shown::kCost;
}

// True if rows may have many partners in two tables or more. Then wrong estimates multiply.
bool MayMislead(const JoinCosts& costs, const JoinOrder& order) {
  JoinCosts::Tables outer;
  int many = 0;
  for (const size_t place : order) {
    if (outer.any() && !costs.HasOneRow(place, outer)) ++many;
    outer.set(place);
  }
  return many > 1;
}

}  // namespace

CostedOrder TryOrders(JoinCosts& costs, CostedOrder cheapest, const JoinOrder& usual) {
  // With this, all trials together take a third of the join's own time at most.
  const double price = 6 * kCostOfTrial * static_cast<double>(usual.size());
  if (costs.Common().repeated || !IsFarCheaper(price, cheapest.cost) ||
      !MayMislead(costs, cheapest.order))
    return cheapest;
  costs.BeMoreCareful(JoinCosts::Care::kAllSamples);
  CostedOrder best = FindCheapestOrder(costs);
  Shown shown = Try(costs, best.order);
  for (double spent = price;; spent += price) {
    // Each trial may change what the other orders are known to cost.
    best.cost = CostOf(costs, best.order);
    if (shown == Shown::kNoRow) return best;
    if (spent > kMostTrials * price || !IsFarCheaper(spent + price, best.cost)) break;
    CostedOrder next = FindCheapestOrder(costs);
    if (!IsFarCheaper(next.cost, best.cost)) break;
    shown = Try(costs, next.order);
    if (shown == Shown::kNoRow || CostOf(costs, next.order) < CostOf(costs, best.order))
      best = std::move(next);
  }
  if (usual != best.order && !IsFarCheaper(best.cost, CostOf(costs, usual))) {
    Try(costs, usual);
    best.cost = CostOf(costs, best.order);
  }
  return best;
}

std::optional<CostedOrder> TryGoodOrder(JoinCosts& costs, const JoinOrder& usual, double most) {
  CostedOrder good = FindGoodOrder(costs);
  if (!IsFarCheaper(kCostOfFoundRow * costs.PassingRows(good.order.front()), kCostOfSample))
    return std::nullopt;
  const Shown shown = Try(costs, good.order, most);
  good.cost = CostOf(costs, good.order);
  if (shown == Shown::kNoRow) return good;
  if (IsFarCheaper(most, good.cost)) return std::nullopt;
  if (usual != good.order && !IsFarCheaper(good.cost, CostOf(costs, usual))) {
    Try(costs, usual);
    good.cost = CostOf(costs, good.order);
  }
  return good;
}

}  // namespace nx
