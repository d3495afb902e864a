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
#include "engine/sql/query/from_parts.h"
#include "engine/sql/query/table_ref.h"
#include "engine/storage/rows/row_order.h"

namespace nx {

class BoundSelect;
class ColumnEquality;
struct Comparer;
class Pushdown;
class SemiJoin;

// The column in "column IN (SELECT ...)".
struct TestedColumn {
  TnxSqlFieldProxy* column = nullptr;
  const Comparer* comparer = nullptr;  // of the IN
};

// SELECT [DISTINCT] [TOP count [PERCENT] [, start]] selection [INTO table] FROM tables [WHERE ...]
// [GROUP BY ...] [HAVING ...] [ORDER BY ...]
//
// Holds what was written, and knows which column a name means. BoundSelect makes the rows. A SELECT
// without FROM reads the table "#dummy".
class TnxSqlSELECT final : public QueryNode, public KeySourceQuery {
 public:
  // A number of TOP: written as digits, or given by an expression or a parameter.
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

  void Execute(TnxSqlContext& context, StatementResult& result) override;
  [[nodiscard]] bool IsStandAloneQuery() const override { return into.Empty(); }
  [[nodiscard]] bool InvalidatesBindings() const override { return !into.Empty(); }
  // SELECT ... INTO makes a table, which stays unless it is a "#" table.
  [[nodiscard]] DataAccess OwnDataAccess() const override {
    return into.Empty() || into.Text().starts_with('#') ? DataAccess::kReads
                                                        : DataAccess::kModifies;
  }

  TnxSqlFieldProxy* ResolveColumn(TnxSqlContext& context, ColumnQuestion& question) override;

  // The following functions need open tables.

  // The tables whose rows are joined. These are the FROM items, with two exceptions. A view or
  // derived table that was merged is replaced by the tables of its query. An outer join that was
  // taken apart is replaced by its first tables.
  [[nodiscard]] std::span<TnxSqlTableRef* const> Sources() const { return sources_; }
  // The queries of the views and derived tables that were merged, also of those inside them.
  [[nodiscard]] std::span<const TnxSqlSELECT* const> MergedQueries() const {
    return merged_queries_;
  }
  // A "LEFT JOIN (tables) ON condition" that comes after all sources. Several tables are joined
  // with each other by the same condition.
  struct OuterSource {
    std::vector<TnxSqlTableRef*> tables;
    TnxSqlCondExp* on;
  };
  [[nodiscard]] std::span<const OuterSource> OuterSources() const { return outer_sources_; }
  // The table if all rows come from a single one, else null.
  [[nodiscard]] TnxSqlTableProxy* OnlyTable() const {
    return sources_.size() == 1 && outer_sources_.empty() ? &sources_.front()->Table() : nullptr;
  }
  // True if the column belongs to one of these tables.
  [[nodiscard]] bool Owns(const TnxSqlFieldProxy& column) const;

  // The following functions need bound names.

  // The WHERE combined with those of merged queries; null when there is none. With outer sources,
  // only the part that doesn't name them.
  [[nodiscard]] TnxSqlCondExp* Condition() const;
  // With outer sources, the whole condition.
  [[nodiscard]] TnxSqlCondExp* LastCondition() const {
    return static_cast<TnxSqlCondExp*>(last_condition_.Get());
  }
  [[nodiscard]] TnxSqlCondExp* WholeCondition() const {
    return outer_sources_.empty() ? Condition() : LastCondition();
  }
  // The source column that a column of the result shows; null for an expression.
  [[nodiscard]] TnxSqlFieldProxy* SourceOf(size_t result_column) const;
  // The expression that the column shows; null for a source column.
  [[nodiscard]] TnxSqlExprNode* ExpressionOf(size_t result_column) const;
  // False if a query above is known to want no row.
  [[nodiscard]] bool MayHaveRows() const;
  [[nodiscard]] bool IsResult(const TnxSqlTableProxy& table) const;
  void ExpectCondition(TnxSqlContext& context, const LaterCondition& later) override;
  void ExpectFirstRows(TnxSqlContext& context, const FirstRowsWanted& wanted) override;

  // True if there is a GROUP BY, a HAVING, or an aggregate in the selection. Doesn't bind.
  [[nodiscard]] bool IsGrouped() const;

  // As a subquery

  // True if the node above is an operand or a predicate.
  [[nodiscard]] bool IsSubqueryOperand() const;
  const TnxLocaleDescriptor* GetResultLocale(TnxSqlContext& context) override;
  bool HasRows(TnxSqlContext& context);
  // For EXISTS, or with a column for "column IN (SELECT ...)". Tells for many rows of the queries
  // around this one whether any row of the SELECT fits. Null if the SELECT itself must run: one
  // that does more than pick rows of a single stored table, and any if the statement has a log.
  SemiJoin* AsSemiJoin(TnxSqlContext& context, TestedColumn tested = {});
  // NULL if there is no row. Throws for several rows or columns.
  Variant GetScalarValue(TnxSqlContext& context);
  // The rows in this order, for a SELECT that isn't correlated. `order` must exist as long as the
  // binding.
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

  // Set when the query is simplified.
  Flattening flattening;
  // The SELECT is distinct only to let a join find each value once. So NULLs may come twice.
  bool lists_keys = false;

 private:
  TnxSqlTableProxy& Bind(TnxSqlContext& context) override;
  uint64_t Fill(TnxSqlContext& context) override;
  void Unbind() override;
  void CheckUseAsTable() const override;
  bool SimplifyStep(TnxSqlContext& context) override;

  void OpenTables(TnxSqlContext& context);
  void RestrictBy(const TnxSqlCondExp& condition, TnxSqlNode* scope);
  void MakeJoinsInner(TnxSqlContext& context);
  void SplitCondition(TnxSqlContext& context);
  [[nodiscard]] bool SeesTables(const TnxSqlNode& asker) const;
  void SaveResult(TnxSqlContext& context, StatementResult& result);
  Variant FindScalarValue(TnxSqlContext& context);
  std::unique_ptr<SemiJoin> MakeSemiJoin(TnxSqlContext& context, TestedColumn tested);

  size_t open_items_ = 0;
  std::vector<TnxSqlTableRef*> sources_;
  std::vector<OuterSource> outer_sources_;
  Children<TnxSqlCondExp> outer_conditions_{this};
  FromParts::Restrictions merged_conditions_;
  std::vector<const TnxSqlSELECT*> merged_queries_;
  OptionalChild<TnxSqlCondExp> last_condition_{this};
  std::vector<std::unique_ptr<Pushdown>> from_above_;
  OptionalChild<TnxSqlCondExp> condition_{this};  // empty if it is the WHERE as written
  std::unique_ptr<BoundSelect> bound_;
  std::unique_ptr<ColumnEquality> equality_;            // of the next one, for IN
  std::optional<std::unique_ptr<SemiJoin>> semi_join_;  // once it was asked for
  KnownResults known_;                                  // of HasRows or GetScalarValue
  std::optional<RowOrder> key_order_;
  const RowOrder* sorted_by_ = nullptr;
  uint64_t sorted_run_ = 0;
};

// Makes "SELECT * FROM item".
std::unique_ptr<TnxSqlSELECT> SelectAllFrom(std::unique_ptr<TnxSqlTableRef> item);

}  // namespace nx
