#include "engine/base/service/class_factories.h"

#include <mutex>
#include <utility>
#include <vector>

namespace nx {

HResult TnxClassFactoryRegistry::Control::Revoke() {
  if (registry_ == nullptr) return HResult::S_FALSE;
  std::shared_ptr<InxClassFactory> removed;  // destroyed after the lock is released
  const auto registry = std::exchange(registry_, nullptr);
  const std::lock_guard lock(registry->mutex_);
  removed = std::move(registry->factories_.extract(class_id_).mapped());
  return HResult::S_OK;
}

HResult TnxClassFactoryRegistry::RegisterClassFactory(const Guid& class_id,
                                                      std::shared_ptr<InxClassFactory> factory,
                                                      std::shared_ptr<Control>& control) {
  control = nullptr;
  const std::lock_guard lock(mutex_);
  if (factories_.contains(class_id)) return HResult::CO_E_OBJISREG;
  if (factory == nullptr) return HResult::E_INVALIDARG;
  control = std::make_shared<Control>(shared_from_this(), class_id);
  factories_.emplace(class_id, std::move(factory));
  return HResult::S_OK;
}

HResult TnxClassFactoryRegistry::CreateInstance(const InstanceRequest& request,
                                                std::shared_ptr<InxInterface>& instance) {
  instance = nullptr;
  std::shared_ptr<InxClassFactory> factory;
  {
    const std::shared_lock lock(mutex_);
    const auto found = factories_.find(request.class_id);
    if (found == factories_.end()) return HResult::CO_E_OBJNOTREG;
    factory = found->second;
  }
  return factory->CreateInstance(request, instance);
}

HResult TnxClassFactoryRegistry::NotifyClassFactories() {
  std::vector<std::shared_ptr<InxClassFactory>> factories;
  {
    const std::shared_lock lock(mutex_);
    for (const auto& [class_id, factory] : factories_) factories.push_back(factory);
  }
  HResult status = HResult::S_OK;
  for (const auto& factory : factories)
    if (status = factory->Notify(); Failed(status)) break;
  return status;
}

const std::shared_ptr<TnxClassFactoryRegistry>& ClassFactoryRegistry() {
  static const auto registry = std::make_shared<TnxClassFactoryRegistry>();
  return registry;
}

}  // namespace nx
