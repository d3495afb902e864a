#include "engine/sql/condition/comparer.h"

#include <cmath>
#include <cstring>
#include <functional>
#include <utility>

#include "engine/base/locale/code_page.h"
#include "engine/sql/value/arithmetic.h"

namespace nx {
namespace {

using enum SqlOperator;
using Kind = Variant::Kind;

// Keeps the rows for whose numbers `left(row) operation right(row)` holds.
template <typename Left, typename Right>
RowSet SelectNumbers(SqlOperator operation, RowSet rows, RowList& room, Left left, Right right) {
  const auto by = [&](auto holds) {
    return KeepRows(rows, room, [&](RowNumber row) { return holds(left(row), right(row)); });
  };
  switch (operation) {
    case kEqual:
      return by(std::equal_to());
    case kLessEqual:
      return by(std::less_equal());
    case kLess:
      return by(std::less());
    case kGreater:
      return by(std::greater());
    case kGreaterEqual:
      return by(std::greater_equal());
    default:
      return by(std::not_equal_to());
  }
}

auto Integers(const Values& values) {
  return [&values](RowNumber row) { return values.cells[row].integer; };
}
template <typename Number>
auto Always(Number number) {
  return [number](RowNumber) { return number; };
}

// The value as an integer in the units of a form that stores exact numbers so, as CURRENCY does.
// Nothing if the value can't be written so.
std::optional<int64_t> InUnitsOf(ValueForm form, const Variant& value) {
  if (form == ValueForm::kCurrency && value.GetKind() == Kind::kCurrency)
    return value.Get<Currency>().scaled;
  if (form > ValueForm::kCurrency || !IsInteger(value)) return std::nullopt;
  const int64_t unit = form == ValueForm::kCurrency ? kCurrencyUnit : 1;
  int64_t scaled = 0;
  if (__builtin_mul_overflow(value.Get<int64_t>(), unit, &scaled)) return std::nullopt;
  return scaled;
}

// Gives, for a row, a number that compares with zero as the row's value does with `right`.
auto OrderOfDoubles(const Values& left, double right, double tolerance) {
  return [&left, right, tolerance](RowNumber row) {
    const double value = left.cells[row].real;
    return std::abs(value - right) < tolerance ? 0 : CompareNumbers(value, right);
  };
}

}  // namespace

Comparer::Comparer(TnxSqlContext& context, TnxSqlSimpleExpression& left,
                   TnxSqlSimpleExpression& right) {
  CheckLocalesCompatible(left.GetLocale(context), right.GetLocale(context));
  order = ValueOrder(left.GetLocale(context), right.GetLocale(context));
  const Trims trims = TrimsOf(context, left, right);
  trim_left = trims.left;
  trim_right = trims.right;
}

Comparer Comparer::Swapped() const {
  Comparer swapped = *this;
  std::swap(swapped.trim_left, swapped.trim_right);
  return swapped;
}

bool Comparer::Holds(SqlOperator operation, const Variant& left, const Variant& right) const {
  if (operation == kStartsWith || operation == kNotStartsWith)
    return left.ToText().starts_with(right.ToText()) == (operation == kStartsWith);
  if (IsInteger(left) && IsInteger(right))
    return OperatorHolds(operation, CompareNumbers(left.Get<int64_t>(), right.Get<int64_t>()));
  return order.SqlCompareValues(operation, left, right, trim_left, trim_right);
}

RowSet Comparer::Select(SqlOperator operation, const Values& left, const Variant& right,
                        RowSet rows, RowList& room) const {
  const auto select = [&](auto a, auto b) { return SelectNumbers(operation, rows, room, a, b); };
  if (operation <= kNotEqual) {
    if (const auto number = InUnitsOf(left.form, right))
      return select(Integers(left), Always(*number));
    if (left.form == ValueForm::kDouble && (right.GetKind() == Kind::kDouble || IsInteger(right))) {
      const bool tolerant = !IsInteger(right) && (operation == kEqual || operation == kNotEqual);
      return select(OrderOfDoubles(left, right.ToDouble(), tolerant ? SqlFloatTolerance : 0),
                    Always(0));
    }
    if (StoredTexts::CanRead(left) && right.GetKind() == Kind::kText &&
        (trim_left || left.shape.decimals == 0)) {
      StoredTexts texts(left);
      const std::u16string_view other =
          trim_right ? TrimTrailingBlanks(right.Text()) : right.Text();
      return texts.Select(rows, room, [&](std::u16string_view text) {
        return OperatorHolds(
            operation, order.CompareTexts(trim_left ? TrimTrailingBlanks(text) : text, other));
      });
    }
  }
  return KeepRows(rows, room, [&](RowNumber row) { return Holds(operation, left.At(row), right); });
}

RowSet Comparer::Select(SqlOperator operation, const Values& left, const Values& right, RowSet rows,
                        RowList& room) const {
  if (operation <= kNotEqual && left.form == right.form && left.form <= ValueForm::kCurrency)
    return SelectNumbers(operation, rows, room, Integers(left), Integers(right));
  return KeepRows(rows, room,
                  [&](RowNumber row) { return Holds(operation, left.At(row), right.At(row)); });
}

Variant Trimmed(const Variant& value, bool trim) {
  return trim && value.GetKind() == Kind::kText ? Variant(TrimTrailingBlanks(value.Text())) : value;
}

StoredTexts::StoredTexts(const Values& values)
    : values_(values),
      code_page_(values.shape.type == TnxFieldType::nxtWideString
                     ? nullptr
                     : &CodePage::For(values.shape.code_page)) {}

std::u16string_view StoredTexts::At(RowNumber row) {
  const Bytes stored = Stored(row);
  if (text_.size() < stored.size()) text_.resize(values_.shape.length);
  if (code_page_ != nullptr) return {text_.data(), code_page_->Decode(stored, text_)};
  std::memcpy(text_.data(), stored.data(), stored.size());
  return {text_.data(), stored.size() / sizeof(char16_t)};
}

}  // namespace nx
