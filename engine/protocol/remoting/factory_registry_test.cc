#include "engine/protocol/remoting/factory_registry.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace nx {
namespace {

using enum HResult;
using testing::ElementsAre;

Guid Id(uint8_t number) {
  Guid id;
  id.bytes[3] = std::byte{number};  // the first of the text
  return id;
}

struct Factory {
  HResult serves = S_OK;
  HResult CanCreate(const RemoteSubject& /*subject*/) const { return serves; }
};
using Registry = FactoryRegistry<Factory>;

class FactoryRegistryTest : public testing::Test {
 protected:
  std::shared_ptr<Registry::Control> Register(uint8_t number, HResult serves = S_OK) {
    std::shared_ptr<Registry::Control> control;
    EXPECT_EQ(registry->Register(Id(number), std::make_shared<Factory>(Factory{serves}), control),
              S_OK);
    return control;
  }

  const std::shared_ptr<Registry> registry = std::make_shared<Registry>();
  const RemoteSubject subject{Id(101), Id(102)};
};

TEST_F(FactoryRegistryTest, ARegistrationLastsAsLongAsItsControl) {
  auto first = Register(1);
  std::shared_ptr<Registry::Control> second;
  EXPECT_EQ(registry->Register(Id(1), std::make_shared<Factory>(), second), CO_E_OBJISREG);
  EXPECT_EQ(registry->Register(Id(2), nullptr, second), E_INVALIDARG);
  EXPECT_EQ(second, nullptr);
  EXPECT_EQ(first->BindGeneric(0), S_OK);
  EXPECT_EQ(first->BindGeneric(3), CO_E_OBJISREG);
  EXPECT_EQ(first->BindClass(0, Id(101)), S_OK);
  EXPECT_EQ(first->BindClass(0, Id(101)), CO_E_OBJISREG);
  EXPECT_EQ(first->BindClass(0, Id(103)), S_OK);

  size_t count = 0;
  EXPECT_EQ(first->Revoke(), S_OK);
  EXPECT_EQ(registry->Enumerate(subject, {}, count), E_NOINTERFACE);
  EXPECT_NE(registry->Find(Id(1)), nullptr);
  EXPECT_EQ(first->BindGeneric(0), S_OK);
  first = nullptr;
  EXPECT_EQ(registry->Find(Id(1)), nullptr);
  EXPECT_EQ(registry->Enumerate(subject, {}, count), E_NOINTERFACE);
}

TEST_F(FactoryRegistryTest, ListsWhoServesTheClosestFirst) {
  const auto generic = Register(1);
  const auto by_interface = Register(2);
  const auto by_class = Register(3);
  const auto by_both = Register(4);
  const auto early = Register(5);
  const auto unwilling = Register(6, S_FALSE);
  const auto elsewhere = Register(7);
  ASSERT_EQ(generic->BindGeneric(0), S_OK);
  ASSERT_EQ(by_interface->BindInterface(0, subject.interface_id), S_OK);
  ASSERT_EQ(by_class->BindClass(0, subject.class_id), S_OK);
  ASSERT_EQ(by_both->BindClassInterface(0, subject.class_id, subject.interface_id), S_OK);
  ASSERT_EQ(by_both->BindGeneric(5), S_OK);  // listed once all the same
  ASSERT_EQ(early->BindGeneric(-5), S_OK);
  ASSERT_EQ(unwilling->BindGeneric(-5), S_OK);
  ASSERT_EQ(elsewhere->BindInterface(-5, Id(103)), S_OK);

  std::vector<Guid> found(7);
  size_t count = 0;
  EXPECT_EQ(registry->Enumerate(subject, found, count), S_OK);
  found.resize(count);
  EXPECT_THAT(found, ElementsAre(Id(5), Id(4), Id(3), Id(2), Id(1)));
  EXPECT_EQ(registry->Enumerate(subject, {}, count), S_OK);
  EXPECT_EQ(count, 5u);
  EXPECT_EQ(registry->Enumerate(subject, {found.data(), 1}, count), S_FALSE);
  EXPECT_EQ(count, 1u);
}

TEST_F(FactoryRegistryTest, TheFirstCandidateThatIsKnownDecides) {
  const auto elsewhere = Register(1);
  const auto willing = Register(2);
  const auto unwilling = Register(3, E_UNEXPECTED);
  ASSERT_EQ(elsewhere->BindInterface(0, Id(103)), S_OK);
  ASSERT_EQ(willing->BindClass(0, subject.class_id), S_OK);
  ASSERT_EQ(unwilling->BindGeneric(0), S_OK);

  const auto select = [&](std::vector<Guid> candidates) {
    Guid selected;
    const HResult status = registry->Select(subject, candidates, selected);
    EXPECT_EQ(selected, status == S_OK ? Id(2) : Guid());
    return status;
  };
  EXPECT_EQ(select({Id(9), Id(2), Id(1)}), S_OK);
  EXPECT_EQ(select({Id(9), Id(1), Id(2)}), S_FALSE);
  EXPECT_EQ(select({Id(3), Id(2)}), E_UNEXPECTED);
  EXPECT_EQ(select({Id(9)}), E_NOINTERFACE);
  EXPECT_EQ(select({}), E_NOINTERFACE);
}

}  // namespace
}  // namespace nx
