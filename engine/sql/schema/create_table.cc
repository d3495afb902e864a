#include "engine/sql/schema/create_table.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "engine/dictionary/descriptor/table_descriptor.h"
#include "engine/sql/result/result_tables.h"
#include "engine/sql/table/routine_dictionary.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/tree/context.h"

namespace nx {
namespace {

using enum TnxFieldType;

TnxBlockSize BlockSizeOf(int32_t kibibytes) {
  for (uint8_t code = 0; code < kFileBlockSizes; ++code) {
    const TnxBlockSize size{code};
    if (int64_t{kibibytes} * 1024 == BlockSizeBytes(size)) return size;
  }
  throw EnxInternalSQLException("Invalid block size specified for CREATE TABLE");
}

DefaultKind DefaultKindOf(const TnxFieldDescriptor& field) {
  using Default = TnxBaseDefaultValueDescriptor;
  if (field.DefaultValue() == nullptr) return DefaultKind::kNone;
  const auto is = [&](const Default::Class& type) {
    return field.DefaultValue()->ClassName() == type.name;
  };
  if (is(Default::kEmpty)) return DefaultKind::kEmpty;
  if (is(Default::kAutoGuid)) return DefaultKind::kNewGuid;
  if (is(Default::kCurrentUser)) return DefaultKind::kCurrentUser;
  const bool timed = field.FieldType() >= nxtDate && field.FieldType() <= nxtDateTime;
  return is(Default::kCurrentDateTime) && timed ? DefaultKind::kCurrentTimestamp
                                                : DefaultKind::kNone;
}

TnxSqlColumnDef ColumnLike(const TnxSqlFieldProxy& source) {
  const TnxFieldDescriptor& field = source.Descriptor();
  TnxSqlColumnDef column{.name = std::string(field.Name()),
                         .type = field.FieldType(),
                         .units = field.Units(),
                         .decimals = field.DecPl(),
                         .locale = LocaleDef::Of(source.GetLocaleDescriptor()),
                         .required = field.Required(),
                         .default_kind = DefaultKindOf(field)};
  if (auto* constant = dynamic_cast<const TnxConstDefaultValueDescriptor*>(field.DefaultValue())) {
    column.default_kind = DefaultKind::kConstant;
    column.default_value = constant->GetAsVariant();
  }
  return column;
}

void AddKey(const WrittenKey& written, TableDef& table) {
  KeyDef key{.columns = {}, .name = written.name, .primary = written.primary};
  for (const std::string& name : written.columns) {
    const int32_t field = table.columns.IndexOf(name);
    if (field < 0)
      throw EnxInternalSQLException(fmt::format("Unknown constraint column:\"{}\"", name));
    if (std::ranges::count(key.columns, field, &KeyDef::Column::field) > 0)
      throw EnxInternalSQLException("Compound constraints may refer to the same column only once");
    key.columns.push_back({field});
    if (written.primary) table.columns.MarkRequired(name);
  }
  if (std::ranges::count(table.keys, key.columns, &KeyDef::columns) > 0) {
    throw EnxInternalSQLException(fmt::format("Multiple unique constraints defined for columns {}",
                                              fmt::join(written.columns, ", ")));
  }
  table.keys.push_back(std::move(key));
}

}  // namespace

NodeMembers TnxSqlCREATETABLE::Members() {
  return {
      name,           block_size,        grow_size, initial_size,          description,
      record_engine,  encryption_engine, password,  character_set.name,    character_set.code_page,
      collation.name, collation.locale,  query,     column_names,          with_no_data,
      elements,       constraints,       clones,    NotCompared(database), collation.flags};
}

void TnxSqlCREATETABLE::Stream(RoutineStream& stream) {
  stream(name, block_size, grow_size, initial_size, description, record_engine, encryption_engine,
         password);
  StreamLocale(stream, character_set, collation);
  stream(query, column_names, with_no_data, elements, constraints, clones);
  if (stream.Version() >= 2) stream(database, collation.flags);
  for (const auto& clone : clones)
    RoutineStream::CheckRange(clone->columns_before, 0, static_cast<int32_t>(elements.Count()));
}

void TnxSqlCREATETABLE::Print(SqlText& sql) const {
  sql << "CREATE TABLE " << name << " ";
  if (block_size != 4) sql << "BLOCKSIZE: " << block_size << " K ";
  if (!elements.Empty()) (sql << "(").List(elements, ", ") << ") ";
  sql.List(constraints, "");
}

bool TnxSqlCREATETABLE::AnyNode(FunctionRef<bool(TnxSqlNode&)> question, bool enter_queries) {
  return question(*this) || (query && query->AnyNode(question, enter_queries));
}

void TnxSqlCREATETABLE::Execute(TnxSqlContext& context, StatementResult& /*result*/) {
  CheckNotInAtomicBlock(context);
  TnxSqlDatabaseProxy& target = context.Database().GetNamedDatabase(database.Text());
  if (target.Routines().Exists(RoutineKind::kView, name.Text())) RaiseNameTaken("table (view)");
  query ? CreateFromQuery(context, target) : CreateFromElements(context, target);
}

void TnxSqlCREATETABLE::CreateFromQuery(TnxSqlContext& context, TnxSqlDatabaseProxy& target) {
  if (target.TableExists(name.Text())) RaiseNameTaken("table");
  std::vector<std::string> names;
  if (column_names) {
    column_names->ForEach<TnxSqlInsertItem>(
        [&](TnxSqlInsertItem& item) { names.push_back(item.name.Text()); });
  }
  TnxSqlTableProxy& rows =
      with_no_data ? query->Describe(context) : query->ExecuteForTable(context);
  SaveAsTable(rows, target, name.Text(),
              {.copy_rows = !with_no_data, .drop_indices = true, .names = names, .replace = false});
  ClearBinding();
}

void TnxSqlCREATETABLE::CreateFromElements(TnxSqlContext& context,
                                           TnxSqlDatabaseProxy& target) const {
  TableDef table = DescribeStorage();
  DescribeColumns(context, table.columns);
  CopyColumnsOfClones(context.Database(), table.columns);
  CheckScope scope(target, context.Locale(), {table.columns.begin(), table.columns.end()});
  DescribeConstraints(scope, table);
  CreateTable(target, table);
}

void TnxSqlCREATETABLE::RaiseNameTaken(std::string_view noun) const {
  throw EnxInternalSQLException(
      fmt::format("Error {}: A {} named \"{}\" already exists in the target database",
                  name.PositionText(), noun, name.Text()));
}

TableDef TnxSqlCREATETABLE::DescribeStorage() const {
  TableDef table;
  table.name = name.Text();
  table.description = ToUtf8(description);
  table.block_size = BlockSizeOf(block_size);
  table.initial_size = initial_size;
  table.grow_size = grow_size;
  table.record_engine = record_engine;
  table.encryption_engine = encryption_engine;
  table.password = password;
  if (collation.locale == 0 && collation.name.Position().line != 0) {
    throw EnxInternalSQLException(fmt::format("Invalid collation name:{} {}", collation.name.Text(),
                                              collation.name.PositionText()));
  }
  table.locale = {collation.GetLocale(), collation.Flags(), character_set.GetCodePage()};
  return table;
}

void TnxSqlCREATETABLE::DescribeColumns(TnxSqlContext& context, TnxSqlFieldDefList& columns) const {
  for (const auto& element : elements) {
    TnxSqlColumnDef column = element->Describe(context);
    if (columns.HasField(column.name)) {
      throw EnxInternalSQLException(fmt::format("Column \"{}\" is defined more than once {}",
                                                column.name, element->column->name.PositionText()));
    }
    try {
      columns.AddField(std::move(column));
    } catch (const EnxBaseException& error) {
      throw EnxInternalSQLException(error.ProcessedErrorString() +
                                    element->column->name.PositionText());
    }
  }
}

// Inserts the columns of each LIKE clause. Works from the last clause to the first, so that the
// positions of the others stay right.
void TnxSqlCREATETABLE::CopyColumnsOfClones(TnxSqlDatabaseProxy& home,
                                            TnxSqlFieldDefList& columns) const {
  std::set<TnxFieldType> counters;  // a table has one of each kind
  for (size_t i = clones.Count(); i-- > 0;) {
    const TnxSqlCloneName& clone = clones[i];
    const auto source = home.GetNamedDatabase(clone.database.Text()).OpenTable(clone.table.Text());
    if (source == nullptr) RaiseNoSuchTable(clone.table.Text());
    for (int32_t number = source->GetFieldCount(); number-- > 0;) {
      TnxSqlColumnDef column = ColumnLike(source->GetField(number));
      const bool counter = column.type == nxtAutoInc || column.type == nxtRecRev;
      if (counter && !counters.insert(column.type).second) column.type = nxtWord32;
      columns.InsertField(static_cast<size_t>(clone.columns_before), std::move(column));
    }
  }
}

void TnxSqlCREATETABLE::DescribeConstraints(CheckScope& scope, TableDef& table) const {
  WrittenConstraints written;
  for (const auto& element : elements) element->AddTo(scope, written);
  for (const auto& constraint : constraints) constraint->AddTo(scope, written);
  if (std::ranges::count(written.keys, true, &WrittenKey::primary) > 1)
    throw EnxInternalSQLException("Only one primary key definition may exist per table");
  for (const WrittenKey& key : written.keys) AddKey(key, table);
  table.checks = std::move(written.checks);
  table.foreign_keys = std::move(written.foreign_keys);
  for (TnxSqlForeignKeyConstraint& key : table.foreign_keys) {
    if (name.Is(key.master_table) && key.master_columns.empty()) key.master_columns = key.columns;
  }
}

}  // namespace nx
