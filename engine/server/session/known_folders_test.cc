#include "engine/server/session/known_folders.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "engine/interface/abstract_cursor.h"
#include "engine/server/server_testing.h"

namespace nx {
namespace {

using enum ErrorCode;

TEST(KnownFoldersTest, EndWithTheFoldersOfAliasesAndAllBelowThemButNoLinkOutOfThem) {
  const TestFolder folder;
  for (const char* const name : {"data/sub", "database", "secret"})
    std::filesystem::create_directories(folder / name);
  std::filesystem::create_directory_symlink(folder / "secret", folder / "data/out");
  TestServer server;
  const auto session = server.OpenSession();
  KnownFolders::Guard(*session);
  FileSystem* const memory = FileSystem::Replace(nullptr);
  ASSERT_EQ(server.engine.AliasHandler().Add("Data", folder / "data", false), kSuccess);
  ASSERT_EQ(server.engine.AliasHandler().Add("Memory", "", false), kSuccess);
  const auto known = KnownFolders::Of(*session);
  for (const char* const inside : {"data", "data/sub/", "data/new/newer", "data/a.png"})
    EXPECT_EQ(known->CheckFolder(folder / inside), kSuccess) << inside;
  for (const char* const outside : {"", "database", "secret", "data/../secret",
                                    "data/new/../../secret", "data/out", "data/out/x"})
    EXPECT_EQ(known->CheckFolder(folder / outside), kInsufficientTableRights) << outside;
  FileSystem::Replace(memory);
}

}  // namespace
}  // namespace nx
