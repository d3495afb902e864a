#include "engine/protocol/remoting/invoke_registry.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <utility>

namespace nx {
namespace {

class TnxInvokeWrapper final : public InterfacedObject<InxInterface> {
 public:
  TnxInvokeWrapper(std::shared_ptr<InxInterface> target,
                   std::shared_ptr<InxInvokeInterceptor> interceptor)
      : target_(std::move(target)), interceptor_(std::move(interceptor)) {}

  HResult QueryInterface(const Guid& interface_id, void*& interface) override {
    if (!Failed(InterfacedObject::QueryInterface(interface_id, interface))) return HResult::S_OK;
    {
      const std::lock_guard lock(mutex_);
      const auto known = interfaces_.find(interface_id);
      if (known != interfaces_.end()) interface = known->second->Interface();
    }
    if (interface != nullptr) return HResult::S_OK;
    const TnxIntfMetaData* const data = InvokeRegistry().Find(interface_id);
    if (data == nullptr) return HResult::E_NOINTERFACE;
    void* own = nullptr;
    if (const HResult status = target_->QueryInterface(interface_id, own); Failed(status))
      return status;
    auto wrapped = std::make_unique<WrappedInterface>(*this, *data, own);
    const std::lock_guard lock(mutex_);
    interface = interfaces_.emplace(interface_id, std::move(wrapped)).first->second->Interface();
    return HResult::S_OK;
  }

 private:
  class WrappedInterface final : public InxInvokeDispatcher {
   public:
    WrappedInterface(TnxInvokeWrapper& wrapper, const TnxIntfMetaData& data, void* target)
        : wrapper_(wrapper), data_(data), target_(target), stub_(data.make_stub(*this, wrapper)) {}

    [[nodiscard]] void* Interface() const { return stub_.interface; }

    void Invoke(const TnxIntfMethEntry& method, void* const* arguments) override {
      const auto call = [&] { data_.MethodAt(method.slot).call(target_, arguments); };
      const HResult status = wrapper_.interceptor_->Intercept(method, arguments, call);
      if (status == HResult::S_OK) return;
      if (method.result_kind != ResultKind::kStatus) throw EnxStatusError(status);
      *static_cast<HResult*>(arguments[method.result.argument]) = status;
    }

   private:
    TnxInvokeWrapper& wrapper_;
    const TnxIntfMetaData& data_;
    void* const target_;
    const InvokeStub stub_;
  };

  const std::shared_ptr<InxInterface> target_;
  const std::shared_ptr<InxInvokeInterceptor> interceptor_;
  std::mutex mutex_;  // guards interfaces_
  std::map<Guid, std::unique_ptr<WrappedInterface>> interfaces_;
};

}  // namespace

const TnxIntfMetaData* TnxInvokeRegistry::Find(const Guid& interface_id) const {
  const std::shared_lock lock(mutex_);
  const auto found = std::ranges::find(interfaces_, interface_id, &TnxIntfMetaData::interface_id);
  return found == interfaces_.end() ? nullptr : *found;
}

void TnxInvokeRegistry::Add(const TnxIntfMetaData& data) {
  if (data.parent != nullptr) Add(*data.parent);
  const std::lock_guard lock(mutex_);
  const auto known =
      std::ranges::find(interfaces_, data.interface_id, &TnxIntfMetaData::interface_id);
  if (known == interfaces_.end()) interfaces_.push_back(&data);
}

void TnxInvokeRegistry::RegisterStubFactory(const TnxIntfMetaData& factory) {
  Replace(&TnxIntfMetaData::make_stub, factory);
}

void TnxInvokeRegistry::RegisterProxyFactory(const TnxIntfMetaData& factory) {
  Replace(&TnxIntfMetaData::methods, factory);
}

template <typename Part>
void TnxInvokeRegistry::Replace(Part TnxIntfMetaData::*part, const TnxIntfMetaData& factory) {
  const std::lock_guard lock(mutex_);
  const auto known =
      std::ranges::find(interfaces_, factory.interface_id, &TnxIntfMetaData::interface_id);
  const bool is_new = known == interfaces_.end();
  TnxIntfMetaData& data = replaced_.emplace_back(is_new ? factory : **known);
  data.*part = factory.*part;
  if (is_new) {
    interfaces_.push_back(&data);
  } else {
    *known = &data;
  }
}

HResult TnxInvokeRegistry::EnumMetaData(
    FunctionRef<HResult(const TnxIntfMetaData&)> visitor) const {
  std::shared_lock lock(mutex_);
  const std::vector<const TnxIntfMetaData*> interfaces = interfaces_;
  lock.unlock();
  HResult status = HResult::S_OK;
  for (const TnxIntfMetaData* const data : interfaces)
    if (status = visitor(*data); Failed(status)) break;
  return status;
}

std::shared_ptr<InxInterface> TnxInvokeRegistry::CreateWrapper(
    std::shared_ptr<InxInterface> target, std::shared_ptr<InxInvokeInterceptor> interceptor) {
  return std::make_shared<TnxInvokeWrapper>(std::move(target), std::move(interceptor));
}

TnxInvokeRegistry& InvokeRegistry() {
  static TnxInvokeRegistry registry;
  return registry;
}

}  // namespace nx
