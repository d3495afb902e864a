#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/sql/query/join.h"
#include "engine/sql/query/row_writer.h"
#include "engine/sql/query/unique_names.h"

namespace nx {

// The columns of a join's result: first those that NATURAL or USING merges from both sides, then
// the other ones of the left side and of the right side. Both sides must be open and outlive this
// object.
class JoinColumns {
 public:
  struct Column {
    std::string result_name;
    // Where the column comes from: one side, or both if it was merged.
    FromColumn* left = nullptr;
    FromColumn* right = nullptr;
    // for a merged column: the value of the side that isn't NULL
    TnxSqlSimpleExpression* either = nullptr;
    bool used = true;

    [[nodiscard]] FromColumn& Source() const { return left != nullptr ? *left : *right; }
  };

  // Throws for a name behind USING that a side lacks.
  explicit JoinColumns(TnxSqlJoinTableExp& join);

  [[nodiscard]] std::span<Column> All() { return columns_; }
  [[nodiscard]] TnxSqlFieldDefList Define(TnxSqlContext& context) const;
  [[nodiscard]] ColumnSource SourceOf(TnxSqlContext& context, const Column& column) const;
  // The equalities of NATURAL or USING; null when there are none.
  [[nodiscard]] TnxSqlCondExp* MergeCondition() const {
    return merge_condition_ ? &*merge_condition_ : nullptr;
  }
  // Resolves a name inside the nodes that this object has made; null for any other name.
  [[nodiscard]] FromColumn* FindMerged(const ColumnQuestion& question) const;

 private:
  void Merge(FromColumn& left, FromColumn& right);
  void AddOthers(TnxSqlTableRef& side);

  TnxSqlJoinTableExp& join_;
  std::vector<Column> columns_;
  UniqueNames names_;  // of the result's
  Child<TnxSqlCondExp> merge_condition_;
  Children<TnxSqlSimpleExpression> coalesced_;
};

// The first column with this name, or null. An empty `table` matches every table.
FromColumn* FindColumn(TnxSqlTableRef& side, std::string_view table, std::string_view column);

}  // namespace nx
