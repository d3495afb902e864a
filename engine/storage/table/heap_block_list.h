#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <set>
#include <unordered_map>
#include <vector>

#include "engine/storage/table/sub_engine.h"

namespace nx {

// Which data blocks of a heap have room, and how much.
//
// Part of a heap, and used by the transaction that changes it. The list is stored in a chain of
// management blocks, which docs/format/record_format.md draws. It is read when it is first needed
// and then kept in memory; after a rollback only what differs is put back.
class HeapBlockList {
 public:
  // The number of the first management block stands at `anchor` in the table's header.
  HeapBlockList(TnxBlockAccess& file, int32_t owner, uint16_t anchor);

  struct Entry {
    uint32_t free_space;
    TnxBlockNumber block;
    friend auto operator<=>(const Entry&, const Entry&) = default;
  };
  // The block with the most room.
  [[nodiscard]] std::optional<Entry> Roomiest(const TnxBaseTransaction& transaction);
  // A block with too little room to be of use leaves the list.
  void Set(TnxBaseTransaction& transaction, const Entry& entry);

  // The transaction or a level of it is being rolled back, or just was.
  void Rollback(const TnxBaseTransaction& transaction);

 private:
  struct ManagementBlock {
    TnxBlockNumber number = 0;
    std::vector<std::byte> entries{};  // as they are stored
    TnxLSN changed_by = 0;
    bool stale = false;  // the file may say something else
  };
  struct Place {
    uint32_t management;  // index in management_
    uint32_t offset;      // in its entries
  };

  [[nodiscard]] Entry EntryAt(Place place) const;
  // Both change only the two ways to find an entry. False when its block is listed already.
  bool Remember(Place place);
  void Forget(Place place);

  void Refresh(const TnxBaseTransaction& transaction);
  void ReadStaleBlocks(const TnxBaseTransaction& transaction);
  TnxBlockNumber Read(const TnxBaseTransaction& transaction, uint32_t index, TnxBlockNumber number,
                      std::vector<Place>& changed);

  MutableBytes Dirty(TnxBaseTransaction& transaction, size_t index);
  void Link(TnxBaseTransaction& transaction, TnxBlockNumber next);
  void Add(TnxBaseTransaction& transaction, const Entry& entry);
  void Change(TnxBaseTransaction& transaction, Place place, const Entry& entry);
  void Remove(TnxBaseTransaction& transaction, Place place);

  TnxBlockAccess& file_;
  const int32_t owner_;
  const uint16_t anchor_;
  const size_t capacity_;  // of a management block: the bytes of whole entries

  std::atomic<TnxLSN> changed_by_ = 0;  // the last transaction; others ask when they roll back
  bool stale_ = true;
  std::vector<ManagementBlock> management_;
  size_t with_room_ = 0;  // no management block before this one takes another entry
  std::unordered_map<TnxBlockNumber, Place> places_;
  std::set<Entry> by_free_space_;
};

}  // namespace nx
