#pragma once

namespace nx {

// What the steps of a plan cost. Wherever a plan chooses between two ways, it adds these up.
//
// The unit is a row that a scan reads and looks up in a small hash table: about 10 nanoseconds.
// `scripts/bench sql.costs` measures the others, on a million rows that lie in the cache.
inline constexpr double kCostOfSearch = 25;     // finding a key in an index
inline constexpr double kCostOfFoundRow = 5;    // reading a row that an index has found
inline constexpr double kCostOfKeptRow = 4;     // copying a row into memory and hashing it
inline constexpr double kCostOfPair = 1;        // combining two rows, and testing a factor
inline constexpr double kCostOfIndexedRow = 8;  // adding a row to a temporary index

// These two are assumed.
inline constexpr double kCostOfHashJoin = 500;  // preparing one, without any rows
inline constexpr double kCostOfSubquery = 100;  // one run of a correlated subquery

}  // namespace nx
