#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "engine/base/value/field_types.h"
#include "engine/base/value/variant.h"
#include "engine/sql/tree/context.h"
#include "engine/sql/value/value_order.h"

namespace nx {

// A function that every database has, and that is called by its name. Immutable: whatever belongs
// to one call stays with the caller.
struct TnxSqlBuiltinFunc {
  static constexpr size_t kMostArguments = 2;

  struct Call {
    const TnxSqlBuiltinFunc& function;
    TnxSqlContext& context;
    std::span<const TypedValue> arguments;
    const ValueOrder& order;  // of the first two arguments, where the function compares them
  };

  struct Result {
    TnxFieldType type = TnxFieldType::nxtBoolean;
    int32_t size = 0;
    int32_t decimals = 0;
    // Counts from 1. Unless it is 0, the result has the type, size and decimals of this argument.
    uint8_t as_argument = 0;
  };

  enum Traits : uint16_t {
    kNumeric = 1,       // takes only numbers
    kTakesNull = 2,     // without this, a NULL among the arguments gives NULL
    kVolatile = 4,      // RAND: two calls in one run may give two values
    kCounter = 8,       // ROWSREAD: tells of the statement that ran before
    kChangesCase = 16,  // UPPER: an index that ignores case serves UPPER(name) = 'JAN'
    kCompares = 32,     // EQUIVALENT: gets the order of its arguments
    kTextOfValue = 64,  // TOSTRING: the size of the text follows from the arguments
    kNeverFails = 128,  // ABS: no value has to be kept away from it
  };

  [[nodiscard]] bool Is(Traits trait) const { return (traits & trait) != 0; }
  [[nodiscard]] Variant Evaluate(TnxSqlContext& context, std::span<const TypedValue> arguments,
                                 const ValueOrder& order) const;

  std::string_view name;
  uint8_t argument_count;
  Result result;
  uint16_t traits;
  Variant (*body)(const Call& call);
  std::string_view name_in_messages = name;
};

// In the order of their names.
std::span<const TnxSqlBuiltinFunc> BuiltinFunctions();
// Ignores case; null when there is none.
const TnxSqlBuiltinFunc* FindBuiltinFunction(std::string_view name);

// What TOSTRING makes of a value of this type.
std::u16string TextOfValue(const Variant& value, TnxFieldType type);
// "{01234567-89AB-CDEF-0123-456789ABCDEF}"
std::u16string NewGuidString();

}  // namespace nx
