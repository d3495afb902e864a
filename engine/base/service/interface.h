#pragma once

#include <memory>
#include <type_traits>
#include <utility>

#include "engine/base/guid.h"
#include "engine/base/service/hresult.h"

namespace nx {

template <typename... Methods>
struct RemoteMethodList {};

// What an object shows to those who don't know its class, maybe in another process: an abstract
// class with an identity of its own, kInterfaceID. Objects are held by shared pointers, whichever
// of their interfaces these point to.
//
//   const auto info = nxQueryInterface<InxComponentInfo31000>(object);
//
// docs/guide/remote_objects.md shows how one is made that other processes can call.
class InxInterface {
 public:
  // Every object has this interface.
  static constexpr Guid kInterfaceID = nxGuid("{00000000-0000-0000-C000-000000000046}");
  // What NX_REMOTABLE extends: no methods, and no interface above this one.
  using RemoteParent = InxInterface;
  using RemoteMethods = RemoteMethodList<>;

  virtual ~InxInterface() = default;

  // Points to the object's interface of that identity, which lives as long as the object; null
  // after a failure. A remote object asks its process, and may throw where that can't be reached.
  virtual HResult QueryInterface(const Guid& interface_id, void*& interface) = 0;
};

// The object's interface of that type, or null where it has none.
template <typename T, typename Interface>
std::shared_ptr<T> nxQueryInterface(const std::shared_ptr<Interface>& object) {
  void* found = nullptr;
  if (object == nullptr || Failed(object->QueryInterface(T::kInterfaceID, found))) return nullptr;
  return std::shared_ptr<T>(object, static_cast<T*>(found));
}

// For code that makes objects: checks that the new object has the interface, and returns it in
// `instance`. E_NOINTERFACE for null.
template <typename Object>
HResult nxHandOut(const std::shared_ptr<Object>& object, const Guid& interface_id,
                  std::shared_ptr<InxInterface>& instance) {
  void* found = nullptr;
  instance = nxQueryInterface<InxInterface>(object);
  const HResult status =
      instance == nullptr ? HResult::E_NOINTERFACE : instance->QueryInterface(interface_id, found);
  if (Failed(status)) instance = nullptr;
  return status;
}

// Implements QueryInterface for a class with these interfaces.
template <typename... Interfaces>
class InterfacedObject : public Interfaces... {
 public:
  HResult QueryInterface(const Guid& interface_id, void*& interface) override {
    interface = nullptr;
    (void)(Offer<Interfaces, Interfaces>(interface_id, interface) || ...);
    return interface == nullptr ? HResult::E_NOINTERFACE : HResult::S_OK;
  }

 private:
  // Own is one of the object's interfaces, Asked the same one or one that it extends.
  template <typename Own, typename Asked>
  bool Offer(const Guid& interface_id, void*& interface) {
    if (interface_id == Asked::kInterfaceID) {
      interface = static_cast<Asked*>(static_cast<Own*>(this));
      return true;
    }
    if constexpr (std::is_same_v<Asked, InxInterface>) {
      return false;
    } else {
      return Offer<Own, typename Asked::RemoteParent>(interface_id, interface);
    }
  }
};

// A new object of a class, by the interface that it shall have.
struct InstanceRequest {
  Guid class_id;
  Guid interface_id;
  // The object that the new one becomes a part of, or null. Then only InxInterface may be asked
  // for.
  std::shared_ptr<InxInterface> outer{};
};

// Makes the instances that InstanceRequests ask for.
class InxInstanceSource {
 public:
  // The instance is null after a failure.
  virtual HResult CreateInstance(const InstanceRequest& /*request*/,
                                 std::shared_ptr<InxInterface>& instance) {
    instance = nullptr;
    return HResult::E_NOINTERFACE;
  }

 protected:
  ~InxInstanceSource() = default;
};

// An object that ends while others may hold it tells so here first. Whoever serves it to other
// processes then calls it no more.
void DisconnectObjectStub(InxInterface& object) noexcept;
// Set once, by who serves objects.
void SetStubDisconnector(void (*disconnector)(InxInterface& object));

}  // namespace nx
