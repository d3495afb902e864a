#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "engine/sql/expression/data_type.h"
#include "engine/sql/expression/factors.h"

namespace nx {

// CAST(value AS target). The kind of the value and the type of the target choose the conversion.
//
// Stored as 7FFFFFFF, version 1, type, decimals, the optional value, size, name and number of the
// code page, name and number of the locale, and a byte that says whether the five compare flags
// follow. The older form begins with the type and ends with the size.
class TnxSqlsfCast final : public TnxSqlSimpleFunc {
 public:
  TnxSqlsfCast();
  ~TnxSqlsfCast() override;

  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlsfCast"; }
  NodeMembers Members() override;
  void Print(SqlText& sql) const override;
  void Stream(RoutineStream& stream) override;

  int32_t GetSize(TnxSqlContext& /*context*/) override { return target.units; }
  int32_t GetDecimals(TnxSqlContext& /*context*/) override { return target.decimals; }
  const TnxLocaleDescriptor* GetLocale(TnxSqlContext& context) override;
  bool HasOnlyLettersOf(TnxSqlContext& context, const CodePage& page) override {
    return IsStoredIn(context, page);
  }
  [[nodiscard]] std::string GetDefaultColumnName(bool) const override { return "CAST"; }
  [[nodiscard]] bool IsAggregate(bool strict) const override {
    return value && value->IsAggregate(strict);
  }

  OptionalChild<TnxSqlSimpleExpression> value{this};  // none for NULL
  SqlDataType target{this};

 private:
  TnxFieldType DetermineType(TnxSqlContext& context) override;
  Variant ComputeValue(TnxSqlContext& context) override;
  Steadiness DetermineSteadiness(TnxSqlContext& context) override;

  std::unique_ptr<TnxLocaleDescriptor> locale_;
};

}  // namespace nx
