#include "engine/sql/schema/table_elements.h"

#include <fmt/format.h>

#include <array>

#include "engine/base/scope_exit.h"
#include "engine/dictionary/descriptor/locale_descriptor.h"
#include "engine/dictionary/rules/sql_check_statement.h"
#include "engine/sql/expression/parameter.h"

namespace nx {
namespace {

std::string_view ActionText(ReferentialAction action) {
  constexpr std::array<std::string_view, 4> kWords = {"CASCADE", "RESTRICT", "SET NULL",
                                                      "SET DEFAULT"};
  return kWords[static_cast<size_t>(action)];
}

std::vector<std::string> NamesOf(const Children<TnxSqlColumn>& columns) {
  std::vector<std::string> names;
  for (const auto& column : columns) names.emplace_back(Trim(column->name.Text()));
  return names;
}

// Throws, as a SELECT would, for an unknown name and for types that don't go together. Otherwise
// each row would be refused as if it were wrong. But a function may be made after the table, so a
// condition that calls an unknown one is left to the rows.
void CheckNamesAndTypes(TnxSqlContext& context, TnxSqlCondExp& condition) {
  bool calls_unknown = false;
  condition.ForEach<TnxSqlFieldRef>(
      [&](TnxSqlFieldRef& name) {
        const bool may_come_later = !name.arguments.Empty();
        const auto meaning = name.Resolve(context, /*raise=*/!may_come_later);
        calls_unknown = calls_unknown || meaning == TnxSqlFieldRef::Meaning::kUnknown;
      },
      /*enter_queries=*/false);
  if (calls_unknown) return;
  condition.ForEach<TnxSqlCP>([&](TnxSqlCP& predicate) { predicate.BindTypes(context); },
                              /*enter_queries=*/false);
}

CheckDef DescribeCheck(CheckScope& scope, const WrittenText& name, TnxSqlCondExp& condition) {
  RefuseParameters(condition, "Check condition");
  CheckDef check{name.Text(), condition.GetSqlText()};
  // A table of a subquery may be the master of a foreign key, which is changed next.
  const ScopeExit unbind([&] { condition.ClearBinding(); });
  if (!condition.AllTermsValid(scope.context)) {
    throw EnxInternalSQLException(
        fmt::format("The check condition \"{}\" is invalid", check.condition));
  }
  if (condition.ContainsAggregate()) {
    throw EnxInternalSQLException(fmt::format(
        "The check condition \"{}\" is invalid: it tests one row, and an aggregate needs "
        "all rows of a query",
        check.condition));
  }
  CheckNamesAndTypes(scope.context, condition);
  return check;
}

TnxSqlForeignKeyConstraint DescribeForeignKey(const WrittenText& name,
                                              std::vector<std::string> columns,
                                              const SqlReference& reference) {
  return {.name = name.Text(),
          .columns = std::move(columns),
          .master_table = reference.table.Text(),
          .on_update = reference.on_update,
          .on_delete = reference.on_delete};
}

}  // namespace

CheckScope::CheckScope(TnxSqlDatabaseProxy& database, const TnxLocaleDescriptor* locale,
                       std::vector<TnxSqlColumnDef> columns)
    : context(&database, locale), columns_(std::move(columns)) {
  context.outer_row = this;
}

std::optional<OuterRow::Column> CheckScope::Find(std::string_view name) {
  TakeOldPrefix(name);  // the type is the same
  for (const TnxSqlColumnDef& column : columns_) {
    if (EqualIgnoringAsciiCase(column.name, name))
      return Column{0, column.type, column.units, column.decimals, /*locale=*/nullptr};
  }
  return std::nullopt;
}

NodeMembers TnxSqlTableElement::Members() {
  return {column,
          check,
          type.collation.flags,
          type.type,
          type.units,
          NotCompared(type.decimals),
          NotCompared(default_value.kind),
          default_value.literal,
          description,
          required,
          type.collation.locale,
          type.collation.name,
          type.character_set.code_page,
          type.character_set.name,
          primary_key,
          unique,
          references,
          reference.table,
          referenced_column,
          reference.on_update,
          reference.on_delete,
          primary_key_name,
          unique_name,
          check_name,
          reference_name,
          type.auto_inc_start,
          type.auto_inc_step};
}

void TnxSqlTableElement::Stream(RoutineStream& stream) {
  if (!stream.Loading()) MakeLocaleDescriptor(type.collation, type.character_set);
  stream(column, check, type.collation.flags, type.type, type.units, type.decimals);
  default_value.Stream(stream);
  stream(description, required, type.collation.locale, type.collation.name,
         type.character_set.code_page, type.character_set.name);
  stream(primary_key, unique, references, reference.table, referenced_column, reference.on_update,
         reference.on_delete, primary_key_name, unique_name, check_name, reference_name);
  if (type.type == TnxFieldType::nxtAutoInc) stream(type.auto_inc_start, type.auto_inc_step);
}

void TnxSqlTableElement::Print(SqlText& sql) const {
  sql << column << FieldTypeToSqlText(type.type, type.units, type.decimals);
  if (type.type == TnxFieldType::nxtAutoInc)
    sql << "(" << type.auto_inc_start << ", " << type.auto_inc_step << ")";
  sql << type.collation.flags << " DEFAULT " << default_value.literal;
  if (!default_value.literal) sql << "NULL ";
  if (required) sql << " NOT NULL";
  if (primary_key) sql << " PRIMARY KEY";
  if (unique) sql << " UNIQUE";
  if (check) sql << "CHECK(" << check << ") ";
  if (references) {
    sql << " FOREIGN KEY REFERENCES " << reference.table;
    if (referenced_column) sql << " (" << referenced_column << ")";
    sql << " ON UPDATE " << ActionText(reference.on_update);
    sql << " ON DELETE " << ActionText(reference.on_delete);
  }
  if (!type.collation.name.Empty()) {
    (sql << " COLLATION ").Literal(type.collation.name.Text());
  } else if (type.collation.locale != 0) {
    sql << " LOCALE " << type.collation.locale;
  }
  type.character_set.Print(sql);
}

TnxSqlColumnDef TnxSqlTableElement::Describe(TnxSqlContext& context) const {
  TnxSqlColumnDef result = DescribeColumn(*column, type);
  result.description = ToUtf8(description);
  result.required = required;
  DescribeDefault(context, default_value, result);
  return result;
}

void TnxSqlTableElement::AddTo(CheckScope& scope, WrittenConstraints& constraints) const {
  const std::string& name = column->name.Text();
  if (primary_key || unique) {
    const WrittenText& key_name = primary_key ? primary_key_name : unique_name;
    constraints.keys.push_back({key_name.Text(), {name}, primary_key});
  }
  if (check) constraints.checks.push_back(DescribeCheck(scope, check_name, *check));
  if (!references) return;
  auto& key =
      constraints.foreign_keys.emplace_back(DescribeForeignKey(reference_name, {name}, reference));
  if (referenced_column) key.master_columns = {referenced_column->name.Text()};
}

void TnxSqlTableConstraint::Stream(RoutineStream& stream) {
  stream(check, name, columns, primary_key, unique, reference.table);
  if (!check && columns.Empty()) RoutineStream::RaiseDamaged();
  if (stream.Version() >= 2)
    return stream(referenced_columns, reference.on_delete, reference.on_update);
  reference.on_delete = reference.on_update = ReferentialAction::kCascade;
}

void TnxSqlTableConstraint::Print(SqlText& sql) const {
  if (check) {
    sql << "CHECK(" << check << ")";
    return;
  }
  sql << (primary_key ? "PRIMARY KEY (" : unique ? "UNIQUE (" : "FOREIGN KEY (");
  sql.List(columns, ", ") << ") ";
  if (!primary_key && !unique) sql << " REFERENCES " << reference.table;
}

void TnxSqlTableConstraint::AddTo(CheckScope& scope, WrittenConstraints& constraints) const {
  if (check) return constraints.checks.push_back(DescribeCheck(scope, name, *check));
  if (primary_key || unique)
    return constraints.keys.push_back({name.Text(), NamesOf(columns), primary_key});
  constraints.foreign_keys.push_back(DescribeForeignKey(name, NamesOf(columns), reference));
  constraints.foreign_keys.back().master_columns = NamesOf(referenced_columns);
}

TnxSqlColumnDef DescribeColumn(const TnxSqlColumn& column, const SqlDataType& type) {
  return {.name = column.name.Text(),
          .type = type.type,
          .units = type.units,
          .decimals = type.decimals,
          .locale = LocaleDef::Of(MakeLocaleDescriptor(type.collation, type.character_set).get()),
          .auto_inc_start = type.auto_inc_start,
          .auto_inc_step = type.auto_inc_step};
}

void DescribeDefault(TnxSqlContext& context, const SqlDefaultValue& value,
                     TnxSqlColumnDef& column) {
  column.default_kind = value.kind;
  if (value.literal) column.default_value = value.literal->GetValue(context);
}

void StreamLocale(RoutineStream& stream, SqlCharacterSet& character_set, SqlCollation& collation) {
  if (!stream.Loading()) MakeLocaleDescriptor(collation, character_set);
  stream(character_set.name, character_set.code_page, collation.name, collation.locale);
}

}  // namespace nx
