#include "engine/base/service/component.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "engine/base/error_testing.h"

namespace nx {
namespace {

using testing::ElementsAre;

class Service final : public TnxComponent {
 public:
  explicit Service(std::string_view name = {}, std::string_view class_name = "TnxService")
      : class_name_(class_name) {
    SetName(name);
  }
  ~Service() override { PrepareDestroy(); }

  [[nodiscard]] std::string_view ClassName() const override { return class_name_; }
  void GetStatsValues(Statistics& statistics) const override {
    statistics.emplace_back("Links", std::to_string(links));
  }

  using TnxComponent::ForEachDependent;
  using TnxComponent::HoldLinks;

  int links = 0;
  const TnxComponent* destroyed = nullptr;

 private:
  void AddDependent(TnxComponent&) override { ++links; }
  void RemoveDependent(TnxComponent&) override { --links; }
  void DependentDestroyed(TnxComponent& other) override {
    destroyed = &other;
    LinkComponent(other);  // comes too late
  }

  const std::string class_name_;
};

TEST(ComponentTest, LinksGoBothWaysAndEndWithEitherSide) {
  Service engine("engine");
  const TnxComponent* gone;
  {
    Service transport("transport");
    engine.LinkComponent(transport);
    transport.LinkComponent(engine);
    engine.LinkComponent(engine);
    EXPECT_EQ(engine.links, 1);
    EXPECT_EQ(transport.links, 1);
    gone = &transport;
  }
  EXPECT_EQ(engine.links, 0);
  EXPECT_EQ(engine.destroyed, gone);
  EXPECT_THAT(engine.IterateDependents(), ElementsAre(&engine));
}

TEST(ComponentTest, NobodyIsToldWhoseLinkEndedMeanwhile) {
  Service engine, first, second;
  engine.LinkComponent(first);
  engine.LinkComponent(second);
  engine.ForEachDependent([&](TnxComponent& told) {
    EXPECT_EQ(&told, &first);
    engine.UnlinkComponent(second);
  });
}

TEST(ComponentThreadsTest, AHeldLinkKeepsTheOtherSideFromEnding) {
  Service transport;
  auto handler = std::make_unique<Service>();
  transport.LinkComponent(*handler);
  std::jthread ender;
  {
    const ReadAccess hold = transport.HoldLinks();
    ender = std::jthread([&] { handler.reset(); });
    for (bool linked = true; std::exchange(linked, false); std::this_thread::yield())
      transport.ForEachDependent([&](TnxComponent&) { linked = true; });
    EXPECT_EQ(transport.links, 1);
  }
  ender.join();
  EXPECT_EQ(transport.links, 0);
}

TEST(ComponentTest, FindsAllThatCanBeReached) {
  Service a("čaj");
  Service b("Cukr");
  Service c("chléb");
  Service session("session", "TnxSession");
  Service behind("behind");
  a.LinkComponent(b);
  b.LinkComponent(c);
  c.LinkComponent(a);
  c.LinkComponent(session);
  session.LinkComponent(behind);
  EXPECT_THAT(a.IterateDependents({"tnxsession"}), ElementsAre(&b, &a, &c));
  EXPECT_EQ(b.IterateDependents().size(), 5u);
}

TEST(ComponentTest, SaysWhoItIs) {
  Service service;
  EXPECT_EQ(service.DisplayName(), "TnxService");
  EXPECT_STREQ(EnxComponentException(service, ErrorCode::kTableFull).what(),
               "VuzovIZ: <unnamed TnxService instance>: Table is full. [$2507/9479]");
  service.SetName("Server");
  service.SetDisplayName("SERVER");
  service.SetDisplayCategory("Engines");
  EXPECT_STREQ(EnxComponentException(service, "Sorry").what(),
               "VuzovIZ: Server: Sorry [no error code]");
  InxExceptionDataContainer data("D");
  service.FillExceptionData(data);
  EXPECT_EQ(data.ToString(),
            "D:\r\n"
            "  ClassName: TnxService\r\n"
            "  DisplayCategory: Engines\r\n"
            "  Stats:\r\n"
            "    Links: 0\r\n");
  EXPECT_EQ((TnxBaseSetting{.name = "TempStorePath"}).GetLabel(), "Temp Store Path");
  EXPECT_EQ(TnxComponent::Version(), "3.1100 Release");
}

TEST(ComponentTest, RefusesSettingsOfAnotherVersion) {
  TnxMemoryStream stream;
  TnxWriter writer(stream);
  writer.WriteInteger(2);
  writer.FlushBuffer();
  stream.Seek(0, TnxStream::Origin::kStart);
  TnxReader reader(stream);
  Service service;
  EXPECT_EQ(CodeOf([&] { service.LoadSettingsFromStream(reader); }),
            ErrorCode::kIncompatibleStream);
}

}  // namespace
}  // namespace nx
