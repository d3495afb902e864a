#pragma once

#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "engine/sql/change/change_statement.h"
#include "engine/sql/change/literal_row.h"
#include "engine/sql/expression/simple_expression.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/tree/node_list.h"

namespace nx {

// DEFAULT, NULL or an expression, as a column is given it.
class GivenValue : public TnxSqlNode {
 public:
  void Print(SqlText& sql) const override {
    sql << expression << (is_default ? "DEFAULT " : expression ? "" : "NULL ");
  }

  bool is_default = false;
  OptionalChild<TnxSqlSimpleExpression> expression{this};
};

class TnxSqlValueItem final : public GivenValue {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlValueItem"; }
  NodeMembers Members() override { return {is_default, expression}; }
};

// A row. If all its values are literals, the row has no nodes for them until somebody asks for
// these. A walk through the tree leaves such literals out: they name nothing, and can't be
// simplified.
class TnxSqlValueList final : public TnxSqlNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlValueList"; }
  NodeMembers Members() override { return {items_, OnlyCopied(literals_)}; }
  void Stream(RoutineStream& stream) override {
    Items();
    TnxSqlNode::Stream(stream);
  }
  void Print(SqlText& sql) const override { (sql << "(").List(ConstItems(), ", ") << ")"; }
  [[nodiscard]] bool Equals(const TnxSqlNode& other) const override {
    const auto* row = dynamic_cast<const TnxSqlValueList*>(&other);
    return row != nullptr && ConstItems() == row->ConstItems();
  }

  void SetLiterals(LiteralRow literals) { literals_ = std::move(literals); }
  // Null if the row has values that aren't literals, or if somebody has asked for its nodes.
  [[nodiscard]] const LiteralRow* Literals() const { return literals_ ? &*literals_ : nullptr; }
  Children<TnxSqlValueItem>& Items();

 private:
  // The same list for const member functions.
  [[nodiscard]] const Children<TnxSqlValueItem>& ConstItems() const {
    return const_cast<TnxSqlValueList*>(this)->Items();
  }

  Children<TnxSqlValueItem> items_{this};
  std::optional<LiteralRow> literals_;
};

class TnxSqlValueListList final : public NodeList<TnxSqlValueList> {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlValueListList"; }
  void Print(SqlText& sql) const override { (sql << "VALUES ").List(items, ",\r\n"); }

  // A script's INSERTs that follow each other may be one statement here. The places of the rows
  // with which the second of them and the later ones begin.
  std::vector<size_t> further_statements;
};

// INSERT INTO table DEFAULT VALUES, or [(columns)] and VALUES or a query.
//
// A query has all its rows before the first one is inserted. When a row of VALUES is refused inside
// the explicit transaction, that stays open, but has none of the statement's rows.
class TnxSqlINSERT final : public ChangeStatement {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlINSERT"; }
  NodeMembers Members() override {
    return {database, table, default_values, columns, query, values};
  }
  [[nodiscard]] int32_t GetStreamVersion() const override { return 2; }
  void Stream(RoutineStream& stream) override;
  void Print(SqlText& sql) const override;

  bool ReferencesTable(std::string_view name) override {
    return table.Is(name) || ChangeStatement::ReferencesTable(name);
  }
  void ClearBinding() override;

  [[nodiscard]] Target ChangedTable() const override { return {database.Text(), table.Text()}; }

  DatabaseName database;
  WrittenText table;
  bool default_values = false;
  OptionalChild<TnxSqlNodeList> columns{this};  // of TnxSqlInsertItem
  OptionalChild<TnxSqlRootNode> query{this};    // a TnxSqlTableExp
  OptionalChild<TnxSqlValueListList> values{this};

 private:
  TnxSqlTableProxy& Bind(TnxSqlContext& context) override;
  void Change(TnxSqlContext& context, StatementResult& result) override;
  [[nodiscard]] bool RollsBackExplicit(bool refused) const override { return refused && !values; }
  // True for several rows, and if a function may change tables for a value, or in its subquery.
  [[nodiscard]] bool NeedsLevel(TnxSqlContext& context) override;
  void RunThoseBeforeRefused(TnxSqlContext& context, StatementResult& result) override;

  [[nodiscard]] std::vector<TnxSqlFieldProxy*> FindColumns(TnxSqlTableProxy& target) const;
  void InsertValues(TnxSqlContext& context, StatementResult& result);
  // From the row `first` on, and before `end`, inserts the rows that consist only of literals, many
  // at once. Returns how many. If one row is refused, none is inserted, and inserting them one by
  // one finds the error.
  [[nodiscard]] size_t InsertLiterals(size_t first, size_t end);
  // True if the columns take the types of these literals with any options. False for null.
  [[nodiscard]] bool TakesLiterals(const LiteralRow* row) const;
  void StoreLiterals(const LiteralRow& row, std::byte* record) const;
  // Checks the types of the row's values. Returns false if they may change, so that the next run
  // must check again.
  bool CheckRow(TnxSqlContext& context, Children<TnxSqlValueItem>& row) const;
  void InsertRowsOf(TnxSqlTableProxy& source, StatementResult& result);
  // The columns of the query that clients see, one for each target.
  [[nodiscard]] std::vector<TnxSqlFieldProxy*> CheckColumnsOf(const TnxSqlTableProxy& source) const;

  std::unique_ptr<TnxSqlTableProxy> target_;
  std::vector<TnxSqlFieldProxy*> target_columns_;
  bool values_checked_ = false;
  std::optional<bool> needs_level_;  // once that was asked
  size_t row_ = 0;                   // of VALUES, the one that is inserted
  std::optional<size_t> end_;        // if set, only the rows before this one are inserted
};

}  // namespace nx
