#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "engine/interface/statement_parameters.h"
#include "engine/sql/expression/simple_expression.h"

namespace nx {

// The marker "?". Its type comes with its value, and is nxtInterval until the statement has values.
// Once it is bound it prints its value, as a literal.
class TnxSqlFacParm final : public TnxSqlFac {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlFacParm"; }
  NodeMembers Members() override { return {operation, negated, number}; }
  void Print(SqlText& sql) const override;
  // Throws: a routine has no such parameters.
  void Stream(RoutineStream& stream) override;

  int32_t GetSize(TnxSqlContext& context) override;
  int32_t GetDecimals(TnxSqlContext& context) override;
  const TnxLocaleDescriptor* GetLocale(TnxSqlContext& context) override;
  bool HasOnlyLettersOf(TnxSqlContext& context, const CodePage& page) override;
  void CheckResultType(TnxSqlContext& /*context*/, TnxFieldType /*expected*/) override {}
  [[nodiscard]] std::string GetDefaultColumnName(bool /*with_table*/) const override {
    return "PARAM";
  }
  void ClearBinding() override;
  // From now on it prints its value, also while it isn't bound yet.
  void ShowValueOf(const TnxSqlContext& context) { context_ = &context; }

  int32_t number = 0;  // among the markers of its text

 private:
  TnxFieldType DetermineType(TnxSqlContext& context) override;
  Variant ComputeValue(TnxSqlContext& context) override;
  [[nodiscard]] bool KeepsValue() const override { return false; }  // the context does
  Steadiness DetermineSteadiness(TnxSqlContext& context) override;
  // Null if the parameter was given no value.
  [[nodiscard]] const TypedValue* ValueIn(const TnxSqlContext& context) const;

  const TnxSqlContext* context_ = nullptr;  // whose value it prints
};

// The parameter if the expression is nothing but one that has a value, else null.
//
// Clients send NULL with any type. So a parameter that is NULL gets the type of the values beside
// it from whoever compares or joins them. The next value binds the tree anew if it has another one.
TypedValue* ParameterOf(TnxSqlContext& context, TnxSqlExprNode& expression);

// Throws if the tree has a parameter: "View definition cannot have parameters."
void RefuseParameters(TnxSqlNode& tree, std::string_view what);

// Clients send a parameter whose type they can't name as a BLOB that holds the mark "nxenv", the
// type, and for a short string its bytes. Whoever takes a parameter from a client passes it through
// here, which leaves all others as they are. Throws when the envelope is damaged.
void OpenParameterEnvelope(TypedValue& parameter);

// What a client sent. NULL for a parameter that only gives a value back. An 8-bit text comes in
// UTF-8, and has a type of UTF-16 here where the process's code page lacks one of its letters.
// Throws kInvalidParameter where the bytes aren't those of the type.
TypedValue ValueOfParameter(const TnxSqlParamDesc& parameter);
// The same for a client in this process.
TypedValue ValueOfParameter(const ParameterValue& parameter);

}  // namespace nx
