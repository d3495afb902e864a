#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "engine/sql/plan/access/join_key.h"
#include "engine/sql/plan/access/key_relation.h"
#include "engine/sql/plan/access/row_filter.h"
#include "engine/sql/plan/access/row_range.h"
#include "engine/sql/plan/choice/named_tables.h"

namespace nx {

// How an InnerLoop finds partners, as far as that is known before the first row.
//
// To "keep" a table means to read it once, into memory. The factors are then tested at three
// moments. In this join, the table of marks is kept:
//
//   SELECT ... FROM pupils p, marks m WHERE m.grade < 3 AND m.pupil = p.id AND m.given > p.came
//
// Only marks with "m.grade < 3" are kept, since it names no other table. A hash finds those with
// "m.pupil = p.id". The rest is tested for each mark that it finds.
struct InnerPlan {
  // What the join makes of an outer row.
  enum class Kind : uint8_t {
    kInner,  // one row with each partner
    kOuter,  // the same, or one with the table's null row if there is no partner
    kAnti,   // one with the null row if there is no partner, else none
    kSemi,   // nothing: the loop only tells which rows have a partner
  };
  struct Use {
    Kind kind;
    bool repeated;  // the query runs for each row of another one
  };
  enum class Way : uint8_t {
    kReadEachTime,  // what an index has for the outer row, as for a.id < b.id; or all of the table
    kReadOrKeep,    // the same for a.id = b.id, until keeping costs less than further searches
    kKeepAtOnce,    // no index of the table serves a.x = b.x
    kCompare,       // for "b.room = a.room AND b.day BETWEEN a.day AND a.day + 3" with an index on
                    // b.day: it is kept, unless the index finds fewer rows than the hash
    kKeepRepeated,  // all outer rows meet the same rows, which are kept for the second one
    kReadOrIndex,   // the table is too large, or no hash finds a float: after some scans it gets a
                    // temporary index
  };

  // Each factor of `terms` may name the range's table and tables around it, but none further in.
  static InnerPlan Make(TnxSqlContext& context, const TnxSqlRowRange& range,
                        const std::vector<Factors>& terms, const NamedTables& named, Use use);

  // True if the loop serves the outermost table of a repeated query better than a range alone: some
  // columns must equal values of the outer rows, and no index of the table finds them.
  [[nodiscard]] bool ReplacesScans() const { return serves_next_run && way != Way::kReadOrKeep; }
  // One partner is enough, and as in "b.x > a.x", a scan mostly finds it soon.
  [[nodiscard]] bool EndsSoon() const { return kind >= Kind::kAnti && keys.empty(); }

  Kind kind;
  bool serves_next_run;  // what one run of the query has in memory serves the next one too
  Way way = Way::kReadEachTime;
  // Each scan searches the index for the same values of a query, as in "p.id IN (SELECT pupil FROM
  // marks)". It gets all of them before it finds the first row.
  bool repeats_query_of_in = false;
  std::optional<KeyFactor> indexable;  // the equality that a temporary index would serve

  // What the hash finds, if anything: the equalities that all terms have. Where each term has
  // others besides, as in "b.x = a.x OR UPPER(b.name) = UPPER(a.name)", it has a key of its own. In
  // "b.x = a.x OR b.kind = 3 AND b.y > a.y", that of the second term only has a filter.
  std::vector<JoinKey> keys;
  RowFilter own;  // what kept rows have passed
  RowFilter own_without_queries;
  bool has_own_queries = false;
  Factors own_factors;  // of own_without_queries, if there is one term
  RowFilter rest;       // what is left to be tested for a kept row

 private:
  using FactorTest = FunctionRef<bool(TnxSqlCondFactor&)>;

  InnerPlan(TnxSqlContext& context, const TnxSqlRowRange& range, const std::vector<Factors>& terms,
            const NamedTables& named, Use use);
  void FindKeys(TnxSqlContext& context, const TnxSqlTableProxy& table,
                const std::vector<Factors>& terms, const NamedTables& named, FactorTest names_outer,
                FactorTest varies);
  [[nodiscard]] Way ChooseWay(const TnxSqlRowRange& range, FactorTest is_own,
                              FactorTest varies) const;
};

}  // namespace nx
