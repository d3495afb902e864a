#include "engine/sql/plan/choice/join_order.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "engine/base/thread/thread_context.h"

namespace nx {
namespace {

// With up to so many tables, all orders are compared. With more, a search begins with each of some
// tables and always goes on with the table that leaves the fewest rows.
constexpr size_t kMostForAllOrders = 8;
constexpr size_t kFirstTablesTried = 8;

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

CostedOrder SearchGreedily(JoinCosts& costs, const Beginning& beginning, JoinOrder firsts) {
  std::ranges::stable_sort(firsts, {}, [&](size_t place) { return costs.PassingRows(place); });
  firsts.resize(std::min(firsts.size(), kFirstTablesTried));

  CostedOrder best{{}, std::numeric_limits<double>::infinity()};
  for (const size_t first : firsts) {
    Beginning way = beginning;
    way.Add(costs, first);
    JoinCosts::Tables reached;
    for (const size_t place : way.order) reached |= costs.NeighboursOf(place);
    while (way.order.size() < costs.Count() && way.joined.cost < best.cost) {
      CheckThreadTimeout();
      const JoinCosts::Tables connected = reached & ~way.joined.tables;
      const JoinCosts::Tables candidates = connected.any() ? connected : ~way.joined.tables;
      std::optional<JoinCosts::Joined> next;
      size_t chosen = 0;
      for (size_t place = 0; place < costs.Count(); ++place) {
        if (!candidates[place]) continue;
        const JoinCosts::Joined candidate = costs.Add(way.joined, place);
        if (next && std::pair(candidate.rows, candidate.cost) >= std::pair(next->rows, next->cost))
          continue;
        next = candidate;
        chosen = place;
      }
      way.joined = *next;
      way.order.push_back(chosen);
      reached |= costs.NeighboursOf(chosen);
    }
    if (way.joined.cost < best.cost) best = {std::move(way.order), way.joined.cost};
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
  const Beginning single = JoinSingleRows(costs);
  JoinOrder left;
  for (size_t place = 0; place < costs.Count(); ++place) {
    if (!single.joined.tables[place]) left.push_back(place);
  }
  return left.size() <= kMostForAllOrders ? SearchAll(costs, single, left)
                                          : SearchGreedily(costs, single, left);
}

}  // namespace nx
