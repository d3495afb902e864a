#pragma once

#include <deque>
#include <span>
#include <string>
#include <vector>

#include "engine/sql/plan/access/key_relation.h"
#include "engine/sql/plan/choice/join_term.h"

namespace nx {

// Indices that don't exist but would help a join. The planner treats them like real ones, though
// they have no descriptor. Such an index is built as a temporary one only when a range is set on
// it.
class AutomaticIndices {
 public:
  // Adds some to a table, for the columns that the terms compare by "=" or IN. Returns false when
  // none of them would help.
  bool AddJoinIndexes(PlanRun& run, size_t place, std::span<const JoinTerm> terms);

  // The table's own indices, followed by the automatic ones.
  [[nodiscard]] std::vector<const IndexInfo*> AllOf(const TnxSqlTableProxy& table) const;
  // All indices that begin with the factor's column and can serve it, the automatic ones first.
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

// The relation for a table that is searched by the factor again and again, and too large to be kept
// in memory. The log doesn't mention this index.
TnxSqlKeyRelation AutomaticRelation(const KeyFactor& key);

}  // namespace nx
