#include "engine/base/service/state_component.h"

#include <fmt/format.h>

#include "engine/base/service/error_conversion.h"

namespace nx {
namespace {

using enum TnxState;
using enum TnxStateTransition;

constexpr int32_t kSettingsVersion = 1;

constexpr size_t kStates = 4;
template <typename Value>
using StateTable = Value[kStates][kStates];

template <typename Value>
constexpr Value At(const StateTable<Value>& table, TnxState row, TnxState column) {
  return table[static_cast<size_t>(row)][static_cast<size_t>(column)];
}

// The next state on the way from one (row) to another (column).
constexpr StateTable<TnxState> kNextState = {
    {nxsInactive, nxsUnsupported, nxsStopped, nxsStopped},
    {nxsUnsupported, nxsUnsupported, nxsUnsupported, nxsUnsupported},
    {nxsInactive, nxsInactive, nxsStopped, nxsStarted},
    {nxsStopped, nxsStopped, nxsStopped, nxsStarted},
};

// What leads from one state (row) to the next (column).
constexpr StateTable<TnxStateTransition> kTransition = {
    {nxstNone, nxstNone, nxstInitializing, nxstInvalid},
    {nxstInvalid, nxstNone, nxstInvalid, nxstInvalid},
    {nxstDeactivating, nxstInvalid, nxstNone, nxstStarting},
    {nxstInvalid, nxstInvalid, nxstStopping, nxstNone},
};

constexpr bool IsUpward(TnxStateTransition transition) {
  return transition == nxstInitializing || transition == nxstStarting;
}

std::string SpanSince(Ticks start) {
  const Ticks seconds = (NowTicks() - start) / 1000;
  return fmt::format("{}.{:02}:{:02}:{:02}", seconds / 86400, seconds / 3600 % 24,
                     seconds / 60 % 60, seconds % 60);
}

}  // namespace

std::string_view nxStateName(TnxState state) {
  constexpr std::string_view kNames[] = {"Inactive", "Unsupported", "Stopped", "Started"};
  return kNames[static_cast<size_t>(state)];
}

std::string_view nxStateTransitionName(TnxStateTransition transition) {
  constexpr std::string_view kNames[] = {"None",     "Initializing", "Deactivating",
                                         "Starting", "Stopping",     "Invalid"};
  return kNames[static_cast<size_t>(transition)];
}

void TnxStateComponent::SetState(TnxState target) {
  while (state_ != target) {
    const TnxState previous = state_;
    const TnxState next = At(kNextState, previous, target);
    try {
      if (!MakeStep(next, target == nxsInactive)) return;
    } catch (const std::exception& e) {
      if (target == nxsInactive) {
        if (next == previous) return;
        state_ = next;
        continue;
      }
      const std::string class_name = nxExceptionClassName();
      const auto code = static_cast<uint32_t>(nxConvertException());
      lcLog(fmt::format("Error while changing state ({} -> {}): {}: {}", nxStateName(previous),
                        nxStateName(next), class_name, e.what()),
            {TnxLogPriority::lpError, code});
      SetState(nxsInactive);
      throw;
    }
  }
}

bool TnxStateComponent::MakeStep(TnxState next, bool closing) {
  const TnxState previous = state_;
  const TnxStateTransition outer = transition_;
  bool made = false;
  try {
    SetTransition(At(kTransition, previous, next));
    if (next != previous && AllowStateChange(next, closing)) {
      RunHook();
      made = true;
      if (next == nxsStarted) started_at_ = NowTicks();
      state_ = next;
      StateChanged(previous, closing);
      if (next == nxsStopped) DoStopped();
      if (next == nxsStarted) DoStarted();
    }
  } catch (...) {
    SetTransition(outer);
    throw;
  }
  SetTransition(outer);
  return made;
}

void TnxStateComponent::RunHook() {
  const auto switch_on = [this](auto on, auto off) {
    if (!enabled_) throw EnxStateComponentException(*this, "The Component is disabled.");
    try {
      (this->*on)();
    } catch (...) {
      (this->*off)();
      throw;
    }
  };
  switch (transition_) {
    case nxstNone:
      return;
    case nxstInitializing:
      return switch_on(&TnxStateComponent::DoInitializing, &TnxStateComponent::DoDeactivating);
    case nxstStarting:
      return switch_on(&TnxStateComponent::DoStarting, &TnxStateComponent::DoStopping);
    case nxstStopping:
      return DoStopping();
    case nxstDeactivating:
      return DoDeactivating();
    case nxstInvalid:
      throw EnxStateComponentException(*this, "Invalid state transition.");
  }
}

void TnxStateComponent::SetTransition(TnxStateTransition transition) {
  transition_ = transition;
  if (OnStateTransChanged) OnStateTransChanged(*this);
}

bool TnxStateComponent::AllowStateChange(TnxState next, bool closing) {
  try {
    TellLinked(closing,
               [&](TnxStateComponent& linked) { linked.LinkedStateChanging(*this, next); });
    return true;
  } catch (const EnxAbortStateChange&) {
    return false;
  }
}

void TnxStateComponent::StateChanged(TnxState previous, bool closing) {
  TellLinked(closing,
             [&](TnxStateComponent& linked) { linked.LinkedStateChanged(*this, previous); });
  if (OnStateChanged) OnStateChanged(*this);
}

void TnxStateComponent::TellLinked(bool closing, FunctionRef<void(TnxStateComponent&)> tell) {
  ForEachDependent([&](TnxComponent& other) {
    try {
      if (auto* const linked = dynamic_cast<TnxStateComponent*>(&other)) tell(*linked);
    } catch (const EnxAbortStateChange&) {
      throw;
    } catch (const std::exception&) {
      if (!closing) throw;
    }
  });
}

void TnxStateComponent::LinkedStateChanging(const TnxStateComponent& other, TnxState next) {
  const TnxStateTransition others = At(kTransition, other.state_, next);
  if (transition_ != nxstNone || others == nxstNone || others == nxstInvalid) return;
  const TnxStateTransition own = At(kTransition, state_, At(kNextState, state_, next));
  const bool first = IsUpward(others) ? other.DependsOn(*this) : DependsOn(other);
  if (first && IsUpward(own) == IsUpward(others)) SetState(next);
}

void TnxStateComponent::SetActive(bool active) {
  if (active) {
    SetState(nxsStarted);
  } else if (state_ != nxsUnsupported) {
    SetState(nxsInactive);
  }
}

void TnxStateComponent::SetSupported(bool supported) {
  if (!Active()) state_ = supported ? nxsInactive : nxsUnsupported;
}

void TnxStateComponent::SetEnabled(bool enabled) {
  if (!enabled) SetActive(false);
  enabled_ = enabled;
}

void TnxStateComponent::PrepareDestroy() {
  Close();
  TnxLoggableComponent::PrepareDestroy();
}

void TnxStateComponent::GetConfigSettings(TnxBaseSettings& settings) const {
  TnxLoggableComponent::GetConfigSettings(settings);
  for (const char* const name : {"Active", "EventLogEnabled"})
    settings.push_back({.name = name,
                        .type = TnxSettingType::nxstBoolean,
                        .default_value = Variant(u"false"),
                        .property_name = name});
}

void TnxStateComponent::LoadConfig(TnxBaseComponentConfiguration& config) {
  TnxLoggableComponent::LoadConfig(config);
  SetEventLogEnabled(config.GetValue("EventLogEnabled", Variant(EventLogEnabled())).ToBoolean());
  saved_active_ = config.GetValue("Active", Variant(saved_active_)).ToBoolean();
}

void TnxStateComponent::SaveConfig(TnxBaseComponentConfiguration& config) const {
  TnxLoggableComponent::SaveConfig(config);
  config.SetValue("EventLogEnabled", Variant(EventLogEnabled()));
  config.SetValue("Active", Variant(Active()));
}

void TnxStateComponent::SaveSettingsToStream(TnxWriter& writer) const {
  TnxLoggableComponent::SaveSettingsToStream(writer);
  writer.WriteInteger(kSettingsVersion);
  writer.WriteBoolean(EventLogEnabled());
  writer.WriteBoolean(Active());
}

void TnxStateComponent::LoadSettingsFromStream(TnxReader& reader) {
  TnxLoggableComponent::LoadSettingsFromStream(reader);
  if (reader.ReadInteger() != kSettingsVersion)
    throw EnxStateComponentException(*this, ErrorCode::kIncompatibleStream);
  SetEventLogEnabled(reader.ReadBoolean());
  saved_active_ = reader.ReadBoolean();
}

void TnxStateComponent::SwitchToSavedActive() {
  if (std::exchange(saved_active_, false)) SetActive(true);
}

std::optional<std::chrono::system_clock::time_point> TnxStateComponent::StartTime() const {
  if (state_ != nxsStarted) return std::nullopt;
  return std::chrono::system_clock::now() - std::chrono::milliseconds(NowTicks() - started_at_);
}

void TnxStateComponent::GetStatsValues(Statistics& statistics) const {
  if (HasUptime())
    statistics.emplace_back("Uptime", state_ == nxsStarted ? SpanSince(started_at_) : "");
  TnxLoggableComponent::GetStatsValues(statistics);
}

void TnxStateComponent::FillExceptionData(InxExceptionDataContainer& data) const {
  TnxLoggableComponent::FillExceptionData(data);
  data.AddString("State", nxStateName(state_));
  data.AddString("StateTransition", nxStateTransitionName(transition_));
}

void TnxStateComponent::CheckInactive() const {
  if (Active())
    throw EnxStateComponentException(
        *this, "This component must be inactive when performing this operation.");
}

void TnxStateComponent::CheckInactiveOrStopped() const {
  if (state_ == nxsStarted)
    throw EnxStateComponentException(
        *this, "This component must be inactive or stopped when performing this operation.");
}

void TnxStateComponent::CheckStarted() const {
  if (state_ != nxsStarted)
    throw EnxStateComponentException(
        *this, "This component must be started when performing this operation.");
}

}  // namespace nx
