#pragma once

#include <array>
#include <memory>
#include <vector>

#include "engine/sql/expression/abstract_func.h"
#include "engine/sql/expression/builtin_functions.h"
#include "engine/sql/expression/field_ref.h"

namespace nx {

// What a name that turned out to be a function's is bound to: the function, built in or stored, and
// room for its arguments. Owned by the name. Here and for whoever asks, a host's function counts as
// a stored one.
class FunctionCall {
 public:
  // Null when no function has the name. Throws for a call that doesn't fit the function. If the
  // name may also be a column, gives null for a function that needs arguments, and for a procedure.
  static std::unique_ptr<FunctionCall> Bind(TnxSqlContext& context, TnxSqlFieldRef& name,
                                            bool may_be_column);
  // True if the name calls a stored function, and isn't that of a column or a variable.
  static bool IsStored(TnxSqlContext& context, const TnxSqlFieldRef& name);
  // True if that function may change tables.
  static bool IsChanging(TnxSqlContext& context, const TnxSqlFieldRef& name);

  FunctionCall(TnxSqlFieldRef& name, const TnxSqlBuiltinFunc* builtin,
               std::unique_ptr<TnxSqlAbstractFunc> stored);

  // Null for a stored function.
  [[nodiscard]] const TnxSqlBuiltinFunc* Builtin() const { return builtin_; }
  // While rows are read, the same arguments may be taken to give the same result.
  [[nodiscard]] bool IsStable() const;
  [[nodiscard]] bool MayChangeTables(TnxSqlContext& context) const;

  TnxFieldType GetType(TnxSqlContext& context);
  int32_t GetSize(TnxSqlContext& context);
  int32_t GetDecimals(TnxSqlContext& context);
  [[nodiscard]] const TnxLocaleDescriptor* GetLocale() const;
  Variant Evaluate(TnxSqlContext& context);
  // Calls a built-in function for these rows of a batch.
  void Evaluate(TnxSqlContext& context, const RowBatch& batch, RowSet rows, Values& values);

 private:
  void TypeArguments(TnxSqlContext& context);
  // The argument that the result is like; null when it has a type of its own.
  [[nodiscard]] TnxSqlSimpleExpression* Model() const;
  int32_t SizeOfTextOfValue(TnxSqlContext& context);
  int32_t SizeOfWholeText(TnxSqlContext& context);
  void SetArgument(size_t number, Variant value);

  TnxSqlFieldRef& name_;
  const TnxSqlBuiltinFunc* builtin_;
  std::unique_ptr<TnxSqlAbstractFunc> stored_;
  TypedValue declared_;  // the result, without a value
  std::vector<TypedValue> arguments_;
  ValueOrder order_;  // these two are for a function that compares its arguments
  std::array<bool, TnxSqlBuiltinFunc::kMostArguments> trims_{};
};

}  // namespace nx
