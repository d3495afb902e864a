#include "engine/storage/file/child_headers.h"

#include <algorithm>
#include <optional>

#include "engine/base/bisect.h"
#include "engine/storage/file/block_access.h"
#include "engine/storage/file/block_format.h"
#include "engine/storage/file/header_sections.h"
#include "engine/storage/file/table_header.h"

namespace nx {
namespace {

constexpr std::string_view kSection = "SubHeaders";
constexpr uint8_t kSectionSize = 253;
constexpr uint32_t kOverflow = BlockSignature("CHOF");

struct Entry {
  int32_t id;
  TnxBlockNumber block;
};
constexpr size_t kEntrySize = 8;
constexpr size_t kOverflowCapacity = 20;

// Where a list of entries has its parts; the section and the overflow blocks differ in that alone.
struct Layout {
  size_t entries;
  size_t next;
  size_t count;
  bool wide_count;
  size_t capacity;
};
constexpr Layout kInSection{0, 248, 252, false, 31};
Layout InBlock(size_t usable) { return {24, 16, 22, true, (usable - 24) / kEntrySize}; }

[[noreturn]] void Corrupt() { throw EnxServerException(ErrorCode::kCorruptFile); }

// Reads a list from Bytes, or changes it in MutableBytes.
template <typename Span>
class List {
 public:
  List(Span bytes, const Layout& layout) : bytes_(bytes), layout_(layout) {
    if (Count() > layout.capacity) Corrupt();
  }

  [[nodiscard]] size_t Count() const {
    return layout_.wide_count ? Load<uint16_t>(bytes_, layout_.count)
                              : Load<uint8_t>(bytes_, layout_.count);
  }
  [[nodiscard]] bool Full() const { return Count() == layout_.capacity; }
  [[nodiscard]] Entry At(size_t index) const {
    const size_t place = layout_.entries + index * kEntrySize;
    return {Load<int32_t>(bytes_, place), Load<uint32_t>(bytes_, place + 4)};
  }
  [[nodiscard]] int32_t LastID() const { return Count() == 0 ? -1 : At(Count() - 1).id; }
  [[nodiscard]] TnxBlockNumber Next() const { return Load<uint32_t>(bytes_, layout_.next); }

  // The first entry that isn't below the ID.
  [[nodiscard]] size_t Position(int32_t id) const {
    return Bisect(size_t{0}, Count(), [&](size_t index) { return At(index).id < id; });
  }

  void SetNext(TnxBlockNumber next) { Store<uint32_t>(bytes_, layout_.next, next); }
  // Returns the last entry if it has to make room.
  std::optional<Entry> Insert(const Entry& entry) {
    const size_t count = Count();
    std::optional<Entry> pushed_out;
    if (Full()) pushed_out = At(count - 1);
    const size_t position = Position(entry.id);
    const size_t moved = count - position - (pushed_out ? 1 : 0);
    const size_t place = layout_.entries + position * kEntrySize;
    std::memmove(&bytes_[place + kEntrySize], &bytes_[place], moved * kEntrySize);
    Store<int32_t>(bytes_, place, entry.id);
    Store<uint32_t>(bytes_, place + 4, entry.block);
    if (pushed_out) return pushed_out;
    if (layout_.wide_count) {
      Store<uint16_t>(bytes_, layout_.count, static_cast<uint16_t>(count + 1));
    } else {
      Store<uint8_t>(bytes_, layout_.count, static_cast<uint8_t>(count + 1));
    }
    return std::nullopt;
  }

 private:
  Span bytes_;
  Layout layout_;
};

// The next list of the chain. IDs must ascend from list to list, so that a chain can't lead back
// into itself.
template <typename Span>
List<Span> OverflowList(Span block, int32_t previous_last) {
  if (Load<uint32_t>(block) != kOverflow) Corrupt();
  const List<Span> list(block, InBlock(block.size()));
  if (list.Count() == 0 || list.At(0).id <= previous_last || list.LastID() < list.At(0).id)
    Corrupt();
  return list;
}

TnxBlockNumber CheckedNext(const TnxBlockAccess& main, const TnxBaseTransaction* transaction,
                           TnxBlockNumber next) {
  if (!main.ValidBlock(transaction, next)) Corrupt();
  return next;
}

}  // namespace

TnxBlockNumber FindChildHeader(const TnxBlockAccess& main, const TnxBaseTransaction* transaction,
                               int32_t id) {
  const Bytes header = main.Header(transaction);
  const std::optional<uint16_t> section = FindSection(header, kSection, kSectionSize);
  if (!section) return kNoBlock;
  List<Bytes> list(header.subspan(*section, kSectionSize), kInSection);
  while (list.LastID() < id && list.Next() != 0) {
    const TnxBlockNumber next = CheckedNext(main, transaction, list.Next());
    list = OverflowList(main.GetBlock(transaction, next, kChildHeadersOwner), list.LastID());
  }
  const size_t position = list.Position(id);
  return position < list.Count() && list.At(position).id == id ? list.At(position).block : kNoBlock;
}

TnxBlockNumber AddChildHeader(TnxBlockAccess& main, TnxBaseTransaction& transaction, int32_t id) {
  const auto [number, header] = main.GetNewBlock(transaction, id, table_header::kFormat2);
  Store<uint16_t>(header, table_header::kSectionsEnd, static_cast<uint16_t>(header.size() - 1));

  const uint16_t section =
      main.AddHeaderSection(transaction, kSection, kSectionSize, /*reuse=*/true);
  List<MutableBytes> list(main.DirtyHeader(transaction).subspan(section, kSectionSize), kInSection);
  std::optional<Entry> carried = Entry{id, number};
  if (!list.Full() || id < list.LastID()) carried = list.Insert(*carried);
  while (carried) {
    if (list.Next() == 0) {
      const auto [overflow, block] = main.GetNewBlock(transaction, kChildHeadersOwner, kOverflow);
      list.SetNext(overflow);
      const Layout layout = InBlock(block.size());
      Store<uint16_t>(block, kOverflowCapacity, static_cast<uint16_t>(layout.capacity));
      list = List(block, layout);
    } else {
      const TnxBlockNumber next = CheckedNext(main, &transaction, list.Next());
      list = OverflowList(main.DirtyBlock(transaction, next, kChildHeadersOwner), list.LastID());
      if (list.Full() && carried->id > list.LastID()) continue;
    }
    carried = list.Insert(*carried);
  }
  return number;
}

}  // namespace nx
