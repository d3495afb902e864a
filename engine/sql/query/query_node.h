#pragma once

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <optional>
#include <string_view>
#include <vector>

#include "engine/sql/plan/access/row_request.h"
#include "engine/sql/query/outer_values.h"
#include "engine/sql/tree/root_node.h"

namespace nx {

class TnxSqlCondExp;

// A condition that the rows of a query will have to pass later, somewhere above it.
struct LaterCondition {
  // Returns the column of the query's result that a column in the condition stands for, or null.
  using ResultColumnOf = std::function<const TnxSqlFieldProxy*(const TnxSqlFieldProxy&)>;

  TnxSqlCondExp* condition;
  ResultColumnOf in_result;
  // Equal rows are merged before the condition is tested, and "A" may then stand for "a".
  bool unites_rows = false;
};

// Tells that a query above needs only the first rows of a result, as in
//
//   SELECT TOP 20 * FROM (SELECT id, name FROM pupils UNION ALL SELECT id, name FROM parents) p
//     ORDER BY id
struct FirstRowsWanted {
  uint64_t count;
  std::vector<OrderKey> order;     // by columns of the result; may be empty
  const TnxSqlCondExp* condition;  // only rows that pass count; may be null
};

// Anything that returns a table: a SELECT, a join, a set operation, and brackets around them.
//
// A query binds itself when it is first used: it opens its tables, resolves all names below it and
// makes an empty result. The result stays at its address, with the same field proxies, until
// ClearBinding; only its rows change. Columns that a SELECT needs only for its ORDER BY stand
// behind the others, hidden from clients.
class QueryNode : public TnxSqlRootNode {
 public:
  // Returns the result for its columns. It may have any rows.
  TnxSqlTableProxy& Describe(TnxSqlContext& context);
  // Returns the result with its rows. They are made once in a run of the context; for a correlated
  // query, also whenever the outer values have changed. Throws for a SELECT with INTO.
  TnxSqlTableProxy& ExecuteForTable(TnxSqlContext& context);
  // Makes the rows anew and gives them to the caller.
  void Execute(TnxSqlContext& context, StatementResult& result) override;
  // Called after the binding and before the first rows. The query may leave out rows that will fail
  // this condition. Returns true if it leaves out all of them, so that nobody need test them again.
  virtual bool ExpectCondition(TnxSqlContext& context, const LaterCondition& later);
  // Called before each making of rows, or never. The query may leave out other rows, and needn't
  // sort those that it makes.
  virtual void ExpectFirstRows(TnxSqlContext& context, const FirstRowsWanted& wanted);

  // True if the query uses values of a row outside it, for example of a query around it.
  bool IsCorrelated(TnxSqlContext& context);
  // True if the query uses a "#" table that isn't a system table, or calls a routine in place of a
  // query. Doesn't bind.
  bool UsesTemporaryTable();
  // True if a node above is of one of these classes.
  [[nodiscard]] bool IsInside(std::initializer_list<std::string_view> class_names) const;
  [[nodiscard]] bool IsInRoutineOrLoop() const;
  // This query without brackets and whatever else only wraps it.
  QueryNode& Innermost();

  TnxSqlFieldProxy* ResolveColumn(TnxSqlContext& context, ColumnQuestion& question) override;
  bool DependsOnTable(TnxSqlContext& context, const TnxSqlTableProxy& table) final;
  bool IsRowIndependent(TnxSqlContext& /*context*/, bool /*columns*/) final { return false; }
  bool Simplify(TnxSqlContext& context) final;
  void ClearBinding() final;
  [[nodiscard]] bool IsStandAloneQuery() const override;
  // True if the rows are the same for each row of the batch, since the query names no column of the
  // batch's tables.
  bool IsSameForAll(TnxSqlContext& context, const RowBatch& batch);
  [[nodiscard]] bool InvalidatesBindings() const override;
  [[nodiscard]] DataAccess OwnDataAccess() const override { return DataAccess::kReads; }

 protected:
  // The query whose result this one returns unchanged; null if this one does more.
  [[nodiscard]] virtual QueryNode* OnlyOperand() const { return nullptr; }

  // A class for which OnlyOperand can be null must override the next three functions.
  virtual TnxSqlTableProxy& Bind(TnxSqlContext& context) {
    return OnlyOperand()->Describe(context);
  }
  // Adds the rows to the empty result. Returns the number of rows read for them.
  virtual uint64_t Fill(TnxSqlContext& context) { return OnlyOperand()->Refill(context); }
  // Frees what Bind has made, even if Bind has failed half way. Called before the children do the
  // same.
  virtual void Unbind() {}
  // Throws if another statement or query can't use the rows.
  virtual void CheckUseAsTable() const {}
  // Returns what `find` finds, which must depend on nothing but the outer values. Doesn't call it
  // if the result for the present ones is known.
  Variant FindOnce(TnxSqlContext& context, KnownResults& known, FunctionRef<Variant()> find);
  // True if the same outer values give the same rows.
  bool IsRepeatable(TnxSqlContext& context);
  // The tables around the query whose columns it names.
  [[nodiscard]] std::vector<TnxSqlTableProxy*> OuterTables() const;
  virtual bool SimplifyStep(TnxSqlContext& context) { return TnxSqlNode::Simplify(context); }

 private:
  uint64_t Refill(TnxSqlContext& context);
  // True if each row around the query has other outer values, because a key is among them. So no
  // result is worth remembering:
  //
  //   SELECT name, (SELECT MAX(given) FROM results WHERE pupil = p.id) FROM pupils p
  bool MeetsValuesOnce(TnxSqlContext& context);

  TnxSqlTableProxy* result_ = nullptr;  // once it is bound
  std::vector<const TnxSqlFieldProxy*> outer_columns_;
  bool correlated_ = false;
  std::optional<bool> repeatable_;  // these two once they were asked
  std::optional<bool> meets_values_once_;
  OuterValues filled_for_;
  bool filled_ = false;
  bool holds_much_ = false;  // results inside it are too large to be kept between runs
};

// Binds all names and subqueries below the node. Then the queries above it know whether they are
// correlated.
void BindAll(TnxSqlContext& context, TnxSqlNode& top);

}  // namespace nx
