#pragma once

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

}  // namespace nx
