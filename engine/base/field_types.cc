/*
 * Translates field types and parameter types to their names and back, and tells which field types
 * are compatible. Both directions use the same constant tables: an enumerator's value is the index
 * of its entry, and a search turns the position it finds back into the enumerator. A new type
 * therefore needs its entry at the matching place. Names are compared without regard to ASCII
 * case, and the first match wins.
 */
#include "engine/base/field_types.h"

#include <algorithm>
#include <array>

#include "engine/base/error.h"
#include "engine/base/text.h"

namespace nx {
namespace {

// An empty sql_name means that the type has no SQL name, as with nxtInterval. Only the two string
// types that SQL knows in a fixed and a varying form have a varying_sql_name.
struct FieldTypeTexts {
  std::string_view display_name;
  std::string_view name;
  std::string_view sql_name;
  std::string_view varying_sql_name;
};

// In the order of the enumerators.
constexpr std::array<FieldTypeTexts, kFieldTypeCount> kFieldTypes = {{
    {"Boolean", "nxtBoolean", "BOOLEAN", ""},
    {"Char", "nxtChar", "SINGLECHAR", ""},
    {"Wide Char", "nxtWideChar", "NSINGLECHAR", ""},
    {"Byte", "nxtByte", "BYTE", ""},
    {"Word16", "nxtWord16", "WORD", ""},
    {"Word32", "nxtWord32", "DWORD", ""},
    {"Int8", "nxtInt8", "SHORTINT", ""},
    {"Int16", "nxtInt16", "SMALLINT", ""},
    {"Int32", "nxtInt32", "INTEGER", ""},
    {"Int64", "nxtInt64", "BIGINT", ""},
    {"AutoInc", "nxtAutoInc", "AUTOINC", ""},
    {"Single", "nxtSingle", "FLOAT", ""},
    {"Double", "nxtDouble", "DOUBLE PRECISION", ""},
    {"Extended", "nxtExtended", "EXTENDED", ""},
    {"Currency", "nxtCurrency", "MONEY", ""},
    {"Date", "nxtDate", "DATE", ""},
    {"Time", "nxtTime", "TIME", ""},
    {"DateTime", "nxtDateTime", "TIMESTAMP", ""},
    {"Interval", "nxtInterval", "", ""},
    {"BLOB", "nxtBLOB", "BINARY LARGE OBJECT", ""},
    {"BLOB Memo", "nxtBLOBMemo", "CHARACTER LARGE OBJECT", ""},
    {"BLOB Graphic", "nxtBLOBGraphic", "IMAGE", ""},
    {"Byte Array", "nxtByteArray", "BYTEARRAY", ""},
    {"ShortString", "nxtShortString", "SHORTSTRING", ""},
    {"NullString", "nxtNullString", "CHARACTER", "CHARACTER VARYING"},
    {"WideString", "nxtWideString", "NATIONAL CHARACTER", "NATIONAL CHARACTER VARYING"},
    {"RecRev", "nxtRecRev", "RECREV", ""},
    {"GUID", "nxtGUID", "GUID", ""},
    {"BCD", "nxtBCD", "DECIMAL", ""},
    {"BLOB Wide Memo", "nxtBLOBWideMemo", "NATIONAL CHARACTER LARGE OBJECT", ""},
    {"Formatted BCD", "nxtFmtBCD", "DECIMAL", ""},
}};

// The index isn't checked, so the type must be one of the enumerators, not a number read from
// elsewhere and cast.
const FieldTypeTexts& TextsOf(TnxFieldType type) { return kFieldTypes[static_cast<size_t>(type)]; }

// Types of one group store their values alike; 0 stands alone.
constexpr int CompatibilityGroup(TnxFieldType type) {
  switch (type) {
    case TnxFieldType::nxtWord32:
    case TnxFieldType::nxtAutoInc:
    case TnxFieldType::nxtRecRev:
      return 1;
    case TnxFieldType::nxtCurrency:
    case TnxFieldType::nxtBCD:
    case TnxFieldType::nxtFmtBCD:
      return 2;
    case TnxFieldType::nxtDateTime:
    case TnxFieldType::nxtInterval:
      return 3;
    default:
      // The BLOB types form group 4, so that they are compatible with one another. What remains
      // gets 0, which FieldTypeCompatibility doesn't treat as a group.
      return IsBlobType(type) ? 4 : 0;
  }
}

// Indexed by the value of TnxParamType, like the table above.
constexpr std::array<std::string_view, 5> kParamTypeNames = {"", "IN", "OUT", "INOUT", "RESULT"};

}  // namespace

std::string_view nxFieldTypeDisplayName(TnxFieldType type) { return TextsOf(type).display_name; }
std::string_view nxFieldTypeName(TnxFieldType type) { return TextsOf(type).name; }
std::string_view nxFieldTypeSqlName(TnxFieldType type) { return TextsOf(type).sql_name; }
std::string_view nxFieldTypeVaryingSqlName(TnxFieldType type) {
  return TextsOf(type).varying_sql_name;
}

// These five enumerators are spelled differently from the names in the table, which have "BLOB"
// and "GUID" in capitals. For the others both spellings agree.
std::string_view nxFieldTypeEnumName(TnxFieldType type) {
  switch (type) {
    case TnxFieldType::nxtBlob:
      return "nxtBlob";
    case TnxFieldType::nxtBlobMemo:
      return "nxtBlobMemo";
    case TnxFieldType::nxtBlobGraphic:
      return "nxtBlobGraphic";
    case TnxFieldType::nxtBlobWideMemo:
      return "nxtBlobWideMemo";
    case TnxFieldType::nxtGuid:
      return "nxtGuid";
    default:
      return nxFieldTypeName(type);
  }
}

// Since case is ignored, this finds a type by the name from nxFieldTypeEnumName as well as by that
// from nxFieldTypeName: "nxtBlob" and "nxtBLOB" give the same type.
std::optional<TnxFieldType> nxFieldTypeFromEnumName(std::string_view name) {
  const auto found = std::ranges::find_if(kFieldTypes, [&](const FieldTypeTexts& type) {
    return EqualIgnoringAsciiCase(name, type.name);
  });
  if (found == kFieldTypes.end()) return std::nullopt;
  return static_cast<TnxFieldType>(found - kFieldTypes.begin());
}

TnxFieldType nxFieldTypeFromSqlName(std::string_view name) {
  // "DECIMAL" stands in two entries and gives nxtBCD, the earlier one, so nxtFmtBCD doesn't
  // survive a round trip through its SQL name. The test for an empty name keeps it from matching
  // the empty varying name of the very first entry; it matches the empty SQL name of nxtInterval
  // instead.
  const auto found = std::ranges::find_if(kFieldTypes, [&](const FieldTypeTexts& type) {
    return EqualIgnoringAsciiCase(name, type.sql_name) ||
           (!name.empty() && EqualIgnoringAsciiCase(name, type.varying_sql_name));
  });
  if (found == kFieldTypes.end()) throw EnxBaseException(ErrorCode::kObjectNotFound);
  return static_cast<TnxFieldType>(found - kFieldTypes.begin());
}

bool FieldTypeCompatibility(TnxFieldType a, TnxFieldType b) {
  // Group 0 has to be excluded, or nxtInt32 and nxtDate would count as compatible. nxtWord32 and
  // nxtRecRev are both in group 1 and so are compatible.
  return a == b || (CompatibilityGroup(a) != 0 && CompatibilityGroup(a) == CompatibilityGroup(b));
}

std::string_view nxParamTypeName(TnxParamType type) {
  return kParamTypeNames[static_cast<size_t>(type)];
}

TnxParamType nxParamTypeFromName(std::string_view name) {
  const auto found = std::ranges::find_if(
      kParamTypeNames, [&](std::string_view known) { return EqualIgnoringAsciiCase(name, known); });
  // Unlike nxFieldTypeFromSqlName, this doesn't throw for a name that it can't find.
  return found == kParamTypeNames.end()
             ? TnxParamType::nxptUnknown
             : static_cast<TnxParamType>(found - kParamTypeNames.begin());
}

}  // namespace nx
