#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "engine/base/service/registry.h"
#include "engine/base/text.h"
#include "engine/base/thread/thread_context.h"
#include "engine/dictionary/descriptor/storage_descriptors.h"
#include "engine/storage/file/block_access.h"

namespace nx {

class TnxBaseFilterEngine;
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
//
// Each kind has two ways to an engine. CreateEngine first makes its place in the table's files.
// OpenEngine finds what is there, as a transaction sees it or, without one, as it is committed.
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

 private:
  int32_t id_;
  int32_t table_version_;
};

// Made in the transaction or, without one, opened; null where the description has none.
template <typename Engine, typename Descriptor, typename... Arguments>
std::unique_ptr<Engine> MakeEngine(const Descriptor* descriptor, TnxBaseTransaction* creating,
                                   const Arguments&... arguments) {
  if (descriptor == nullptr) return nullptr;
  return creating != nullptr ? Engine::CreateEngine(*descriptor, arguments..., *creating)
                             : Engine::OpenEngine(*descriptor, arguments...);
}

[[noreturn]] void RaiseUnknownEngine(std::string_view kind, std::string_view name);

// Looks a name of a dictionary up; throws kSubEngineNotSupported with the kind's word.
template <typename Class>
const Class& FindSubEngine(const ClassRegistry<Class>& registry, std::string_view kind,
                           std::string_view name) {
  if (const Class* found = registry.Find(name)) return *found;
  RaiseUnknownEngine(kind, name);
}

// The same for kinds that have only the default engine.
void CheckDefaultEngine(std::string_view kind, std::string_view name);

// One kind of the blocks that sub-engines keep.
struct BlockKind {
  uint32_t signature;
  ErrorCode invalid;      // what a block of another kind is refused with
  std::string_view name;  // in messages, such as "data"
};

[[noreturn]] void RaiseInvalidBlock(const TnxBlockAccess& file, const BlockKind& kind,
                                    TnxBlockNumber number);
void CheckBlockNumber(const TnxBlockAccess& file, const TnxBaseTransaction* transaction,
                      TnxBlockNumber number);

// The way from a block number that was stored or sent to the block: throws unless the file has it
// and it is of this kind.
Bytes ReadBlock(const TnxBlockAccess& file, const TnxBaseTransaction* transaction,
                TnxBlockNumber number, int32_t owner, const BlockKind& kind);
MutableBytes ChangeBlock(TnxBlockAccess& file, TnxBaseTransaction& transaction,
                         TnxBlockNumber number, int32_t owner, const BlockKind& kind);

// A filter that is missing or not active lets everything pass.
[[nodiscard]] bool IsActive(const TnxBaseFilterEngine* filter);
[[nodiscard]] bool Passes(const TnxBaseFilterEngine* filter, const std::byte* buffer);

}  // namespace nx
