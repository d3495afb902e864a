#pragma once

#include <memory>
#include <string_view>

#include "engine/sql/query/query_node.h"

namespace nx {

class CalledTable;
class Ordering;
class SetOperation;
class TnxSqlJoinTableExp;
class TnxSqlNonJoinTableExp;
class TnxSqlSELECT;

// The levels of a query expression: UNION and EXCEPT join terms, and INTERSECT joins primaries.

// A SELECT, a term in brackets, or TABLE(routine call): one of the three.
class TnxSqlNonJoinTablePrimary final : public QueryNode {
 public:
  TnxSqlNonJoinTablePrimary();
  ~TnxSqlNonJoinTablePrimary() override;

  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlNonJoinTablePrimary"; }
  NodeMembers Members() override;
  void Stream(RoutineStream& stream) override;
  void Print(SqlText& sql) const override;
  void Execute(TnxSqlContext& context, StatementResult& result) override;

  OptionalChild<TnxSqlNonJoinTableExp> nested{this};
  OptionalChild<TnxSqlSELECT> select{this};
  OptionalChild<TnxSqlRootNode> routine_call{this};
  bool intersect_all = false;  // of the INTERSECT before it

 private:
  [[nodiscard]] QueryNode* OnlyOperand() const override;
  TnxSqlTableProxy& Bind(TnxSqlContext& context) override;
  uint64_t Fill(TnxSqlContext& context) override;
  void Unbind() override;

  std::unique_ptr<CalledTable> called_;
};

// A query of one operand, or of several that set operations combine.
class SetQuery : public QueryNode {
 public:
  SetQuery();
  ~SetQuery() override;

  bool ExpectCondition(TnxSqlContext& context, const LaterCondition& later) override;
  void ExpectFirstRows(TnxSqlContext& context, const FirstRowsWanted& wanted) override;

  // An ORDER BY at the end of a text orders all rows of its set operations, as in "SELECT a FROM t
  // UNION SELECT b FROM u ORDER BY a", if two things hold: the last SELECT has neither brackets nor
  // TOP, and each item is a number or the name of a result column.
  //
  // Returns the set operation to which the SELECT's ORDER BY belongs, or null if it belongs to the
  // SELECT.
  static const SetQuery* EndingIn(TnxSqlContext& context, const TnxSqlSELECT& select);

 protected:
  // Adds the operands; there are at least two.
  virtual void ListOperands(SetOperation& operation) const = 0;
  [[nodiscard]] virtual QueryNode& FirstOperand() const = 0;
  [[nodiscard]] virtual QueryNode& LastOperand() const = 0;

 private:
  // The SELECT at the end of the text; null if the text ends with something else.
  [[nodiscard]] const TnxSqlSELECT* LastSelect() const;

  TnxSqlTableProxy& Bind(TnxSqlContext& context) final;
  uint64_t Fill(TnxSqlContext& context) final;
  void Unbind() final;

  std::unique_ptr<SetOperation> operation_;
  std::unique_ptr<Ordering> ordering_;  // made when it is first asked for
};

class TnxSqlNonJoinTableTerm final : public SetQuery {
 public:
  enum class SetKind { kUnion, kExcept, kLast = kExcept };

  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlNonJoinTableTerm"; }
  NodeMembers Members() override { return {primary, set_all, set_kind, intersects}; }
  void Print(SqlText& sql) const override;

  Child<TnxSqlNonJoinTablePrimary> primary{this};
  // Of the UNION or EXCEPT before it.
  bool set_all = false;
  SetKind set_kind = SetKind::kUnion;
  Children<TnxSqlNonJoinTablePrimary> intersects{this};

 private:
  [[nodiscard]] QueryNode* OnlyOperand() const override {
    return intersects.Empty() ? &*primary : nullptr;
  }
  void ListOperands(SetOperation& operation) const override;
  [[nodiscard]] QueryNode& FirstOperand() const override { return *primary; }
  [[nodiscard]] QueryNode& LastOperand() const override {
    return intersects.Empty() ? *primary : intersects[intersects.Count() - 1];
  }
};

class TnxSqlNonJoinTableExp final : public QueryNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlNonJoinTableExp"; }
  NodeMembers Members() override { return {term}; }
  void Print(SqlText& sql) const override { sql << term; }

  Child<TnxSqlNonJoinTableTerm> term{this};

 private:
  [[nodiscard]] QueryNode* OnlyOperand() const override { return &*term; }
};

// A whole query expression: that of a statement, a view, an INSERT or a derived table.
class TnxSqlTableExp final : public SetQuery {
 public:
  static std::unique_ptr<TnxSqlTableExp> Of(std::unique_ptr<TnxSqlSELECT> select);
  // Takes the SELECT out of an expression that is nothing but one SELECT. Else returns null.
  std::unique_ptr<TnxSqlSELECT> TakeOnlySelect();

  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlTableExp"; }
  NodeMembers Members() override;
  void Stream(RoutineStream& stream) override;
  void Print(SqlText& sql) const override;

  // The first operand is one of these three.
  OptionalChild<TnxSqlJoinTableExp> join{this};
  OptionalChild<TnxSqlNonJoinTableExp> non_join{this};
  OptionalChild<TnxSqlTableExp> nested{this};
  Children<TnxSqlNonJoinTableTerm> set_terms{this};

 private:
  [[nodiscard]] QueryNode* OnlyOperand() const override {
    return set_terms.Empty() ? &FirstOperand() : nullptr;
  }
  void ListOperands(SetOperation& operation) const override;
  [[nodiscard]] QueryNode& FirstOperand() const override;
  [[nodiscard]] QueryNode& LastOperand() const override {
    return set_terms.Empty() ? FirstOperand() : set_terms[set_terms.Count() - 1];
  }
};

}  // namespace nx
