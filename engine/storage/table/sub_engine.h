#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "engine/base/service/registry.h"
#include "engine/base/text.h"
#include "engine/dictionary/storage_descriptors.h"
#include "engine/storage/file/block_access.h"

namespace nx {

class TnxBaseTransaction;

// The files of a table, by their number in the dictionary.
using BlockAccessList = std::span<TnxBlockAccess* const>;

// The file that a descriptor names, whose number may come from a damaged dictionary.
inline TnxBlockAccess& FileAt(BlockAccessList files, int32_t number) {
  if (number < 0 || static_cast<size_t>(number) >= files.size())
    throw EnxServerException(ErrorCode::kInvalidDescriptorNumber);
  return *files[static_cast<size_t>(number)];
}

// One of the small engines that together serve a table: named streams, records, indices, BLOBs,
// heaps, the auto-increment counter.
//
// Each kind has a base class and a registry of its own, in which a dictionary names the engine it
// wants. A sub-engine belongs to one open table. It holds no locks: the server engine lets one
// transaction change a table at a time, and readers of committed blocks need none.
class TnxBaseSubEngine {
 public:
  virtual ~TnxBaseSubEngine() = default;
  TnxBaseSubEngine(const TnxBaseSubEngine&) = delete;
  TnxBaseSubEngine& operator=(const TnxBaseSubEngine&) = delete;

  // The identity of the descriptor that the engine serves; the owner of every block it allocates.
  [[nodiscard]] int32_t ID() const { return id_; }
  // The engine version that created the table.
  [[nodiscard]] int32_t TableVersion() const { return table_version_; }

 protected:
  TnxBaseSubEngine(int32_t id, int32_t table_version) : id_(id), table_version_(table_version) {}

  void SetID(int32_t id) { id_ = id; }

  // Where the engine's section stands in the table's header: made while the table is being created,
  // which is what a transaction means here, and found otherwise.
  static uint16_t OpenHeaderSection(TnxBlockAccess& file, TnxBaseTransaction* transaction,
                                    std::string_view name, uint8_t size) {
    return transaction == nullptr ? file.FindHeaderSection(nullptr, name, size)
                                  : file.AddHeaderSection(*transaction, name, size);
  }

 private:
  int32_t id_;
  int32_t table_version_;
};

[[noreturn]] inline void RaiseUnknownEngine(std::string_view kind, std::string_view name) {
  throw EnxServerException(ErrorCode::kSubEngineNotSupported,
                           fmt::format("Unknown {} engine: \"{}\"", kind, name));
}

// Looks a name of a dictionary up; throws kSubEngineNotSupported with the kind's word.
template <typename Class>
const Class& FindSubEngine(const ClassRegistry<Class>& registry, std::string_view kind,
                           std::string_view name) {
  if (const Class* found = registry.Find(name)) return *found;
  RaiseUnknownEngine(kind, name);
}

// The same for kinds that have only the default engine.
inline void CheckDefaultEngine(std::string_view kind, std::string_view name) {
  if (!EqualIgnoringAsciiCase(name, kDefaultEngine)) RaiseUnknownEngine(kind, name);
}

// One kind of the blocks that sub-engines keep.
struct BlockKind {
  uint32_t signature;
  ErrorCode invalid;      // what a block of another kind is refused with
  std::string_view name;  // in messages, such as "data"
};

[[noreturn]] inline void RaiseInvalidBlock(const TnxBlockAccess& file, const BlockKind& kind,
                                           TnxBlockNumber number) {
  throw EnxServerException(
      kind.invalid, fmt::format("Block just read from file is not a valid {} block [{}, block {}]",
                                kind.name, file.FileName(), number));
}

inline void CheckBlockNumber(const TnxBlockAccess& file, const TnxBaseTransaction* transaction,
                             TnxBlockNumber number) {
  if (file.ValidBlock(transaction, number)) return;
  throw EnxServerException(
      ErrorCode::kBlockNumberOutOfRange,
      fmt::format("Block number is either < 0, or >= number of blocks in file [{}, block {}]",
                  file.FileName(), number));
}

// The way from a block number that was stored or sent to the block: throws unless the
// file has it and it is of this kind.
inline Bytes ReadBlock(const TnxBlockAccess& file, const TnxBaseTransaction* transaction,
                       TnxBlockNumber number, int32_t owner, const BlockKind& kind) {
  CheckBlockNumber(file, transaction, number);
  const Bytes block = file.GetBlock(transaction, number, owner);
  if (!HasSignature(block, kind.signature, number)) RaiseInvalidBlock(file, kind, number);
  return block;
}

inline MutableBytes ChangeBlock(TnxBlockAccess& file, TnxBaseTransaction& transaction,
                                TnxBlockNumber number, int32_t owner, const BlockKind& kind) {
  CheckBlockNumber(file, &transaction, number);
  const MutableBytes block = file.DirtyBlock(transaction, number, owner);
  if (!HasSignature(block, kind.signature, number)) RaiseInvalidBlock(file, kind, number);
  return block;
}

}  // namespace nx
