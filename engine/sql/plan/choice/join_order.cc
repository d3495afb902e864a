#include "engine/sql/plan/choice/join_order.h"

#include <algorithm>
#include <unordered_map>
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

// The tables that some factor connects with the joined ones or, if there are none, all others.
JoinCosts::Tables NextTables(const JoinCosts& costs, const Beginning& way) {
  JoinCosts::Tables reached;
  for (const size_t place : way.order) reached |= costs.NeighboursOf(place);
  const JoinCosts::Tables connected = reached & ~way.joined.tables;
  return connected.any() ? connected : ~way.joined.tables;
}

// Adds one more table to each of these ways, by every choice there is. Returns the `width` ways
// that cost least. `left` is the number of tables that will still be left.
std::vector<Beginning> AddTable(JoinCosts& costs, const std::vector<Beginning>& ways, size_t left,
                                size_t width) {
  struct Step {
    JoinCosts::Joined joined;
    const Beginning* before;
    size_t place;
  };
  // Each of the tables that are left will be joined with the rows.
  const auto expected_cost = [&](const Step& step) {
    return step.joined.cost + static_cast<double>(left) * step.joined.rows * 2 * kCostOfPair;
  };
  std::vector<Step> steps;
  std::unordered_map<JoinCosts::Tables, size_t> known;  // the best step to these tables
  for (const Beginning& way : ways) {
    CheckThreadTimeout();
    const JoinCosts::Tables next = NextTables(costs, way);
    for (size_t place = 0; place < costs.Count(); ++place) {
      if (!next[place]) continue;
      const Step step{costs.Add(way.joined, place), &way, place};
      const auto [same, is_new] = known.emplace(step.joined.tables, steps.size());
      if (is_new) {
        steps.push_back(step);
      } else if (expected_cost(step) < expected_cost(steps[same->second])) {
        steps[same->second] = step;
      }
    }
  }
  std::ranges::stable_sort(steps, {}, expected_cost);
  steps.resize(std::min(steps.size(), width));
  std::vector<Beginning> longer;
  for (const Step& step : steps) {
    longer.push_back({step.joined, step.before->order});
    longer.back().order.push_back(step.place);
  }
  return longer;
}

// A beam search. Begins with each of the tables that are left, and goes on with the best ways.
CostedOrder SearchBeam(JoinCosts& costs, const Beginning& beginning, const JoinOrder& firsts) {
  std::vector<Beginning> ways(firsts.size(), beginning);
  for (size_t i = 0; i < firsts.size(); ++i) ways[i].Add(costs, firsts[i]);
  const size_t width = std::min(kWidthOfBeam, kPlacesInBeam / firsts.size());
  for (size_t left = firsts.size() - 1; left-- > 0;) ways = AddTable(costs, ways, left, width);
  return {ways.front().order, ways.front().joined.cost};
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
                                          : SearchBeam(costs, single, left);
}

}  // namespace nx
