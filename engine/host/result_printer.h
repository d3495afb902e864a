#pragma once

#include <cstdint>
#include <cstdio>

#include "engine/host/query.h"

namespace nx {

// Both print the remaining rows of a query and return their count.

// Aligned below the names of their columns. The first thousand decide the widths.
int64_t PrintAligned(Query& query, std::FILE* to);
// A line for each, with tabs between the values. NULL is \N; a backslash, tab, line feed or
// carriage return in a value is \\, \t, \n or \r.
int64_t PrintTabSeparated(Query& query, std::FILE* to);

}  // namespace nx
