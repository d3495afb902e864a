// The code of docs/guide/remote_objects.md, word for word.

#include <gmock/gmock.h>

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "engine/base/process_settings.h"
#include "engine/base/service/class_factories.h"
#include "engine/base/service/component_info.h"
#include "engine/base/service/remotable.h"
#include "engine/host/connection.h"
#include "engine/protocol/client/network_engine.h"
#include "engine/protocol/remoting/invoke_registry.h"
#include "engine/protocol/server/network_server.h"
#include "engine/sql/host/embedded_engine.h"

namespace {

class InxListener : public nx::InxInterface {
 public:
  // A new one: cat /proc/sys/kernel/random/uuid
  static constexpr nx::Guid kInterfaceID = nx::nxGuid("{CAE55EF2-11E7-42DB-BA18-95BF8995B7B8}");
  virtual void Hear(const std::string& name) = 0;
  NX_REMOTABLE(nx::InxInterface, Hear);
};

class InxRegister : public nx::InxInterface {
 public:
  static constexpr nx::Guid kInterfaceID = nx::nxGuid("{52D57537-609C-4865-97DD-8F520369C75B}");
  virtual int32_t CountPupils(const std::string& school_class) = 0;
  virtual void Rename(std::string& name, nx::Out<bool> changed) = 0;
  virtual void ReadOut(const std::shared_ptr<InxListener>& listener) = 0;
  NX_REMOTABLE(nx::InxInterface, CountPupils, Rename, ReadOut);
};
// Of the objects that have the interface. Another new one.
constexpr nx::Guid kRegisterClass = nx::nxGuid("{083EB1DB-A989-4F36-9EA7-9ED13FBED004}");

class Register final : public nx::InterfacedObject<InxRegister> {
 public:
  int32_t CountPupils(const std::string& school_class) override {
    return school_class == "7.A" ? 28 : 0;
  }
  void Rename(std::string& name, nx::Out<bool> changed) override {
    *changed = name != "Jana";
    name = "Jana";
  }
  void ReadOut(const std::shared_ptr<InxListener>& listener) override {
    for (const char* const name : {"Jana", "Petr"}) listener->Hear(name);
  }
};

struct RegisterFactory final : nx::InxClassFactory {
  nx::HResult CreateInstance(const nx::InstanceRequest&,
                             std::shared_ptr<nx::InxInterface>& made) override {
    made = std::make_shared<Register>();
    return nx::HResult::S_OK;
  }
};

struct Listener final : nx::InterfacedObject<InxListener> {
  void Hear(const std::string& name) override { names.push_back(name); }
  std::vector<std::string> names;
};

// A server and its client, in one process.
class RemoteObjectsGuide : public testing::Test {
 protected:
  ~RemoteObjectsGuide() override { std::filesystem::remove_all(folder); }

  const std::string folder = [] {
    std::string path = testing::TempDir() + "remote_objects_guide_XXXXXX";
    return std::string(mkdtemp(path.data()));
  }();
  nx::EmbeddedEngine engine;
  nx::NetworkServer server{engine.Server(), {.port = 0, .any_folder = true}};
  const std::string address = "127.0.0.1:" + std::to_string(server.Port());
  nx::NetworkEngine client{address, 1};
  const nx::Connection school{client.Server(), folder};
};

TEST_F(RemoteObjectsGuide, AsksARunningServerForItsState) {
  std::shared_ptr<nx::InxInterface> object;
  nx::nxCheckStatus(school.Session().CreateInstanceFor(
      "<ServerEngine>",
      {nx::TnxComponentInfo::kClassID, nx::InxStateComponentInfo31000::kInterfaceID}, object));
  const nx::TnxState state =
      nx::nxQueryInterface<nx::InxStateComponentInfo31000>(object)->GetState();
  const auto values = nx::nxQueryInterface<nx::InxComponentInfo31000>(object)->GetStatsValues();
  EXPECT_EQ(state, nx::TnxState::nxsStarted);
  EXPECT_FALSE(values.empty());
}

TEST_F(RemoteObjectsGuide, CallsAnObjectOfTheServer) {
  nx::InvokeRegistry().RegisterInterface<InxListener>();
  nx::InvokeRegistry().RegisterInterface<InxRegister>();

  // The registration lasts as long as the control.
  std::shared_ptr<nx::TnxClassFactoryRegistry::Control> control;
  nx::nxCheckStatus(nx::ClassFactoryRegistry()->RegisterClassFactory(
      kRegisterClass, std::make_shared<RegisterFactory>(), control));

  std::shared_ptr<nx::InxInterface> made;
  nx::nxCheckStatus(school.Session().CreateInstanceFor(
      "<Registry>", {kRegisterClass, InxRegister::kInterfaceID}, made));
  const auto pupils = nx::nxQueryInterface<InxRegister>(made);
  std::string name = "Petr";
  bool changed = false;
  pupils->Rename(name, changed);
  EXPECT_EQ(name, "Jana");
  EXPECT_TRUE(changed);
  EXPECT_EQ(pupils->CountPupils("7.A"), 28);
  const auto listener = std::make_shared<Listener>();
  pupils->ReadOut(listener);  // "Jana", "Petr"
  EXPECT_THAT(listener->names, testing::ElementsAre("Jana", "Petr"));
  EXPECT_EQ(dynamic_cast<Register*>(pupils.get()), nullptr) << "Nothing went over the network";
}

}  // namespace
