#include "engine/sql/value/value_order.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <compare>
#include <functional>

#include "engine/base/locale/collator.h"
#include "engine/base/locale/letter_order.h"
#include "engine/base/value/date_time.h"
#include "engine/base/value/decimal.h"
#include "engine/base/value/native_value.h"
#include "engine/dictionary/descriptor/locale_descriptor.h"
#include "engine/sql/value/arithmetic.h"
#include "engine/sql/value/interval.h"

namespace nx {
namespace {

using Kind = Variant::Kind;

// False for a descriptor that only names a code page, and for the locale of literals.
bool IsLocaleOfItsOwn(const TnxLocaleDescriptor* locale) {
  return locale != nullptr && locale->Locale() != 0 && !locale->ldIsDefaultStringLiteralLocale;
}

int SignOf(std::strong_ordering order) { return order < 0 ? -1 : order > 0 ? 1 : 0; }

// The double nearest to a number, so that equal numbers of different kinds give the same one.
double NearestDouble(const Variant& number) {
  constexpr int64_t kLastExact = int64_t{1} << 53;
  if (number.GetKind() == Kind::kDate) return LinearDays(number.Get<VariantDate>());
  if (number.GetKind() == Kind::kCurrency) {
    const int64_t scaled = number.Get<Currency>().scaled;
    if (scaled > kLastExact || scaled < -kLastExact) return nxBcdToDouble(number.ToDecimal());
  }
  return number.ToDouble();
}

int CompareNumberValues(const Variant& left, const Variant& right) {
  switch (CommonNumberKind(left, right)) {
    case NumberKind::kInteger:
      return CompareNumbers(left.ToInt64(), right.ToInt64());
    case NumberKind::kCurrency:
      return SignOf(ScaledAsCurrency(left) <=> ScaledAsCurrency(right));
    case NumberKind::kDecimal:
      return nxBcdCompare(left.ToDecimal(), right.ToDecimal());
    case NumberKind::kFloat:
      break;
  }
  if (left.GetKind() == Kind::kDate || right.GetKind() == Kind::kDate)
    return CompareNumbers(LinearDays(left.ToDate()), LinearDays(right.ToDate()));
  return CompareNumbers(NearestDouble(left), NearestDouble(right));
}

int CompareBytes(Bytes left, Bytes right) {
  return SignOf(
      std::lexicographical_compare_three_way(left.begin(), left.end(), right.begin(), right.end()));
}

bool NearlyEqual(const Variant& left, const Variant& right) {
  if (left.GetKind() == Kind::kDate)
    return LinearMilliseconds(left.Get<VariantDate>()) ==
           LinearMilliseconds(right.Get<VariantDate>());
  const double a = left.ToDouble();
  const double b = right.ToDouble();
  return CompareNumbers(a, b) == 0 || std::fabs(a - b) < SqlFloatTolerance;
}

uint64_t HashOfBytes(Bytes bytes) {
  return std::hash<std::string_view>()({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
}

// Lets each bit of the number change all bits of the result.
uint64_t Mixed(uint64_t bits) {
  bits = (bits ^ bits >> 32) * 0x9E3779B97F4A7C15;
  bits = (bits ^ bits >> 29) * 0xBF58476D1CE4E5B9;
  return bits ^ bits >> 32;
}

}  // namespace

bool LocalesCompatible(const TnxLocaleDescriptor* a, const TnxLocaleDescriptor* b) {
  return !IsLocaleOfItsOwn(a) || !IsLocaleOfItsOwn(b) ||
         (a->Locale() == b->Locale() && a->Flags() == b->Flags());
}

const TnxLocaleDescriptor* PickLocale(const TnxLocaleDescriptor* a, const TnxLocaleDescriptor* b) {
  return a == nullptr || (!IsLocaleOfItsOwn(a) && IsLocaleOfItsOwn(b)) ? b : a;
}

std::u16string_view TrimTrailingBlanks(std::u16string_view text) {
  return text.substr(0, text.find_last_not_of(u' ') + 1);
}

ValueOrder::ValueOrder(const TnxLocaleDescriptor* left, const TnxLocaleDescriptor* right) {
  const TnxLocaleDescriptor* locale = PickLocale(left, right);
  if (locale != nullptr && locale->Locale() != 0)
    collator_ = &Collator::For(locale->Locale(), locale->Flags());
}

int ValueOrder::CompareTexts(std::u16string_view left, std::u16string_view right) const {
  return collator_ != nullptr ? collator_->Compare(left, right) : SignOf(left <=> right);
}

int ValueOrder::CompareVariantValues(const Variant& left, const Variant& right) const {
  if (IsInteger(left) && IsInteger(right))
    return CompareNumbers(left.Get<int64_t>(), right.Get<int64_t>());
  if (left.GetKind() == Kind::kText && right.GetKind() == Kind::kText)
    return CompareTexts(left.Text(), right.Text());
  if (left.IsEmptyOrNull() || right.IsEmptyOrNull())
    return int{right.IsEmptyOrNull()} - int{left.IsEmptyOrNull()};
  if (left.GetKind() == Kind::kBytes || right.GetKind() == Kind::kBytes)
    return CompareBytes(AsBytes(left).ByteArray(), AsBytes(right).ByteArray());
  if (IsText(left) && IsText(right)) return CompareTexts(left.ToText(), right.ToText());
  return CompareNumberValues(left, right);
}

bool ValueOrder::SqlCompareValues(SqlOperator operation, const Variant& left, const Variant& right,
                                  bool trim_left, bool trim_right) const {
  if (left.IsEmptyOrNull() || right.IsEmptyOrNull()) return false;
  const Kind kind = left.GetKind();
  if (kind == Kind::kText && right.GetKind() == kind)
    return OperatorHolds(
        operation, CompareTexts(trim_left ? TrimTrailingBlanks(left.Text()) : left.Text(),
                                trim_right ? TrimTrailingBlanks(right.Text()) : right.Text()));

  const bool equal = operation == SqlOperator::kEqual;
  const bool tolerant = kind == Kind::kSingle || kind == Kind::kDouble || kind == Kind::kDate;
  if ((equal || operation >= SqlOperator::kNotEqual) && tolerant && right.GetKind() == kind)
    return NearlyEqual(left, right) == equal;
  return OperatorHolds(operation, CompareVariantValues(left, right));
}

uint64_t ValueOrder::Hash(const Variant& value) const {
  if (value.IsEmptyOrNull()) return 0;
  if (value.GetKind() == Kind::kBytes) return HashOfBytes(value.ByteArray());
  if (value.GetKind() == Kind::kText) return HashText(value.Text());
  if (value.GetKind() == Kind::kAnsiText) return HashText(value.ToText());
  const double number = NearestDouble(value);
  return number == 0 || std::isnan(number) ? 1 : Mixed(std::bit_cast<uint64_t>(number));
}

uint64_t ValueOrder::HashText(std::u16string_view text) const {
  return collator_ != nullptr ? collator_->Letters().HashOf(text)
                              : HashOfBytes(std::as_bytes(std::span(text)));
}

uint64_t ValueOrder::HashTextExactly(std::u16string_view text) const {
  return collator_ != nullptr ? HashOfBytes(collator_->SortKey(text)) : HashText(text);
}

std::optional<uint64_t> ValueOrder::HashForEqual(const Variant& value) const {
  if (value.GetKind() == Kind::kDate)
    return Mixed(static_cast<uint64_t>(LinearMilliseconds(value.Get<VariantDate>())));
  if (IsText(value) || value.GetKind() == Kind::kBytes) return Hash(value);
  // Numbers share a hash within a cell that is far wider than the tolerance. No decimal of a few
  // digits lies at the edge of a cell.
  const auto cell_of = [](double number) { return std::floor(number * 0x1p20 + 0.3712345); };
  const double number = NearestDouble(value);
  const double cell = cell_of(number - SqlFloatTolerance);
  if (!std::isfinite(cell) || cell != cell_of(number + SqlFloatTolerance)) return std::nullopt;
  return Mixed(std::bit_cast<uint64_t>(cell));
}

size_t ContentBytes(const Variant& value) {
  constexpr size_t kBlock = 48;
  if (value.GetKind() < Kind::kText) return 0;
  if (value.GetKind() == Kind::kText) return kBlock + value.Text().size() * sizeof(char16_t);
  if (value.GetKind() == Kind::kAnsiText) return kBlock + value.Ansi().Content().size();
  return kBlock + (value.GetKind() == Kind::kBytes ? value.ByteArray().size() : 0);
}

}  // namespace nx
