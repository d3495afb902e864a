#include "engine/storage/file/encryption_engine.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/error_testing.h"

namespace nx {
namespace {

TEST(EncryptionEngineTest, TheHighestPriorityOfANameCounts) {
  using Class = TnxBaseEncryptionEngine::Class;
  static constexpr Class kClasses[] = {
      {.name = "Test", .priority = 9, .reserved_space_per_block = 1, .reserved_header_space = 2},
      {.name = "TEST", .priority = 16, .reserved_space_per_block = 3, .reserved_header_space = 4},
      {.name = "test", .priority = 10, .reserved_space_per_block = 5, .reserved_header_space = 6},
  };
  for (const Class& c : kClasses) TnxBaseEncryptionEngine::Register(c);

  EXPECT_EQ(TnxBaseEncryptionEngine::ReservedSpacePerBlock("test", false), 3u);
  EXPECT_EQ(TnxBaseEncryptionEngine::ReservedHeaderSpace("test", false), 4u);
  EXPECT_EQ(TnxBaseEncryptionEngine::ReservedHeaderSpace("", false), 0u);
  EXPECT_EQ(CodeOf([] { (void)TnxBaseEncryptionEngine::ReservedHeaderSpace("test", true); }),
            ErrorCode::kSubEngineNotSupported);
  EXPECT_THAT(TnxBaseEncryptionEngine::GetRegisteredEngines(false), testing::Contains("Test"));
  EXPECT_EQ(TnxBaseEncryptionEngine::GetRegisteredEngines(true).front(), "");
}

}  // namespace
}  // namespace nx
