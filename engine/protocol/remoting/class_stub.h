#pragma once

#include <map>
#include <memory>
#include <mutex>

#include "engine/protocol/remoting/registries.h"

namespace nx {

class TnxClassStubFactory;

// The usual stub of an object. Requests name the interface that they call; each has a stub of its
// own.
class TnxClassStub final : public InxClassStub {
 public:
  static constexpr int32_t kProtocolVersion = 1;

  TnxClassStub(std::shared_ptr<TnxClassStubFactory> factory, const Guid& class_id,
               std::shared_ptr<InxInterface> object);
  ~TnxClassStub() override;

  HResult Invoke(TnxInterfaceReader& request, TnxInterfaceWriter& reply) override;
  void Disconnect() override;
  void WriteVersion(TnxWriter& writer) const override { writer.WriteInteger(kProtocolVersion); }
  [[nodiscard]] const TnxRoutingPath& RoutingPath() const override { return path_; }
  [[nodiscard]] std::shared_ptr<InxInterface> Object() const override;

 private:
  friend class TnxClassStubFactory;
  using InterfaceKey = std::pair<Guid, Guid>;  // the interface, and who serves it

  // Chooses who serves an interface, from those that the client can talk to.
  std::shared_ptr<InxInterfaceStub> SelectStub(TnxReader& request,
                                               const std::shared_ptr<InxInterface>& object,
                                               Guid& chosen);
  HResult HandleQueryInterface(TnxReader& request, const std::shared_ptr<InxInterface>& object,
                               TnxWriter& reply);
  HResult HandleMultiQI(TnxReader& request, const std::shared_ptr<InxInterface>& object,
                        TnxWriter& reply);
  HResult HandleCall(TnxInterfaceReader& request, TnxInterfaceWriter& reply);

  const std::shared_ptr<TnxClassStubFactory> factory_;
  const Guid class_id_;
  const void* const identity_;  // the object's address, see IdentityOf
  TnxRoutingPath path_;
  mutable std::mutex mutex_;  // guards what follows
  std::shared_ptr<InxInterface> object_;
  std::map<InterfaceKey, std::shared_ptr<InxInterfaceStub>> interfaces_;
};

// Knows the stubs that live, so that an object has only one.
class TnxClassStubFactory final : public InxClassStubFactory,
                                  public std::enable_shared_from_this<TnxClassStubFactory> {
 public:
  HResult CanCreate(const RemoteSubject&) override { return HResult::S_OK; }
  std::shared_ptr<InxClassStub> CreateStub(const Guid& class_id,
                                           const std::shared_ptr<InxInterface>& object) override;
  std::shared_ptr<InxClassStub> LookupStub(const Guid& instance) override;
  std::shared_ptr<InxClassStub> FindStub(InxInterface& object) override;

 private:
  friend class TnxClassStub;
  // Called when the stub gives up its object. From then on the object may end, and another one get
  // its address.
  void Forget(const void* object, const Guid& instance);

  std::shared_ptr<InxClassStub> Lookup(const void* object);

  std::mutex mutex_;  // guards what follows
  std::map<const void*, Guid> instances_;
  std::map<Guid, std::weak_ptr<TnxClassStub>> stubs_;
};

}  // namespace nx
