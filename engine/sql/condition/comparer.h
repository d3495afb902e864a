#pragma once

#include "engine/sql/condition/predicate.h"

namespace nx {

class CodePage;

// How the values of two expressions are compared: one pair, or the rows of a batch in loops for
// the forms that are common. Both ways give the same answers.
struct Comparer {
  Comparer() = default;
  // Throws for locales that don't go together.
  Comparer(TnxSqlContext& context, TnxSqlSimpleExpression& left, TnxSqlSimpleExpression& right);

  // Neither value is NULL, here and below.
  [[nodiscard]] bool Holds(SqlOperator operation, const Variant& left, const Variant& right) const;
  // Returns the rows for which the comparison holds, listed as KeepRows does it.
  RowSet Select(SqlOperator operation, const Values& left, const Variant& right, RowSet rows,
                RowList& room) const;
  RowSet Select(SqlOperator operation, const Values& left, const Values& right, RowSet rows,
                RowList& room) const;

  // The comparer for the same two expressions with their sides swapped.
  [[nodiscard]] Comparer Swapped() const;

  friend bool operator==(const Comparer&, const Comparer&) = default;

  ValueOrder order;
  bool trim_left = false;
  bool trim_right = false;
};

// A text without the blanks at its end, if it is to be trimmed; any other value as it is.
Variant Trimmed(const Variant& value, bool trim);

// Reads the texts of a batch from their records, into memory that it uses again and again.
class StoredTexts {
 public:
  // Whether At can read the values.
  static bool CanRead(const Values& values) {
    return values.form == ValueForm::kStored && CanRead(values.shape);
  }
  static bool CanRead(const FieldShape& shape) {
    return shape.type >= TnxFieldType::nxtShortString && shape.type <= TnxFieldType::nxtWideString;
  }
  explicit StoredTexts(const Values& values);

  [[nodiscard]] Bytes Stored(RowNumber row) const {
    return FieldText(values_.shape.type, {values_.cells[row].field, values_.shape.length});
  }
  // The text without the blanks that pad its column. Lasts until the next call.
  std::u16string_view At(RowNumber row);

 private:
  const Values& values_;
  const CodePage* code_page_;
  std::u16string text_;
};

}  // namespace nx
