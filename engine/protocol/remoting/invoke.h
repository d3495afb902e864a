#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "engine/base/service/remotable.h"
#include "engine/protocol/remoting/typed_value.h"

namespace nx {

// Calls of interfaces as data: what an interface's methods look like, a stub that implements the
// interface and hands each call to a dispatcher, and the way to make such a call on a real object.
// All of that is made from the interface itself (invokable.h).
//
// The arguments of a call are given by their addresses in the order of the declaration, then
// follows the result if there is one, and for kSafecall the status.

enum ParameterFlag : uint8_t {
  kVarParameter = 0x01,  // given to the method and back
  kConstParameter = 0x02,
  kOutParameter = 0x20,  // only given back
};

struct TnxIntfParamEntry {
  const TnxTypeInfo* type;  // null for the object itself
  uint8_t flags = 0;
  size_t argument = 0;  // its place among the arguments
};

enum class ResultKind : uint8_t { kNone, kParameter, kOrdinal, kStatus, kInt64, kFloat };

struct TnxIntfMethEntry {
  std::string_view name;
  int32_t slot;
  CallingConvention convention;
  // In the order of the stack. The object itself is one of them, and so is a result that doesn't
  // fit into a register.
  std::vector<TnxIntfParamEntry> parameters;
  ResultKind result_kind;
  TnxIntfParamEntry result;
  int32_t stack_bytes;
};

// Works out what depends on the convention. The parameters are those of the declaration, without
// the object; the result's type is null where there is none.
TnxIntfMethEntry DescribeMethod(std::string_view name, int32_t slot, CallingConvention convention,
                                std::span<const TnxIntfParamEntry> parameters,
                                const TnxTypeInfo* result);

class InxInvokeDispatcher {
 public:
  // Makes the call that a stub got. What it throws reaches the caller.
  virtual void Invoke(const TnxIntfMethEntry& method, void* const* arguments) = 0;

 protected:
  ~InxInvokeDispatcher() = default;
};

// Room for the arguments of one call, which begin empty.
class CallArguments {
 public:
  virtual ~CallArguments() = default;
  [[nodiscard]] virtual void* const* Addresses() = 0;
};

// An object that implements an interface by asking a dispatcher.
struct InvokeStub {
  std::unique_ptr<InxInterface> object{};
  void* interface = nullptr;
};

// The description of an interface.
struct TnxIntfMetaData {
  // The first methods of every interface are those by which it is held and asked for others.
  static constexpr int32_t kFirstSlot = 3;

  struct Method {
    TnxIntfMethEntry entry;
    std::unique_ptr<CallArguments> (*make_arguments)();
    // The object is given by its interface.
    void (*call)(void* object, void* const* arguments);
  };

  Guid interface_id;
  const TnxIntfMetaData* parent;  // null for those that extend only InxInterface
  std::vector<Method> methods;    // those of the parent first
  // The stub is asked for its interfaces like `identity`. Both others outlive it.
  InvokeStub (*make_stub)(InxInvokeDispatcher& dispatcher, InxInterface& identity);

  // Throws RPC_E_INVALIDMETHOD where there is none.
  [[nodiscard]] const Method& MethodAt(int32_t slot) const;
};

}  // namespace nx
