#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>

#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/access/key_source.h"
#include "engine/sql/query/clauses.h"
#include "engine/sql/query/flattening.h"
#include "engine/sql/query/source_rows.h"
#include "engine/sql/query/table_ref.h"
#include "engine/storage/rows/row_order.h"

namespace nx {

class BoundSelect;
class ColumnEquality;
struct ColumnSource;
struct Comparer;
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
  bool AnyNode(FunctionRef<bool(TnxSqlNode&)> question, bool enter_queries) override {
    return enter_queries && QueryNode::AnyNode(question, enter_queries);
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

  // The tables of the FROM list and the conditions for their rows.
  [[nodiscard]] const SourceRows& Sources() const { return *sources_; }

  // The following functions need bound names.

  // What a column of the result shows.
  [[nodiscard]] const ColumnSource& SourceOf(size_t result_column) const;
  bool ExpectCondition(TnxSqlContext& context, const LaterCondition& later) override;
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

  [[nodiscard]] bool SeesTables(const TnxSqlNode& asker) const;
  void SaveResult(TnxSqlContext& context, StatementResult& result);
  Variant FindScalarValue(TnxSqlContext& context);
  std::unique_ptr<SemiJoin> MakeSemiJoin(TnxSqlContext& context, TestedColumn tested);

  // What the SELECT remembers as a subquery, as long as it is bound.
  struct SubqueryState {
    std::unique_ptr<ColumnEquality> equality;            // of the next one, for IN
    std::optional<std::unique_ptr<SemiJoin>> semi_join;  // once it was asked for
    KnownResults known;                                  // of HasRows or GetScalarValue
    std::optional<RowOrder> key_order;
    const RowOrder* sorted_by = nullptr;
    uint64_t sorted_run = 0;
  };

  std::unique_ptr<SourceRows> sources_;  // never null; made anew when the binding is cleared
  std::unique_ptr<BoundSelect> bound_;
  SubqueryState subquery_;
};

// Makes "SELECT * FROM item".
std::unique_ptr<TnxSqlSELECT> SelectAllFrom(std::unique_ptr<TnxSqlTableRef> item);

}  // namespace nx
