/*
 * Tracks which data blocks of a heap still have at least 40 bytes free, in a chain of management
 * blocks in the file and in a copy of their entries in memory. Two indexes stand over the copy:
 * one finds an entry's place by block number, the other sorts the entries by free space. Roomiest
 * and Set first bring the copy up to date, and Set then makes its change in the file and in the
 * copy. Rollback only marks what may be out of date, so rereading waits for the next of those
 * calls.
 */
#include "engine/storage/table/heap_block_list.h"

#include <algorithm>
#include <cstring>
#include <unordered_set>

#include "engine/storage/file/transaction.h"

namespace nx {
namespace {

constexpr BlockKind kManagement = {BlockSignature("NXHM"), ErrorCode::kNotAHeapBlock, "heap"};

// A management block leads to the next one and lists data blocks with their free space.
constexpr size_t kNext = 16;
constexpr size_t kEntryCount = 20;
constexpr size_t kEntries = 22;
constexpr size_t kFreeSpaceInEntry = 4;
constexpr uint32_t kEntrySize = 6;

// Blocks with less room aren't listed.
constexpr uint32_t kCutoffSize = 40;

void StoreEntry(MutableBytes entries, size_t offset, const HeapBlockList::Entry& entry) {
  Store<TnxBlockNumber>(entries, offset, entry.block);
  Store<uint16_t>(entries, offset + kFreeSpaceInEntry, static_cast<uint16_t>(entry.free_space));
}

void StoreCount(MutableBytes block, Bytes entries) {
  Store<uint16_t>(block, kEntryCount, static_cast<uint16_t>(entries.size() / kEntrySize));
}

}  // namespace

// Reads no list yet: stale_ starts out true, so the first Roomiest or Set does. The capacity is
// rounded down to whole entries: 104 usable bytes would leave 82 for entries, which hold 13 of
// them, or 78 bytes.
HeapBlockList::HeapBlockList(TnxBlockAccess& file, int32_t owner, uint16_t anchor)
    : file_(file),
      owner_(owner),
      anchor_(anchor),
      capacity_((file.UsableBlockSize() - kEntries) / kEntrySize * kEntrySize) {}

std::optional<HeapBlockList::Entry> HeapBlockList::Roomiest(const TnxBaseTransaction& transaction) {
  Refresh(transaction);
  if (by_free_space_.empty()) return std::nullopt;
  // The set sorts by free space and then by block number, so among equals the highest number wins.
  return *by_free_space_.rbegin();
}

void HeapBlockList::Set(TnxBaseTransaction& transaction, const Entry& entry) {
  Refresh(transaction);
  // Noted before the first change, so that Rollback also notices a change that failed halfway.
  changed_by_.store(transaction.LSN(), std::memory_order_relaxed);
  const bool has_room = entry.free_space >= kCutoffSize;
  const auto listed = places_.find(entry.block);
  if (listed == places_.end()) {
    if (has_room) Add(transaction, entry);
  } else if (has_room) {
    Change(transaction, listed->second, entry);
  } else {
    Remove(transaction, listed->second);
  }
}

void HeapBlockList::Rollback(const TnxBaseTransaction& transaction) {
  if (changed_by_.load(std::memory_order_relaxed) != transaction.LSN()) return;
  stale_ = true;
  for (ManagementBlock& block : management_) block.stale |= block.changed_by == transaction.LSN();
}

HeapBlockList::Entry HeapBlockList::EntryAt(Place place) const {
  const Bytes entries = management_[place.management].entries;
  return {Load<uint16_t>(entries, place.offset + kFreeSpaceInEntry),
          Load<TnxBlockNumber>(entries, place.offset)};
}

bool HeapBlockList::Remember(Place place) {
  const Entry entry = EntryAt(place);
  by_free_space_.insert(entry);
  return places_.emplace(entry.block, place).second;
}

void HeapBlockList::Forget(Place place) {
  // Finds the keys of both indexes through the cached bytes, so it must run before these are
  // overwritten or dropped.
  const Entry entry = EntryAt(place);
  by_free_space_.erase(entry);
  places_.erase(entry.block);
}

// Reading.

void HeapBlockList::Refresh(const TnxBaseTransaction& transaction) {
  if (!stale_) return;
  try {
    ReadStaleBlocks(transaction);
  } catch (...) {
    // The indexes may be half updated by now. With everything empty and stale_ still true, the
    // next call rebuilds the list from the header.
    management_.clear();
    places_.clear();
    by_free_space_.clear();
    throw;
  }
  with_room_ = 0;
  stale_ = false;
}

// Follows the chain of management blocks, and reads only those that may have changed. An entry may
// have moved to another management block. So all old entries are forgotten before the first new one
// is remembered.
void HeapBlockList::ReadStaleBlocks(const TnxBaseTransaction& transaction) {
  std::vector<Place> changed;
  std::unordered_set<TnxBlockNumber> read;
  uint32_t index = 0;
  for (auto number = Load<TnxBlockNumber>(file_.Header(&transaction), anchor_); number != 0;
       ++index) {
    if (index == management_.size()) management_.emplace_back();
    if (management_[index].number == number && !management_[index].stale) {
      // A changed link would have marked this block stale, since Link goes through Dirty, so the
      // next number known in memory still holds.
      number = index + 1 < management_.size() ? management_[index + 1].number : 0;
    } else {
      if (!read.insert(number).second) RaiseInvalidBlock(file_, kManagement, number);
      number = Read(transaction, index, number, changed);
    }
  }
  for (uint32_t gone = index; gone < management_.size(); ++gone)
    for (uint32_t offset = 0; offset < management_[gone].entries.size(); offset += kEntrySize)
      Forget({gone, offset});
  management_.resize(index);
  for (const Place place : changed)
    if (!Remember(place))
      RaiseInvalidBlock(file_, kManagement, management_[place.management].number);
}

// Forgets the entries that the block no longer has and tells the places of its new ones. Returns
// the next block.
TnxBlockNumber HeapBlockList::Read(const TnxBaseTransaction& transaction, uint32_t index,
                                   TnxBlockNumber number, std::vector<Place>& changed) {
  const Bytes block = ReadBlock(file_, &transaction, number, owner_, kManagement);
  const size_t size = size_t{Load<uint16_t>(block, kEntryCount)} * kEntrySize;
  // Checked before the subspan, as the count comes from the file and could reach past the block.
  if (size > capacity_) RaiseInvalidBlock(file_, kManagement, number);
  const Bytes stored = block.subspan(kEntries, size);
  ManagementBlock& known = management_[index];
  const size_t old_size = known.entries.size();
  // With three old entries and five new ones of which the first two match, offset 12 is forgotten
  // and noted as new, while 18 and 24 are only noted.
  for (uint32_t offset = 0; offset < std::max(size, old_size); offset += kEntrySize) {
    if (offset < std::min(size, old_size) &&
        std::memcmp(&stored[offset], &known.entries[offset], kEntrySize) == 0)
      continue;
    if (offset < old_size) Forget({index, offset});
    if (offset < size) changed.push_back({index, offset});
  }
  known.number = number;
  known.entries.assign(stored.begin(), stored.end());
  // Keeps the LSN stored in the block, so that a rollback of the transaction with that LSN marks
  // the block stale, too.
  known.changed_by = Load<TnxLSN>(block, block_header::kLsn);
  known.stale = false;
  return Load<TnxBlockNumber>(block, kNext);
}

// Changing: each step in the file and in memory alike.

MutableBytes HeapBlockList::Dirty(TnxBaseTransaction& transaction, size_t index) {
  management_[index].changed_by = transaction.LSN();
  return ChangeBlock(file_, transaction, management_[index].number, owner_, kManagement);
}

// Makes `next` follow the last management block, or ends the chain there.
void HeapBlockList::Link(TnxBaseTransaction& transaction, TnxBlockNumber next) {
  if (management_.empty()) {
    Store<TnxBlockNumber>(file_.DirtyHeader(transaction), anchor_, next);
  } else {
    Store<TnxBlockNumber>(Dirty(transaction, management_.size() - 1), kNext, next);
  }
}

void HeapBlockList::Add(TnxBaseTransaction& transaction, const Entry& entry) {
  while (with_room_ < management_.size() && management_[with_room_].entries.size() == capacity_)
    ++with_room_;
  if (with_room_ == management_.size()) {
    const TnxBlockNumber added =
        file_.GetNewBlock(transaction, owner_, kManagement.signature).number;
    // Must come before the push_back, because Link writes into the block that is last at that
    // moment.
    Link(transaction, added);
    management_.push_back({.number = added});
  }
  const MutableBytes block = Dirty(transaction, with_room_);
  std::vector<std::byte>& entries = management_[with_room_].entries;
  const Place place{static_cast<uint32_t>(with_room_), static_cast<uint32_t>(entries.size())};
  // StoreCount derives the count from this size, so the copy grows first. A third entry gets
  // offset 12, makes 18 bytes and is counted as 3.
  entries.resize(place.offset + kEntrySize);
  StoreEntry(entries, place.offset, entry);
  StoreEntry(block, kEntries + place.offset, entry);
  StoreCount(block, entries);
  Remember(place);
}

void HeapBlockList::Change(TnxBaseTransaction& transaction, Place place, const Entry& entry) {
  const Entry old = EntryAt(place);
  if (old == entry) return;
  StoreEntry(Dirty(transaction, place.management), kEntries + place.offset, entry);
  StoreEntry(management_[place.management].entries, place.offset, entry);
  // The set is sorted by value, so the node comes out under the old one and goes back under the
  // new one. places_ stays right because the entry doesn't move.
  auto node = by_free_space_.extract(old);
  node.value() = entry;
  by_free_space_.insert(std::move(node));
}

// The last entry of the management block moves into the gap. Empty blocks at the end of the chain
// go.
void HeapBlockList::Remove(TnxBaseTransaction& transaction, Place place) {
  const MutableBytes block = Dirty(transaction, place.management);
  std::vector<std::byte>& entries = management_[place.management].entries;
  const auto end = static_cast<uint32_t>(entries.size() - kEntrySize);
  const Entry last = EntryAt({place.management, end});
  // If the entry to remove is itself the last, this line rewrites its own place and Forget then
  // erases it. The other way round, at() would throw.
  places_.at(last.block) = place;
  Forget(place);
  StoreEntry(entries, place.offset, last);
  StoreEntry(block, kEntries + place.offset, last);
  StoreEntry(block, kEntries + end, {});
  entries.resize(end);
  StoreCount(block, entries);
  with_room_ = std::min<size_t>(with_room_, place.management);

  // An empty block in the middle stays linked until all blocks behind it are gone, so one removal
  // may delete several.
  while (!management_.empty() && management_.back().entries.empty()) {
    file_.DeleteBlock(transaction, management_.back().number);
    management_.pop_back();
    Link(transaction, 0);
  }
  with_room_ = std::min(with_room_, management_.size());
}

}  // namespace nx
