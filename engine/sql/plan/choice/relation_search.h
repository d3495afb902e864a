#pragma once

#include <optional>

#include "engine/base/function_ref.h"
#include "engine/sql/plan/choice/automatic_indices.h"
#include "engine/sql/plan/choice/join_term.h"
#include "engine/sql/plan/choice/table_sample.h"

namespace nx {

// Finds the index by which one table of a join is searched best.
class RelationSearch {
 public:
  // The arguments must outlive the object.
  RelationSearch(PlanRun& run, const AutomaticIndices& automatic)
      : run_(run), automatic_(automatic) {}

  struct Found {
    std::optional<TnxSqlKeyRelation> relation = std::nullopt;
    const JoinTerm::Key* first = nullptr;  // the key of its first segment
    int count = 0;                         // of the keys that an index serves
  };
  using BeginTest = FunctionRef<bool(const JoinTerm::Key& first)>;
  using FollowTest = FunctionRef<bool(const JoinTerm::Key& first, const JoinTerm::Key& next)>;

  Found Find(const JoinTerm::Table& table) {
    return Find(
        table, [](const JoinTerm::Key&) { return true; },
        [](const JoinTerm::Key&, const JoinTerm::Key&) { return true; });
  }
  // `may_begin` admits keys for the first segment of an index, and `may_follow` further ones.
  Found Find(const JoinTerm::Table& table, BeginTest may_begin, FollowTest may_follow);

 private:
  [[nodiscard]] bool IsBetter(const JoinTerm::Table& table, const Found& new_one,
                              const Found& old_one);
  // About how many rows the relation finds. It must not depend on another table.
  double RowsFoundBy(TnxSqlTableProxy& table, const TnxSqlKeyRelation& relation);

  PlanRun& run_;
  const AutomaticIndices& automatic_;
  SampledTables samples_;
};

}  // namespace nx
