#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/value/field_types.h"
#include "engine/base/value/variant.h"
#include "engine/sql/tree/written_text.h"

namespace nx {

class TnxSqlSimpleExpression;

// A row of VALUES that has nothing but literals, as it was written: (7, 'Jana', NULL, -1.5).
//
// Scripts that load a table are made of such rows. They get their values from here, without a node
// for each literal; the nodes are made for those who want to see them.
class LiteralRow {
 public:
  enum class Kind : uint8_t { kDefault, kNull, kInteger, kFloat, kText, kDate, kTime, kTimestamp };

  // From the first literal, which stands at `position`, to the last one.
  void SetSource(std::string_view source, TextPosition position) {
    source_ = source;
    position_ = position;
  }
  void AddInteger(int64_t number) { values_.push_back({Kind::kInteger, false, 0, number}); }
  // Adds a literal of another kind by its place in the source. A number's place excludes the minus,
  // and a text's place the quotes.
  void Add(Kind kind, size_t start = 0, size_t size = 0, bool negated = false) {
    values_.push_back({kind, negated, static_cast<uint32_t>(size), static_cast<int64_t>(start)});
  }

  [[nodiscard]] size_t Count() const { return values_.size(); }
  [[nodiscard]] Kind KindOf(size_t i) const { return values_[i].kind; }
  // What stands between the quotes of a text.
  [[nodiscard]] std::string_view QuotedText(size_t i) const { return TextOf(values_[i]); }
  // Mustn't be called for DEFAULT. Throws for an impossible date or time; the literal's node then
  // has the message for the user.
  [[nodiscard]] Variant ValueOf(size_t i) const;
  // Null for NULL and DEFAULT.
  [[nodiscard]] std::unique_ptr<TnxSqlSimpleExpression> ExpressionOf(size_t i) const;

 private:
  struct Value {
    Kind kind;
    bool negated;  // a floating-point number
    uint32_t size;
    int64_t number;  // or where the text starts
  };
  [[nodiscard]] std::string_view TextOf(const Value& value) const {
    return std::string_view(source_).substr(static_cast<size_t>(value.number), value.size);
  }

  std::string source_;
  TextPosition position_;
  std::vector<Value> values_;
};

}  // namespace nx
