#include "engine/base/service/state_component.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>

namespace nx {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using enum TnxState;

using Steps = std::vector<std::string>;

// Notes every step of several services in one list.
class Service final : public TnxStateComponent {
 public:
  Service(std::string_view name, Steps& steps) : steps_(steps) { SetName(name); }
  ~Service() override { PrepareDestroy(); }

  [[nodiscard]] std::string_view ClassName() const override { return "TnxService"; }
  using TnxStateComponent::CheckInactive;
  using TnxStateComponent::CheckStarted;
  using TnxStateComponent::SetSupported;

  Steps fails_at;
  const TnxStateComponent* depends_on = nullptr;
  bool vetoes = false;
  std::vector<std::pair<TnxState, TnxState>> seen;  // the steps of linked ones

 private:
  void DoInitializing() override { Note("init"); }
  void DoStarting() override { Note("start"); }
  void DoStopping() override { Note("stop"); }
  void DoDeactivating() override { Note("end"); }
  [[nodiscard]] bool DependsOn(const TnxStateComponent& other) const override {
    return &other == depends_on;
  }
  [[nodiscard]] bool HasUptime() const override { return true; }
  void LinkedStateChanging(const TnxStateComponent& other, TnxState next) override {
    if (vetoes) throw EnxAbortStateChange();
    TnxStateComponent::LinkedStateChanging(other, next);
  }
  void LinkedStateChanged(const TnxStateComponent& other, TnxState previous) override {
    seen.emplace_back(previous, other.State());
  }

  void Note(std::string_view step) {
    steps_.push_back(Name() + " " + std::string(step));
    if (std::ranges::find(fails_at, step) != fails_at.end()) throw EnxBaseException("failed");
  }

  Steps& steps_;
};

struct Log final : TnxBaseLog {
  void Write(std::string_view text, Bytes, const TnxLogInfo& info) override {
    lines.push_back(std::string(text) + " #" + std::to_string(info.number));
    throw std::runtime_error("a failing log changes nothing");
  }
  Steps lines;
};

TEST(StateComponentTest, GoesStepByStep) {
  Steps steps;
  Service service("a", steps);
  int changes = 0;
  int transitions = 0;
  service.OnStateChanged = [&](TnxStateComponent&) { ++changes; };
  service.OnStateTransChanged = [&](TnxStateComponent&) { ++transitions; };
  service.SetState(nxsStarted);
  EXPECT_THAT(steps, ElementsAre("a init", "a start"));
  EXPECT_EQ(changes, 2);
  EXPECT_EQ(transitions, 4);
  EXPECT_EQ(service.StateTransition(), TnxStateTransition::nxstNone);
  EXPECT_THROW(service.CheckInactive(), EnxStateComponentException);

  TnxComponent::Statistics statistics;
  service.GetStatsValues(statistics);
  EXPECT_THAT(statistics, ElementsAre(testing::Pair("Uptime", "0.00:00:00")));
  service.Close();
  EXPECT_THAT(steps, ElementsAre("a init", "a start", "a stop", "a end"));
  EXPECT_THROW(service.CheckStarted(), EnxStateComponentException);
}

TEST(StateComponentTest, OnlySupportLeadsOutOfUnsupported) {
  Steps steps;
  Service service("a", steps);
  service.SetState(nxsUnsupported);
  service.Open();
  service.Close();
  service.SetState(nxsInactive);
  EXPECT_EQ(service.State(), nxsUnsupported);
  EXPECT_THAT(steps, IsEmpty());
  service.SetSupported(true);
  service.Open();
  EXPECT_EQ(service.State(), nxsStarted);
}

TEST(StateComponentTest, FailedStartsAreUndoneLoggedAndThrown) {
  Steps steps;
  Log log;
  Service service("a", steps);
  service.SetEventLog(&log);
  service.SetEventLogEnabled(true);
  service.fails_at = {"start"};
  EXPECT_THROW(service.Open(), EnxBaseException);
  EXPECT_EQ(service.State(), nxsInactive);
  EXPECT_THAT(steps, ElementsAre("a init", "a start", "a stop", "a end"));
  EXPECT_THAT(log.lines, ElementsAre("Error while changing state (Stopped -> Started): "
                                     "EnxBaseException: VuzovIZ: failed [no error code] #15520"));
}

TEST(StateComponentTest, BecomingInactiveNeverFails) {
  Steps steps;
  Service service("a", steps);
  service.Open();
  service.fails_at = {"stop", "end"};
  service.Close();
  EXPECT_EQ(service.State(), nxsInactive);
  EXPECT_EQ(steps.back(), "a end");
  TnxComponent::Statistics statistics;
  service.GetStatsValues(statistics);
  EXPECT_THAT(statistics, ElementsAre(testing::Pair("Uptime", "")));
}

TEST(StateComponentTest, DisabledComponentsStayOff) {
  Steps steps;
  Service service("a", steps);
  service.Open();
  service.SetEnabled(false);
  EXPECT_EQ(service.State(), nxsInactive);
  EXPECT_THROW(service.Open(), EnxStateComponentException);
  EXPECT_EQ(service.State(), nxsInactive);
}

TEST(StateComponentTest, DependentOnesStartLaterAndStopEarlier) {
  Steps steps;
  Service engine("engine", steps);
  Service transport("transport", steps);
  transport.depends_on = &engine;
  engine.LinkComponent(transport);
  transport.Open();
  EXPECT_THAT(steps,
              ElementsAre("engine init", "transport init", "engine start", "transport start"));
  EXPECT_THAT(transport.seen,
              ElementsAre(std::pair(nxsInactive, nxsStopped), std::pair(nxsStopped, nxsStarted)));
  steps.clear();
  engine.Close();
  EXPECT_THAT(steps, ElementsAre("transport stop", "engine stop", "transport end", "engine end"));

  transport.Open();
  transport.fails_at = {"stop"};
  steps.clear();
  engine.Close();
  EXPECT_THAT(steps, testing::IsSupersetOf({"transport end", "engine stop", "engine end"}));
}

TEST(StateComponentTest, ThoseThatDependOnEachOtherStartOnceAndStopWhenOneEnds) {
  Steps steps;
  Service a("a", steps);
  {
    Service b("b", steps);
    a.depends_on = &b;
    b.depends_on = &a;
    a.LinkComponent(b);
    a.Open();
  }
  EXPECT_THAT(steps, ElementsAre("b init", "a init", "b start", "a start", "a stop", "b stop",
                                 "a end", "b end"));
}

TEST(StateComponentTest, LinkedOnesMaySayNo) {
  Steps steps;
  Service service("a", steps);
  Service other("b", steps);
  service.LinkComponent(other);
  other.vetoes = true;
  service.Open();
  EXPECT_EQ(service.State(), nxsInactive);
  EXPECT_THAT(steps, IsEmpty());
}

TEST(StateComponentTest, LoadedSettingsSwitchOnLater) {
  struct : TnxBaseComponentConfiguration {
    Variant GetValue(std::string_view name, const Variant& default_value) override {
      const auto found = values.find(name);
      return found == values.end() ? default_value : found->second;
    }
    void SetValue(std::string_view name, const Variant& value) override {
      values.insert_or_assign(std::string(name), value);
    }
    std::map<std::string, Variant, std::less<>> values;
  } config;
  Steps steps;
  Service service("a", steps);
  service.Open();
  service.SaveConfig(config);
  TnxMemoryStream stream;
  {
    TnxWriter writer(stream);
    service.SaveSettingsToStream(writer);
  }
  const std::array<int, 9> expected = {2, 1, 6, 1, 'a', 2, 1, 8, 9};
  EXPECT_TRUE(std::ranges::equal(stream.Memory(), expected, {},
                                 [](std::byte b) { return std::to_integer<int>(b); }));

  Service from_config("b", steps);
  from_config.LoadConfig(config);
  Service from_stream("c", steps);
  stream.Seek(0, TnxStream::Origin::kStart);
  TnxReader reader(stream);
  from_stream.LoadSettingsFromStream(reader);
  for (Service* const loaded : {&from_config, &from_stream}) {
    EXPECT_EQ(loaded->State(), nxsInactive);
    loaded->SwitchToSavedActive();
    EXPECT_EQ(loaded->State(), nxsStarted);
  }
}

}  // namespace
}  // namespace nx
