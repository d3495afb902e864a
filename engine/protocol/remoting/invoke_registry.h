#pragma once

#include <deque>
#include <memory>
#include <shared_mutex>
#include <vector>

#include "engine/base/function_ref.h"
#include "engine/protocol/remoting/invokable.h"

namespace nx {

// Stands between callers and an object.
class InxInvokeInterceptor {
 public:
  virtual ~InxInvokeInterceptor() = default;
  // `call` makes the call on the object, if the interceptor wants that. Any status but S_OK becomes
  // the call's result where that is one, else an exception.
  virtual HResult Intercept(const TnxIntfMethEntry& method, void* const* arguments,
                            FunctionRef<void()> call) = 0;
};

// The interfaces that can be called by data: those of remote objects, and of wrapped ones. None is
// ever taken out. Any thread may call.
class TnxInvokeRegistry {
 public:
  template <typename Interface>
  void RegisterInterface() {
    Add(MetaDataOf<Interface>());
  }
  // Let a host serve an interface in its own way. Each takes a copy of MetaDataOf<Interface>() with
  // one thing changed: `make_stub`, which makes the objects that callers hold, or the `call` of
  // some methods, by which the real objects are called. An interface that isn't registered yet is
  // registered so. Objects that exist stay as they are.
  void RegisterStubFactory(const TnxIntfMetaData& factory);
  void RegisterProxyFactory(const TnxIntfMetaData& factory);
  // Visits the interfaces in the order in which they were registered, until the visitor returns a
  // failure. Returns the last status.
  HResult EnumMetaData(FunctionRef<HResult(const TnxIntfMetaData&)> visitor) const;
  // Null for an interface that isn't registered.
  [[nodiscard]] const TnxIntfMetaData* Find(const Guid& interface_id) const;

  // An object with the same registered interfaces, whose calls reach the interceptor first.
  static std::shared_ptr<InxInterface> CreateWrapper(
      std::shared_ptr<InxInterface> target, std::shared_ptr<InxInvokeInterceptor> interceptor);

 private:
  void Add(const TnxIntfMetaData& data);
  // Gives an interface a new description, with one part of it from the factory.
  template <typename Part>
  void Replace(Part TnxIntfMetaData::*part, const TnxIntfMetaData& factory);

  mutable std::shared_mutex mutex_;  // guards what follows
  std::vector<const TnxIntfMetaData*> interfaces_;
  std::deque<TnxIntfMetaData> replaced_;  // descriptions that a host has changed
};

TnxInvokeRegistry& InvokeRegistry();

}  // namespace nx
