#include "engine/sql/expression/data_type.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <utility>

#include "engine/base/locale/code_page.h"
#include "engine/base/locale/collator.h"
#include "engine/dictionary/descriptor/locale_descriptor.h"
#include "engine/sql/expression/builtin_functions.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

using enum TnxFieldType;

// In the order of the types.
constexpr std::array<std::string_view, kFieldTypeCount> kTypeWords = {
    "BOOL",     "SINGLECHAR", "NSINGLECHAR", "TINYINT",    "WORD",     "DWORD",  "SHORTINT",
    "SMALLINT", "INT",        "LARGEINT",    "AUTOINC",    "FLOAT",    "REAL",   "EXTENDED",
    "MONEY",    "DATE",       "TIME",        "DATETIME",   "INTERVAL", "BLOB",   "TEXT",
    "IMAGE",    "BYTEARRAY",  "SHORTSTRING", "NULLSTRING", "NVARCHAR", "RECREV", "GUID",
    "DECIMAL",  "NTEXT",      "FMTBCD"};

Variant CallWithoutArguments(TnxSqlContext& context, std::string_view function) {
  return FindBuiltinFunction(function)->Evaluate(context, {}, {});
}

}  // namespace

void TnxSqlCompareFlags::Print(SqlText& sql) const {
  if (IgnoreKanaType) sql << " IGNORE KANA TYPE";
  if (IgnoreNonSpace) sql << " IGNORE NONSPACE";
  if (IgnoreSymbols) sql << " IGNORE SYMBOLS";
  if (IgnoreWidth) sql << " IGNORE WIDTH";
  if (UseStringSort) sql << " USE STRING SORT";
}

uint32_t TnxSqlCompareFlags::Flags() const {
  const auto flag = [](bool set, uint32_t bit) { return set ? bit : 0; };
  return flag(IgnoreKanaType, kIgnoreKanaType) | flag(IgnoreNonSpace, kIgnoreNonSpace) |
         flag(IgnoreSymbols, kIgnoreSymbols) | flag(IgnoreWidth, kIgnoreWidth) |
         flag(UseStringSort, kUseStringSort);
}

void SqlCollation::SetName(WrittenText collation) {
  name = std::move(collation);
  locale = static_cast<int32_t>(std::max<int64_t>(nxLocaleFromName(name.Text()), 0));
}

uint32_t SqlCollation::GetLocale() const {
  if (locale == 0 && !name.Empty())
    throw EnxInternalSQLException("Invalid collation name:" + name.Text());
  return static_cast<uint32_t>(locale);
}

void SqlCollation::Print(SqlText& sql) const {
  if (!name.Empty()) {
    (sql << " COLLATE ").Literal(name.Text());
  } else if (locale != 0 || flags) {
    sql << " LOCALE " << locale;
  }
  sql << flags;
}

void SqlCharacterSet::SetName(WrittenText character_set) {
  name = std::move(character_set);
  code_page = std::max(nxCodePageFromName(name.Text()), 0);
}

uint16_t SqlCharacterSet::GetCodePage() const {
  if (code_page == 0 && !name.Empty())
    throw EnxInternalSQLException("Invalid character set:" + name.Text());
  if (!std::in_range<uint16_t>(code_page))
    throw EnxInternalSQLException(fmt::format("Invalid code page id:{}", code_page));
  return static_cast<uint16_t>(code_page);
}

void SqlCharacterSet::Print(SqlText& sql) const {
  if (!name.Empty()) {
    (sql << " CHARACTER SET ").Literal(name.Text());
  } else if (code_page != 0) {
    sql << " CODEPAGE " << code_page;
  }
}

std::unique_ptr<TnxLocaleDescriptor> MakeLocaleDescriptor(const SqlCollation& collation,
                                                          const SqlCharacterSet& character_set) {
  if (collation.GetLocale() == 0 && character_set.GetCodePage() == 0 && !collation.flags)
    return nullptr;
  auto descriptor = std::make_unique<TnxLocaleDescriptor>(nullptr);
  descriptor->SetLocale(collation.GetLocale());
  descriptor->SetFlags(collation.Flags());
  descriptor->ldOverrideStorageCodepage = character_set.GetCodePage();
  return descriptor;
}

void SqlDataType::Print(SqlText& sql) const {
  sql << FieldTypeToSqlText(type, units, decimals);
  character_set.Print(sql);
  collation.Print(sql);
}

std::string FieldTypeToSqlText(TnxFieldType type, int32_t units, int32_t decimals) {
  std::string_view word = kTypeWords[static_cast<size_t>(type)];
  if (type == nxtNullString && decimals > 0) word = "CHAR";
  if (type == nxtWideString && decimals > 0) word = "NCHAR";
  if (IsDecimalFieldType(type)) return fmt::format(" {}({}, {})", word, units, decimals);
  if (type >= nxtByteArray && type <= nxtWideString) return fmt::format(" {}({})", word, units);
  if (type == nxtSingle && decimals != 0) return fmt::format(" {}({})", word, decimals);
  return fmt::format(" {}", word);
}

void SqlDefaultValue::Stream(RoutineStream& stream) {
  stream(kind);
  if (kind == DefaultKind::kConstant) stream.Node(literal);
}

Variant SqlDefaultValue::GetValue(TnxSqlContext& context) const {
  switch (kind) {
    case DefaultKind::kConstant:
      return literal->GetValue(context);
    case DefaultKind::kCurrentDate:
      return CallWithoutArguments(context, "CURRENT_DATE");
    case DefaultKind::kCurrentTime:
      return CallWithoutArguments(context, "CURRENT_TIME");
    case DefaultKind::kCurrentTimestamp:
      return CallWithoutArguments(context, "CURRENT_TIMESTAMP");
    case DefaultKind::kNewGuid:
      return CallWithoutArguments(context, "NEWGUID");
    case DefaultKind::kCurrentUser:
      return CallWithoutArguments(context, "CURRENT_USER");
    default:
      return Variant::Null();
  }
}

}  // namespace nx
