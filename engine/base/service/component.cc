#include "engine/base/service/component.h"

#include <fmt/format.h>

#include <algorithm>
#include <cassert>
#include <mutex>

#include "engine/base/locale/collator.h"
#include "engine/base/locale/locale.h"
#include "engine/base/service/component_info.h"
#include "engine/base/version.h"

namespace nx {
namespace {

constexpr int32_t kSettingsVersion = 1;

// Guards the links of all components. Held only for short steps, and never while a component is
// called.
std::mutex links_mutex;

std::string OriginOf(const TnxComponent& component) {
  return component.Name().empty() ? fmt::format("<unnamed {} instance>", component.ClassName())
                                  : component.Name();
}

}  // namespace

TnxComponent::~TnxComponent() { assert(dependents_.empty()); }

void TnxComponent::PrepareDestroy() {
  std::shared_ptr<TnxComponentInfo> info;
  {
    const std::lock_guard lock(links_mutex);
    destroying_ = true;
    info.swap(info_);
  }
  if (info != nullptr) info->Disconnect();
  ForEachDependent([this](TnxComponent& other) {
    UnlinkComponent(other);
    other.DependentDestroyed(*this);
  });
}

bool TnxComponent::HasOwnDisplayName() const {
  return !display_name_.empty() && !EqualIgnoringAsciiCase(display_name_, name_) &&
         !EqualIgnoringAsciiCase(display_name_, ClassName());
}

std::string TnxComponent::DisplayName() const {
  if (!display_name_.empty()) return display_name_;
  return name_.empty() ? std::string(ClassName()) : name_;
}

void TnxComponent::LinkComponent(TnxComponent& other) {
  {
    const std::lock_guard lock(links_mutex);
    const bool linked = std::ranges::find(dependents_, &other) != dependents_.end();
    if (linked || &other == this || destroying_ || other.destroying_) return;
    dependents_.push_back(&other);
    other.dependents_.push_back(this);
  }
  TellOfLink(&TnxComponent::AddDependent, other);
  other.TellOfLink(&TnxComponent::AddDependent, *this);
}

void TnxComponent::UnlinkComponent(TnxComponent& other) {
  {
    const std::lock_guard lock(links_mutex);
    if (std::erase(dependents_, &other) == 0) return;
    std::erase(other.dependents_, this);
  }
  TellOfLink(&TnxComponent::RemoveDependent, other);
  other.TellOfLink(&TnxComponent::RemoveDependent, *this);
}

void TnxComponent::TellOfLink(void (TnxComponent::*notice)(TnxComponent&), TnxComponent& other) {
  const WriteAccess unheld(held_links_);
  (this->*notice)(other);
}

std::vector<TnxComponent*> TnxComponent::Dependents() const {
  const std::lock_guard lock(links_mutex);
  return dependents_;
}

void TnxComponent::ForEachDependent(FunctionRef<void(TnxComponent&)> call) {
  for (TnxComponent* const other : Dependents()) {
    const std::vector<TnxComponent*> still_linked = Dependents();
    if (std::ranges::find(still_linked, other) != still_linked.end()) call(*other);
  }
}

std::vector<TnxComponent*> TnxComponent::IterateDependents(
    const std::vector<std::string_view>& ignored_classes) {
  const auto ignored = [&](const TnxComponent* component) {
    return std::ranges::any_of(ignored_classes, [&](std::string_view name) {
      return EqualIgnoringAsciiCase(name, component->ClassName());
    });
  };
  std::vector<TnxComponent*> found;
  if (!ignored(this)) found.push_back(this);
  for (size_t i = 0; i < found.size(); ++i) {
    for (TnxComponent* const next : found[i]->Dependents())
      if (std::ranges::find(found, next) == found.end() && !ignored(next)) found.push_back(next);
  }
  const Collator& collator = Collator::For(kSystemDefaultLocale, kIgnoreCase);
  std::ranges::stable_sort(found, [&](const TnxComponent* a, const TnxComponent* b) {
    return collator.Compare(ToUtf16(a->DisplayName()), ToUtf16(b->DisplayName())) < 0;
  });
  return found;
}

void TnxComponent::GetConfigSettings(TnxBaseSettings& /*settings*/) const {}
void TnxComponent::LoadConfig(TnxBaseComponentConfiguration& /*config*/) {}
void TnxComponent::SaveConfig(TnxBaseComponentConfiguration& /*config*/) const {}
void TnxComponent::GetStatsValues(Statistics& /*statistics*/) const {}

void TnxComponent::DoLoadConfig(TnxBaseComponentConfiguration& config) {
  LoadConfig(config);
  if (OnSettingsLoaded) OnSettingsLoaded(*this);
}

std::string TnxComponent::GetDisplayOnlyValue(std::string_view /*setting*/) const {
  return "(not implemented)";
}

bool TnxComponent::UIStatsVisible() const {
  Statistics statistics;
  GetStatsValues(statistics);
  return !statistics.empty();
}

std::string TnxComponent::Version() {
  return fmt::format("{}.{:04} Release", nxEngineVersion / 10000, nxEngineVersion % 10000);
}

void TnxComponent::SaveSettingsToStream(TnxWriter& writer) const {
  writer.WriteInteger(kSettingsVersion);
  writer.WriteString(name_);
}

// Doesn't check which component has saved the settings.
void TnxComponent::LoadSettingsFromStream(TnxReader& reader) {
  if (reader.ReadInteger() != kSettingsVersion)
    throw EnxComponentException(*this, ErrorCode::kIncompatibleStream);
  reader.ReadString();
}

std::shared_ptr<TnxComponentInfo> TnxComponent::GetComponentInfo() {
  const std::lock_guard lock(links_mutex);
  if (info_ == nullptr && !destroying_) info_ = std::make_shared<TnxComponentInfo>(*this);
  return info_;
}

HResult TnxComponent::nxcCreateInstance(const InstanceRequest& request,
                                        std::shared_ptr<InxInterface>& instance) {
  instance = nullptr;
  if (request.class_id != TnxComponentInfo::kClassID || request.outer != nullptr)
    return HResult::E_NOTIMPL;
  return nxHandOut(GetComponentInfo(), request.interface_id, instance);
}

void TnxComponent::FillExceptionData(InxExceptionDataContainer& data) const {
  data.AddString("ClassName", ClassName());
  if (HasOwnDisplayName()) data.AddString("DisplayName", display_name_);
  if (!display_category_.empty()) data.AddString("DisplayCategory", display_category_);
  Statistics statistics;
  GetStatsValues(statistics);
  if (statistics.empty()) return;
  InxExceptionDataContainer& stats = data.AddContainer("Stats");
  for (const auto& [caption, value] : statistics) stats.AddString(caption, value);
}

EnxComponentException::EnxComponentException(const TnxComponent& component, ErrorCode code)
    : EnxBaseException(Origin{OriginOf(component)}, code) {}
EnxComponentException::EnxComponentException(const TnxComponent& component, ErrorCode code,
                                             std::string_view message)
    : EnxBaseException(Origin{OriginOf(component)}, code, message) {}
EnxComponentException::EnxComponentException(const TnxComponent& component,
                                             std::string_view message)
    : EnxBaseException(Origin{OriginOf(component)}, message) {}

}  // namespace nx
