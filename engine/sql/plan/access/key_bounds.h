#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engine/sql/plan/access/key_relation.h"
#include "engine/sql/table/field_proxy.h"

namespace nx {

// The keys of one segment between which all that a factor accepts must lie, the smaller one first.
// An empty value leaves its end open. Other keys may lie there too, unless it is exact.
struct KeyInterval {
  Variant low = {};
  Variant high = {};
  bool low_inclusive = true;
  bool high_inclusive = true;
  bool exact = false;
  bool nothing = false;        // no row can be accepted
  uint32_t prefix_length = 0;  // so many characters count; 0 for all
  // Where the ends are open only because the column can't hold the text that is to be equal by the
  // segment's locale: that text.
  Variant unstorable = {};

  [[nodiscard]] bool IsOpen() const { return !nothing && low.IsEmpty() && high.IsEmpty(); }
  [[nodiscard]] bool IsPoint() const { return !low.IsEmpty() && prefix_length == 0 && low == high; }
};

// Turns the values of a factor's argument into intervals of keys.
//
// An index never changes which rows a query gives. So an end is left open wherever index and factor
// might disagree: over a value that the column can't hold, or over the order of texts.
class KeyBounds {
 public:
  KeyBounds(TnxSqlContext& context, const KeyFactor& key, const TnxSqlIndexSegmentInfo& segment);

  [[nodiscard]] const KeyFactor& Key() const { return key_; }
  [[nodiscard]] const TnxLocaleDescriptor* Locale() const { return locale_; }
  // Else each interval is the whole index, or nothing.
  [[nodiscard]] bool Narrows() const { return usable_; }
  // Whatever the argument's value, all rows that the factor accepts have the same key here.
  [[nodiscard]] bool AcceptsOneKey(TnxSqlContext& context) const;
  // For the argument's value as it is now; not for IN.
  KeyInterval Evaluate(TnxSqlContext& context) { return For(Argument(context)); }
  // Of an integer column: that value, if it is an integer that the column can hold.
  std::optional<int64_t> EvaluateInteger(TnxSqlContext& context) const;
  // For a value of the argument, which may be one of those behind IN.
  KeyInterval For(const Variant& value);

 private:
  Variant Argument(TnxSqlContext& context) const {
    return argument_column_ ? argument_column_->GetValue() : argument_->GetValue(context);
  }
  KeyInterval ForInteger(const Variant& value) const;
  KeyInterval ForNumber(const Variant& value);
  KeyInterval ForText(const Variant& value);
  // The column can hold the text as it is.
  bool CanStore(const Variant& text);
  KeyInterval ForPrefix(const Variant& text);
  // Takes the ends that the operator has.
  [[nodiscard]] KeyInterval Between(Variant low, Variant high, bool exact) const;
  // The value as the column would hold it, which is the nearest one on some side; empty when it
  // can't.
  Variant Stored(const Variant& value);

  KeyFactor key_;
  TnxSqlExprNode* argument_;                 // null for IN
  const TnxSqlFieldProxy* argument_column_;  // if it is nothing more
  FieldShape shape_;                         // without padding
  const TnxLocaleDescriptor* locale_;        // of the segment
  bool usable_ = true;                       // the index keeps the rows of an interval together
  bool trim_ = false;                        // the value's trailing blanks don't count
  bool by_codes_ = true;                     // only identical texts are equal
  bool takes_in_nulls_;                      // they stand at the end that the operator leaves open
  bool whole_;                               // the key holds all of the field
  std::vector<std::byte> field_;
  // The last prefix that was looked for in a locale's order, and its interval.
  std::u16string prefix_;
  KeyInterval of_prefix_;
};

}  // namespace nx
