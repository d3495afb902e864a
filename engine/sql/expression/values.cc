#include "engine/sql/expression/values.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <type_traits>

#include "engine/dictionary/record/fields_source.h"
#include "engine/sql/value/arithmetic.h"

namespace nx {
namespace {

using Cell = Values::Cell;

template <typename Stored>
Cell CellOf(const std::byte* field) {
  if constexpr (std::is_integral_v<Stored>) {
    return {.integer = Load<Stored>(field)};
  } else if constexpr (std::is_floating_point_v<Stored>) {
    return {.real = Load<Stored>(field)};
  } else {
    return {.field = field};
  }
}

// The form that holds a value, which isn't NULL, best.
ValueForm FormOf(const Variant& value) {
  if (IsInteger(value)) return ValueForm::kInt64;
  if (value.GetKind() == Variant::Kind::kCurrency) return ValueForm::kCurrency;
  return value.GetKind() == Variant::Kind::kDouble ? ValueForm::kDouble : ValueForm::kVariant;
}

// Of a value whose form has cells.
Cell CellOf(const Variant& value) {
  if (value.GetKind() == Variant::Kind::kDouble) return {.real = value.Get<double>()};
  return {.integer = IsInteger(value) ? value.Get<int64_t>() : value.Get<Currency>().scaled};
}

template <typename Stored>
void ReadAs(ValueForm form, RowSet rows, const FieldSlot slot, const std::byte* const* records,
            Values& to) {
  bool any_null = false;
  for (const RowNumber row : rows) {
    const std::byte* record = records[row];
    const bool null = slot.IsNull(record);
    to.cells[row] = CellOf<Stored>(record + slot.offset);
    to.null[row] = null;
    any_null |= null;
  }
  to.form = form;
  to.any_null = any_null;
}

bool IsExact(const Values& values) { return values.form <= ValueForm::kCurrency; }
bool IsNumber(const Values& values) { return values.form <= ValueForm::kDouble; }

void ToDoubles(Values& values, RowSet rows) {
  if (values.form == ValueForm::kInt64) {
    for (const RowNumber row : rows)
      values.cells[row].real = static_cast<double>(values.cells[row].integer);
  } else if (values.form == ValueForm::kCurrency) {
    for (const RowNumber row : rows)
      values.cells[row].real = static_cast<double>(values.cells[row].integer) / kCurrencyUnit;
  }
  values.form = ValueForm::kDouble;
}

bool Divides(Arithmetic operation) { return operation >= Arithmetic::kDivide; }

// Operands of a division keep the units of Currency, so that only the quotient is rounded.
void ToUnits(Values& values, RowSet rows) {
  const double factor = values.form == ValueForm::kInt64 ? kCurrencyUnit : 1;
  for (const RowNumber row : rows)
    values.cells[row].real = static_cast<double>(values.cells[row].integer) * factor;
  values.form = ValueForm::kDouble;
}

// `overflows` calculates into its first argument, and says whether the result didn't fit.
template <typename Operation>
void EachInteger(Values& left, const Values& right, RowSet rows, Operation overflows) {
  bool overflow = false;
  for (const RowNumber row : rows)
    overflow |= overflows(left.cells[row].integer, right.cells[row].integer);
  if (overflow) RaiseNumberOutOfRange();
}

void CalculateIntegers(Arithmetic operation, Values& left, const Values& right, RowSet rows) {
  switch (operation) {
    case Arithmetic::kAdd:
      return EachInteger(left, right, rows,
                         [](int64_t& a, int64_t b) { return __builtin_add_overflow(a, b, &a); });
    case Arithmetic::kSubtract:
      return EachInteger(left, right, rows,
                         [](int64_t& a, int64_t b) { return __builtin_sub_overflow(a, b, &a); });
    case Arithmetic::kMultiply:
      return EachInteger(left, right, rows,
                         [](int64_t& a, int64_t b) { return __builtin_mul_overflow(a, b, &a); });
    case Arithmetic::kDivide:
      return EachInteger(left, right, rows, [](int64_t& a, int64_t b) {
        if (a == INT64_MIN && b == -1) return true;
        a /= b;
        return false;
      });
    case Arithmetic::kDivideReal:
      break;  // gives no integers
  }
}

template <typename Operation>
void EachDouble(Values& left, const Values& right, RowSet rows, Operation operation) {
  bool finite = true;
  for (const RowNumber row : rows) {
    double& result = left.cells[row].real;
    result = operation(result, right.cells[row].real);
    finite &= std::isfinite(result);
  }
  if (!finite) RaiseNumberOutOfRange();
}

void CalculateDoubles(Arithmetic operation, Values& left, Values& right, RowSet rows) {
  const bool amount = left.form == ValueForm::kCurrency || right.form == ValueForm::kCurrency;
  const bool exact = Divides(operation) && amount && IsExact(left) && IsExact(right);
  for (Values* values : {&left, &right}) (exact ? ToUnits : ToDoubles)(*values, rows);
  switch (operation) {
    case Arithmetic::kAdd:
      return EachDouble(left, right, rows, std::plus());
    case Arithmetic::kSubtract:
      return EachDouble(left, right, rows, std::minus());
    case Arithmetic::kMultiply:
      return EachDouble(left, right, rows, std::multiplies());
    case Arithmetic::kDivide:
    case Arithmetic::kDivideReal:
      return EachDouble(left, right, rows, std::divides());
  }
}

// Whether the operation on the bare integers gives the result: it does when no unit has to change.
bool IsIntegerOperation(Arithmetic operation, const Values& left, const Values& right) {
  if (operation == Arithmetic::kDivideReal || !IsExact(left) || !IsExact(right)) return false;
  const int amounts = (left.form == ValueForm::kCurrency) + (right.form == ValueForm::kCurrency);
  if (operation == Arithmetic::kMultiply) return amounts < 2;
  return amounts == 0 || (amounts == 2 && operation != Arithmetic::kDivide);
}

// Puts `change` of each value in its place.
template <typename Change>
void EachVariant(Values& values, RowSet rows, Change change) {
  values.MakeRoom(rows);
  for (const RowNumber row : rows) values.variants[row] = change(values.At(row), row);
  values.form = ValueForm::kVariant;
}

}  // namespace

Variant Values::At(RowNumber row) const {
  if (null[row]) return Variant::Null();
  switch (form) {
    case ValueForm::kInt64:
      return Variant(cells[row].integer);
    case ValueForm::kCurrency:
      return Variant(Currency{cells[row].integer});
    case ValueForm::kDouble:
      return Variant(cells[row].real);
    case ValueForm::kStored:
      return nxFieldToVariant(shape, {cells[row].field, shape.length});
    case ValueForm::kVariant:
      break;
  }
  return variants[row];
}

RowSet Values::NotNull(RowSet rows, RowList& room) const {
  if (!any_null) return rows;
  size_t count = 0;
  for (const RowNumber row : rows) {
    room[count] = row;
    count += null[row] ? 0 : 1;
  }
  return RowSet(room).first(count);
}

void Values::Fill(RowSet rows, const Variant& value) {
  any_null = value.IsEmptyOrNull();
  form = any_null ? ValueForm::kInt64 : FormOf(value);
  if (form == ValueForm::kVariant) {
    BeginVariants(rows);
    for (const RowNumber row : rows) SetVariant(row, value);
    return;
  }
  const Cell cell = any_null ? Cell{} : CellOf(value);
  const bool is_null = any_null;
  for (const RowNumber row : rows) {
    cells[row] = cell;
    null[row] = is_null;
  }
}

void Values::Read(RowSet rows, const FieldSlot& slot, const std::byte* const* records) {
  using enum TnxFieldType;
  using enum ValueForm;
  switch (slot.shape.type) {
    case nxtByte:
      return ReadAs<uint8_t>(kInt64, rows, slot, records, *this);
    case nxtWord16:
      return ReadAs<uint16_t>(kInt64, rows, slot, records, *this);
    case nxtWord32:
    case nxtAutoInc:
    case nxtRecRev:
      return ReadAs<uint32_t>(kInt64, rows, slot, records, *this);
    case nxtInt8:
      return ReadAs<int8_t>(kInt64, rows, slot, records, *this);
    case nxtInt16:
      return ReadAs<int16_t>(kInt64, rows, slot, records, *this);
    case nxtInt32:
      return ReadAs<int32_t>(kInt64, rows, slot, records, *this);
    case nxtInt64:
      return ReadAs<int64_t>(kInt64, rows, slot, records, *this);
    case nxtCurrency:
    case nxtBCD:
      return ReadAs<int64_t>(kCurrency, rows, slot, records, *this);
    case nxtSingle:
      return ReadAs<float>(kDouble, rows, slot, records, *this);
    case nxtDouble:
      return ReadAs<double>(kDouble, rows, slot, records, *this);
    default:
      shape = slot.shape;
      return ReadAs<Bytes>(kStored, rows, slot, records, *this);
  }
}

void Values::Merge(RowSet rows, const Values& part, RowSet some) {
  if (some.empty()) return;
  const bool alike = form == part.form && (form != ValueForm::kStored || shape == part.shape);
  if (!alike && std::ranges::all_of(rows, [&](RowNumber row) { return null[row]; })) {
    form = part.form;
    shape = part.shape;
  } else if (!alike && form != ValueForm::kVariant) {
    EachVariant(*this, rows, [](Variant value, RowNumber) { return value; });
  }
  if (form == ValueForm::kVariant) {
    MakeRoom(some);
    for (const RowNumber row : some) variants[row] = part.At(row);
  } else {
    for (const RowNumber row : some) cells[row] = part.cells[row];
  }
  for (const RowNumber row : some) null[row] = false;
}

void Values::BeginVariants(RowSet rows) {
  MakeRoom(rows);
  form = ValueForm::kVariant;
  any_null = false;
}

void Values::EndVariants(RowSet rows) {
  RowList room;
  rows = NotNull(rows, room);
  const ValueForm common = rows.empty() ? ValueForm::kInt64 : FormOf(variants[rows[0]]);
  if (common == ValueForm::kVariant) return;
  for (const RowNumber row : rows) {
    if (FormOf(variants[row]) != common) return;
    cells[row] = CellOf(variants[row]);
  }
  form = common;
}

Variant Calculate(Arithmetic operation, const Variant& left, const Variant& right) {
  constexpr std::array kOperations = {Add, Subtract, Multiply, Divide, DivideReal};
  return kOperations[static_cast<size_t>(operation)](left, right);
}

void Calculate(Arithmetic operation, Values& left, Values& right, RowSet rows) {
  const bool floating = Divides(operation) || !IsExact(left) || !IsExact(right);
  if (IsIntegerOperation(operation, left, right)) {
    CalculateIntegers(operation, left, right, rows);
    left.form = std::max(left.form, right.form);
  } else if (IsNumber(left) && IsNumber(right) && floating) {
    CalculateDoubles(operation, left, right, rows);
  } else {
    EachVariant(left, rows, [&](const Variant& value, RowNumber row) {
      return Calculate(operation, value, right.At(row));
    });
  }
}

void Negate(Values& values, RowSet rows) {
  if (IsExact(values)) {
    EachInteger(values, values, rows,
                [](int64_t& a, int64_t) { return __builtin_sub_overflow(0, a, &a); });
  } else if (values.form == ValueForm::kDouble) {
    EachDouble(values, values, rows, [](double a, double) { return 0 - a; });
  } else {
    EachVariant(values, rows, [](const Variant& value, RowNumber) { return Negate(value); });
  }
}

bool HasZero(const Values& values, RowSet rows) {
  return std::ranges::any_of(rows, [&](RowNumber row) {
    if (IsExact(values)) return values.cells[row].integer == 0;
    return IsNumber(values) ? values.cells[row].real == 0 : Sign(values.At(row)) == 0;
  });
}

}  // namespace nx
