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

// As tagged values: the count, and for each its type and the length of its data, which is 0 unless
// it gives a value back; data follow as a list of raw bytes.
void WriteParameters(const TnxSqlParamList& parameters, TnxStream& stream);

}  // namespace nx
