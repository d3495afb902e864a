#pragma once

#include <cstdint>
#include <memory>
#include <shared_mutex>
#include <string>
#include <vector>

#include "engine/base/service/remotable.h"

namespace nx {

class TnxComponent;
enum class TnxState : uint8_t;

// What a component tells about itself to whoever watches it, also from another process. Once the
// component has ended, every operation throws CO_E_OBJNOTCONNECTED.

class InxComponentInfo31000 : public InxInterface {
 public:
  static constexpr Guid kInterfaceID = nxGuid("{62C02ED7-4544-43EC-A717-8E8DB13A0062}");
  virtual std::string GetClassName() = 0;
  virtual std::string GetName() = 0;
  virtual std::string GetDisplayName() = 0;
  virtual std::string GetDisplayCategory() = 0;
  // The component's statistics: the caption and the value of each figure stand at the same place of
  // the two lists.
  virtual std::vector<std::string> GetStatsCaptions() = 0;
  virtual std::vector<std::string> GetStatsValues() = 0;
  NX_REMOTABLE(InxInterface, GetClassName, GetName, GetDisplayName, GetDisplayCategory,
               GetStatsCaptions, GetStatsValues);
};

class InxLoggableComponentInfo31000 : public InxInterface {
 public:
  static constexpr Guid kInterfaceID = nxGuid("{A777D270-3FF8-4CF2-929A-659CDBA2C02C}");
  virtual bool GetLogEnabled() = 0;
  // Null without a log.
  virtual std::shared_ptr<InxComponentInfo31000> GetEventLogInfo() = 0;
  NX_REMOTABLE(InxInterface, GetLogEnabled, GetEventLogInfo);
};

class InxStateComponentInfo31000 : public InxInterface {
 public:
  static constexpr Guid kInterfaceID = nxGuid("{D3AFD042-0815-48BA-A374-259D67884963}");
  virtual TnxState GetState() = 0;
  NX_REMOTABLE(InxInterface, GetState);
};

// What a component shows of itself to others. Each component has one, which may outlive the
// component, and which has the interfaces that fit the component's class.
class TnxComponentInfo final
    : public InterfacedObject<InxComponentInfo31000, InxLoggableComponentInfo31000,
                              InxStateComponentInfo31000> {
 public:
  // Clients ask for a component's info under this class.
  static constexpr Guid kClassID = nxGuid("{9A00537F-49C8-456A-8770-E2143749D2FC}");

  explicit TnxComponentInfo(TnxComponent& component);

  // The component ends. Waits for the calls that ask it something.
  void Disconnect();

  HResult QueryInterface(const Guid& interface_id, void*& interface) override;
  std::string GetClassName() override;
  std::string GetName() override;
  std::string GetDisplayName() override;
  std::string GetDisplayCategory() override;
  std::vector<std::string> GetStatsCaptions() override;
  std::vector<std::string> GetStatsValues() override;
  bool GetLogEnabled() override;
  std::shared_ptr<InxComponentInfo31000> GetEventLogInfo() override;
  TnxState GetState() override;

 private:
  // Calls with the component, which can't end meanwhile.
  template <typename Component = TnxComponent, typename Ask>
  auto AskComponent(Ask ask);

  const bool is_loggable_;
  const bool has_state_;
  std::shared_mutex mutex_;  // guards component_
  TnxComponent* component_;
};

}  // namespace nx
