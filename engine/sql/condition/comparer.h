#pragma once

#include <array>
#include <bit>
#include <optional>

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

  // Returns the rows whose text passes, listed as KeepRows does it. Tests a short text once, since
  // codes and names of kinds come again and again.
  template <typename Test>
  RowSet Select(RowSet rows, RowList& room, Test passes) {
    constexpr size_t kFewRows = 32;
    if (rows.size() < kFewRows)
      return KeepRows(rows, room, [&](RowNumber row) { return passes(At(row)); });
    std::array<Tested, 256> tested = {};
    return KeepRows(rows, room, [&](RowNumber row) {
      const std::optional<Tested> text = AsTested(Stored(row));
      if (!text) return static_cast<bool>(passes(At(row)));
      Tested& known = tested[text->Place()];
      if (!known.Is(*text)) {
        known = *text;
        known.passes = passes(At(row));
      }
      return known.passes;
    });
  }

 private:
  // The bytes of a text with 16 at most.
  struct Tested {
    uint64_t first = 0;
    uint64_t last = 0;
    size_t size = SIZE_MAX;
    bool passes = false;

    [[nodiscard]] bool Is(const Tested& other) const {
      return first == other.first && last == other.last && size == other.size;
    }
    [[nodiscard]] size_t Place() const {
      return (first ^ std::rotl(last, 32) ^ size) * 0x9E3779B97F4A7C15 >> 56;
    }
  };
  static std::optional<Tested> AsTested(Bytes text) {
    constexpr size_t kHalf = sizeof(uint64_t);
    if (text.size() > 2 * kHalf) return std::nullopt;
    Tested tested{.size = text.size()};
    if (text.size() >= kHalf) {
      tested.first = Load<uint64_t>(text, 0);
      tested.last = Load<uint64_t>(text, text.size() - kHalf);
    } else {
      for (const std::byte one : text)
        tested.first = tested.first << 8 | std::to_integer<uint64_t>(one);
    }
    return tested;
  }

  const Values& values_;
  const CodePage* code_page_;
  std::u16string text_;
};

}  // namespace nx
