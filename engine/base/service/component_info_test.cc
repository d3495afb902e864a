#include "engine/base/service/component_info.h"

#include <gtest/gtest.h>

#include "engine/base/error_testing.h"
#include "engine/base/service/state_component.h"

namespace nx {
namespace {

struct Service final : TnxStateComponent {
  ~Service() override { PrepareDestroy(); }
  [[nodiscard]] std::string_view ClassName() const override { return "Service"; }
};

TEST(ComponentInfoTest, OutlivesItsComponent) {
  std::shared_ptr<InxInterface> instance;
  {
    Service service;
    service.SetName("One");
    service.Open();
    EXPECT_EQ(service.nxcCreateInstance(
                  {TnxComponentInfo::kClassID, InxComponentInfo31000::kInterfaceID}, instance),
              HResult::S_OK);
    EXPECT_EQ(service.nxcCreateInstance({}, instance), HResult::E_NOTIMPL);
    EXPECT_EQ(instance, nullptr);
    instance = nxQueryInterface<InxInterface>(service.GetComponentInfo());
    EXPECT_EQ(nxQueryInterface<InxComponentInfo31000>(instance)->GetDisplayName(), "One");
    EXPECT_EQ(nxQueryInterface<InxStateComponentInfo31000>(instance)->GetState(),
              TnxState::nxsStarted);
    EXPECT_EQ(nxQueryInterface<InxLoggableComponentInfo31000>(instance)->GetEventLogInfo(),
              nullptr);
  }
  EXPECT_EQ(CodeOf([&] { nxQueryInterface<InxComponentInfo31000>(instance)->GetName(); }),
            static_cast<ErrorCode>(HResult::CO_E_OBJNOTCONNECTED));
}

}  // namespace
}  // namespace nx
