#include "engine/protocol/remoting/invoke.h"

#include <algorithm>

namespace nx {
namespace {

// Peers describe calls by the stack of a 32-bit processor: every parameter takes whole words, and
// an address takes one.
constexpr uint32_t kWord = 4;
constexpr int kRegisters = 3;

uint32_t Aligned(uint32_t size) { return (size + kWord - 1) / kWord * kWord; }

bool IsByAddress(const TnxIntfParamEntry& parameter, CallingConvention convention) {
  if (parameter.type == nullptr) return false;
  if ((parameter.flags & (kVarParameter | kOutParameter)) != 0) return true;
  switch (parameter.type->kind) {
    case TypeKind::kShortString:
      return true;
    case TypeKind::kSet:
      return Aligned(parameter.type->size) > kWord;
    case TypeKind::kVariant:
      return convention == CallingConvention::kRegister || convention == CallingConvention::kPascal;
    default:
      return false;
  }
}

int32_t StackBytes(const std::vector<TnxIntfParamEntry>& parameters, CallingConvention convention) {
  int free_registers = convention == CallingConvention::kRegister ? kRegisters : 0;
  uint32_t bytes = 0;
  for (const TnxIntfParamEntry& parameter : parameters) {
    const bool one_word = parameter.type == nullptr || IsByAddress(parameter, convention);
    const uint32_t size = one_word ? kWord : Aligned(parameter.type->size);
    const bool fits = one_word || (size == kWord && parameter.type->kind != TypeKind::kFloat);
    if (fits && free_registers > 0) {
      --free_registers;
    } else {
      bytes += size;
    }
  }
  return static_cast<int32_t>(bytes);
}

ResultKind KindOfResult(const TnxTypeInfo* type) {
  if (type == nullptr) return ResultKind::kNone;
  if (type == &kTypeInfo<HResult>) return ResultKind::kStatus;
  switch (type->kind) {
    case TypeKind::kOrdinal:
      return ResultKind::kOrdinal;
    case TypeKind::kInt64:
      return ResultKind::kInt64;
    case TypeKind::kFloat:
      return ResultKind::kFloat;
    case TypeKind::kSet:
      return type->size <= kWord ? ResultKind::kOrdinal : ResultKind::kParameter;
    default:
      return ResultKind::kParameter;
  }
}

}  // namespace

TnxIntfMethEntry DescribeMethod(std::string_view name, int32_t slot, CallingConvention convention,
                                std::span<const TnxIntfParamEntry> parameters,
                                const TnxTypeInfo* result) {
  using enum CallingConvention;
  TnxIntfMethEntry method{name, slot, convention, {{nullptr}}, KindOfResult(result), {}, 0};
  std::vector<TnxIntfParamEntry>& stack = method.parameters;
  stack.insert(stack.end(), parameters.begin(), parameters.end());
  if (convention != kRegister && convention != kPascal) std::ranges::reverse(stack);

  const TnxIntfParamEntry as_result{result, 0, parameters.size()};
  const TnxIntfParamEntry as_parameter{result, kOutParameter, parameters.size()};
  if (convention == kSafecall) {
    if (result != nullptr) stack.insert(stack.begin(), as_parameter);
    method.result_kind = ResultKind::kStatus;
    method.result = {&kTypeInfo<HResult>, 0, parameters.size() + (result != nullptr ? 1 : 0)};
  } else if (method.result_kind == ResultKind::kParameter) {
    stack.push_back(as_parameter);
  } else {
    method.result = as_result;
  }
  if (convention == kPascal) std::ranges::rotate(stack, stack.begin() + 1);
  method.stack_bytes = StackBytes(stack, convention);
  return method;
}

const TnxIntfMetaData::Method& TnxIntfMetaData::MethodAt(int32_t slot) const {
  const auto index = static_cast<size_t>(int64_t{slot} - kFirstSlot);
  if (index >= methods.size()) throw EnxStatusError(HResult::RPC_E_INVALIDMETHOD);
  return methods[index];
}

}  // namespace nx
