#pragma once

#include "engine/sql/plan/choice/join_costs.h"

namespace nx {

// The places of the tables of a join, the outermost one first.
using JoinOrder = std::vector<size_t>;

struct CostedOrder {
  JoinOrder order;
  double cost;
};

double CostOf(JoinCosts& costs, const JoinOrder& order);

// The order in which joining the tables costs least. For a star of orders, customers and a few
// items, that begins with the items:
//
//   SELECT ... FROM customers c, orders o, items i
//     WHERE o.customer = c.id AND o.item = i.id AND i.name LIKE 'blue %'
CostedOrder FindCheapestOrder(JoinCosts& costs);
// A good order, found by comparing few of them.
CostedOrder FindGoodOrder(JoinCosts& costs);
// The same, but this table is the outermost one.
CostedOrder FindGoodOrderFrom(JoinCosts& costs, size_t outermost);

}  // namespace nx
