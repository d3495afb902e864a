#include "engine/base/stream/base64.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/error.h"

namespace nx {
namespace {

TEST(Base64Test, KeepsItsOwnForms) {
  const struct {
    std::string bytes;
    std::string text;
  } cases[] = {
      {"", "A==="}, {"a", "YQ=="}, {"ab", "YWI="}, {"abc", "YWJj"}, {"\xFF\xEF\xBE", "/+++"}};
  for (const auto& c : cases) {
    const Bytes bytes = std::as_bytes(std::span(c.bytes));
    EXPECT_EQ(StrToBase64(bytes), c.text);
    EXPECT_THAT(Base64ToStr(c.text), testing::ElementsAreArray(bytes));
  }
  EXPECT_TRUE(Base64ToStr("====").empty());
  EXPECT_TRUE(Base64ToStr("========").empty());
  EXPECT_THROW((void)Base64ToStr("YWJ"), EnxBaseException);
  EXPECT_THROW((void)Base64ToStr(""), EnxBaseException);
}

}  // namespace
}  // namespace nx
