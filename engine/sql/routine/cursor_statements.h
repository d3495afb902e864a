#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engine/sql/expression/simple_expression.h"
#include "engine/sql/tree/root_node.h"

namespace nx {

class TnxSqlParmDef;

// A statement about a variable that was declared CURSOR FOR a query. What it did is told by the
// context's fetch status.
class CursorStatement : public TnxSqlRootNode {
 public:
  WrittenText cursor;

 protected:
  [[nodiscard]] TnxSqlParmDef& FindCursor(TnxSqlContext& context, int32_t line) const;
};

// Runs the query; the cursor stands before its first row.
class TnxSqlOpenStatement final : public CursorStatement {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlOpenStatement"; }
  NodeMembers Members() override { return {cursor, NotCompared(line)}; }
  void Print(SqlText& sql) const override { sql << "OPEN " << cursor; }
  void Execute(TnxSqlContext& context, StatementResult& result) override;

  int32_t line = 0;
};

class TnxSqlCloseStatement final : public CursorStatement {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlCloseStatement"; }
  NodeMembers Members() override { return {cursor}; }
  void Print(SqlText& sql) const override { sql << "CLOSE " << cursor; }
  void Execute(TnxSqlContext& context, StatementResult& result) override;
};

class TnxSqlFetchStatement final : public CursorStatement {
 public:
  enum class Orientation {
    kCurrent,
    kNext,
    kPrior,
    kFirst,
    kLastRow,
    kAbsolute,
    kRelative,
    kLast = kRelative
  };

  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlFetchStatement"; }
  NodeMembers Members() override { return {cursor, orientation, offset, targets}; }
  void Stream(RoutineStream& stream) override;
  void Print(SqlText& sql) const override;
  void Execute(TnxSqlContext& context, StatementResult& result) override;

  Orientation orientation = Orientation::kCurrent;
  OptionalChild<TnxSqlSimpleExpression> offset{this};  // ABSOLUTE 0 is the first row
  std::vector<std::string> targets;

 private:
  // Returns false if the move ends before the first or behind the last row.
  bool Move(TnxSqlContext& context, TnxSqlTableProxy& rows) const;
  // Assigns the row's values to all targets or, after a failure, to none.
  void Assign(TnxSqlContext& context, const TnxSqlTableProxy& rows) const;
  [[nodiscard]] int64_t Offset(TnxSqlContext& context) const;
};

}  // namespace nx
