#pragma once

#include <cstdint>
#include <utility>

#include "engine/base/service/interface.h"

// NX_REMOTABLE(Parent, Methods...) inside an interface names its own methods in their order. From
// their signatures follows how other processes call them: remoting/invoke.h. Parent is the
// interface that this one extends.
//
//   class InxGreeter : public InxInterface {
//    public:
//     static constexpr Guid kInterfaceID = nxGuid("{...}");
//     virtual std::string Greet(const std::string& name) = 0;
//     virtual int32_t Count() = 0;
//     NX_REMOTABLE(InxInterface, Greet, Count);
//   };
//
// The order and the signatures are part of the protocol: a changed interface gets a new identity.
#define NX_REMOTABLE(Parent, ...)                                                       \
  NX_FOR_EACH(NX_REMOTE_METHOD, __VA_ARGS__)                                            \
  using RemoteParent = Parent;                                                          \
  using RemoteMethods = ::nx::internal::MethodsAfter<Parent::RemoteMethods NX_FOR_EACH( \
      NX_REMOTE_METHOD_NAME, __VA_ARGS__)>::List

// What the templates of remoting know of one method: its name, its type, how to call it on an
// object, and a class that implements it by asking its base.
#define NX_REMOTE_METHOD(Method)                                                   \
  struct Remote##Method {                                                          \
    static constexpr std::string_view kName = #Method;                             \
    template <typename Interface>                                                  \
    using Pointer = decltype(&Interface::Method);                                  \
    template <typename Interface, typename... Arguments>                           \
    static decltype(auto) Call(Interface& object, Arguments&&... arguments) {      \
      return object.Method(std::forward<Arguments>(arguments)...);                 \
    }                                                                              \
    template <int kIndex, typename Base, typename Result, typename... Arguments>   \
    class Override : public Base {                                                 \
     public:                                                                       \
      using Base::Base;                                                            \
      Result Method(Arguments... arguments) override {                             \
        return this->template Forward<kIndex, Result, Arguments...>(arguments...); \
      }                                                                            \
    };                                                                             \
  };
#define NX_REMOTE_METHOD_NAME(Method) , Remote##Method

// NX_FOR_EACH(Macro, a, b, c) is Macro(a) Macro(b) Macro(c), for up to 256 arguments.
#define NX_FOR_EACH(Macro, ...) __VA_OPT__(NX_EXPAND(NX_FOR_EACH_STEP(Macro, __VA_ARGS__)))
#define NX_FOR_EACH_STEP(Macro, First, ...) \
  Macro(First) __VA_OPT__(NX_FOR_EACH_AGAIN NX_PARENTHESES(Macro, __VA_ARGS__))
#define NX_FOR_EACH_AGAIN() NX_FOR_EACH_STEP
#define NX_PARENTHESES ()
#define NX_EXPAND(...) NX_EXPAND3(NX_EXPAND3(NX_EXPAND3(NX_EXPAND3(__VA_ARGS__))))
#define NX_EXPAND3(...) NX_EXPAND2(NX_EXPAND2(NX_EXPAND2(NX_EXPAND2(__VA_ARGS__))))
#define NX_EXPAND2(...) NX_EXPAND1(NX_EXPAND1(NX_EXPAND1(NX_EXPAND1(__VA_ARGS__))))
#define NX_EXPAND1(...) __VA_ARGS__

namespace nx {

// How peers pass the arguments of an interface's methods. They compare what follows from it, the
// order and number of parameters and the bytes on their stack, before they serve a call. An
// interface has kRegister unless it says otherwise:
//
//   static constexpr CallingConvention kConvention = CallingConvention::kSafecall;
//
// With kSafecall the caller gets what the object throws as an exception with its text; with the
// others that is an error of the whole request.
enum class CallingConvention : uint8_t { kRegister, kCdecl, kPascal, kStdcall, kSafecall };

// A parameter that only gives something back. T& is one that is also given something.
template <typename T>
class Out {
 public:
  Out(T& target) : target_(&target) {}  // NOLINT: converts on purpose
  T& operator*() const { return *target_; }
  T* operator->() const { return target_; }

 private:
  T* target_;
};

namespace internal {

template <typename Inherited, typename... Own>
struct MethodsAfter;
template <typename... Inherited, typename... Own>
struct MethodsAfter<RemoteMethodList<Inherited...>, Own...> {
  using List = RemoteMethodList<Inherited..., Own...>;
};

}  // namespace internal
}  // namespace nx
