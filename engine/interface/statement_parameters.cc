#include "engine/interface/statement_parameters.h"

#include <fmt/format.h>

#include "engine/base/error.h"
#include "engine/base/stream/value_stream.h"
#include "engine/base/value/type_classes.h"

namespace nx {
namespace {

constexpr uint16_t kUtf8 = 65001;

[[noreturn]] void RaiseUnfitData(const TnxSqlParamDesc& parameter) {
  throw EnxBaseException(ErrorCode::kInvalidParameter,
                         fmt::format("The data of the parameter \"{}\" don't fit its type",
                                     BreakMarks(parameter.piParamName)));
}

}  // namespace

FieldShape ShapeOfParameter(const TnxSqlParamDesc& parameter, bool with_data) {
  const TnxFieldType type = parameter.piDataType;
  const size_t size = parameter.piData.size();
  if (static_cast<int>(type) >= kFieldTypeCount || size > INT32_MAX ||
      (with_data && !IsBlobType(type) && size < FixedFieldSize(type)))
    RaiseUnfitData(parameter);
  const bool amount = type == TnxFieldType::nxtBCD;
  return {.type = type,
          .code_page = kUtf8,
          .units = amount ? kMostBcdDigits : 0,
          .decimals = amount ? kMostBcdDecimals : 0,
          .length = static_cast<uint32_t>(size)};
}

bool GivesValueBack(const TnxSqlParamDesc& parameter) {
  return parameter.piParamType >= TnxParamType::nxptOutput;
}

void SetParameterData(TnxSqlParamDesc& parameter, const Variant& value) {
  const FieldShape shape = ShapeOfParameter(parameter, /*with_data=*/false);
  if (value.IsEmptyOrNull()) {
    parameter.piData.clear();
  } else if (IsBinaryBlobFieldType(shape.type) && value.GetKind() == Variant::Kind::kBytes) {
    parameter.piData.assign(value.ByteArray().begin(), value.ByteArray().end());
  } else {
    parameter.piData = nxVariantToFieldBytes(shape, value);
  }
}

void WriteParameters(const TnxSqlParamList& parameters, TnxStream& stream) {
  TnxWriter writer(stream);
  writer.WriteInteger(std::ssize(parameters));
  for (const TnxSqlParamDesc& parameter : parameters) {
    const Bytes data = GivesValueBack(parameter) ? Bytes(parameter.piData) : Bytes();
    writer.WriteInteger(static_cast<int>(parameter.piDataType));
    writer.WriteInteger(std::ssize(data));
    if (data.empty()) continue;
    writer.WriteListBegin();
    writer.Write(data);
    writer.WriteListEnd();
  }
  writer.FlushBuffer();
}

}  // namespace nx
