#pragma once

#include <string>
#include <string_view>

#include "engine/protocol/server/command_handler.h"
#include "engine/protocol/server/direct_transport_testing.h"
#include "engine/sql/host/sql_testing.h"

namespace nx {

// The bytes of messages, written by hand as hexadecimal digits. Blanks between them mean nothing.

// Without the blanks, and in small digits.
std::string Digits(std::string_view digits);
std::string U32(uint32_t number);
std::string Zeros(size_t count);
std::string Ascii(std::string_view text);
// A text in its 256 bytes.
std::string Short(std::string_view text);
// Tagged values: an integer in its shortest form, a text, a wide text.
std::string Int(int64_t number);
std::string Str(std::string_view text);
std::string Wide(std::string_view ascii);

struct Exchange {
  uint32_t number;
  std::string request;
  ErrorCode code;
  std::string reply;
};

// A server with SQL, and a client on it that writes its requests itself. The folders "/db/" and
// "/other/" have the aliases "Data" and "Other".
class ExchangeTest : public SqlTest {
 protected:
  ExchangeTest();

  // The reply, as "code: digits" where it is a failure.
  std::string Send(uint32_t number, std::string_view request);
  // Each request gets its reply.
  void Check(std::initializer_list<Exchange> exchanges);
  // Opens a database, and returns its ID.
  uint32_t OpenDatabaseID(std::string_view folder = "/db/");

  TnxServerCommandHandler handler;
  std::optional<DirectTransport> transport;
  TnxSessionID client = 0;
};

}  // namespace nx
