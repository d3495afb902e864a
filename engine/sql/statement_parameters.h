#pragma once

#include "engine/base/stream/stream.h"
#include "engine/interface/engine_types.h"
#include "engine/sql/tree/context.h"

namespace nx {

// Parameters as clients send and get them: the bytes of a field of their type, 8-bit text in UTF-8.

// NULL for one that only gives a value back. Throws kInvalidParameter where the bytes aren't those
// of the type.
TypedValue ValueOfParameter(const TnxSqlParamDesc& parameter);
[[nodiscard]] bool GivesValueBack(const TnxSqlParamDesc& parameter);
void SetParameterData(TnxSqlParamDesc& parameter, const Variant& value);

// As tagged values: the count, and for each its type and the length of its data, which is 0 unless
// it gives a value back; data follow as a list of raw bytes.
void WriteParameters(const TnxSqlParamList& parameters, TnxStream& stream);

}  // namespace nx
