/*
 * Turns the part of a script that names a SQL data type into the fields of an SqlDataType.
 * BuildDataType reads which group of types was written and hands over to the numeric, character,
 * national or binary builder; dates, booleans and GUIDs it fills in itself. The builders share one
 * ScriptReader that moves forward as words are passed, so calls must come in the order in which
 * the words stand in the text. A character type may end with a collation, and the collation
 * readers also serve the query builders.
 */
#include <array>
#include <utility>

#include "engine/sql/builder/builders.h"
#include "engine/sql/expression/data_type.h"
#include "engine/sql/value/arithmetic.h"

namespace nx {
namespace {

using enum TnxFieldType;

// length
int32_t PassLength(ScriptReader& script) {
  script.Pass("(");
  const int32_t length = script.PassInt32();
  script.Pass(")");
  return length;
}

// [ length ]
int32_t PassLengthOr(ScriptReader& script, int32_t otherwise) {
  return script.Option() ? PassLength(script) : otherwise;
}

// precision_scale; what isn't written stays.
template <typename Integer>
void PassTwoNumbers(ScriptReader& script, Integer& first, Integer& second) {
  // Reads 64 bits and narrows only after the check, so a number too large for the field raises an
  // error instead of being cut: 3000000000 is refused where Integer is int32_t.
  const auto pass = [&script](Integer& number) {
    const int64_t written = script.PassInt64();
    if (!std::in_range<Integer>(written)) RaiseNumberOutOfRange();
    number = static_cast<Integer>(written);
  };
  if (!script.Option("(")) return;
  pass(first);
  if (script.Option(",")) pass(second);
  script.Pass(")");
}

// The length of a large object means nothing.
void PassLargeObject(ScriptReader& script, SqlDataType& type, TnxFieldType field_type) {
  type.type = field_type;
  // The caller has already passed the word or words before LARGE, so these two are what is left of
  // the longer spelling.
  if (script.NextIs("LARGE")) script.Pass("LARGE", "OBJECT");
  PassLengthOr(script, 0);
}

// For strings, decimals marks a fixed length: CHAR(20) gives units 20 and decimals 1, VARCHAR(20)
// gives units 20 and decimals 0. Without a written length, units is 1.
void PassString(ScriptReader& script, SqlDataType& type, TnxFieldType field_type, bool fixed) {
  type.type = field_type;
  type.units = PassLengthOr(script, 1);
  type.decimals = fixed ? 1 : 0;
}

void SetSingleCharacter(SqlDataType& type, TnxFieldType field_type) {
  type.type = field_type;
  type.units = type.decimals = 1;
}

void BuildNumericType(ScriptReader& script, SqlDataType& type) {
  constexpr int32_t kDefaultPrecision = 16;
  // The index is the grammar's alternative, so a new spelling must go in at the same place in
  // both; alternative 10, for example, gives nxtAutoInc.
  constexpr std::array kAlternatives = {nxtByte,     nxtByte,   nxtWord16, nxtWord32, nxtInt32,
                                        nxtInt32,    nxtInt16,  nxtInt8,   nxtInt64,  nxtInt64,
                                        nxtAutoInc,  nxtSingle, nxtDouble, nxtDouble, nxtExtended,
                                        nxtCurrency, nxtBCD,    nxtBCD,    nxtBCD};
  type.type = kAlternatives[script.Alternative()];
  // A type that begins with DOUBLE has one more word, which PassRaw then takes just as it takes
  // the single word of the other types.
  if (script.NextIs("DOUBLE")) script.Pass("DOUBLE");
  script.PassRaw();
  if (type.type == nxtAutoInc) PassTwoNumbers(script, type.auto_inc_start, type.auto_inc_step);
  if (type.type == nxtSingle) type.decimals = PassLengthOr(script, 0);
  // The default must be set before the brackets are read, since PassTwoNumbers leaves alone what
  // isn't written: nxtBCD with (10) ends with units 10, without brackets it keeps 16.
  if (type.type == nxtCurrency || type.type == nxtBCD) type.units = kDefaultPrecision;
  if (type.type == nxtCurrency) type.decimals = 4;
  if (type.type == nxtBCD) PassTwoNumbers(script, type.units, type.decimals);
}

// ( CHAR [ VARYING ] ) | ( CHARACTER [ VARYING ] ) | VARCHAR; true when the length is fixed.
bool PassCharacterWords(ScriptReader& script) {
  // VARCHAR varies by itself, so the test stops there and VARYING is not looked for; CHAR is fixed
  // unless VARYING follows.
  const bool varchar = script.Alternative() == 2;
  script.PassRaw();
  return !varchar && !script.Option("VARYING");
}

// ( NCHAR [ VARYING ] ) | NVARCHAR | ( NATIONAL ( CHARACTER | CHAR ) [ VARYING ] ); true when the
// length is fixed.
bool PassNationalWords(ScriptReader& script) {
  const uint8_t alternative = script.Alternative();
  script.PassRaw();
  if (alternative == 2) script.PassOne({"CHARACTER", "CHAR"});
  return alternative != 1 && !script.Option("VARYING");
}

void BuildCharacterType(ScriptReader& script, SqlDataType& type) {
  constexpr std::array kAlternatives = {nxtBlobMemo,    nxtBlobMemo,   nxtBlobMemo, nxtBlobMemo,
                                        nxtShortString, nxtNullString, nxtChar,     nxtNullString};
  constexpr uint8_t kCharacterWords = 5;
  const uint8_t alternative = script.Alternative();
  const TnxFieldType field_type = kAlternatives[alternative];
  bool fixed = false;
  // The other alternatives have one leading word, and the strings among them keep fixed at false.
  if (alternative == kCharacterWords) {
    fixed = PassCharacterWords(script);
  } else {
    script.PassRaw();
  }
  if (field_type == nxtBlobMemo) {
    PassLargeObject(script, type, field_type);
  } else if (field_type == nxtChar) {
    SetSingleCharacter(type, field_type);
  } else {
    PassString(script, type, field_type, fixed);
  }
  if (script.Option()) BuildCharacterSet(script, type.character_set);
}

void BuildNationalCharacterType(ScriptReader& script, SqlDataType& type) {
  const uint8_t alternative = script.Alternative();
  // The argument is evaluated before PassString runs, so the type's words are passed before its
  // length is read.
  if (alternative == 2) return PassString(script, type, nxtWideString, PassNationalWords(script));
  if (alternative == 0) script.Pass("NATIONAL");
  script.PassRaw();
  if (alternative == 5) return SetSingleCharacter(type, nxtWideChar);
  PassLargeObject(script, type, nxtBlobWideMemo);
}

// A byte array must be written with a length, so PassLength is used without a default; the blob
// types go through PassLargeObject, where the length is optional.
void BuildBinaryType(ScriptReader& script, SqlDataType& type) {
  constexpr std::array kAlternatives = {nxtBlob, nxtBlob, nxtBlobGraphic, nxtByteArray};
  type.type = kAlternatives[script.Alternative()];
  script.PassRaw();
  if (type.type != nxtByteArray) return PassLargeObject(script, type, type.type);
  type.units = PassLength(script);
}

// Returns a flags object even when no option is written. The order of the pointers in the array
// must match the grammar's alternatives after IGNORE, and repeating an option just sets the same
// flag again.
std::unique_ptr<TnxSqlCompareFlags> BuildCompareOptions(ScriptReader& script) {
  auto flags = std::make_unique<TnxSqlCompareFlags>();
  const std::array ignored = {&flags->IgnoreKanaType, &flags->IgnoreNonSpace, &flags->IgnoreSymbols,
                              &flags->IgnoreWidth};
  while (script.Again("IGNORE")) {
    *ignored[script.Alternative()] = true;
    if (script.NextIs("KANA")) script.Pass("KANA");
    script.PassRaw();
  }
  flags->UseStringSort = script.Option("USE", "STRING", "SORT");
  return flags;
}

WrittenText PassName(ScriptReader& script) {
  // Taken before the name is passed, because reading it moves the reader on.
  const TextPosition position = script.Position();
  return WrittenText(script.PassString(), true, position);
}

}  // namespace

void BuildDataType(ScriptReader& script, SqlDataType& type) {
  switch (script.Alternative()) {
    case 0:
      return BuildNumericType(script, type);
    // A second choice tells plain from national characters; the collation follows the complete
    // type in both cases.
    case 1:
      (script.Alternative() == 0 ? BuildCharacterType : BuildNationalCharacterType)(script, type);
      return BuildCollation(script, type.collation);
    case 2: {
      constexpr std::array kWords = {nxtDate, nxtTime, nxtDateTime, nxtDateTime};
      type.type = kWords[script.PassOne({"DATE", "TIME", "DATETIME", "TIMESTAMP"})];
      return;
    }
    case 3:
      script.PassOne({"BOOL", "BOOLEAN"});
      type.type = nxtBoolean;
      return;
    case 4:
      return BuildBinaryType(script, type);
    default:
      type.type = script.PassOne({"RECREV", "GUID"}) == 0 ? nxtRecRev : nxtGuid;
  }
}

void BuildCharacterSet(ScriptReader& script, SqlCharacterSet& character_set) {
  if (script.Alternative() == 0) {
    script.Pass("CHARACTER", "SET");
    character_set.SetName(PassName(script));
  } else {
    script.Pass("CODEPAGE");
    character_set.code_page = script.PassInt32();
  }
}

void BuildCollation(ScriptReader& script, SqlCollation& collation) {
  if (script.Option()) BuildLocaleAndOptions(script, "COLLATE", collation);
}

// The word is a parameter so that a caller can introduce the name with something other than
// COLLATE. The compare options are read after a name and after a locale number alike, so flags is
// set in both cases.
void BuildLocaleAndOptions(ScriptReader& script, GrammarWord word, SqlCollation& collation) {
  if (script.Alternative() == 0) {
    script.Pass(word);
    collation.SetName(PassName(script));
  } else {
    script.Pass("LOCALE");
    collation.locale = script.PassInt32();
  }
  collation.flags = BuildCompareOptions(script);
}

}  // namespace nx
