#include "engine/sql/plan/choice/join_order.h"

#include <algorithm>
#include <array>
#include <limits>
#include <numeric>

#include "engine/base/thread/thread_context.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/choice/table_filters.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

// In rows of a scan.
constexpr double kCostOfSearch = 25;
constexpr double kCostOfFoundRow = 5;
constexpr double kCostOfKeptRow = 3;

// All orders of so many tables are compared. Of more, only those that always go on with the table
// that leaves the fewest rows, from so many first tables.
constexpr size_t kMostForAllOrders = 8;
constexpr size_t kFirstTablesTried = 8;

// A range of keys that holds fewer rows needs no sample.
constexpr double kFewRows = 100;
// Of the pairs of rows that pass a factor which isn't an equality.
constexpr double kShareOfOthers = 0.3;

bool IsUnique(const TnxSqlFieldProxy& column) {
  return HasIndexWithinFields(column.Table(), std::array{column.Number()},
                              /*also_unique_but_for_nulls=*/true);
}

}  // namespace

JoinOrder::JoinOrder(TnxSqlContext& context, std::span<TnxSqlTableProxy* const> tables,
                     const Factors& term)
    : context_(context), run_{context, no_log_} {
  for (TnxSqlTableProxy* table : tables)
    tables_.push_back({table, static_cast<double>(table->GetRecordCount(/*estimate=*/true))});
  const NamedTables named(context, tables, {&term, 1});
  for (TnxSqlCondFactor* factor : term) AddFactor(*factor, named.By(*factor));
  for (Table& table : tables_)
    std::ranges::stable_partition(table.links, [](const Link& link) { return link.others.none(); });
}

void JoinOrder::AddFactor(TnxSqlCondFactor& factor, const NamedTables::Tables& proxies) {
  Tables named;
  for (const TnxSqlTableProxy* proxy : proxies) named.set(NumberOf(*proxy));
  for (const TnxSqlTableProxy* proxy : proxies) {
    const size_t number = NumberOf(*proxy);
    Table& table = tables_[number];
    Link link{.others = named};
    link.others.reset(number);
    if (link.others.none()) table.own.push_back(&factor);
    table.neighbours |= link.others;
    const auto key = factor.Comparison() ? KeyFactor::Of(context_, factor, *proxy) : std::nullopt;
    if (key && key->operation == SqlOperator::kEqual) {
      link.column = key->column;
      if (const auto relation = GetJoinRelation(context_, factor, *proxy))
        link.other = relation->other;
    }
    if (link.column != nullptr || link.others.any()) table.links.push_back(link);
  }
}

size_t JoinOrder::NumberOf(const TnxSqlTableProxy& table) const {
  return static_cast<size_t>(std::ranges::find(tables_, &table, &Table::proxy) - tables_.begin());
}

double JoinOrder::CostOf(const Order& order) {
  Joined joined;
  for (const size_t number : order) joined = Add(joined, number);
  return joined.cost;
}

// Each row of the outer tables finds its partners through an index or among all rows of the table,
// which are read once and hashed by what must be equal.
JoinOrder::Joined JoinOrder::Add(const Joined& outer, size_t number) {
  Table& table = tables_[number];
  double partners = PassingRows(table);
  bool hashes = false;
  std::vector<Link*> equal;
  for (Link& link : table.links) {
    const auto same = [&](Link* one) { return one->column == link.column; };
    if ((link.others & ~outer.tables).any() ||
        (link.column != nullptr && std::ranges::any_of(equal, same)))
      continue;
    if (link.others.any()) partners *= ShareOf(link);
    if (link.column == nullptr) continue;
    equal.push_back(&link);
    hashes = hashes || link.others.any();
  }

  double found = std::numeric_limits<double>::infinity();  // by one search
  for (const IndexInfo& index : table.proxy->Indices()) {
    double rows = table.rows;
    size_t depth = 0;
    for (const TnxSqlIndexSegmentInfo& segment : index.segments) {
      const auto on_segment = [&](Link* link) { return link->column->Number() == segment.field; };
      const auto link = std::ranges::find_if(equal, on_segment);
      if (link == equal.end()) break;
      rows *= ShareOf(**link);
      ++depth;
    }
    if (depth == 0 || !HoldsAllRows(index)) continue;
    if (depth == index.segments.size() && index.dups != TnxIndexDups::idAll) {
      rows = std::min(rows, 1.0);
      partners = std::min(partners, 1.0);
    }
    found = std::min(found, rows);
  }

  const double searches = outer.rows * (kCostOfSearch + kCostOfFoundRow * found);
  const double reading = std::min(table.rows, kCostOfSearch + kCostOfFoundRow * RangeRows(table));
  const double keeping = kCostOfKeptRow * PassingRows(table) +
                         outer.rows * (hashes ? 1 + partners : PassingRows(table));
  const bool first = outer.tables.none();
  Joined joined = outer;
  joined.tables.set(number);
  joined.rows = std::max(outer.rows * partners, 1.0);
  joined.cost += joined.rows + (first ? reading : std::min(searches, reading + keeping));
  return joined;
}

double JoinOrder::RangeRows(Table& table) {
  if (!table.range)
    table.range = table.own.empty() ? table.rows : EstimateRange(run_, *table.proxy, table.own);
  return *table.range;
}

double JoinOrder::PassingRows(Table& table) {
  if (!table.passing) {
    table.passing = RangeRows(table);
    if (!table.own.empty() && *table.passing > kFewRows)
      table.passing = std::min(*table.passing, table.rows * SampleOf(table).PassingShare());
  }
  return *table.passing;
}

const TableSample& JoinOrder::SampleOf(Table& table) {
  if (!table.sample) {
    std::vector<const TnxSqlFieldProxy*> columns;
    for (const Link& link : table.links) {
      if (link.column != nullptr) columns.push_back(link.column);
    }
    table.sample.emplace(run_, *table.proxy, table.own, columns);
  }
  return *table.sample;
}

double JoinOrder::ShareOf(Link& link) {
  if (link.share > 0) return link.share;
  if (link.column == nullptr) return link.share = kShareOfOthers;
  // What refers to a unique key has one partner there, and else no value is known to be missing on
  // the side that has more different ones.
  const bool unique = IsUnique(*link.column);
  const bool other_unique = link.other != nullptr && IsUnique(*link.other);
  double share = 1;
  if (unique || !other_unique) share = EqualShare(*link.column);
  if (link.other != nullptr && (other_unique || !unique))
    share = std::min(share, EqualShare(*link.other));
  return link.share = share;
}

double JoinOrder::EqualShare(const TnxSqlFieldProxy& column) {
  Table& table = tables_[NumberOf(column.Table())];
  if (table.rows <= 1) return 1;
  const double least = 1 / table.rows;
  return IsUnique(column) ? least : std::max(least, SampleOf(table).EqualShare(column));
}

JoinOrder::Order JoinOrder::FindCheapest() {
  return tables_.size() <= kMostForAllOrders ? SearchAll() : SearchGreedily();
}

// Keeps the best way to join each set of tables.
JoinOrder::Order JoinOrder::SearchAll() {
  struct Way {
    Joined joined;
    size_t last = 0;
  };
  const size_t all = (size_t{1} << tables_.size()) - 1;
  std::vector<std::optional<Way>> ways(all + 1);
  ways[0].emplace();
  for (size_t set = 0; set < all; ++set) {
    CheckThreadTimeout();
    for (size_t next = 0; next < tables_.size(); ++next) {
      const size_t with = set | size_t{1} << next;
      if (with == set) continue;
      const Joined joined = Add(ways[set]->joined, next);
      if (!ways[with] || joined.cost < ways[with]->joined.cost) ways[with] = Way{joined, next};
    }
  }
  Order order;
  for (size_t set = all; set != 0; set &= ~(size_t{1} << order.back()))
    order.push_back(ways[set]->last);
  std::ranges::reverse(order);
  return order;
}

JoinOrder::Order JoinOrder::SearchGreedily() {
  Order firsts(tables_.size());
  std::iota(firsts.begin(), firsts.end(), 0);
  std::ranges::stable_sort(firsts, {}, [&](size_t number) { return PassingRows(tables_[number]); });
  firsts.resize(std::min(firsts.size(), kFirstTablesTried));

  Order best;
  double least = std::numeric_limits<double>::infinity();
  for (const size_t first : firsts) {
    Joined joined = Add({}, first);
    Order order = {first};
    Tables reached = tables_[first].neighbours;
    while (order.size() < tables_.size() && joined.cost < least) {
      CheckThreadTimeout();
      const bool connected = (reached & ~joined.tables).any();
      std::optional<Joined> next;
      size_t chosen = 0;
      for (size_t number = 0; number < tables_.size(); ++number) {
        if (joined.tables[number] || (connected && !reached[number])) continue;
        const Joined candidate = Add(joined, number);
        if (next && std::pair(candidate.rows, candidate.cost) >= std::pair(next->rows, next->cost))
          continue;
        next = candidate;
        chosen = number;
      }
      joined = *next;
      order.push_back(chosen);
      reached |= tables_[chosen].neighbours;
    }
    if (joined.cost >= least) continue;
    least = joined.cost;
    best = std::move(order);
  }
  return best;
}

}  // namespace nx
