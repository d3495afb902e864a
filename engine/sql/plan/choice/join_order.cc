#include "engine/sql/plan/choice/join_order.h"

#include <algorithm>
#include <limits>
#include <numeric>
#include <utility>

#include "engine/base/thread/thread_context.h"

namespace nx {
namespace {

// With up to so many tables, all orders are compared. With more, a search begins with each of some
// tables and always goes on with the table that leaves the fewest rows.
constexpr size_t kMostForAllOrders = 8;
constexpr size_t kFirstTablesTried = 8;

// Keeps the best way to join each set of tables.
CostedOrder SearchAll(JoinCosts& costs) {
  struct Way {
    JoinCosts::Joined joined;
    size_t last = 0;
  };
  const size_t all = (size_t{1} << costs.Count()) - 1;
  std::vector<std::optional<Way>> ways(all + 1);
  ways[0].emplace();
  for (size_t set = 0; set < all; ++set) {
    CheckThreadTimeout();
    for (size_t next = 0; next < costs.Count(); ++next) {
      const size_t with = set | size_t{1} << next;
      if (with == set) continue;
      const JoinCosts::Joined joined = costs.Add(ways[set]->joined, next);
      if (!ways[with] || joined.cost < ways[with]->joined.cost) ways[with] = Way{joined, next};
    }
  }
  JoinOrder order;
  for (size_t set = all; set != 0; set &= ~(size_t{1} << order.back()))
    order.push_back(ways[set]->last);
  std::ranges::reverse(order);
  return {order, ways[all]->joined.cost};
}

CostedOrder SearchGreedily(JoinCosts& costs) {
  JoinOrder firsts(costs.Count());
  std::iota(firsts.begin(), firsts.end(), 0);
  std::ranges::stable_sort(firsts, {}, [&](size_t number) { return costs.PassingRows(number); });
  firsts.resize(std::min(firsts.size(), kFirstTablesTried));

  CostedOrder best{{}, std::numeric_limits<double>::infinity()};
  for (const size_t first : firsts) {
    JoinCosts::Joined joined = costs.Add({}, first);
    JoinOrder order = {first};
    JoinCosts::Tables reached = costs.NeighboursOf(first);
    while (order.size() < costs.Count() && joined.cost < best.cost) {
      CheckThreadTimeout();
      const JoinCosts::Tables connected = reached & ~joined.tables;
      const JoinCosts::Tables candidates = connected.any() ? connected : ~joined.tables;
      std::optional<JoinCosts::Joined> next;
      size_t chosen = 0;
      for (size_t number = 0; number < costs.Count(); ++number) {
        if (!candidates[number]) continue;
        const JoinCosts::Joined candidate = costs.Add(joined, number);
        if (next && std::pair(candidate.rows, candidate.cost) >= std::pair(next->rows, next->cost))
          continue;
        next = candidate;
        chosen = number;
      }
      joined = *next;
      order.push_back(chosen);
      reached |= costs.NeighboursOf(chosen);
    }
    if (joined.cost < best.cost) best = {std::move(order), joined.cost};
  }
  return best;
}

}  // namespace

double CostOf(JoinCosts& costs, const JoinOrder& order) {
  JoinCosts::Joined joined;
  for (const size_t place : order) joined = costs.Add(joined, place);
  return joined.cost;
}

CostedOrder FindCheapestOrder(JoinCosts& costs) {
  return costs.Count() <= kMostForAllOrders ? SearchAll(costs) : SearchGreedily(costs);
}

}  // namespace nx
