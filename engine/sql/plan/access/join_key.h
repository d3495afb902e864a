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

// A factor that compares a value of one table with a value of anything else, seen from that table:
//
//   UPPER(own.name) = UPPER(other.name)
//   own.day * 2 = other.day + third.day
struct ValueRelation {
  TnxSqlCondFactor* factor;
  TnxSqlSimpleExpression* own;     // names columns of the table, and of no other one
  TnxSqlSimpleExpression* other;   // names no column of the table
  const TnxSqlFieldProxy* column;  // one of those that `own` names
  Comparer comparer;               // with `own` on its left
};

// Returns nothing for any other kind of factor, and where no hash can find equal values.
std::optional<ValueRelation> GetValueRelation(TnxSqlContext& context, TnxSqlCondFactor& factor,
                                              const TnxSqlTableProxy& table);

// True if the factor has the same result for a row whenever it is tested, also in its subqueries.
bool IsSteady(TnxSqlContext& context, TnxSqlNode& factor);

// The equalities by which rows find their partners in one table, by a hash of their values.
class JoinKey {
 public:
  using Hashes = std::array<uint64_t, kMostRows>;  // by the row's number
  enum class Side : uint8_t { kOwn, kOther };
  // The hash of a row with a value that can't be hashed or, as a division by zero, not even
  // calculated. Such a row may have any key: it must be tested with every row of the other side.
  static constexpr uint64_t kAnyKey = 0xD1B54A32D192ED03;

  // The relation must be strict.
  void Add(const JoinRelation& relation) { relations_.push_back(relation); }
  // The context must be that of all later calls. It outlives the key.
  void Add(TnxSqlContext& context, const ValueRelation& relation) {
    context_ = &context;
    values_.push_back(relation);
  }
  // Rows of this side that don't pass the factor have no partner. It names only tables of that
  // side, and never fails. The context must be that of all later calls.
  void AddFilter(TnxSqlContext& context, Side side, TnxSqlCondFactor& factor) {
    context_ = &context;
    filters_[static_cast<size_t>(side)].push_back(&factor);
  }
  // True if there is no equality.
  [[nodiscard]] bool Empty() const { return relations_.empty() && values_.empty(); }
  // How many equalities there are.
  [[nodiscard]] size_t Count() const { return relations_.size() + values_.size(); }
  // Those between columns.
  [[nodiscard]] const std::vector<JoinRelation>& Relations() const { return relations_; }
  // True if rows with equal keys needn't be tested for the factor.
  [[nodiscard]] bool Decides(const TnxSqlCondFactor& factor) const {
    return std::ranges::count(relations_, &factor, &JoinRelation::factor) > 0;
  }
  // True if an equality is about the column, maybe inside a function.
  [[nodiscard]] bool HasColumn(const TnxSqlFieldProxy& column) const;
  // True if equal hashes mean equal keys.
  [[nodiscard]] bool HashDecides() const {
    return values_.empty() && relations_.size() == 1 && relations_.front().IsIntegral();
  }
  // False if no row has kAnyKey.
  [[nodiscard]] bool HasValues() const { return !values_.empty(); }

  // Hashes the values of one side, whose tables are in the batch. Returns the rows that have no
  // NULL there and pass its filters, in `room` or as they were given. The high bits of a hash are
  // the best ones. May leave the tables on any row.
  RowSet Hash(Side side, const RowBatch& batch, RowSet rows, Hashes& hashes, RowList& room) const;
  // Whether the columns are equal, none of which may be NULL. Calculated values must be compared by
  // testing their factor.
  [[nodiscard]] bool Equal(const std::byte* own_record, const RowBatch& others,
                           RowNumber row) const;

 private:
  // Hash for one of the values_.
  RowSet HashValues(const ValueRelation& relation, Side side, const RowBatch& batch, RowSet rows,
                    Hashes& hashes, RowList& room) const;

  std::vector<JoinRelation> relations_;
  std::vector<ValueRelation> values_;
  std::array<std::vector<TnxSqlCondFactor*>, 2> filters_;  // by the side
  TnxSqlContext* context_ = nullptr;
};

}  // namespace nx
