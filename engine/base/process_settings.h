#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace nx {

// Settings of the whole process on which stored data depend. The machine's environment doesn't
// change them. Set once, before the first use of any engine service: the first reading fixes the
// values for the rest of the process.
struct ProcessSettings {
  uint32_t system_locale = 0x0405;    // orders text that names no locale of its own
  uint16_t ansi_code_page = 1250;     // of 8-bit text that names no code page
  uint32_t regional_locale = 0x0409;  // formats and reads numbers and dates as text
  // Tables built by this process keep dictionary version 3: wide strings without a locale follow
  // the root collation, and no sort versions are recorded.
  bool disable_locale_fixes = false;
  // Building a table raises its dictionary to this version, or to 3 with the switch above. Only
  // that switch ever lowers one.
  int32_t newest_dictionary = 4;
  // What opens encrypted tables that have no password: those of users, and the server's own. All
  // installations that share such tables need the same ones.
  std::string user_table_key = "meLUMXtx8CdkhzOMLvHw2eBICYItfTYUAb2FBV0JmQNojPEYrK4se7DGX-GhLr9-";
  std::string server_table_key = "t9Rgg-b-dpIsPQQOROr-4Ut2ZbYI0F69farDm-0ttqmAuw5ElFGNnI9wwFeUrBZ_";
  // Enciphers the logins of clients: 64 characters that clients and servers share. No transport
  // starts without one.
  std::string login_key{};
};

// Throws EnxBaseException when the settings were read or set before.
void SetProcessSettings(const ProcessSettings& settings);
const ProcessSettings& GetProcessSettings();

// For programs that let their users give settings: "-name" and "/name" are the switch, in any case.
bool nxIsCmdLineSwitch(std::string_view argument, std::string_view name);

}  // namespace nx
