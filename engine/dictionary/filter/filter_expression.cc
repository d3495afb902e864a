/*
 * Decides whether a record buffer meets a compiled filter by walking a list of tests, each of
 * which names its successor for a yes and for a no. Bind has to come first: it finds each field's
 * place, family and code page in the source, and until then tests on fields answer no. A
 * comparison then picks its way by the families of its operands, reading both sides as integers,
 * reals, bytes or texts. Literals take the same path as fields but never touch the buffer.
 */
#include "engine/dictionary/filter/filter_expression.h"

#include <algorithm>

#include "engine/base/locale/letter_case.h"
#include "engine/base/locale/text_buffer.h"
#include "engine/base/value/date_time.h"
#include "engine/base/value/decimal.h"
#include "engine/base/value/extended.h"

namespace nx {

using enum TnxFieldType;

// The characters of one operand as its test compares them.
class FilterExpression::OperandText {
 public:
  // The text is cut before it is put into lower case, so partial_length counts characters as they
  // are stored. Case is folded here only for "like", because a plain search knows nothing of case.
  // In other comparisons the collator takes care of it.
  OperandText(const Test& test, const Operand& operand, const std::byte* buffer) {
    text_ = operand.IsField() ? Read(operand, operand.BytesOf(buffer)) : operand.text;
    if (test.partial_length > 0) text_ = text_.substr(0, test.partial_length);
    if (test.like && test.ignore_case) text_ = own_ = LowerCase(text_);
  }

  [[nodiscard]] std::u16string_view Get() const { return text_; }

 private:
  std::u16string_view Read(const Operand& operand, Bytes value) {
    switch (operand.slot.shape.type) {
      case nxtWideChar:
        return buffer_.CopyWide(value);
      case nxtWideString:
        return buffer_.CopyWide(FieldText(nxtWideString, value));
      case nxtChar:
        return buffer_.Decode(*operand.code_page, value);
      case nxtGuid:
        // The text is made on the spot, so own_ has to hold it for as long as the view is in use.
        return own_ = nxFieldToVariant(operand.slot.shape, value).ToText();
      default:
        return buffer_.Decode(*operand.code_page, FieldText(operand.slot.shape.type, value));
    }
  }

  TextBuffer buffer_;
  std::u16string own_;
  // May point into buffer_, own_ or the operand's literal, so it is valid only while this object
  // and the operand stay in place.
  std::u16string_view text_;
};

int64_t FilterExpression::Operand::IntegerOf(const std::byte* buffer) const {
  if (!IsField()) return integer;
  const std::byte* value = buffer + slot.offset;
  switch (slot.shape.type) {
    case nxtBoolean:
      return Load<uint8_t>(value) != 0 ? 1 : 0;
    case nxtByte:
      return Load<uint8_t>(value);
    case nxtWord16:
      return Load<uint16_t>(value);
    case nxtInt8:
      return Load<int8_t>(value);
    case nxtInt16:
      return Load<int16_t>(value);
    case nxtInt32:
      return Load<int32_t>(value);
    case nxtInt64:
      return Load<int64_t>(value);
    // The 32-bit types left over in the integer family, nxtWord32, nxtAutoInc and nxtRecRev, are
    // unsigned.
    default:
      return Load<uint32_t>(value);
  }
}

double FilterExpression::Operand::RealOf(const std::byte* buffer) const {
  if (!IsField()) return real;
  const std::byte* value = buffer + slot.offset;
  switch (slot.shape.type) {
    case nxtSingle:
      return Load<float>(value);
    case nxtExtended:
      return LoadExtended(value);
    // Both are stored as a whole number of ten-thousandths: 12345 stands for 1.2345.
    case nxtCurrency:
    case nxtBCD:
      return static_cast<double>(Load<int64_t>(value)) / 10000;
    case nxtFmtBCD: {
      // A decimal without digits counts as 0 here, whereas in a literal it makes the whole filter
      // invalid.
      const Decimal decimal(slot.Value(buffer));
      return decimal.Precision() == 0 ? 0 : nxBcdToDouble(decimal);
    }
    case nxtDate:
      // The leading 1.0 makes the product a double, since days counted in milliseconds soon
      // outgrow 32 bits.
      return 1.0 * Load<int32_t>(value) * kMillisecondsPerDay;
    case nxtTime:
      // A time of day is placed on the day kVariantDateStart, so that it shares one scale with
      // dates and time stamps. Literals are converted in the same way, and both have to change
      // together.
      return 1.0 * kVariantDateStart * kMillisecondsPerDay + Load<int32_t>(value);
    default:
      return Load<double>(value);
  }
}

Bytes FilterExpression::Operand::BytesOf(const std::byte* buffer) const {
  if (!IsField()) return bytes;
  const Bytes value = slot.Value(buffer);
  if (!slot.counted) return value;
  // A counted field has its length in characters in the two bytes before the value. A count of 3
  // gives 6 bytes; a count of 100 in a field of 40 bytes is held to 40.
  const size_t units = Load<uint16_t>(value.data() - sizeof(uint16_t));
  return value.first(std::min(value.size(), units * sizeof(char16_t)));
}

// A field that the source lacks answers no to every kind of test, so "is blank" and "is not blank"
// can both fail for it.
bool FilterExpression::Test::Passes(const std::byte* buffer) const {
  switch (kind) {
    case Kind::kIsBlank:
      return left.Exists() && left.IsNull(buffer);
    case Kind::kNotBlank:
      return left.Exists() && !left.IsNull(buffer);
    case Kind::kFieldExists:
      return left.Exists();
    case Kind::kCompare:
      return left.Exists() && right.Exists() && ComparisonPasses(buffer);
  }
  return false;
}

// A null equals a null and stands before every value. Values of different families have no order:
// whatever is asked of them, the answer is no.
bool FilterExpression::Test::ComparisonPasses(const std::byte* buffer) const {
  const bool left_null = left.IsNull(buffer);
  const bool right_null = right.IsNull(buffer);
  int order = 0;
  if (left_null || right_null) {
    // Gives -1 when only the left is null, 1 when only the right is, and 0 when both are. This
    // comes before the families are looked at, so a null can be compared with any of them, BLOBs
    // included.
    order = static_cast<int>(right_null) - static_cast<int>(left_null);
  } else if (left.family == Family::kBlob || right.family == Family::kBlob) {
    return false;
  } else if (left.family == Family::kBytes) {
    const Bytes a = left.BytesOf(buffer);
    const Bytes b = right.BytesOf(buffer);
    // Only the length that both sides have counts: 1 2 and 1 2 3 come out as equal, and so does an
    // empty value with any other.
    const size_t size = std::min(a.size(), b.size());
    if (size > 0) order = CompareNumbers(std::memcmp(a.data(), b.data(), size), 0);
  } else if (left.family != right.family) {
    return false;
  } else if (left.family == Family::kText) {
    order = CompareTexts(buffer);
  } else if (left.family == Family::kReal || left.family == Family::kMoment) {
    order = CompareNumbers(left.RealOf(buffer), right.RealOf(buffer));
  } else {
    order = CompareNumbers(left.IntegerOf(buffer), right.IntegerOf(buffer));
  }
  // Shifts the bit for this order down to bit 0, which needs an order of -1, 0 or 1. With orders
  // 6, equal or greater, an order of 0 gives 6 >> 1 = 3, whose lowest bit is set, while -1 leaves
  // 6, whose lowest bit is clear.
  return (orders >> (order + 1) & 1) != 0;
}

int FilterExpression::Test::CompareTexts(const std::byte* buffer) const {
  const OperandText a(*this, left, buffer);
  const OperandText b(*this, right, buffer);
  // "Like" looks for the right text anywhere in the left one, without wildcards. An empty right
  // text is found in every left one.
  if (like) return a.Get().find(b.Get()) != std::u16string_view::npos ? 0 : -1;
  if (collator != nullptr) return collator->Compare(a.Get(), b.Get());
  // Without a collator only "equal" and "not equal" are asked, so -1 merely says that the texts
  // differ.
  return a.Get() == b.Get() ? 0 : -1;
}

bool FilterExpression::Passes(const std::byte* buffer) const {
  int32_t at = first_;
  // The walk ends because the compiler makes a test only after the ones it leads to: each step
  // goes to a smaller index or to a negative result. An empty filter starts at kPass and skips the
  // loop.
  while (at >= 0) {
    const Test& test = tests_[static_cast<size_t>(at)];
    at = test.next[test.Passes(buffer) ? 1 : 0];
  }
  return at == kPass;
}

void FilterExpression::Bind(const InxFieldsSource& source) {
  for (Test& test : tests_) {
    for (Operand* operand : {&test.left, &test.right}) {
      if (!operand->IsField()) continue;
      // The image counts fields from 1, the source from 0.
      operand->field = source.GetFieldForFilter(operand->number - 1, operand->name);
      // The slot may still be that of an earlier source. Nothing reads it, because Exists() now
      // says no.
      if (operand->field < 0) continue;
      operand->slot = source.SlotAt(operand->field);
      operand->family = FamilyOf(operand->slot.shape.type);
      operand->code_page = &CodePage::For(operand->slot.shape.code_page);
    }
  }
}

FilterExpression::Family FilterExpression::FamilyOf(TnxFieldType type) {
  switch (type) {
    case nxtBoolean:
      return Family::kBoolean;
    case nxtByte:
    case nxtWord16:
    case nxtWord32:
    case nxtInt8:
    case nxtInt16:
    case nxtInt32:
    case nxtInt64:
    case nxtAutoInc:
    case nxtRecRev:
      return Family::kInteger;
    case nxtSingle:
    case nxtDouble:
    case nxtExtended:
    case nxtCurrency:
    case nxtBCD:
    case nxtFmtBCD:
      return Family::kReal;
    case nxtDate:
    case nxtTime:
    case nxtDateTime:
    case nxtInterval:
      return Family::kMoment;
    case nxtChar:
    case nxtWideChar:
    case nxtShortString:
    case nxtNullString:
    case nxtWideString:
    // As text, a GUID can be compared with the text literals of a filter.
    case nxtGuid:
      return Family::kText;
    default:
      return IsBlobType(type) ? Family::kBlob : Family::kBytes;
  }
}

}  // namespace nx
