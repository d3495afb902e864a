#include "engine/storage/rows/head_sort.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>

#include "engine/base/locale/collator.h"
#include "engine/base/locale/letter_order.h"
#include "engine/base/locale/text_buffer.h"
#include "engine/base/thread/paced_growth.h"
#include "engine/base/thread/thread_context.h"
#include "engine/storage/cache/large_vector.h"
#include "engine/storage/rows/row_order.h"

namespace nx {
namespace {

using enum TnxFieldType;
using Entries = std::span<SortEntry>;

// Up to this number, an insertion sort is quicker than a radix sort.
constexpr size_t kFewEntries = 24;
// Up to this number, the rows are probably in the processor's cache.
constexpr size_t kCachedEntries = 256;
constexpr size_t kAhead = 16;
constexpr size_t kEntriesPerLine = 4;  // of the processor's cache
constexpr uint32_t kDeepestHead = 8;
constexpr size_t kWorkBetweenChecks = size_t{1} << 12;

// `to` may be the entries' own place.
void SortByInsertion(Entries entries, SortEntry* to) {
  for (size_t i = 0; i < entries.size(); ++i) {
    const SortEntry entry = entries[i];
    size_t place = i;
    for (; place > 0 && to[place - 1].head > entry.head; --place) to[place] = to[place - 1];
    to[place] = entry;
  }
}

// Visits all entries, and checks the deadline now and then.
template <typename Visit>
void ForEachEntry(Entries entries, Visit visit) {
  for (;; CheckThreadTimeout()) {
    const size_t some = std::min(entries.size(), kWorkBetweenChecks);
    for (const SortEntry& entry : entries.first(some)) visit(entry);
    entries = entries.subspan(some);
    if (entries.empty()) return;
  }
}

void MoveEntries(Entries entries, SortEntry* to) {
  if (to != entries.data()) ForEachEntry(entries, [&](const SortEntry& entry) { *to++ = entry; });
}

// Deals the entries out by the highest bits in which their heads differ, and sorts each pile in the
// same way, back and forth between their place and `spare`. They end at `to`, which is either.
void SortByRadix(Entries entries, SortEntry* spare, SortEntry* to) {
  if (entries.size() <= kFewEntries) return SortByInsertion(entries, to);
  uint64_t different = 0;
  const uint64_t some_head = entries[0].head;
  ForEachEntry(entries, [&](const SortEntry& entry) { different |= entry.head ^ some_head; });
  if (different == 0) return MoveEntries(entries, to);

  constexpr int kMostBits = 11;
  const auto highest = static_cast<int>(std::bit_width(different));
  const int bits = std::min({highest, static_cast<int>(std::bit_width(entries.size())), kMostBits});
  const int shift = highest - bits;
  const size_t piles = size_t{1} << bits;
  const auto pile_of = [&](const SortEntry& entry) { return entry.head >> shift & (piles - 1); };

  std::array<uint32_t, (1 << kMostBits) + 1> places;
  std::fill_n(places.begin(), piles + 1, 0);
  ForEachEntry(entries, [&](const SortEntry& entry) { ++places[pile_of(entry) + 1]; });
  for (size_t pile = 1; pile < piles; ++pile) places[pile] += places[pile - 1];
  ForEachEntry(entries, [&](const SortEntry& entry) {
    SortEntry* const place = spare + places[pile_of(entry)]++;
    __builtin_prefetch(place + kEntriesPerLine, 1);
    *place = entry;
  });
  const Entries dealt(spare, entries.size());
  if (std::countr_zero(different) >= shift) return MoveEntries(dealt, to);

  // Small piles that follow each other are cheaper in one go.
  size_t unsorted = 0;
  for (size_t pile = 0, first = 0; pile < piles; first = places[pile++]) {
    if (places[pile] - first <= kFewEntries) continue;
    if (places[pile] / kWorkBetweenChecks != unsorted / kWorkBetweenChecks) CheckThreadTimeout();
    SortByInsertion(dealt.subspan(unsorted, first - unsorted), to + unsorted);
    SortByRadix(dealt.subspan(first, places[pile] - first), &entries[first], to + first);
    unsorted = places[pile];
  }
  SortByInsertion(dealt.subspan(unsorted), to + unsorted);
}

template <typename Integer>
uint64_t IntegerHead(const std::byte* field) {
  constexpr uint64_t kSign =
      std::is_signed_v<Integer> ? uint64_t{1} << (8 * sizeof(Integer) - 1) : 0;
  return Load<std::make_unsigned_t<Integer>>(field) ^ kSign;
}

// 0 and -0 are equal, and NaN comes first.
template <typename Real>
uint64_t RealHead(const std::byte* field) {
  constexpr uint64_t kSign = uint64_t{1} << 63;
  const double value = Load<Real>(field);
  if (std::isnan(value)) return 0;
  const auto bits = std::bit_cast<uint64_t>(value == 0 ? 0.0 : value);
  return (bits & kSign) != 0 ? ~bits : bits | kSign;
}

// Eight bytes of the text as a number: the piece with the given index, filled up with zeros.
template <typename Unit>
uint64_t CodesHead(Bytes text, uint32_t depth, bool fold) {
  uint64_t head = 0;
  for (size_t i = 8 * size_t{depth}; i < 8 * size_t{depth} + 8; i += sizeof(Unit)) {
    const char16_t unit = i + sizeof(Unit) <= text.size() ? Load<Unit>(text, i) : 0;
    head = head << 8 * sizeof(Unit) | (fold ? AsciiUpper(unit) : unit);
  }
  return head;
}

// The bytes that a text field has beside its characters; 0 for other types.
size_t TextOverhead(TnxFieldType type) {
  return type == nxtWideString ? 2 : type == nxtNullString || type == nxtShortString ? 1 : 0;
}

// The characters of a text field. The place of a terminator holds none.
Bytes TextOf(const KeyPart& part, const std::byte* row) {
  const SegmentOrder& order = part.order;
  const size_t terminator = order.type == nxtShortString ? 0 : TextOverhead(order.type);
  return FieldText(order.type, {row + part.offset, order.size - terminator});
}

// How many leading bytes of the field decide its value. A field that begins with the same bytes is
// equal.
size_t UsedBytes(const KeyPart& part, const std::byte* row) {
  const size_t overhead = TextOverhead(part.order.type);
  return overhead == 0 ? part.order.size : TextOf(part, row).size() + overhead;
}

// Prefetches the part of the field that most texts use.
[[gnu::always_inline]] inline void ExpectField(const KeyPart& part, const std::byte* row) {
  constexpr uint32_t kMostBytes = 48;
  __builtin_prefetch(row + part.offset);
  __builtin_prefetch(row + part.offset + std::min(part.order.size, kMostBytes) - 1);
}

class HeadSorter {
 public:
  explicit HeadSorter(size_t count) { ResizePaced(spare_, count > kFewEntries ? count : 0); }

  // Sorts by this part of the order and those behind it.
  void Sort(Entries entries, const KeyPart& part) {
    const auto has_value = [&](const SortEntry& entry) {
      return (Load<uint8_t>(entry.row + part.null_byte) & part.null_mask) == 0;
    };
    if (entries.size() < 2) return;
    // Most fields have no nulls at all, which shows while their heads are read.
    nulls_met_ = false;
    const Heads heads = ReadHeads(entries, part, 0, /*by_sort_keys=*/false);
    if (nulls_met_) {
      const bool nulls_last = part.null_order > 0;
      const auto middle =
          std::stable_partition(entries.begin(), entries.end(), [&](const SortEntry& entry) {
            Worked(1);
            return has_value(entry) == nulls_last;
          });
      const Entries first(entries.begin(), middle);
      const Entries second(middle, entries.end());
      SortByNextPart(nulls_last ? second : first, part);
      entries = nulls_last ? first : second;
    }
    SortValues(entries, part, 0, heads);
  }

 private:
  // What it means that two heads are the same.
  enum class Heads {
    kWhole,     // the values are equal
    kPart,      // the next heads go on from there
    kSortKeys,  // likewise, and they are taken from the collator's sort keys
    kLast,      // only a comparison can tell
  };

  void SortByNextPart(Entries entries, const KeyPart& part) {
    if (!part.last) Sort(entries, (&part)[1]);
  }

  void SortValues(Entries entries, const KeyPart& part, uint32_t depth, Heads heads) {
    SortByRadix(entries, spare_.data(), entries.data());
    if (heads == Heads::kWhole && part.last) return;
    size_t fetched = 0;
    for (size_t first = 0, end = 0; first < entries.size(); first = end) {
      while (end < entries.size() && entries[end].head == entries[first].head) ++end;
      Worked(end - first);
      if (end - first < 2) continue;
      for (fetched = std::max(fetched, first);
           fetched < std::min(end, first + kAhead) + kAhead && fetched < entries.size();)
        ExpectField(part, entries[fetched++].row);
      SortTies(entries.subspan(first, end - first), part, depth, heads);
    }
  }

  void SortTies(Entries entries, const KeyPart& part, uint32_t depth, Heads heads) {
    if (heads == Heads::kWhole || AllSame(entries, part)) return SortByNextPart(entries, part);
    if (heads == Heads::kLast || depth == kDeepestHead) return SortByComparing(entries, part);
    const Heads next = ReadHeads(entries, part, depth + 1, heads == Heads::kSortKeys);
    const bool begins_anew = next == Heads::kSortKeys && heads != Heads::kSortKeys;
    SortValues(entries, part, begins_anew ? 0 : depth + 1, next);
  }

  bool AllSame(Entries entries, const KeyPart& part) {
    const std::byte* first = entries[0].row + part.offset;
    const size_t size = UsedBytes(part, entries[0].row);
    for (size_t i = 1; i < entries.size(); ++i) {
      if (i % kWorkBetweenChecks == 0) CheckThreadTimeout();
      if (i + kAhead < entries.size()) ExpectField(part, entries[i + kAhead].row);
      if (std::memcmp(entries[i].row + part.offset, first, size) != 0) return false;
    }
    return true;
  }

  void SortByComparing(Entries entries, const KeyPart& part) {
    std::ranges::stable_sort(entries, [&](const SortEntry& a, const SortEntry& b) {
      Worked(1);
      return part(a.row, b.row) < 0;
    });
  }

  template <typename Head>
  void Read(Entries entries, const KeyPart& part, Head head) {
    const uint64_t flip = part.order.descending ? ~uint64_t{0} : 0;
    const size_t ahead = entries.size() > kCachedEntries ? entries.size() - kAhead : 0;
    bool nulls_met = false;
    for (size_t i = 0; i < entries.size();) {
      const size_t some = std::min(entries.size() - i, kCachedEntries);
      Worked(some);
      for (const size_t end = i + some; i < end; ++i) {
        if (i < ahead) {
          ExpectField(part, entries[i + kAhead].row);
          __builtin_prefetch(entries[i + kAhead].row + part.null_byte);
        }
        const std::byte* row = entries[i].row;
        const bool is_null = (Load<uint8_t>(row + part.null_byte) & part.null_mask) != 0;
        nulls_met |= is_null;
        entries[i].head = is_null ? 0 : head(row) ^ flip;
      }
    }
    nulls_met_ |= nulls_met;
  }

  template <uint64_t (*head)(const std::byte*)>
  Heads ReadNumbers(Entries entries, const KeyPart& part) {
    Read(entries, part, [&](const std::byte* row) { return head(row + part.offset); });
    return Heads::kWhole;
  }

  Heads ReadHeads(Entries entries, const KeyPart& part, uint32_t depth, bool by_sort_keys) {
    switch (part.order.type) {
      case nxtByte:
        return ReadNumbers<IntegerHead<uint8_t>>(entries, part);
      case nxtWord16:
        return ReadNumbers<IntegerHead<uint16_t>>(entries, part);
      case nxtWord32:
      case nxtAutoInc:
      case nxtRecRev:
        return ReadNumbers<IntegerHead<uint32_t>>(entries, part);
      case nxtInt8:
        return ReadNumbers<IntegerHead<int8_t>>(entries, part);
      case nxtInt16:
        return ReadNumbers<IntegerHead<int16_t>>(entries, part);
      case nxtInt32:
      case nxtDate:
      case nxtTime:
        return ReadNumbers<IntegerHead<int32_t>>(entries, part);
      case nxtInt64:
      case nxtCurrency:
      case nxtBCD:
        return ReadNumbers<IntegerHead<int64_t>>(entries, part);
      case nxtSingle:
        return ReadNumbers<RealHead<float>>(entries, part);
      case nxtDouble:
      case nxtDateTime:
      case nxtInterval:
        return ReadNumbers<RealHead<double>>(entries, part);
      case nxtShortString:
      case nxtNullString:
      case nxtWideString:
        if (part.order.collator == nullptr) return ReadCodes(entries, part, depth);
        if (by_sort_keys) return ReadSortKeys(entries, part, depth);
        return ReadLetters(entries, part, depth);
      default:
        Read(entries, part, [](const std::byte*) { return uint64_t{0}; });
        return Heads::kLast;
    }
  }

  Heads ReadCodes(Entries entries, const KeyPart& part, uint32_t depth) {
    const bool wide = part.order.type == nxtWideString;
    bool more = false;
    Read(entries, part, [&](const std::byte* row) {
      const Bytes text = TextOf(part, row);
      more |= text.size() > 8 * (depth + 1);
      return wide ? CodesHead<char16_t>(text, depth, part.order.fold)
                  : CodesHead<uint8_t>(text, depth, part.order.fold);
    });
    return more ? Heads::kPart : Heads::kLast;
  }

  // If a text has a character that isn't in the table of letters, all heads are made again from
  // sort keys.
  Heads ReadLetters(Entries entries, const KeyPart& part, uint32_t depth) {
    const SegmentOrder& order = part.order;
    const bool wide = order.type == nxtWideString;
    if (!wide && order.characters == nullptr) return ReadSortKeys(entries, part, 0);
    const LetterOrder& letters = order.collator->Letters();
    bool known = true;
    bool more = false;
    Read(entries, part, [&](const std::byte* row) {
      const LetterOrder::Head head =
          letters.HeadOf(TextOf(part, row), wide ? nullptr : order.characters, depth);
      known &= head.known;
      more |= head.more;
      return head.letters;
    });
    if (!known) return ReadSortKeys(entries, part, 0);
    return more ? Heads::kPart : Heads::kLast;
  }

  Heads ReadSortKeys(Entries entries, const KeyPart& part, uint32_t depth) {
    const SegmentOrder& order = part.order;
    TextBuffer buffer;
    Read(entries, part, [&](const std::byte* row) {
      const Bytes text = TextOf(part, row);
      return CodesHead<uint8_t>(
          order.collator->SortKey(order.type == nxtWideString
                                      ? buffer.CopyWide(text)
                                      : buffer.Decode(*order.code_page, text)),
          depth, false);
    });
    return Heads::kSortKeys;
  }

  void Worked(size_t rows) {
    work_ += rows;
    if (work_ < kWorkBetweenChecks) return;
    work_ = 0;
    CheckThreadTimeout();
  }

  LargeVector<SortEntry> spare_;
  size_t work_ = 0;
  bool nulls_met_ = false;
};

}  // namespace

void SortByHeads(std::span<SortEntry> entries, const RowOrder& order) {
  if (!order.Parts().empty()) HeadSorter(entries.size()).Sort(entries, order.Parts().front());
}

}  // namespace nx
