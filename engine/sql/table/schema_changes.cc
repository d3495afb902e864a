#include "engine/sql/table/schema_changes.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/dictionary/descriptor/default_value_descriptor.h"
#include "engine/server/integrity/reference_engine.h"
#include "engine/server/mapping/field_mapper.h"
#include "engine/server/table/table_in_use.h"
#include "engine/server/task/table_tasks.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/foreign_key_description.h"
#include "engine/sql/table/table_definition.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/tree/sql_error.h"

namespace nx {
namespace {

const TnxFieldDescriptor& FieldNamed(const TnxSqlTableProxy& table, std::string_view name) {
  const TnxSqlFieldProxy* field = table.FieldByName(name);
  if (field == nullptr)
    throw EnxInternalSQLException(fmt::format("Column {} not found in table", name));
  return field->Descriptor();
}

TnxFieldDescriptor& ColumnIn(StructureChange& change, int32_t number) {
  return change.dictionary.FieldsDescriptor().FieldDescriptor(number);
}

bool IsInPrimaryKey(const TnxSqlTableProxy& table, int32_t column) {
  return HasPrimaryKey(table) &&
         std::ranges::any_of(GetIndexInfo(table, GetDefaultIndexName(table))->segments,
                             [&](const auto& segment) { return segment.field == column; });
}

// A new row gets what the rows have that got the default before.
void ConvertDefault(const TnxFieldDescriptor& old, TnxFieldDescriptor& field,
                    TnxDataLossAction data_loss) {
  const auto* constant = dynamic_cast<const TnxConstDefaultValueDescriptor*>(old.DefaultValue());
  if (constant == nullptr) return;
  std::vector<std::byte> value(field.Length());
  const bool is_blob = IsBlobType(field.FieldType());
  const auto mapper = is_blob
                          ? std::nullopt
                          : TnxFieldMapper::CreateMapper(old, nullptr, field, nullptr, data_loss);
  if (!mapper && !is_blob) return;  // the rows are refused too, with a text that names both types
  if (!mapper || mapper->Map(constant->Value().data(), value.data()) != Mapped::kStored) {
    throw EnxInternalSQLException(fmt::format(
        "The default of column \"{}\" doesn't fit the new type. Drop it first", old.Name()));
  }
  static_cast<TnxConstDefaultValueDescriptor&>(*field.DefaultValue())
      .SetAsVariant(field.fdGetBufferAsVariant(value.data()));
}

void ChangeColumn(TnxSqlTableProxy& table, std::string_view name,
                  FunctionRef<void(TnxFieldDescriptor&)> change_column) {
  StructureChange change(table);
  change_column(ColumnIn(change, FieldNamed(table, name).Number()));
  change.Apply();
}

}  // namespace

std::unique_ptr<TnxSqlTableProxy> OpenAlone(TnxSqlDatabaseProxy& database, std::string_view name) {
  auto table = database.OpenTable(name, {.kind = OpenKind::kExclusive});
  if (table != nullptr && table->IsStored())
    CheckNoOtherTransaction(table->Cursor().Use().Root(), database.Database().asoSession());
  return table;
}

StructureChange::StructureChange(TnxSqlTableProxy& table) : table_(table) {
  dictionary.Assign(table.Descriptor());
}

void StructureChange::AddCheck(std::string_view name, std::string_view condition) {
  // Several CHECKs may come without a name.
  std::string own_name(name.empty() ? kDefaultCheckName : name);
  const auto& checks = dictionary.FieldsDescriptor().EnsureValidations();
  for (int i = 1; name.empty() && checks.GetValidationDescriptorFromName(own_name) >= 0; ++i)
    own_name = fmt::format("{}{}", kDefaultCheckName, i);
  AddCheckTo(dictionary, own_name, condition).SetConstraintName(name);
}

void StructureChange::SetRequired(int32_t field, bool required) {
  TnxFieldDescriptor& column = ColumnIn(*this, field);
  column.ChangeSetup({column.FieldType(), column.Units(), column.DecPl(), required});
}

void StructureChange::Apply() {
  TnxTableMapperDescriptor mapper;
  mapper.MapAllTablesAndFieldsByName(table_.Descriptor(), dictionary, data_loss);
  if (!renamed_to.empty()) mapper.RecordMapper->AddMapping(renamed_from, renamed_to, data_loss);
  table_.CloseCursor();
  RestructureTable(table_.Database().Database(), table_.Name(), dictionary, mapper);
}

void Restructure(TnxSqlTableProxy& table, FunctionRef<void(TnxDataDictionary&)> change_dictionary) {
  StructureChange change(table);
  change_dictionary(change.dictionary);
  change.Apply();
}

void DropColumn(TnxSqlTableProxy& table, std::string_view name) {
  const int32_t number = FieldNamed(table, name).Number();
  // A master needs a key on its columns, and this column has none any more. So a reference from it
  // to a temporary table is left over from a table that has ended.
  const auto is_left_over = [&](const TnxReferenceDescriptor& reference) {
    return LeadsToTemporaryDetail(reference) &&
           std::ranges::any_of(reference.Sources(),
                               [&](const auto& source) { return source->FieldNumber() == number; });
  };
  Restructure(table, [&](TnxDataDictionary& copy) {
    RemoveReferences(copy, is_left_over);
    copy.FieldsDescriptor().RemoveField(number);
  });
}

void RenameColumn(TnxSqlTableProxy& table, std::string_view name, std::string_view new_name) {
  StructureChange change(table);
  ColumnIn(change, FieldNamed(table, name).Number()).ChangeName(new_name);
  change.renamed_from = name;
  change.renamed_to = new_name;
  change.Apply();
}

void AlterColumnType(TnxSqlTableProxy& table, const TnxSqlColumnDef& column, bool allow_data_loss) {
  const TnxFieldDescriptor& old = FieldNamed(table, column.name);
  const bool gets_own_value = old.FieldType() == TnxFieldType::nxtAutoInc;
  StructureChange change(table);
  if (allow_data_loss) change.data_loss = TnxDataLossAction::dlaBestFit;
  TnxFieldDescriptor& field = ColumnIn(change, old.Number());
  field.ChangeSetup({column.type, column.units, column.decimals,
                     gets_own_value ? IsInPrimaryKey(table, old.Number()) : old.Required()});
  field.RemoveLocaleDescriptor();
  if (column.locale) column.locale->AddTo(field);
  ConvertDefault(old, field, change.data_loss);
  change.Apply();
}

void SetColumnDefault(TnxSqlTableProxy& table, std::string_view name, DefaultKind kind,
                      const Variant& value) {
  if (FieldNamed(table, name).DefaultValue() == nullptr && kind == DefaultKind::kNone) return;
  ChangeColumn(table, name, [&](TnxFieldDescriptor& field) { SetDefaultOf(field, kind, value); });
}

void SetColumnFlags(TnxSqlTableProxy& table, std::string_view name, bool required) {
  if (FieldNamed(table, name).Required() == required) return;
  StructureChange change(table);
  change.SetRequired(FieldNamed(table, name).Number(), required);
  change.Apply();
}

void SetColumnDescription(TnxSqlTableProxy& table, std::string_view name, std::string_view text) {
  ChangeColumn(table, name, [&](TnxFieldDescriptor& field) { field.fdDesc = text; });
}

void SetTableDescription(TnxSqlTableProxy& table, std::string_view text) {
  Restructure(table, [&](TnxDataDictionary& copy) {
    copy.FilesDescriptor().FileDescriptor(0).fdDesc = text;
  });
}

void AddCheckConstraint(TnxSqlTableProxy& table, std::string_view name,
                        std::string_view condition) {
  StructureChange change(table);
  change.AddCheck(name, condition);
  change.Apply();
}

bool DropCheckConstraint(TnxSqlTableProxy& table, std::string_view name) {
  const TnxFieldsValidationsDescriptor* checks =
      table.Descriptor().FieldsDescriptor().Validations();
  if (checks == nullptr || checks->GetValidationDescriptorFromName(name) < 0) return false;
  Restructure(table, [&](TnxDataDictionary& copy) {
    copy.FieldsDescriptor().Validations()->RemoveValidation(name);
  });
  return true;
}

}  // namespace nx
