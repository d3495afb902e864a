#pragma once

#include <memory>
#include <vector>

#include "engine/storage/index/index_engine.h"

namespace nx {

class TnxBaseIndicesDescriptor;

// All indices of a table, kept in step with its records.
//
// Owned by the open table. Changes come from one transaction at a time, since they share memory for
// keys. An exception on their way leaves the indices out of step; then the innermost level of the
// transaction is marked corrupted and can only be rolled back.
class TnxSimpleIndicesEngine final : public TnxBaseSubEngine {
 public:
  static void CheckValidDescriptor(TnxBaseIndicesDescriptor& descriptor);

  // With a transaction the indices are made, empty, for a new table or as the first ones of an
  // existing one. Otherwise they are there; kCorruptHeader when they aren't what the descriptor
  // says. The record engine may be missing. Everything given here outlives the engine.
  TnxSimpleIndicesEngine(const TnxBaseIndicesDescriptor& descriptor, BlockAccessList files,
                         const TnxBaseRecordEngine* record_engine, TnxBaseTransaction* transaction,
                         bool add_to_existing = false);

  [[nodiscard]] uint32_t IndexCount() const { return static_cast<uint32_t>(indices_.size()); }
  [[nodiscard]] TnxStaticKeyBstarTreeIndexEngine& Index(uint32_t number) const {
    return *indices_[number].engine;
  }
  // The system sorts text differently by now than when one of the indices was built.
  [[nodiscard]] bool NLSVersionChanged() const;

  // These three change all indices or, with the error of the first one that refuses, none. A path
  // of one of the indices follows the record.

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

  // The last index of the descriptor is new. It stays empty until a bulk builder fills it.
  void AddIndex(TnxBaseTransaction& transaction, uint32_t number);
  // The descriptor has lost this index.
  void RemoveIndex(TnxBaseTransaction& transaction, uint32_t number);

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

  [[nodiscard]] uint32_t DescriptorCount() const;
  [[nodiscard]] const TnxIndexDescriptor& NextDescriptor() const;
  // Both add the engine of the descriptor's next index.
  void OpenIndex();
  void CreateIndex(TnxBaseTransaction& transaction);
  TnxStaticKeyBstarTreeIndexEngine& AddEngine(TnxBlockAccess& file, TnxBlockNumber counters);
  // The block with the counters of the file's indices; kNoBlock when it has none yet.
  [[nodiscard]] TnxBlockNumber CountersOf(const TnxBlockAccess& file,
                                          const TnxBaseTransaction* transaction) const;

  const TnxBaseIndicesDescriptor& descriptor_;
  const std::vector<TnxBlockAccess*> files_;
  const TnxBaseRecordEngine* const record_engine_;
  std::vector<IndexKeys> indices_;
};

}  // namespace nx
