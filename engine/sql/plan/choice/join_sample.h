#pragma once

#include <optional>

#include "engine/sql/plan/choice/join_order.h"

namespace nx {

// Improves the order of a large join. Estimates go by averages, but popular films have many actors
// and many keywords too. So the cheapest order is tried on a few rows, and what they find replaces
// the estimates. That goes on until no other order promises to be far cheaper than the best one
// tried. Then the usual order is tried as well, unless it is known to cost far more.
//
// Returns `cheapest` if trying it would cost too much for this join. The same data always give the
// same order. An error of a condition ends a trial and is ignored.
CostedOrder TryOrders(JoinCosts& costs, CostedOrder cheapest, const JoinOrder& usual);

// A good order for a join that an index lets begin with few rows. These are joined with the other
// tables, which tells what the order costs, and mostly that no better one is worth looking for:
//
//   SELECT ... FROM marks m, pupils p, classes c, rooms r WHERE m.pupil = p.id AND c.id = p.class
//     AND r.id = c.room AND p.id IN (7, 17) AND r.seats > 30
//
// Nothing if the join begins with more rows, or if the order costs far more than `most`. The costs
// need no samples.
std::optional<CostedOrder> TryGoodOrder(JoinCosts& costs, const JoinOrder& usual, double most);

}  // namespace nx
