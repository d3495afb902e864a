#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <string>
#include <string_view>

#include "engine/host/query.h"

namespace nx {

// Both print the remaining rows of a query and return their count.

// Aligned below the names of their columns. The first thousand decide the widths.
//
// At a terminal, `terminal_width` is its number of columns. No value is printed wider than that: of
// a text the beginning appears, of bytes their number. A floating-point number with many zeros
// appears as 1e+300. Control characters appear as VisibleText shows them. With 0, for a file or a
// pipe, all values are whole.
int64_t PrintAligned(Query& query, std::FILE* to, size_t terminal_width = 0);
// A line for each, with tabs between the values. NULL is \N; a backslash, tab, line feed or
// carriage return in a value is \\, \t, \n or \r. Bytes are \\x and their hexadecimal digits.
int64_t PrintTabSeparated(Query& query, std::FILE* to);

// The text with \x1B in place of the escape character, and so on: a terminal would obey them.
std::string VisibleText(std::string_view text);

}  // namespace nx
