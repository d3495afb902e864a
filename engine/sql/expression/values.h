#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "engine/base/value/native_value.h"
#include "engine/base/value/variant.h"
#include "engine/sql/tree/row_batch.h"

namespace nx {

struct FieldSlot;

// How the values of a batch are held.
enum class ValueForm : uint8_t {
  kInt64,     // Cell::integer: integers of every width
  kCurrency,  // Cell::integer: money and decimals, in the units of Currency
  kDouble,    // Cell::real
  kStored,    // Cell::field: the bytes of a field in its record, whose `shape` says what they mean
  kVariant,   // `variants`
};

// What an expression gives for some rows of a batch, found by the row's number. Nothing is known
// about the other rows, nor about the cell of a NULL.
//
// Whoever fills it chooses the form, anew for each batch. A reader has loops for the forms that it
// wants to be fast for and takes At for the others. Takes 5 KB, and no time to make.
class Values {
 public:
  union Cell {
    int64_t integer;
    double real;
    const std::byte* field;
  };
  // Room for a list of rows.
  using RowList = std::array<RowNumber, kMostRows>;

  Values() {}  // leaves the arrays as they are, also where it is written Values()

  // In any form. Integers come as Kind::kInt64.
  [[nodiscard]] Variant At(RowNumber row) const;
  // Returns the rows whose value isn't NULL: `rows` itself or a list in `room`. `rows` may be
  // listed there too.
  [[nodiscard]] RowSet NotNull(RowSet rows, RowList& room) const;

  // Gives all these rows the same value.
  void Fill(RowSet rows, const Variant& value);
  // Reads the values from a field of the records, which mustn't be a BLOB.
  void Read(RowSet rows, const FieldSlot& slot, const std::byte* const* records);
  // Takes the values of the rows `some` from `part`, where none of them is NULL. Doesn't change
  // `any_null`.
  void Merge(RowSet rows, const Values& part, RowSet some);
  // Begins to set the values of these rows singly with SetVariant.
  void BeginVariants(RowSet rows);
  void SetVariant(RowNumber row, Variant value) {
    null[row] = value.IsEmptyOrNull();
    any_null |= null[row];
    variants[row] = std::move(value);
  }
  // Numbers that are all of one kind take the form of that kind, for whoever goes on with them.
  void EndVariants(RowSet rows);
  // Makes `variants` long enough for these rows. A small batch needs few.
  void MakeRoom(RowSet rows) {
    if (!rows.empty() && variants.size() <= rows.back()) variants.resize(rows.back() + size_t{1});
  }

  ValueForm form = ValueForm::kVariant;
  bool any_null = false;  // false spares the look at `null`, which is right all the same
  std::array<bool, kMostRows> null;
  std::array<Cell, kMostRows> cells;
  FieldShape shape;
  std::vector<Variant> variants;
};

enum class Arithmetic : uint8_t { kAdd, kSubtract, kMultiply, kDivide, kDivideReal };

// Of two values that aren't NULL; a divisor isn't zero.
Variant Calculate(Arithmetic operation, const Variant& left, const Variant& right);
// The same for rows in which neither is NULL. The results take the place of `left`, and `right` is
// used up.
void Calculate(Arithmetic operation, Values& left, Values& right, RowSet rows);
// Changes the sign of the values in place.
void Negate(Values& values, RowSet rows);
[[nodiscard]] bool HasZero(const Values& values, RowSet rows);

}  // namespace nx
