#include "engine/base/service/log.h"

#include <fmt/ranges.h>

#include "engine/base/service/component_info.h"

namespace nx {

void TnxBaseLog::WriteString(std::string_view text, const TnxLogInfo& info) {
  WriteBlock(text, {}, info);
}

void TnxBaseLog::WriteStrings(const std::vector<std::string>& lines, const TnxLogInfo& info) {
  WriteString(fmt::format("{}", fmt::join(lines, "\r\n")), info);
}

void TnxBaseLog::WriteBlock(std::string_view text, Bytes data, const TnxLogInfo& info) {
  if (Enabled()) Write(text, data, info);
}

void TnxLoggableComponent::SetEventLog(TnxBaseLog* log) {
  if (TnxBaseLog* const old = event_log_; old != nullptr) UnlinkComponent(*old);
  event_log_ = log;
  if (log != nullptr) LinkComponent(*log);
}

std::shared_ptr<TnxComponentInfo> TnxLoggableComponent::EventLogInfo() const {
  const ReadAccess log_stays = HoldLinks();
  TnxBaseLog* const log = event_log_;
  return log == nullptr ? nullptr : log->GetComponentInfo();
}

void TnxLoggableComponent::lcLog(std::string_view text, Bytes data, const TnxLogInfo& info) const {
  if (!event_log_enabled_) return;
  const ReadAccess log_stays = HoldLinks();
  if (TnxBaseLog* const log = event_log_; log != nullptr)
    IgnoreFailure([&] { log->WriteBlock(text, data, info); });
}

void TnxLoggableComponent::lcLogs(const std::vector<std::string>& lines,
                                  const TnxLogInfo& info) const {
  if (event_log_enabled_) lcLog(fmt::format("{}", fmt::join(lines, "\r\n")), info);
}

void TnxLoggableComponent::RemoveDependent(TnxComponent& other) {
  if (&other == event_log_) event_log_ = nullptr;
}

}  // namespace nx
