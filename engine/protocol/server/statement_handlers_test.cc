#include <gmock/gmock.h>

#include "engine/protocol/server/exchange_testing.h"

namespace nx {
namespace {

using enum ErrorCode;

class StatementHandlersTest : public ExchangeTest {
 protected:
  StatementHandlersTest() {
    Sql("CREATE TABLE T (Id AUTOINC PRIMARY KEY, V INT); INSERT INTO T (V) VALUES (10), (20)");
  }

  const uint32_t id = OpenDatabaseID();
  const std::string db = U32(id), tagged = Int(id);
};

// A 32-bit parameter with the value 7, as each generation of clients writes it.
constexpr std::string_view kOldSeven = "0600 0208 0204 01 07000000 00";
constexpr std::string_view kSeven = "0600 0201 0208 0204 01 07000000 00";

TEST_F(StatementHandlersTest, AStatementRunsStepByStep) {
  const std::string made = Send(0x241, db + U32(300));
  const std::string statement = "04" + made;
  const std::string text = Wide("UPDATE T SET V = ? WHERE Id = 1");
  const std::string done =
      Zeros(4) + "01000000 01000000 00000000";  // no cursor, 1 row, 1 read, no log
  Check({{0x401, statement + "0200" + text, kSuccess, ""},
         {0x403, statement + "0201" + std::string(kOldSeven), kSuccess, ""},
         {0x402, made + "00", kSuccess, done},
         {0x401, statement + text, kSuccess, ""},
         {0x403, statement + "0201 0202" + std::string(kSeven), kSuccess, ""},
         {0x402, made + "03", kInvalidParameter, ""},
         {0x402, made + "00", kSuccess, done},
         {0x404, statement + "0201 0600 0201 0208", kSuccess, "0201 0208 0200"},
         {0x404, statement + "0201 0600 0202 0208", kSuccess, "0201 0208 0204 01 07000000 00"},
         {0x4F0, made + U32(5), kSuccess, ""},
         {0x4FF, made, kSuccess, ""},
         {0x402, made + "00", kInvalidHandle, ""}});
  EXPECT_EQ(Sql("SELECT V FROM T"), "7; 20");
}

}  // namespace
}  // namespace nx
