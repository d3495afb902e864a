#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/sql/query/join.h"
#include "engine/sql/query/row_writer.h"
#include "engine/sql/query/unique_names.h"

namespace nx {

// The columns of a join's result: first those that NATURAL or USING makes of two, then the others
// of the left side and of the right one. Both sides are open, and outlive it.
class JoinColumns {
 public:
  struct Column {
    std::string result_name;
    // One of the two, or both.
    FromColumn* left = nullptr;
    FromColumn* right = nullptr;
    TnxSqlSimpleExpression* either = nullptr;  // of both: the one that isn't NULL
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
  // For a name inside the nodes that were made here; null for all others.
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

// The first one of that name; an empty table stands for any. Null when there is none.
FromColumn* FindColumn(TnxSqlTableRef& side, std::string_view table, std::string_view column);

}  // namespace nx
