#include <utility>

#include "engine/sql/builder/builders.h"
#include "engine/sql/change/insert.h"
#include "engine/sql/change/update.h"
#include "engine/sql/expression/builtin_functions.h"
#include "engine/sql/expression/field_ref.h"

namespace nx {
namespace {

// Of a built-in function that doesn't tell of the rows before it.
bool IsFixedCall(const TnxSqlFieldRef& name) {
  const TnxSqlBuiltinFunc* builtin = FindBuiltinFunction(name.name.Text());
  return builtin != nullptr && !name.IsPlainName() && !builtin->Is(TnxSqlBuiltinFunc::kCounter);
}

// The three alternatives stand in another order in each production.
void BuildGivenValue(ScriptReader& script, GivenValue& value, uint8_t expression_alternative) {
  if (script.Alternative() == expression_alternative) {
    value.expression = BuildExpression(script);
  } else {
    value.is_default = script.NextIs("DEFAULT");
    script.PassRaw();
  }
}

std::unique_ptr<TnxSqlValueListList> BuildValuesClause(ScriptReader& script) {
  auto rows = std::make_unique<TnxSqlValueListList>();
  script.Pass("VALUES", "(");
  do {
    TnxSqlValueList& row = rows->items.Add();
    do {
      BuildGivenValue(script, row.items.Add(), 2);
    } while (script.Again(","));
    script.Pass(")");
  } while (script.Again(",", "("));
  return rows;
}

bool SameSpelling(const WrittenText& a, const WrittenText& b) {
  return a.Text() == b.Text() && a.Quoted() == b.Quoted();
}

}  // namespace

BuiltStatement BuildInsert(ScriptReader& script) {
  auto insert = std::make_unique<TnxSqlINSERT>();
  script.Pass("INSERT", "INTO");
  script.PassQualified(insert->database, insert->table);
  insert->default_values = script.Alternative() == 0;
  if (insert->default_values) {
    script.Pass("DEFAULT", "VALUES");
    return insert;
  }
  if (script.Option("(")) {
    insert->columns = BuildColumnNameList(script);
    script.Pass(")");
  }
  if (script.Alternative() == 0) {
    insert->values = BuildValuesClause(script);
  } else {
    insert->query = BuildQueryStatement(script);
  }
  return insert;
}

bool InsertMerger::Merge(TnxSqlRootNode& statement, bool after_parameters) {
  auto* insert = dynamic_cast<TnxSqlINSERT*>(&statement);
  bool fixed = insert != nullptr && insert->values && !after_parameters;
  if (fixed) {
    insert->values->ForEach<TnxSqlFieldRef>(
        [&](TnxSqlFieldRef& name) { fixed &= IsFixedCall(name); });
    insert->values->ForEach<TnxSqlRootNode>([&](TnxSqlRootNode&) { fixed = false; });
  }
  if (!fixed || last_ == nullptr || !SameSpelling(last_->table, insert->table) ||
      !SameSpelling(last_->database, insert->database) || !(last_->columns == insert->columns)) {
    last_ = fixed ? insert : nullptr;
    return false;
  }
  for (auto& row : insert->values->items) last_->values->items.Add(row.Take());
  return true;
}

BuiltStatement BuildUpdate(ScriptReader& script) {
  auto update = std::make_unique<TnxSqlUPDATE>();
  script.Pass("UPDATE");
  update->target = BuildTablePrimary(script);
  script.Pass("SET");
  update->assignments = std::make_unique<TnxSqlUpdateList>();
  do {
    TnxSqlUpdateItem& item = update->assignments->items.Add();
    WrittenText table;
    script.PassQualified(table, item.name);
    script.Pass("=");
    BuildGivenValue(script, item, 1);
  } while (script.Again(","));
  if (script.Option("WHERE")) update->where = BuildCondition(script);
  return update;
}

BuiltStatement BuildDelete(ScriptReader& script) {
  auto statement = std::make_unique<TnxSqlDELETE>();
  script.Pass("DELETE", "FROM");
  statement->target = BuildTablePrimary(script);
  if (script.Option("WHERE")) statement->where = BuildCondition(script);
  return statement;
}

}  // namespace nx
