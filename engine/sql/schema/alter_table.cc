#include "engine/sql/schema/alter_table.h"

#include <fmt/format.h>

#include <vector>

#include "engine/sql/result/result_operations.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/schema_changes.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/tree/context.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

std::string NewIndexName(const TnxSqlTableProxy& table, const WrittenKey& key) {
  return key.primary ? std::string(kPrimaryIndexPrefix)
                     : MakeUniqueIndexName(table, kUniqueIndexPrefix);
}

std::vector<TnxSqlColumnDef> ColumnsOf(const TnxSqlTableProxy& table) {
  std::vector<TnxSqlColumnDef> columns;
  for (const TnxSqlFieldProxy& field : table.Fields())
    columns.push_back(ColumnLike(field, std::string(field.GetName())));
  return columns;
}

void AddColumnWithConstraints(TnxSqlContext& context, TnxSqlTableProxy& table,
                              const TnxSqlTableElement& element) {
  const TnxSqlColumnDef column = element.Describe(context);
  std::vector<TnxSqlColumnDef> columns = ColumnsOf(table);
  columns.push_back(column);
  CheckScope scope(table.Database(), context.Locale(), std::move(columns));
  WrittenConstraints written;
  element.AddTo(scope, written);
  StructureChange change(table);
  const TnxIndexFieldDef segment{
      AddColumnTo(change.dictionary.FieldsDescriptor(), column).Number()};
  for (const WrittenKey& key : written.keys)
    change.AddIndex(NewIndexName(table, key), TnxIndexDups::idNull, key.primary, {&segment, 1},
                    key.name);
  for (const CheckDef& check : written.checks) change.AddCheck(check.name, check.condition);
  AddForeignKeys(table.Database(), table.Name(), change.dictionary, std::move(written.foreign_keys),
                 [&] { change.Apply(); });
}

TnxIndexFieldDef DescribeSegment(const TnxSqlTableProxy& table, std::string_view name) {
  const TnxSqlFieldProxy* column = table.FieldByName(name);
  if (column == nullptr) RaiseUnknownConstraintColumn(name, table.Name());
  if (!IsCharacterFieldType(column->GetType())) return {column->Number()};
  return {
      .field = column->Number(), .locale = column->GetLocale(), .flags = column->GetLocaleFlags()};
}

void AddKey(TnxSqlTableProxy& table, const WrittenKey& key) {
  std::vector<TnxIndexFieldDef> segments;
  for (const std::string& column : key.columns) segments.push_back(DescribeSegment(table, column));
  CheckDuplicateUniqueConstraint(table, segments);
  const std::string index = NewIndexName(table, key);
  AddIndex(table, index, TnxIndexDups::idNull, key.primary, segments,
           key.name.empty() ? index : key.name);
}

void AddConstraint(TnxSqlContext& context, TnxSqlTableProxy& table,
                   const TnxSqlTableConstraint& constraint) {
  CheckScope scope(table.Database(), context.Locale(), ColumnsOf(table));
  WrittenConstraints written;
  constraint.AddTo(scope, written);
  for (const WrittenKey& key : written.keys) AddKey(table, key);
  for (const CheckDef& check : written.checks)
    AddCheckConstraint(table, check.name, check.condition);
  for (const TnxSqlForeignKeyConstraint& key : written.foreign_keys) AddForeignKey(table, key);
}

}  // namespace

NodeMembers TnxSqlALTERTABLE::Members() {
  return {operation,
          if_exists,
          column,
          default_value.kind,
          default_value.literal,
          drop_default,
          set_required,
          drop_required,
          new_column,
          name,
          database,
          table_description,
          column_description,
          constraint,
          constraint_name,
          check_mode,
          cast,
          rename_column,
          new_name,
          new_type.type,
          new_type.decimals,
          new_type.units,
          new_type.character_set.name,
          new_type.character_set.code_page,
          new_type.collation.name,
          new_type.collation.locale,
          new_type.collation.flags,
          best_fit};
}

void TnxSqlALTERTABLE::Stream(RoutineStream& stream) {
  std::string spare_name;
  stream(operation, if_exists, column, default_value.kind, default_value.literal, drop_default,
         set_required, drop_required, new_column, name, database, table_description,
         column_description, constraint, constraint_name, spare_name);
  if (stream.Version() >= 2) stream(check_mode, cast, rename_column, new_name);
  if (cast) StreamNewType(stream);
  if (!IsComplete()) RoutineStream::RaiseDamaged();
}

// The stored form always contains compare flags. Flags without an effect stand for missing ones.
void TnxSqlALTERTABLE::StreamNewType(RoutineStream& stream) {
  SqlCollation& collation = new_type.collation;
  stream(new_type.type, new_type.decimals, new_type.units);
  StreamLocale(stream, new_type.character_set, collation);
  if (!collation.flags) collation.flags = std::make_unique<TnxSqlCompareFlags>();
  stream.Node(collation.flags);
  if (collation.locale == 0 && collation.Flags() == 0) collation.flags.Take();
}

bool TnxSqlALTERTABLE::IsComplete() const {
  switch (operation) {
    case Operation::kAddColumn:
      return bool{new_column};
    case Operation::kAddConstraint:
      return bool{constraint};
    case Operation::kAlterColumn:
    case Operation::kDropColumn:
    case Operation::kDescribeColumn:
      return bool{column};
    case Operation::kDropConstraint:
    case Operation::kDescribeTable:
    case Operation::kRenameTable:
      return true;
  }
  return false;
}

void TnxSqlALTERTABLE::Print(SqlText& sql) const {
  (sql << "ALTER TABLE ").Qualified(database, name);
  if (operation == Operation::kAddColumn) sql << " ADD" << new_column;
  if (operation == Operation::kDropColumn) sql << " DROP " << column;
  if (operation == Operation::kAddConstraint) sql << " ADD CONSTRAINT";
  if (operation == Operation::kDropConstraint) sql << " DROP CONSTRAINT";
  if (operation != Operation::kAlterColumn) return;
  sql << " ALTER " << column << (drop_default ? " DROP DEFAULT" : " SET DEFAULT ");
  if (!drop_default) sql << default_value.literal << (default_value.literal ? "" : "NULL");
}

void TnxSqlALTERTABLE::Execute(TnxSqlContext& context, StatementResult& /*result*/) {
  CheckNotInAtomicBlock(context);
  TnxSqlDatabaseProxy& owner = context.Database().GetNamedDatabase(database.Text());
  const auto table = OpenForChange(owner, name.Text(), name.PositionText());
  switch (operation) {
    case Operation::kAddColumn:
      AddColumnWithConstraints(context, *table, *new_column);
      break;
    case Operation::kAlterColumn:
      AlterColumn(context, *table);
      break;
    case Operation::kDropColumn:
      RemoveColumn(*table);
      break;
    case Operation::kAddConstraint:
      AddConstraint(context, *table, *constraint);
      break;
    case Operation::kDropConstraint:
      DropConstraint(*table);
      break;
    case Operation::kDescribeColumn:
      SetColumnDescription(*table, column->name.Text(), ToUtf8(column_description));
      break;
    case Operation::kDescribeTable:
      SetTableDescription(*table, ToUtf8(table_description));
      break;
    case Operation::kRenameTable:
      if (check_mode == CheckMode::kRestrict) CheckTableUnused(owner, name.Text(), Fate::kRenamed);
      CheckAnswer(RenameTableWithLinks(*table, new_name.Text()));
      break;
  }
}

void TnxSqlALTERTABLE::CheckColumn(const TnxSqlTableProxy& table, Fate fate) const {
  if (check_mode == CheckMode::kRestrict) CheckColumnUnused(table, column->name.Text(), fate);
}

void TnxSqlALTERTABLE::AlterColumn(TnxSqlContext& context, TnxSqlTableProxy& table) const {
  TnxSqlColumnDef wanted = DescribeColumn(*column, new_type);
  if (rename_column) {
    CheckColumn(table, Fate::kRenamed);
    RenameColumn(table, wanted.name, new_name.Text());
  } else if (cast) {
    CheckColumn(table, Fate::kRecast);
    AlterColumnType(table, wanted, best_fit);
  } else if (set_required || drop_required) {
    SetColumnFlags(table, wanted.name, set_required);
  } else {
    if (!drop_default) DescribeDefault(context, default_value, wanted);
    SetColumnDefault(table, wanted.name, wanted.default_kind, wanted.default_value);
  }
}

void TnxSqlALTERTABLE::RemoveColumn(TnxSqlTableProxy& table) const {
  const std::string& dropped = column->name.Text();
  if (table.FieldByName(dropped) == nullptr) {
    if (if_exists) return;
    throw EnxInternalSQLException(
        fmt::format("Column \"{}\".\"{}\" not found", name.Text(), dropped));
  }
  CheckColumnUnused(table, dropped, Fate::kDropped);
  if (table.GetFieldCount() == 1) {
    throw EnxBaseException(ErrorCode::kInvalidRecordStructure,
                           "The table descriptor requires a minimum of one column definition");
  }
  DropColumn(table, dropped);
}

void TnxSqlALTERTABLE::DropConstraint(TnxSqlTableProxy& table) const {
  const std::string& dropped = constraint_name.Text();
  if (dropped.empty()) throw EnxInternalSQLException("Name of constraint to drop cannot be blank");
  if (DropCheckConstraint(table, dropped)) return;
  const IndexInfo* named = GetIndexInfo(table, dropped);
  const std::string index = named != nullptr ? std::string(named->name)
                                             : GetConstraintIndexName(table, dropped, if_exists);
  if (index.empty()) return;
  if (IsDetailIndexName(index)) return DropForeignKey(table, index);
  CheckIndexUnused(table, index);
  DropIndex(table, index);
}

}  // namespace nx
