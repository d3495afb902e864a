#include "engine/base/service/request_writer.h"

#include <gtest/gtest.h>

namespace nx {
namespace {

TEST(RequestWriterTest, CarriesBodyAndReply) {
  TnxRequestWriter writer([](uint32_t message, TnxMemoryStream& request, TnxMemoryStream* reply) {
    EXPECT_EQ(TnxReader(request).ReadInteger(), 5);
    if (reply == nullptr) return ErrorCode::kNotSupported;
    TnxWriter answer(*reply);
    answer.WriteInteger(message);
    return ErrorCode::kSuccess;
  });
  writer.WriteInteger(5);
  ErrorCode result = ErrorCode::kTimeout;
  EXPECT_EQ(writer.Request(7, result)->ReadInteger(), 7);
  EXPECT_EQ(result, ErrorCode::kSuccess);
  EXPECT_EQ(writer.RequestNoReply(7), ErrorCode::kNotSupported);
}

}  // namespace
}  // namespace nx
