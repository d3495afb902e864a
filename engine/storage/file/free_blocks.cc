#include "engine/storage/file/free_blocks.h"

#include <algorithm>

#include "engine/storage/file/base_file.h"
#include "engine/storage/file/table_header.h"

namespace nx {
namespace {

constexpr uint32_t kDead = BlockSignature("DEAD");
constexpr uint32_t kFreeMap = BlockSignature("FBMH");

constexpr size_t kNextFree = 16;  // format 1, in a free block
constexpr size_t kNextMap = 16;
constexpr size_t kMapCapacity = 20;
constexpr size_t kMapCount = 24;
constexpr size_t kMapEntries = 28;

// How many numbers move from the map to block 0 at once.
constexpr uint32_t kFill = 15;
// How many numbers stay in block 0 when its list is full and the others move to the map.
constexpr uint32_t kKeep = 5;

// Free blocks of one file in one transaction.
class FreeBlocks {
 public:
  FreeBlocks(TnxBaseFile& file, TnxBaseTransaction& transaction)
      : file_(file),
        blocks_(file.Blocks()),
        transaction_(transaction),
        header_(blocks_.DirtyBlock(transaction, 0, 0)) {}

  TnxBlockNumber New(int32_t owner) {
    const TnxBlockNumber number = Take();
    blocks_.AddBlock(transaction_, number, owner);
    return number;
  }

  void Delete(TnxBlockNumber number) {
    if (!Exists(number)) Corrupt();
    std::byte* const block = blocks_.DirtyBlock(transaction_, number, 0);
    // Refuses a block that is free already. Listed twice, it would get two owners.
    if (Load<uint32_t>(block) == kDead || blocks_.Format().GetID(block, number) < 0) Corrupt();
    if (Format1()) {
      Store<uint32_t>(block + kNextFree, Head());
      SetHead(number);
    } else {
      if (Count() == table_header::kMaxFreeBlocks && SpillTo(number)) return;
      Store<uint32_t>(Entry(Count()), number);
    }
    SetCount(Count() + 1);
    Store<uint32_t>(block, kDead);
    blocks_.DiscardBlock(transaction_, number);
  }

 private:
  [[noreturn]] static void Corrupt() { throw EnxServerException(ErrorCode::kCorruptFile); }

  [[nodiscard]] bool Exists(TnxBlockNumber number) const {
    return number != 0 && number < blocks_.UsedBlocks(&transaction_);
  }
  [[nodiscard]] bool Format1() const { return !blocks_.Format().owners; }

  [[nodiscard]] uint32_t Count() const {
    const auto count = Load<uint32_t>(header_ + table_header::kFreeCount);
    if (!Format1() && count > table_header::kMaxFreeBlocks)
      throw EnxServerException(ErrorCode::kCorruptHeader);
    return count;
  }
  void SetCount(uint32_t count) { Store<uint32_t>(header_ + table_header::kFreeCount, count); }
  [[nodiscard]] TnxBlockNumber Head() const {
    return Load<uint32_t>(header_ + table_header::kFreeHead);
  }
  void SetHead(TnxBlockNumber number) {
    Store<uint32_t>(header_ + table_header::kFreeHead, number);
  }
  [[nodiscard]] std::byte* Entry(uint32_t index) const {
    return header_ + table_header::kFreeBlocks + index * sizeof(TnxBlockNumber);
  }

  TnxBlockNumber Take() {
    if (Format1()) return Count() > 0 ? TakeFromChain() : Append();
    if (Count() == 0 && Head() != kNoBlock)
      if (const TnxBlockNumber emptied = FillFromMap(); emptied != kNoBlock) return emptied;
    if (Count() == 0) return Append();
    SetCount(Count() - 1);
    return Free(Load<uint32_t>(Entry(Count())));
  }

  // A listed block that belongs to somebody is not free, whatever the list says.
  TnxBlockNumber Free(TnxBlockNumber number) {
    if (!Exists(number)) Corrupt();
    const std::byte* const block = blocks_.GetBlock(&transaction_, number, 0);
    if (blocks_.Format().GetID(block, number) > 0) Corrupt();
    return number;
  }

  TnxBlockNumber TakeFromChain() {
    const TnxBlockNumber number = Free(Head());
    const std::byte* const block = blocks_.GetBlock(&transaction_, number, 0);
    if (Load<uint32_t>(block) != kDead) Corrupt();
    SetHead(Load<uint32_t>(block + kNextFree));
    SetCount(Count() - 1);
    return number;
  }

  TnxBlockNumber Append() {
    const auto number = Load<uint32_t>(header_ + table_header::kUsedBlocks);
    if (number != blocks_.UsedBlocks(&transaction_))
      throw EnxServerException(ErrorCode::kCorruptHeader);
    if (number >= file_.MaxBlocks()) throw EnxServerException(ErrorCode::kTableFull);
    Store<uint32_t>(header_ + table_header::kUsedBlocks, number + 1);
    blocks_.SetUsedBlocks(number + 1);
    return number;
  }

  std::byte* Map(TnxBlockNumber number) {
    if (!Exists(number)) Corrupt();
    std::byte* const map = blocks_.DirtyBlock(transaction_, number, kFreeMapOwner);
    if (Load<uint32_t>(map) != kFreeMap || Load<uint32_t>(map + kMapCount) > Capacity()) Corrupt();
    return map;
  }

  [[nodiscard]] uint32_t Capacity() const {
    return static_cast<uint32_t>((blocks_.Format().usable - kMapEntries) / sizeof(TnxBlockNumber));
  }

  // Moves the last entries of one list to the end of another.
  static void Move(std::byte* from_end, std::byte* to_end, uint32_t count) {
    const size_t size = count * sizeof(TnxBlockNumber);
    std::copy_n(from_end - size, size, to_end);
  }

  // Moves numbers from the map to the empty list in block 0. Returns the map block if it is empty
  // then.
  TnxBlockNumber FillFromMap() {
    const TnxBlockNumber number = Head();
    std::byte* const map = Map(number);
    const auto entries = Load<uint32_t>(map + kMapCount);
    const uint32_t moved = std::min(kFill, entries);
    Move(map + kMapEntries + entries * sizeof(TnxBlockNumber), Entry(0), moved);
    SetCount(moved);
    Store<uint32_t>(map + kMapCount, entries - moved);
    if (moved < entries) return kNoBlock;
    SetHead(Load<uint32_t>(map + kNextMap));
    return number;
  }

  // Moves numbers from block 0 to the map. If the map is full, the freed block becomes a map block
  // itself; then this returns true.
  bool SpillTo(TnxBlockNumber freed) {
    bool used = false;
    while (Count() > kKeep) {
      std::byte* map = Head() == kNoBlock ? nullptr : Map(Head());
      if (map == nullptr || Load<uint32_t>(map + kMapCount) == Capacity()) {
        map = blocks_.AddBlock(transaction_, freed, kFreeMapOwner);
        Store<uint32_t>(map, kFreeMap);
        Store<uint32_t>(map + kNextMap, Head());
        Store<uint32_t>(map + kMapCapacity, Capacity());
        SetHead(freed);
        used = true;
      }
      const auto entries = Load<uint32_t>(map + kMapCount);
      const uint32_t moved = std::min(Count() - kKeep, Capacity() - entries);
      Move(Entry(Count()), map + kMapEntries + entries * sizeof(TnxBlockNumber), moved);
      Store<uint32_t>(map + kMapCount, entries + moved);
      SetCount(Count() - moved);
    }
    return used;
  }

  TnxBaseFile& file_;
  FileBlocks& blocks_;
  TnxBaseTransaction& transaction_;
  std::byte* header_;
};

}  // namespace

TnxBlockNumber GetNewBlock(TnxBaseFile& file, TnxBaseTransaction& transaction, int32_t owner) {
  return FreeBlocks(file, transaction).New(owner);
}

void DeleteBlock(TnxBaseFile& file, TnxBaseTransaction& transaction, TnxBlockNumber number) {
  FreeBlocks(file, transaction).Delete(number);
}

}  // namespace nx
