#pragma once

#include <memory>
#include <span>

#include "engine/base/service/interface.h"
#include "engine/protocol/remoting/routing_path.h"

namespace nx {

// Names the class of an object that is sent to another process. So that process can choose other
// proxies for it than for all the objects without a class.
class InxClass : public InxInterface {
 public:
  static constexpr Guid kInterfaceID = nxGuid("{4E1C8A52-9D1B-4C57-8E0F-5B7B6C3E8A11}");
  [[nodiscard]] virtual Guid GetClassID() const = 0;
};

// An object that lives elsewhere, and the way to it.
class InxRoutingPath : public InxInterface {
 public:
  static constexpr Guid kInterfaceID = nxGuid("{0C2F7D1E-6B3A-4F0B-9A57-27D1C4B9E6F2}");
  [[nodiscard]] virtual TnxRoutingPath GetRoutingPath() const = 0;
};

// Asks a remote object for several interfaces with one request.
class IMultiQI : public InxInterface {
 public:
  static constexpr Guid kInterfaceID = nxGuid("{00000020-0000-0000-C000-000000000046}");

  struct Query {
    Guid interface_id;
    void* interface = nullptr;  // filled in; one that is known already isn't asked for
    HResult status = HResult::S_OK;
  };
  // S_FALSE where only some were found, E_NOINTERFACE for none.
  virtual HResult QueryMultipleInterfaces(std::span<Query> queries) = 0;
};

}  // namespace nx
