#include "engine/sql/result/distinct_rows.h"

#include <algorithm>
#include <bit>
#include <functional>
#include <utility>

#include "engine/base/locale/text_buffer.h"
#include "engine/base/value/extended.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/value/letters.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

using enum TnxFieldType;

void Append(Bytes bytes, std::string& to) {
  to.append(reinterpret_cast<const char*>(bytes.data()), bytes.size());
}

template <typename Number>
void AppendNumber(Number number, std::string& to) {
  Append(std::as_bytes(std::span(&number, 1)), to);
}

void AppendCounted(Bytes bytes, std::string& to) {
  AppendNumber(static_cast<uint32_t>(bytes.size()), to);
  Append(bytes, to);
}

// Text of a fixed length is the same with and without blanks at its end.
template <typename Character>
Bytes WithoutPadding(const FieldShape& shape, Bytes field) {
  Bytes text = FieldText(shape.type, field);
  while (shape.decimals > 0 && !text.empty() &&
         Load<Character>(text.last(sizeof(Character))) == ' ')
    text = text.first(text.size() - sizeof(Character));
  return text;
}

void AppendValue(const FieldShape& shape, Bytes field, std::string& to) {
  switch (shape.type) {
    case nxtBoolean:
      return AppendNumber(Load<uint8_t>(field) != 0, to);
    case nxtSingle:  // adding zero takes the sign from a zero
      return AppendNumber(Load<float>(field) + 0.0F, to);
    case nxtDouble:
      return AppendNumber(Load<double>(field) + 0.0, to);
    case nxtExtended:
      return AppendNumber(LoadExtended(field.data()) + 0.0, to);
    case nxtShortString:
    case nxtNullString:
      return AppendCounted(WithoutPadding<char>(shape, field), to);
    case nxtWideString:
      return AppendCounted(WithoutPadding<char16_t>(shape, field), to);
    default:
      return Append(field, to);
  }
}

constexpr size_t kCountSize = sizeof(uint32_t);
constexpr size_t kHeadSize = 2 * kCountSize;

Bytes BytesOf(std::string_view values) { return std::as_bytes(std::span(values)); }

// Takes the text away that AppendCounted has written.
Bytes TakeCounted(Bytes& from) {
  const size_t size = Load<uint32_t>(from);
  const Bytes text = from.subspan(kCountSize, size);
  from = from.subspan(kCountSize + size);
  return text;
}

void Fold(uint64_t next, uint64_t& hash) {
  hash = (std::rotl(hash, 29) ^ next) * 0x9E3779B97F4A7C15;
}

}  // namespace

DistinctRows::DistinctRows(const TnxSqlTableProxy& table)
    : table_(table), hashes_(table.Database().Cache()), entries_(table.Database().Cache()) {
  for (const TnxSqlFieldProxy& field : table.Fields()) {
    if (field.IsBlob() || !IsCharacterFieldType(field.GetType())) continue;
    const ValueOrder order(field.GetLocaleDescriptor());
    if (order.TextCollator() != nullptr)
      texts_.push_back({static_cast<size_t>(field.Number()), order});
  }
}

void DistinctRows::Read(const TnxSqlTableProxy& table, const std::byte* record) {
  current_.clear();
  hash_ = 0;
  TextBuffer buffer;
  for (const OrderedText& ordered : texts_) {
    const FieldSlot& slot = table.Fields()[ordered.column].Slot();
    std::u16string_view text;
    if (!slot.IsNull(record)) {
      const bool is_character = slot.shape.type == nxtWideChar;  // without a final zero
      const Bytes stored =
          is_character ? slot.Value(record) : FieldText(slot.shape.type, slot.Value(record));
      text = IsWideTextType(slot.shape.type)
                 ? buffer.CopyWide(stored)
                 : buffer.Decode(CodePage::For(slot.shape.code_page), stored);
      if (slot.shape.decimals > 0) text = TrimTrailingBlanks(text);
    }
    Fold(ordered.order.HashText(text), hash_);
    AppendCounted(std::as_bytes(std::span(text)), current_);
  }
  const size_t texts_end = current_.size();
  auto next_text = texts_.begin();
  for (const TnxSqlFieldProxy& field : table.Fields()) {
    if (field.IsBlob()) {
      AppendCounted(field.ReadBlobIn(record), current_);
      continue;
    }
    const FieldSlot& slot = field.Slot();
    current_.push_back(static_cast<char>(slot.IsNull(record)));
    if (next_text != texts_.end() && next_text->column == static_cast<size_t>(field.Number())) {
      ++next_text;
    } else if (!slot.IsNull(record)) {
      AppendValue(slot.shape, slot.Value(record), current_);
    }
  }
  Fold(std::hash<std::string_view>()(std::string_view(current_).substr(texts_end)), hash_);
}

bool DistinctRows::IsNew(const std::byte* record) {
  std::swap(current_, last_);
  Read(table_, record);
  const uint64_t end = end_;
  return current_ != last_ && FindOrAdd() == end;
}

void DistinctRows::Count(const std::byte* record) {
  Read(table_, record);
  const uint64_t place = FindOrAdd();
  SetCountAt(place, CountAt(place) + 1);
}

bool DistinctRows::IsCounted(const TnxSqlTableProxy& table, const std::byte* record, bool use_up) {
  Read(table, record);
  const std::optional<uint64_t> place = Find();
  if (!place || CountAt(*place) == 0) return false;
  if (use_up) SetCountAt(*place, CountAt(*place) - 1);
  return true;
}

bool DistinctRows::IsAt(uint64_t place) {
  const auto size = Load<uint32_t>(entries_.ForReading(place + kCountSize));
  if (size == current_.size() && entries_.Holds(place + kHeadSize, BytesOf(current_))) return true;
  if (texts_.empty()) return false;
  other_.resize(size);
  entries_.Read(place + kHeadSize, std::as_writable_bytes(std::span(other_)));
  Bytes rest = BytesOf(current_);
  Bytes other_rest = BytesOf(other_);
  TextBuffer text;
  TextBuffer other_text;
  return std::ranges::all_of(texts_,
                             [&](const OrderedText& ordered) {
                               return ordered.order.CompareTexts(
                                          text.CopyWide(TakeCounted(rest)),
                                          other_text.CopyWide(TakeCounted(other_rest))) == 0;
                             }) &&
         std::ranges::equal(rest, other_rest);
}

std::optional<uint64_t> DistinctRows::Find() {
  return hashes_.Find(hash_, [&](uint64_t place) { return IsAt(place); });
}

uint64_t DistinctRows::FindOrAdd() {
  const std::optional<uint64_t> known =
      hashes_.FindOrAdd(hash_, end_, [&](uint64_t place) { return IsAt(place); });
  if (known) return *known;
  Store<uint32_t>(entries_.ForWriting(end_ + kCountSize), static_cast<uint32_t>(current_.size()));
  entries_.Write(end_ + kHeadSize, BytesOf(current_));
  const uint64_t words = (kHeadSize + current_.size() + kCountSize - 1) / kCountSize;
  return std::exchange(end_, end_ + words * kCountSize);
}

uint32_t DistinctRows::CountAt(uint64_t place) {
  return Load<uint32_t>(entries_.ForReading(place));
}

void DistinctRows::SetCountAt(uint64_t place, uint32_t count) {
  Store<uint32_t>(entries_.ForWriting(place), count);
}

}  // namespace nx
