#include "engine/storage/table/static_record_engine.h"

#include <bit>

#include "engine/dictionary/table_descriptor.h"
#include "engine/storage/file/base_file.h"
#include "engine/storage/file/table_header.h"
#include "engine/storage/table/chained_record_engine.h"

namespace nx {
namespace {

// The header section goes on behind what all record engines keep there.
constexpr size_t kFreeSlotCount = 12;
constexpr size_t kFirstFreeBlock = 16;
constexpr uint8_t kSectionSize = 20;

// A data block goes on behind its links.
constexpr size_t kNextFreeBlock = 24;
constexpr size_t kFirstFreeSlot = 28;
constexpr size_t kRecordCount = 30;
constexpr size_t kInUse = 32;  // a bit for each slot

// Every record in a slot of its own, which it never leaves.
//
// docs/record_format.md draws the blocks. Blocks with free slots form a second chain, the free
// slots of a block a third one; in both the last one freed is the first one used.
class TnxStaticRecordEngine final : public ChainedRecordEngine<TnxStaticRecordEngine> {
 public:
  static constexpr BlockKind kDataBlock = {BlockSignature("NXDH"), ErrorCode::kNotADataBlock,
                                           "data"};

  static void CheckValidDescriptor(TnxBaseTableDescriptor& table) {
    EnsureBlockSize(table, table.FieldsDescriptor().RecordLength() + kInUse + 1);
  }

  TnxStaticRecordEngine(const TnxBaseRecordDescriptor& descriptor, BlockAccessList files,
                        TnxBaseTransaction* transaction);

  RefNr AddRecord(TnxBaseTransaction& transaction, const std::byte* record) override;
  void DeleteRecord(TnxBaseTransaction& transaction, RefNr ref) override;
  void UpdateRecord(TnxBaseTransaction& transaction, RefNr ref, const std::byte* record,
                    std::byte* old_record) override;
  const std::byte* ReadRecord(const TnxBaseTransaction* transaction, RefNr ref,
                              std::byte* buffer) const override;

  int32_t GetRecoverID() const override { return names_owners_ ? ID() : 0; }
  TnxRecordIteratorResult RecoverIterate(Bytes block, TnxBlockNumber number,
                                         TnxRecordIterator iterator) const override;
  void ReplaceAllRecords(TnxBaseTransaction& transaction,
                         FunctionRef<ErrorCode(std::byte* record)> callback) override;
  void Rollback(const TnxBaseTransaction&) override {}

 private:
  friend ChainedRecordEngine;

  Bytes ReadDataBlock(const TnxBaseTransaction* transaction, RefNr ref) const {
    CheckSlot(transaction, ref);
    return ReadBlock(file_, transaction, RefBlock(ref), ID(), kDataBlock);
  }
  MutableBytes DirtyDataBlock(TnxBaseTransaction& transaction, RefNr ref) {
    CheckSlot(&transaction, ref);
    return ChangeBlock(file_, transaction, RefBlock(ref), ID(), kDataBlock);
  }
  template <bool kUp>
  class Places;
  uint32_t RecordsIn(Bytes block) const { return Load<uint16_t>(block, kRecordCount); }
  const std::byte* RecordAt(const TnxBaseTransaction*, Bytes block, uint32_t slot,
                            std::byte*) const {
    return block.data() + SlotOffset(slot);
  }

  size_t SlotOffset(uint32_t slot) const { return first_slot_ + size_t{slot - 1} * slot_size_; }
  void CheckSlot(const TnxBaseTransaction* transaction, RefNr ref) const;
  void CheckInUse(Bytes block, RefNr ref) const;
  TnxBlockNumber NewDataBlock(TnxBaseTransaction& transaction, MutableBytes section);

  const bool names_owners_;  // the file says who owns a block
  uint32_t slots_;           // in a block
  uint32_t slot_size_;
  uint32_t first_slot_;  // where it begins
};

// The slots in use, taken from a whole word of their bits at a time.
template <bool kUp>
class TnxStaticRecordEngine::Places {
 public:
  Places(const TnxStaticRecordEngine& engine, Bytes block, uint32_t from)
      : words_(block.data() + kInUse), slots_(engine.slots_) {
    if (kUp) {
      first_ = from & ~63U;
      bits_ = Word() >> from % 64 << from % 64;
    } else {
      const uint32_t end = from == 0 ? slots_ : from - 1;
      first_ = end & ~63U;
      bits_ = Word() & ~(~uint64_t{0} << end % 64);
    }
  }

  uint32_t Next() {
    while (bits_ == 0) {
      if (kUp ? first_ + 64 >= slots_ : first_ == 0) return 0;
      first_ += kUp ? 64 : -64;
      bits_ = Word();
    }
    const int bit = kUp ? std::countr_zero(bits_) : 63 - std::countl_zero(bits_);
    bits_ ^= uint64_t{1} << bit;
    return first_ + static_cast<uint32_t>(bit) + 1;
  }

 private:
  // Behind the last slot's bit stands something else.
  [[nodiscard]] uint64_t Word() const {
    if (first_ >= slots_) return 0;
    const uint64_t bits = Load<uint64_t>(words_ + first_ / 8);
    return slots_ - first_ < 64 ? bits & ~(~uint64_t{0} << (slots_ - first_)) : bits;
  }

  const std::byte* words_;
  uint32_t slots_;
  uint32_t first_;  // the word's first bit
  uint64_t bits_;   // of slots that are still to come
};

bool InUse(Bytes block, uint32_t slot) {
  return (Load<uint8_t>(block, kInUse + (slot - 1) / 8) >> (slot - 1) % 8 & 1) != 0;
}

void FlipInUse(MutableBytes block, uint32_t slot) {
  block[kInUse + (slot - 1) / 8] ^= std::byte{1} << (slot - 1) % 8;
}

// The slots end with the block. Each begins at a multiple of the highest power of two that leaves
// room for a record.
TnxStaticRecordEngine::TnxStaticRecordEngine(const TnxBaseRecordDescriptor& descriptor,
                                             BlockAccessList files, TnxBaseTransaction* transaction)
    : ChainedRecordEngine(descriptor, files, transaction, kSectionSize),
      names_owners_(file_.File().HeaderSignature() != table_header::kFormat1) {
  const uint32_t block_size = file_.UsableBlockSize();
  slots_ = (block_size - kInUse) * 8 / (RecordLength() * 8 + 1);
  if (slots_ == 0) throw EnxServerException(ErrorCode::kRecordTooLong);
  slot_size_ = (block_size - kInUse - (slots_ + 7) / 8) / slots_;
  for (uint32_t bit = 1; (slot_size_ & ~bit) >= RecordLength(); bit <<= 1) slot_size_ &= ~bit;
  first_slot_ = block_size - slots_ * slot_size_;
}

void TnxStaticRecordEngine::CheckSlot(const TnxBaseTransaction* transaction, RefNr ref) const {
  if (RefPlace(ref) - 1 < slots_) return;
  CheckBlockNumber(file_, transaction, RefBlock(ref));
  throw EnxServerException(
      ErrorCode::kInvalidRecordReference,
      fmt::format("Number is not a valid VuzovIZ record reference number [{}, ref {}]",
                  file_.FileName(), ref));
}

void TnxStaticRecordEngine::CheckInUse(Bytes block, RefNr ref) const {
  if (InUse(block, RefPlace(ref))) return;
  throw EnxServerException(
      ErrorCode::kRecordDeleted,
      fmt::format("Record has been deleted, cannot read/delete/update it [{}, ref {}]",
                  file_.FileName(), ref));
}

// All slots are free, the first one first.
TnxBlockNumber TnxStaticRecordEngine::NewDataBlock(TnxBaseTransaction& transaction,
                                                   MutableBytes section) {
  const auto [number, block] = file_.GetNewBlock(transaction, ID(), kDataBlock.signature);
  AppendToChain(transaction, number, block);
  Store<uint16_t>(block, kFirstFreeSlot, 1);
  for (uint32_t slot = 1; slot < slots_; ++slot) Store<uint32_t>(block, SlotOffset(slot), slot + 1);
  Store<TnxBlockNumber>(section, kFirstFreeBlock, number);
  Add<uint32_t>(section, kFreeSlotCount, slots_);
  return number;
}

RefNr TnxStaticRecordEngine::AddRecord(TnxBaseTransaction& transaction, const std::byte* record) {
  const MutableBytes section = DirtySection(transaction);
  auto number = Load<TnxBlockNumber>(section, kFirstFreeBlock);
  if (number == 0) number = NewDataBlock(transaction, section);
  const MutableBytes block = DirtyDataBlock(transaction, MakeRef(number, 1));
  const uint32_t slot = Load<uint16_t>(block, kFirstFreeSlot);
  if (slot == 0 || slot > slots_ || InUse(block, slot))
    RaiseInvalidBlock(file_, kDataBlock, number);

  std::byte* const place = &block[SlotOffset(slot)];
  const auto next_free = Load<uint16_t>(place);
  Store<uint16_t>(block, kFirstFreeSlot, next_free);
  if (next_free == 0) {
    Store<TnxBlockNumber>(section, kFirstFreeBlock, Load<TnxBlockNumber>(block, kNextFreeBlock));
    Store<TnxBlockNumber>(block, kNextFreeBlock, 0);
  }
  std::copy_n(record, RecordLength(), place);
  FlipInUse(block, slot);
  Add<uint16_t>(block, kRecordCount, 1);
  Add<uint32_t>(section, kFreeSlotCount, -1);
  Add<uint32_t>(section, record_header::kRecordCount, 1);
  return MakeRef(number, slot);
}

void TnxStaticRecordEngine::DeleteRecord(TnxBaseTransaction& transaction, RefNr ref) {
  const uint32_t slot = RefPlace(ref);
  const MutableBytes block = DirtyDataBlock(transaction, ref);
  CheckInUse(block, ref);
  const MutableBytes section = DirtySection(transaction);
  const auto next_free = Load<uint16_t>(block, kFirstFreeSlot);
  if (next_free == 0) {
    Store<TnxBlockNumber>(block, kNextFreeBlock, Load<TnxBlockNumber>(section, kFirstFreeBlock));
    Store<TnxBlockNumber>(section, kFirstFreeBlock, RefBlock(ref));
  }
  Store<uint32_t>(block, SlotOffset(slot), next_free);
  Store<uint16_t>(block, kFirstFreeSlot, static_cast<uint16_t>(slot));
  FlipInUse(block, slot);
  Add<uint16_t>(block, kRecordCount, -1);
  Add<uint32_t>(section, kFreeSlotCount, 1);
  Add<uint32_t>(section, record_header::kRecordCount, -1);
}

void TnxStaticRecordEngine::UpdateRecord(TnxBaseTransaction& transaction, RefNr ref,
                                         const std::byte* record, std::byte* old_record) {
  const MutableBytes block = DirtyDataBlock(transaction, ref);
  CheckInUse(block, ref);
  std::byte* const place = &block[SlotOffset(RefPlace(ref))];
  if (old_record != nullptr) std::copy_n(place, RecordLength(), old_record);
  std::copy_n(record, RecordLength(), place);
}

const std::byte* TnxStaticRecordEngine::ReadRecord(const TnxBaseTransaction* transaction, RefNr ref,
                                                   std::byte*) const {
  const Bytes block = ReadDataBlock(transaction, ref);
  CheckInUse(block, ref);
  return &block[SlotOffset(RefPlace(ref))];
}

TnxRecordIteratorResult TnxStaticRecordEngine::RecoverIterate(Bytes block, TnxBlockNumber number,
                                                              TnxRecordIterator iterator) const {
  using enum TnxRecordIteratorResult;
  if (block.size() < file_.UsableBlockSize() || !HasSignature(block, kDataBlock.signature, number))
    return rirContinue;
  Places<true> places(*this, block, 0);
  for (uint32_t left = RecordsIn(block); left != 0; --left) {
    const uint32_t slot = places.Next();
    if (slot == 0) break;
    if (iterator(0, &block[SlotOffset(slot)]) == rirStop) return rirStop;
  }
  return rirContinue;
}

void TnxStaticRecordEngine::ReplaceAllRecords(TnxBaseTransaction& transaction,
                                              FunctionRef<ErrorCode(std::byte*)> callback) {
  const auto replace = [&](RefNr ref, const std::byte*) {
    const MutableBytes block = DirtyDataBlock(transaction, ref);
    const ErrorCode code = callback(&block[SlotOffset(RefPlace(ref))]);
    if (code != ErrorCode::kSuccess) throw EnxServerException(code);
    return TnxRecordIteratorResult::rirContinue;
  };
  Iterate(&transaction, replace, nullptr);
}

}  // namespace

constexpr RecordEngineClass kStaticRecordEngine = {
    "Static",
    [](const TnxBaseRecordDescriptor& descriptor, BlockAccessList files,
       TnxBaseTransaction* transaction) -> std::unique_ptr<TnxBaseRecordEngine> {
      return std::make_unique<TnxStaticRecordEngine>(descriptor, files, transaction);
    },
    TnxStaticRecordEngine::CheckValidDescriptor};

}  // namespace nx
