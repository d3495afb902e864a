#pragma once

#include <array>
#include <cstddef>
#include <memory>
#include <tuple>
#include <utility>

#include "engine/protocol/remoting/error_info.h"
#include "engine/protocol/remoting/invoke.h"

// Makes the description of an interface, and the code that calls its methods and implements them,
// from what NX_REMOTABLE names.

namespace nx {

template <typename Interface>
const TnxIntfMetaData& MetaDataOf();

namespace internal {

// An argument of a method: T, const T&, T& for one that comes back, Out<T> for one that only does.
template <typename T>
struct Argument {
  using Value = T;
  static constexpr uint8_t kFlags = 0;
  static void* Address(T& value) { return &value; }
  static T From(void* address) { return *static_cast<T*>(address); }
};
template <typename T>
struct Argument<const T&> {
  using Value = T;
  static constexpr uint8_t kFlags = kConstParameter;
  static void* Address(const T& value) { return const_cast<T*>(&value); }
  static const T& From(void* address) { return *static_cast<const T*>(address); }
};
template <typename T>
struct Argument<T&> {
  using Value = T;
  static constexpr uint8_t kFlags = kVarParameter;
  static void* Address(T& value) { return &value; }
  static T& From(void* address) { return *static_cast<T*>(address); }
};
template <typename T>
struct Argument<Out<T>> {
  using Value = T;
  static constexpr uint8_t kFlags = kOutParameter;
  static void* Address(Out<T>& value) { return &*value; }
  static Out<T> From(void* address) { return Out<T>(*static_cast<T*>(address)); }
};

template <typename Interface>
constexpr CallingConvention ConventionOf() {
  if constexpr (requires { Interface::kConvention; }) {
    return Interface::kConvention;
  } else {
    return CallingConvention::kRegister;
  }
}

// Implements an interface, up to the methods that NX_REMOTABLE adds.
template <typename Interface>
class InvokeStubBase : public Interface {
 public:
  InvokeStubBase(InxInvokeDispatcher& dispatcher, InxInterface& identity)
      : dispatcher_(dispatcher), identity_(identity) {}

  HResult QueryInterface(const Guid& interface_id, void*& interface) final {
    return identity_.QueryInterface(interface_id, interface);
  }

 protected:
  template <int kIndex, typename Result, typename... Arguments>
  Result Forward(Arguments&... arguments) {
    if constexpr (std::is_void_v<Result>) {
      Dispatch<kIndex, Arguments...>(nullptr, arguments...);
    } else {
      Result result{};
      Dispatch<kIndex, Arguments...>(&result, arguments...);
      return result;
    }
  }

 private:
  template <int kIndex, typename... Arguments>
  void Dispatch(void* result, Arguments&... arguments) {
    HResult status = HResult::S_OK;
    void* const last = result == nullptr ? &status : result;
    void* const addresses[] = {Argument<Arguments>::Address(arguments)..., last, &status};
    dispatcher_.Invoke(MetaDataOf<Interface>().methods[kIndex].entry, addresses);
    if (Failed(status)) RaiseErrorInfo(status);
  }

  InxInvokeDispatcher& dispatcher_;
  InxInterface& identity_;
};

template <typename Result, typename... Arguments>
class StoredArguments final : public CallArguments {
 public:
  [[nodiscard]] void* const* Addresses() override { return addresses_.data(); }

 private:
  using Values = std::conditional_t<
      std::is_void_v<Result>, std::tuple<typename Argument<Arguments>::Value..., HResult>,
      std::tuple<typename Argument<Arguments>::Value...,
                 std::conditional_t<std::is_void_v<Result>, int, Result>, HResult>>;
  Values values_{};
  std::array<void*, std::tuple_size_v<Values>> addresses_ = std::apply(
      [](auto&... values) { return std::array<void*, sizeof...(values)>{&values...}; }, values_);
};

// Makes the description and the calling code of one method from its type.
template <typename Interface, typename Remote, typename Pointer>
struct MethodCode;
template <typename Interface, typename Remote, typename Class, typename Result,
          typename... Arguments>
struct MethodCode<Interface, Remote, Result (Class::*)(Arguments...)> {
  template <int kIndex, typename Base>
  using Override = typename Remote::template Override<kIndex, Base, Result, Arguments...>;

  static TnxIntfMetaData::Method Describe(int32_t slot) {
    std::vector<TnxIntfParamEntry> parameters = {
        {&kTypeInfo<typename Argument<Arguments>::Value>, Argument<Arguments>::kFlags}...};
    for (size_t i = 0; i < parameters.size(); ++i) parameters[i].argument = i;
    const TnxTypeInfo* result = nullptr;
    if constexpr (!std::is_void_v<Result>) result = &kTypeInfo<Result>;
    return {
        DescribeMethod(Remote::kName, slot, ConventionOf<Class>(), parameters, result),
        [] { return std::unique_ptr<CallArguments>(new StoredArguments<Result, Arguments...>); },
        &Call};
  }

 private:
  static void Call(void* object, void* const* addresses) {
    if constexpr (ConventionOf<Class>() != CallingConvention::kSafecall) {
      CallPlainly(object, addresses);
    } else {
      auto& status = *static_cast<HResult*>(
          addresses[sizeof...(Arguments) + (std::is_void_v<Result> ? 0 : 1)]);
      try {
        CallPlainly(object, addresses);
        status = HResult::S_OK;
      } catch (...) {
        status = LeaveErrorInfo();
      }
    }
  }

  static void CallPlainly(void* object, void* const* addresses) {
    const auto call = [&]<size_t... kPlaces>(std::index_sequence<kPlaces...>)->Result {
      return Remote::Call(*static_cast<Interface*>(object),
                          Argument<Arguments>::From(addresses[kPlaces])...);
    };
    constexpr auto kPlaces = std::index_sequence_for<Arguments...>();
    if constexpr (std::is_void_v<Result>) {
      call(kPlaces);
    } else {
      *static_cast<Result*>(addresses[sizeof...(Arguments)]) = call(kPlaces);
    }
  }
};

template <typename Interface, typename Remote>
using CodeOf = MethodCode<Interface, Remote, typename Remote::template Pointer<Interface>>;

// The stub's class: one layer for each method.
template <typename Interface, int kIndex, typename... Remotes>
struct StubClass {
  using Type = InvokeStubBase<Interface>;
};
template <typename Interface, int kIndex, typename Remote, typename... Others>
struct StubClass<Interface, kIndex, Remote, Others...> {
  using Type = typename CodeOf<Interface, Remote>::template Override<
      kIndex, typename StubClass<Interface, kIndex + 1, Others...>::Type>;
};

template <typename Interface, typename... Remotes>
TnxIntfMetaData MakeMetaData(RemoteMethodList<Remotes...>) {
  using Parent = typename Interface::RemoteParent;
  TnxIntfMetaData data{Interface::kInterfaceID, nullptr, {}, nullptr};
  if constexpr (!std::is_same_v<Parent, InxInterface>) data.parent = &MetaDataOf<Parent>();
  int32_t slot = TnxIntfMetaData::kFirstSlot;
  (data.methods.push_back(CodeOf<Interface, Remotes>::Describe(slot++)), ...);
  data.make_stub = [](InxInvokeDispatcher& dispatcher, InxInterface& identity) {
    auto stub =
        std::make_unique<typename StubClass<Interface, 0, Remotes...>::Type>(dispatcher, identity);
    void* const interface = static_cast<Interface*>(stub.get());
    return InvokeStub{std::move(stub), interface};
  };
  return data;
}

}  // namespace internal

template <typename Interface>
const TnxIntfMetaData& MetaDataOf() {
  static const TnxIntfMetaData data =
      internal::MakeMetaData<Interface>(typename Interface::RemoteMethods());
  return data;
}

}  // namespace nx
