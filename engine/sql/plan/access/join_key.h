#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "engine/sql/condition/comparer.h"
#include "engine/sql/table/field_proxy.h"

namespace nx {

class TnxSqlCondFactor;

// A factor "column = column", seen from the table of one of them.
struct JoinRelation {
  TnxSqlCondFactor* factor;
  TnxSqlFieldProxy* own;
  TnxSqlFieldProxy* other;  // of another table
  Comparer comparer;        // with `own` on its left

  [[nodiscard]] JoinRelation Swapped() const { return {factor, other, own, comparer.Swapped()}; }
  // True if equal values can be found by a hash or by sorting. Not so for floating numbers, which
  // "=" compares with a tolerance.
  [[nodiscard]] bool IsStrict() const;
  // True if both columns hold whole numbers in the same units.
  [[nodiscard]] bool IsIntegral() const;
};

// Returns nothing for any other kind of factor.
std::optional<JoinRelation> GetJoinRelation(TnxSqlContext& context, TnxSqlCondFactor& factor,
                                            const TnxSqlTableProxy& table);

// The equalities by which the rows of other tables find their partners in one table. Two keys are
// equal when "=" says so.
class JoinKey {
 public:
  using Hashes = std::array<uint64_t, kMostRows>;  // by the row's number
  using Side = TnxSqlFieldProxy* JoinRelation::*;

  // The relation must be strict.
  void Add(const JoinRelation& relation) { relations_.push_back(relation); }
  [[nodiscard]] bool Empty() const { return relations_.empty(); }
  [[nodiscard]] const JoinRelation& First() const { return relations_.front(); }
  [[nodiscard]] const std::vector<JoinRelation>& Relations() const { return relations_; }
  [[nodiscard]] bool Has(const TnxSqlCondFactor& factor) const {
    return std::ranges::count(relations_, &factor, &JoinRelation::factor) > 0;
  }
  [[nodiscard]] bool HasColumn(const TnxSqlFieldProxy& column) const {
    return std::ranges::any_of(relations_, [&](const JoinRelation& relation) {
      return relation.own->Number() == column.Number();
    });
  }
  // True if equal hashes mean equal keys.
  [[nodiscard]] bool HashDecides() const {
    return relations_.size() == 1 && relations_.front().IsIntegral();
  }

  // Hashes the columns of one side, whose tables are in the batch. Returns the rows that have no
  // NULL there, in `room` or as they were given. The high bits of a hash are the best ones.
  RowSet Hash(Side side, const RowBatch& batch, RowSet rows, Hashes& hashes, RowList& room) const;
  // Neither of the two keys may contain a NULL.
  [[nodiscard]] bool Equal(const std::byte* own_record, const RowBatch& others,
                           RowNumber row) const;

 private:
  std::vector<JoinRelation> relations_;
};

}  // namespace nx
