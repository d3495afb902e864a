#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "engine/sql/expression/simple_expression.h"

namespace nx {

class FunctionCall;
struct TnxSqlBuiltinFunc;

// A name in an expression. Binding finds out what it stands for, in this order: a function, unless
// the name is quoted, has a table before it or lacks the function's arguments; a column of the
// statements above; a value of the context's outer row; a variable.
class TnxSqlFieldRef final : public TnxSqlExprNode {
 public:
  TnxSqlFieldRef();
  ~TnxSqlFieldRef() override;

  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlFieldRef"; }
  NodeMembers Members() override {
    return {Wide(name), Wide(table), arguments, NotStored(NotCompared(database))};
  }
  void Print(SqlText& sql) const override;
  // Version 2 has the same bytes, and says that quotes keep the name from being a function's.
  [[nodiscard]] int32_t GetStreamVersion() const override;
  void Stream(RoutineStream& stream) override;
  // "pi" in quotes is a column, and doesn't equal the function PI.
  [[nodiscard]] bool Equals(const TnxSqlNode& other) const override;

  // What was written.

  // table.*
  [[nodiscard]] bool IsAllColumns() const { return name.Empty(); }
  // A name without arguments, and not that of a built-in function.
  [[nodiscard]] bool IsPlainName() const;
  // The built-in function that the name calls; null for a column, a variable or a stored function.
  // Without brackets, only a function that takes no arguments is called. Needs no binding.
  [[nodiscard]] const TnxSqlBuiltinFunc* CalledBuiltin() const;
  // "table.name" or "name", without quotes.
  [[nodiscard]] std::string GetQualifiedName(bool with_table) const;
  [[nodiscard]] bool IsInsideAggregate() const;
  // The x of UPPER(x); null for anything else.
  [[nodiscard]] TnxSqlSimpleExpression* GetUpperArg() const;
  // Makes the node name another column.
  void RenameColumn(std::string_view table_name, std::string_view column);

  bool ReferencesTable(std::string_view table_name) override;
  bool ReferencesField(std::string_view table_name, std::string_view field) override;

  // What the name stands for. All functions but Resolve throw if nobody knows the name.

  enum class Meaning : uint8_t { kUnknown, kColumn, kOuterValue, kVariable, kBuiltin, kStored };
  // Throws for a name that nobody knows. Without `raise`, returns kUnknown instead, and looks for
  // the name again next time.
  Meaning Resolve(TnxSqlContext& context, bool raise = true) {
    return meaning_ != Meaning::kUnknown ? meaning_ : Bind(context, raise);
  }
  // Null for all but a column.
  TnxSqlFieldProxy* Column(TnxSqlContext& context) {
    return Resolve(context) == Meaning::kColumn ? column_ : nullptr;
  }

  // True for a call of a function that may change tables. Needs a bound name.
  [[nodiscard]] bool MayChangeTables(TnxSqlContext& context) const;

  struct ColumnUse {
    TnxSqlFieldProxy* column = nullptr;  // null when it is none of that table
    bool same_case = true;               // false inside UPPER or LOWER
  };
  // Doesn't throw for a name that nobody knows, but takes it for no column.
  ColumnUse BelongsToTable(TnxSqlContext& context, const TnxSqlTableProxy& table_proxy,
                           bool follow_functions);

  int32_t GetSize(TnxSqlContext& context) override;
  int32_t GetDecimals(TnxSqlContext& context) override;
  const TnxLocaleDescriptor* GetLocale(TnxSqlContext& context) override;
  bool HasOnlyLettersOf(TnxSqlContext& context, const CodePage& page) override;
  void CheckResultType(TnxSqlContext& context, TnxFieldType expected) override;
  [[nodiscard]] std::string GetDefaultColumnName(bool with_table) const override {
    return GetQualifiedName(with_table);
  }
  TnxSqlFieldProxy* GetFieldProxy(TnxSqlContext& context) override { return Column(context); }
  bool IsNull(TnxSqlContext& context) override;
  [[nodiscard]] bool IsAggregate(bool strict) const override;
  bool DependsOnTable(TnxSqlContext& context, const TnxSqlTableProxy& table_proxy) override;
  bool IsRowIndependent(TnxSqlContext& context, bool columns) override;
  void ClearBinding() override;

  WrittenText database;
  WrittenText table;
  WrittenText name;
  Children<TnxSqlSimpleExpression> arguments{this};

 private:
  [[nodiscard]] bool MayBeFunction() const;
  bool IsCall(TnxSqlContext& context) { return Resolve(context) >= Meaning::kBuiltin; }
  Meaning Bind(TnxSqlContext& context, bool raise);
  bool BindColumn(TnxSqlContext& context, bool may_fail);
  // Type, size, decimals and locale of a name that is bound, and no call.
  TypedValue Describe(TnxSqlContext& context);

  TnxFieldType DetermineType(TnxSqlContext& context) override;
  Variant ComputeValue(TnxSqlContext& context) override;
  void ComputeValues(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                     Values& values) override;
  Steadiness DetermineSteadiness(TnxSqlContext& context) override;

  // Each of the fields after this one is only used for one meaning.
  Meaning meaning_ = Meaning::kUnknown;
  TnxSqlFieldProxy* column_ = nullptr;
  OuterRow::Column outer_value_{};
  size_t variable_ = 0;
  std::unique_ptr<FunctionCall> call_;
};

}  // namespace nx
