/*
 * Builds messages as hexadecimal digits and exchanges them with a server inside the test. The text
 * helpers give lower-case digits, Digits brings handwritten ones into that form, and Send and
 * Check turn them into bytes and compare or return the reply.
 */
#include "engine/protocol/server/exchange_testing.h"

#include <fmt/format.h>

#include "engine/base/hex_testing.h"

namespace nx {
namespace {

// Takes the lowest bytes of the number as they lie in memory, little-endian: 2 in a width of 4
// gives "02000000". The width can be 8 at most.
std::string Number(uint64_t number, size_t width) {
  return hex::Of(std::as_bytes(std::span(&number, 1)).first(width));
}

}  // namespace

std::string Digits(std::string_view digits) {
  std::string clean;
  for (const char c : digits)
    if (c != ' ') clean += static_cast<char>(std::tolower(c));
  return clean;
}

std::string U32(uint32_t number) { return Number(number, 4); }
std::string Zeros(size_t count) { return std::string(2 * count, '0'); }
std::string Ascii(std::string_view text) { return hex::Of(std::as_bytes(std::span(text))); }

std::string Short(std::string_view text) {
  // One length byte, the text and zeros make 256 bytes: "T" takes 1 + 1 + 254. The text must not
  // exceed 255 bytes.
  return Number(text.size(), 1) + Ascii(text) + Zeros(255 - text.size());
}

std::string Int(int64_t number) {
  // A number fits if narrowing leaves it unchanged. 200 becomes -56 as int8_t, so it takes two
  // bytes: "03c800".
  if (number == static_cast<int8_t>(number)) return "02" + Number(number, 1);
  if (number == static_cast<int16_t>(number)) return "03" + Number(number, 2);
  if (number == static_cast<int32_t>(number)) return "04" + Number(number, 4);
  return "13" + Number(number, 8);
}

std::string Str(std::string_view text) { return "06" + Number(text.size(), 1) + Ascii(text); }

std::string Wide(std::string_view ascii) {
  std::string digits = "12" + U32(static_cast<uint32_t>(ascii.size()));
  // The length counts characters, each of which takes two bytes: "pw" gives 12 02000000 7000 7700.
  for (const char c : ascii) digits += Number(static_cast<uint8_t>(c), 2);
  return digits;
}

ExchangeTest::ExchangeTest() {
  (void)engine.AliasHandler().Add("Data", "/db/", false);
  (void)engine.AliasHandler().Add("Other", "/other/", false);
  // The engine has to be in place before the session is opened through the handler.
  handler.SetServerEngine(&engine);
  transport.emplace(handler);
  int32_t version = 0;
  nxCheckErrorCode(transport->SessionOpen(0, {.user_name = "client"}, client, version));
}

std::string ExchangeTest::Send(uint32_t number, std::string_view request) {
  const Answer answer = transport->Send(number, hex::Read(Digits(request)));
  const std::string digits = hex::Of(answer.body.Memory());
  return answer.code == ErrorCode::kSuccess
             ? digits
             : fmt::format("{}: {}", static_cast<int>(answer.code), digits);
}

void ExchangeTest::Check(std::initializer_list<Exchange> exchanges) {
  for (const auto& [number, request, code, reply] : exchanges) {
    // Names the failing row, since the rows after a mismatch still run.
    SCOPED_TRACE(fmt::format("{:X} {}", number, request));
    const Answer answer = transport->Send(number, hex::Read(Digits(request)));
    EXPECT_EQ(answer.code, code);
    EXPECT_EQ(hex::Of(answer.body.Memory()), Digits(reply));
  }
}

uint32_t ExchangeTest::OpenDatabaseID(std::string_view folder) {
  const std::string id = Send(0x121, Short("Path") + Short(folder) + "02 01 00000000");
  // Expects success: the reply then begins with the four bytes of the ID.
  return Load<uint32_t>(hex::Read(id).data());
}

}  // namespace nx
