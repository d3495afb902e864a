#pragma once

#include <map>
#include <memory>
#include <shared_mutex>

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
  // Null for an interface that isn't registered.
  [[nodiscard]] const TnxIntfMetaData* Find(const Guid& interface_id) const;

  // An object with the same registered interfaces, whose calls reach the interceptor first.
  static std::shared_ptr<InxInterface> CreateWrapper(
      std::shared_ptr<InxInterface> target, std::shared_ptr<InxInvokeInterceptor> interceptor);

 private:
  void Add(const TnxIntfMetaData& data);

  mutable std::shared_mutex mutex_;  // guards the next field
  std::map<Guid, const TnxIntfMetaData*> interfaces_;
};

TnxInvokeRegistry& InvokeRegistry();

}  // namespace nx
