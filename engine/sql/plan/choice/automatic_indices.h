#pragma once

#include <deque>
#include <span>
#include <string>
#include <vector>

#include "engine/sql/plan/access/key_relation.h"
#include "engine/sql/plan/choice/join_term.h"

namespace nx {

// Indices that a join would like its tables to have. The planner takes them for real ones, but they
// have no descriptor: one is built, as a temporary index, only when a range is set on it.
class AutomaticIndices {
 public:
  // Thinks of some for the columns that the terms compare by "=" or IN. False when there are none.
  bool AddJoinIndexes(PlanRun& run, TnxSqlTableProxy& table, std::span<const JoinTerm> terms);

  // The table's own indices, and then these.
  [[nodiscard]] std::vector<const IndexInfo*> AllOf(const TnxSqlTableProxy& table) const;
  // Those of both kinds that begin with the factor's column and can serve it, these first.
  [[nodiscard]] std::vector<const IndexInfo*> Serving(const KeyFactor& key) const;

 private:
  using Columns = std::span<const TnxSqlFieldProxy* const>;
  struct Index {
    const TnxSqlTableProxy* table;
    std::string name;
    IndexInfo info;
  };

  void AddJoinIndex(StatementLog& log, const TnxSqlTableProxy& table, Columns columns);
  [[nodiscard]] std::string UniqueAutoIndexName(const TnxSqlTableProxy& table) const;

  std::deque<Index> indices_;
};

// Building an index takes about as long as so many scans of its table.
inline constexpr uint64_t kScansPerIndex = 20;

// For a table that is searched by the factor again and again, and too large to be kept in memory.
// The log knows nothing of this index.
TnxSqlKeyRelation AutomaticRelation(const KeyFactor& key);

}  // namespace nx
