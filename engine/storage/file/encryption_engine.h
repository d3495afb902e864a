#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/bytes.h"
#include "engine/base/error.h"

namespace nx {

// Encodes the blocks of one table file on their way to the disk, all but block 0.
//
// Owned by the open file, whose header names the engine. Blocks are coded on any number of threads
// at once; a password is changed by one that changes the table.
class TnxBaseEncryptionEngine {
 public:
  using Passwords = std::span<const std::string>;

  struct Class {
    std::string_view name;
    bool for_server = false;  // servers and other programs have engines of their own
    int32_t priority = 0;  // the highest of one name counts; negative ones stand above all others
    uint32_t reserved_space_per_block = 0;  // bytes at the end of each block that are the engine's
    uint32_t reserved_header_space = 0;     // bytes of its area in block 0
    // Makes the engine of a new file, whose empty header area it fills, or of an existing one.
    // Files of format 1 have no area. Throws kInvalidPassword when no password opens the file.
    std::unique_ptr<TnxBaseEncryptionEngine> (*create)(Passwords passwords, MutableBytes header,
                                                       bool creating) = nullptr;
  };
  static void Register(const Class& registered);

  // The names to choose from: first the empty one, which stands for no encryption.
  static std::vector<std::string> GetRegisteredEngines(bool for_server);
  // Unknown names throw kSubEngineNotSupported.
  static std::unique_ptr<TnxBaseEncryptionEngine> CreateEngine(std::string_view name,
                                                               Passwords passwords,
                                                               MutableBytes header, bool creating,
                                                               bool for_server);
  // Both are 0 for the empty name.
  static uint32_t ReservedSpacePerBlock(std::string_view name, bool for_server);
  static uint32_t ReservedHeaderSpace(std::string_view name, bool for_server);

  TnxBaseEncryptionEngine() = default;
  TnxBaseEncryptionEngine(const TnxBaseEncryptionEngine&) = delete;
  TnxBaseEncryptionEngine& operator=(const TnxBaseEncryptionEngine&) = delete;
  virtual ~TnxBaseEncryptionEngine() = default;

  // Whole blocks, the reserved space included. The randomizer is the low half of the block's offset
  // in the file, so that an engine can code equal blocks differently.
  virtual void CodeBlock(Bytes block, MutableBytes coded, uint32_t randomizer) const = 0;
  // Throws kCorruptFile when the block isn't one that was coded with the engine's key.
  virtual void DecodeBlock(MutableBytes block, uint32_t randomizer) const = 0;

  // Whether somebody else may use the file that is open already. kTableReadOnly: for reading.
  [[nodiscard]] virtual ErrorCode AuthenticatePassword(Passwords passwords) const = 0;
  // The password that opened the file; empty if there is none.
  [[nodiscard]] virtual std::string ExtractPassword() const = 0;
  // Writes the engine's header area anew. The engine goes by the old password until it is told
  // that this header was committed.
  virtual void ChangePassword(MutableBytes header, std::string_view new_password) const = 0;
  virtual void PasswordCommitted(std::string password) noexcept = 0;
};

}  // namespace nx
