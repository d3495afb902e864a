#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/access/key_source.h"
#include "engine/sql/query/clauses.h"
#include "engine/sql/query/flattening.h"
#include "engine/sql/query/table_ref.h"
#include "engine/storage/rows/row_order.h"

namespace nx {

class BoundSelect;
class Pushdown;

// SELECT [DISTINCT] [TOP count [PERCENT] [, start]] selection [INTO table] FROM tables [WHERE ...]
// [GROUP BY ...] [HAVING ...] [ORDER BY ...]
//
// Holds what was written and says which column a name means; BoundSelect makes the rows. One that
// was written without FROM reads "#dummy".
class TnxSqlSELECT final : public QueryNode, public KeySourceQuery {
 public:
  // A number of TOP: as it was written, or by an expression or a parameter.
  struct TopValue {
    explicit TopValue(TnxSqlNode* owner) : expression(owner) {}
    [[nodiscard]] bool IsWritten() const { return number != -1 || expression; }

    int32_t number = -1;
    OptionalChild<TnxSqlSimpleExpression> expression;
  };

  TnxSqlSELECT();
  ~TnxSqlSELECT() override;

  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlSELECT"; }
  NodeMembers Members() override;
  [[nodiscard]] int32_t GetStreamVersion() const override { return top_start.expression ? 3 : 2; }
  void Stream(RoutineStream& stream) override;
  void Print(SqlText& sql) const override;
  void ForEachNode(FunctionRef<void(TnxSqlNode&)> visit, bool enter_queries) override {
    if (enter_queries) QueryNode::ForEachNode(visit, enter_queries);
  }
  bool ReferencesTable(std::string_view name) override;
  bool ReferencesField(std::string_view table, std::string_view field) override;
  bool ShowsAllOf(std::string_view table) override;

  ErrorCode Execute(TnxSqlContext& context, StatementResult& result) override;
  [[nodiscard]] bool IsStandAloneQuery() const override { return into.Empty(); }
  [[nodiscard]] bool InvalidatesBindings() const override { return !into.Empty(); }

  TnxSqlFieldProxy* ResolveColumn(TnxSqlContext& context, ColumnQuestion& question) override;

  // Once its tables are open.

  // Whose rows are joined: the FROM items, but in place of a view or derived table that was merged
  // those of its query, and in place of an outer join that was taken apart its first tables.
  [[nodiscard]] std::span<TnxSqlTableRef* const> Sources() const { return sources_; }
  // LEFT JOIN table ON condition, behind all sources.
  struct OuterSource {
    TnxSqlTableRef* table;
    TnxSqlCondExp* on;
  };
  [[nodiscard]] std::span<const OuterSource> OuterSources() const { return outer_sources_; }
  // The one table that all rows come from; null when there are several.
  [[nodiscard]] TnxSqlTableProxy* OnlyTable() const {
    return sources_.size() == 1 && outer_sources_.empty() ? &sources_.front()->Table() : nullptr;
  }
  // One of all these has the column.
  [[nodiscard]] bool Owns(const TnxSqlFieldProxy& column) const;

  // Once it is bound.

  // The WHERE together with those of merged queries; null when there is none. With outer sources,
  // the part that doesn't name them.
  [[nodiscard]] TnxSqlCondExp* Condition() const;
  // With outer sources, all of it.
  [[nodiscard]] TnxSqlCondExp* LastCondition() const {
    return static_cast<TnxSqlCondExp*>(last_condition_.Get());
  }
  // The column of its sources that a column of the result shows; null for an expression.
  [[nodiscard]] TnxSqlFieldProxy* SourceOf(size_t result_column) const;
  [[nodiscard]] bool IsResult(const TnxSqlTableProxy& table) const;
  void ExpectCondition(TnxSqlContext& context, const LaterCondition& later) override;

  // It has GROUP BY, HAVING, or an aggregate in its selection. Doesn't bind.
  [[nodiscard]] bool IsGrouped() const;

  // As a subquery

  // The node above it is an operand or a predicate.
  [[nodiscard]] bool IsSubqueryOperand() const;
  const TnxLocaleDescriptor* GetResultLocale(TnxSqlContext& context) override;
  bool HasRows(TnxSqlContext& context);
  // NULL without a row. Throws for several rows or columns.
  Variant GetScalarValue(TnxSqlContext& context);
  // Of one that isn't correlated: its rows in this order, which lives as long as the binding.
  TnxSqlTableProxy& ExecuteSorted(TnxSqlContext& context, const RowOrder& order);
  void ForEachKeyValue(TnxSqlContext& context, bool ascending,
                       FunctionRef<void(Variant)> take) override;

  bool distinct = false;
  TopValue top_count{this};
  bool top_percent = false;
  TopValue top_start{this};
  OptionalChild<TnxSqlSelectionList> selection{this};
  WrittenText into;
  WrittenText into_database;
  Child<TnxSqlTableRefList> from{this};
  OptionalChild<TnxSqlCondExp> where{this};
  OptionalChild<TnxSqlGroupColumnList> group_by{this};
  OptionalChild<TnxSqlCondExp> having{this};
  OptionalChild<TnxSqlOrderList> order_by{this};

  // What simplifying adds.
  Flattening flattening;
  // It is distinct so that a join finds each value once: NULLs may come twice.
  bool lists_keys = false;

 private:
  TnxSqlTableProxy& Bind(TnxSqlContext& context) override;
  uint64_t Fill(TnxSqlContext& context) override;
  void Unbind() override;
  void CheckUseAsTable() const override;
  bool SimplifyStep(TnxSqlContext& context) override;

  void OpenTables(TnxSqlContext& context);
  void AddSource(TnxSqlContext& context, TnxSqlTableRef& source);
  void RestrictBy(const TnxSqlCondExp& condition, TnxSqlNode* scope);
  void SplitCondition(TnxSqlContext& context);
  [[nodiscard]] bool SeesTables(const TnxSqlNode& asker) const;
  void SaveResult(TnxSqlContext& context, StatementResult& result);

  size_t open_items_ = 0;
  std::vector<TnxSqlTableRef*> sources_;
  std::vector<OuterSource> outer_sources_;
  Children<TnxSqlCondExp> outer_conditions_{this};
  std::vector<TnxSqlSELECT*> merged_;
  std::vector<TnxSqlJoinTableExp*> merged_joins_;  // inner ones
  OptionalChild<TnxSqlCondExp> last_condition_{this};
  std::vector<std::unique_ptr<Pushdown>> from_above_;
  OptionalChild<TnxSqlCondExp> condition_{this};  // unless it is the WHERE as it was written
  std::unique_ptr<BoundSelect> bound_;
  OuterValues has_rows_for_;
  std::optional<bool> has_rows_;
  std::optional<RowOrder> key_order_;
  const RowOrder* sorted_by_ = nullptr;
  uint64_t sorted_run_ = 0;
};

// SELECT * FROM the one item.
std::unique_ptr<TnxSqlSELECT> SelectAllFrom(std::unique_ptr<TnxSqlTableRef> item);

}  // namespace nx
