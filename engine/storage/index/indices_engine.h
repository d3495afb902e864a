#pragma once

#include <memory>
#include <vector>

#include "engine/storage/index/index_engine.h"

namespace nx {

class TnxBaseIndicesDescriptor;

// All indices of a table, kept in step with its records.
//
// Owned by the open table. Changes come from one transaction at a time, since they share memory for
// keys. An exception that meets the keys of a record half changed marks the innermost level of the
// transaction corrupted, so that it can only be rolled back.
class TnxSimpleIndicesEngine final : public TnxBaseSubEngine {
 public:
  static void CheckValidDescriptor(TnxBaseIndicesDescriptor& descriptor);

  // Makes the descriptor's indices, for a new table or as the first ones of an existing one, and
  // fills them as AddIndex does. The record engine may be missing. Descriptor, files and record
  // engine outlive the engine.
  static std::unique_ptr<TnxSimpleIndicesEngine> CreateEngine(
      const TnxBaseIndicesDescriptor& descriptor, BlockAccessList files,
      const TnxBaseRecordEngine* record_engine, TnxBaseTransaction& transaction,
      bool add_to_existing = false);
  // Throws kCorruptHeader when the indices aren't what the descriptor says.
  static std::unique_ptr<TnxSimpleIndicesEngine> OpenEngine(
      const TnxBaseIndicesDescriptor& descriptor, BlockAccessList files,
      const TnxBaseRecordEngine* record_engine, const TnxBaseTransaction* transaction = nullptr);
  // For CreateEngine and OpenEngine. The new engine has no index yet.
  TnxSimpleIndicesEngine(const TnxBaseIndicesDescriptor& descriptor, BlockAccessList files,
                         const TnxBaseRecordEngine* record_engine);

  [[nodiscard]] uint32_t IndexCount() const { return static_cast<uint32_t>(indices_.size()); }
  [[nodiscard]] TnxStaticKeyBstarTreeIndexEngine& Index(uint32_t number) const {
    return *indices_[number].engine;
  }
  // True if the system has sorted text in another way when one of the indices was built.
  [[nodiscard]] bool NLSVersionChanged() const;

  // InsertKeys, DeleteKeys and UpdateKeys change all indices. If one refuses, they return its error
  // and change none. A path of one of the indices follows the record. After a refusal it is where
  // it was.

  ErrorCode InsertKeys(TnxBaseTransaction& transaction, RefNr ref, const std::byte* record,
                       TnxBaseIndexPath* path = nullptr) {
    return ChangeKeys(transaction, std::nullopt, Version{ref, record}, path);
  }
  ErrorCode DeleteKeys(TnxBaseTransaction& transaction, RefNr ref, const std::byte* record,
                       TnxBaseIndexPath* path = nullptr) {
    return ChangeKeys(transaction, Version{ref, record}, std::nullopt, path);
  }
  ErrorCode UpdateKeys(TnxBaseTransaction& transaction, RefNr old_ref, const std::byte* old_record,
                       RefNr new_ref, const std::byte* new_record,
                       TnxBaseIndexPath* path = nullptr) {
    return ChangeKeys(transaction, Version{old_ref, old_record}, Version{new_ref, new_record},
                      path);
  }

  // These four open their scopes themselves, as walks do. When they throw, or their level is rolled
  // back later, the engine no longer fits the files: the level is rolled back and the engine opened
  // anew.

  // The last index of the descriptor is new, and is filled from the records. Throws kKeyViolation
  // when it can't hold all their keys.
  void AddIndex(TnxBaseTransaction& transaction, uint32_t number);
  // Empties the index and fills it again. `progress` hears how many records were read, and may
  // throw.
  using Progress = std::optional<FunctionRef<void(uint32_t)>>;
  void RebuildIndex(TnxBaseTransaction& transaction, uint32_t number, Progress progress = {});
  // Removes an index that the descriptor has lost.
  void RemoveIndex(TnxBaseTransaction& transaction, uint32_t number);
  // The table loses the engine: all its blocks become free.
  void DeleteAll(TnxBaseTransaction& transaction);

 private:
  struct Version {
    RefNr ref;
    const std::byte* record;
  };
  // One index, and the keys in it of the record that is being changed.
  struct IndexKeys {
    ErrorCode Build(const std::optional<Version>& from, const std::optional<Version>& to);
    ErrorCode Change(TnxBaseTransaction& transaction, const std::optional<Version>& from,
                     const std::optional<Version>& to, TnxBaseIndexPath* path);
    void Restore(TnxBaseTransaction& transaction, const std::optional<Version>& from,
                 const std::optional<Version>& to);

    std::unique_ptr<TnxStaticKeyBstarTreeIndexEngine> engine;
    std::vector<std::byte> old_key;
    std::vector<std::byte> new_key;
    bool has_old_key = false;
    bool has_new_key = false;
    bool changed = false;
  };

  ErrorCode ChangeKeys(TnxBaseTransaction& transaction, const std::optional<Version>& from,
                       const std::optional<Version>& to, TnxBaseIndexPath* path);

  [[nodiscard]] uint64_t PagesTaken() const;
  [[nodiscard]] uint32_t DescriptorCount() const;
  [[nodiscard]] const TnxIndexDescriptor& NextDescriptor() const;
  // Both add the engine of the descriptor's next index.
  void OpenIndex(const TnxBaseTransaction* transaction);
  void CreateIndex(TnxBaseTransaction& transaction);
  void Fill(TnxBaseTransaction& transaction, std::span<const IndexKeys> indices,
            Progress progress = {}) const;
  TnxStaticKeyBstarTreeIndexEngine& AddEngine(TnxBlockAccess& file, TnxBlockNumber counters);
  // The block with the counters of the file's indices; kNoBlock when it has none yet.
  [[nodiscard]] TnxBlockNumber CountersOf(const TnxBlockAccess& file,
                                          const TnxBaseTransaction* transaction) const;
  void SetCountersOf(TnxBlockAccess& file, TnxBaseTransaction& transaction,
                     TnxBlockNumber counters);

  const TnxBaseIndicesDescriptor& descriptor_;
  const std::vector<TnxBlockAccess*> files_;
  const TnxBaseRecordEngine* const record_engine_;
  std::vector<IndexKeys> indices_;
  TnxBaseIndexPath path_before_;  // of the record that is being changed
};

}  // namespace nx
