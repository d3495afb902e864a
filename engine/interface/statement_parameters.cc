/*
 * Turns values of the program into statement parameters, and writes parameters that give a value
 * back to a stream. A value's type is either given or derived from its kind. Describe then encodes
 * the value through SetParameterData, which takes the layout of the bytes from ShapeOfParameter.
 * That function also checks type and size, so an unknown type is refused before anything is
 * encoded.
 */
#include "engine/interface/statement_parameters.h"

#include <fmt/format.h>

#include <utility>

#include "engine/base/error.h"
#include "engine/base/stream/value_stream.h"
#include "engine/base/value/date_time.h"
#include "engine/base/value/type_classes.h"

namespace nx {
namespace {

using enum TnxFieldType;
using Kind = Variant::Kind;

constexpr uint16_t kUtf8 = 65001;

TnxFieldType TypeOf(const Variant& value) {
  switch (value.GetKind()) {
    case Kind::kBoolean:
      return nxtBoolean;
    case Kind::kSingle:
    case Kind::kDouble:
      return nxtDouble;
    case Kind::kCurrency:
      return nxtCurrency;
    case Kind::kDate:
      // Midnight gives nxtDate, and one millisecond later gives nxtDateTime.
      return ToTimeStamp(value.ToDate()).milliseconds == 0 ? nxtDate : nxtDateTime;
    case Kind::kBytes:
      return nxtBlob;
    default:
      // Relies on the order of the enumerators: what lies from kInt8 to kUInt64 is taken as an
      // integer, and the unsigned kinds become nxtInt64 too. The remaining kinds, NULL among them,
      // become text.
      return value.GetKind() >= Kind::kInt8 && value.GetKind() <= Kind::kUInt64 ? nxtInt64
                                                                                : nxtWideString;
  }
}

[[noreturn]] void RaiseUnfitData(const TnxSqlParamDesc& parameter) {
  throw EnxBaseException(ErrorCode::kInvalidParameter,
                         fmt::format("The data of the parameter \"{}\" don't fit its type",
                                     BreakMarks(parameter.piParamName)));
}

}  // namespace

// The type is derived from the member, since `of` has been moved from by then. This needs `value`
// to be declared before `type`.
ParameterValue::ParameterValue(Variant of, std::optional<TnxFieldType> as)
    : value(std::move(of)), type(as ? *as : TypeOf(value)) {}

TnxSqlParamDesc ParameterValue::Describe() const {
  TnxSqlParamDesc parameter{"", TnxParamType::nxptInput, type};
  SetParameterData(parameter, value);
  return parameter;
}

TnxSqlParamList DescribeAll(std::span<const ParameterValue> values) {
  TnxSqlParamList list;
  list.reserve(values.size());
  for (const ParameterValue& value : values) list.push_back(value.Describe());
  return list;
}

FieldShape ShapeOfParameter(const TnxSqlParamDesc& parameter, bool with_data) {
  const TnxFieldType type = parameter.piDataType;
  const size_t size = parameter.piData.size();
  // The type is checked first, so that the two calls after it only see known types. Data may be
  // longer than the fixed size of their type but not shorter, and blobs may have any length up to
  // INT32_MAX.
  if (static_cast<int>(type) >= kFieldTypeCount || size > INT32_MAX ||
      (with_data && !IsBlobType(type) && size < FixedFieldSize(type)))
    RaiseUnfitData(parameter);
  // A BCD gets the largest number of digits and decimals; for other types both are 0.
  const bool amount = type == nxtBCD;
  return {.type = type,
          .code_page = kUtf8,
          .units = amount ? kMostBcdDigits : 0,
          .decimals = amount ? kMostBcdDecimals : 0,
          .length = static_cast<uint32_t>(size)};
}

// Relies on the order of the enumerators: nxptOutput and all that follow it count as giving a
// value back.
bool GivesValueBack(const TnxSqlParamDesc& parameter) {
  return parameter.piParamType >= TnxParamType::nxptOutput;
}

void SetParameterData(TnxSqlParamDesc& parameter, const Variant& value) {
  // Without the check of the data, as the old ones are about to be replaced. An unknown type
  // throws here even if the value is NULL, and the parameter keeps its data.
  const FieldShape shape = ShapeOfParameter(parameter, /*with_data=*/false);
  if (value.IsEmptyOrNull()) {
    parameter.piData.clear();
  } else if (IsBinaryBlobFieldType(shape.type) && value.GetKind() == Kind::kBytes) {
    // Bytes for a binary blob are copied as they are, without a conversion.
    parameter.piData.assign(value.ByteArray().begin(), value.ByteArray().end());
  } else {
    parameter.piData = nxVariantToFieldBytes(shape, value);
  }
}

void WriteParameters(const TnxSqlParamList& parameters, TnxStream& stream) {
  TnxWriter writer(stream);
  writer.WriteInteger(std::ssize(parameters));
  for (const TnxSqlParamDesc& parameter : parameters) {
    // An input still writes its type and length, so the entries match the count and keep their
    // positions. An input and an output of 8 bytes give 2, type, 0, type, 8 and the list.
    const Bytes data = GivesValueBack(parameter) ? Bytes(parameter.piData) : Bytes();
    writer.WriteInteger(static_cast<int>(parameter.piDataType));
    writer.WriteInteger(std::ssize(data));
    // No list is written for length 0, not even an empty one, so a reader must go by the length.
    if (data.empty()) continue;
    writer.WriteListBegin();
    writer.Write(data);
    writer.WriteListEnd();
  }
  writer.FlushBuffer();
}

}  // namespace nx
