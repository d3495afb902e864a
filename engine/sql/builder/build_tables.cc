#include <string>

#include "engine/sql/builder/builders.h"
#include "engine/sql/schema/alter_table.h"
#include "engine/sql/schema/create_table.h"
#include "engine/sql/schema/index_statements.h"
#include "engine/sql/table/database_proxy.h"

namespace nx {
namespace {

using Operation = TnxSqlALTERTABLE::Operation;

std::u16string PassDescription(ScriptReader& script) { return ToUtf16(script.PassString()); }

std::unique_ptr<TnxSqlColumn> BuildColumn(ScriptReader& script) {
  auto column = std::make_unique<TnxSqlColumn>();
  column->name = script.PassWritten();
  return column;
}

void BuildParenColumnList(ScriptReader& script, Children<TnxSqlColumn>& columns) {
  script.Pass("(");
  do {
    columns.Add(BuildColumn(script));
  } while (script.Again(","));
  script.Pass(")");
}

// [ CONSTRAINT name ]
WrittenText PassConstraintName(ScriptReader& script) {
  return script.Option("CONSTRAINT") ? script.PassWritten() : WrittenText();
}

std::unique_ptr<TnxSqlCondExp> BuildCheck(ScriptReader& script) {
  script.Pass("CHECK", "(");
  auto condition = BuildCondition(script);
  script.Pass(")");
  return condition;
}

void BuildReferentialActions(ScriptReader& script, SqlReference& reference) {
  while (script.Again("ON")) {
    ReferentialAction& action =
        script.Alternative() == 0 ? reference.on_update : reference.on_delete;
    script.PassRaw();
    action = ReferentialAction{script.Alternative()};
    if (script.NextIs("SET")) script.Pass("SET");
    script.PassRaw();
  }
}

// A column has only one CHECK, so a further one is joined to it by AND. The two are multiplied out:
// "(a OR b) AND c" becomes "a AND c OR b AND c". Brackets would turn an unknown result, which
// passes a CHECK, into false.
std::unique_ptr<TnxSqlCondExp> JoinChecks(TnxSqlCondExp& first, TnxSqlCondExp& second) {
  constexpr size_t kMostTerms = 256;
  if (first.terms.Count() * second.terms.Count() > kMostTerms)
    throw EnxInternalSQLException("The check condition \"" + second.GetSqlText() + "\" is invalid");
  auto both = std::make_unique<TnxSqlCondExp>();
  for (const auto& left : first.terms) {
    for (const auto& right : second.terms) {
      TnxSqlCondTerm& term = both->terms.Add(Clone(*left));
      for (const auto& factor : right->factors) term.factors.Add(Clone(*factor));
    }
  }
  return both;
}

void BuildColumnConstraint(ScriptReader& script, TnxSqlTableElement& element) {
  const WrittenText name = PassConstraintName(script);
  switch (script.Alternative()) {
    case 0:
      script.Pass("PRIMARY", "KEY");
      element.primary_key = element.required = true;
      element.primary_key_name = name;
      return;
    case 1:
      script.Pass("UNIQUE");
      element.unique = true;
      element.unique_name = name;
      return;
    default:
      element.check =
          element.check ? JoinChecks(*element.check, *BuildCheck(script)) : BuildCheck(script);
      if (!name.Empty()) element.check_name = name;
  }
}

std::unique_ptr<TnxSqlTableElement> BuildColumnDefinition(ScriptReader& script) {
  auto element = std::make_unique<TnxSqlTableElement>();
  element->column = BuildColumn(script);
  BuildDataType(script, element->type);
  if (script.Option("DEFAULT")) BuildDefaultValue(script, element->default_value);
  element->required = script.Option("NOT", "NULL");
  while (script.Again()) BuildColumnConstraint(script, *element);
  element->references = script.Option();
  if (element->references) {
    element->reference_name = PassConstraintName(script);
    script.Pass("REFERENCES");
    element->reference.table = script.PassWritten();
    if (script.Option("(")) {
      element->referenced_column = BuildColumn(script);
      script.Pass(")");
    }
    BuildReferentialActions(script, element->reference);
  }
  if (script.Option("DESCRIPTION")) element->description = PassDescription(script);
  return element;
}

std::unique_ptr<TnxSqlTableConstraint> BuildTableConstraint(ScriptReader& script) {
  enum Kind : uint8_t { kPrimaryKey, kUnique, kForeignKey, kCheck };
  auto constraint = std::make_unique<TnxSqlTableConstraint>();
  constraint->name = PassConstraintName(script);
  const uint8_t kind = script.Alternative();
  if (kind == kCheck) {
    constraint->check = BuildCheck(script);
    return constraint;
  }
  constraint->primary_key = kind == kPrimaryKey;
  constraint->unique = kind == kUnique;
  script.PassRaw();
  if (kind != kUnique) script.Pass("KEY");
  BuildParenColumnList(script, constraint->columns);
  if (kind == kForeignKey) {
    script.Pass("REFERENCES");
    constraint->reference.table = script.PassWritten();
    if (script.Option()) BuildParenColumnList(script, constraint->referenced_columns);
    BuildReferentialActions(script, constraint->reference);
  }
  return constraint;
}

// [ ( BLOCKSIZE | ( BLOCK [ SIZE ] ) ) number ], and the same with other words.
void PassSize(ScriptReader& script, int32_t& size) {
  if (!script.Option()) return;
  const bool two_words = script.Alternative() == 1;
  script.PassRaw();
  if (two_words) script.Option("SIZE");
  size = script.PassInt32();
}

// [ ENGINE ] "name"
std::string PassEngine(ScriptReader& script) {
  script.Option("ENGINE");
  return script.PassWritten().Text();
}

void BuildTableElement(ScriptReader& script, TnxSqlCREATETABLE& table) {
  const uint8_t kind = script.Alternative();
  if (kind == 0) table.elements.Add(BuildColumnDefinition(script));
  if (kind == 1) table.constraints.Add(BuildTableConstraint(script));
  if (kind != 2) return;
  TnxSqlCloneName& clone = table.clones.Add();
  script.Pass("LIKE");
  script.PassQualified(clone.database, clone.table);
  clone.columns_before = static_cast<int32_t>(table.elements.Count());
}

void BuildTableBody(ScriptReader& script, TnxSqlCREATETABLE& table) {
  if (script.Option("DESCRIPTION")) table.description = PassDescription(script);
  PassSize(script, table.block_size);
  PassSize(script, table.initial_size);
  PassSize(script, table.grow_size);
  if (script.Option("STORAGE")) table.record_engine = PassEngine(script);
  if (script.Option("ENCRYPTION")) {
    table.encryption_engine = PassEngine(script);
    if (script.Option("ENCRYPT", "WITH")) table.password = script.PassWritten().Text();
  }
  if (script.Option("DEFAULT")) BuildCharacterSet(script, table.character_set);
  if (script.Option("DEFAULT")) BuildLocaleAndOptions(script, "COLLATION", table.collation);
  script.Pass("(");
  do {
    BuildTableElement(script, table);
  } while (script.Again(","));
  script.Pass(")");
}

void BuildTableAsQuery(ScriptReader& script, TnxSqlCREATETABLE& table) {
  if (script.Option("(")) {
    table.column_names = BuildColumnNameList(script);
    script.Pass(")");
  }
  script.Pass("AS", "(");
  table.query = BuildSelect(script);
  script.Pass(")", "WITH");
  table.with_no_data = script.Option("NO");
  script.Pass("DATA");
}

void PassCheckMode(ScriptReader& script, TnxSqlALTERTABLE& alter) {
  alter.check_mode = script.PassOne<TnxSqlALTERTABLE::CheckMode>({{}, "IGNORE", "RESTRICT"});
}

void BuildRename(ScriptReader& script, TnxSqlALTERTABLE& alter) {
  script.Pass("RENAME");
  script.Option("TO");
  alter.new_name = script.PassWritten();
  PassCheckMode(script, alter);
}

void BuildCast(ScriptReader& script, TnxSqlALTERTABLE& alter) {
  script.Pass("CAST");
  script.Option("AS");
  BuildDataType(script, alter.new_type);
  PassCheckMode(script, alter);
  alter.best_fit = script.Option("WITH", "BESTFIT");
}

void BuildAlterColumnAction(ScriptReader& script, TnxSqlALTERTABLE& alter) {
  switch (script.Alternative()) {
    case 0:
      script.Pass("SET", "DEFAULT");
      return BuildDefaultValue(script, alter.default_value);
    case 1:
      script.Pass("DROP");
      alter.drop_default = script.Alternative() == 0;
      alter.drop_required = !alter.drop_default;
      return alter.drop_default ? script.Pass("DEFAULT") : script.Pass("CONSTRAINT", "NOT", "NULL");
    case 2:
      alter.set_required = true;
      script.Pass("ADD", "CONSTRAINT");
      return script.Pass("NOT", "NULL");
    case 3:
      script.Pass("SET", "DESCRIPTION");
      alter.operation = Operation::kDescribeColumn;
      alter.column_description = PassDescription(script);
      return;
    case 4:
      alter.cast = true;
      return BuildCast(script, alter);
    default:
      alter.rename_column = true;
      return BuildRename(script, alter);
  }
}

void BuildAddToTable(ScriptReader& script, TnxSqlALTERTABLE& alter) {
  script.Pass("ADD");
  if (script.Alternative() == 0) {
    script.Option("COLUMN");
    alter.operation = Operation::kAddColumn;
    alter.new_column = BuildColumnDefinition(script);
  } else {
    alter.operation = Operation::kAddConstraint;
    alter.constraint = BuildTableConstraint(script);
  }
}

void BuildDropFromTable(ScriptReader& script, TnxSqlALTERTABLE& alter) {
  script.Pass("DROP");
  if (script.Alternative() == 0) {
    alter.operation = Operation::kDropColumn;
    alter.if_exists = script.Option("COLUMN") && script.Option("IF", "EXISTS");
    alter.column = BuildColumn(script);
  } else {
    script.Pass("CONSTRAINT");
    alter.operation = Operation::kDropConstraint;
    alter.if_exists = script.Option("IF", "EXISTS");
    alter.constraint_name = script.PassWritten();
  }
  script.Option("RESTRICT");
}

}  // namespace

BuiltStatement BuildCreateTable(ScriptReader& script) {
  auto table = std::make_unique<TnxSqlCREATETABLE>();
  void (*check_name)(std::string_view) = nullptr;
  if (script.Option()) {
    const bool global = script.PassOne({"GLOBAL", "LOCAL"}) == 0;
    check_name = global ? CheckGlobalTempTableName : CheckLocalTempTableName;
    script.Pass("TEMPORARY");
  }
  script.Pass("TABLE");
  script.PassQualified(table->database, table->name);
  if (check_name != nullptr) check_name(table->name.Text());
  (script.Alternative() == 0 ? BuildTableBody : BuildTableAsQuery)(script, *table);
  return table;
}

BuiltStatement BuildCreateIndex(ScriptReader& script) {
  auto index = std::make_unique<TnxSqlCREATEINDEX>();
  if (script.Option())
    (script.PassOne({"UNIQUE", "PRIMARY"}) == 0 ? index->unique : index->primary) = true;
  script.Pass("INDEX");
  index->name = script.PassWritten();
  script.Pass("ON");
  script.PassQualified(index->database, index->table);
  script.Pass("(");
  do {
    TnxSqlIndexElement& element = index->elements.Add();
    element.column = BuildColumn(script);
    BuildOrderOptions(script, element.order);
  } while (script.Again(","));
  script.Pass(")");
  return index;
}

BuiltStatement BuildAlterTable(ScriptReader& script) {
  auto alter = std::make_unique<TnxSqlALTERTABLE>();
  script.Pass("TABLE");
  script.PassQualified(alter->database, alter->name);
  switch (script.Alternative()) {
    case 0:
      BuildAddToTable(script, *alter);
      break;
    case 1:
      script.Pass("ALTER");
      script.Option("COLUMN");
      alter->operation = Operation::kAlterColumn;
      alter->column = BuildColumn(script);
      BuildAlterColumnAction(script, *alter);
      break;
    case 2:
      BuildDropFromTable(script, *alter);
      break;
    case 3:
      script.Pass("SET", "DESCRIPTION");
      alter->operation = Operation::kDescribeTable;
      alter->table_description = PassDescription(script);
      break;
    default:
      alter->operation = Operation::kRenameTable;
      BuildRename(script, *alter);
  }
  return alter;
}

}  // namespace nx
