#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engine/sql/plan/access/key_relation.h"
#include "engine/sql/table/field_proxy.h"
#include "engine/sql/table/key_interval.h"

namespace nx {

// The keys in one segment of an index that a factor accepts. For "a >= 5" the interval begins at 5
// and is open above.
struct AcceptedKeys {
  KeyInterval interval = {};  // unless it is exact, it may hold keys that the factor refuses
  bool exact = false;
  bool nothing = false;  // no row can be accepted
  // Set if the ends are open only because the column can't hold the wanted text. Its code page may
  // lack "e" with a combining accent, for instance, but have "é", which is equal by the segment's
  // locale. EquivalentTexts looks for such a text.
  Variant unstorable = {};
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
  // The keys for the present value of the argument. Not for IN.
  AcceptedKeys Evaluate(TnxSqlContext& context) { return For(Argument(context)); }
  // For an integer column: the argument's value, if it is an integer that the column can hold.
  std::optional<int64_t> EvaluateInteger(TnxSqlContext& context) const;
  // The keys for a given value of the argument, which may be one of those behind IN.
  AcceptedKeys For(const Variant& value);

 private:
  Variant Argument(TnxSqlContext& context) const {
    return argument_column_ ? argument_column_->GetValue() : argument_->GetValue(context);
  }
  AcceptedKeys ForInteger(const Variant& value) const;
  AcceptedKeys ForNumber(const Variant& value);
  AcceptedKeys ForText(const Variant& value);
  // True if the column can hold the text unchanged.
  bool CanStore(const Variant& text);
  AcceptedKeys ForPrefix(const Variant& text);
  // The interval from `low` to `high`, without the end that the operator leaves open: "<" has only
  // a high one. `exact`: the ends are the argument's own value, and not an approximation.
  [[nodiscard]] AcceptedKeys Between(Variant low, Variant high, bool exact = false) const;
  // The value as the column would store it, perhaps rounded or cut. Empty if the column can't.
  Variant Stored(const Variant& value);

  KeyFactor key_;
  TnxSqlExprNode* argument_;                 // null for IN
  const TnxSqlFieldProxy* argument_column_;  // set if the argument is just a column
  FieldShape shape_;                         // without padding
  const TnxLocaleDescriptor* locale_;        // of the segment
  bool usable_ = true;                       // the accepted rows stand together in the index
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
