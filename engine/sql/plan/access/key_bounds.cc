#include "engine/sql/plan/access/key_bounds.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "engine/base/locale/prefix_range.h"
#include "engine/dictionary/descriptor/field_descriptor.h"
#include "engine/dictionary/descriptor/locale_descriptor.h"
#include "engine/sql/condition/comparison.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/condition/in_predicate.h"
#include "engine/sql/plan/access/key_source.h"
#include "engine/sql/value/arithmetic.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

using enum TnxFieldType;
using Kind = Variant::Kind;

template <typename T>
constexpr std::pair<int64_t, int64_t> kLimits = {std::numeric_limits<T>::min(),
                                                 std::numeric_limits<T>::max()};

std::pair<int64_t, int64_t> LimitsOf(TnxFieldType type) {
  switch (type) {
    case nxtByte:
      return kLimits<uint8_t>;
    case nxtWord16:
      return kLimits<uint16_t>;
    case nxtWord32:
      return kLimits<uint32_t>;
    case nxtInt8:
      return kLimits<int8_t>;
    case nxtInt16:
      return kLimits<int16_t>;
    case nxtInt32:
      return kLimits<int32_t>;
    default:
      return kLimits<int64_t>;
  }
}

bool IsFloat(const Variant& value) {
  return value.GetKind() == Kind::kSingle || value.GetKind() == Kind::kDouble;
}

bool IsNumber(const Variant& value) {
  return (value.GetKind() >= Kind::kInt8 && value.GetKind() <= Kind::kCurrency) ||
         value.GetKind() == Kind::kDecimal;
}

// How a factor compares its column, on the left, with its argument.
Comparer ComparerOf(const KeyFactor& key) {
  if (auto* comparison = dynamic_cast<TnxSqlCPSimple*>(&*key.factor->predicate)) {
    const Comparer& comparer = comparison->GetComparer();
    return key.argument == &*comparison->left ? comparer.Swapped() : comparer;
  }
  auto* in = dynamic_cast<TnxSqlCPIn*>(&*key.factor->predicate);
  return in != nullptr ? *in->operand->GetComparer() : Comparer();  // LIKE knows no locale
}

// Whether the texts that a factor accepts stand together in the segment. If only the comparison
// ignores case, they still do, but only where the order is that of a locale: "a" and "A" are
// neighbours there, and far apart in the order of codes.
bool KeepsTextsTogether(const KeyFactor& key, const Collator* compared_by,
                        const TnxSqlIndexSegmentInfo& segment) {
  const Collator* sorted_by = CollatorOf(segment.locale);
  if (!key.same_case && !(segment.ignore_case && key.IsEquality() && sorted_by)) return false;
  if (key.IsEquality())
    return compared_by == nullptr || (compared_by == sorted_by && segment.whole);
  if (key.operation == SqlOperator::kStartsWith) return segment.whole;
  if (compared_by != sorted_by || !segment.whole) return false;
  return sorted_by != nullptr || !segment.ignore_case;
}

// Whether the index compares texts just as the factor does. Several texts behind IN may be one key,
// as "a" and "á" are where accents don't count, so that it would be read twice.
bool DecidesTexts(const KeyFactor& key, const Collator* compared_by,
                  const TnxSqlIndexSegmentInfo& segment) {
  return segment.whole && !segment.ignore_case && compared_by == CollatorOf(segment.locale) &&
         (compared_by == nullptr || key.operation != SqlOperator::kIn);
}

bool TakesInNulls(const KeyFactor& key, const TnxSqlIndexSegmentInfo& segment) {
  if (key.IsEquality() || key.column->Descriptor().Required()) return false;
  const bool nulls_are_low =
      NullsComeFirst(segment.null_behaviour, segment.ascending) == segment.ascending;
  return segment.null_behaviour > TnxNullBehaviour::nbAsAscend || nulls_are_low != key.IsLowBound();
}

// Whether a column of this type can have such a value: truth values, bytes, GUIDs and points in
// time.
bool IsOfKind(TnxFieldType type, const Variant& value) {
  switch (type) {
    case nxtBoolean:
      return value.GetKind() == Kind::kBoolean;
    case nxtByteArray:
      return value.GetKind() == Kind::kBytes;
    case nxtGuid:
      return IsText(value);
    case nxtTime:
      return value.GetKind() == Kind::kDate && std::floor(value.ToDouble()) == 0;
    default:
      return value.GetKind() == Kind::kDate && IsDateTimeFieldType(type);
  }
}

// The node that gives the argument its value, without those around it that only pass the value on.
// Null for the list or query behind IN.
TnxSqlExprNode* ValueOf(TnxSqlNode* argument) {
  TnxSqlExprNode* node = dynamic_cast<TnxSqlSimpleExpression*>(argument);
  while (node != nullptr && node->OnlyOperand() != nullptr) node = node->OnlyOperand();
  return node;
}

bool IsAscii(std::u16string_view text) {
  return std::ranges::all_of(text, [](char16_t c) { return c > 0 && c < 0x80; });
}

}  // namespace

KeyBounds::KeyBounds(TnxSqlContext& context, const KeyFactor& key,
                     const TnxSqlIndexSegmentInfo& segment)
    : key_(key),
      argument_(ValueOf(key.argument)),
      argument_column_(argument_ ? argument_->GetFieldProxy(context) : nullptr),
      shape_(key.column->Slot().shape),
      locale_(segment.locale),
      takes_in_nulls_(TakesInNulls(key, segment)),
      whole_(segment.whole),
      field_(shape_.length) {
  if (shape_.type != nxtGuid && !IsCharacterFieldType(shape_.type)) {
    usable_ = key.same_case && key.operation != SqlOperator::kStartsWith &&
              (segment.whole || key.IsEquality());
    return;
  }
  const Comparer comparer = ComparerOf(key);
  trim_ = comparer.trim_right;
  by_codes_ = comparer.order.TextCollator() == nullptr && key.same_case;
  usable_ = shape_.type == nxtGuid
                ? key.IsEquality()
                : KeepsTextsTogether(key, comparer.order.TextCollator(), segment);
  // A text must also be compared there as the factor does it.
  whole_ = DecidesTexts(key, comparer.order.TextCollator(), segment);
  shape_.decimals = 0;
}

bool KeyBounds::AcceptsOneKey(TnxSqlContext& context) const {
  return usable_ && key_.operation == SqlOperator::kEqual && !IsFloatFieldType(shape_.type) &&
         (key_.matches_null || !IsFloatFieldType(argument_->GetType(context)));
}

std::optional<int64_t> KeyBounds::EvaluateInteger(TnxSqlContext& context) const {
  const Variant value = Argument(context);
  if (!IsInteger(value)) return std::nullopt;
  const auto [least, greatest] = LimitsOf(shape_.type);
  const auto number = value.Get<int64_t>();
  return number >= least && number <= greatest ? std::optional(number) : std::nullopt;
}

AcceptedKeys KeyBounds::For(const Variant& value) {
  if (value.IsEmptyOrNull())
    return key_.matches_null ? Between(Variant::Null(), Variant::Null())
                             : AcceptedKeys{.nothing = true};
  if (!usable_) return {};
  if (IsNumericFieldType(shape_.type)) {
    if (!IsNumber(value)) return {};
    return IsIntegerFieldType(shape_.type) && IsInteger(value) ? ForInteger(value)
                                                               : ForNumber(value);
  }
  if (IsCharacterFieldType(shape_.type)) return IsText(value) ? ForText(value) : AcceptedKeys();
  if (!IsOfKind(shape_.type, value)) return {};
  const Variant stored = Stored(value);
  // A time just before midnight is rounded to the start of the day.
  const bool rounded_up =
      shape_.type == nxtTime && !stored.IsEmpty() && value.ToDouble() - stored.ToDouble() > 0.5;
  return rounded_up ? AcceptedKeys() : Between(stored, stored);
}

AcceptedKeys KeyBounds::ForInteger(const Variant& value) const {
  const auto [least, greatest] = LimitsOf(shape_.type);
  const auto number = value.Get<int64_t>();
  if (number >= least && number <= greatest) return Between(value, value, whole_);
  return {.nothing = number < least ? !key_.IsLowBound() : !key_.IsHighBound()};
}

AcceptedKeys KeyBounds::ForNumber(const Variant& value) {
  if (!IsFloat(value) && !IsFloatFieldType(shape_.type)) {
    const Variant stored = Stored(value);
    return Between(stored, stored);
  }
  // Many integers and decimals become the same double, and "=" has a tolerance.
  const double number = value.ToDouble();
  if (!(std::abs(number) < 1e14) && !(IsFloatFieldType(shape_.type) && std::isfinite(number)))
    return {};
  const double margin = SqlFloatTolerance + std::abs(number) * 1e-14;
  return Between(Stored(Variant(number - margin)), Stored(Variant(number + margin)));
}

AcceptedKeys KeyBounds::ForText(const Variant& value) {
  Variant text = value.GetKind() == Kind::kText ? value : Variant(value.ToText());
  const bool has_blanks = text.Text().ends_with(u' ');
  // The key of a padded column has no trailing blanks.
  if (has_blanks && !trim_ && key_.column->GetDecimals() != 0)
    return {.nothing = by_codes_ && key_.IsEquality()};
  const bool trimmed = has_blanks && trim_;
  if (trimmed) text = Variant(TrimTrailingBlanks(text.Text()));
  if (!CanStore(text)) {
    if (!key_.IsEquality() || !key_.same_case) return {};
    return by_codes_ ? AcceptedKeys{.nothing = true} : AcceptedKeys{.unstorable = std::move(text)};
  }
  if (key_.operation == SqlOperator::kStartsWith) return ForPrefix(text);
  // Beyond ASCII, the bytes of a code page are ordered differently from the characters.
  const bool in_order =
      !by_codes_ || key_.IsEquality() || shape_.type == nxtWideString || IsAscii(text.Text());
  // Both values of "c IN ('a', 'a ')" lead to the same key, so the second one isn't exact.
  return in_order ? Between(text, text, whole_ && !trimmed) : AcceptedKeys();
}

bool KeyBounds::CanStore(const Variant& text) {
  const bool single = shape_.type == nxtChar || shape_.type == nxtWideChar;
  const bool certain = !single && std::ssize(text.Text()) <= shape_.units && IsAscii(text.Text());
  return certain || Stored(text) == text;
}

AcceptedKeys KeyBounds::ForPrefix(const Variant& text) {
  const auto length = static_cast<uint32_t>(text.Text().size());
  if (length == 0) return {};
  if (locale_ == nullptr || locale_->Locale() == 0)
    return {.interval = {.low = text, .high = text, .prefix_length = length}};
  if (prefix_ == text.Text()) return {.interval = of_prefix_};
  const PrefixRange range = RangeOfPrefix(locale_->Locale(), locale_->Flags(), text.Text(),
                                          static_cast<size_t>(std::max(shape_.units, 1)));
  const auto end = [](std::u16string_view one) { return one.empty() ? Variant() : Variant(one); };
  prefix_ = text.Text();
  of_prefix_ = {.low = end(range.low), .high = end(range.high)};
  return {.interval = of_prefix_};
}

AcceptedKeys KeyBounds::Between(Variant low, Variant high, bool exact) const {
  AcceptedKeys keys{.exact = exact && key_.complete && !takes_in_nulls_};
  if (!key_.IsHighBound()) keys.interval.low = std::move(low);
  if (!key_.IsLowBound()) keys.interval.high = std::move(high);
  keys.interval.low_inclusive = !exact || key_.operation != SqlOperator::kGreater;
  keys.interval.high_inclusive = !exact || key_.operation != SqlOperator::kLess;
  return keys;
}

Variant KeyBounds::Stored(const Variant& value) {
  try {
    nxVariantToField(shape_, value, field_);
    return nxFieldToVariant(shape_, field_);
  } catch (const EnxBaseException& error) {
    if (StopsOperation(error)) throw;
    return {};
  }
}

}  // namespace nx
