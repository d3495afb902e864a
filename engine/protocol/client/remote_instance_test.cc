#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/error_testing.h"
#include "engine/base/service/component_info.h"
#include "engine/base/service/state_component.h"
#include "engine/interface/abstract_database.h"
#include "engine/protocol/client/network_engine.h"
#include "engine/protocol/remoting/channel.h"
#include "engine/protocol/server/command_handler.h"
#include "engine/protocol/transport/login_key_testing.h"
#include "engine/sql/host/sql_testing.h"

namespace nx {
namespace {

// Objects of a server's engine, called over TCP.
class RemoteInstanceTest : public SqlTest {
 protected:
  RemoteInstanceTest() {
    handler.SetServerEngine(&engine);
    handler.SetAllowAnyFolder(true);
    listener.SetServerNameRuntime("school");
    listener.SetMode(TnxTransportMode::nxtmListen);
    listener.SetListenAddresses({"127.0.0.1"});
    listener.SetPort(0);
    listener.SetCommandHandler(&handler);
    listener.Open();
    client.emplace("127.0.0.1:" + std::to_string(listener.Port()));
    nxCheckErrorCode(client->Server().SessionOpen(far_session, "", "", "", 0));
  }
  ~RemoteInstanceTest() override { (void)far_session->Close(); }

  template <typename Interface>
  std::shared_ptr<Interface> Ask(TnxExtendableServerObject& object, std::string_view path,
                                 const Guid& class_id) {
    std::shared_ptr<InxInterface> instance;
    EXPECT_EQ(object.CreateInstanceFor(path, {class_id, Interface::kInterfaceID}, instance),
              HResult::S_OK);
    return nxQueryInterface<Interface>(instance);
  }

  TnxServerCommandHandler handler;
  TnxWinsockTransport listener;
  std::optional<NetworkEngine> client;
  std::shared_ptr<TnxAbstractSession> far_session;
};

TEST_F(RemoteInstanceTest, AServerTellsItsNameStateAndStatistics) {
  engine.SetName("School");
  auto info =
      Ask<InxComponentInfo31000>(*far_session, "<ServerEngine>", TnxComponentInfo::kClassID);
  EXPECT_EQ(info->GetName(), "School");
  EXPECT_EQ(info->GetStatsCaptions()[1], "Sessions");
  EXPECT_EQ(info->GetStatsValues()[1], std::to_string(engine.SessionCount()));
  EXPECT_EQ(nxQueryInterface<InxStateComponentInfo31000>(info)->GetState(), TnxState::nxsStarted);
  info = nullptr;
  EXPECT_EQ(TnxChannelExit::Count(), 0u);

  std::shared_ptr<InxInterface> nothing;
  EXPECT_EQ(far_session->CreateInstanceFor("Nobody", {}, nothing), HResult::E_NOINTERFACE);
}

TEST_F(RemoteInstanceTest, AnObjectEndsWithItsDatabase) {
  std::shared_ptr<TnxAbstractDatabase> far;
  nxCheckErrorCode(far_session->DatabaseOpen(far, "Path", "/db/", nullptr, TnxOpenMode::omReadWrite,
                                             TnxShareMode::smShared, 0));
  const auto tables =
      Ask<InxAbstractDatabase31000>(*far, "<Self>", InxAbstractDatabase31000::kClassID);
  EXPECT_THAT(tables->GetTablesNeedingPack(), testing::IsEmpty());
  EXPECT_EQ(far->Close(), ErrorCode::kSuccess);
  EXPECT_EQ(CodeOf([&] { tables->GetTablesNeedingPack(); }),
            static_cast<ErrorCode>(HResult::CO_E_OBJNOTCONNECTED));
}

}  // namespace
}  // namespace nx
