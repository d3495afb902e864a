#pragma once

#include <map>
#include <memory>
#include <shared_mutex>

#include "engine/base/service/interface.h"

namespace nx {

// Makes objects by the identity of their class. Other processes may call it too.
class InxClassActivator : public InxInterface {
 public:
  static constexpr Guid kInterfaceID = nxGuid("{B0A3D0C4-5E5F-4E0B-8C56-0E6B1B5F2D73}");
  // The instance is null after a failure.
  virtual HResult CreateInstance(const InstanceRequest& request,
                                 std::shared_ptr<InxInterface>& instance) = 0;
};

// Makes the objects of one class.
class InxClassFactory : public InxInstanceSource {
 public:
  virtual ~InxClassFactory() = default;
  // Called by NotifyClassFactories. What it means is up to the factories of a program.
  virtual HResult Notify() { return HResult::S_OK; }
};

// The class factories of the process. Any thread may call; factories are called without a lock.
//
// Clients reach it as "<Registry>", and objects that travel as copies are made here.
class TnxClassFactoryRegistry final : public InterfacedObject<InxClassActivator>,
                                      public std::enable_shared_from_this<TnxClassFactoryRegistry> {
 public:
  // A registration lasts as long as its control, at most.
  class Control {
   public:
    Control(std::shared_ptr<TnxClassFactoryRegistry> registry, const Guid& class_id)
        : registry_(std::move(registry)), class_id_(class_id) {}
    ~Control() { (void)Revoke(); }
    Control(const Control&) = delete;
    Control& operator=(const Control&) = delete;

    // S_FALSE for the second time.
    HResult Revoke();

   private:
    std::shared_ptr<TnxClassFactoryRegistry> registry_;  // null once it is revoked
    const Guid class_id_;
  };

  // CO_E_OBJISREG where the class has one, E_INVALIDARG for none.
  HResult RegisterClassFactory(const Guid& class_id, std::shared_ptr<InxClassFactory> factory,
                               std::shared_ptr<Control>& control);
  // CO_E_OBJNOTREG for a class without a factory.
  HResult CreateInstance(const InstanceRequest& request,
                         std::shared_ptr<InxInterface>& instance) override;
  // Tells each factory that all are registered now. Stops at the first that fails.
  HResult NotifyClassFactories();

 private:
  std::shared_mutex mutex_;  // guards factories_
  std::map<Guid, std::shared_ptr<InxClassFactory>> factories_;
};

const std::shared_ptr<TnxClassFactoryRegistry>& ClassFactoryRegistry();

}  // namespace nx
