#pragma once

#include <algorithm>
#include <array>
#include <functional>
#include <random>
#include <tuple>

#include "engine/base/value/type_classes.h"
#include "engine/sql/table/field_def_list.h"
#include "engine/sql/value/plain_values_testing.h"

// Writes random expressions and conditions, each with a plain function that says what it means.

namespace nx::plain {

// A piece of SQL and its meaning. That of a condition is NULL where it is unknown.
struct Piece {
  std::string sql;
  std::function<Variant(const Row&)> value;
  bool padded = false;
  bool literal = false;
  bool czech = false;
  bool whole = false;  // has the type of an integer
};

inline Rules RulesOf(const Piece& a, const Piece& b) {
  return {a.literal ? b.padded : a.padded, b.literal && !a.literal ? a.padded : b.padded,
          a.czech || b.czech};
}

// A NULL ends it, and what stands behind isn't evaluated.
template <typename Function, typename... Pieces>
Piece UnlessNull(std::string sql, Function function, Pieces... operands) {
  return {std::move(sql), [=](const Row& row) {
            std::vector<Variant> values;
            const bool null = (values.emplace_back(operands.value(row)).IsNull() || ...);
            return null ? kNull : Variant(function(values));
          }};
}
using Operands = const std::vector<Variant>&;

struct Column {
  TnxSqlColumnDef definition;
  std::vector<Variant> values;  // beside NULL
};

inline Variant Money(int64_t scaled) { return Variant(Currency{scaled}); }

inline Variant On(int year, int month, int day, int64_t clock = 0) {
  return Int(Moment(std::chrono::year(year) / month / day, clock));
}

// Where the columns of each kind begin.
inline constexpr size_t kTexts = 7;
inline constexpr size_t kMoments = 11;
inline constexpr size_t kTruth = 14;

inline const std::vector<Column> kColumns = {
    {{"y", nxtByte}, {Int(0), Int(1), Int(2), Int(255)}},
    {{"i", nxtInt32}, {Int(0), Int(-1), Int(2), Int(7), Int(INT32_MIN), Int(INT32_MAX)}},
    {{"l", nxtInt64}, {Int(0), Int(-1), Int(3), Int(INT64_MIN), Int(INT64_MAX)}},
    {{"m", nxtCurrency}, {Money(0), Money(1), Money(-5'000), Money(20'000), Money(INT64_MAX)}},
    {{"d", nxtDouble}, {Variant(0.0), Variant(0.1 + 0.2), Variant(-2.0), Variant(1e308)}},
    {{"u", nxtWord32}, {Int(0), Int(2), Int(UINT32_MAX)}},
    {{"p", nxtBCD, 6, 2}, {Money(0), Money(100), Money(-25'000), Money(99'999'900)}},
    {{"c", nxtNullString, 3, 1}, {Variant(u"   "), Variant(u"a  "), Variant(u" až")}},
    {{"v", nxtNullString, 3}, {Variant(u""), Variant(u"a"), Variant(u"a "), Variant(u"až")}},
    {{"w", nxtWideString, 3}, {Variant(u""), Variant(u"a"), Variant(u"A"), Variant(u"žaΩ")}},
    {{"z", nxtNullString, 3, 0, LocaleDef{1029}},
     {Variant(u"a"), Variant(u"A"), Variant(u"c"), Variant(u"ča"), Variant(u"h"), Variant(u"ch")}},
    {{"dt", nxtDate}, {On(1, 1, 1), On(1899, 12, 29), On(1899, 12, 30), On(2024, 1, 31)}},
    {{"ts", nxtDateTime},
     {On(1899, 12, 29, kDay / 4), On(1899, 12, 29, kDay - 1), On(2024, 1, 31, 37'230'001),
      On(2024, 2, 29, 37'230'001), On(9999, 12, 31, kDay - 1)}},
    {{"tm", nxtTime}, {Int(0), Int(37'230'001), Int(kDay - 1)}},
    {{"f", nxtBoolean}, {Variant(false), Variant(true)}},
};

class Writer {
 public:
  explicit Writer(uint32_t seed) : random_(seed) {}

  size_t Below(size_t count) { return random_() % count; }
  template <typename T>
  T OneOf(const std::vector<T>& choices) {
    return choices[Below(choices.size())];
  }

  Piece Number(int depth) {
    if (depth == 0) return Below(3) != 0 ? Name(Below(kTexts)) : NumberLiteral();
    const Piece a = Number(depth - 1);
    const Piece b = Number(static_cast<int>(Below(depth)));
    switch (Below(14)) {
      case 0:
        return Whole(a.whole, UnlessNull(
                                  fmt::format("-({})", a.sql),
                                  [](Operands x) { return Calculated('-', Int(0), x[0]); }, a));
      case 1:
      case 2:
      case 3:
      case 4:
        return AsAnyNumber(Choice(Condition(depth - 1), a, b));
      case 5:
      case 6:
        return AsAnyNumber(OfNumber(a));
      case 7:
        return AsAnyNumber(Whole(true, OfText(String(depth - 1))));
      case 8:
        return AsAnyNumber(OfMoments(kMoments + Below(2), depth - 1));
      default:
        const char sign = "+-*/"[Below(4)];
        const bool whole = a.whole && b.whole;
        return Whole(whole,
                     UnlessNull(
                         fmt::format("({} {} {})", a.sql, sign, b.sql),
                         [=](Operands x) { return Calculated(sign, x[0], x[1], whole); }, a, b));
    }
  }

  Piece String(int depth) {
    if (depth == 0) return Below(3) != 0 ? Name(kTexts + Below(kMoments - kTexts)) : TextLiteral();
    const Piece a = String(depth - 1);
    Piece result;
    if (const size_t way = Below(4); way == 0) {
      const size_t start = 1 + Below(4);
      const auto part = [=](Operands x) {
        return Text(x[0]).substr(std::min(start - 1, Text(x[0]).size()), 2);
      };
      result = UnlessNull(fmt::format("SUBSTRING({} FROM {} FOR 2)", a.sql, start), part, a);
    } else if (way == 1) {
      result = UnlessNull(
          fmt::format("TRIM(TRAILING FROM {})", a.sql), [](Operands x) { return Text(x[0], true); },
          a);
    } else {
      const Piece b = String(0);
      result = UnlessNull(
          fmt::format("{} || {}", a.sql, b.sql), [](Operands x) { return Text(x[0]) + Text(x[1]); },
          a, b);
      result.padded = a.padded && b.padded;
    }
    result.czech = a.czech;
    return result;
  }

  // OR without a true term is what its last term is, AND what its first factor that isn't true is.
  Piece Condition(int depth) {
    const auto term = [&] { return Chain(" AND ", false, [&] { return Factor(depth); }); };
    return Chain(" OR ", true, term);
  }

  // True after a text like NOT (f AND (f OR g)), which simplifying makes NOT f. Where f is unknown,
  // so is NOT f, but NOT before brackets with AND or OR is true.
  bool has_not_before_nested_brackets = false;

 private:
  static Piece Whole(bool whole, Piece piece) {
    piece.whole = whole;
    return piece;
  }

  static Piece Name(size_t column) {
    const TnxSqlColumnDef& definition = kColumns[column].definition;
    return {definition.name,
            [=](const Row& row) { return row[column]; },
            definition.decimals != 0,
            false,
            definition.locale.has_value(),
            IsIntegerFieldType(definition.type)};
  }

  // Most functions may be compared with numbers of some types only, but COALESCE with all.
  static Piece AsAnyNumber(const Piece& number) {
    return Whole(number.whole, {"COALESCE(" + number.sql + ")", number.value});
  }

  Piece Choice(const Piece& when, const Piece& a, const Piece& b) {
    const size_t way = Below(4);
    return Whole(way == 2 ? b.whole : a.whole && (b.whole || way == 3), ChoiceOf(way, when, a, b));
  }
  static Piece ChoiceOf(size_t way, const Piece& when, const Piece& a, const Piece& b) {
    const auto same = [](const Variant& x, const Variant& y) {
      return !x.IsNull() && !y.IsNull() && OrderOfNumbers(x, y) == 0;
    };
    switch (way) {
      case 0:
        return {fmt::format("COALESCE({}, {})", a.sql, b.sql), [=](const Row& row) {
                  const Variant first = a.value(row);
                  return first.IsNull() ? b.value(row) : first;
                }};
      case 1:
        return {fmt::format("CASE WHEN {} THEN {} WHEN f THEN NULL ELSE {} END", when.sql, a.sql,
                            b.sql),
                [=](const Row& row) {
                  if (Is(when.value(row), true)) return a.value(row);
                  return Is(row[kTruth], true) ? kNull : b.value(row);
                }};
      case 2:
        return {fmt::format("CASE {} WHEN y THEN {} WHEN 2.0 THEN 7 END", a.sql, b.sql),
                [=](const Row& row) {
                  const Variant x = a.value(row);
                  return same(x, row[0]) ? b.value(row) : same(x, Variant(2.0)) ? Int(7) : kNull;
                }};
      default:
        return {fmt::format("NULLIF({}, {})", a.sql, b.sql), [=](const Row& row) {
                  const Variant x = a.value(row);
                  return same(x, b.value(row)) ? kNull : x;
                }};
    }
  }

  Piece OfNumber(const Piece& a) {
    const auto [form, function] = OneOf<std::pair<std::string, Variant (*)(const Variant&)>>(
        {{"ABS({})", [](auto& x) { return x.ToDouble() < 0 ? Calculated('-', Int(0), x) : x; }},
         {"FLOOR({})", [](auto& x) { return Variant(std::floor(InIntegerRange(x))); }},
         {"CEILING({})", [](auto& x) { return Cut(Variant(std::ceil(InIntegerRange(x)))); }},
         {"CAST({} AS BIGINT)", Cut},
         {"MOD(CAST({} AS BIGINT), 3)", [](auto& x) { return Int(Cut(x).ToInt64() % 3); }}});
    return Whole(a.whole || form.find("BIGINT") != form.npos,
                 UnlessNull(
                     fmt::format(fmt::runtime(form), a.sql),
                     [f = function](Operands x) { return f(x[0]); }, a));
  }

  Piece OfText(const Piece& a) {
    if (Below(2) == 0) {
      const auto length = [](Operands x) { return std::ssize(Text(x[0])); };
      return UnlessNull(fmt::format("CHAR_LENGTH({})", a.sql), length, a);
    }
    return {fmt::format("POSITION('A' IN UPPER({}))", a.sql), [=](const Row& row) {
              return Int(static_cast<int64_t>(Text(a.value(row)).find_first_of(u"aA") + 1));
            }};
  }

  // Of the column's type.
  Piece PointInTime(size_t column, int depth) {
    const TnxFieldType type = kColumns[column].definition.type;
    if (depth == 0 || type == nxtTime) {
      if (Below(3) != 0) return Name(column);
      const Variant value = OneOf(kColumns[column].values);
      return {fmt::format("{} '{}'", nxFieldTypeSqlName(type), MomentText(type, value)),
              [=](const Row&) { return value; }};
    }
    const std::array<std::tuple<const char*, int, int64_t>, 4> intervals = {
        {{"'1' MONTH", 1, 0},
         {"'1' DAY", 0, kDay},
         {"'0.001' SECOND", 0, 1},
         {"'17:59:59.999' HOUR TO SECOND", 0, kDay * 3 / 4 - 1}}};
    const auto interval = intervals[Below(type == nxtDate ? 2 : 4)];
    const int sign = Below(2) == 0 ? 1 : -1;
    const Piece from = PointInTime(column, depth - 1);
    const auto move = [=](Operands x) {
      return Moved(x[0].ToInt64(), sign * std::get<1>(interval), sign * std::get<2>(interval));
    };
    return UnlessNull(
        fmt::format("{} {} INTERVAL {}", from.sql, sign < 0 ? '-' : '+', std::get<0>(interval)),
        move, from);
  }

  Piece OfMoments(size_t column, int depth) {
    const Piece a = PointInTime(column, depth);
    if (Below(2) == 0) {
      const auto day = [](Operands x) { return int64_t{unsigned{DayOf(x[0].ToInt64()).day()}}; };
      return Whole(true, UnlessNull(fmt::format("EXTRACT(DAY FROM {})", a.sql), day, a));
    }
    const Piece b = PointInTime(column, 0);
    const auto days = [](Operands x) { return 1.0 * (x[0].ToInt64() - x[1].ToInt64()) / kDay; };
    return UnlessNull(fmt::format("({}) - {}", a.sql, b.sql), days, a, b);
  }

  Piece NumberLiteral() {
    const auto [sql, value] =
        OneOf<std::pair<std::string, Variant>>({{"0", Int(0)},
                                                {"2", Int(2)},
                                                {"-1", Int(-1)},
                                                {"9223372036854775807", Int(INT64_MAX)},
                                                {"-9223372036854775808", Int(INT64_MIN)},
                                                {"0.3", Variant(0.3)},
                                                {"CAST(0.5 AS MONEY)", Money(5'000)},
                                                {"CAST(NULL AS INT)", kNull}});
    return Whole(value.IsNull() || value.GetKind() == Kind::kInt64,
                 {sql, [value = value](const Row&) { return value; }});
  }

  Piece TextLiteral() {
    const auto text = OneOf<std::u16string>({u"", u"a", u"a ", u"až", u"Ω", u"c", u"h"});
    return {"N'" + ToUtf8(text) + "'", [=](const Row&) { return Variant(text); }, !text.empty(),
            true};
  }

  Piece Chain(std::string_view word, bool ends_with_true, const std::function<Piece()>& next) {
    Piece chain = next();
    while (Below(3) == 0) {
      const Piece more = next();
      chain = {fmt::format("{}{}{}", chain.sql, word, more.sql), [=](const Row& row) {
                 const Variant first = chain.value(row);
                 return Is(first, true) == ends_with_true ? first : more.value(row);
               }};
    }
    return chain;
  }

  Piece Factor(int depth) {
    const bool brackets = depth > 0 && Below(3) == 0;
    const Piece inner = brackets ? Bracketed(depth - 1) : Predicate(static_cast<int>(Below(2)));
    if (Below(4) != 0) return inner;
    if (brackets) {
      has_not_before_nested_brackets |= depth > 1;
      return {"NOT " + inner.sql,
              [=](const Row& row) { return Variant(!Is(inner.value(row), true)); }};
    }
    return UnlessNull(
        "NOT " + inner.sql, [](Operands x) { return Is(x[0], false); }, inner);
  }

  Piece Bracketed(int depth) {
    const bool either = Below(2) == 0;
    const Piece a = Factor(depth);
    Piece b = Factor(depth);
    while (b.sql == a.sql) b = Factor(depth);
    return {fmt::format("({} {} {})", a.sql, either ? "OR" : "AND", b.sql), [=](const Row& row) {
              const Variant first = a.value(row);
              return Is(first, true) == either ? first : b.value(row);
            }};
  }

  Piece Predicate(int depth) {
    const size_t column = Below(kTruth);  // whose kind the operands have
    const bool texts = column >= kTexts && column < kMoments;
    const auto operand = [&](int levels) {
      if (column >= kMoments) return PointInTime(column, levels);
      return texts ? String(levels) : Number(levels);
    };
    const Piece a = operand(depth);
    const Piece b = operand(0);
    const bool negated = Below(2) == 0;
    switch (Below(8)) {
      case 0:
        return Name(kTruth);
      case 1:
        return {b.sql + (negated ? " IS NOT NULL" : " IS NULL"),
                [=](const Row& row) { return Variant(b.value(row).IsNull() != negated); }};
      case 2:
        return In(a, b, operand(0), negated);
      case 3:
        return texts && Below(3) != 0 ? LikeOf(a, negated) : Between(a, b, operand(0), negated);
      default:
        return negated ? Comparison(a, b) : Comparison(b, a);
    }
  }

  Piece Comparison(const Piece& a, const Piece& b) {
    const auto sign = OneOf<std::string_view>({"=", "<>", "<", "<=", ">", ">="});
    return UnlessNull(
        fmt::format("{} {} {}", a.sql, sign, b.sql),
        [=](Operands x) { return Holds(sign, x[0], x[1], RulesOf(a, b)); }, a, b);
  }

  static Piece Between(const Piece& a, const Piece& low, const Piece& high, bool negated) {
    const auto inside = [=](Operands x) {
      return (Holds(">=", x[0], x[1], RulesOf(a, low)) &&
              Holds("<=", x[0], x[2], RulesOf(a, high))) != negated;
    };
    return UnlessNull(
        fmt::format("{} {}BETWEEN {} AND {}", a.sql, negated ? "NOT " : "", low.sql, high.sql),
        inside, a, low, high);
  }

  static Piece In(const Piece& a, const Piece& b, const Piece& c, bool negated) {
    return {fmt::format("{} {}IN ({}, {})", a.sql, negated ? "NOT " : "", b.sql, c.sql),
            [=](const Row& row) {
              const Variant x = a.value(row);
              const auto equals = [&](const Piece& item) {
                const Variant y = item.value(row);
                return !y.IsNull() && Holds("=", x, y, RulesOf(a, item));
              };
              if (x.IsNull()) return kNull;
              return Variant((equals(b) || equals(c)) != negated);
            }};
  }

  Piece LikeOf(const Piece& a, bool negated) {
    const auto pattern = OneOf<std::u16string>({u"", u"%", u"a%", u"%ž", u"_", u"%a_%", u"a%a"});
    const auto fits = [=](Operands x) {
      std::u16string text = Text(x[0], a.padded);
      if (a.padded) text = text.empty() ? Text(x[0]) : text.substr(text.find_first_not_of(u' '));
      return Like(text, pattern) != negated;
    };
    return UnlessNull(fmt::format("{} {}LIKE '{}'", a.sql, negated ? "NOT " : "", ToUtf8(pattern)),
                      fits, a);
  }

  std::mt19937 random_;
};

}  // namespace nx::plain
