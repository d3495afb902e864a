#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/bytes.h"
#include "engine/base/service/component.h"

namespace nx {

enum class TnxLogPriority : uint8_t { lpDebug, lpInfo, lpWarn, lpError, lpFatal };

// What a log keeps beside the text of an entry.
struct TnxLogInfo {
  TnxLogPriority priority = TnxLogPriority::lpInfo;
  uint32_t number = 0;  // of an error
  std::string_view category = "default";
  std::chrono::system_clock::time_point when = std::chrono::system_clock::now();
};

// Where the engine's components tell what happens to them. Any thread may write.
class TnxBaseLog : public TnxComponent {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxBaseLog"; }

  // Whatever is written to a log that isn't enabled is lost.
  [[nodiscard]] bool Enabled() const { return enabled_; }
  void SetEnabled(bool enabled) { enabled_ = enabled; }
  virtual void Clear() {}
  virtual void Flush() {}

  // Each makes one entry, whose lines stay together.
  void WriteString(std::string_view text, const TnxLogInfo& info = {});
  void WriteStrings(const std::vector<std::string>& lines, const TnxLogInfo& info = {});
  void WriteBlock(std::string_view text, Bytes data, const TnxLogInfo& info = {});

 protected:
  virtual void Write(std::string_view text, Bytes data, const TnxLogInfo& info) = 0;

 private:
  std::atomic<bool> enabled_ = true;
};

// A component that can tell a log what it does.
class TnxLoggableComponent : public TnxComponent {
 public:
  // The two are linked: the component forgets a log that ends. Who writes to the log by himself
  // sees to it that it doesn't end meanwhile.
  [[nodiscard]] TnxBaseLog* EventLog() const { return event_log_; }
  void SetEventLog(TnxBaseLog* log);
  // That of the log, while it can't end; null without one.
  [[nodiscard]] std::shared_ptr<TnxComponentInfo> EventLogInfo() const;
  [[nodiscard]] bool EventLogEnabled() const { return event_log_enabled_; }
  void SetEventLogEnabled(bool enabled) { event_log_enabled_ = enabled; }

 protected:
  // These do nothing without a log or while it is switched off. A log that fails is ignored.
  void lcLog(std::string_view text, const TnxLogInfo& info = {}) const { lcLog(text, {}, info); }
  void lcLog(std::string_view text, Bytes data, const TnxLogInfo& info) const;
  void lcLogs(const std::vector<std::string>& lines, const TnxLogInfo& info = {}) const;

  void RemoveDependent(TnxComponent& other) override;

 private:
  std::atomic<TnxBaseLog*> event_log_ = nullptr;
  std::atomic<bool> event_log_enabled_ = false;
};

}  // namespace nx
