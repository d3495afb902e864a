#include "engine/sql/value/scratch_values.h"

#include <bit>
#include <string>

#include "engine/base/value/decimal.h"
#include "engine/sql/value/arithmetic.h"

namespace nx {
namespace {

using Kind = Variant::Kind;

}  // namespace

void ScratchValues::Append(const Variant& value) {
  const Kind kind = IsInteger(value) ? Kind::kInt64 : value.GetKind();
  const auto append = [&](auto number) {
    cells_.Append({std::bit_cast<uint64_t>(number), static_cast<uint32_t>(kind), 0});
  };
  switch (kind) {
    case Kind::kBoolean:
      return append(uint64_t{value.Get<bool>()});
    case Kind::kInt64:
      return append(value.Get<int64_t>());
    case Kind::kUInt64:
      return append(value.Get<uint64_t>());
    case Kind::kSingle:
    case Kind::kDouble:
      return append(value.ToDouble());
    case Kind::kCurrency:
      return append(value.Get<Currency>());
    case Kind::kDate:
      return append(value.Get<VariantDate>());
    case Kind::kDecimal:
      return AppendContent(kind, value.DecimalValue().Packed());
    case Kind::kBytes:
      return AppendContent(kind, value.ByteArray());
    case Kind::kText:
      return AppendContent(kind, std::as_bytes(std::span(value.Text())));
    default:
      return Append(Variant(value.ToText()));
  }
}

void ScratchValues::AppendContent(Kind kind, Bytes content) {
  contents_.Write(contents_end_, content);
  cells_.Append(
      {contents_end_, static_cast<uint32_t>(kind), static_cast<uint32_t>(content.size())});
  contents_end_ += content.size();
}

Variant ScratchValues::Get(uint64_t number) {
  const Cell cell = cells_.Get(number);
  switch (static_cast<Kind>(cell.kind)) {
    case Kind::kBoolean:
      return Variant(cell.bits != 0);
    case Kind::kInt64:
      return Variant(std::bit_cast<int64_t>(cell.bits));
    case Kind::kUInt64:
      return Variant(cell.bits);
    case Kind::kSingle:
      return Variant(static_cast<float>(std::bit_cast<double>(cell.bits)));
    case Kind::kDouble:
      return Variant(std::bit_cast<double>(cell.bits));
    case Kind::kCurrency:
      return Variant(std::bit_cast<Currency>(cell.bits));
    case Kind::kDate:
      return Variant(std::bit_cast<VariantDate>(cell.bits));
    default:
      return ReadContent(cell);
  }
}

Variant ScratchValues::ReadContent(const Cell& cell) {
  std::u16string room((size_t{cell.size} + 1) / sizeof(char16_t), u'\0');
  const MutableBytes content = std::as_writable_bytes(std::span(room)).first(cell.size);
  contents_.Read(cell.bits, content);
  const auto kind = static_cast<Kind>(cell.kind);
  if (kind == Kind::kText) return Variant(room);
  return kind == Kind::kDecimal ? Variant(Decimal(content)) : Variant(Bytes(content));
}

bool ScratchValues::IsText(uint64_t number, std::u16string_view text) {
  const Cell cell = cells_.Get(number);
  const Bytes content = std::as_bytes(std::span(text));
  return static_cast<Kind>(cell.kind) == Kind::kText && cell.size == content.size() &&
         contents_.Holds(cell.bits, content);
}

void ScratchValues::Clear() noexcept {
  cells_.Clear();
  contents_.Clear();
  contents_end_ = 0;
}

// Values are looked up by the sum of their hash and their group. Equal values have equal hashes, so
// their sums are equal only within one group.
bool TnxSqlUniqueVariantList::Add(const Variant& value, uint32_t group) {
  if (value.GetKind() == Kind::kAnsiText) return Add(Variant(value.ToText()), group);
  const bool is_text = value.GetKind() == Kind::kText;
  const bool by_codes = is_text && order_.TextCollator() == nullptr;
  const auto is_equal = [&](uint64_t seen) {
    if (is_text && values_.IsText(seen, value.Text())) return true;
    return !by_codes && order_.CompareVariantValues(values_.Get(seen), value) == 0;
  };
  if (equals_.FindOrAdd(order_.Hash(value) + group, values_.Count(), is_equal)) return false;
  values_.Append(value);
  return true;
}

void TnxSqlUniqueVariantList::Clear() noexcept {
  values_.Clear();
  equals_.Clear();
}

}  // namespace nx
