#include "engine/sql/table/field_def_list.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "engine/base/locale/code_page.h"
#include "engine/base/value/decimal.h"
#include "engine/dictionary/descriptor/table_descriptor.h"
#include "engine/sql/table/column_errors.h"
#include "engine/sql/tree/sql_error.h"
#include "engine/sql/value/letters.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

using enum TnxFieldType;

// The type that can hold the values of two columns. The left column chooses the row, the right one
// the column; the first row names the types.
template <size_t kCount>
using UnionTable = std::array<std::array<TnxFieldType, kCount>, kCount + 1>;

constexpr TnxFieldType U8 = nxtByte, U16 = nxtWord16, U32 = nxtWord32, I8 = nxtInt8, I16 = nxtInt16,
                       I32 = nxtInt32, I64 = nxtInt64, Inc = nxtAutoInc, Sgl = nxtSingle,
                       Dbl = nxtDouble, Ext = nxtExtended, Cur = nxtCurrency, Rev = nxtRecRev,
                       Bcd = nxtBCD, Fmt = nxtFmtBCD;
constexpr TnxFieldType Chr = nxtChar, WCh = nxtWideChar, Mem = nxtBlobMemo, Sho = nxtShortString,
                       Str = nxtNullString, WSt = nxtWideString, WMe = nxtBlobWideMemo;

// clang-format off
constexpr UnionTable<15> kNumberUnion{{
    {U8,  U16, U32, I8,  I16, I32, I64, Inc, Sgl, Dbl, Ext, Cur, Rev, Bcd, Fmt},

    {U16, U16, U32, I16, I16, I32, I64, U32, Sgl, Dbl, Ext, Cur, Rev, Bcd, Fmt},  // U8
    {U16, U16, U32, I32, I32, I32, I64, U32, Sgl, Dbl, Ext, Cur, Rev, Bcd, Fmt},  // U16
    {U32, U32, U32, I64, I64, I64, I64, U32, Dbl, Dbl, Ext, Cur, Rev, Bcd, Fmt},  // U32
    {I32, I32, I64, I8,  I16, I32, I64, I64, Sgl, Dbl, Ext, Cur, Rev, Bcd, Fmt},  // I8
    {I32, I32, I64, I16, I16, I32, I64, I64, Sgl, Dbl, Ext, Cur, Rev, Bcd, Fmt},  // I16
    {I32, I32, I64, I32, I32, I32, I64, I64, Dbl, Dbl, Ext, Cur, Rev, Bcd, Fmt},  // I32
    {I64, I64, I64, I64, I64, I64, I64, I64, Dbl, Dbl, Ext, Cur, Rev, Bcd, Fmt},  // I64
    {U32, U32, U32, I64, I64, I64, I64, U32, Dbl, Dbl, Ext, Cur, Rev, Bcd, Fmt},  // Inc
    {Sgl, Sgl, Dbl, Sgl, Sgl, Dbl, Dbl, Dbl, Sgl, Dbl, Ext, Dbl, Rev, Dbl, Dbl},  // Sgl
    {Dbl, Dbl, Dbl, Dbl, Dbl, Dbl, Dbl, Dbl, Dbl, Dbl, Ext, Dbl, Rev, Dbl, Dbl},  // Dbl
    {Ext, Ext, Ext, Ext, Ext, Ext, Ext, Ext, Ext, Ext, Ext, Ext, Rev, Ext, Ext},  // Ext
    {Cur, Cur, Cur, Cur, Cur, Cur, Cur, Cur, Dbl, Dbl, Ext, Cur, Rev, Bcd, Fmt},  // Cur
    {U32, U32, U32, I64, I64, I64, I64, I64, Sgl, Dbl, Ext, Cur, Rev, Bcd, Fmt},  // Rev
    {Bcd, Bcd, Bcd, Bcd, Bcd, Bcd, Bcd, Bcd, Dbl, Dbl, Ext, Bcd, Rev, Bcd, Fmt},  // Bcd
    {Fmt, Fmt, Fmt, Fmt, Fmt, Fmt, Fmt, Fmt, Fmt, Fmt, Fmt, Fmt, Rev, Fmt, Fmt},  // Fmt
}};
constexpr UnionTable<7> kTextUnion{{
    {Chr, WCh, Mem, Sho, Str, WSt, WMe},

    {Chr, WCh, Mem, Sho, Str, WSt, WMe},  // Chr
    {WCh, WCh, WCh, WCh, WCh, WCh, WCh},  // WCh, which takes only itself
    {Mem, WMe, Mem, Mem, Mem, WMe, WMe},  // Mem
    {Sho, WSt, Mem, Sho, Str, WSt, WMe},  // Sho
    {Str, WSt, Mem, Str, Str, WSt, WMe},  // Str
    {WSt, WSt, WMe, WSt, WSt, WSt, WMe},  // WSt
    {WMe, WMe, WMe, WMe, WMe, WMe, WMe},  // WMe
}};
// clang-format on

template <size_t kCount>
TnxFieldType LookUp(const UnionTable<kCount>& table, TnxFieldType left, TnxFieldType right) {
  const auto place = [&](TnxFieldType type) {
    return static_cast<size_t>(std::ranges::find(table[0], type) - table[0].begin());
  };
  return table[1 + place(left)][place(right)];
}

TnxFieldType UnionType(TnxFieldType left, TnxFieldType right) {
  if (IsNumericFieldType(left)) return LookUp<15>(kNumberUnion, left, right);
  if (IsCharacterFieldType(left)) return LookUp<7>(kTextUnion, left, right);
  return right == nxtBlobGraphic ? right : left;
}

// How many decimals a DECIMAL column needs for the values of this column.
int32_t FractionDigits(const TnxSqlColumnDef& column) {
  if (column.type == nxtCurrency) return kMostBcdDecimals;
  return IsDecimalFieldType(column.type) ? column.decimals : 0;
}
int32_t WholeDigits(const TnxSqlColumnDef& column) {
  constexpr int32_t kDigitsOfInteger = 20;
  return IsDecimalFieldType(column.type) ? column.units - column.decimals : kDigitsOfInteger;
}

bool IsString(TnxFieldType type) { return type >= nxtShortString && type <= nxtWideString; }

void CheckCounter(const TnxSqlColumnDef& column) {
  if (column.type != nxtAutoInc) return;
  if (column.auto_inc_start == 0) throw EnxBaseException("AutoInc start needs to be larger than 0");
  if (column.auto_inc_step == 0) throw EnxBaseException("AutoInc step needs to be larger than 0");
}

// A string of no length, such as the column of SELECT '', gets that of a VARCHAR without one.
int32_t UnitsOf(const TnxSqlColumnDef& column) {
  constexpr int32_t kDefaultLength = 255;
  return IsString(column.type) && column.units == 0 ? kDefaultLength : column.units;
}

const TnxBaseDefaultValueDescriptor::Class& DescriptorOf(DefaultKind kind) {
  using Default = TnxBaseDefaultValueDescriptor;
  switch (kind) {
    case DefaultKind::kCurrentDate:
    case DefaultKind::kCurrentTime:
    case DefaultKind::kCurrentTimestamp:
      return Default::kCurrentDateTime;
    case DefaultKind::kNewGuid:
      return Default::kAutoGuid;
    case DefaultKind::kCurrentUser:
      return Default::kCurrentUser;
    case DefaultKind::kEmpty:
      return Default::kEmpty;
    default:
      return TnxConstDefaultValueDescriptor::kClass;
  }
}

}  // namespace

std::optional<LocaleDef> LocaleDef::Of(const TnxLocaleDescriptor* descriptor) {
  if (descriptor == nullptr) return std::nullopt;
  return LocaleDef{descriptor->Locale(), descriptor->Flags(),
                   descriptor->ldOverrideStorageCodepage};
}

void LocaleDef::AddTo(TnxLocalizedDictionaryItem& item) const {
  TnxLocaleDescriptor& descriptor = item.AddLocaleDescriptor();
  descriptor.SetLocale(locale);
  descriptor.SetFlags(flags);
  descriptor.ldOverrideStorageCodepage = code_page;
}

uint16_t LocaleDef::StorageCodepage() const {
  return code_page != 0 || locale == 0 ? code_page
                                       : nxLocaleAnsiCodePage(ConvertDefaultLocale(locale));
}

const CodePage& TnxSqlColumnDef::Page() const {
  return CodePage::For(locale ? locale->StorageCodepage() : 0);
}

void TnxSqlFieldDefList::InsertField(size_t position, TnxSqlColumnDef column) {
  CheckCounter(column);
  if (HasField(column.name)) throw EnxBaseException("String list does not allow duplicates");
  column.units = UnitsOf(column);
  columns_.insert(columns_.begin() + static_cast<ptrdiff_t>(position), std::move(column));
}

int32_t TnxSqlFieldDefList::IndexOf(std::string_view name) const {
  const auto found = std::ranges::find_if(columns_, [&](const TnxSqlColumnDef& column) {
    return EqualIgnoringAsciiCase(column.name, name);
  });
  return found == columns_.end() ? -1 : static_cast<int32_t>(found - columns_.begin());
}

void TnxSqlFieldDefList::MarkRequired(std::string_view name) {
  const int32_t index = IndexOf(name);
  if (index < 0) throw EnxInternalSQLException(fmt::format("Column not found:\"{}\"", name));
  columns_[static_cast<size_t>(index)].required = true;
}

void TnxSqlFieldDefList::CheckUnionCompatible(const TnxSqlFieldDefList& other) {
  for (size_t i = 0; i < columns_.size(); ++i) {
    TnxSqlColumnDef& left = columns_[i];
    const TnxSqlColumnDef& right = other.GetField(i);
    if (!SqlTypeUnion(left.type, right.type)) {
      throw EnxInternalSQLException(fmt::format(
          "Union/except/intersect error: Types {} and {} are not compatible. Fields {} / {}",
          nxFieldTypeSqlName(left.type), nxFieldTypeSqlName(right.type), left.name, right.name));
    }
    TnxFieldType type = UnionType(left.type, right.type);
    // Two columns with different code pages need UTF-16, since neither code page has all letters of
    // the other.
    if (IsCharacterFieldType(type) && &left.Page() != &right.Page()) type = WideTextType(type);
    if (IsDecimalFieldType(type)) {
      const int32_t whole = std::max(WholeDigits(left), WholeDigits(right));
      left.units = std::min(whole + std::max(FractionDigits(left), FractionDigits(right)),
                            type == nxtBCD ? kMostBcdDigits : Decimal::kMaxDigits);
    } else if (IsString(type) || type == nxtByteArray) {
      left.units = std::max(left.units, right.units);
    }
    left.type = type;
    const bool varying =
        IsCharacterFieldType(left.type) && (left.decimals == 0 || right.decimals == 0);
    left.decimals = varying ? 0
                    : IsDecimalFieldType(type)
                        ? std::max(FractionDigits(left), FractionDigits(right))
                        : std::max(left.decimals, right.decimals);
  }
}

TnxFieldDescriptor& AddColumnTo(TnxFieldsDescriptor& fields, const TnxSqlColumnDef& column) {
  TnxFieldDescriptor& field =
      fields.AddField(column.name, column.description,
                      {column.type, UnitsOf(column), column.decimals, column.required});
  field.fdNoClientAccess = column.no_client_access;
  if (column.locale) column.locale->AddTo(field);
  SetDefaultOf(field, column.default_kind, column.default_value);
  CheckCounter(column);
  if (column.type == nxtAutoInc && (column.auto_inc_start != 1 || column.auto_inc_step != 1)) {
    auto& counter = static_cast<TnxAdvAutoIncDescriptor&>(
        fields.Table()->AddAutoIncDescriptor(TnxAdvAutoIncDescriptor::kClass));
    counter.SetInitialValue(column.auto_inc_start);
    counter.SetStep(column.auto_inc_step);
  }
  return field;
}

void SetDefaultOf(TnxFieldDescriptor& field, DefaultKind kind, const Variant& value) {
  field.RemoveDefaultValue();
  const bool constant = kind == DefaultKind::kConstant;
  if (kind == DefaultKind::kNone || (constant && value.IsEmptyOrNull())) return;
  const TnxBaseDefaultValueDescriptor::Class& type = DescriptorOf(kind);
  const FieldTypeSet refused = type.unsupported_field_types;
  if (IsBlobType(field.FieldType()) || (refused & FieldTypes({field.FieldType()})) != 0)
    RaiseDefaultMismatch(field.Name());
  TnxBaseDefaultValueDescriptor& descriptor = field.AddDefaultValue(type);
  if (!constant) return;
  try {
    static_cast<TnxConstDefaultValueDescriptor&>(descriptor).SetAsVariant(value);
  } catch (const EnxBaseException& error) {
    RaiseUnfitValue(error, field.Name());
  }
}

}  // namespace nx
