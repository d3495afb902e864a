/*
 * Keeps BLOBs in the segments of a heap. A BLOB's number is the reference of its root segment,
 * which holds the bytes itself while its block has room and otherwise becomes an index that leads
 * to data nodes or further indices. Writing tries HoldInRoot first; failing that, AddPieces or
 * Append stores the bytes in nodes, and SetItems puts the items into the root last. Reading goes
 * through VisitParts, which starts from the root again for each part. Renewing the scope may let
 * go of blocks, so items are copied out of a segment before that and segments are fetched again
 * after it.
 */
#include "engine/storage/table/segmented_blob_engine.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <vector>

#include "engine/base/bisect.h"
#include "engine/base/locale/code_page.h"
#include "engine/base/value/native_value.h"
#include "engine/dictionary/descriptor/storage_descriptors.h"
#include "engine/storage/table/heap_engine.h"

namespace nx {
namespace {

constexpr uint8_t kSectionSize = 4;  // the heap's first management block

// The first byte of a segment.
enum SegmentType : uint8_t {
  // These values are stored in the file, so their order must not change. kEmpty is 0, which lets
  // MakeBlob begin with nothing but zeros.
  kEmpty,
  kAnsiFile,
  kAnsiLink,
  kShort,  // the last byte tells how many bytes count
  kData,
  kIndex,  // items, see below
  kFile,
  kLink,
  kUnknown,  // this and whatever comes behind
};

// The root is never smaller, so that it can always become a short BLOB or an index of one item.
constexpr uint32_t kMinRootSize = 13;
// A short BLOB fills the 13 bytes of the smallest root: the type at 0, up to 11 bytes of content
// from 1, and their number at 12.
constexpr uint32_t kMaxShortLength = 11;
constexpr size_t kShortLength = 12;

// Leads from an index to the node with the next bytes of the BLOB, which may be an index too.
struct Item {
  RefNr node;
  uint32_t end;  // of its bytes, counted from the BLOB's beginning
};
// 8 bytes for the node's reference and 4 for the end. With the type byte, an index of one item
// takes exactly kMinRootSize.
constexpr size_t kItemSize = 12;
constexpr size_t kItemEnd = 8;

// More than any BLOB needs: an index has hundreds of items.
constexpr int kMaxDepth = 16;

// A long BLOB is read and written over in parts of this size, each in a scope of its own.
constexpr uint32_t kPart = 1 << 16;

// Tables of older engines keep names as 8-bit text.
constexpr int32_t kFirstVersionWithWideNames = 30000;

// Maps an empty segment and every type from kUnknown on to kUnknown, so callers have just one
// value for what they can't read.
SegmentType TypeOf(Bytes segment) {
  return segment.empty() ? kUnknown : std::min(Load<SegmentType>(segment), kUnknown);
}

// The number of items isn't stored but follows from the segment's size: 37 bytes hold (37 - 1) /
// 12 = 3 items. So an index must be given exactly the size its items need. The segment must not be
// empty, or the subtraction wraps around.
size_t ItemCount(Bytes index) { return (index.size() - 1) / kItemSize; }

Item LoadItem(Bytes index, size_t number) {
  const Bytes item = index.subspan(1 + number * kItemSize, kItemSize);
  return {Load<RefNr>(item), Load<uint32_t>(item, kItemEnd)};
}

// Needs 1 + 12 * items.size() bytes and doesn't touch any behind them.
void StoreIndex(MutableBytes index, std::span<const Item> items) {
  index[0] = std::byte{kIndex};
  for (size_t i = 0; i < items.size(); ++i) {
    Store<RefNr>(index, 1 + i * kItemSize, items[i].node);
    Store<uint32_t>(index, 1 + i * kItemSize + kItemEnd, items[i].end);
  }
}

std::string LoadName(Bytes stored, bool wide) {
  if (!wide) return FromAnsi(AnsiText(FieldText(TnxFieldType::nxtNullString, stored)));
  const Bytes text = FieldText(TnxFieldType::nxtWideString, stored);
  std::u16string name(text.size() / sizeof(char16_t), u'\0');
  // Copies the bytes because the text behind the type byte needn't be aligned for char16_t.
  std::memcpy(name.data(), text.data(), name.size() * sizeof(char16_t));
  return ToUtf8(name);
}

// An item stores just its end, so the last one begins where the one before it ends. With the ends
// 100 and 250 it begins at 100; a single item begins at `begin`.
uint32_t BeginOfLast(std::span<const Item> items, uint32_t begin) {
  return items.size() > 1 ? items[items.size() - 2].end : begin;
}

// Three items want 37 bytes. Base and granularity describe sizes of 1 + 12 * n, so that a smaller
// segment than wanted still holds whole items. Callers take the number from ItemCount of what they
// got and put the rest elsewhere.
TnxCachedHeapEngine::Sizes IndexSize(size_t item_count, uint32_t minimum) {
  return {.wanted = 1 + item_count * kItemSize,
          .minimum = minimum,
          .base = 1,
          .granularity = kItemSize,
          .whole_only = true};
}

// Both ways in, the check and the creation of the engine, come through here with messages of their
// own. The reference returned belongs to the caller's descriptor.
const TnxHeapBlobDescriptor& HeapBlobDescriptor(const TnxBaseBlobDescriptor& descriptor,
                                                std::string_view message) {
  const auto* found = dynamic_cast<const TnxHeapBlobDescriptor*>(&descriptor);
  if (found == nullptr) throw EnxServerException(ErrorCode::kInvalidDescriptor, message);
  if (found->HeapDescriptor() == nullptr)
    throw EnxServerException(ErrorCode::kInvalidDescriptor, "A HeapDescriptor is required");
  return *found;
}

// Every BLOB as one segment of a heap or, when it is too long for that, as a tree of them.
//
// docs/format/record_format.md draws the segments. The BLOB's number is the reference of its root,
// which stays where it is; all other segments may move when they grow.
class TnxSegmentedBlobEngine final : public TnxBaseBlobEngine {
 public:
  TnxSegmentedBlobEngine(const TnxHeapBlobDescriptor& descriptor, BlockAccessList files,
                         uint16_t section);

  static void CheckValidDescriptor(const TnxBaseBlobDescriptor& descriptor) {
    TnxCachedHeapEngine::CheckValidDescriptor(
        *HeapBlobDescriptor(descriptor,
                            "Blob descriptor must be a TnxHeapBlobDescriptor is required")
             .HeapDescriptor());
  }

  RefNr MakeBlob(TnxBaseTransaction& transaction) override;
  RefNr MakeBlobLink(TnxBaseTransaction& transaction, std::string_view table_name,
                     RefNr table_blob) override;
  RefNr MakeFileBlob(TnxBaseTransaction& transaction, std::string_view file_name) override;
  void Remove(TnxBaseTransaction& transaction, RefNr blob, BlockScope& scope) override;
  [[nodiscard]] bool IsEmpty(const TnxBaseTransaction& transaction, RefNr blob) const override;
  void WriteStored(TnxBaseTransaction& transaction, RefNr blob, uint32_t offset, Bytes bytes,
                   BlockScope& scope) override;
  void TruncateStored(TnxBaseTransaction& transaction, RefNr blob, uint32_t length,
                      BlockScope& scope) override;
  void Rollback(const TnxBaseTransaction& transaction) override { heap_.Rollback(transaction); }

 private:
  using Items = std::vector<Item>;

  std::optional<Elsewhere> FindElsewhere(const TnxBaseTransaction* transaction,
                                         RefNr blob) const override;
  uint32_t GetStoredLength(const TnxBaseTransaction* transaction, RefNr blob) const override {
    return LengthOf(heap_.GetSegment(transaction, blob));
  }
  void ReadStored(const TnxBaseTransaction* transaction, RefNr blob, uint32_t offset,
                  uint32_t length, TnxStream& stream, BlockScope& scope) const override;

  // Being noreturn, it can end a branch of a function that has to return a value, as in LengthOf.
  [[noreturn]] void RaiseDamaged() const {
    throw EnxServerException(ErrorCode::kGeneralBlobError,
                             fmt::format("{} [{}]", kStandardMessageMark, file_.FileName()));
  }
  [[nodiscard]] uint32_t LengthOf(Bytes root) const;
  [[nodiscard]] bool HasWideNames() const { return TableVersion() >= kFirstVersionWithWideNames; }
  [[nodiscard]] std::vector<std::byte> StoredName(std::string_view name) const;

  RefNr AddRoot(TnxBaseTransaction& transaction, SegmentType type, Bytes content);
  MutableBytes HoldInRoot(TnxBaseTransaction& transaction, RefNr blob, uint64_t length);
  void SetItems(TnxBaseTransaction& transaction, RefNr blob, Items items, BlockScope& scope);
  void WriteTree(TnxBaseTransaction& transaction, RefNr blob, uint32_t offset, uint32_t length,
                 Bytes bytes, BlockScope& scope);
  void TruncateTree(TnxBaseTransaction& transaction, RefNr blob, uint32_t length,
                    BlockScope& scope);

  template <typename Visit>
  void VisitParts(const TnxBaseTransaction* transaction, RefNr blob, uint32_t from, uint32_t to,
                  BlockScope& scope, const Visit& visit) const;
  // A node comes with the place in the BLOB where its bytes begin, and with its depth in the tree.
  Bytes GetNode(const TnxBaseTransaction* transaction, const Item& item, uint32_t begin) const;
  template <typename Visit>
  void VisitPieces(const TnxBaseTransaction* transaction, RefNr node, Bytes segment, uint32_t begin,
                   uint32_t from, uint32_t to, const Visit& visit, int depth = 0) const;
  Items ItemsOf(const TnxBaseTransaction& transaction, RefNr index, uint32_t begin,
                int depth) const;
  // These five renew the scope for each segment.
  Items AddPieces(TnxBaseTransaction& transaction, uint32_t begin, Bytes bytes, BlockScope& scope);
  Items PackItems(TnxBaseTransaction& transaction, std::span<const Item> items, BlockScope& scope);
  void Append(TnxBaseTransaction& transaction, Items& items, uint32_t begin, Bytes bytes,
              BlockScope& scope, int depth = 0);
  void Cut(TnxBaseTransaction& transaction, Items& items, uint32_t begin, uint32_t length,
           BlockScope& scope, int depth = 0);
  void FreeTree(TnxBaseTransaction& transaction, RefNr node, Bytes segment, uint32_t begin,
                BlockScope& scope, int depth = 0);

  TnxCachedHeapEngine heap_;
};

TnxSegmentedBlobEngine::TnxSegmentedBlobEngine(const TnxHeapBlobDescriptor& descriptor,
                                               BlockAccessList files, uint16_t section)
    : TnxBaseBlobEngine(descriptor, files),
      heap_(*descriptor.HeapDescriptor(), file_, block_header::kSize, section) {}

uint32_t TnxSegmentedBlobEngine::LengthOf(Bytes root) const {
  // This check comes first because the cases below rely on it: byte 12 exists for a short BLOB,
  // and an index has at least one item.
  if (root.size() < kMinRootSize) RaiseDamaged();
  switch (TypeOf(root)) {
    case kEmpty:
      return 0;
    case kShort:
      // The smallest root has more room than a short BLOB may use, so the length is stored. A
      // stored value above 11 is cut to 11, which keeps the bytes within the segment.
      return std::min<uint32_t>(Load<uint8_t>(root, kShortLength), kMaxShortLength);
    case kData:
      // A data segment has no length field, so its size must always be the length plus the type
      // byte.
      return static_cast<uint32_t>(root.size() - 1);
    case kIndex:
      // Ends are counted from the BLOB's beginning, so the last one is the whole length and no
      // node has to be read.
      return LoadItem(root, ItemCount(root) - 1).end;
    default:
      // Names of files and links end here too. Callers ask FindElsewhere first.
      RaiseDamaged();
  }
}

RefNr TnxSegmentedBlobEngine::AddRoot(TnxBaseTransaction& transaction, SegmentType type,
                                      Bytes content) {
  // The type byte takes one byte, so the content must be smaller than the largest segment. A root
  // can't be split at this point.
  if (content.size() >= heap_.MaxSegmentSize())
    throw EnxServerException(ErrorCode::kInvalidParameter);
  const auto [blob, root] =
      heap_.AllocSegment(transaction, static_cast<uint32_t>(1 + content.size()));
  root[0] = std::byte{type};
  std::ranges::copy(content, root.begin() + 1);
  return blob;
}

RefNr TnxSegmentedBlobEngine::MakeBlob(TnxBaseTransaction& transaction) {
  // Twelve zeros behind the type make the 13 bytes that every root needs to become a short BLOB or
  // an index later, even if its block has filled up by then.
  return AddRoot(transaction, kEmpty, std::array<std::byte, kMinRootSize - 1>{});
}

std::vector<std::byte> TnxSegmentedBlobEngine::StoredName(std::string_view name) const {
  const std::u16string wide = ToUtf16(name);
  // Both texts live in locals because `stored` only points into one of them until the return
  // statement copies the bytes.
  const AnsiText ansi = HasWideNames() ? AnsiText() : AnsiName(name);
  const Bytes stored = HasWideNames() ? std::as_bytes(std::span(wide)) : ansi.Content();
  return {stored.begin(), stored.end()};
}

// Short names are followed by zeros, so that the root can become an empty BLOB.
RefNr TnxSegmentedBlobEngine::MakeFileBlob(TnxBaseTransaction& transaction,
                                           std::string_view file_name) {
  std::vector<std::byte> name = StoredName(file_name);
  // An 8-bit name is filled up to 12 bytes, which makes 13 with the type. A wide name of three
  // characters has 6 bytes and gets 6 + 2 * (12 - 1) = 28; the result stays even, so it consists
  // of whole characters.
  if (name.size() < 12) name.resize(HasWideNames() ? name.size() + 2 * (12 - name.size() / 4) : 12);
  return AddRoot(transaction, HasWideNames() ? kFile : kAnsiFile, name);
}

RefNr TnxSegmentedBlobEngine::MakeBlobLink(TnxBaseTransaction& transaction,
                                           std::string_view table_name, RefNr table_blob) {
  // The reference comes first because it has a fixed size; the name takes up the rest of the
  // segment.
  std::vector<std::byte> link(sizeof(RefNr));
  Store<RefNr>(link, 0, table_blob);
  std::ranges::copy(StoredName(table_name), std::back_inserter(link));
  return AddRoot(transaction, HasWideNames() ? kLink : kAnsiLink, link);
}

std::optional<TnxBaseBlobEngine::Elsewhere> TnxSegmentedBlobEngine::FindElsewhere(
    const TnxBaseTransaction* transaction, RefNr blob) const {
  const Bytes root = heap_.GetSegment(transaction, blob);
  switch (const SegmentType type = TypeOf(root)) {
    case kAnsiFile:
    case kFile:
      return Elsewhere{false, LoadName(root.subspan(1), type == kFile), 0};
    case kAnsiLink:
    case kLink:
      // Makes sure that the 8 bytes of the reference are there before they are read and the name
      // is cut off behind them.
      if (root.size() < 1 + sizeof(RefNr)) RaiseDamaged();
      return Elsewhere{true, LoadName(root.subspan(1 + sizeof(RefNr)), type == kLink),
                       Load<RefNr>(root, 1)};
    default:
      // Means that the bytes are in this heap, or that the type is unknown. The latter is noticed
      // by LengthOf.
      return std::nullopt;
  }
}

// The segment that an item leads to. If that ends before the item says, it belongs to another BLOB.
Bytes TnxSegmentedBlobEngine::GetNode(const TnxBaseTransaction* transaction, const Item& item,
                                      uint32_t begin) const {
  const Bytes segment = heap_.GetSegment(transaction, item.node);
  const SegmentType type = TypeOf(segment);
  // Stays 0 for types that can't be a node, so they are refused for any item that has bytes.
  size_t end = 0;
  // A segment of 51 bytes that begins at 100 ends at 150. An item that says 151 is refused, while
  // a segment that reaches further than its item is accepted.
  if (type == kData) end = begin + segment.size() - 1;
  if (type == kIndex && ItemCount(segment) != 0)
    end = LoadItem(segment, ItemCount(segment) - 1).end;
  if (end < item.end) RaiseDamaged();
  return segment;
}

// Calls `visit` with each piece of the bytes between `from` and `to`: its segment, where in it the
// bytes begin, and the bytes.
template <typename Visit>
void TnxSegmentedBlobEngine::VisitPieces(const TnxBaseTransaction* transaction, RefNr node,
                                         Bytes segment, uint32_t begin, uint32_t from, uint32_t to,
                                         const Visit& visit, int depth) const {
  if (TypeOf(segment) == kData || TypeOf(segment) == kShort) {
    // Skips the type byte and the bytes before `from`. In a node that begins at 100, byte 120 of
    // the BLOB stands at 21.
    const size_t at = 1 + (from - begin);
    if (!Fits(at, to - from, segment.size())) RaiseDamaged();
    return visit(node, at, segment.subspan(at, to - from));
  }
  // The limit on the depth also ends the walk when damaged items lead round in a circle.
  if (TypeOf(segment) != kIndex || depth == kMaxDepth) RaiseDamaged();

  // The item with the first byte.
  size_t number = Bisect(size_t{0}, ItemCount(segment),
                         [&](size_t index) { return LoadItem(segment, index).end <= from; });
  // With the ends 100, 250 and 400 and `from` at 250, the search passes two items. The third is
  // next, and its bytes begin at 250.
  if (number > 0) begin = LoadItem(segment, number - 1).end;
  while (from < to) {
    // The index ends before the range does, although its own item promised these bytes.
    if (number == ItemCount(segment)) RaiseDamaged();
    const Item item = LoadItem(segment, number++);
    // Keeps `from - begin` from wrapping around further down, and makes sure that each round gets
    // ahead, which ends that don't ascend would prevent.
    if (begin > from || item.end <= from) RaiseDamaged();
    const uint32_t end = std::min(to, item.end);
    VisitPieces(transaction, item.node, GetNode(transaction, item, begin), begin, from, end, visit,
                depth + 1);
    from = end;
    begin = item.end;
  }
}

// The same for any part of a whole BLOB. Starts from the root again for each kPart bytes, so that
// no more blocks have to stay in memory.
template <typename Visit>
void TnxSegmentedBlobEngine::VisitParts(const TnxBaseTransaction* transaction, RefNr blob,
                                        uint32_t from, uint32_t to, BlockScope& scope,
                                        const Visit& visit) const {
  // Renews the scope only between parts, so blocks of the last part are still held on return. From
  // 10 to 150,000 the parts end at 65,546, 131,082 and 150,000.
  for (;; scope.Renew()) {
    // Adds the smaller of the two distances, so the sum can't go beyond `to` and overflow.
    const uint32_t end = from + std::min(to - from, kPart);
    VisitPieces(transaction, blob, heap_.GetSegment(transaction, blob), 0, from, end, visit);
    if (end == to) return;
    from = end;
  }
}

void TnxSegmentedBlobEngine::ReadStored(const TnxBaseTransaction* transaction, RefNr blob,
                                        uint32_t offset, uint32_t length, TnxStream& stream,
                                        BlockScope& scope) const {
  // Asking for more than there is isn't an error: the stream gets the bytes up to the end, or none
  // if `offset` lies at or behind it. Subtracting before the comparison avoids an overflow of
  // offset + length.
  const uint32_t stored = PossibleLength(transaction, blob);
  if (offset >= stored) return;
  VisitParts(transaction, blob, offset, offset + std::min(length, stored - offset), scope,
             [&](RefNr, size_t, Bytes piece) { stream.Write(piece); });
}

TnxSegmentedBlobEngine::Items TnxSegmentedBlobEngine::ItemsOf(const TnxBaseTransaction& transaction,
                                                              RefNr index, uint32_t begin,
                                                              int depth) const {
  // Copies the items, so that the caller can renew the scope and move or overwrite the index while
  // it works with them.
  const Bytes segment = heap_.GetSegment(&transaction, index);
  Items items;
  for (size_t number = 0; number < ItemCount(segment); ++number) {
    items.push_back(LoadItem(segment, number));
    // Ends must ascend strictly from `begin`. Without this an item could have no bytes, or a
    // negative number of them in the calculations of Append and Cut.
    if (items.back().end <= begin) RaiseDamaged();
    begin = items.back().end;
  }
  if (items.empty() || depth == kMaxDepth) RaiseDamaged();
  return items;
}

// Stores the bytes in new nodes, each as large as the heap allows.
TnxSegmentedBlobEngine::Items TnxSegmentedBlobEngine::AddPieces(TnxBaseTransaction& transaction,
                                                                uint32_t begin, Bytes bytes,
                                                                BlockScope& scope) {
  Items items;
  for (; !bytes.empty(); scope.Renew()) {
    // At least 2 bytes, the type and one byte of content, so that each round stores something and
    // the loop comes to its end.
    const auto [node, segment] =
        heap_.AllocSegmentEx(transaction, {.wanted = 1 + bytes.size(), .minimum = 2});
    const Bytes piece = bytes.first(segment.size() - 1);
    segment[0] = std::byte{kData};
    std::ranges::copy(piece, segment.begin() + 1);
    // Items need the end counted from the BLOB's beginning, which is why `begin` goes along with
    // the pieces.
    begin += static_cast<uint32_t>(piece.size());
    items.push_back({node, begin});
    bytes = bytes.subspan(piece.size());
  }
  return items;
}

// Moves items into indices of their own; returns the fewer items that lead to these.
TnxSegmentedBlobEngine::Items TnxSegmentedBlobEngine::PackItems(TnxBaseTransaction& transaction,
                                                                std::span<const Item> items,
                                                                BlockScope& scope) {
  Items packed;
  for (; !items.empty(); scope.Renew()) {
    // The minimum has room for one item, so each round gets ahead. The heap may give less than
    // wanted; the next round then takes the remaining items.
    const auto [node, segment] =
        heap_.AllocSegmentEx(transaction, IndexSize(items.size(), 1 + kItemSize));
    const std::span<const Item> part = items.first(ItemCount(segment));
    StoreIndex(segment, part);
    // An index reaches as far as the last item in it, so its own item takes over that end.
    packed.push_back({node, part.back().end});
    items = items.subspan(part.size());
  }
  return packed;
}

// Turns the root into an index of these items. Adds levels until the root fits into its block.
void TnxSegmentedBlobEngine::SetItems(TnxBaseTransaction& transaction, RefNr blob, Items items,
                                      BlockScope& scope) {
  while (true) {
    // The root can't move, so this gives reference 0 when its block lacks the room. 500 items
    // would need 6001 bytes; packed into a few indices they leave only a few items, and the next
    // round tries again with these.
    const auto [found, root] =
        heap_.ReAllocSegment(transaction, blob, 1 + items.size() * kItemSize);
    if (found != 0) return StoreIndex(root, items);
    items = PackItems(transaction, items, scope);
  }
}

// Makes the root hold that many bytes itself, with the old ones as far as there are any. Nothing,
// and the root as it was, when its block has no room.
MutableBytes TnxSegmentedBlobEngine::HoldInRoot(TnxBaseTransaction& transaction, RefNr blob,
                                                uint64_t length) {
  // Never less than 13 bytes. `length` has 64 bits so that adding the type byte can't wrap around.
  const MutableBytes root =
      heap_.ReAllocSegment(transaction, blob, std::max<uint64_t>(1 + length, kMinRootSize)).bytes;
  if (root.empty()) return {};
  // 0 bytes give kEmpty, 1 to 11 kShort, 12 and more kData. Five bytes couldn't be kData: the root
  // still has 13 bytes, and its size would then tell a length of 12.
  root[0] = std::byte{length > kMaxShortLength ? kData : length > 0 ? kShort : kEmpty};
  if (length <= kMaxShortLength) root[kShortLength] = static_cast<std::byte>(length);
  // For a short BLOB this includes the byte with the length at its end, which callers must leave
  // alone.
  return root.subspan(1);
}

void TnxSegmentedBlobEngine::WriteStored(TnxBaseTransaction& transaction, RefNr blob,
                                         uint32_t offset, Bytes bytes, BlockScope& scope) {
  if (FindElsewhere(&transaction, blob)) throw EnxServerException(ErrorCode::kFieldReadOnly);
  const MutableBytes root = heap_.DirtySegment(transaction, blob);
  const uint32_t length = LengthOf(root);
  // What follows relies on `offset` not lying behind `length`; a gap would expose bytes that
  // nobody wrote.
  CheckOffset(blob, offset, length);
  if (bytes.empty()) return;
  // Calculated in 64 bits: offset 4,294,967,290 and 10 bytes make 4,294,967,300, which 32 bits
  // can't hold. Taking the larger value keeps the old bytes behind the new ones.
  const uint64_t end = std::max<uint64_t>(uint64_t{offset} + bytes.size(), length);
  if (end > UINT32_MAX) throw EnxServerException(ErrorCode::kBlobTooLarge);

  // Once a BLOB is a tree, writing leaves it one. Only truncating brings the content back into the
  // root.
  if (TypeOf(root) == kIndex) return WriteTree(transaction, blob, offset, length, bytes, scope);
  const MutableBytes held = HoldInRoot(transaction, blob, end);
  if (!held.empty()) {
    std::ranges::copy(bytes, held.subspan(offset).begin());
    return;
  }
  // A tree then, in which what remains of the old content goes before the new bytes.
  std::vector<std::byte> whole;
  if (offset > 0) {
    // HoldInRoot has left the root as it was, so the old bytes can still be read. They are copied
    // before AddPieces renews the scope. Nothing behind the new bytes gets lost, since the root
    // has room for its old length and only growth leads here.
    whole.assign(root.begin() + 1, root.begin() + 1 + offset);
    whole.insert(whole.end(), bytes.begin(), bytes.end());
    bytes = whole;
  }
  // The root changes after all nodes have been written, so its items lead to finished segments.
  SetItems(transaction, blob, AddPieces(transaction, 0, bytes, scope), scope);
}

void TnxSegmentedBlobEngine::WriteTree(TnxBaseTransaction& transaction, RefNr blob, uint32_t offset,
                                       uint32_t length, Bytes bytes, BlockScope& scope) {
  // Writes over what exists first. With a length of 100, offset 90 and 30 bytes, `to` is 100: ten
  // bytes go into existing nodes, and the other twenty are appended below.
  if (offset < length) {
    const uint32_t to =
        offset + static_cast<uint32_t>(std::min<size_t>(length - offset, bytes.size()));
    VisitParts(&transaction, blob, offset, to, scope, [&](RefNr node, size_t at, Bytes piece) {
      // The pieces come in the order of the BLOB's bytes, so `bytes` can be used up from the
      // front. Their number stays the same, which is why no item changes.
      std::ranges::copy(bytes.first(piece.size()),
                        heap_.DirtySegment(transaction, node).subspan(at).begin());
      bytes = bytes.subspan(piece.size());
    });
  }
  if (bytes.empty()) return;
  // From here on, `bytes` begins exactly at the BLOB's end. Appending can move nodes, so the items
  // are changed in a copy, which SetItems then writes to the root.
  Items items = ItemsOf(transaction, blob, 0, 0);
  Append(transaction, items, 0, bytes, scope);
  SetItems(transaction, blob, std::move(items), scope);
}

// Puts as many bytes as possible into the last of the items, and adds items for the rest. `begin`
// is where the bytes of the items begin.
void TnxSegmentedBlobEngine::Append(TnxBaseTransaction& transaction, Items& items, uint32_t begin,
                                    Bytes bytes, BlockScope& scope, int depth) {
  // This reference stays valid because `items` doesn't grow before the last line. New items are
  // collected in `more` until then.
  Item& last = items.back();
  begin = BeginOfLast(items, begin);
  const Bytes old = GetNode(&transaction, last, begin);
  Items more;
  if (TypeOf(old) == kIndex) {
    // Taken before the inner call, which renews the scope; `old` isn't used after it.
    const auto old_size = static_cast<uint32_t>(old.size());
    Items inner = ItemsOf(transaction, last.node, begin, depth + 1);
    Append(transaction, inner, begin, bytes, scope, depth + 1);
    // The index may move to another block, so the item gets the new reference. It never gets
    // smaller than before; inner items that don't fit go into new indices beside it.
    const auto [node, segment] =
        heap_.ReAllocSegmentEx(transaction, last.node, IndexSize(inner.size(), old_size));
    const std::span<const Item> kept = std::span(inner).first(ItemCount(segment));
    StoreIndex(segment, kept);
    last = {node, kept.back().end};
    more = PackItems(transaction, std::span(inner).subspan(kept.size()), scope);
  } else {
    // Goes by the item and not by the segment's size: from 100 to 150 it is 51 bytes, and the new
    // ones follow at 51. A segment may reach further than its item says.
    const uint32_t old_size = 1 + last.end - begin;
    const auto [node, segment] = heap_.ReAllocSegmentEx(
        transaction, last.node, {.wanted = old_size + bytes.size(), .minimum = old_size});
    // May be empty if the node couldn't grow. Then all bytes go into new nodes.
    const Bytes taken = bytes.first(segment.size() - old_size);
    std::ranges::copy(taken, segment.begin() + old_size);
    last = {node, last.end + static_cast<uint32_t>(taken.size())};
    // `last.end` is already the new end here, and that is where the next piece begins.
    more = AddPieces(transaction, last.end, bytes.subspan(taken.size()), scope);
  }
  items.insert(items.end(), more.begin(), more.end());
}

// Gives up all bytes behind `length`. The items' bytes begin at `begin`.
void TnxSegmentedBlobEngine::Cut(TnxBaseTransaction& transaction, Items& items, uint32_t begin,
                                 uint32_t length, BlockScope& scope, int depth) {
  // Works from the back. With the ends 100, 200 and 300 and a length of 150, the third node is
  // freed and the second cut to 50 bytes; its end is then 150, which stops the loop.
  while (!items.empty() && items.back().end > length) {
    Item& last = items.back();
    const uint32_t last_begin = BeginOfLast(items, begin);
    // Checked against the old end, so this has to come before `last.end` changes.
    const Bytes segment = GetNode(&transaction, last, last_begin);
    if (last_begin >= length) {
      FreeTree(transaction, last.node, segment, last_begin, scope);
      items.pop_back();
      continue;
    }
    last.end = length;
    if (TypeOf(segment) == kIndex) {
      // `length` lies behind the beginning of this index, so at least its first item remains and
      // it never becomes empty.
      Items inner = ItemsOf(transaction, last.node, last_begin, depth + 1);
      Cut(transaction, inner, last_begin, length, scope, depth + 1);
      // A smaller size leaves the segment where it is, so `last.node` stays right. The size must
      // shrink with the items, because it tells their number.
      StoreIndex(heap_.ReAllocSegment(transaction, last.node, 1 + inner.size() * kItemSize).bytes,
                 inner);
    } else {
      heap_.ReAllocSegment(transaction, last.node, 1 + length - last_begin);
    }
  }
}

void TnxSegmentedBlobEngine::FreeTree(TnxBaseTransaction& transaction, RefNr node, Bytes segment,
                                      uint32_t begin, BlockScope& scope, int depth) {
  if (TypeOf(segment) == kIndex) {
    // The children go first, since the node is needed to find them. ItemsOf returns a copy, which
    // outlasts the renewed scopes, and GetNode refuses a segment that doesn't fit its item before
    // it is freed.
    for (const Item& item : ItemsOf(transaction, node, begin, depth)) {
      FreeTree(transaction, item.node, GetNode(&transaction, item, begin), begin, scope, depth + 1);
      begin = item.end;
    }
  }
  scope.Renew();
  heap_.FreeSegment(transaction, node);
}

void TnxSegmentedBlobEngine::TruncateStored(TnxBaseTransaction& transaction, RefNr blob,
                                            uint32_t length, BlockScope& scope) {
  const Bytes root = heap_.DirtySegment(transaction, blob);
  // A link or file name can only be truncated to 0, which turns its root into an empty BLOB. What
  // it refers to isn't touched.
  if (!FindElsewhere(&transaction, blob)) {
    const uint32_t old_length = LengthOf(root);
    CheckNewLength(blob, length, old_length);
    if (length == old_length) return;
  } else if (length != 0) {
    throw EnxServerException(ErrorCode::kFieldReadOnly);
  }
  if (TypeOf(root) == kIndex) return TruncateTree(transaction, blob, length, scope);
  // The new content is no longer than the old one, so the root must have room for it.
  if (HoldInRoot(transaction, blob, length).empty()) RaiseDamaged();
}

void TnxSegmentedBlobEngine::TruncateTree(TnxBaseTransaction& transaction, RefNr blob,
                                          uint32_t length, BlockScope& scope) {
  // Copied because HoldInRoot below overwrites the root, and with it the only stored way to the
  // nodes.
  Items items = ItemsOf(transaction, blob, 0, 0);
  Cut(transaction, items, 0, length, scope);
  if (items.size() <= 1) {
    // A single node may now fit into the root. If not, the root is unchanged and stays an index.
    MutableBytes held = HoldInRoot(transaction, blob, length);
    if (!held.empty()) {
      if (items.empty()) return;
      // Uses VisitPieces directly, since VisitParts would renew the scope while `held` points into
      // the root. The remaining node may be an index, so several pieces can come, and `held` moves
      // on with each.
      VisitPieces(&transaction, items[0].node, GetNode(&transaction, items[0], 0), 0, 0, length,
                  [&](RefNr, size_t, Bytes piece) {
                    std::ranges::copy(piece, held.begin());
                    held = held.subspan(piece.size());
                  });
      return FreeTree(transaction, items[0].node, GetNode(&transaction, items[0], 0), 0, scope);
    }
  }
  // If the root has only one item, which is an index, the index takes the root's place.
  while (items.size() == 1 && TypeOf(GetNode(&transaction, items[0], 0)) == kIndex) {
    Items inner = ItemsOf(transaction, items[0].node, 0, 1);
    // Makes room for the inner items first. If the root's block has none, the extra level stays
    // and the tree is still valid.
    if (heap_.ReAllocSegment(transaction, blob, 1 + inner.size() * kItemSize).ref == 0) break;
    // Frees the index alone and not its tree, because its children now belong to the root.
    heap_.FreeSegment(transaction, items[0].node);
    items = std::move(inner);
  }
  // Needed in any case: the root still has the old items, and the ends changed by Cut exist only
  // in the copy so far.
  SetItems(transaction, blob, std::move(items), scope);
}

void TnxSegmentedBlobEngine::Remove(TnxBaseTransaction& transaction, RefNr blob,
                                    BlockScope& scope) {
  const Bytes root = heap_.GetSegment(&transaction, blob);
  // An unknown type is left alone without an error, since it can't be told what else belongs to
  // it. Roots that aren't an index go as a single segment.
  if (TypeOf(root) != kUnknown) FreeTree(transaction, blob, root, 0, scope);
}

bool TnxSegmentedBlobEngine::IsEmpty(const TnxBaseTransaction& transaction, RefNr blob) const {
  // Goes by the type alone. That is enough because HoldInRoot sets kEmpty whenever no byte is
  // left; links and file names don't count as empty.
  return TypeOf(heap_.GetSegment(&transaction, blob)) == kEmpty;
}

}  // namespace

constexpr BlobEngineClass kSegmentedBlobEngine = {
    kDefaultEngine, kSectionSize,
    [](const TnxBaseBlobDescriptor& descriptor, BlockAccessList files,
       uint16_t section) -> std::unique_ptr<TnxBaseBlobEngine> {
      // The descriptor is checked here again, so creating the engine doesn't depend on
      // CheckValidDescriptor having been called.
      return std::make_unique<TnxSegmentedBlobEngine>(
          HeapBlobDescriptor(descriptor, "TnxHeapBlobDescriptor is required"), files, section);
    },
    TnxSegmentedBlobEngine::CheckValidDescriptor};

}  // namespace nx
