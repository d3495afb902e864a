/*
 * Chains the blocks of a BLOB by the numbers in kNext, so that the first block's number is enough
 * to find its content. Reading, writing and truncating let FindPlace walk the chain to an offset
 * and work on from there. Where a read or write stopped is remembered under a mutex, so that the
 * next part needn't start at the first block again. That place holds while the LSN in the first
 * block is the same, which is why a change anywhere in a BLOB must dirty its first block too. File
 * names and links take a single block and refuse writing.
 */
#include "engine/storage/table/simple_blob_engine.h"

#include <algorithm>
#include <mutex>

#include "engine/base/locale/code_page.h"
#include "engine/base/thread/thread_context.h"
#include "engine/dictionary/descriptor/storage_descriptors.h"
#include "engine/storage/file/transaction.h"

namespace nx {
namespace {

constexpr uint32_t kSignature = BlockSignature("NXBH");

// A block of a BLOB; kind and length stand in the first one only.
constexpr size_t kKind = 16;
constexpr size_t kNext = 17;  // kNoBlock in the last one
constexpr size_t kLength = 21;
constexpr size_t kUsed = 25;  // bytes of the content
constexpr size_t kContent = 27;

// Stored as a byte in the first block, so the order must stay. A value beyond these is treated
// like kData.
enum Kind : uint8_t { kData, kFile, kLink };

// The names in what stands for something else have their length before them, and a link's name is
// followed by the number of the other BLOB.
constexpr size_t kFileName = kContent + sizeof(uint16_t);
constexpr size_t kTableName = kContent + sizeof(uint32_t);

// Every BLOB as a chain of blocks, each full but the last; its number is that of the first one.
// docs/format/record_format.md draws them.
class TnxSimpleBlobEngine final : public TnxBaseBlobEngine {
 public:
  // The capacity is what the fields before kContent leave: of 4096 usable bytes, 4096 - 27 = 4069.
  TnxSimpleBlobEngine(const TnxBaseBlobDescriptor& descriptor, BlockAccessList files)
      : TnxBaseBlobEngine(descriptor, files), capacity_(file_.UsableBlockSize() - kContent) {}

  // An empty BLOB has a block already, so its number is settled before anything is written.
  RefNr MakeBlob(TnxBaseTransaction& transaction) override { return NewBlock(transaction).number; }
  RefNr MakeBlobLink(TnxBaseTransaction& transaction, std::string_view table_name,
                     RefNr table_blob) override;
  RefNr MakeFileBlob(TnxBaseTransaction& transaction, std::string_view file_name) override;
  void Remove(TnxBaseTransaction& transaction, RefNr blob, BlockScope& scope) override;
  [[nodiscard]] bool IsEmpty(const TnxBaseTransaction& transaction, RefNr blob) const override;
  void WriteStored(TnxBaseTransaction& transaction, RefNr blob, uint32_t offset, Bytes bytes,
                   BlockScope& scope) override;
  void TruncateStored(TnxBaseTransaction& transaction, RefNr blob, uint32_t length,
                      BlockScope& scope) override;
  // The remembered place may be in a block that the transaction had added.
  void Rollback(const TnxBaseTransaction&) override { Remember({}); }

 private:
  std::optional<Elsewhere> FindElsewhere(const TnxBaseTransaction* transaction,
                                         RefNr blob) const override;
  uint32_t GetStoredLength(const TnxBaseTransaction* transaction, RefNr blob) const override {
    return Load<uint32_t>(GetBlock(transaction, blob), kLength);
  }
  void ReadStored(const TnxBaseTransaction* transaction, RefNr blob, uint32_t offset,
                  uint32_t length, TnxStream& stream, BlockScope& scope) const override;

  TnxBlockAccess::NewBlock NewBlock(TnxBaseTransaction& transaction, Kind kind = kData,
                                    size_t end_of_content = 0);
  Bytes GetBlock(const TnxBaseTransaction* transaction, RefNr number) const;
  Bytes GetPart(const TnxBaseTransaction* transaction, RefNr blob, TnxBlockNumber number) const;
  MutableBytes DirtyPart(TnxBaseTransaction& transaction, RefNr blob, TnxBlockNumber number) {
    // Read first, for its checks: a block that isn't part of this BLOB raises an error before it
    // is marked as changed.
    GetPart(&transaction, blob, number);
    return file_.DirtyBlock(transaction, number, ID());
  }
  MutableBytes DirtyFirst(TnxBaseTransaction& transaction, RefNr blob) {
    // This also makes the cast below harmless, as a number too large for a block is refused here.
    GetBlock(&transaction, blob);
    return file_.DirtyBlock(transaction, static_cast<TnxBlockNumber>(blob), ID());
  }
  [[noreturn]] void RaiseDamaged(TnxBlockNumber number) const;
  void DeleteChain(TnxBaseTransaction& transaction, RefNr blob, TnxBlockNumber number,
                   BlockScope& scope);
  // Capped at the capacity, so that a larger count in a damaged block doesn't lead behind its end.
  [[nodiscard]] uint32_t UsedOf(Bytes block) const {
    return std::min<uint32_t>(Load<uint16_t>(block, kUsed), capacity_);
  }

  // A block of a BLOB, as long as the same transaction is the last that changed the BLOB. Every
  // change shows in the first block.
  struct Place {
    // GetBlock refuses 0 as a BLOB, so an empty Place matches none, and Remember({}) forgets.
    RefNr blob = 0;
    TnxLSN changed_by = 0;
    TnxBlockNumber number = 0;
    uint32_t begin = 0;  // of the block's bytes in the BLOB
  };
  Place FindPlace(const TnxBaseTransaction* transaction, RefNr blob, uint32_t offset,
                  BlockScope& scope) const;
  // Const and locked, since readers call it too. The lock covers just the copy; nobody walks a
  // chain while holding it.
  void Remember(const Place& place) const {
    const std::lock_guard lock(mutex_);
    last_place_ = place;
  }
  void CheckChangeable(Bytes first, RefNr blob) const;

  uint32_t capacity_;  // of a block
  // Where the last reader or writer stopped: a long BLOB is mostly taken part by part.
  mutable std::mutex mutex_;
  // There is one for the whole engine: whoever reads two long BLOBs in turns starts at the first
  // block each time.
  mutable Place last_place_;  // guarded by mutex_
};

Bytes TnxSimpleBlobEngine::GetBlock(const TnxBaseTransaction* transaction, RefNr number) const {
  if (number == 0)
    throw EnxServerException(ErrorCode::kInvalidBlobHandle,
                             fmt::format("Number is not a valid VuzovIZ BLOB number [{}, ({})]",
                                         file_.FileName(), number));
  // A BLOB number has 8 bytes, a block number 4. Without the limit, 2^32 + 5 would be cut to 5 and
  // name some other block.
  const auto block_number = static_cast<TnxBlockNumber>(std::min<uint64_t>(number, kNoBlock));
  CheckBlockNumber(file_, transaction, block_number);
  const Bytes block = file_.GetBlock(transaction, block_number, ID());
  if (!HasSignature(block, kSignature, block_number)) RaiseDamaged(block_number);
  return block;
}

// A block of this BLOB. Only the first one gives a length, so a link to that of another BLOB is
// noticed.
Bytes TnxSimpleBlobEngine::GetPart(const TnxBaseTransaction* transaction, RefNr blob,
                                   TnxBlockNumber number) const {
  const Bytes block = GetBlock(transaction, number);
  if (number != blob && Load<uint32_t>(block, kLength) != 0) RaiseDamaged(number);
  return block;
}

void TnxSimpleBlobEngine::RaiseDamaged(TnxBlockNumber number) const {
  throw EnxServerException(
      ErrorCode::kGeneralBlobError,
      fmt::format("Block just read from file is not a valid BLOB data block [{}, {}]",
                  file_.FileName(), number));
}

// Makes a block. Throws if content up to `end_of_content` doesn't fit into it.
TnxBlockAccess::NewBlock TnxSimpleBlobEngine::NewBlock(TnxBaseTransaction& transaction, Kind kind,
                                                       size_t end_of_content) {
  // Checked before the block is made, so a name that is too long leaves nothing behind. A link
  // with a name of 10 bytes ends at 31 + 10 + 8 = 49.
  if (end_of_content > file_.UsableBlockSize())
    throw EnxServerException(ErrorCode::kInvalidParameter);
  const TnxBlockAccess::NewBlock added = file_.GetNewBlock(transaction, ID(), kSignature);
  // Length and used bytes aren't set here: the callers count on zeros in a new block. MakeBlob
  // needs them for an empty BLOB, and GetPart for the later blocks of a chain.
  Store<uint8_t>(added.bytes, kKind, kind);
  Store<TnxBlockNumber>(added.bytes, kNext, kNoBlock);
  return added;
}

RefNr TnxSimpleBlobEngine::MakeFileBlob(TnxBaseTransaction& transaction,
                                        std::string_view file_name) {
  const AnsiText name = AnsiName(file_name);
  const auto [blob, block] = NewBlock(transaction, kFile, kFileName + name.Size());
  // Not 0 even if the name is empty, so IsEmpty is false for a file BLOB. The same goes for links.
  Store<uint32_t>(block, kLength, static_cast<uint32_t>(name.Size() + 1));
  Store<uint16_t>(block, kContent, static_cast<uint16_t>(name.Size()));
  std::ranges::copy(name.Content(), block.subspan(kFileName).begin());
  return blob;
}

RefNr TnxSimpleBlobEngine::MakeBlobLink(TnxBaseTransaction& transaction,
                                        std::string_view table_name, RefNr table_blob) {
  const AnsiText name = AnsiName(table_name);
  const size_t blob_position = kTableName + name.Size();
  const auto [blob, block] = NewBlock(transaction, kLink, blob_position + sizeof(RefNr));
  Store<uint32_t>(block, kLength, static_cast<uint32_t>(name.Size() + 12));
  Store<uint32_t>(block, kContent, static_cast<uint32_t>(name.Size()));
  std::ranges::copy(name.Content(), block.subspan(kTableName).begin());
  // The number stands right behind the name, without alignment; FindElsewhere finds it by the
  // name's length.
  Store<RefNr>(block, blob_position, table_blob);
  return blob;
}

std::optional<TnxBaseBlobEngine::Elsewhere> TnxSimpleBlobEngine::FindElsewhere(
    const TnxBaseTransaction* transaction, RefNr blob) const {
  const Bytes block = GetBlock(transaction, blob);
  // A length that would lead out of the block leaves the switch and ends in RaiseDamaged. Ordinary
  // content gives nullopt, which says that the BLOB is stored here.
  switch (Load<uint8_t>(block, kKind)) {
    case kFile: {
      const size_t size = Load<uint16_t>(block, kContent);
      if (!Fits(kFileName, size, block.size())) break;
      return Elsewhere{false, FromAnsi(AnsiText(block.subspan(kFileName, size))), 0};
    }
    case kLink: {
      const size_t size = Load<uint32_t>(block, kContent);
      // The 8 bytes of the number must fit in as well, not just the name.
      if (!Fits(kTableName, size + sizeof(RefNr), block.size())) break;
      return Elsewhere{true, FromAnsi(AnsiText(block.subspan(kTableName, size))),
                       Load<RefNr>(block, kTableName + size)};
    }
    default:
      return std::nullopt;
  }
  RaiseDamaged(static_cast<TnxBlockNumber>(blob));
}

// An offset at the end of the content is in the last block.
TnxSimpleBlobEngine::Place TnxSimpleBlobEngine::FindPlace(const TnxBaseTransaction* transaction,
                                                          RefNr blob, uint32_t offset,
                                                          BlockScope& scope) const {
  // Starts at the first block, whose LSN tells whether the remembered place still holds.
  Place place{blob, Load<TnxLSN>(GetBlock(transaction, blob), block_header::kLsn),
              static_cast<TnxBlockNumber>(blob)};
  {
    const std::lock_guard lock(mutex_);
    // The chain leads forward only, so a place behind the offset is of no use. Several writes of
    // one transaction share an LSN; that does no harm, as writing doesn't move the blocks before
    // it, and DeleteChain forgets the place.
    if (last_place_.blob == blob && last_place_.changed_by == place.changed_by &&
        last_place_.begin <= offset)
      place = last_place_;
  }
  for (;; scope.Renew()) {
    const Bytes block = GetPart(transaction, blob, place.number);
    const uint32_t used = UsedOf(block);
    const uint32_t position = offset - place.begin;
    const auto next = Load<TnxBlockNumber>(block, kNext);
    // With 4069 bytes in a block, offset 5000 is at position 931 of the second one. Offset 4069 is
    // at position 0 of the second block if there is one, otherwise at the end of the first, where
    // a write can append.
    if (position < used || (position == used && next == kNoBlock)) return place;
    if (used == 0) RaiseDamaged(place.number);  // would never end
    place.begin += used;
    place.number = next;
  }
}

void TnxSimpleBlobEngine::ReadStored(const TnxBaseTransaction* transaction, RefNr blob,
                                     uint32_t offset, uint32_t length, TnxStream& stream,
                                     BlockScope& scope) const {
  const uint32_t stored = PossibleLength(transaction, blob);
  if (offset >= stored) return;
  // Limits the length before adding, so the sum can't overflow: with 100 bytes stored, offset 90
  // and length 0xFFFFFFFF end at 100.
  const uint32_t end = offset + std::min(length, stored - offset);
  if (offset == end) return;
  for (Place place = FindPlace(transaction, blob, offset, scope);; scope.Renew()) {
    const Bytes block = GetPart(transaction, blob, place.number);
    const uint32_t position = offset - place.begin;
    // The position isn't beyond the used bytes: FindPlace sees to that for the first block, and in
    // the later ones it is 0.
    const uint32_t size = std::min(end - offset, UsedOf(block) - position);
    // The chain holds less than the length in the first block promises. Without this check the
    // loop would make no progress.
    if (size == 0) RaiseDamaged(place.number);
    stream.Write(block.subspan(kContent + position, size));
    offset += size;
    // Remembers the block of the last byte read, even if that was its last one; FindPlace then
    // takes one step to the next.
    if (offset == end) return Remember(place);
    place.begin = offset;
    place.number = Load<TnxBlockNumber>(block, kNext);
  }
}

// A file or link can't be written to.
void TnxSimpleBlobEngine::CheckChangeable(Bytes first, RefNr blob) const {
  if (Load<uint8_t>(first, kKind) == kFile)
    throw EnxServerException(
        ErrorCode::kFieldReadOnly,
        fmt::format("Cannot write to a file BLOB [{}, ({})]", file_.FileName(), blob));
  if (Load<uint8_t>(first, kKind) == kLink) throw EnxServerException(ErrorCode::kFieldReadOnly);
}

void TnxSimpleBlobEngine::WriteStored(TnxBaseTransaction& transaction, RefNr blob, uint32_t offset,
                                      Bytes bytes, BlockScope& scope) {
  const Bytes first = GetBlock(&transaction, blob);
  const auto length = Load<uint32_t>(first, kLength);
  // Writing inside the content keeps the length: 20 bytes at offset 50 of 200 give 200, at offset
  // 190 they give 210. The sum has 64 bits, so it can't wrap around before the comparison with the
  // limit.
  const uint64_t end = std::max<uint64_t>(uint64_t{offset} + bytes.size(), length);
  if (end > INT32_MAX) throw EnxServerException(ErrorCode::kBlobTooLarge);
  CheckChangeable(first, blob);
  CheckOffset(blob, offset, length);
  // Comes after the checks, so even an empty write to a file or link throws. It changes no block.
  if (bytes.empty()) return;

  Place place = FindPlace(&transaction, blob, offset, scope);
  // Only the first block is entered in the middle. With 4069 bytes in each, 5000 bytes at offset
  // 4000 are split into 69, 4069 and 862.
  for (uint32_t position = offset - place.begin;; position = 0) {
    const MutableBytes block = DirtyPart(transaction, blob, place.number);
    const Bytes part = bytes.first(std::min<size_t>(bytes.size(), capacity_ - position));
    std::ranges::copy(part, block.subspan(kContent + position).begin());
    // Overwriting the beginning of a block mustn't shorten it.
    const size_t used = std::max<size_t>(UsedOf(block), position + part.size());
    Store<uint16_t>(block, kUsed, static_cast<uint16_t>(used));
    bytes = bytes.subspan(part.size());
    if (bytes.empty()) break;
    // More bytes are left, so this block has just been filled to its capacity.
    place.begin += capacity_;
    place.number = Load<TnxBlockNumber>(block, kNext);
    if (place.number == kNoBlock) {
      // The old last block gets the link while its bytes are still at hand; the scope is renewed
      // after that.
      place.number = NewBlock(transaction).number;
      Store<TnxBlockNumber>(block, kNext, place.number);
    }
    scope.Renew();
  }
  // Done even if the length is the same, to put the change on record in the first block. It is
  // fetched anew because the scope has been renewed since the first look at it.
  Store<uint32_t>(DirtyFirst(transaction, blob), kLength, static_cast<uint32_t>(end));
  place.changed_by = transaction.LSN();
  Remember(place);
}

void TnxSimpleBlobEngine::TruncateStored(TnxBaseTransaction& transaction, RefNr blob,
                                         uint32_t length, BlockScope& scope) {
  const MutableBytes first = DirtyFirst(transaction, blob);
  const auto old_length = Load<uint32_t>(first, kLength);
  // Comes before the check for files and links, so setting the length they already have doesn't
  // throw.
  if (length == old_length) return;
  CheckChangeable(first, blob);
  CheckNewLength(blob, length, old_length);
  // The last use of these bytes: FindPlace renews the scope.
  Store<uint32_t>(first, kLength, length);
  // Cutting 5000 bytes to 4069 finds position 0 of the second block, which stays as an empty last
  // one. Cutting to 4500 leaves 431 bytes in it.
  const Place place = FindPlace(&transaction, blob, length, scope);
  const MutableBytes last = DirtyPart(transaction, blob, place.number);
  const auto next = Load<TnxBlockNumber>(last, kNext);
  Store<uint16_t>(last, kUsed, static_cast<uint16_t>(length - place.begin));
  Store<TnxBlockNumber>(last, kNext, kNoBlock);
  // The rest is cut off from the chain before its blocks go. If there is none, this merely forgets
  // the place.
  DeleteChain(transaction, blob, next, scope);
}

void TnxSimpleBlobEngine::DeleteChain(TnxBaseTransaction& transaction, RefNr blob,
                                      TnxBlockNumber number, BlockScope& scope) {
  // The place may be in a block deleted below, and a later change by the same transaction would
  // have the same LSN.
  Remember({});
  for (; number != kNoBlock; scope.Renew()) {
    // The link has to be read before the block is deleted.
    const auto next = Load<TnxBlockNumber>(GetPart(&transaction, blob, number), kNext);
    file_.DeleteBlock(transaction, number);
    number = next;
  }
}

void TnxSimpleBlobEngine::Remove(TnxBaseTransaction& transaction, RefNr blob, BlockScope& scope) {
  // Checks the whole number, which the cast below would cut to its lower half.
  GetBlock(&transaction, blob);
  DeleteChain(transaction, blob, static_cast<TnxBlockNumber>(blob), scope);
}

bool TnxSimpleBlobEngine::IsEmpty(const TnxBaseTransaction& transaction, RefNr blob) const {
  return GetStoredLength(&transaction, blob) == 0;
}

}  // namespace

// The last parameter for making an engine is ignored, since a BLOB is found by its number alone.
// The check of the descriptor demands nothing.
constexpr BlobEngineClass kSimpleBlobEngine = {
    "nx1xSimple", 0,
    [](const TnxBaseBlobDescriptor& descriptor, BlockAccessList files,
       uint16_t) -> std::unique_ptr<TnxBaseBlobEngine> {
      return std::make_unique<TnxSimpleBlobEngine>(descriptor, files);
    },
    [](const TnxBaseBlobDescriptor&) {}};

}  // namespace nx
