#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace nx {

// The native types of fields. The numbers are stored in dictionaries and sent to clients.
enum class TnxFieldType : uint8_t {
  nxtBoolean,
  nxtChar,
  nxtWideChar,
  nxtByte,
  nxtWord16,
  nxtWord32,
  nxtInt8,
  nxtInt16,
  nxtInt32,
  nxtInt64,
  nxtAutoInc,
  nxtSingle,
  nxtDouble,
  nxtExtended,
  nxtCurrency,
  nxtDate,
  nxtTime,
  nxtDateTime,
  nxtInterval,
  nxtBlob,
  nxtBlobMemo,
  nxtBlobGraphic,
  nxtByteArray,
  nxtShortString,
  nxtNullString,
  nxtWideString,
  nxtRecRev,
  nxtGuid,
  nxtBCD,
  nxtBlobWideMemo,
  nxtFmtBCD,
};
inline constexpr int kFieldTypeCount = 31;

constexpr bool IsBlobType(TnxFieldType type) {
  return type == TnxFieldType::nxtBlob || type == TnxFieldType::nxtBlobMemo ||
         type == TnxFieldType::nxtBlobGraphic || type == TnxFieldType::nxtBlobWideMemo;
}

// "Wide Char", "nxtWideChar" and "NSINGLECHAR" for nxtWideChar; the varying SQL name is empty where
// the type has only one. Whoever reads a type from outside has checked it against kFieldTypeCount.
std::string_view nxFieldTypeDisplayName(TnxFieldType type);
std::string_view nxFieldTypeName(TnxFieldType type);
std::string_view nxFieldTypeSqlName(TnxFieldType type);
std::string_view nxFieldTypeVaryingSqlName(TnxFieldType type);

// The enumerator's own name, by which dictionaries store the type: "nxtGuid", where nxFieldTypeName
// gives "nxtGUID". Either spelling is found again.
std::string_view nxFieldTypeEnumName(TnxFieldType type);
std::optional<TnxFieldType> nxFieldTypeFromEnumName(std::string_view name);

// The bytes of a field of the type; 0 where its units decide. A BLOB field holds a reference.
uint32_t FixedFieldSize(TnxFieldType type);

// By SQL name, ignoring case; the first of the types that share one. Throws kObjectNotFound.
TnxFieldType nxFieldTypeFromSqlName(std::string_view name);

// Fields of the two count as alike when tables are compared. Their bytes may still differ: money
// and decimals count as alike, too.
bool FieldTypeCompatibility(TnxFieldType a, TnxFieldType b);

// How a parameter of a statement or routine is used.
enum class TnxParamType : uint8_t {
  nxptUnknown,
  nxptInput,
  nxptOutput,
  nxptInputOutput,
  nxptResult,
};
std::string_view nxParamTypeName(TnxParamType type);
TnxParamType nxParamTypeFromName(std::string_view name);  // nxptUnknown when none has the name

// Where in the order of keys a search ends: at the key itself or beside it, at the first or the
// last of equal keys, or at any of them.
enum class TnxSearchKeyAction : uint8_t {
  skaEqualFirst,
  skaGreaterEqual,
  skaGreater,
  skaEqualLast,
  skaSmallerEqual,
  skaSmaller,
  skaAnyEqual,
  skaAnyGreaterEqual,
  skaAnyGreater,
  skaAnySmallerEqual,
  skaAnySmaller,
};

// Where a path stands in its index. Stored in bookmarks.
enum class TnxIndexPathPosition : uint8_t {
  ippUnknown,
  ippBof,
  ippOnCrackBefore,
  ippOnCrackAfter,
  ippOnKey,
  ippEof,
};

}  // namespace nx
