#include "engine/sql/table/column_errors.h"

#include <fmt/format.h>

#include "engine/sql/tree/sql_error.h"

namespace nx {

void RaiseDefaultMismatch(std::string_view column) {
  throw EnxInternalSQLException(
      fmt::format("Type mismatch in DEFAULT expression for field \"{}\"", column));
}

void RaiseUnfitValue(const EnxBaseException& reason, std::string_view column) {
  throw EnxInternalSQLException(
      fmt::format("{} [Field: {}]", reason.ProcessedErrorString(), column));
}

}  // namespace nx
