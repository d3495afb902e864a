#include "engine/base/value/field_types.h"

#include <algorithm>
#include <array>

#include "engine/base/error.h"
#include "engine/base/text.h"

namespace nx {
namespace {

struct FieldTypeFacts {
  std::string_view display_name;
  std::string_view name;
  std::string_view sql_name;
  std::string_view varying_sql_name;
  uint8_t size;
};

// In the order of the enumerators.
constexpr std::array<FieldTypeFacts, kFieldTypeCount> kFieldTypes = {{
    {"Boolean", "nxtBoolean", "BOOLEAN", "", 1},
    {"Char", "nxtChar", "SINGLECHAR", "", 1},
    {"Wide Char", "nxtWideChar", "NSINGLECHAR", "", 2},
    {"Byte", "nxtByte", "BYTE", "", 1},
    {"Word16", "nxtWord16", "WORD", "", 2},
    {"Word32", "nxtWord32", "DWORD", "", 4},
    {"Int8", "nxtInt8", "SHORTINT", "", 1},
    {"Int16", "nxtInt16", "SMALLINT", "", 2},
    {"Int32", "nxtInt32", "INTEGER", "", 4},
    {"Int64", "nxtInt64", "BIGINT", "", 8},
    {"AutoInc", "nxtAutoInc", "AUTOINC", "", 4},
    {"Single", "nxtSingle", "FLOAT", "", 4},
    {"Double", "nxtDouble", "DOUBLE PRECISION", "", 8},
    {"Extended", "nxtExtended", "EXTENDED", "", 10},
    {"Currency", "nxtCurrency", "MONEY", "", 8},
    {"Date", "nxtDate", "DATE", "", 4},
    {"Time", "nxtTime", "TIME", "", 4},
    {"DateTime", "nxtDateTime", "TIMESTAMP", "", 8},
    {"Interval", "nxtInterval", "", "", 8},
    {"BLOB", "nxtBLOB", "BINARY LARGE OBJECT", "", 8},
    {"BLOB Memo", "nxtBLOBMemo", "CHARACTER LARGE OBJECT", "", 8},
    {"BLOB Graphic", "nxtBLOBGraphic", "IMAGE", "", 8},
    {"Byte Array", "nxtByteArray", "BYTEARRAY", "", 0},
    {"ShortString", "nxtShortString", "SHORTSTRING", "", 0},
    {"NullString", "nxtNullString", "CHARACTER", "CHARACTER VARYING", 0},
    {"WideString", "nxtWideString", "NATIONAL CHARACTER", "NATIONAL CHARACTER VARYING", 0},
    {"RecRev", "nxtRecRev", "RECREV", "", 4},
    {"GUID", "nxtGUID", "GUID", "", 16},
    {"BCD", "nxtBCD", "DECIMAL", "", 8},
    {"BLOB Wide Memo", "nxtBLOBWideMemo", "NATIONAL CHARACTER LARGE OBJECT", "", 8},
    {"Formatted BCD", "nxtFmtBCD", "DECIMAL", "", 0},
}};

const FieldTypeFacts& FactsOf(TnxFieldType type) { return kFieldTypes[static_cast<size_t>(type)]; }

// Types of the same group are compatible. A type of group 0 is compatible only with itself.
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
      return IsBlobType(type) ? 4 : 0;
  }
}

constexpr std::array<std::string_view, 5> kParamTypeNames = {"", "IN", "OUT", "INOUT", "RESULT"};

}  // namespace

std::string_view nxFieldTypeDisplayName(TnxFieldType type) { return FactsOf(type).display_name; }
std::string_view nxFieldTypeName(TnxFieldType type) { return FactsOf(type).name; }
std::string_view nxFieldTypeSqlName(TnxFieldType type) { return FactsOf(type).sql_name; }
std::string_view nxFieldTypeVaryingSqlName(TnxFieldType type) {
  return FactsOf(type).varying_sql_name;
}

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

std::optional<TnxFieldType> nxFieldTypeFromEnumName(std::string_view name) {
  const auto found = std::ranges::find_if(kFieldTypes, [&](const FieldTypeFacts& type) {
    return EqualIgnoringAsciiCase(name, type.name);
  });
  if (found == kFieldTypes.end()) return std::nullopt;
  return static_cast<TnxFieldType>(found - kFieldTypes.begin());
}

uint32_t FixedFieldSize(TnxFieldType type) { return FactsOf(type).size; }

TnxFieldType nxFieldTypeFromSqlName(std::string_view name) {
  const auto found = std::ranges::find_if(kFieldTypes, [&](const FieldTypeFacts& type) {
    return EqualIgnoringAsciiCase(name, type.sql_name) ||
           (!name.empty() && EqualIgnoringAsciiCase(name, type.varying_sql_name));
  });
  if (found == kFieldTypes.end()) throw EnxBaseException(ErrorCode::kObjectNotFound);
  return static_cast<TnxFieldType>(found - kFieldTypes.begin());
}

bool FieldTypeCompatibility(TnxFieldType a, TnxFieldType b) {
  return a == b || (CompatibilityGroup(a) != 0 && CompatibilityGroup(a) == CompatibilityGroup(b));
}

std::string_view nxParamTypeName(TnxParamType type) {
  return kParamTypeNames[static_cast<size_t>(type)];
}

TnxParamType nxParamTypeFromName(std::string_view name) {
  const auto found = std::ranges::find_if(
      kParamTypeNames, [&](std::string_view known) { return EqualIgnoringAsciiCase(name, known); });
  return found == kParamTypeNames.end()
             ? TnxParamType::nxptUnknown
             : static_cast<TnxParamType>(found - kParamTypeNames.begin());
}

}  // namespace nx
