#pragma once

namespace nx {

// What the steps of a plan cost. Wherever a plan chooses between two ways, it adds these up for
// each, and IsFarCheaper compares the sums.
//
// The unit is a row that a scan reads and looks up in a small hash table: about 10 nanoseconds.
// `scripts/bench sql.costs` measures the others, on a million rows that lie in the cache.
inline constexpr double kCostOfSearch = 25;     // finding a key in an index
inline constexpr double kCostOfFoundRow = 5;    // reading a row that an index has found
inline constexpr double kCostOfKeptRow = 4;     // copying a row into memory and hashing it
inline constexpr double kCostOfPair = 1;        // combining two rows, and testing a factor
inline constexpr double kCostOfIndexedRow = 8;  // adding a row to a temporary index

// These are assumed.
inline constexpr double kCostOfHashJoin = 500;    // preparing one, without any rows
inline constexpr double kCostOfSpilledRow = 100;  // keeping a row in the temporary storage
inline constexpr double kCostOfSubquery = 100;    // one run of a correlated subquery
inline constexpr double kRunsOfSubquery = 500;    // for how many rows around it one runs
inline constexpr double kCostOfEstimate = 60;     // asking an index how many rows a range has
inline constexpr double kCostOfSample = 1500;     // reading some rows here and there in a table
inline constexpr double kCostOfTrial = 1000;      // joining a few rows with one more table

// Reading a table into memory.
constexpr double CostOfKeeping(double rows) { return rows * (1 + kCostOfKeptRow); }

// True if another way is worth taking in place of the usual one. Estimates are rough, and without
// ORDER BY the rows may come in another order then. So the other way must cost a third less.
//
// Finding out what the other way costs has a price too. It is worth paying if the usual way costs
// far more than that: IsFarCheaper(kCostOfSample, usual).
constexpr bool IsFarCheaper(double other, double usual) { return 1.5 * other < usual; }

}  // namespace nx
