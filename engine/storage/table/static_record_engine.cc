/*
 * Stores records of one fixed length in equal slots, so that a reference is just a block number
 * and a slot number. A bit for each slot says whether it is in use, and it decides what reading,
 * iterating and recovering see. AddRecord takes the first free slot of the first block that has
 * one, and DeleteRecord puts a slot back in front; both have to keep the bits, the chains and the
 * counts in block and header section in step. Readers get pointers into the block, not copies.
 * Places turns the bits into slot numbers for everything that goes through a block in order.
 */
#include "engine/storage/table/static_record_engine.h"

#include <bit>

#include "engine/dictionary/descriptor/table_descriptor.h"
#include "engine/storage/file/base_file.h"
#include "engine/storage/file/table_header.h"
#include "engine/storage/table/chained_record_engine.h"

namespace nx {
namespace {

constexpr BlockKind kDataBlock = {BlockSignature("NXDH"), ErrorCode::kNotADataBlock, "data"};

// The header section goes on behind what all record engines keep there.
constexpr size_t kFreeSlotCount = 12;
// 0 if no block has a free slot, which makes AddRecord append one.
constexpr size_t kFirstFreeBlock = 16;
// The end of the last field, 16 + 4.
constexpr uint8_t kSectionSize = 20;

// A data block goes on behind its links.
constexpr size_t kNextFreeBlock = 24;
// Slots count from 1, so 0 stands for a full block. Such a block isn't in the chain of those with
// free slots.
constexpr size_t kFirstFreeSlot = 28;
constexpr size_t kRecordCount = 30;
constexpr size_t kInUse = 32;  // a bit for each slot

// How many records are prefetched in advance. The records of an index range are anywhere in memory,
// and with this number most are in the processor's cache in time.
constexpr size_t kRecordsAhead = 8;

// Every record in a slot of its own, which it never leaves.
//
// docs/format/record_format.md draws the blocks. Blocks with free slots form a second chain, the
// free slots of a block a third one; in both the last one freed is the first one used.
class TnxStaticRecordEngine final : public ChainedRecordEngine {
 public:
  // One slot must fit in, with a whole byte for its bit: records of 1000 bytes need 1000 + 32 + 1
  // = 1033.
  static void CheckValidDescriptor(TnxBaseTableDescriptor& table) {
    EnsureBlockSize(table, table.FieldsDescriptor().RecordLength() + kInUse + 1);
  }

  TnxStaticRecordEngine(const TnxBaseRecordDescriptor& descriptor, BlockAccessList files,
                        uint16_t section);

  RefNr AddRecord(TnxBaseTransaction& transaction, const std::byte* record) override;
  void DeleteRecord(TnxBaseTransaction& transaction, RefNr ref) override;
  void UpdateRecord(TnxBaseTransaction& transaction, RefNr ref, const std::byte* record,
                    std::byte* old_record) override;
  const std::byte* ReadRecord(const TnxBaseTransaction* transaction, RefNr ref,
                              std::byte* buffer) const override;
  void ReadRecords(const TnxBaseTransaction* transaction, RecordBatch& batch) const override;

  int32_t GetRecoverID() const override { return names_owners_ ? ID() : 0; }
  TnxRecordIteratorResult RecoverIterate(Bytes block, TnxBlockNumber number,
                                         TnxRecordIterator iterator) const override;
  void ReplaceAllRecords(TnxBaseTransaction& transaction,
                         FunctionRef<ErrorCode(std::byte* record)> callback) override;
  void Rollback(const TnxBaseTransaction&) override {}

 private:
  template <bool kUp>
  class Places;

  Bytes ReadDataBlock(const TnxBaseTransaction* transaction, RefNr ref) const override {
    // Comes before the block is read, since slot numbers outside the block would give offsets
    // outside it.
    CheckSlot(transaction, ref);
    return ReadBlock(file_, transaction, RefBlock(ref), ID(), kDataBlock);
  }
  MutableBytes DirtyDataBlock(TnxBaseTransaction& transaction, RefNr ref) override {
    CheckSlot(&transaction, ref);
    return ChangeBlock(file_, transaction, RefBlock(ref), ID(), kDataBlock);
  }
  uint32_t RecordsIn(Bytes block) const override { return Load<uint16_t>(block, kRecordCount); }
  bool CountsRight(Bytes block) const override;
  uint32_t NextPlace(const Position& from, bool forward) const override;
  const std::byte* RecordAt(const TnxBaseTransaction*, const Position& at,
                            std::byte*) const override {
    return &at.block[SlotOffset(at.place)];
  }
  void AddToBatch(const TnxBaseTransaction* transaction, Position from, bool forward,
                  RecordBatch& batch) const override;

  // The slot must be from 1 to slots_; for 0 the subtraction would wrap around.
  size_t SlotOffset(uint32_t slot) const { return first_slot_ + size_t{slot - 1} * slot_size_; }
  void CheckSlot(const TnxBaseTransaction* transaction, RefNr ref) const;
  void CheckInUse(Bytes block, RefNr ref) const;
  void ExpectRecord(RefNr ref) const;
  TnxBlockNumber NewDataBlock(TnxBaseTransaction& transaction, MutableBytes section);

  const bool names_owners_;  // the file says who owns a block
  uint32_t slots_;           // in a block
  uint32_t slot_size_;
  uint32_t first_slot_;  // where it begins
};

// The bits of up to 64 slots from `first` on, which counts from 0 and is a multiple of 64. Behind
// the last slot's bit stands something else.
uint64_t BitsInUse(const std::byte* bits, uint32_t first, uint32_t slots) {
  // Happens when Places starts backward at the end and the slots fill whole words: with 128 of
  // them it begins at 128.
  if (first >= slots) return 0;
  const auto word = Load<uint64_t>(bits + first / 8);
  // Of 100 slots, the word from 64 on has 36, and the mask keeps its lower 36 bits. A full word is
  // a case of its own because shifting by 64 is undefined. The lowest byte must come first in the
  // word, to agree with InUse, which goes by bytes.
  return slots - first < 64 ? word & ~(~uint64_t{0} << (slots - first)) : word;
}

bool TnxStaticRecordEngine::CountsRight(Bytes block) const {
  uint32_t count = 0;
  for (uint32_t first = 0; first < slots_; first += 64)
    count += static_cast<uint32_t>(std::popcount(BitsInUse(&block[kInUse], first, slots_)));
  return count == RecordsIn(block);
}

// The slots in use, taken from a whole word of their bits at a time.
template <bool kUp>
class TnxStaticRecordEngine::Places {
 public:
  // Begins behind the slot `from` in the direction of travel, or at the very start or end if it is
  // 0.
  Places(const TnxStaticRecordEngine& engine, Bytes block, uint32_t from)
      : words_(block.data() + kInUse), slots_(engine.slots_) {
    if (kUp) {
      first_ = from & ~63U;
      // The bit of slot 70 is number 69. Going up from it, the word begins at 64 and its lower 6
      // bits are cleared, so 71 is the first slot that can come.
      bits_ = Word() >> from % 64 << from % 64;
    } else {
      // Going down from slot 70, the bits below number 69 are kept, so 69 is the first that can
      // come. From slot 65 nothing is left of the word, and Next() goes on to the one before.
      const uint32_t end = from == 0 ? slots_ : from - 1;
      first_ = end & ~63U;
      bits_ = Word() & ~(~uint64_t{0} << end % 64);
    }
  }

  uint32_t Next() {
    while (bits_ == 0) {
      // Nothing is changed at the end, so further calls return 0 again.
      if (kUp ? first_ + 64 >= slots_ : first_ == 0) return 0;
      first_ += kUp ? 64 : -64;
      bits_ = Word();
    }
    const int bit = kUp ? std::countr_zero(bits_) : 63 - std::countl_zero(bits_);
    // Clears the bit just found, so that the next call finds the one after it.
    bits_ ^= uint64_t{1} << bit;
    return first_ + static_cast<uint32_t>(bit) + 1;
  }

 private:
  [[nodiscard]] uint64_t Word() const { return BitsInUse(words_, first_, slots_); }

  const std::byte* words_;
  uint32_t slots_;
  uint32_t first_;  // the word's first bit
  uint64_t bits_;   // of slots that are still to come
};

// Keeps no state between calls: the search starts from the place given and takes the bits as they
// are now.
uint32_t TnxStaticRecordEngine::NextPlace(const Position& from, bool forward) const {
  return forward ? Places<true>(*this, from.block, from.place).Next()
                 : Places<false>(*this, from.block, from.place).Next();
}

void TnxStaticRecordEngine::AddToBatch(const TnxBaseTransaction*, Position from, bool forward,
                                       RecordBatch& batch) const {
  const size_t length = RecordLength();
  // A template, because the two directions are different types. It stops when the batch is full or
  // the block has no more records.
  const auto add = [&](auto places) {
    for (uint32_t room = batch.Room(); room != 0; --room) {
      const uint32_t slot = places.Next();
      if (slot == 0) break;
      const std::byte* const record = from.block.data() + SlotOffset(slot);
      // Not all of a record arrives in time. Every reader needs the null flags at its end.
      __builtin_prefetch(record + length / 2);
      __builtin_prefetch(record + length - 1);
      batch.Add(MakeRef(from.number, slot), record);
    }
  };
  forward ? add(Places<true>(*this, from.block, from.place))
          : add(Places<false>(*this, from.block, from.place));
}

bool InUse(Bytes block, uint32_t slot) {
  // Slot 10 has bit 1 of the byte at 32 + 1.
  return (Load<uint8_t>(block, kInUse + (slot - 1) / 8) >> (slot - 1) % 8 & 1) != 0;
}

// Turns the bit over whatever it was, so callers must have checked it: AddRecord that the slot is
// free, DeleteRecord that it is in use.
void FlipInUse(MutableBytes block, uint32_t slot) {
  block[kInUse + (slot - 1) / 8] ^= std::byte{1} << (slot - 1) % 8;
}

// The slots end with the block. Each begins at a multiple of the highest power of two that leaves
// room for a record.
TnxStaticRecordEngine::TnxStaticRecordEngine(const TnxBaseRecordDescriptor& descriptor,
                                             BlockAccessList files, uint16_t section)
    : ChainedRecordEngine(descriptor, files, section, kDataBlock),
      names_owners_(file_.File().HeaderSignature() != table_header::kFormat1) {
  const uint32_t block_size = file_.UsableBlockSize();
  // A slot costs the bits of its record and one more. With 4096 usable bytes and records of 100,
  // that is 4064 * 8 / 801 = 40 slots.
  slots_ = (block_size - kInUse) * 8 / (RecordLength() * 8 + 1);
  if (slots_ == 0) throw EnxServerException(ErrorCode::kRecordTooLong);
  // What the bits leave, rounded to whole bytes, is shared out: (4096 - 32 - 5) / 40 = 101.
  // Rounding up the bytes for the bits can't push this below the record length, since the division
  // above rounded down.
  slot_size_ = (block_size - kInUse - (slots_ + 7) / 8) / slots_;
  // Clears low bits while a record still fits: 101 becomes 100, and clearing bit 4 would give 96,
  // too little. So the slots are 100 bytes apart, the first one at 4096 - 4000 = 96.
  for (uint32_t bit = 1; (slot_size_ & ~bit) >= RecordLength(); bit <<= 1) slot_size_ &= ~bit;
  first_slot_ = block_size - slots_ * slot_size_;
}

void TnxStaticRecordEngine::CheckSlot(const TnxBaseTransaction* transaction, RefNr ref) const {
  // Slot 0 wraps around to a huge number, so one comparison refuses it along with those that are
  // too large.
  if (RefPlace(ref) - 1 < slots_) return;
  // A wrong block number is to be reported as such, before the slot is blamed.
  CheckBlockNumber(file_, transaction, RefBlock(ref));
  throw EnxServerException(
      ErrorCode::kInvalidRecordReference,
      fmt::format("Number is not a valid VuzovIZ record reference number [{}, ref {}]",
                  file_.FileName(), ref));
}

void TnxStaticRecordEngine::CheckInUse(Bytes block, RefNr ref) const {
  if (!InUse(block, RefPlace(ref))) RaiseDeleted(ref);
}

// All slots are free, the first one first.
TnxBlockNumber TnxStaticRecordEngine::NewDataBlock(TnxBaseTransaction& transaction,
                                                   MutableBytes section) {
  const auto [number, block] = file_.GetNewBlock(transaction, ID(), kDataBlock.signature);
  AppendToChain(transaction, number, block);
  Store<uint16_t>(block, kFirstFreeSlot, 1);
  // Each free slot holds the number of the next. The last one isn't written: its zero from the new
  // block ends the chain.
  for (uint32_t slot = 1; slot < slots_; ++slot) Store<uint32_t>(block, SlotOffset(slot), slot + 1);
  // Replaces the head without linking to an old one, so this may be called only when no block has
  // free slots.
  Store<TnxBlockNumber>(section, kFirstFreeBlock, number);
  Add<uint32_t>(section, kFreeSlotCount, slots_);
  return number;
}

RefNr TnxStaticRecordEngine::AddRecord(TnxBaseTransaction& transaction, const std::byte* record) {
  const MutableBytes section = DirtySection(transaction);
  auto number = Load<TnxBlockNumber>(section, kFirstFreeBlock);
  if (number == 0) number = NewDataBlock(transaction, section);
  // Slot 1 exists in every block, so this reference passes CheckSlot; which slot is free is known
  // only from the block itself.
  const MutableBytes block = DirtyDataBlock(transaction, MakeRef(number, 1));
  const uint32_t slot = Load<uint16_t>(block, kFirstFreeSlot);
  // A block in this chain must have a free slot. If the number or the bit says otherwise, it is
  // damaged, and its record bytes stay untouched.
  if (slot == 0 || slot > slots_ || InUse(block, slot))
    RaiseInvalidBlock(file_, kDataBlock, number);

  std::byte* const place = &block[SlotOffset(slot)];
  // Must be read before the record is copied over it. If slot 7 was freed after slot 3, 7 is taken
  // now and its bytes name 3 as the next.
  const auto next_free = Load<uint16_t>(place);
  Store<uint16_t>(block, kFirstFreeSlot, next_free);
  // That was the last free slot. The block is the head of its chain, so it leaves by making its
  // successor the head, without a search.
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
  // Before the section is touched, so that deleting a record twice throws with chains and counts
  // as they were.
  CheckInUse(block, ref);
  const MutableBytes section = DirtySection(transaction);
  const auto next_free = Load<uint16_t>(block, kFirstFreeSlot);
  // The block was full and therefore in no chain; now it becomes the head. With another slot free
  // it is already in, and adding it again would make the chain run in a circle.
  if (next_free == 0) {
    Store<TnxBlockNumber>(block, kNextFreeBlock, Load<TnxBlockNumber>(section, kFirstFreeBlock));
    Store<TnxBlockNumber>(section, kFirstFreeBlock, RefBlock(ref));
  }
  // Overwrites the beginning of the record, which is why the bit and not the content tells a free
  // slot. A block whose last record goes stays in the chain for new ones.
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
  // Has to be copied before the new record takes its place; null means that nobody wants it.
  // Chains, bits and counts stay as they are.
  if (old_record != nullptr) std::copy_n(place, RecordLength(), old_record);
  std::copy_n(record, RecordLength(), place);
}

const std::byte* TnxStaticRecordEngine::ReadRecord(const TnxBaseTransaction* transaction, RefNr ref,
                                                   std::byte*) const {
  const Bytes block = ReadDataBlock(transaction, ref);
  CheckInUse(block, ref);
  // Points into the block, and the buffer isn't used, so the record is good only as long as the
  // block's bytes are.
  return &block[SlotOffset(RefPlace(ref))];
}

// Prefetches a record. Does nothing for a number that isn't valid.
void TnxStaticRecordEngine::ExpectRecord(RefNr ref) const {
  if (RefPlace(ref) - 1 < slots_)
    file_.ExpectBytes(RefBlock(ref), SlotOffset(RefPlace(ref)), RecordLength());
}

// Memory is asked in two steps: for what tells where a block is, and some records later for the
// record in it.
void TnxStaticRecordEngine::ReadRecords(const TnxBaseTransaction* transaction,
                                        RecordBatch& batch) const {
  const std::span<const RefNr> refs = batch.Refs();
  // Looks at the reference before, so it mustn't be called with 0; numbers behind the end give
  // false.
  const auto in_other_block = [&](size_t i) {
    return i < refs.size() && RefBlock(refs[i]) != RefBlock(refs[i - 1]);
  };
  // The loop looks 8 ahead, so the first 8 are asked for here. A single record would gain nothing
  // from it.
  if (refs.size() > 1) {
    for (const RefNr ref : refs.first(std::min<size_t>(refs.size(), kRecordsAhead)))
      ExpectRecord(ref);
  }
  Bytes block;
  for (uint32_t i = 0; i < refs.size(); ++i) {
    // At record 0 this asks for the place of the block of number 16, and the next line for record
    // 8. When the loop gets to 8, it asks for record 16, whose place should be known by then.
    if (in_other_block(i + 2 * kRecordsAhead))
      file_.ExpectPlace(RefBlock(refs[i + 2 * kRecordsAhead]));
    if (in_other_block(i + kRecordsAhead)) ExpectRecord(refs[i + kRecordsAhead]);
    // Needed for each reference, since ReadDataBlock, which checks as well, is skipped while the
    // block stays the same.
    CheckSlot(transaction, refs[i]);
    if (i == 0 || in_other_block(i)) block = ReadDataBlock(transaction, refs[i]);
    CheckInUse(block, refs[i]);
    const std::byte* const record = &block[SlotOffset(RefPlace(refs[i]))];
    __builtin_prefetch(record);
    batch.SetRecord(i, record);
  }
}

TnxRecordIteratorResult TnxStaticRecordEngine::RecoverIterate(Bytes block, TnxBlockNumber number,
                                                              TnxRecordIterator iterator) const {
  using enum TnxRecordIteratorResult;
  // The block can be of some other kind or incomplete; it is passed over without an error.
  if (block.size() < file_.UsableBlockSize() || !HasSignature(block, kDataBlock.signature, number))
    return rirContinue;
  Places<true> places(*this, block, 0);
  // Ends with the count in the block or with its bits, whichever comes first, so it gets by if
  // they disagree.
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
    // A scope for each record, so that it ends before the next one is changed.
    const BlockScope scope;
    const MutableBytes block = DirtyDataBlock(transaction, ref);
    // The callback works on the record in its slot. If it fails, the records before it have been
    // changed already, and what it wrote itself stays too, so the transaction has to be dealt with
    // by the caller.
    const ErrorCode code = callback(&block[SlotOffset(RefPlace(ref))]);
    if (code != ErrorCode::kSuccess) throw EnxServerException(code);
    return TnxRecordIteratorResult::rirContinue;
  };
  Iterate(&transaction, replace);
}

}  // namespace

constexpr RecordEngineClass kStaticRecordEngine = {
    "Static", kSectionSize,
    [](const TnxBaseRecordDescriptor& descriptor, BlockAccessList files,
       uint16_t section) -> std::unique_ptr<TnxBaseRecordEngine> {
      return std::make_unique<TnxStaticRecordEngine>(descriptor, files, section);
    },
    TnxStaticRecordEngine::CheckValidDescriptor};

}  // namespace nx
