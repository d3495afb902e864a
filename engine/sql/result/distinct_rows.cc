#include "engine/sql/result/distinct_rows.h"

#include <functional>
#include <utility>

#include "engine/base/locale/collator.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/value/type_rules.h"
#include "engine/sql/value/value_order.h"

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

uint64_t HashOf(std::string_view identity) { return std::hash<std::string_view>()(identity); }

Bytes BytesOf(std::string_view identity) { return std::as_bytes(std::span(identity)); }

}  // namespace

DistinctRows::DistinctRows(const TnxSqlTableProxy& table)
    : table_(table), hashes_(table.Database().Cache()), entries_(table.Database().Cache()) {
  for (const TnxSqlFieldProxy& field : table.Fields()) {
    const bool text = IsCharacterFieldType(field.GetType());
    sort_keys_.emplace_back().collator =
        ValueOrder(text ? field.GetLocaleDescriptor() : nullptr).TextCollator();
  }
}

Bytes DistinctRows::SortKeys::Of(const TnxSqlFieldProxy& field, const std::byte* record) {
  constexpr size_t kMostKnownBytes = 1 << 18;
  constexpr size_t kBytesOfEntry = 64;
  const FieldSlot& slot = field.Slot();
  spelling.clear();
  AppendValue(slot.shape, slot.Value(record), spelling);
  if (const auto found = known.find(spelling); found != known.end()) return found->second;
  if (known.size() * (slot.shape.length + kBytesOfEntry) > kMostKnownBytes) known.clear();
  const Variant text = field.GetValueIn(record);
  return known[spelling] = collator->SortKey(
             slot.shape.decimals > 0 ? TrimTrailingBlanks(text.Text()) : text.Text());
}

void DistinctRows::MakeIdentity(const TnxSqlTableProxy& table, const std::byte* record) {
  current_.clear();
  for (const TnxSqlFieldProxy& field : table.Fields()) {
    if (field.IsBlob()) {
      AppendCounted(field.ReadBlobIn(record), current_);
      continue;
    }
    const FieldSlot& slot = field.Slot();
    current_.push_back(static_cast<char>(slot.IsNull(record)));
    if (slot.IsNull(record)) continue;
    if (SortKeys& keys = sort_keys_[static_cast<size_t>(field.Number())];
        keys.collator != nullptr) {
      AppendCounted(keys.Of(field, record), current_);
    } else {
      AppendValue(slot.shape, slot.Value(record), current_);
    }
  }
}

bool DistinctRows::IsNew(const std::byte* record) {
  std::swap(current_, last_);
  MakeIdentity(table_, record);
  const uint64_t end = end_;
  return current_ != last_ && FindOrAdd() == end;
}

void DistinctRows::Count(const std::byte* record) {
  MakeIdentity(table_, record);
  const uint64_t place = FindOrAdd();
  SetCountAt(place, CountAt(place) + 1);
}

bool DistinctRows::IsCounted(const TnxSqlTableProxy& table, const std::byte* record, bool use_up) {
  MakeIdentity(table, record);
  const std::optional<uint64_t> place = Find();
  if (!place || CountAt(*place) == 0) return false;
  if (use_up) SetCountAt(*place, CountAt(*place) - 1);
  return true;
}

std::optional<uint64_t> DistinctRows::Find() {
  return hashes_.Find(HashOf(current_), [&](uint64_t place) {
    return entries_.Holds(place + kCountSize, BytesOf(current_));
  });
}

uint64_t DistinctRows::FindOrAdd() {
  const std::optional<uint64_t> known = hashes_.FindOrAdd(
      HashOf(current_), end_,
      [&](uint64_t place) { return entries_.Holds(place + kCountSize, BytesOf(current_)); });
  if (known) return *known;
  entries_.Write(end_ + kCountSize, BytesOf(current_));
  const uint64_t words = 1 + (current_.size() + kCountSize - 1) / kCountSize;
  return std::exchange(end_, end_ + words * kCountSize);
}

uint32_t DistinctRows::CountAt(uint64_t place) {
  return Load<uint32_t>(entries_.ForReading(place));
}

void DistinctRows::SetCountAt(uint64_t place, uint32_t count) {
  Store<uint32_t>(entries_.ForWriting(place), count);
}

}  // namespace nx
