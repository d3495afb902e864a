#include "engine/base/service/registry.h"

#include <gtest/gtest.h>

namespace nx {
namespace {

struct Class {
  std::string_view name;
};

TEST(ClassRegistryTest, ClassesAreFoundByEachOfTheirNamesInAnyCase) {
  constexpr Class kOne = {"TnxOne"};
  constexpr Class kTwo = {"TnxTwo"};
  ClassRegistry<Class> registry;
  EXPECT_EQ(registry.Find("TnxOne"), nullptr);
  registry.Register(kOne);
  registry.Register(kOne, "Alias");
  EXPECT_THROW(registry.Register(kTwo, "TNXONE"), EnxBaseException);
  registry.Register(kTwo);
  EXPECT_EQ(registry.Find("tnxone"), &kOne);
  EXPECT_EQ(registry.Find("ALIAS"), &kOne);
  EXPECT_EQ(registry.Find("TnxTwo"), &kTwo);
  EXPECT_EQ(registry.All().size(), 3u);
}

TEST(ClassRegistryTest, EnginesAreNamedAfterTheirDescriptors) {
  EXPECT_EQ(nxEngineClassName("TnxRefKeyDescriptor"), "TnxRefKeyEngine");
  EXPECT_EQ(nxEngineClassName("TnxRefKeyDESCRIPTOR"), "TnxRefKeyEngine");
  EXPECT_EQ(nxEngineClassName("DescriptorOfADescriptor", "TableEngine"),
            "TableEngineOfATableEngine");
}

}  // namespace
}  // namespace nx
