#include "engine/interface/names.h"

#include <gtest/gtest.h>

namespace nx {
namespace {

TEST(NamesTest, TheBeginningTellsWhoseTemporaryTableItIs) {
  const std::pair<std::string_view, std::string_view> kCases[] = {
      {"#a", "statement"}, {"##a", "database"}, {"###a", "folder"}, {"<a>", "folder"}, {"#", ""},
      {"##", ""},          {"####a", ""},       {"<>", ""},         {"a#", ""},        {"", ""}};
  for (const auto& [name, owner] : kCases) {
    EXPECT_EQ(IsTemporaryTableName(name), owner == "statement") << name;
    EXPECT_EQ(IsDatabaseTemporaryTableName(name), owner == "database") << name;
    EXPECT_EQ(IsGlobalTemporaryTableName(name), owner == "folder") << name;
  }
}

}  // namespace
}  // namespace nx
