#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/function_ref.h"
#include "engine/base/service/configuration.h"
#include "engine/base/service/interface.h"
#include "engine/base/stream/exception_data.h"
#include "engine/base/stream/value_stream.h"
#include "engine/base/thread/lock.h"

namespace nx {

class TnxComponentInfo;

// A long-lived service of the engine: a server engine, an SQL engine, a transport.
//
// Components know each other through links, which go both ways and end with either side. Any thread
// may make, end and walk links; everything else belongs to the thread that configures the
// component. No component ends while another thread tells its linked ones something.
class TnxComponent : public InxExceptionData {
 public:
  TnxComponent() = default;
  TnxComponent(const TnxComponent&) = delete;
  TnxComponent& operator=(const TnxComponent&) = delete;
  virtual ~TnxComponent();

  [[nodiscard]] virtual std::string_view ClassName() const = 0;
  // Of the engine: "3.1100 Release".
  [[nodiscard]] static std::string Version();

  [[nodiscard]] const std::string& Name() const { return name_; }
  virtual void SetName(std::string_view name) { name_ = name; }
  // The name, or the class, where no other one is given.
  [[nodiscard]] std::string DisplayName() const;
  void SetDisplayName(std::string_view name) { display_name_ = name; }
  [[nodiscard]] const std::string& DisplayCategory() const { return display_category_; }
  void SetDisplayCategory(std::string_view category) { display_category_ = category; }

  // Nothing happens for the component itself, for one that is linked already, and where either side
  // is about to end.
  void LinkComponent(TnxComponent& other);
  void UnlinkComponent(TnxComponent& other);
  // Every component that can be reached through links, this one included, by display name. The walk
  // stops at components of the ignored classes.
  [[nodiscard]] std::vector<TnxComponent*> IterateDependents(
      const std::vector<std::string_view>& ignored_classes = {});

  // The component's settings: their list, and how they are loaded and saved.
  virtual void GetConfigSettings(TnxBaseSettings& settings) const;
  virtual void LoadConfig(TnxBaseComponentConfiguration& config);
  // Calls LoadConfig, then OnSettingsLoaded.
  void DoLoadConfig(TnxBaseComponentConfiguration& config);
  std::function<void(TnxComponent&)> OnSettingsLoaded;
  virtual void SaveConfig(TnxBaseComponentConfiguration& config) const;
  // What an editor shows for a setting of the type nxstCaption.
  [[nodiscard]] virtual std::string GetDisplayOnlyValue(std::string_view setting) const;
  // The settings as a value stream. Each class adds a part, which begins with a version.
  virtual void SaveSettingsToStream(TnxWriter& writer) const;
  virtual void LoadSettingsFromStream(TnxReader& reader);

  // Figures for people, each with its caption.
  using Statistics = std::vector<std::pair<std::string, std::string>>;
  virtual void GetStatsValues(Statistics& statistics) const;
  virtual void ClearStats() {}
  // Which of a component's pages a program for administrators shows.
  [[nodiscard]] virtual bool UISettingsVisible() const { return true; }
  [[nodiscard]] virtual bool UIStatsVisible() const;

  // The object through which others can watch the component, also from another process. Always the
  // same object; null once the component ends.
  [[nodiscard]] std::shared_ptr<TnxComponentInfo> GetComponentInfo();
  // Serves clients that ask for the component by its name. By default they can have its info.
  virtual HResult nxcCreateInstance(const InstanceRequest& request,
                                    std::shared_ptr<InxInterface>& instance);

  void FillExceptionData(InxExceptionDataContainer& data) const override;

 protected:
  // The first thing that the destructor of a concrete class does, while the component is whole: no
  // link is made any more, and the linked components are told.
  virtual void PrepareDestroy();

  // While the hold lives, AddDependent and RemoveDependent of this component wait. So a linked
  // component that these two remember and forget can be asked something: it can't end meanwhile.
  [[nodiscard]] ReadAccess HoldLinks() const { return ReadAccess(held_links_); }

  // A link was made or ended. They wait for no other thread.
  virtual void AddDependent(TnxComponent& /*other*/) {}
  virtual void RemoveDependent(TnxComponent& /*other*/) {}
  // The link has ended because the other component does.
  virtual void DependentDestroyed(TnxComponent& /*other*/) {}

  // Calls with each linked component, also when calls end links.
  void ForEachDependent(FunctionRef<void(TnxComponent&)> call);

 private:
  [[nodiscard]] std::vector<TnxComponent*> Dependents() const;
  void TellOfLink(void (TnxComponent::*notice)(TnxComponent&), TnxComponent& other);
  [[nodiscard]] bool HasOwnDisplayName() const;

  std::string name_;
  std::string display_name_;
  std::string display_category_;
  // These are guarded by one lock for the links of all components.
  std::shared_ptr<TnxComponentInfo> info_;
  std::vector<TnxComponent*> dependents_;
  bool destroying_ = false;
  mutable TnxInternalReadWritePortal held_links_;
};

// Says in front of its text which component failed. Each family of components has a class of its
// own below this one.
class EnxComponentException : public EnxBaseException {
 public:
  EnxComponentException(const TnxComponent& component, ErrorCode code);
  EnxComponentException(const TnxComponent& component, ErrorCode code, std::string_view message);
  EnxComponentException(const TnxComponent& component, std::string_view message);
};

}  // namespace nx
