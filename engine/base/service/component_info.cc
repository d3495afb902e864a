#include "engine/base/service/component_info.h"

#include <mutex>

#include "engine/base/service/state_component.h"

namespace nx {

TnxComponentInfo::TnxComponentInfo(TnxComponent& component)
    : is_loggable_(dynamic_cast<TnxLoggableComponent*>(&component) != nullptr),
      has_state_(dynamic_cast<TnxStateComponent*>(&component) != nullptr),
      component_(&component) {}

template <typename Component, typename Ask>
auto TnxComponentInfo::AskComponent(Ask ask) {
  const std::shared_lock lock(mutex_);
  if (component_ == nullptr) throw EnxStatusError(HResult::CO_E_OBJNOTCONNECTED);
  return ask(dynamic_cast<Component&>(*component_));
}

void TnxComponentInfo::Disconnect() {
  const std::lock_guard lock(mutex_);
  component_ = nullptr;
}

HResult TnxComponentInfo::QueryInterface(const Guid& interface_id, void*& interface) {
  interface = nullptr;
  const bool fits = (is_loggable_ || interface_id != InxLoggableComponentInfo31000::kInterfaceID) &&
                    (has_state_ || interface_id != InxStateComponentInfo31000::kInterfaceID);
  return fits ? InterfacedObject::QueryInterface(interface_id, interface) : HResult::E_NOINTERFACE;
}

std::string TnxComponentInfo::GetClassName() {
  return AskComponent([](auto& component) { return std::string(component.ClassName()); });
}

std::string TnxComponentInfo::GetName() {
  return AskComponent([](auto& component) { return component.Name(); });
}

std::string TnxComponentInfo::GetDisplayName() {
  return AskComponent([](auto& component) { return component.DisplayName(); });
}

std::string TnxComponentInfo::GetDisplayCategory() {
  return AskComponent([](auto& component) { return component.DisplayCategory(); });
}

std::vector<std::string> TnxComponentInfo::GetStatsCaptions() {
  return AskComponent([](auto& component) {
    TnxComponent::Statistics statistics;
    component.GetStatsValues(statistics);
    std::vector<std::string> captions;
    for (auto& [caption, value] : statistics) captions.push_back(std::move(caption));
    return captions;
  });
}

std::vector<std::string> TnxComponentInfo::GetStatsValues() {
  return AskComponent([](auto& component) {
    TnxComponent::Statistics statistics;
    component.GetStatsValues(statistics);
    std::vector<std::string> values;
    for (auto& [caption, value] : statistics) values.push_back(std::move(value));
    return values;
  });
}

bool TnxComponentInfo::GetLogEnabled() {
  return AskComponent<TnxLoggableComponent>(
      [](auto& component) { return component.EventLogEnabled(); });
}

std::shared_ptr<InxComponentInfo31000> TnxComponentInfo::GetEventLogInfo() {
  return AskComponent<TnxLoggableComponent>(
      [](auto& component) { return component.EventLogInfo(); });
}

TnxState TnxComponentInfo::GetState() {
  return AskComponent<TnxStateComponent>([](auto& component) { return component.State(); });
}

}  // namespace nx
