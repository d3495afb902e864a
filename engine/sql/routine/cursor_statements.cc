#include "engine/sql/routine/cursor_statements.h"

#include <fmt/format.h>

#include <array>
#include <utility>
#include <vector>

#include "engine/base/scope_exit.h"
#include "engine/base/thread/thread_context.h"
#include "engine/sql/result/result_tables.h"
#include "engine/sql/routine/variables.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

constexpr std::array kOrientations = {"CURRENT", "NEXT",     "PRIOR",   "FIRST",
                                      "LAST",    "ABSOLUTE", "RELATIVE"};

[[noreturn]] void RaiseCursorExpected(int32_t line, const WrittenText& name) {
  throw EnxInternalSQLException(
      fmt::format("Cursor variable expected in line {}: {}", line, name.Text()));
}

bool MoveBy(TnxSqlTableProxy& rows, int64_t steps) {
  for (; steps != 0; steps += steps < 0 ? 1 : -1) {
    if (steps % 1024 == 0) CheckThreadTimeout();
    if (!(steps < 0 ? rows.GetPriorRecord() : rows.Next())) return false;
  }
  return true;
}

}  // namespace

TnxSqlParmDef& CursorStatement::FindCursor(TnxSqlContext& context, int32_t line) const {
  const std::optional<size_t> number = context.FindVariable(cursor.Text());
  if (!number)
    throw EnxInternalSQLException(fmt::format("Cursor {} is not defined", cursor.Text()));
  TnxSqlParmDef* definition = DefinitionOf(context.Variable(*number));
  if (definition == nullptr || definition->declared_query == nullptr)
    RaiseCursorExpected(line, cursor);
  return *definition;
}

void TnxSqlOpenStatement::Execute(TnxSqlContext& context, StatementResult& /*result*/) {
  TnxSqlParmDef& definition = FindCursor(context, line);
  if (definition.open_result) RaiseCursorExpected(line, cursor);
  // The statements that follow may change or delete the BLOBs of rows that aren't fetched yet.
  const ScopeExit restore([&context, before = std::exchange(context.copy_blobs, true)] {
    context.copy_blobs = before;
  });
  StatementResult rows;
  definition.declared_query->ExecuteAsPart(context, rows);
  if (rows.cursor.Get() == nullptr) RaiseCursorExpected(line, cursor);
  definition.open_result = ProxyOfResult(context.Database(), rows.cursor.Take());
  definition.open_result->SetNullRow();
  context.fetch_status = 0;
}

void TnxSqlCloseStatement::Execute(TnxSqlContext& context, StatementResult& /*result*/) {
  TnxSqlParmDef& definition = FindCursor(context, cursor.Position().line);
  if (!definition.open_result) throw EnxInternalSQLException("Cursor is already closed");
  definition.open_result.reset();
  context.fetch_status = -1;
}

void TnxSqlFetchStatement::Stream(RoutineStream& stream) {
  stream(cursor);
  stream.Byte(orientation);
  stream(offset, targets);
  if (orientation >= Orientation::kAbsolute && !offset) RoutineStream::RaiseDamaged();
}

void TnxSqlFetchStatement::Print(SqlText& sql) const {
  sql << "FETCH " << kOrientations[static_cast<size_t>(orientation)] << " " << offset
      << (offset ? " " : "") << "FROM " << cursor
      << fmt::format(" INTO {}", fmt::join(targets, ", "));
}

void TnxSqlFetchStatement::Execute(TnxSqlContext& context, StatementResult& /*result*/) {
  TnxSqlTableProxy* rows = FindCursor(context, cursor.Position().line).open_result.get();
  if (rows == nullptr) throw EnxInternalSQLException("Cursor is not open");
  if (orientation != Orientation::kCurrent) context.fetch_status = Move(context, *rows) ? 0 : 1;
  if (context.fetch_status == 1) return;
  if (context.fetch_status != 0 || rows->IsNullRow())
    throw EnxInternalSQLException("Error in FETCH: Cursor has no current position established");
  if (std::ssize(targets) > rows->ClientFieldCount())
    throw EnxInternalSQLException(
        "Too many fields specified in FETCH (more than source cursor has)");
  Assign(context, *rows);
}

void TnxSqlFetchStatement::Assign(TnxSqlContext& context, const TnxSqlTableProxy& rows) const {
  std::vector<std::pair<SqlVariable*, Variant>> fetched;
  for (const TnxSqlFieldProxy& column : rows.Fields()) {
    if (fetched.size() < targets.size() && !column.GetNoClientAccess())
      fetched.emplace_back(&VariableNamed(context, targets[fetched.size()]), column.GetValue());
  }
  for (auto& [variable, value] : fetched) variable->value = std::move(value);
}

bool TnxSqlFetchStatement::Move(TnxSqlContext& context, TnxSqlTableProxy& rows) const {
  switch (orientation) {
    case Orientation::kNext:
      return rows.Next();
    case Orientation::kPrior:
      return rows.GetPriorRecord();
    case Orientation::kFirst:
      return rows.First();
    case Orientation::kLastRow:
      return rows.Last();
    case Orientation::kAbsolute: {
      const int64_t steps = Offset(context);
      if (steps < 0)
        throw EnxInternalSQLException("FETCH ABSOLUTE requires a positive argument value");
      return rows.First() && MoveBy(rows, steps);
    }
    default:
      return MoveBy(rows, Offset(context));
  }
}

int64_t TnxSqlFetchStatement::Offset(TnxSqlContext& context) const {
  if (!IsIntegerFieldType(offset->GetType(context))) {
    throw EnxInternalSQLException(fmt::format("Integer expression as argument to FETCH {}",
                                              kOrientations[static_cast<size_t>(orientation)]));
  }
  return offset->GetValue(context).ToInt64();
}

}  // namespace nx
