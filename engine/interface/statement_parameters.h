#pragma once

#include <optional>
#include <span>

#include "engine/base/stream/stream.h"
#include "engine/base/value/native_value.h"
#include "engine/interface/engine_types.h"

namespace nx {

// Parameters as clients send and get them: the bytes of a field of their type, 8-bit text in UTF-8.

// A value for a marker, as programs in this process have it.
struct ParameterValue {
  // Where no type is given it follows from the value, and NULL is a text. Midnight is a DATE, which
  // columns of type TIMESTAMP take too: say nxtDateTime where only that will do, as for a parameter
  // of a procedure.
  ParameterValue(Variant of, std::optional<TnxFieldType> as = std::nullopt);
  [[nodiscard]] TnxSqlParamDesc Describe() const;

  Variant value;
  TnxFieldType type;
};

TnxSqlParamList DescribeAll(std::span<const ParameterValue> values);

// The field that the parameter's data are those of. Throws kInvalidParameter for an unknown type,
// and `with_data` also where the data don't fit the type.
FieldShape ShapeOfParameter(const TnxSqlParamDesc& parameter, bool with_data);
[[nodiscard]] bool GivesValueBack(const TnxSqlParamDesc& parameter);
void SetParameterData(TnxSqlParamDesc& parameter, const Variant& value);

// Writes tagged values: the number of parameters, and for each one its type, the length of its data
// and the data as a list of raw bytes. A parameter that gives no value back has the length 0 and no
// data.
void WriteParameters(const TnxSqlParamList& parameters, TnxStream& stream);

}  // namespace nx
