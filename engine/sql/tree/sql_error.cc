#include "engine/sql/tree/sql_error.h"

#include <fmt/format.h>

#include <string>

#include "engine/base/thread/stack_room.h"
#include "engine/sql/tree/written_text.h"

namespace nx {

void RaiseStatementError(std::string_view detail) {
  throw EnxInternalSQLException(fmt::format("Error in statement: {}", detail));
}

void RaiseUnknownColumn(std::string_view name) {
  RaiseStatementError(fmt::format("Unknown column: {}", name));
}

void RaiseUnknownColumnOf(std::string_view table, const WrittenText& name) {
  const std::string position = name.PositionText();
  RaiseUnknownColumn(position.empty() ? fmt::format("{}.{}", table, name.Text())
                                      : name.Text() + position);
}

void RaiseUnresolvedIdentifier(std::string_view table, std::string_view column,
                               std::string_view position) {
  const std::string qualifier = table.empty() ? "" : fmt::format("\"{}\".", table);
  RaiseStatementError(
      fmt::format("Unable to resolve the identifier {}\"{}\"{}", qualifier, column, position));
}

void RaiseTableOpenError(std::string_view table, std::string_view reason) {
  RaiseStatementError(fmt::format("Unable to open table: \"{}\" {}", table, reason));
}

void RaiseNoSuchTable(std::string_view table, std::string_view position) {
  RaiseTableOpenError(
      table, fmt::format("{}{}(there is no such table)", position, position.empty() ? "" : " "));
}

void RaiseNoStandAloneCondition(std::string_view text) {
  throw EnxInternalSQLException(
      fmt::format("The statement \"{}\" cannot be used as a stand-alone SQL filter statement",
                  BreakMarks(text)));
}

void CheckNesting() {
  if (!HasStackRoom()) RaiseStatementError("Routines or views are nested too deeply");
}

}  // namespace nx
