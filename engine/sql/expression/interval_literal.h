#pragma once

#include <cstdint>
#include <string_view>

#include "engine/sql/expression/literals.h"
#include "engine/sql/expression/parameter.h"
#include "engine/sql/value/interval.h"

namespace nx {

enum class DateTimeField { kNone, kYear, kMonth, kDay, kHour, kMinute, kSecond, kLast = kSecond };

std::string_view DateTimeFieldName(DateTimeField field);

// INTERVAL [-] '2 03:30' DAY [TO MINUTE], or with a parameter in place of the text.
//
// Means something only behind a date and a "+" or "-"; its value is an empty text, or NULL when
// the parameter is.
class TnxSqlIntervalLiteral final : public TnxSqlLiteral {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlIntervalLiteral"; }
  NodeMembers Members() override { return {last, first, text, negative, NotStored(parameter)}; }
  void Print(SqlText& sql) const override;
  void Stream(RoutineStream& stream) override;
  void CheckResultType(TnxSqlContext& context, TnxFieldType expected) override;

  // The interval, negative if the literal has a minus.
  Interval GetInterval(TnxSqlContext& context);

  DateTimeField first = DateTimeField::kNone;
  DateTimeField last = DateTimeField::kNone;  // none without TO
  WrittenText text;                           // with its quotes
  bool negative = false;
  OptionalChild<TnxSqlFacParm> parameter{this};

 private:
  TnxFieldType DetermineType(TnxSqlContext& /*context*/) override {
    return TnxFieldType::nxtInterval;
  }
  Variant ComputeValue(TnxSqlContext& context) override;
  Steadiness DetermineSteadiness(TnxSqlContext& /*context*/) override { return Steadiness::kRun; }
  [[nodiscard]] Interval Parse(std::u16string_view digits) const;

  uint64_t interval_run_ = 0;  // in which `interval_` was read
  Interval interval_;
};

}  // namespace nx
