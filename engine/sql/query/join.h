#pragma once

#include <functional>
#include <memory>
#include <span>
#include <string_view>

#include "engine/sql/condition/condition.h"
#include "engine/sql/query/table_ref.h"

namespace nx {

class JoinColumns;
class RowWriter;
class TnxSqlRowBuilder;

class TnxSqlUsingItem final : public TnxSqlNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlUsingItem"; }
  NodeMembers Members() override { return {name}; }
  void Print(SqlText& sql) const override { sql << " " << name; }
  bool ReferencesField(std::string_view /*table*/, std::string_view field) override {
    return name.Is(field);
  }

  WrittenText name;
};

class TnxSqlUsingList final : public NodeList<TnxSqlUsingItem> {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlUsingList"; }
};

// left [NATURAL] kind JOIN right [ON condition | USING (columns)]. In a chain of joins, the left
// side contains all joins before this one.
//
// The rows of a join are copied into a result of its own. Most inner joins avoid that: the SELECT
// takes their sides into its FROM list and their conditions into its WHERE. Other joins are taken
// apart where that pays, see from_parts.h.
class TnxSqlJoinTableExp final : public QueryNode {
 public:
  enum class Kind { kCross, kInner, kLeft, kRight, kFull, kLast = kFull };
  TnxSqlJoinTableExp();
  ~TnxSqlJoinTableExp() override;

  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlJoinTableExp"; }
  NodeMembers Members() override { return {kind, natural, left, right, on, using_list}; }
  void Print(SqlText& sql) const override;
  bool AnyNode(FunctionRef<bool(TnxSqlNode&)> question, bool enter_queries) override {
    return enter_queries && QueryNode::AnyNode(question, enter_queries);
  }
  TnxSqlFieldProxy* ResolveColumn(TnxSqlContext& context, ColumnQuestion& question) override;

  // The following functions need a bound join that hasn't made rows yet.

  // The columns of the result, under the names that they have in the two sides.
  [[nodiscard]] std::vector<FromColumn> Columns() const;
  // The column of a side from which a column of the result is copied.
  [[nodiscard]] TnxSqlFieldProxy* SourceOf(size_t result_column) const;
  // Takes what Columns returned. Columns that aren't marked as used stay NULL.
  void FillOnly(std::span<const FromColumn> columns);
  bool ExpectCondition(TnxSqlContext& context, const LaterCondition& later) override;

  Kind kind = Kind::kInner;
  bool natural = false;
  Child<TnxSqlTableRef> left{this};
  Child<TnxSqlTableRef> right{this};
  OptionalChild<TnxSqlCondExp> on{this};
  OptionalChild<TnxSqlUsingList> using_list{this};

 private:
  TnxSqlTableProxy& Bind(TnxSqlContext& context) override;
  uint64_t Fill(TnxSqlContext& context) override;
  void Unbind() override;

  void CheckClauses() const;
  void CheckNamesOfSelect() const;
  FromColumn* FindInSides(const ColumnQuestion& question) const;
  void MakeBuilder(TnxSqlContext& context);

  std::unique_ptr<JoinColumns> columns_;
  std::unique_ptr<TnxSqlTableProxy> rows_;
  std::unique_ptr<RowWriter> writer_;
  std::unique_ptr<TnxSqlRowBuilder> builder_;
  TnxSqlCondExp* later_condition_ = nullptr;
  // For a column that the condition names: the column of a side from which it is copied, or null.
  std::function<TnxSqlFieldProxy*(const TnxSqlFieldProxy&)> source_of_;
};

}  // namespace nx
