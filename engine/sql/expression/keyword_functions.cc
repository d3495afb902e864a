#include "engine/sql/expression/keyword_functions.h"

#include <algorithm>
#include <array>

#include "engine/base/value/date_time.h"
#include "engine/server/cursor/table_cursor.h"
#include "engine/sql/expression/values.h"
#include "engine/sql/expression/wrong_type.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/value/byte_text.h"
#include "engine/sql/value/text_search.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

using enum TnxFieldType;

void CheckIsText(TnxSqlContext& context, const Child<TnxSqlSimpleExpression>& argument) {
  if (argument) argument->CheckResultType(context, nxtShortString);
}

// How many of these units one character of the text has.
int64_t CharacterSize(TnxSqlContext& context, LengthUnit unit, TnxSqlSimpleExpression& text) {
  return unit == LengthUnit::kOctets && text.GetType(context) == nxtWideString ? 2 : 1;
}

std::string_view UnitText(LengthUnit unit) {
  return unit == LengthUnit::kOctets ? " USING OCTETS " : "";
}

// The length of a column's BLOB, which needn't be read for that: it may be a film.
Variant LengthOfBlob(const TnxSqlFieldProxy& column) {
  const int64_t blob = column.GetBlobNr(column.Row().record);
  uint32_t length = 0;
  if (blob != 0) nxCheckErrorCode(column.Table().Cursor().Blobs().sbcBlobGetLength(blob, length));
  return length == 0 ? Variant::Null() : Variant(static_cast<int32_t>(length));
}

size_t NotNegative(int64_t number) { return static_cast<size_t>(std::max<int64_t>(number, 0)); }

Variant CutOut(const Variant& whole, size_t start, size_t length) {
  const std::u16string text = CharactersOf(whole);
  return LikeSource(whole, std::u16string_view(text).substr(std::min(start, text.size()), length));
}

}  // namespace

void TnxSqlsfPosition::Print(SqlText& sql) const {
  sql << " POSITION(" << needle << " IN " << haystack << UnitText(unit) << ")";
}

void TnxSqlsfPosition::Stream(RoutineStream& stream) {
  TnxSqlSimpleFunc::Stream(stream);
  if (!haystack) RoutineStream::RaiseDamaged();
}

TnxFieldType TnxSqlsfPosition::DetermineType(TnxSqlContext& context) {
  CheckIsText(context, needle);
  CheckIsText(context, haystack);
  return nxtInt32;
}

Variant TnxSqlsfPosition::ComputeValue(TnxSqlContext& context) {
  const Variant sought = needle->GetValue(context);
  const Variant text = haystack->GetValue(context);
  if (sought.IsEmptyOrNull() || text.IsEmptyOrNull()) return Variant(0);
  const std::u16string pattern = sought.ToText();
  if (pattern.empty()) return Variant(1);
  const auto found = static_cast<int64_t>(FindText(CharactersOf(text), pattern) + 1);
  return Variant(static_cast<int32_t>(found * CharacterSize(context, unit, *haystack)));
}

void PartOfText::CheckResultType(TnxSqlContext& /*context*/, TnxFieldType expected) {
  if (!IsCharacterOrBlobFieldType(expected)) RaiseWrongType(*this, expected);
}

TnxFieldType PartOfText::TypeOfPart(TnxSqlContext& context) {
  const TnxFieldType type = Source().GetType(context);
  return type == nxtChar ? nxtNullString : type == nxtWideChar ? nxtWideString : type;
}

void TnxSqlsfSubString::Print(SqlText& sql) const {
  sql << " SUBSTRING(" << source << " FROM " << start << (length ? " FOR " : "") << length;
  sql << UnitText(unit) << ")";
}

TnxFieldType TnxSqlsfSubString::DetermineType(TnxSqlContext& context) {
  CheckIsText(context, source);
  start->CheckResultType(context, nxtInt32);
  if (length) length->CheckResultType(context, nxtInt32);
  return TypeOfPart(context);
}

Variant TnxSqlsfSubString::ComputeValue(TnxSqlContext& context) {
  const Variant whole = source->GetValue(context);
  if (whole.IsEmptyOrNull()) return Variant::Null();
  const std::optional<Part> part = WantedPart(context);
  return part ? CutOut(whole, part->start, part->length) : Variant::Null();
}

// A start and a length that are the same for all rows are evaluated once. BLOBs may be films, so
// only one at a time is in memory.
void TnxSqlsfSubString::ComputeValues(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                                      Values& values) {
  const auto varies = [&](const auto& bound) {
    return bound && bound->GetSteadiness(context) == Steadiness::kRow;
  };
  if (varies(start) || varies(length) || IsBlobType(source->GetType(context)))
    return PartOfText::ComputeValues(context, batch, rows, values);
  Values texts;
  source->Evaluate(context, batch, rows, texts);
  RowList room;
  const RowSet present = texts.NotNull(rows, room);
  const std::optional<Part> part = present.empty() ? std::nullopt : WantedPart(context);
  values.BeginVariants(rows);
  for (const RowNumber row : rows) {
    values.SetVariant(row, part && !texts.null[row]
                               ? CutOut(texts.At(row), part->start, part->length)
                               : Variant::Null());
  }
  values.EndVariants(rows);
}

std::optional<TnxSqlsfSubString::Part> TnxSqlsfSubString::WantedPart(TnxSqlContext& context) {
  const Variant first = start->GetValue(context);
  if (first.IsEmptyOrNull()) return std::nullopt;
  const Variant count = length ? length->GetValue(context) : Variant(INT64_MAX);
  if (count.IsEmptyOrNull()) return std::nullopt;
  const int64_t size = CharacterSize(context, unit, *source);
  return Part{NotNegative(std::max<int64_t>(first.ToInt64() / size, 1) - 1),
              NotNegative(count.ToInt64() / size)};
}

void TnxSqlsfTrim::Print(SqlText& sql) const {
  constexpr std::array<std::string_view, 3> kKinds = {"BOTH", "LEADING", "TRAILING"};
  sql << " TRIM(" << kKinds[static_cast<size_t>(kind)] << " " << first;
  sql << (from ? " FROM " : "") << from << ")";
}

bool TnxSqlsfTrim::FirstIsOneCharacter(TnxSqlContext& context) {
  const TnxFieldType type = first->GetType(context);
  if (type != nxtNullString && type != nxtWideString) return type == nxtChar || type == nxtWideChar;
  // What comes with the rows isn't known yet; its first character will count.
  return first->GetSteadiness(context) == Steadiness::kRow || first->IsNull(context) ||
         first->GetValue(context).ToText().size() == 1;
}

TnxFieldType TnxSqlsfTrim::DetermineType(TnxSqlContext& context) {
  CheckIsText(context, first);
  CheckIsText(context, from);
  if (from && !FirstIsOneCharacter(context))
    RaiseTypeMismatch(
        " in Trim. First parameter character must be of type CHAR or a string of length 1!");
  return TypeOfPart(context);
}

Variant TnxSqlsfTrim::ComputeValue(TnxSqlContext& context) {
  std::u16string unwanted = u" ";
  if (from) {
    const Variant character = first->GetValue(context);
    if (character.IsEmptyOrNull()) return Variant::Null();
    unwanted = CharactersOf(character).substr(0, 1);
  }
  const Variant whole = Source().GetValue(context);
  if (whole.IsEmptyOrNull()) return Variant::Null();
  std::u16string text = CharactersOf(whole);
  if (kind != Kind::kLeading) text.resize(text.find_last_not_of(unwanted) + 1);
  if (kind != Kind::kTrailing) text.erase(0, text.find_first_not_of(unwanted));
  return LikeSource(whole, text);
}

TnxFieldType TnxSqlsfExtract::DetermineType(TnxSqlContext& context) {
  argument->CheckResultType(context, nxtDateTime);
  return field == DateTimeField::kSecond ? nxtDouble : nxtInt32;
}

Variant TnxSqlsfExtract::ComputeValue(TnxSqlContext& context) {
  const Variant value = argument->GetValue(context);
  if (value.IsEmptyOrNull()) return Variant::Null();
  const CivilTime time = ToCivilTime(ToTimeStamp(value.ToDate()));
  if (field == DateTimeField::kSecond || field == DateTimeField::kNone)
    return Variant((time.second * 1000 + time.millisecond) / 1000.0);
  const std::array parts = {time.year, time.month, time.day, time.hour, time.minute};
  return Variant(static_cast<uint16_t>(parts[static_cast<size_t>(field) - 1]));
}

TnxFieldType LengthOfText::DetermineType(TnxSqlContext& context) {
  CheckIsText(context, argument);
  return nxtInt32;
}

Variant LengthOfText::Length(TnxSqlContext& context, LengthUnit length_unit) {
  const TnxSqlFieldProxy* const column = argument->GetFieldProxy(context);
  if (column != nullptr && IsBinaryBlobFieldType(column->GetType())) return LengthOfBlob(*column);
  const Variant value = argument->GetValue(context);
  if (value.IsEmptyOrNull()) return Variant::Null();
  if (value.GetKind() == Variant::Kind::kBytes)
    return Variant(static_cast<int32_t>(value.ByteArray().size()));
  const bool twice =
      length_unit == LengthUnit::kOctets &&
      (argument->GetType(context) == nxtWideChar || argument->GetType(context) == nxtWideString);
  return Variant(static_cast<int32_t>(value.ToText().size() * (twice ? 2 : 1)));
}

void TnxSqlsfCharLen::Print(SqlText& sql) const {
  sql << " CHAR_LENGTH(" << argument << UnitText(unit) << ")";
}

}  // namespace nx
