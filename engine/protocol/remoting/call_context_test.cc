#include "engine/protocol/remoting/call_context.h"

#include <gtest/gtest.h>

#include "engine/base/error_testing.h"
#include "engine/base/hex_testing.h"

namespace nx {
namespace {

TEST(CallContextTest, ACallCarriesWhatItHasPassed) {
  const auto first = TnxCallContext::Current();
  EXPECT_EQ(TnxCallContext::Current(), first);
  ASSERT_EQ(first->RoutingPath().size(), 1u);
  EXPECT_EQ(first->RoutingPath()[0].oiServerID, ProcessIdentity());
  EXPECT_TRUE(HasCheckWord(first->RoutingPath()[0].oiInstanceID));

  TnxMemoryStream stream;
  TnxWriter writer(stream);
  first->WriteTo(writer);
  writer.FlushBuffer();
  stream.Seek(0, TnxStream::Origin::kStart);
  TnxReader reader(stream);
  auto served = TnxCallContext::ReadFrom(reader);
  EXPECT_EQ(served->RoutingPath().size(), 2u);
  EXPECT_TRUE(served->DescendsFrom(first->RoutingPath()));
  EXPECT_TRUE(served->DescendsFrom(served->RoutingPath()));
  EXPECT_FALSE(first->DescendsFrom(served->RoutingPath()));
  EXPECT_FALSE(served->DescendsFrom({}));
  EXPECT_FALSE(served->DescendsFrom({{ProcessIdentity(), Guid()}}));

  EXPECT_EQ(TnxCallContext::Current(), served);
  served = nullptr;
  EXPECT_EQ(TnxCallContext::Current(), first);
}

TEST(CallContextTest, APathIsNoLongerThanItsMessage) {
  for (const std::string digits : {"010400ffff7f", "0102ff", "010201"}) {
    std::vector<std::byte> bytes = hex::Read(digits);
    TnxStaticMemoryStream stream(bytes);
    TnxReader reader(stream);
    EXPECT_THROW(ReadRoutingPath(reader), EnxReadError) << digits;
  }
}

}  // namespace
}  // namespace nx
