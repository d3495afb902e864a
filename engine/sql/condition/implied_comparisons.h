#pragma once

#include "engine/sql/condition/condition.h"

namespace nx {

// Adds comparisons that follow from the term's equalities of qualified columns: a.x = b.y AND
// b.y < 5 gains a.x < 5. False when it has them all, or would grow beyond 256 factors. Goes by the
// names alone.
bool AddImpliedComparisons(TnxSqlCondTerm& term);

// Once the names can be bound, takes back what doesn't follow after all: two columns that are equal
// may compare differently with a third value when their locales or their padding differ, or when
// they are equal only within the tolerance.
void DropUnsoundImplications(TnxSqlContext& context, TnxSqlCondTerm& term);

// Takes all of them back, before a tree is stored: once loaded, they would pass for written ones.
void DropImpliedComparisons(TnxSqlNode& tree);

}  // namespace nx
