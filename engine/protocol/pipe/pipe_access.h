#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "engine/protocol/socket/local_sockets.h"

namespace nx {

// Who may open a pipe, as a security descriptor says: "D:(D;;GA;;;S-1-22-1-1002)(A;;GA;;;WD)" keeps
// the user 1002 out and lets everybody else in. Immutable.
//
// A descriptor is "D:" with entries, of which each allows (A) or denies (D) reading, writing or
// both (GR GW GA, FR FW FA). The first entry that has to do with a client and a right decides about
// it; what none allows is denied. An entry is for
//
//   WD, AU         everybody
//   SY, BA         root
//   CO             the user that the server runs as
//   S-1-22-1-UID   a user
//   S-1-22-2-GID   the members of a group
class PipeAccess {
 public:
  // An empty descriptor lets everybody in. Throws kOsError for one that says anything else than the
  // above.
  explicit PipeAccess(std::string_view descriptor);

  // To read and to write.
  [[nodiscard]] bool Allows(const PipeClient& client) const;

 private:
  enum class Who : uint8_t { kEverybody, kUser, kGroup };
  struct Entry {
    bool allows;
    uint8_t rights;
    Who who;
    uint32_t number;  // of the user or the group
  };

  static std::optional<Entry> ReadEntry(std::string_view text);
  static bool ReadAccount(std::string_view account, Entry& entry);
  static bool Concerns(const Entry& entry, const PipeClient& client);

  std::vector<Entry> entries_;
};

}  // namespace nx
