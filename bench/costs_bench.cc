/*
 * Times queries on the engine alone and derives each cost by subtraction: what is already known is
 * taken off, and the rest is divided by how often the new step happens. Later figures build on
 * `scanned` and `search`, and indexes are added between the queries, so the order of the steps
 * matters.
 */
#include <algorithm>
#include <limits>
#include <string>
#include <vector>

#include "bench/both_sides.h"
#include "engine/server/session/server_database.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/table/table_proxy.h"

// Measures the costs in engine/sql/plan/access/costs.h, on a million rows that lie in the cache.
// Each line has the nanoseconds for a scanned row, those for the other step, and how many scanned
// rows that step costs.

namespace {

using namespace nx;
using namespace nx::peer;

constexpr int32_t kRows = 1'000'000;
constexpr int32_t kFew = 1000;  // also the number of teams

constexpr std::string_view kTables = R"(
CREATE TABLE many (id INTEGER PRIMARY KEY, even INTEGER, team INTEGER, mark INTEGER, name TEXT(40));
CREATE TABLE few (id INTEGER PRIMARY KEY, odd INTEGER, mark INTEGER))";

void Fill(BothSides& sides) {
  sides.Run(kTables);
  sides.Run("START TRANSACTION");
  Prepared many(sides, "INSERT INTO many VALUES (?, ?, ?, ?, ?)");
  Prepared few(sides, "INSERT INTO few VALUES (?, ?, ?)");
  for (int32_t id = 0; id < kRows; ++id) {
    // The factor ends in 1 and so shares no divisor with a million: every number below kRows comes
    // up exactly once. Id 1 gives 654321, which makes team 321. The product needs 64 bits.
    const auto scattered = static_cast<int32_t>(int64_t{id} * 7'654'321 % kRows);
    many.Ours({id, 2 * scattered, scattered % kFew, scattered, "a name of some length"});
    // An odd number here never equals an `even` of the other table, while each mark has exactly
    // one partner there.
    if (id < kFew) few.Ours({id, 2 * scattered + 1, scattered});
  }
  sides.Run("COMMIT");
}

}  // namespace

void costs_bench(Bench& bench) {
  if (!bench.WantsSomeOf("sql.costs.")) return;
  BothSides sides;
  Fill(sides);
  const auto time = [&](const std::string& sql) {
    // Prepared wants a statement for SQLite as well; this one is never run.
    Prepared query(sides, sql, "SELECT 1");
    double best = std::numeric_limits<double>::infinity();
    for (int i = 0; i < 7; ++i) best = std::min(best, Bench::Time([&] { query.Ours(); }));
    return best;
  };
  const double scanned = time("SELECT COUNT(*) FROM few f, many m WHERE m.mark = f.mark") / kRows;
  const double hashed = time("SELECT COUNT(*) FROM many a, many b WHERE a.mark = b.mark") / kRows;
  bench.Report("sql.costs.kept_row", scanned, hashed - scanned);
  // Each row has 20 partners.
  const double pairs = time(
      "SELECT COUNT(*) FROM many a, many b WHERE a.id < 20000 AND b.team = a.team AND "
      "b.mark > a.mark");
  // Ids below 20000 spread evenly over the 1000 teams, 20 to each, so each of the million rows of
  // b meets 20 rows of a.
  bench.Report("sql.costs.pair", scanned, (pairs / kRows - scanned) / 20);

  // Created only now, because an index could change the plans of the queries above.
  sides.Run("CREATE INDEX by_even ON many (even)");
  const double search = time("SELECT COUNT(*) FROM few f, many m WHERE m.even = f.odd") / kFew;
  bench.Report("sql.costs.search", scanned, search);
  sides.Run("CREATE INDEX by_team ON many (team)");
  const double found =
      time("SELECT COUNT(*) FROM few f, many m WHERE f.id < 100 AND m.team = f.id AND m.mark >= 0");
  // 100 searches find 1000 rows each, so the rest is divided by 100,000. The condition on mark
  // holds for all of them, but mark is not in the index by_team.
  bench.Report("sql.costs.found_row", scanned, (found - 100 * search) / (100 * kRows / kFew));

  auto& database = dynamic_cast<TnxServerDatabase&>(sides.ours.Database());
  const auto many = AcquireDatabaseProxy(database, {}).OpenTable("many", {OpenKind::kRead});
  const std::vector<int32_t> mark = {3};
  // Fields count from 0, so 3 is mark. This is timed once, not seven times.
  const double index = Bench::Time([&] { AddTemporaryIndex(*many, "by_mark", mark); });
  bench.Report("sql.costs.indexed_row", scanned, index / kRows);
}
