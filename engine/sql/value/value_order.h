#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "engine/base/value/variant.h"

namespace nx {

class Collator;
class TnxLocaleDescriptor;

// SQL compares values by these rules everywhere: in conditions, joins, lists and groups.

// The numbers are stored in routines.
enum class SqlOperator : uint8_t {
  kNone,
  kEqual,
  kLessEqual,
  kLess,
  kGreater,
  kGreaterEqual,
  kNotEqual,
  kStartsWith,
  kNotStartsWith,
  kIn,
  kNotIn,
  kLast = kNotIn,
};

// Whether the operator holds for two values whose order is below, at or above zero. All operators
// behind kNotEqual count as that.
constexpr bool OperatorHolds(SqlOperator operation, int order) {
  switch (operation) {
    case SqlOperator::kEqual:
      return order == 0;
    case SqlOperator::kLessEqual:
      return order <= 0;
    case SqlOperator::kLess:
      return order < 0;
    case SqlOperator::kGreater:
      return order > 0;
    case SqlOperator::kGreaterEqual:
      return order >= 0;
    default:
      return order != 0;
  }
}

// "=" and "<>" take two floating numbers of one kind for equal when they are closer than this, and
// two points in time when they fall on the same millisecond. The other operators are exact.
inline constexpr double SqlFloatTolerance = 1e-10;

// Texts of two locales may meet when both order them alike, or one is absent or that of literals.
// The code pages don't matter.
bool LocalesCompatible(const TnxLocaleDescriptor* a, const TnxLocaleDescriptor* b);
// Chooses the locale by which texts of two locales are compared. A locale goes before that of
// literals, and that before none. Of two equal ones, `a` is chosen.
const TnxLocaleDescriptor* PickLocale(const TnxLocaleDescriptor* a, const TnxLocaleDescriptor* b);

std::u16string_view TrimTrailingBlanks(std::u16string_view text);

// Orders and hashes values, texts among them by one locale. Finding the locale's rules takes a
// lock, so an order is made once for many values. It is immutable and cheap to copy.
//
// Integers, money and decimals compare exactly with each other, and as doubles with floating
// numbers. False and true are 0 and 1. Bytes compare as bytes, also with a text in the ANSI code
// page. A text beside a number or date is read as one, which throws when it is none.
class ValueOrder {
 public:
  // Texts by their code units.
  ValueOrder() = default;
  // Texts by the locale that PickLocale chooses; the locales aren't needed afterwards.
  explicit ValueOrder(const TnxLocaleDescriptor* left, const TnxLocaleDescriptor* right = nullptr);

  // Null where texts are ordered by their code units.
  [[nodiscard]] const Collator* TextCollator() const { return collator_; }

  // -1, 0 or 1. NULL stands before every value and equals NULL, as in groups and sorted rows.
  [[nodiscard]] int CompareVariantValues(const Variant& left, const Variant& right) const;
  [[nodiscard]] int CompareTexts(std::u16string_view left, std::u16string_view right) const;

  // What a comparison in SQL says, with the tolerances of "=" and "<>"; false beside a NULL. A text
  // whose flag is set is taken without its trailing blanks.
  [[nodiscard]] bool SqlCompareValues(SqlOperator operation, const Variant& left,
                                      const Variant& right, bool trim_left = false,
                                      bool trim_right = false) const;

  // The same for all numbers, all texts or all byte arrays that CompareVariantValues calls equal.
  // Texts that differ only in accents or case mostly have the same hash, too.
  [[nodiscard]] uint64_t Hash(const Variant& value) const;
  [[nodiscard]] uint64_t HashText(std::u16string_view text) const;
  // Tells such texts apart, but takes longer.
  [[nodiscard]] uint64_t HashTextExactly(std::u16string_view text) const;
  // For finding the partners of "=" by a hash: the same for all values of two types that may be
  // compared and that SqlCompareValues calls equal, if the texts were trimmed. A few floating
  // numbers have none, since they may equal a number with another hash. Not for NULL.
  [[nodiscard]] std::optional<uint64_t> HashForEqual(const Variant& value) const;

  friend bool operator==(const ValueOrder&, const ValueOrder&) = default;

 private:
  const Collator* collator_ = nullptr;
};

// About what a value takes of the heap for its text or bytes.
size_t ContentBytes(const Variant& value);

}  // namespace nx
