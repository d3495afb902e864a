#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <string_view>

#include "engine/base/service/log.h"
#include "engine/base/thread/thread_context.h"

namespace nx {

enum class TnxState : uint8_t { nxsInactive, nxsUnsupported, nxsStopped, nxsStarted };
enum class TnxStateTransition : uint8_t {
  nxstNone,
  nxstInitializing,
  nxstDeactivating,
  nxstStarting,
  nxstStopping,
  nxstInvalid,
};
std::string_view nxStateName(TnxState state);
std::string_view nxStateTransitionName(TnxStateTransition transition);

class EnxStateComponentException : public EnxComponentException {
 public:
  using EnxComponentException::EnxComponentException;
};

// Thrown by LinkedStateChanging, it keeps the other component where it is, without an error.
class EnxAbortStateChange : public SilentAbort {};

// A component that is switched on and off, in steps:
//
//   nxsInactive  --DoInitializing->  nxsStopped  --DoStarting->  nxsStarted
//                <-DoDeactivating--              <-DoStopping--
//
// What a component depends on is started before it and stopped after it, as far as they are linked.
// One thread at a time changes the states of linked components; any thread may ask for them.
class TnxStateComponent : public TnxLoggableComponent {
 public:
  [[nodiscard]] TnxState State() const { return state_; }
  // The step that the component is just making from one state to the next.
  [[nodiscard]] TnxStateTransition StateTransition() const { return transition_; }

  // Goes there step by step. A linked component may keep it from any of them, then it stays where
  // it is. When a step fails, the component becomes inactive and the failure is thrown; becoming
  // inactive never fails. No target leads out of nxsUnsupported.
  void SetState(TnxState target);

  [[nodiscard]] bool Active() const {
    return state_ == TnxState::nxsStopped || state_ == TnxState::nxsStarted;
  }
  // To nxsStarted or nxsInactive.
  void SetActive(bool active);
  void Open() { SetActive(true); }
  void Connect() { SetActive(true); }
  void Close() { SetActive(false); }
  [[nodiscard]] bool Connected() const { return Active(); }
  // Nothing while the component isn't started.
  [[nodiscard]] std::optional<std::chrono::system_clock::time_point> StartTime() const;

  // A component that isn't enabled can't be switched on.
  [[nodiscard]] bool Enabled() const { return enabled_; }
  void SetEnabled(bool enabled);

  // The settings "Active" and "EventLogEnabled". Loading them switches nothing on before
  // SwitchToSavedActive is called.
  void GetConfigSettings(TnxBaseSettings& settings) const override;
  void LoadConfig(TnxBaseComponentConfiguration& config) override;
  void SaveConfig(TnxBaseComponentConfiguration& config) const override;
  void SaveSettingsToStream(TnxWriter& writer) const override;
  void LoadSettingsFromStream(TnxReader& reader) override;
  void SwitchToSavedActive();
  [[nodiscard]] bool SavedActive() const { return saved_active_; }
  [[nodiscard]] virtual bool UIStateVisible() const { return true; }

  void GetStatsValues(Statistics& statistics) const override;
  void FillExceptionData(InxExceptionDataContainer& data) const override;

  // Called after each step and at the begin and end of each transition.
  std::function<void(TnxStateComponent&)> OnStateChanged;
  std::function<void(TnxStateComponent&)> OnStateTransChanged;

 protected:
  void PrepareDestroy() override;

  // The work of each step. Where one of the first two throws, the step back is made at once.
  virtual void DoInitializing() {}
  virtual void DoStarting() {}
  virtual void DoStopping() {}
  virtual void DoDeactivating() {}
  // After a step has led there.
  virtual void DoStarted() {}
  virtual void DoStopped() {}

  [[nodiscard]] virtual bool DependsOn(const TnxStateComponent& /*other*/) const { return false; }
  // True if the component's statistics tell for how long it has been started.
  [[nodiscard]] virtual bool HasUptime() const { return false; }

  // A linked component is about to make a step. By default this one goes first where one of both
  // depends on the other.
  virtual void LinkedStateChanging(const TnxStateComponent& other, TnxState next);
  // The linked component has made its step.
  virtual void LinkedStateChanged(const TnxStateComponent& /*other*/, TnxState /*previous*/) {}

  // Puts a component that isn't active into nxsInactive or nxsUnsupported, without a step.
  void SetSupported(bool supported);

  // For operations that work only in some states.
  void CheckInactive() const;
  void CheckInactiveOrStopped() const;
  void CheckStarted() const;

 private:
  // Returns false if a linked component refuses the step, or if the component can't make it.
  bool MakeStep(TnxState next, bool closing);
  void RunHook();
  void SetTransition(TnxStateTransition transition);
  [[nodiscard]] bool AllowStateChange(TnxState next, bool closing);
  void StateChanged(TnxState previous, bool closing);
  // While this component is closing, only a refusal by a linked one counts, not its failure.
  void TellLinked(bool closing, FunctionRef<void(TnxStateComponent&)> tell);

  std::atomic<TnxState> state_ = TnxState::nxsInactive;
  std::atomic<TnxStateTransition> transition_ = TnxStateTransition::nxstNone;
  bool enabled_ = true;
  bool saved_active_ = false;
  std::atomic<Ticks> started_at_ = 0;  // the last time that it was started
};

}  // namespace nx
