#include "engine/sql/table/distinct_rows.h"

#include <functional>
#include <utility>

#include "engine/sql/table/table_proxy.h"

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

// Bytes that are the same for two records exactly when all their values are equal.
void AppendRowIdentity(const TnxSqlTableProxy& table, const std::byte* record, std::string& to) {
  for (const TnxSqlFieldProxy& field : table.Fields()) {
    if (field.IsBlob()) {
      AppendCounted(field.ReadBlobIn(record), to);
      continue;
    }
    const FieldSlot& slot = field.Slot();
    to.push_back(static_cast<char>(slot.IsNull(record)));
    if (!slot.IsNull(record)) AppendValue(slot.shape, slot.Value(record), to);
  }
}

uint32_t HashOf(std::string_view identity) {
  return static_cast<uint32_t>(std::hash<std::string_view>()(identity));
}

}  // namespace

bool DistinctRows::IsNew(const std::byte* record) {
  std::swap(current_, last_);
  current_.clear();
  AppendRowIdentity(table_, record, current_);
  if (current_ == last_) return false;

  const uint32_t hash = HashOf(current_);
  Slot& slot = Find(current_, hash);
  last_number_ = slot.size != 0 ? slot.number : count_;
  if (slot.size != 0) return false;
  if (Memory() >= most_bytes_) {
    has_forgotten_ = true;
    return true;
  }
  slot = {hash, static_cast<uint32_t>(current_.size()), identities_.size(), count_};
  identities_ += current_;
  if (size_t{2} * ++count_ > slots_.size()) Grow();
  return true;
}

std::optional<uint32_t> DistinctRows::NumberOf(const TnxSqlTableProxy& table,
                                               const std::byte* record) {
  last_.clear();
  AppendRowIdentity(table, record, last_);
  const Slot& slot = Find(last_, HashOf(last_));
  return slot.size != 0 ? std::optional(slot.number) : std::nullopt;
}

void DistinctRows::Clear() {
  current_.clear();
  identities_.clear();
  slots_.assign(16, {});
  count_ = 0;
  has_forgotten_ = false;
}

DistinctRows::Slot& DistinctRows::Find(std::string_view identity, uint32_t hash) {
  for (size_t place = hash;; ++place) {
    Slot& slot = slots_[place & (slots_.size() - 1)];
    if (slot.size == 0) return slot;
    if (slot.hash == hash && identities_.compare(slot.offset, slot.size, identity) == 0)
      return slot;
  }
}

void DistinctRows::Grow() {
  for (const Slot& slot : std::exchange(slots_, std::vector<Slot>(2 * slots_.size()))) {
    if (slot.size != 0) Find({}, slot.hash) = slot;
  }
}

}  // namespace nx
