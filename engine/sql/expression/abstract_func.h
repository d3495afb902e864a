#pragma once

#include <cstddef>
#include <span>

#include "engine/base/value/field_types.h"
#include "engine/base/value/variant.h"
#include "engine/sql/tree/context.h"
#include "engine/sql/tree/root_node.h"

namespace nx {

// A function that is stored or a host's, as the expression that calls it sees it. Each call in a
// tree has a copy of its own, so that none is entered again while it runs.
class TnxSqlAbstractFunc : public TnxSqlRootNode {
 public:
  [[nodiscard]] virtual size_t GetParameterCount() const = 0;
  [[nodiscard]] virtual TnxFieldType GetParameterType(size_t parameter) const = 0;
  // Type, size, decimals and locale as they were declared; no value.
  virtual TypedValue DescribeResult() = 0;

  // The same arguments give the same result.
  [[nodiscard]] virtual bool IsDeterministic() const = 0;
  // Either is forbidden in the columns of a SELECT.
  [[nodiscard]] virtual bool ModifiesData() const = 0;
  virtual bool ReturnsTable() = 0;
  // True if a call may change any table, whatever the function has declared.
  virtual bool MayChangeTables(TnxSqlContext& caller) = 0;

  // There is one argument for each parameter.
  virtual Variant Evaluate(TnxSqlContext& caller, std::span<const TypedValue> arguments) = 0;
  // For a FROM clause: a table with the columns that the function returns, valid until the next
  // call. Null if only a call can tell. If the arguments come `by_row`, there are none yet to call
  // it with, and a good guess will do.
  virtual TnxSqlTableProxy* DescribeTable(TnxSqlContext& /*caller*/, bool /*by_row*/) {
    return nullptr;
  }
  // For a FROM clause: leaves the function's table as the result's cursor, or throws.
  virtual void ExecuteForTable(TnxSqlContext& caller, std::span<const TypedValue> arguments,
                               StatementResult& result) = 0;

  // Set for a call in a view: the database from which the view was loaded. The function works
  // there, else in the caller's.
  TnxSqlDatabaseProxy* home = nullptr;
};

// Throws unless an argument of the actual type may be passed for a parameter of the formal one.
void CheckArgumentType(TnxFieldType formal, TnxFieldType actual, const TnxSqlNode& argument,
                       TextPosition call);
[[noreturn]] void RaiseArgumentMismatch(const TnxSqlNode& argument, TextPosition call);

}  // namespace nx
