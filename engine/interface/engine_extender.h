#pragma once

#include <any>
#include <memory>
#include <mutex>
#include <span>
#include <unordered_map>

#include "engine/base/service/state_component.h"
#include "engine/interface/extendable_object.h"

namespace nx {

class TnxBaseEngineMonitor;

// Hears of the operations of one object, before and after them. See AttachExtender.
//
// Called on the thread of the operation. So an extender of a folder or a table may be called by
// several threads at once.
class TnxBaseEngineExtender : public InxInstanceSource, public InxExceptionData {
 public:
  TnxBaseEngineExtender(const TnxBaseEngineExtender&) = delete;
  TnxBaseEngineExtender& operator=(const TnxBaseEngineExtender&) = delete;
  virtual ~TnxBaseEngineExtender() = default;

  [[nodiscard]] TnxBaseEngineMonitor* Monitor() const { return monitor_; }
  [[nodiscard]] TnxExtendableServerObject& ExtendableObject() const { return object_; }
  [[nodiscard]] TnxEngineActions Actions() const { return actions_; }

  // Before an operation, any answer but success, or an exception, becomes its result, and nothing
  // is done.
  virtual ErrorCode Notify(TnxEngineAction action, bool before,
                           std::span<const std::any> arguments) = 0;
  // Called when the object ends, while its children are still there.
  virtual void PrepareDestroy() {}

  void FillExceptionData(InxExceptionDataContainer& data) const override;

 protected:
  // The monitor that makes it may be null. No actions means all.
  TnxBaseEngineExtender(TnxBaseEngineMonitor* monitor, TnxExtendableServerObject& object,
                        TnxEngineActions actions = 0)
      : monitor_(monitor), object_(object), actions_(actions == 0 ? kAllEngineActions : actions) {}

 private:
  TnxBaseEngineMonitor* const monitor_;
  TnxExtendableServerObject& object_;
  const TnxEngineActions actions_;
};

// Hears of every object that begins or ends in its engine while the monitor is started, on any
// thread, and may attach extenders to it. They are detached when the monitor stops. A monitor is
// linked to its engine, and destroyed, only while the engine's clients are idle.
class TnxBaseEngineMonitor : public TnxStateComponent {
 public:
  [[nodiscard]] TnxBaseServerEngine* ServerEngine() const { return engine_; }
  // For an inactive monitor.
  void SetServerEngine(TnxBaseServerEngine* engine);

  virtual void ExtendableObjectCreated(TnxExtendableServerObject& /*object*/) {}
  virtual void ExtendableObjectDestroyed(TnxExtendableServerObject& /*object*/) {}

 protected:
  virtual void bemServerEngineStarted() {}
  virtual void bemServerEngineStopping() {}

  void DoStopping() override;
  [[nodiscard]] bool DependsOn(const TnxStateComponent& other) const override;
  void LinkedStateChanging(const TnxStateComponent& other, TnxState next) override;
  void LinkedStateChanged(const TnxStateComponent& other, TnxState previous) override;
  void DependentDestroyed(TnxComponent& other) override;

 private:
  friend class TnxExtendableServerObject;

  void Remember(const TnxBaseEngineExtender& extender);
  void Forget(const TnxBaseEngineExtender& extender);

  TnxBaseServerEngine* engine_ = nullptr;
  std::mutex mutex_;  // guards attached_
  std::unordered_map<const TnxBaseEngineExtender*, std::weak_ptr<TnxAbstractServerObject>>
      attached_;
};

}  // namespace nx
