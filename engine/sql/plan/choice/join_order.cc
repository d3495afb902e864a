#include "engine/sql/plan/choice/join_order.h"

#include <algorithm>
#include <utility>

#include "engine/base/thread/thread_context.h"
#include "engine/sql/plan/access/costs.h"

namespace nx {
namespace {

// With up to so many tables, all orders are compared.
constexpr size_t kMostForAllOrders = 8;
// With more tables, so many orders are made side by side. That nearly always finds the best one.
// With more than 50 tables, the orders are fewer, and have so many places in all.
constexpr size_t kWidthOfBeam = 32;
constexpr size_t kPlacesInBeam = 1600;
// What it costs to add a table to one of these orders, in the unit of costs.h.
constexpr double kCostOfPlace = 25;

// The outer tables of an order.
struct Beginning {
  JoinCosts::Joined joined;
  JoinOrder order;

  void Add(JoinCosts& costs, size_t place) {
    joined = costs.Add(joined, place);
    order.push_back(place);
  }
};

// Joins the tables with one row, and then those with one row for these, as in "i.id = 7 AND m.id =
// i.maker". This costs nearly nothing, and ends the whole join if one of the rows is missing.
Beginning JoinSingleRows(JoinCosts& costs) {
  Beginning single;
  for (bool found = true; found;) {
    found = false;
    for (size_t place = 0; place < costs.Count(); ++place) {
      if (single.joined.tables[place] || !costs.HasOneRow(place, single.joined.tables)) continue;
      single.Add(costs, place);
      found = true;
    }
  }
  return single;
}

JoinOrder TablesBehind(const JoinCosts& costs, const Beginning& beginning) {
  JoinOrder left;
  for (size_t place = 0; place < costs.Count(); ++place) {
    if (!beginning.joined.tables[place]) left.push_back(place);
  }
  return left;
}

// Keeps the best way to join each set of the tables that are left.
CostedOrder SearchAll(JoinCosts& costs, const Beginning& beginning, const JoinOrder& left) {
  struct Way {
    JoinCosts::Joined joined;
    size_t last = 0;
  };
  const size_t all = (size_t{1} << left.size()) - 1;
  std::vector<std::optional<Way>> ways(all + 1);
  ways[0] = Way{beginning.joined};
  for (size_t set = 0; set < all; ++set) {
    CheckThreadTimeout();
    for (size_t next = 0; next < left.size(); ++next) {
      const size_t with = set | size_t{1} << next;
      if (with == set) continue;
      const JoinCosts::Joined joined = costs.Add(ways[set]->joined, left[next]);
      if (!ways[with] || joined.cost < ways[with]->joined.cost) ways[with] = Way{joined, next};
    }
  }
  JoinOrder inner;
  for (size_t set = all; set != 0; set &= ~(size_t{1} << ways[set]->last))
    inner.push_back(left[ways[set]->last]);
  CostedOrder best{beginning.order, ways[all]->joined.cost};
  best.order.insert(best.order.end(), inner.rbegin(), inner.rend());
  return best;
}

// A way to join some of the tables: those of a shorter way, and one more.
struct Way {
  JoinCosts::Joined joined;
  JoinCosts::Tables reached;  // that some factor connects with the joined ones, or joined as well
  const Way* shorter = nullptr;
  size_t last = 0;
};

Way AddTable(JoinCosts& costs, const Way& way, size_t place) {
  return {costs.Add(way.joined, place), way.reached | costs.NeighboursOf(place), &way, place};
}

// Adds one of the `inner` tables to each of these ways, by every choice there is. Returns the
// `width` ways that cost least, one for each set of tables.
std::vector<Way> AddTableToEach(JoinCosts& costs, const std::vector<Way>& ways,
                                const JoinOrder& inner, size_t width) {
  std::vector<Way> longer;
  for (const Way& way : ways) {
    CheckThreadTimeout();
    const JoinCosts::Tables connected = way.reached & ~way.joined.tables;
    const JoinCosts::Tables next = connected.any() ? connected : ~way.joined.tables;
    for (const size_t place : inner) {
      if (next[place]) longer.push_back(AddTable(costs, way, place));
    }
  }
  // Each of the tables that are left will be joined with the rows.
  const size_t left = costs.Count() - longer.front().joined.tables.count();
  const double cost_of_row = static_cast<double>(left) * 2 * kCostOfPair;
  std::vector<std::pair<double, const Way*>> by_cost;
  for (const Way& way : longer)
    by_cost.emplace_back(way.joined.cost + way.joined.chance * way.joined.rows * cost_of_row, &way);
  std::ranges::sort(by_cost);
  std::vector<Way> best;
  for (const auto& [cost, way] : by_cost) {
    if (best.size() == width) break;
    const auto joins_same = [&](const Way& one) { return one.joined.tables == way->joined.tables; };
    if (std::ranges::none_of(best, joins_same)) best.push_back(*way);
  }
  return best;
}

// A beam search. Begins with each of the inner tables, and goes on with the `width` best ways.
CostedOrder SearchBeam(JoinCosts& costs, const Beginning& beginning, const JoinOrder& inner,
                       size_t width) {
  Way start{beginning.joined, {}};
  for (const size_t place : beginning.order) start.reached |= costs.NeighboursOf(place);
  std::vector<std::vector<Way>> ways(1);  // by the number of inner tables
  for (const size_t place : inner) ways[0].push_back(AddTable(costs, start, place));
  while (ways.size() < inner.size())
    ways.push_back(AddTableToEach(costs, ways.back(), inner, width));

  const Way& cheapest = ways.back().front();
  CostedOrder best{beginning.order, cheapest.joined.cost};
  for (const Way* way = &cheapest; way != &start; way = way->shorter)
    best.order.push_back(way->last);
  std::reverse(best.order.begin() + static_cast<ptrdiff_t>(beginning.order.size()),
               best.order.end());
  return best;
}

}  // namespace

double CostOf(JoinCosts& costs, const JoinOrder& order) {
  JoinCosts::Joined joined;
  for (const size_t place : order) joined = costs.Add(joined, place);
  return joined.cost;
}

CostedOrder FindGoodOrder(JoinCosts& costs) {
  const Beginning single = JoinSingleRows(costs);
  const JoinOrder left = TablesBehind(costs, single);
  return left.empty() ? CostedOrder{single.order, single.joined.cost}
                      : SearchBeam(costs, single, left, 1);
}

CostedOrder FindGoodOrderFrom(JoinCosts& costs, size_t outermost) {
  Beginning first;
  first.Add(costs, outermost);
  return SearchBeam(costs, first, TablesBehind(costs, first), 1);
}

CostedOrder FindCheapestOrder(JoinCosts& costs) {
  const Beginning single = JoinSingleRows(costs);
  const JoinOrder left = TablesBehind(costs, single);
  if (left.size() <= kMostForAllOrders) return SearchAll(costs, single, left);
  // Joining some small tables takes less time than comparing many orders.
  CostedOrder quick = SearchBeam(costs, single, left, 1);
  const size_t width = std::min(kWidthOfBeam, kPlacesInBeam / left.size());
  const double price = static_cast<double>(width * left.size()) * kCostOfPlace;
  return IsFarCheaper(price, costs.OfAllRuns(quick.cost)) ? SearchBeam(costs, single, left, width)
                                                          : quick;
}

}  // namespace nx
