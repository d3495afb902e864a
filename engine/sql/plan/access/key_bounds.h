#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engine/sql/plan/access/key_relation.h"
#include "engine/sql/table/field_proxy.h"

namespace nx {

// The keys of one segment between which everything lies that a factor accepts. `low` comes first.
// An empty value leaves its end open. Unless the interval is exact, other keys may lie in it too.
struct KeyInterval {
  Variant low = {};
  Variant high = {};
  bool low_inclusive = true;
  bool high_inclusive = true;
  bool exact = false;
  bool nothing = false;        // no row can be accepted
  uint32_t prefix_length = 0;  // so many characters count; 0 for all
  // Set if the ends are open only because the column can't hold the text that is wanted, though by
  // the segment's locale it may equal one that the column can hold. See EquivalentTexts.
  Variant unstorable = {};

  [[nodiscard]] bool IsOpen() const { return !nothing && low.IsEmpty() && high.IsEmpty(); }
  [[nodiscard]] bool IsPoint() const { return !low.IsEmpty() && prefix_length == 0 && low == high; }
};

// Turns the values of a factor's argument into intervals of keys.
//
// An index must never change which rows a query returns. So an end is left open wherever index and
// factor might disagree: about a value that the column can't hold, or about the order of texts.
class KeyBounds {
 public:
  KeyBounds(TnxSqlContext& context, const KeyFactor& key, const TnxSqlIndexSegmentInfo& segment);

  [[nodiscard]] const KeyFactor& Key() const { return key_; }
  [[nodiscard]] const TnxLocaleDescriptor* Locale() const { return locale_; }
  // If false, each interval is either the whole index or nothing.
  [[nodiscard]] bool Narrows() const { return usable_; }
  // True if all rows that the factor accepts have the same key here, whatever the argument's value
  // is.
  [[nodiscard]] bool AcceptsOneKey(TnxSqlContext& context) const;
  // The interval for the present value of the argument. Not for IN.
  KeyInterval Evaluate(TnxSqlContext& context) { return For(Argument(context)); }
  // For an integer column: the argument's value, if it is an integer that the column can hold.
  std::optional<int64_t> EvaluateInteger(TnxSqlContext& context) const;
  // The interval for a given value of the argument, which may be one of those behind IN.
  KeyInterval For(const Variant& value);

 private:
  Variant Argument(TnxSqlContext& context) const {
    return argument_column_ ? argument_column_->GetValue() : argument_->GetValue(context);
  }
  KeyInterval ForInteger(const Variant& value) const;
  KeyInterval ForNumber(const Variant& value);
  KeyInterval ForText(const Variant& value);
  // True if the column can hold the text unchanged.
  bool CanStore(const Variant& text);
  KeyInterval ForPrefix(const Variant& text);
  // Uses the ends that belong to the operator: "<" only has a high one.
  [[nodiscard]] KeyInterval Between(Variant low, Variant high, bool exact) const;
  // The value as the column would store it: the same or a neighbouring one. Empty when the column
  // can't.
  Variant Stored(const Variant& value);

  KeyFactor key_;
  TnxSqlExprNode* argument_;                 // null for IN
  const TnxSqlFieldProxy* argument_column_;  // set if the argument is just a column
  FieldShape shape_;                         // without padding
  const TnxLocaleDescriptor* locale_;        // of the segment
  bool usable_ = true;                       // the index keeps the rows of an interval together
  bool trim_ = false;                        // the value's trailing blanks don't count
  bool by_codes_ = true;                     // only identical texts are equal
  bool takes_in_nulls_;                      // NULLs stand at the end that the operator leaves open
  bool whole_;                               // the key holds all of the field
  std::vector<std::byte> field_;
  // The last prefix that was looked for in a locale's order, and its interval.
  std::u16string prefix_;
  KeyInterval of_prefix_;
};

}  // namespace nx
