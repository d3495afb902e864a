#pragma once

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <optional>
#include <string_view>
#include <vector>

#include "engine/sql/query/outer_values.h"
#include "engine/sql/tree/root_node.h"

namespace nx {

class TnxSqlCondExp;

// A condition that the rows of a query will have to pass once it has given them.
struct LaterCondition {
  // For a column that the condition names: the column of the query's result that it is, or null.
  using ResultColumnOf = std::function<const TnxSqlFieldProxy*(const TnxSqlFieldProxy&)>;

  TnxSqlCondExp* condition;
  ResultColumnOf in_result;
  // Rows that are equal become one before, and "A" may then stand for "a".
  bool unites_rows = false;
};

// Whatever gives a table: a SELECT, a join, a set operation, and the brackets around them.
//
// A query binds itself when it is first asked something: it opens its tables, resolves all names
// below it and makes an empty result. That stays at its address, with the same field proxies, until
// ClearBinding; only its rows come and go. Columns that a SELECT needs for its ORDER BY alone stand
// behind the others, hidden from clients.
class QueryNode : public TnxSqlRootNode {
 public:
  // The result for the sake of its columns; nothing is known about its rows.
  TnxSqlTableProxy& Describe(TnxSqlContext& context);
  // The result with its rows. They are made once in a run of the context, and for a correlated
  // query whenever the values around it have changed. Throws for a SELECT with INTO.
  TnxSqlTableProxy& ExecuteForTable(TnxSqlContext& context);
  // Makes the rows anew and gives them away.
  ErrorCode Execute(TnxSqlContext& context, StatementResult& result) override;
  // Once it is bound, and before its first rows: lets it leave out rows that are of no use.
  virtual void ExpectCondition(TnxSqlContext& context, const LaterCondition& later);

  // It uses values of a row outside it, as of a query around it.
  bool IsCorrelated(TnxSqlContext& context);
  // A "#" table that is no system table, or a routine call in place of a query. Doesn't bind.
  bool UsesTemporaryTable();
  // A node above it is of one of these classes.
  [[nodiscard]] bool IsInside(std::initializer_list<std::string_view> class_names) const;
  [[nodiscard]] bool IsInRoutineOrLoop() const;
  // The query that this one is, without all that only wraps it.
  QueryNode& Innermost();

  TnxSqlFieldProxy* ResolveColumn(TnxSqlContext& context, ColumnQuestion& question) override;
  bool DependsOnTable(TnxSqlContext& context, const TnxSqlTableProxy& table) final;
  bool IsRowIndependent(TnxSqlContext& /*context*/, bool /*columns*/) final { return false; }
  bool Simplify(TnxSqlContext& context) final;
  void ClearBinding() final;
  [[nodiscard]] bool IsStandAloneQuery() const override;
  [[nodiscard]] bool InvalidatesBindings() const override;
  [[nodiscard]] DataAccess OwnDataAccess() const override { return DataAccess::kReads; }

 protected:
  // The query whose result is this one's, unchanged; null when it does something of its own.
  [[nodiscard]] virtual QueryNode* OnlyOperand() const { return nullptr; }

  // A class that may have none overrides the next three.
  virtual TnxSqlTableProxy& Bind(TnxSqlContext& context) {
    return OnlyOperand()->Describe(context);
  }
  // Adds the rows to the empty result; returns how many it has read for them.
  virtual uint64_t Fill(TnxSqlContext& context) { return OnlyOperand()->Refill(context); }
  // Lets go of what Bind made, also of half of it, before the children do.
  virtual void Unbind() {}
  // Throws when its rows can't be used by another statement or query.
  virtual void CheckUseAsTable() const {}
  // Whether what was found out at the last call with these values still holds.
  bool StillHolds(TnxSqlContext& context, OuterValues& values);
  virtual bool SimplifyStep(TnxSqlContext& context) { return TnxSqlNode::Simplify(context); }

 private:
  uint64_t Refill(TnxSqlContext& context);
  bool IsRepeatable(TnxSqlContext& context);

  TnxSqlTableProxy* result_ = nullptr;  // once it is bound
  std::vector<const TnxSqlFieldProxy*> outer_columns_;
  bool correlated_ = false;
  std::optional<bool> repeatable_;  // the same values around it give the same rows
  OuterValues filled_for_;
  bool filled_ = false;
  bool holds_much_ = false;  // results inside it are too large to be kept for nothing
};

// Binds all names and subqueries below the node, so that the queries above it know whether they are
// correlated.
void BindAll(TnxSqlContext& context, TnxSqlNode& top);

// The classes of this folder.
void RegisterQueryNodes();

}  // namespace nx
