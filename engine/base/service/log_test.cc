#include "engine/base/service/log.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>

namespace nx {
namespace {

using testing::ElementsAre;

class Log final : public TnxBaseLog {
 public:
  explicit Log(std::vector<std::string>& entries) : entries_(entries) {}
  ~Log() override { PrepareDestroy(); }

 private:
  void Write(std::string_view text, Bytes data, const TnxLogInfo& info) override {
    entries_.push_back(std::string(text) + '/' + std::to_string(data.size()) + '/' +
                       std::string(info.category));
  }

  std::vector<std::string>& entries_;
};

class Service final : public TnxLoggableComponent {
 public:
  ~Service() override { PrepareDestroy(); }
  [[nodiscard]] std::string_view ClassName() const override { return "Service"; }
  using TnxLoggableComponent::lcLog;
  using TnxLoggableComponent::lcLogs;
};

TEST(LogTest, TakesEntriesWhileBothAreSwitchedOnAndTheLogLives) {
  std::vector<std::string> entries;
  auto log = std::make_unique<Log>(entries);
  Service service;
  service.SetEventLog(log.get());
  service.lcLog("too early");
  service.SetEventLogEnabled(true);
  service.lcLog("text");
  service.lcLog("bytes", std::as_bytes(std::span("abc", 3)), {.category = "wire"});
  service.lcLogs({"one", "two"});
  log->SetEnabled(false);
  service.lcLog("lost");
  log.reset();
  EXPECT_EQ(service.EventLog(), nullptr);
  service.lcLog("too late");
  EXPECT_THAT(entries, ElementsAre("text/0/default", "bytes/3/wire", "one\r\ntwo/0/default"));
}

}  // namespace
}  // namespace nx
