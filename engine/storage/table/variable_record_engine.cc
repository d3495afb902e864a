/*
 * Keeps each record as one heap segment, a flag byte followed by raw or compressed content.
 * Writing encodes the record into a shared buffer and copies that into a segment; reading fetches
 * the block, checks the segment and decodes it, following at most one forwarder. An update that no
 * longer fits moves its content to another segment and leaves a forwarder behind. Walks and counts
 * skip moved content, so a record turns up once, under its own number. Recovery works on single
 * blocks instead: it skips forwarders and takes moved content as records.
 */
#include "engine/storage/table/variable_record_engine.h"

#include <algorithm>
#include <vector>

#include "engine/dictionary/descriptor/storage_descriptors.h"
#include "engine/dictionary/descriptor/table_descriptor.h"
#include "engine/storage/file/base_file.h"
#include "engine/storage/file/table_header.h"
#include "engine/storage/table/chained_record_engine.h"
#include "engine/storage/table/heap_engine.h"
#include "engine/storage/table/record_compression.h"

namespace nx {
namespace {

constexpr const BlockKind& kDataBlock = TnxCachedHeapEngine::kDataBlock;

// The header section goes on behind the common part.
constexpr uint16_t kFirstManagementBlock = 12;
// The heap's part of the section begins 12 bytes in, which leaves it 12 of these 24 bytes.
constexpr uint8_t kSectionSize = 24;

// The first byte of a segment.
enum SegmentFlags : uint8_t {
  kMoved = 1,      // the content of a record whose own segment has no room for it
  kRaw = 2,        // the record as it is; else compressed
  kForwarder = 4,  // only the reference of the moved content follows
  kPadded = 8,     // the last byte tells how many bytes at the end don't count
};

// Content is padded to this size, so that a forwarder always fits in its place.
constexpr size_t kMinContent = 9;
// A flag byte and a reference. It is also the least size of a usable segment: anything shorter has
// no flags for Has and is refused by Decode.
constexpr uint32_t kForwarderSize = 1 + sizeof(RefNr);

// False for a segment too short to be one, so callers may pass an empty or cut segment without
// testing its size first.
bool Has(Bytes segment, SegmentFlags flag) {
  return segment.size() >= kForwarderSize && (Load<uint8_t>(segment) & flag) != 0;
}

// Call this only after Has has found kForwarder, which also proves that the reference is wholly
// there.
RefNr ForwardedTo(Bytes forwarder) { return Load<RefNr>(forwarder, 1); }

// Refuses a descriptor that doesn't say what variable records need.
const TnxHeapRecordDescriptor& HeapRecordDescriptor(const TnxBaseRecordDescriptor& descriptor,
                                                    std::string_view message) {
  const auto* found = dynamic_cast<const TnxHeapRecordDescriptor*>(&descriptor);
  if (found == nullptr) throw EnxServerException(ErrorCode::kInvalidDescriptor, message);
  // The constructor dereferences the heap descriptor, so both the check of a dictionary and the
  // making of an engine come through here first.
  if (found->HeapDescriptor() == nullptr)
    throw EnxServerException(ErrorCode::kInvalidDescriptor, "A HeapDescriptor is required");
  return *found;
}

// A missing descriptor means the same as the name "Null": records are stored as they are. Names
// match in any case, and an unknown one throws instead of falling back to no compression.
bool IsCompressed(const TnxBaseRecordCompressionDescriptor* descriptor) {
  if (descriptor == nullptr) return false;
  const std::string& name = descriptor->RecordCompressionEngine();
  if (EqualIgnoringAsciiCase(name, "Smart")) return true;
  if (EqualIgnoringAsciiCase(name, "Null")) return false;
  RaiseUnknownEngine("RecordCompression", name);
}

// Every record as a segment of a heap, compressed or as it is.
//
// docs/format/record_format.md draws the segments. A record that outgrows its block leaves a
// forwarder in its place and so keeps its number.
class TnxVariableRecordEngine final : public ChainedRecordEngine, private TnxHeapHeaderHandler {
 public:
  static void CheckValidDescriptor(TnxBaseTableDescriptor& table) {
    const TnxHeapRecordDescriptor& descriptor =
        HeapRecordDescriptor(*table.RecordDescriptor(),
                             "Record descriptor must be a TnxHeapRecordDescriptor is required");
    TnxCachedHeapEngine::CheckValidDescriptor(*descriptor.HeapDescriptor());
    // A record is never split over segments, so one block must have room for the flag byte and the
    // whole record. With a record length of 1000, the block size must suit a segment of 1001
    // bytes.
    EnsureBlockSize(table,
                    TnxNonfragmentingBlockHeapEngine::BlockSizeFor(
                        1 + table.FieldsDescriptor().RecordLength(), data_block::kHeaderSize));
  }

  TnxVariableRecordEngine(const TnxHeapRecordDescriptor& descriptor, BlockAccessList files,
                          uint16_t section);

  RefNr AddRecord(TnxBaseTransaction& transaction, const std::byte* record) override;
  void DeleteRecord(TnxBaseTransaction& transaction, RefNr ref) override;
  void UpdateRecord(TnxBaseTransaction& transaction, RefNr ref, const std::byte* record,
                    std::byte* old_record) override;
  const std::byte* ReadRecord(const TnxBaseTransaction* transaction, RefNr ref,
                              std::byte* buffer) const override;
  void ReadRecords(const TnxBaseTransaction* transaction, RecordBatch& batch) const override;

  // Files of the first format don't say who owns a block, so there is no owner to look for and the
  // answer is 0.
  int32_t GetRecoverID() const override { return names_owners_ ? heap_.ID() : 0; }
  TnxRecordIteratorResult RecoverIterate(Bytes block, TnxBlockNumber number,
                                         TnxRecordIterator iterator) const override;
  void ReplaceAllRecords(TnxBaseTransaction& transaction,
                         FunctionRef<ErrorCode(std::byte* record)> callback) override;
  void Rollback(const TnxBaseTransaction& transaction) override { heap_.Rollback(transaction); }

 private:
  Bytes ReadDataBlock(const TnxBaseTransaction* transaction, RefNr ref) const override {
    return heap_.ReadBlockHeap(transaction, RefBlock(ref));
  }
  MutableBytes DirtyDataBlock(TnxBaseTransaction& transaction, RefNr ref) override {
    return heap_.DirtyBlockHeap(transaction, RefBlock(ref));
  }
  uint32_t RecordsIn(Bytes block) const override;
  bool CountsRight(Bytes block) const override {
    return heap_.BlockHeap().CountSegments(block) == heap_.BlockHeap().SegmentCount(block);
  }
  // Gives 0 when the block has no further record, which is how the loop in RecordsIn ends.
  uint32_t NextPlace(const Position& from, bool forward) const override {
    return NextSegment(from, forward).number;
  }
  const std::byte* RecordAt(const TnxBaseTransaction* transaction, const Position& at,
                            std::byte* buffer) const override {
    return Read(transaction, heap_.BlockHeap().GetSegment(at.block, at.place), buffer);
  }
  void AddToBatch(const TnxBaseTransaction* transaction, Position from, bool forward,
                  RecordBatch& batch) const override;

  // The heap calls this for a block it has added, as it got this object for its handler. Walks
  // follow the chain, so a block left out of it would hide its records from them.
  void DataBlockAdded(TnxBaseTransaction& transaction, TnxBlockNumber number,
                      MutableBytes block) override {
    AppendToChain(transaction, number, block);
  }

  using Segment = TnxNonfragmentingBlockHeapEngine::Segment;
  Segment NextSegment(const Position& from, bool forward) const;
  void CheckExists(Bytes block, RefNr ref) const;
  MutableBytes DirtyRecord(TnxBaseTransaction& transaction, RefNr ref);
  // Without compression a record is read where it lies in its block, so the batch needs no buffer
  // of its own for it.
  std::byte* BufferIn(RecordBatch& batch, uint32_t index) const {
    return compressed_ ? batch.Buffer(index) : nullptr;
  }
  Bytes MovedContent(const TnxBaseTransaction* transaction, Bytes forwarder) const;
  void FreeMovedContent(TnxBaseTransaction& transaction, Bytes segment);
  const std::byte* Read(const TnxBaseTransaction* transaction, Bytes segment,
                        std::byte* buffer) const;
  const std::byte* Decode(Bytes segment, std::byte* buffer) const;
  void DecodeBeginning(Bytes segment, std::byte* buffer) const;
  // The result points into encoded_, so it holds only until the next call. Copy it into its
  // segment before encoding anything else.
  Bytes Encode(const std::byte* record);

  const RecordLayout layout_;
  const bool compressed_;
  const bool names_owners_;  // the file says who owns a block
  TnxCachedHeapEngine heap_;
  std::vector<std::byte> encoded_;  // the record being written
};

// The heap leaves room for the header of a data block and reports new blocks to this object. The
// buffer holds the flag byte and the longest content, padding included: 61 bytes for a record
// length of 60, but 10 for a record length of 4.
TnxVariableRecordEngine::TnxVariableRecordEngine(const TnxHeapRecordDescriptor& descriptor,
                                                 BlockAccessList files, uint16_t section)
    : ChainedRecordEngine(descriptor, files, section, kDataBlock),
      layout_(descriptor.Fields()->Layout()),
      compressed_(IsCompressed(descriptor.RecordCompressionDescriptor())),
      names_owners_(file_.File().HeaderSignature() != table_header::kFormat1),
      heap_(*descriptor.HeapDescriptor(), file_, data_block::kHeaderSize,
            static_cast<uint16_t>(section + kFirstManagementBlock), this),
      encoded_(1 + std::max<size_t>(RecordLength(), kMinContent)) {}

// The segment for a record.
Bytes TnxVariableRecordEngine::Encode(const std::byte* record) {
  std::byte* const content = &encoded_[1];
  unsigned flags = compressed_ ? 0 : kRaw;
  size_t size = RecordLength();
  if (compressed_) {
    size = CompressRecord(layout_, record, content);
  } else {
    std::copy_n(record, size, content);
  }
  // The padding counts its own last byte. Content of 5 bytes gets four more, 0 0 0 4, and the
  // segment is 10 bytes long; content of 8 bytes gets the single byte 1.
  if (size < kMinContent) {
    flags |= kPadded;
    std::fill(content + size, content + kMinContent, std::byte{0});
    content[kMinContent - 1] = static_cast<std::byte>(kMinContent - size);
    size = kMinContent;
  }
  encoded_[0] = static_cast<std::byte>(flags);
  return Bytes(encoded_).first(1 + size);
}

// The record in place or in the buffer; null when it isn't whole.
const std::byte* TnxVariableRecordEngine::Decode(Bytes segment, std::byte* buffer) const {
  if (segment.size() < kForwarderSize) return nullptr;
  Bytes content = segment.subspan(1);
  // Tested before compression, so a raw segment is readable in either kind of table. The result
  // points into the block, not the buffer. Padding needs no removal here, because the record
  // length tells where the record ends.
  if (Has(segment, kRaw)) return content.size() >= RecordLength() ? content.data() : nullptr;
  if (!compressed_) return nullptr;
  // The last byte says how much to drop: 9 bytes ending in 4 leave 5. The count is limited to the
  // size there is, so a damaged byte can at worst leave empty content.
  if (Has(segment, kPadded))
    content = content.first(content.size() -
                            std::min<size_t>(content.size(), Load<uint8_t>(&content.back())));
  return DecompressRecord(layout_, content, buffer) ? buffer : nullptr;
}

// Of a record that isn't whole: the fields before the damage. The null flags stand at the end of a
// record that isn't compressed, so there a field counts as far as it has bytes.
void TnxVariableRecordEngine::DecodeBeginning(Bytes segment, std::byte* buffer) const {
  if (!Has(segment, kRaw)) return;  // decoding has left them in the buffer
  // Puts the buffer into a defined state first, as fields that are not reached below keep what
  // this writes.
  layout_.InitRecord(buffer);
  const Bytes content = segment.subspan(1);
  for (const FieldSlot& field : layout_.fields) {
    // A field counts only when all its bytes are there. With 42 bytes of content, a field of 4
    // bytes at offset 40 would end at 44 and becomes null. A field that was null in the record
    // comes back as a value, since its flag isn't consulted.
    const bool there = field.offset + field.shape.length <= content.size();
    if (there) std::ranges::copy(field.Value(content.data()), buffer + field.offset);
    field.SetNull(buffer, !there);
  }
}

// The moved content of a record. It is never another forwarder: when moved content changes, it is
// written anew.
Bytes TnxVariableRecordEngine::MovedContent(const TnxBaseTransaction* transaction,
                                            Bytes forwarder) const {
  const Bytes moved = heap_.GetSegment(transaction, ForwardedTo(forwarder));
  // Both tests matter: a reference to an ordinary record or to a second forwarder is refused, so a
  // damaged reference can't lead to a foreign record or round in a circle. The returned segment
  // still has its flag byte, as Decode expects.
  if (!Has(moved, kMoved) || Has(moved, kForwarder))
    throw EnxServerException(ErrorCode::kInvalidRecordReference);
  return moved;
}

void TnxVariableRecordEngine::FreeMovedContent(TnxBaseTransaction& transaction, Bytes segment) {
  // Does nothing for a record that lies in its own segment, so deleting and updating can call this
  // without asking.
  if (!Has(segment, kForwarder)) return;
  // Called for its check alone: it throws before a segment that isn't moved content could be
  // freed.
  MovedContent(&transaction, segment);
  heap_.FreeSegment(transaction, ForwardedTo(segment));
}

const std::byte* TnxVariableRecordEngine::Read(const TnxBaseTransaction* transaction, Bytes segment,
                                               std::byte* buffer) const {
  // Compressed content has to be unpacked somewhere. Without a buffer the answer is null rather
  // than an error, and a forwarder isn't even followed.
  if (compressed_ && buffer == nullptr) return nullptr;
  if (Has(segment, kForwarder)) segment = MovedContent(transaction, segment);
  if (const std::byte* record = Decode(segment, buffer)) return record;
  if (!compressed_ && !Has(segment, kRaw))
    throw EnxServerException(ErrorCode::kNotSupported,
                             "DecompressRecord is not supported by TnxNullRecordCompressionEngine");
  throw EnxServerException(ErrorCode::kCorruptFile);
}

const std::byte* TnxVariableRecordEngine::ReadRecord(const TnxBaseTransaction* transaction,
                                                     RefNr ref, std::byte* buffer) const {
  const Bytes block = ReadDataBlock(transaction, ref);
  CheckExists(block, ref);
  const Bytes segment = heap_.BlockHeap().GetSegment(block, RefPlace(ref));
  if (Has(segment, kMoved)) RaiseDeleted(ref);  // its number has gone to a moved content
  return Read(transaction, segment, buffer);
}

void TnxVariableRecordEngine::ReadRecords(const TnxBaseTransaction* transaction,
                                          RecordBatch& batch) const {
  for (uint32_t i = 0; i < batch.Count(); ++i)
    batch.SetRecord(i, ReadRecord(transaction, batch.Refs()[i], BufferIn(batch, i)));
}

void TnxVariableRecordEngine::CheckExists(Bytes block, RefNr ref) const {
  // Place 0 is what walks use for "no segment", so it isn't reported as a deleted record here.
  if (RefPlace(ref) != 0 && !heap_.BlockHeap().IsLive(block, RefPlace(ref))) RaiseDeleted(ref);
}

// Returns a record's own segment for change. The number of a moved content isn't accepted.
MutableBytes TnxVariableRecordEngine::DirtyRecord(TnxBaseTransaction& transaction, RefNr ref) {
  const MutableBytes block = DirtyDataBlock(transaction, ref);
  CheckExists(block, ref);
  const MutableBytes segment = heap_.BlockHeap().GetSegment(block, RefPlace(ref));
  // Reading reports such a number as a deleted record, while a change is refused as an invalid
  // reference. Changing the segment through this number would bypass the forwarder that owns it.
  if (Has(segment, kMoved)) throw EnxServerException(ErrorCode::kInvalidRecordReference);
  return segment;
}

RefNr TnxVariableRecordEngine::AddRecord(TnxBaseTransaction& transaction, const std::byte* record) {
  const Bytes encoded = Encode(record);
  const auto [ref, segment] =
      heap_.AllocSegment(transaction, static_cast<uint32_t>(encoded.size()));
  std::ranges::copy(encoded, segment.begin());
  // Comes last, so an allocation that throws leaves the count as it was.
  Add<uint32_t>(DirtySection(transaction), record_header::kRecordCount, 1);
  return ref;
}

void TnxVariableRecordEngine::DeleteRecord(TnxBaseTransaction& transaction, RefNr ref) {
  // The moved content goes first, because its number stands only in the forwarder, which the next
  // step frees.
  FreeMovedContent(transaction, DirtyRecord(transaction, ref));
  heap_.FreeSegment(transaction, ref);
  Add<uint32_t>(DirtySection(transaction), record_header::kRecordCount, -1);
}

void TnxVariableRecordEngine::UpdateRecord(TnxBaseTransaction& transaction, RefNr ref,
                                           const std::byte* record, std::byte* old_record) {
  const Bytes old = DirtyRecord(transaction, ref);
  // The segment must be large enough to become a forwarder, since that is what is left here when
  // the new content doesn't fit.
  if (old.size() < kForwarderSize) throw EnxServerException(ErrorCode::kCorruptFile);
  if (old_record != nullptr) {
    // Must come before the moved content is freed. A raw record is returned where it lies and
    // still has to be copied; a compressed one has been unpacked into old_record already.
    const std::byte* found = Read(&transaction, old, old_record);
    if (found != old_record) std::copy_n(found, RecordLength(), old_record);
  }
  FreeMovedContent(transaction, old);

  const Bytes encoded = Encode(record);
  const auto size = static_cast<uint32_t>(encoded.size());
  // A number of 0 means that the block has no room for the new size. Otherwise the copy also
  // overwrites the flag byte, so a record that had a forwarder is back in its own segment.
  const auto [kept, segment] = heap_.ReAllocSegment(transaction, ref, size);
  if (kept != 0) {
    std::ranges::copy(encoded, segment.begin());
    return;
  }
  // The content is placed before the forwarder is written, because the forwarder needs its number.
  const auto [moved, content] = heap_.AllocSegment(transaction, size);
  std::ranges::copy(encoded, content.begin());
  // Added to the flags, not put in their place, as Decode still needs the others: a raw record's
  // flag byte goes from 2 to 3.
  content[0] |= std::byte{kMoved};
  // The segment already had at least this size, so this never asks for more room and the result
  // isn't tested.
  const MutableBytes forwarder = heap_.ReAllocSegment(transaction, ref, kForwarderSize).bytes;
  forwarder[0] = std::byte{kForwarder};
  Store<RefNr>(forwarder, 1, moved);
}

void TnxVariableRecordEngine::ReplaceAllRecords(TnxBaseTransaction&,
                                                FunctionRef<ErrorCode(std::byte*)>) {
  throw EnxServerException(ErrorCode::kNotSupported,
                           "ReplaceAllRecords is not supported by TnxVariableRecordEngine");
}

// The next segment that belongs to its own record, and doesn't hold content that has moved here.
TnxVariableRecordEngine::Segment TnxVariableRecordEngine::NextSegment(const Position& from,
                                                                      bool forward) const {
  const TnxNonfragmentingBlockHeapEngine& segments = heap_.BlockHeap();
  // Place 0 stands for "before the first" going forward and "behind the last" going backward,
  // hence the largest number as the start there. Forwarders are not skipped, since they stand for
  // their records.
  Segment segment{forward || from.place != 0 ? from.place : UINT32_MAX, {}};
  do {
    segment = forward ? segments.GetNextSegment(from.block, segment.number)
                      : segments.GetPrevSegment(from.block, segment.number);
  } while (Has(segment.bytes, kMoved));
  return segment;
}

void TnxVariableRecordEngine::AddToBatch(const TnxBaseTransaction* transaction, Position from,
                                         bool forward, RecordBatch& batch) const {
  while (batch.Room() != 0) {
    const Segment segment = NextSegment(from, forward);
    if (segment.number == 0) break;
    // Moves on before Ref is taken, so that the reference names the segment just found. The
    // position is a copy, and the caller's own doesn't change.
    from.place = segment.number;
    batch.Add(from.Ref(), Read(transaction, segment.bytes, BufferIn(batch, batch.Count())));
  }
}

uint32_t TnxVariableRecordEngine::RecordsIn(Bytes block) const {
  uint32_t count = 0;
  // A block with two records in place, one forwarder and four moved contents counts 3.
  for (Position at{.block = block}; (at.place = NextPlace(at, /*forward=*/true)) != 0;) ++count;
  return count;
}

TnxRecordIteratorResult TnxVariableRecordEngine::RecoverIterate(Bytes block, TnxBlockNumber number,
                                                                TnxRecordIterator iterator) const {
  using enum TnxRecordIteratorResult;
  const TnxNonfragmentingBlockHeapEngine& segments = heap_.BlockHeap();
  // Recovery may offer a block of any kind. One that isn't a data block is passed over without an
  // error, so that the search goes on.
  if (block.size() < file_.UsableBlockSize() || !HasSignature(block, kDataBlock.signature, number))
    return rirContinue;
  // Without owners in the file, the layout has to tell the two heaps apart: the block is skipped
  // only if it is whole with the shorter header and not with that of data blocks. A block that is
  // whole in neither way is still searched.
  if (!names_owners_ && !segments.WholeBlock(block) &&
      TnxNonfragmentingBlockHeapEngine(file_.UsableBlockSize(), block_header::kSize)
          .WholeBlock(block))
    return rirContinue;  // a block of the heap for BLOBs
  // One buffer serves all records of the block, so what the iterator gets may be overwritten by
  // the next record.
  std::vector<std::byte> buffer(RecordLength());
  for (uint32_t place = 1; place <= segments.SlotCount(block); ++place) {
    const Bytes segment = segments.FindSegment(block, place).bytes;
    // A forwarder has no content to give. The content itself comes up as a segment of the block it
    // was moved to, and following the reference as well would deliver it twice.
    if (segment.size() < kForwarderSize || Has(segment, kForwarder)) continue;
    if (!compressed_ && !Has(segment, kRaw)) continue;
    const std::byte* const record = Decode(segment, buffer.data());
    if (record == nullptr) DecodeBeginning(segment, buffer.data());
    // A whole record is passed with the number 0 and a damaged one with kCutShort; neither tells
    // the record's real number.
    const TnxRecordIteratorResult result =
        record != nullptr ? iterator(0, record) : iterator(kCutShort, buffer.data());
    if (result == rirStop) return rirStop;
  }
  return rirContinue;
}

}  // namespace

// The header declares this extern, which gives the constant external linkage although it is
// constexpr; the include must stay for that reason.
constexpr RecordEngineClass kVariableRecordEngine = {
    "Variable", kSectionSize,
    [](const TnxBaseRecordDescriptor& descriptor, BlockAccessList files,
       uint16_t section) -> std::unique_ptr<TnxBaseRecordEngine> {
      return std::make_unique<TnxVariableRecordEngine>(
          HeapRecordDescriptor(descriptor, "TnxHeapRecordDescriptor is required"), files, section);
    },
    TnxVariableRecordEngine::CheckValidDescriptor};

}  // namespace nx
