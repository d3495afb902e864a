#pragma once

#include "engine/sql/condition/condition.h"

namespace nx {

// A condition with more terms is left as it is.
inline constexpr size_t kMostSimplifiedTerms = 30;

// To be called before a node is copied. Doubles `copies` of each condition inside the node. Returns
// false if a condition would have too many copies; the node must not be copied then. Without this
// limit, the size of a nested text could double with each level.
[[nodiscard]] bool CountCopy(TnxSqlNode& node);

// False if it shows how often the node is evaluated, because it calls a function like RAND, or a
// stored one that changes tables. Doesn't bind the names.
bool MayRepeat(TnxSqlContext& context, TnxSqlNode& node);

// The condition in the brackets that are the factor's whole predicate, or null.
TnxSqlCondExp* Bracketed(const TnxSqlCondFactor& factor);
// Null unless the factor is brackets around one term, with no NOT before them.
TnxSqlCondTerm* BracketedTerm(const TnxSqlCondFactor& factor);

// Multiplies the brackets of a condition out, one after the other: a AND (b OR c) goes, and
// b AND a OR c AND a come behind the other terms. False when there are none that may be opened.
//
// Brackets stay that have a NOT before them, that hold what is expensive or may fail, or whose
// copies would make the condition huge or call "b" twice where that shows. In a condition that may
// fail, the terms keep their order.
bool Distribute(TnxSqlContext& context, TnxSqlCondExp& condition);

}  // namespace nx
