#pragma once

#include "engine/base/stream/stream.h"
#include "engine/base/value/native_value.h"
#include "engine/interface/engine_types.h"

namespace nx {

// Parameters as clients send and get them: the bytes of a field of their type, 8-bit text in UTF-8.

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
