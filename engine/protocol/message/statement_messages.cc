#include "engine/protocol/message/statement_messages.h"

#include "engine/base/error.h"

namespace nx::message {
namespace {

using enum TnxParamType;

void RequireParameter(bool condition) {
  if (!condition) throw EnxBaseException(ErrorCode::kInvalidParameter);
}

void WalkType(Fields& f, TnxFieldType& type) {
  auto number = static_cast<uint8_t>(type);
  f.Number("", number, kFieldTypeCount - 1);
  type = static_cast<TnxFieldType>(number);
}

void WalkData(Fields& f, std::vector<std::byte>& data, bool sent) {
  Bytes bytes = sent && !f.Reading() ? Bytes(data) : Bytes();
  if (const size_t length = f.Length("", bytes.size())) f.Block(bytes, length);
  if (f.Reading()) data.assign(bytes.begin(), bytes.end());
}

}  // namespace

void Parameters::Walk(Fields& f) {
  const size_t count = f.Length("", list.size());
  if (count > 0 && f.Has(kNumber)) f.Number("", version);
  for (size_t i = 0; i < count; ++i) {
    TnxSqlParamDesc& parameter = f.Reading() ? list.emplace_back() : list[i];
    TnxParamType& kind = parameter.piParamType;
    f.Text("", parameter.piParamName);
    if (version >= kWithKinds) {
      f.Choice("", kind, kParamTypes);
    } else {
      kind = nxptInput;
    }
    WalkType(f, parameter.piDataType);
    WalkData(f, parameter.piData, kind != nxptOutput && kind != nxptResult);
  }
}

void GetParams::Request(Fields& f) {
  f.Target();
  const size_t count = f.Length("", params.size());
  for (size_t i = 0; i < count; ++i) {
    TnxSqlParamDesc& parameter = f.Reading() ? params.emplace_back() : params[i];
    f.Text("", parameter.piParamName);
    f.Choice("", parameter.piParamType, kParamTypes);
    WalkType(f, parameter.piDataType);
  }
}

void GetParams::Reply(Fields& f) {
  if (f.Failed()) return f.Rest(output);
  RequireParameter(f.Length("", params.size()) == params.size());
  for (TnxSqlParamDesc& parameter : params) {
    const TnxParamType kind = parameter.piParamType;
    TnxFieldType type = parameter.piDataType;
    WalkType(f, type);
    RequireParameter(type == parameter.piDataType);
    WalkData(f, parameter.piData, kind != nxptUnknown && kind != nxptInput);
  }
}

}  // namespace nx::message
