// Random expressions and conditions over rows full of NULLs and limits. Each is written together
// with a plain function that says what it means, and the engine has to agree with that in all the
// ways in which it comes to a tree and evaluates it.

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <functional>
#include <optional>
#include <random>
#include <string>
#include <vector>

#include "engine/sql/condition/condition.h"
#include "engine/sql/proxy_testing.h"
#include "engine/sql/register_classes.h"
#include "engine/sql/sql_testing.h"
#include "engine/sql/table/field_proxy.h"
#include "engine/sql/tree/parse.h"

namespace nx {
namespace {

using enum TnxFieldType;
using Kind = Variant::Kind;
// A product of two 64-bit integers fits, so overflow can be tested after calculating.
// __extension__ keeps pedantic compilers quiet about the type.
__extension__ using Wide = __int128;

// The reference. Its values are NULL, truths, 64-bit integers, money, doubles and texts.

using Row = std::vector<Variant>;
// Thrown where the engine has to raise an error. Outcome makes the same word of both.
struct Refused {};

const Variant kNull = Variant::Null();

Variant Int(int64_t number) { return Variant(number); }
bool Is(const Variant& value, bool truth) { return value == Variant(truth); }
bool IsMoney(const Variant& value) { return value.GetKind() == Kind::kCurrency; }
bool IsDouble(const Variant& value) { return value.GetKind() == Kind::kDouble; }

// Of an integer or money, in ten-thousandths.
Wide Scaled(const Variant& value) {
  // The integer 2 becomes 20,000, as does the money 2.0000, so the two can be compared and added
  // exactly.
  return IsMoney(value) ? value.Get<Currency>().scaled : Wide{value.Get<int64_t>()} * 10'000;
}

int64_t Fitting(Wide number) {
  if (number < INT64_MIN || number > INT64_MAX) throw Refused();
  return static_cast<int64_t>(number);
}

Wide RoundedToEven(Wide scaled) {
  const Wide size = scaled < 0 ? -scaled : scaled;
  // Adds just under a half, and one more if the quotient is odd, so that ties go to the even
  // neighbour: 25,000 gives 29,999 / 10,000 = 2, and 35,000 gives 40,000 / 10,000 = 4. Working on
  // the size makes negative numbers mirror the positive ones.
  const Wide rounded = (size + 4'999 + size / 10'000 % 2) / 10'000;
  return scaled < 0 ? -rounded : rounded;
}

// A double on either side makes the result a double, as does a division with money. Otherwise
// money on either side gives money, and two integers give an integer. What doesn't fit its type is
// refused.
Variant Calculated(char sign, const Variant& a, const Variant& b) {
  const bool money = IsMoney(a) || IsMoney(b);
  if (sign == '/' && b.ToDouble() == 0) throw Refused();
  const auto apply = [sign](auto x, auto y) {
    return sign == '+' ? x + y : sign == '-' ? x - y : sign == '*' ? x * y : x / y;
  };
  if (IsDouble(a) || IsDouble(b) || (money && sign == '/')) {
    const double result = apply(a.ToDouble(), b.ToDouble());
    // For instance 1e308 * 2, which is infinite.
    if (!std::isfinite(result)) throw Refused();
    return Variant(result);
  }
  // The division truncates, so 7 / 2 is 3. INT64_MIN / -1 is calculated in 128 bits and then
  // refused by Fitting.
  if (!money) return Int(Fitting(apply(Wide{a.Get<int64_t>()}, Wide{b.Get<int64_t>()})));
  if (sign != '*') return Variant(Currency{Fitting(apply(Scaled(a), Scaled(b)))});
  // Two scaled numbers can exceed even 128 bits when multiplied. Whatever is beyond this bound
  // wouldn't fit into money anyway.
  if (std::fabs(a.ToDouble() * b.ToDouble()) > 1e20) throw Refused();
  // The product counts in 1e-8 and is rounded back to ten-thousandths: 0.0003 * 0.5 is 3 * 5,000 =
  // 15,000, which becomes 2, or 0.0002.
  return Variant(Currency{Fitting(RoundedToEven(Scaled(a) * Scaled(b)))});
}

template <typename T>
int Order(const T& a, const T& b) {
  return a < b ? -1 : b < a ? 1 : 0;
}

int OrderOfNumbers(const Variant& a, const Variant& b) {
  // Without doubles the comparison is exact, also for integers next to INT64_MAX, which a double
  // can't tell apart.
  if (!IsDouble(a) && !IsDouble(b)) return Order(Scaled(a), Scaled(b));
  const auto nearest = [](const Variant& value) {
    // Reads the decimal text, so the number is rounded once. Converting the scaled number to a
    // double and then dividing it could round twice.
    return IsDouble(value) ? value.Get<double>() : std::stod(fmt::format("{}e-4", Scaled(value)));
  };
  return Order(nearest(a), nearest(b));
}

std::u16string Text(const Variant& value, bool trim = false) {
  std::u16string text = value.ToText();
  while (trim && text.ends_with(u' ')) text.pop_back();
  return text;
}

// Both values must be texts or both numbers, since only the kind of the first is looked at.
// Predicate sees to that.
bool Holds(std::string_view sign, Variant a, Variant b, bool trim_a, bool trim_b) {
  int order =
      a.GetKind() == Kind::kText ? Order(Text(a, trim_a), Text(b, trim_b)) : OrderOfNumbers(a, b);
  // Only equality is tolerant. 0.1 + 0.2 = 0.3 is true, yet 0.1 + 0.2 <= 0.3 is false, as the sum
  // is slightly greater.
  const bool tolerant = (sign == "=" || sign == "<>") && IsDouble(a) && IsDouble(b);
  if (tolerant && std::fabs(a.ToDouble() - b.ToDouble()) < 1e-10) order = 0;
  // The order -1, 0 or 1 picks one character, and the comparison holds if its sign contains that.
  // So "<>" holds for -1 and 1, and "<=" for -1 and 0.
  return sign.find("<=>"[order + 1]) != std::string_view::npos;
}

bool Like(std::u16string_view text, std::u16string_view pattern) {
  if (pattern.empty()) return text.empty();
  // A % either stands for nothing, or takes one character and stays for the rest.
  if (pattern[0] == u'%')
    return Like(text, pattern.substr(1)) || (!text.empty() && Like(text.substr(1), pattern));
  return !text.empty() && (pattern[0] == u'_' || pattern[0] == text[0]) &&
         Like(text.substr(1), pattern.substr(1));
}

// A piece of SQL and its meaning. That of a condition is NULL where it is unknown.
struct Piece {
  std::string sql;
  // Takes a row with its values in the order of kColumns. May throw Refused.
  std::function<Variant(const Row&)> value;
  // A text whose trailing blanks don't count in comparisons.
  bool padded = false;
  // A text literal, which in a comparison follows the padding of the other side.
  bool literal = false;
};

// A NULL ends it, and what stands behind isn't evaluated.
template <typename Function, typename... Pieces>
Piece UnlessNull(std::string sql, Function function, Pieces... operands) {
  return {std::move(sql), [=](const Row& row) {
            std::vector<Variant> values;
            // The fold runs from left to right and stops at the first NULL, so NULL + 1 / 0 is
            // NULL and not refused. The function is called only when all operands have a value,
            // and may index them without a check.
            const bool null = (values.emplace_back(operands.value(row)).IsNull() || ...);
            return null ? kNull : Variant(function(values));
          }};
}
using Operands = const std::vector<Variant>&;

struct Column {
  TnxSqlColumnDef definition;
  std::vector<Variant> values;  // beside NULL
};

// The argument is in ten-thousandths, so Money(-5'000) is -0.5.
Variant Money(int64_t scaled) { return Variant(Currency{scaled}); }

// Five numbers, three texts and a truth.
const std::vector<Column> kColumns = {
    {{"y", nxtByte}, {Int(0), Int(1), Int(2), Int(255)}},
    {{"i", nxtInt32}, {Int(0), Int(-1), Int(2), Int(7), Int(INT32_MIN), Int(INT32_MAX)}},
    {{"l", nxtInt64}, {Int(0), Int(-1), Int(3), Int(INT64_MIN), Int(INT64_MAX)}},
    {{"m", nxtCurrency}, {Money(0), Money(1), Money(-5'000), Money(20'000), Money(INT64_MAX)}},
    {{"d", nxtDouble}, {Variant(0.0), Variant(0.1 + 0.2), Variant(-2.0), Variant(1e308)}},
    {{"c", nxtNullString, 3, 1}, {Variant(u"   "), Variant(u"a  "), Variant(u" až")}},
    {{"v", nxtNullString, 3}, {Variant(u""), Variant(u"a"), Variant(u"a "), Variant(u"až")}},
    {{"w", nxtWideString, 3}, {Variant(u""), Variant(u"a"), Variant(u"A"), Variant(u"žaΩ")}},
    {{"f", nxtBoolean}, {Variant(false), Variant(true)}},
};

// Writes random SQL together with its meaning. A seed gives the same piece on each run, so a
// failure can be repeated. For that, parts that draw random numbers are made in separate
// statements, as the order in which arguments are evaluated isn't fixed.
class Writer {
 public:
  explicit Writer(uint32_t seed) : random_(seed) {}

  // From 0 to count - 1; count must not be 0. A standard distribution could give other numbers
  // with another library.
  size_t Below(size_t count) { return random_() % count; }
  template <typename T>
  T OneOf(const std::vector<T>& choices) {
    return choices[Below(choices.size())];
  }

  // The first operand is one level lower and the second any number of levels lower, so the
  // recursion ends at depth 0 with a column or a literal. Five of nine choices are arithmetic.
  Piece Number(int depth) {
    // The numeric columns are the first five of kColumns.
    if (depth == 0) return Below(3) != 0 ? Name(Below(5)) : NumberLiteral();
    const Piece a = Number(depth - 1);
    const Piece b = Number(static_cast<int>(Below(depth)));
    switch (Below(9)) {
      case 0:
        // A subtraction from 0, so the negation of INT64_MIN is refused for want of room.
        return UnlessNull(
            fmt::format("-({})", a.sql), [](Operands x) { return Calculated('-', Int(0), x[0]); },
            a);
      case 1:
        // Not made by UnlessNull, since a NULL in front is what calls for the second operand. If
        // the first has a value, an error in the second must not show.
        return {fmt::format("COALESCE({}, {})", a.sql, b.sql), [=](const Row& row) {
                  const Variant first = a.value(row);
                  return first.IsNull() ? b.value(row) : first;
                }};
      case 2: {
        const Piece when = Condition(depth - 1);
        // Only the chosen branch is evaluated, so an error in the other one doesn't count. An
        // unknown condition takes ELSE.
        return {fmt::format("CASE WHEN {} THEN {} ELSE {} END", when.sql, a.sql, b.sql),
                [=](const Row& row) { return (Is(when.value(row), true) ? a : b).value(row); }};
      }
      case 3:
        // Both operands are evaluated before either is tested, so an error in the second counts
        // even if the first is NULL. The comparison has no tolerance here: 0.1 + 0.2 and 0.3 are
        // different.
        return {fmt::format("COALESCE(NULLIF({}, {}))", a.sql, b.sql), [=](const Row& row) {
                  const Variant x = a.value(row);
                  const Variant y = b.value(row);
                  return x.IsNull() || (!y.IsNull() && OrderOfNumbers(x, y) == 0) ? kNull : x;
                }};
      default:
        const char sign = "+-*/"[Below(4)];
        return UnlessNull(
            fmt::format("({} {} {})", a.sql, sign, b.sql),
            [=](Operands x) { return Calculated(sign, x[0], x[1]); }, a, b);
    }
  }

  Piece String(int depth) {
    // The text columns are numbers 5 to 7 of kColumns.
    if (depth == 0) return Below(3) != 0 ? Name(5 + Below(3)) : TextLiteral();
    const Piece a = String(depth - 1);
    if (Below(2) == 0) {
      const size_t start = 1 + Below(4);
      const auto part = [=](Operands x) {
        // A start behind the end gives an empty text. Without the minimum, substr would throw: for
        // two characters and start 4, it begins at 2 instead of 3.
        return Text(x[0]).substr(std::min(start - 1, Text(x[0]).size()), 2);
      };
      return UnlessNull(fmt::format("SUBSTRING({} FROM {} FOR 2)", a.sql, start), part, a);
    }
    const Piece b = String(0);
    Piece joined = UnlessNull(
        fmt::format("{} || {}", a.sql, b.sql), [](Operands x) { return Text(x[0]) + Text(x[1]); },
        a, b);
    // One part that isn't padded makes the trailing blanks of the whole count. A substring is
    // never padded, as UnlessNull leaves the flag false.
    joined.padded = a.padded && b.padded;
    return joined;
  }

  // OR without a true term is what its last term is, AND what its first factor that isn't true is.
  Piece Condition(int depth) {
    // The depth is that of each factor. How many terms and factors there are is left to Chain.
    const auto term = [&] { return Chain(" AND ", false, [&] { return Factor(depth); }); };
    return Chain(" OR ", true, term);
  }

  // Simplifying may turn false into unknown and back inside brackets, which NOT lets show.
  bool has_not_before_brackets = false;

 private:
  static Piece Name(size_t column) {
    const TnxSqlColumnDef& definition = kColumns[column].definition;
    // Only column c has a fourth number in its definition, so it is the only padded one.
    return {definition.name, [=](const Row& row) { return row[column]; }, definition.decimals != 0};
  }

  Piece NumberLiteral() {
    // Chosen to meet the columns: the limits of 64 bits make sums overflow, and 0.3 is equal to
    // the 0.1 + 0.2 of column d only with tolerance.
    const auto [sql, value] =
        OneOf<std::pair<std::string, Variant>>({{"0", Int(0)},
                                                {"2", Int(2)},
                                                {"-1", Int(-1)},
                                                {"9223372036854775807", Int(INT64_MAX)},
                                                {"-9223372036854775808", Int(INT64_MIN)},
                                                {"0.3", Variant(0.3)},
                                                {"CAST(0.5 AS MONEY)", Money(5'000)},
                                                {"CAST(NULL AS INT)", kNull}});
    return {sql, [value = value](const Row&) { return value; }};
  }

  Piece TextLiteral() {
    const auto text = OneOf<std::u16string>({u"", u"a", u"a ", u"až", u"Ω"});
    // Marked as padded unless it is empty. Comparison uses this only when both sides are literals,
    // but joined texts and the left side of IN use it too.
    return {"N'" + ToUtf8(text) + "'", [=](const Row&) { return Variant(text); }, !text.empty(),
            true};
  }

  Piece Chain(std::string_view word, bool ends_with_true, const std::function<Piece()>& next) {
    Piece chain = next();
    // Each further part comes with a chance of one in three.
    while (Below(3) == 0) {
      const Piece more = next();
      // The function keeps a copy of the chain so far, so the parts are evaluated from left to
      // right. NULL AND false thus gives NULL, for the NULL ends it, while NULL OR false gives
      // false, the last term.
      chain = {fmt::format("{}{}{}", chain.sql, word, more.sql), [=](const Row& row) {
                 const Variant first = chain.value(row);
                 return Is(first, true) == ends_with_true ? first : more.value(row);
               }};
    }
    return chain;
  }

  Piece Factor(int depth) {
    // Without brackets the factor is a predicate, which ends the recursion at depth 0.
    const bool brackets = depth > 0 && Below(3) == 0;
    const Piece inner = brackets ? Bracketed(depth - 1) : Predicate(static_cast<int>(Below(2)));
    if (Below(4) != 0) return inner;
    // Also set by a condition deep inside a CASE, since one Writer writes all the parts. It is
    // never cleared, so each condition needs a Writer of its own.
    has_not_before_brackets |= brackets;
    return UnlessNull(
        "NOT " + inner.sql, [](Operands x) { return Is(x[0], false); }, inner);
  }

  // What is put together is false where it is unknown.
  Piece Bracketed(int depth) {
    const bool either = Below(2) == 0;
    const Piece a = Factor(depth);
    const Piece b = Factor(depth);
    return {fmt::format("({} {} {})", a.sql, either ? "OR" : "AND", b.sql), [=](const Row& row) {
              // The first operand decides alone if it is true under OR or isn't true under AND.
              // Two unknown ones under OR give false, so a NOT in front of them gives true.
              return Variant(Is(a.value(row), true) == either ? either : Is(b.value(row), true));
            }};
  }

  Piece Predicate(int depth) {
    const bool texts = Below(3) == 0;
    // One choice for all operands, so a text never meets a number.
    const auto operand = [&](int levels) { return texts ? String(levels) : Number(levels); };
    const Piece a = operand(depth);
    const Piece b = operand(0);
    const bool negated = Below(2) == 0;
    switch (Below(8)) {
      case 0:
        // The truth column f, standing alone as a condition. The operands drawn above go unused.
        return Name(8);
      case 1:
        // The answer is a truth even for NULL, so this doesn't go through UnlessNull.
        return {b.sql + (negated ? " IS NOT NULL" : " IS NULL"),
                [=](const Row& row) { return Variant(b.value(row).IsNull() != negated); }};
      case 2:
        return In(a, b, operand(0), negated);
      case 3:
        return texts ? LikeOf(a, negated) : Between(a, b, operand(0), negated);
      default:
        // Here the draw for negation only decides on which side the deeper operand stands.
        return negated ? Comparison(a, b) : Comparison(b, a);
    }
  }

  Piece Comparison(const Piece& a, const Piece& b) {
    const auto sign = OneOf<std::string_view>({"=", "<>", "<", "<=", ">", ">="});
    // A literal takes over the padding of the other side. For c = N'a ' both sides are trimmed, so
    // "a  " is equal. For v = N'a ' neither is, so "a" differs from "a ".
    const bool trim_a = a.literal ? b.padded : a.padded;
    const bool trim_b = b.literal && !a.literal ? a.padded : b.padded;
    return UnlessNull(
        fmt::format("{} {} {}", a.sql, sign, b.sql),
        [=](Operands x) { return Holds(sign, x[0], x[1], trim_a, trim_b); }, a, b);
  }

  static Piece Between(const Piece& a, const Piece& low, const Piece& high, bool negated) {
    const auto inside = [=](Operands x) {
      // Without the tolerance that = has for doubles. A NULL as either bound makes the whole NULL,
      // even where the other bound already rules the number out.
      return (OrderOfNumbers(x[0], x[1]) >= 0 && OrderOfNumbers(x[0], x[2]) <= 0) != negated;
    };
    return UnlessNull(
        fmt::format("{} {}BETWEEN {} AND {}", a.sql, negated ? "NOT " : "", low.sql, high.sql),
        inside, a, low, high);
  }

  static Piece In(const Piece& a, const Piece& b, const Piece& c, bool negated) {
    return {fmt::format("{} {}IN ({}, {})", a.sql, negated ? "NOT " : "", b.sql, c.sql),
            [=](const Row& row) {
              const Variant x = a.value(row);
              const auto equals = [&](const Variant& y) {
                // A NULL in the list is passed over, so 2 NOT IN (NULL, 7) is true. Whether blanks
                // count depends only on the left operand, for both sides.
                return !y.IsNull() && Holds("=", x, y, a.padded, a.padded);
              };
              if (x.IsNull()) return kNull;
              // The second element is evaluated only if the first isn't equal, so an error in it
              // may go unseen.
              return Variant((equals(b.value(row)) || equals(c.value(row))) != negated);
            }};
  }

  Piece LikeOf(const Piece& a, bool negated) {
    const auto pattern = OneOf<std::u16string>({u"", u"%", u"a%", u"%ž", u"_", u"%a_%", u"a%a"});
    const auto fits = [=](Operands x) {
      std::u16string text = Text(x[0], a.padded);
      // A padded text loses its leading blanks too, so " až" fits 'a%'. One of blanks alone keeps
      // them all and so fits '%' but not the empty pattern. After the trimming a text that isn't
      // empty has a character other than a blank, so the search finds one.
      if (a.padded) text = text.empty() ? Text(x[0]) : text.substr(text.find_first_not_of(u' '));
      return Like(text, pattern) != negated;
    };
    return UnlessNull(fmt::format("{} {}LIKE '{}'", a.sql, negated ? "NOT " : "", ToUtf8(pattern)),
                      fits, a);
  }

  std::mt19937 random_;
};

// The engine.

// Tells the kinds apart, but not the widths of integers.
std::string Shown(const Variant& value) {
  if (value.IsNull()) return "NULL";
  // Adding 0.0 turns -0.0 into 0.0, so the sign of a zero makes no difference.
  if (IsDouble(value)) return fmt::format("double {}", value.Get<double>() + 0.0);
  if (IsMoney(value)) return fmt::format("money {}", Scaled(value));
  return fmt::format(fmt::runtime(value.GetKind() == Kind::kText ? "'{}'" : "{}"),
                     ToUtf8(value.ToText()));
}

const std::string kRefused = "refused";

std::string Outcome(FunctionRef<Variant()> evaluate) {
  try {
    return Shown(evaluate());
  } catch (const Refused&) {
    return kRefused;
  } catch (const EnxBaseException& error) {
    // Only these two errors count as a refusal. The message of another one becomes the outcome,
    // which agrees with no expected value and so shows up in the failure.
    const bool expected = error.Code() == ErrorCode::kNumberOutOfRange ||
                          std::string_view(error.what()).find("Division by 0") != std::string::npos;
    return expected ? kRefused : error.what();
  }
}

// Stands above a condition in place of a statement.
class Scope final : public TnxSqlNode {
 public:
  explicit Scope(TnxSqlTableProxy& table) : table_(table) {}

  [[nodiscard]] std::string_view ClassName() const override { return "Scope"; }
  NodeMembers Members() override { return {condition}; }
  void Print(SqlText& sql) const override { sql << condition; }
  TnxSqlFieldProxy* ResolveColumn(TnxSqlContext& /*context*/, ColumnQuestion& question) override {
    // Answers for the columns in the condition, which look for their table in the nodes above
    // them.
    return table_.FieldByName(question.column);
  }

  Child<TnxSqlCondExp> condition{this};

 private:
  TnxSqlTableProxy& table_;
};

// In turn as it is parsed, copied, stored and loaded, and printed and parsed again.
std::unique_ptr<TnxSqlNode> TreeOf(const Piece& piece, uint32_t turn) {
  std::unique_ptr<TnxSqlNode> tree = ParseSqlCondition(piece.sql);
  // The tests pass the seed as the turn and take the depth from seed % 3. As 3 and 4 have no
  // common factor, twelve seeds in a row bring each depth together with each way.
  switch (turn % 4) {
    case 0:
      return tree;
    case 1:
      return tree->Clone();
    case 2:
      return Loaded(Stored(*tree));
    default:
      return ParseSqlCondition(tree->GetSqlText());
  }
}

// A number from the environment variable NX_RANDOM_EXPRESSIONS asks for a longer run.
uint32_t Rounds() {
  const char* wanted = std::getenv("NX_RANDOM_EXPRESSIONS");
  // A value that doesn't begin with a number makes std::stoul throw.
  return wanted != nullptr ? static_cast<uint32_t>(std::stoul(wanted)) : 1200;
}

// Holds 40 rows twice, as values for the reference and as records for the engine. A row's number
// is its index in both.
class RandomExpressionsTest : public ProxyTest {
 protected:
  RandomExpressionsTest() {
    RegisterSqlClasses();
    std::vector<TnxSqlColumnDef> definitions;
    for (const Column& column : kColumns) definitions.push_back(column.definition);
    table_ = Result(definitions);
    // The seed is fixed, so all tests see the same rows whatever expressions they try.
    for (Writer dice(0); rows_.size() < 40;) {
      std::byte* record = records_.emplace_back(table_->RecordLength()).data();
      Row& row = rows_.emplace_back();
      for (const Column& column : kColumns) {
        // About one value in five is NULL, in each column.
        row.push_back(dice.Below(5) == 0 ? kNull : dice.OneOf(column.values));
        table_->Fields()[row.size() - 1].SetValueIn(record, row.back());
      }
    }
  }

  // One row after the other; then in a batch of the rows that raise nothing, and in one of all.
  void Check(const Piece& piece, std::unique_ptr<TnxSqlNode> tree, bool condition) {
    WithBatch(std::move(tree), [&](TnxSqlCondExp& node, const RowBatch& batch) {
      std::vector<std::string> expected;
      std::vector<RowNumber> sound;
      for (const RowNumber row : batch.Rows()) {
        // Filled for each row in turn, so that the row's number can serve as the index.
        expected.push_back(Outcome([&] { return piece.value(rows_[row]); }));
        if (expected[row] != kRefused) sound.push_back(row);
        // Evaluating without a batch reads the row on which the table stands.
        batch.StandOn(row);
        // Here unknown and false are told apart. The batches below only show whether a condition
        // takes the row.
        ASSERT_EQ(Outcome([&] { return condition ? TruthOf(node) : node.GetValue(context_); }),
                  expected[row])
            << piece.sql << ", row " << row;
      }
      const std::vector<Variant> values = InBatch(node, batch, sound, condition);
      for (const RowNumber row : sound) {
        const Variant value = piece.value(rows_[row]);
        ASSERT_EQ(Shown(values[row]), condition ? Shown(Variant(Is(value, true))) : expected[row])
            << piece.sql << ", row " << row << " of a batch";
      }
      // A batch of all rows has to fail exactly if one of its rows does. Which value is returned
      // doesn't matter, as it is only compared with the refusal.
      EXPECT_EQ(
          Outcome([&] { return InBatch(node, batch, batch.Rows(), condition)[0]; }) == kRefused,
          sound.size() < batch.count)
          << piece.sql;
    });
  }

  // It takes the same rows. Its parts come in another order, and so may raise for other rows.
  void CheckSimplified(const Piece& piece) {
    WithBatch(ParseSqlCondition(piece.sql), [&](TnxSqlCondExp& node, const RowBatch& batch) {
      // One step may make room for another, so it is repeated until nothing is left to simplify.
      while (node.Simplify(context_)) {
      }
      for (const RowNumber row : batch.Rows()) {
        const auto wanted = Outcome([&] { return Variant(Is(piece.value(rows_[row]), true)); });
        // Each row goes in a batch of its own, so that an error in one doesn't hide the results of
        // the others.
        const auto found = Outcome([&] { return InBatch(node, batch, {&row, 1}, true)[row]; });
        ASSERT_TRUE(found == wanted || found == kRefused || wanted == kRefused)
            << piece.sql << " as " << node.GetSqlText() << ", row " << row << ": " << found;
      }
    });
  }

 private:
  void WithBatch(std::unique_ptr<TnxSqlNode> tree,
                 FunctionRef<void(TnxSqlCondExp&, const RowBatch&)> check) {
    Scope scope(*table_);
    // The condition must hang below the scope before it is evaluated, or its columns wouldn't find
    // the table.
    scope.condition = TakeAs<TnxSqlCondExp>(tree);
    std::vector<const std::byte*> records;
    for (const auto& record : records_) records.push_back(record.data());
    const std::vector<RefNr> refs(records.size());
    // Points into the local vectors, so the batch may only be used until check returns.
    const RowBatch::Source source{table_.get(), records.data(), refs.data()};
    check(*scope.condition, {{&source, 1}, static_cast<uint32_t>(records.size())});
  }

  Variant TruthOf(TnxSqlCondExp& node) {
    const TnxSqlTriState truth = node.Test(context_);
    return truth == TnxSqlTriState::kUnknown ? kNull : Variant(truth == TnxSqlTriState::kTrue);
  }

  // By the row's number; of a condition, whether it takes the row.
  std::vector<Variant> InBatch(TnxSqlCondExp& node, const RowBatch& batch, RowSet rows,
                               bool condition) {
    // Rows that weren't asked for or weren't taken stay false.
    std::vector<Variant> results(batch.count, Variant(false));
    if (condition) {
      RowList room;
      for (const RowNumber row : node.Select(context_, batch, rows, room))
        results[row] = Variant(true);
    } else {
      Values values;
      node.Evaluate(context_, batch, rows, values);
      for (const RowNumber row : rows) results[row] = values.At(row);
    }
    return results;
  }

  TnxSqlContext context_{&database_, nullptr};
  std::unique_ptr<TnxSqlTableProxy> table_;
  std::vector<Row> rows_;
  std::vector<std::vector<std::byte>> records_;  // the same rows
};

TEST_F(RandomExpressionsTest, ValuesAreThoseOfTheReference) {
  // An ASSERT inside Check only leaves the function it stands in, so the loop itself has to stop
  // at the first seed that fails.
  for (uint32_t seed = 0; seed < Rounds() && !HasFailure(); ++seed) {
    Writer writer(seed);
    const int depth = 1 + static_cast<int>(seed % 3);
    const Piece value = seed % 5 == 0 ? writer.String(depth) : writer.Number(depth);
    Check(value, TreeOf(value, seed), /*condition=*/false);
  }
}

TEST_F(RandomExpressionsTest, TruthsAreThoseOfTheReference) {
  for (uint32_t seed = 0; seed < Rounds() && !HasFailure(); ++seed) {
    Writer writer(seed);
    const Piece condition = writer.Condition(static_cast<int>(seed % 3));
    Check(condition, TreeOf(condition, seed), /*condition=*/true);
    // With a NOT before brackets, the simplified condition may rightly take other rows, so it
    // isn't compared.
    if (!writer.has_not_before_brackets) CheckSimplified(condition);
  }
}

}  // namespace
}  // namespace nx
