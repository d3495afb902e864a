#pragma once

#include "engine/sql/condition/condition.h"

namespace nx {

// Adds comparisons that follow from the term's equalities of qualified columns: a.x = b.y AND b.y <
// 5 gains a.x < 5. Returns false when there is nothing to add, or when the term would grow beyond
// 256 factors. Looks only at the names, since they aren't bound yet.
bool AddImpliedComparisons(TnxSqlCondTerm& term);

// To be called once the names can be bound. Removes those added comparisons that are wrong after
// all: two equal columns may compare differently with a third value, when their locales or their
// padding differ or when they are equal only within the tolerance.
void DropUnsoundImplications(TnxSqlContext& context, TnxSqlCondTerm& term);

// Removes all added comparisons. Needed before a tree is stored: once loaded, they would look like
// written ones.
void DropImpliedComparisons(TnxSqlNode& tree);

}  // namespace nx
