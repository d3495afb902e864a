#include "engine/sql/table/table_definition.h"

#include <fmt/format.h>

#include "engine/base/locale/code_page.h"
#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/sql/table/column_errors.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/tree/sql_error.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

void DescribeStorage(const TableDef& table, TnxDataDictionary& dictionary) {
  TnxFileDescriptor& file = dictionary.FilesDescriptor().FileDescriptor(0);
  file.SetBlockSize(table.block_size);
  file.fdInitialSize = table.initial_size;
  file.fdGrowSize = table.grow_size;
  file.fdDesc = table.description;
  if (EqualIgnoringAsciiCase(table.record_engine, "Variable"))
    dictionary.AddRecordDescriptor(TnxHeapRecordDescriptor::kClass).SetRecordEngine("Variable");
  dictionary.EncryptionEngine = table.encryption_engine;
}

void DescribeLocale(LocaleDef locale, TnxDataDictionary& dictionary) {
  if (locale.locale == 0) locale.locale = kSystemDefaultLocale;
  if (locale == LocaleDef()) return;
  if (!nxIsKnownLocale(ConvertDefaultLocale(locale.locale)))
    throw EnxInternalSQLException(fmt::format("Invalid locale id:{}", locale.locale));
  if (locale.code_page != 0 && !nxIsKnownCodePage(locale.code_page))
    throw EnxInternalSQLException(fmt::format("Invalid code page id:{}", locale.code_page));
  locale.AddTo(dictionary);
}

bool ConstantFits(TnxFieldType type, Variant::Kind kind) {
  using enum Variant::Kind;
  if (kind <= kNull) return true;
  if (type == TnxFieldType::nxtBoolean) return kind == kBoolean;
  if (IsCharacterFieldType(type)) return kind == kText || kind == kAnsiText;
  if (IsNumericFieldType(type)) return (kind >= kInt8 && kind <= kCurrency) || kind == kDecimal;
  return !IsDateTimeFieldType(type) || kind == kDate;
}

void DescribeColumn(const TnxSqlColumnDef& column, TnxDataDictionary& dictionary) {
  if (column.default_kind == DefaultKind::kConstant &&
      !ConstantFits(column.type, column.default_value.GetKind()))
    RaiseDefaultMismatch(column.name);
  AddColumnTo(dictionary.FieldsDescriptor(), column);
}

void DescribeKeys(std::span<const KeyDef> keys, TnxDataDictionary& dictionary) {
  struct Names {
    std::string_view prefix;
    int next = 0;
  } primary{kPrimaryIndexPrefix}, unique{kUniqueIndexPrefix}, plain{"$SQL$INDEX#"};
  for (const KeyDef& key : keys) {
    Names& names = key.primary ? primary : key.dups != TnxIndexDups::idAll ? unique : plain;
    const std::string name =
        key.name.empty() ? fmt::format("{}{}", names.prefix, names.next++) : key.name;
    TnxIndexDescriptor& index = AddKeyTo(dictionary, name, key.dups, key.columns);
    index.SetConstraintName(name);
    if (key.primary) dictionary.IndicesDescriptor()->SetDefaultIndex(index.Number());
  }
}

}  // namespace

void CreateTable(TnxSqlDatabaseProxy& database, const TableDef& table) {
  TnxDataDictionary dictionary;
  DescribeStorage(table, dictionary);
  DescribeLocale(table.locale, dictionary);
  for (const TnxSqlColumnDef& column : table.columns) DescribeColumn(column, dictionary);
  DescribeKeys(table.keys, dictionary);
  for (size_t i = 0; const CheckDef& check : table.checks) {
    const std::string made_up = fmt::format("{}{}", kDefaultCheckName, i++);
    AddCheckTo(dictionary, check.name.empty() ? made_up : check.name, check.condition);
  }
  const auto build = [&] { database.BuildTable(table.name, dictionary, table.password); };
  if (database.TableExists(table.name)) return build();  // refused before any master is changed
  AddForeignKeys(database, table.name, dictionary, table.foreign_keys, build);
}

TnxIndexDescriptor& AddKeyTo(TnxDataDictionary& dictionary, std::string_view name,
                             TnxIndexDups dups, std::span<const KeyDef::Column> columns) {
  TnxIndexDescriptor& index =
      dictionary.EnsureIndicesDescriptor().AddIndex(name, 0, dups, "SQL generated key");
  auto& key = static_cast<TnxCompKeyDescriptor&>(index.KeyDescriptor());
  for (const KeyDef::Column& column : columns) {
    const TnxFieldDescriptor& field = dictionary.FieldsDescriptor().FieldDescriptor(column.field);
    if (IsBlobType(field.FieldType())) RaiseLargeObjectInKey(field.Name());
    key.Add(column.field).kfdAscend = !column.descending;
  }
  return index;
}

TnxDictionaryItem& AddCheckTo(TnxDataDictionary& dictionary, std::string_view name,
                              std::string_view condition) {
  auto& check = dictionary.FieldsDescriptor()
                    .EnsureValidations()
                    .AddValidation<TnxSqlCheckValidationDescriptor>(name);
  check.SetConstraint(condition);
  check.SetErrorMessage(fmt::format("CHECK CONSTRAINT \"{}\" failed", condition));
  return check;
}

std::vector<const TnxSqlCheckValidationDescriptor*> ChecksOf(const TnxBaseTableDescriptor& table) {
  std::vector<const TnxSqlCheckValidationDescriptor*> checks;
  const TnxFieldsValidationsDescriptor* validations = table.FieldsDescriptor().Validations();
  for (int32_t i = 0; validations != nullptr && i < validations->ValidationCount(); ++i) {
    const TnxBaseFieldValidationDescriptor& validation = validations->ValidationDescriptor(i);
    if (const auto* check = dynamic_cast<const TnxSqlCheckValidationDescriptor*>(&validation))
      checks.push_back(check);
  }
  return checks;
}

void RaiseLargeObjectInKey(std::string_view column) {
  throw EnxBaseException(fmt::format(
      "Columns of large object type are not allowed in contexts where ordering is required: {}.",
      column));
}

}  // namespace nx
