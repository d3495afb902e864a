#include <gmock/gmock.h>

#include "engine/protocol/server/exchange_testing.h"

namespace nx {
namespace {

using enum ErrorCode;

class SessionHandlersTest : public ExchangeTest {};

TEST_F(SessionHandlersTest, AliasesTravelInBothGenerations) {
  Check({{0x101, Short("One") + Short("/db/one/"), kSuccess, ""},
         {0x101, Short("One") + Short("/db/"), kNameNotUnique, ""},
         {0x105, Short("One"), kSuccess, Short("/db/one/")},
         {0x105, Short("None"), kUnknownDatabase, Zeros(256)},
         {0x103, Short("One") + Short("Two") + Short("/db/two/"), kSuccess, ""},
         {0x106, Str("Three") + Str("/db/three/") + "09", kSuccess, ""},
         {0x108, Str("Three") + Str("3") + Str("") + "08", kSuccess, ""},
         {0x109, Str("3"), kSuccess, Str("/db/three/")},
         {0x109, Str("None"), kUnknownDatabase, ""},
         {0x107, Str("3"), kSuccess, ""},
         {0x104, "", kSuccess,
          "01" + Str("Data") + Str("/db/") + Str("Other") + Str("/other/") + Str("Two") +
              Str("/db/two/") + "00"},
         {0x102, Short("Two"), kSuccess, ""}});
  EXPECT_TRUE(disk.FolderExists("/db/three/"));
  EXPECT_FALSE(disk.FolderExists("/db/one/"));
}

TEST_F(SessionHandlersTest, ADatabaseTellsOfItsContextOnlyIfItIsNew) {
  const std::string opened =
      Send(0x122, Str("Name") + Str("Data") + Int(0) + "0202 0201" + Int(300));
  ASSERT_THAT(opened, testing::StartsWith("09"));
  const std::string context = Send(0x151, U32(300));
  ASSERT_EQ(context.size(), 8u);
  const std::string where = Str("Path") + Str("/other/");
  EXPECT_THAT(Send(0x122, where + "04" + context + "0202 0201" + Int(-1)),
              testing::MatchesRegex("080[234][0-9a-f]+"));
  Check({{0x121, Short("Name") + Short("None") + "02 01 00000000", kUnknownDatabase, Zeros(4)},
         {0x122, where + Int(client) + "0202 0201 0200", kInvalidHandle, ""},
         {0x121, Short("Path") + Short("/db/") + "03 01 00000000", kInvalidParameter, Zeros(4)}});
}

TEST_F(SessionHandlersTest, PasswordsOptionsAndClassesOfTheSession) {
  Check({{0x141, Wide("pw"), kSuccess, ""},
         {0x141, Wide("pw"), kNameNotUnique, ""},
         {0x142, Wide("pw"), kSuccess, ""},
         {0x143, "", kSuccess, ""},
         {0x111, "", kSuccess, ""},
         {0x112, "", kSuccess, ""},
         {0x131, "00", kSuccess, "01" + Str("nx1xDefault") + "00"},
         {0x131, "08", kInvalidParameter, ""},
         {0x1F4, Str("Color") + Str("red"), kSuccess, ""},
         {0x1F5, Str("color"), kSuccess, Str("red")},
         {0x1F6, Str("Color"), kSuccess, Str("red")},
         {0x1F7, "", kSuccess, "01" + Str("Color=red") + "00"},
         {0x1F8, "", kSuccess, "01" + Str("Color=red") + "00"},
         {0x1F3, Str("Color"), kSuccess, ""},
         {0x1F5, Str("Color"), kObjectNotFound, ""},
         {0x1F0, "88130000", kSuccess, ""},
         {0x1F0, "8813", kInvalidParameter, ""}});
  std::shared_ptr<TnxAbstractSession> there;
  ASSERT_EQ(TnxAbstractSession::LookupByID(client, there), kSuccess);
  EXPECT_EQ(there->Timeout(), 5000u);
}

TEST_F(SessionHandlersTest, AFailedSessionRefusesItsNextCallOrAll) {
  Check({{0x1F1, "", kSuccess, ""},
         {0x1F7, "", kTimeout, ""},
         {0x1F7, "", kSuccess, "0100"},
         {0x1F2, "", kSuccess, ""},
         {0x1F7, "", kInvalidHandle, ""}});
}

}  // namespace
}  // namespace nx
