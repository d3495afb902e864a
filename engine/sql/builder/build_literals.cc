/*
 * Turns the literals of a script into literal nodes, and the DEFAULT clause of a column into a
 * kind with an optional constant. BuildLiteral and BuildDefaultLiteral each pick a builder from a
 * table by the grammar's alternative. Numbers are converted for integers, while floats, dates,
 * times and intervals keep their written text. Text is stored with the position it came from,
 * which has to be read before the text itself is passed.
 */
#include <algorithm>
#include <array>
#include <string>

#include "engine/sql/builder/builders.h"
#include "engine/sql/expression/data_type.h"
#include "engine/sql/expression/interval_literal.h"

namespace nx {
namespace {

using BuiltLiteral = std::unique_ptr<TnxSqlLiteral>;

// { "<character_string_literal>" }+, or with `national` { [ N ] "<character_string_literal>" }+
// Strings that follow each other are one text, which stands where the first does.
WrittenText PassPieces(ScriptReader& script, bool* national = nullptr) {
  std::string text;
  TextPosition position;
  while (script.Again()) {
    if (national != nullptr) *national |= script.Option("N");
    if (position.line == 0) position = script.Position();
    text += script.PassWritten().Text();
  }
  return WrittenText(std::move(text), /*quoted=*/true, position);
}

// With its quotes, if it has any.
WrittenText PassAsWritten(ScriptReader& script) {
  const TextPosition position = script.Position();
  return WrittenText(std::string(script.PassRaw()), /*quoted=*/false, position);
}

BuiltLiteral BuildString(ScriptReader& script) {
  auto literal = std::make_unique<TnxSQLStringLiteral>();
  literal->text = PassPieces(script, &literal->national);
  return literal;
}

// The pieces are joined with their escapes still in them; the character after UESCAPE is stored
// beside the text, and nothing is decoded here.
BuiltLiteral BuildUnicode(ScriptReader& script) {
  auto literal = std::make_unique<TnxSqlUnicodeLiteral>();
  script.Pass("U", "&");
  literal->text = PassPieces(script);
  if (script.Option("UESCAPE")) literal->escape.Set(script.PassString());
  return literal;
}

// Reads no sign: in an expression the minus belongs to the factor and is handled before the
// literal is reached.
BuiltLiteral BuildInteger(ScriptReader& script) {
  return std::make_unique<TnxSqlIntegerLiteral>(script.PassInt64());
}

// For defaults, where no factor exists to carry the minus. The sign is handed to PassInt64 so that
// the lowest 64-bit integer, whose positive counterpart doesn't fit, can be read.
BuiltLiteral BuildSignedInteger(ScriptReader& script) {
  const bool negative = script.Option("-");
  return std::make_unique<TnxSqlIntegerLiteral>(script.PassInt64(negative));
}

// Keeps the text unconverted: DATE '2024-01-31' stores the quoted part, quotes included, after the
// leading word has been passed.
template <typename Literal>
BuiltLiteral BuildWritten(ScriptReader& script, GrammarWord word = {}) {
  auto literal = std::make_unique<Literal>();
  script.Pass(word);
  literal->text = PassAsWritten(script);
  return literal;
}

BuiltLiteral BuildFloat(ScriptReader& script) { return BuildWritten<TnxSqlFloatLiteral>(script); }
BuiltLiteral BuildDate(ScriptReader& script) {
  return BuildWritten<TnxSqlDateLiteral>(script, "DATE");
}
BuiltLiteral BuildTime(ScriptReader& script) {
  return BuildWritten<TnxSqlTimeLiteral>(script, "TIME");
}
BuiltLiteral BuildTimestamp(ScriptReader& script) {
  return BuildWritten<TnxSqlTimestampLiteral>(script, "TIMESTAMP");
}

// UNKNOWN is built with the value false and told apart by the unknown flag, so that flag has to be
// checked before the value.
BuiltLiteral BuildBoolean(ScriptReader& script) {
  const size_t word = script.PassOne({"TRUE", "FALSE", "UNKNOWN"});
  auto literal = std::make_unique<TnxSqlBooleanLiteral>(word == 0);
  literal->unknown = word == 2;
  return literal;
}

// INTERVAL -'1-6' YEAR TO MONTH sets negative, keeps '1-6' with its quotes as text, and stores
// YEAR as first and MONTH as last. A parameter may take the place of the text; without TO, last
// keeps its initial value.
BuiltLiteral BuildInterval(ScriptReader& script) {
  auto literal = std::make_unique<TnxSqlIntervalLiteral>();
  script.Pass("INTERVAL");
  literal->negative = script.Option() && script.PassOne({"+", "-"}) == 1;
  if (script.Alternative() == 0) {
    literal->parameter = BuildParameter(script);
  } else {
    literal->text = PassAsWritten(script);
  }
  literal->first = BuildDatetimeField(script);
  if (script.Option("TO")) literal->last = BuildDatetimeField(script);
  return literal;
}

BuiltLiteral BuildBinary(ScriptReader& script) {
  auto literal = std::make_unique<TnxSqlBlobLiteral>();
  if (script.Alternative() == 0) {
    script.Pass("X");
    // Pieces come without their quotes, so one pair is put around the joined digits: X'ab' 'cd'
    // gives 'abcd'.
    literal->quoted.Set("'" + PassPieces(script).Text() + "'");
  } else {
    literal->bracketed = PassAsWritten(script);
  }
  return literal;
}

BuiltLiteral BuildGuid(ScriptReader& script) {
  auto literal = std::make_unique<TnxSqlGuidLiteral>();
  script.Pass("GUID");
  std::string text = script.PassString();
  // Stored in upper case, so GUIDs that differ just in the case of their letters end up with the
  // same text.
  for (char& c : text) c = AsciiUpper(c);
  literal->text.Set(text);
  return literal;
}

BuiltLiteral BuildNull(ScriptReader& script) {
  script.Pass("NULL");
  return std::make_unique<TnxSqlNullLiteral>();
}

// Has its own table because the grammar of defaults numbers its literals differently and takes
// signed integers. Unicode literals and NULL are not among them.
BuiltLiteral BuildDefaultLiteral(ScriptReader& script) {
  constexpr std::array kAlternatives = {
      BuildFloat,     BuildSignedInteger, BuildString,  BuildDate,   BuildTime,
      BuildTimestamp, BuildInterval,      BuildBoolean, BuildBinary, BuildGuid};
  return kAlternatives[script.Alternative()](script);
}

}  // namespace

// The empty first entry makes YEAR 1 and SECOND 6, so 0 is never the result of a written word. The
// order must match DateTimeField.
DateTimeField BuildDatetimeField(ScriptReader& script) {
  return script.PassOne<DateTimeField>({{}, "YEAR", "MONTH", "DAY", "HOUR", "MINUTE", "SECOND"});
}

BuiltLiteral BuildLiteral(ScriptReader& script) {
  constexpr std::array kAlternatives = {BuildString, BuildInteger, BuildFloat,     BuildBoolean,
                                        BuildDate,   BuildTime,    BuildTimestamp, BuildInterval,
                                        BuildBinary, BuildGuid,    BuildUnicode,   BuildNull};
  return kAlternatives[script.Alternative()](script);
}

void BuildDefaultValue(ScriptReader& script, SqlDefaultValue& value) {
  using enum DefaultKind;
  constexpr std::array kAlternatives = {kNone,
                                        kConstant,
                                        kEmpty,
                                        kCurrentDate,
                                        kCurrentTime,
                                        kCurrentTime,
                                        kCurrentTimestamp,
                                        kCurrentTimestamp,
                                        kNewGuid,
                                        kCurrentUser,
                                        kCurrentUser,
                                        kCurrentUser};
  // Several spellings lead to one kind, for example alternatives 4 and 5 to kCurrentTime. A
  // constant has a literal to build; the other kinds are one word, which is passed unread.
  value.kind = kAlternatives[script.Alternative()];
  if (value.kind == kConstant) {
    value.literal = BuildDefaultLiteral(script);
  } else {
    script.PassRaw();
  }
}

}  // namespace nx
