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
  // Equal values can be found by a hash or by sorting. Floating numbers have a tolerance.
  [[nodiscard]] bool IsStrict() const;
  // Both columns hold whole numbers in the same units.
  [[nodiscard]] bool IsIntegral() const;
};

// Nothing for every other kind of factor.
std::optional<JoinRelation> GetJoinRelation(TnxSqlContext& context, TnxSqlCondFactor& factor,
                                            const TnxSqlTableProxy& table);

// The equalities by which rows of other tables find their partners in one. Equal is what "=" says.
class JoinKey {
 public:
  using Hashes = std::array<uint64_t, kMostRows>;  // by the row's number
  using Side = TnxSqlFieldProxy* JoinRelation::*;

  // A strict one.
  void Add(const JoinRelation& relation) { relations_.push_back(relation); }
  [[nodiscard]] bool Empty() const { return relations_.empty(); }
  [[nodiscard]] const JoinRelation& First() const { return relations_.front(); }
  [[nodiscard]] const std::vector<JoinRelation>& Relations() const { return relations_; }
  [[nodiscard]] bool Has(const TnxSqlCondFactor& factor) const {
    return std::ranges::count(relations_, &factor, &JoinRelation::factor) > 0;
  }
  // Equal hashes are equal keys.
  [[nodiscard]] bool HashDecides() const {
    return relations_.size() == 1 && relations_.front().IsIntegral();
  }

  // Of the columns of one side, whose tables are in the batch. Gives those of the rows that have no
  // NULL there, listed in `room` or as they are; the high bits of a hash are the good ones.
  RowSet Hash(Side side, const RowBatch& batch, RowSet rows, Hashes& hashes, RowList& room) const;
  // Neither has a NULL.
  [[nodiscard]] bool Equal(const std::byte* own_record, const RowBatch& others,
                           RowNumber row) const;

 private:
  std::vector<JoinRelation> relations_;
};

}  // namespace nx
