#include <algorithm>
#include <utility>

#include "engine/sql/builder/builders.h"
#include "engine/sql/change/insert.h"
#include "engine/sql/change/update.h"
#include "engine/sql/expression/builtin_functions.h"
#include "engine/sql/expression/field_ref.h"

namespace nx {
namespace {

// True for a call of a built-in function whose result doesn't depend on earlier rows.
bool IsFixedCall(const TnxSqlFieldRef& name) {
  const TnxSqlBuiltinFunc* builtin = name.CalledBuiltin();
  return builtin != nullptr && !builtin->Is(TnxSqlBuiltinFunc::kCounter);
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

// True if the row that begins here consists only of literals, none of which is made of several
// pieces.
bool HasOnlyLiterals(const ScriptReader& script) {
  const auto is_one_of = [&](std::initializer_list<GrammarWord> words, size_t token) {
    return std::ranges::any_of(words, [&](GrammarWord word) { return script.NextIs(word, token); });
  };
  for (size_t next = 0;; ++next) {
    if (script.NextIs("-", next)) {
      if (!is_one_of({"<unsigned_integer_literal>", "<float_literal>"}, ++next)) return false;
    } else if (is_one_of({"DATE", "TIME", "TIMESTAMP"}, next)) {
      if (!script.NextIs("<character_string_literal>", ++next)) return false;
    } else if (!is_one_of({"<unsigned_integer_literal>", "<character_string_literal>", "NULL",
                           "<float_literal>", "DEFAULT"},
                          next)) {
      return false;
    }
    if (script.NextIs(")", ++next)) return true;
    if (!script.NextIs(",", next)) return false;
  }
}

// An expression that is one literal.
void BuildLiteralValue(ScriptReader& script, const char* start_of_row, LiteralRow& row) {
  using Kind = LiteralRow::Kind;
  const auto add = [&](Kind kind, std::string_view text, bool negated = false) {
    row.Add(kind, static_cast<size_t>(text.data() - start_of_row), text.size(), negated);
  };
  const auto add_time = [&](Kind kind) {
    script.PassRaw();
    add(kind, script.PassRaw());
  };
  const bool negated = script.Option("-");
  script.Alternative();  // a literal
  switch (script.Alternative()) {
    case 0: {
      script.Again();   // a piece
      script.Option();  // N
      const std::string_view quoted = script.PassRaw();
      add(Kind::kText, quoted.substr(1, quoted.size() - 2));
      script.Again();  // more pieces
      break;
    }
    case 1:
      row.AddInteger(script.PassInt64(negated));
      break;
    case 2:
      add(Kind::kFloat, script.PassRaw(), negated);
      break;
    case 4:
      add_time(Kind::kDate);
      break;
    case 5:
      add_time(Kind::kTime);
      break;
    default:
      add_time(Kind::kTimestamp);
      break;
  }
  script.Again();  // more factors
  script.Again();  // more terms
}

// value_item { "," value_item }
LiteralRow BuildLiteralRow(ScriptReader& script) {
  LiteralRow row;
  const TextPosition position = script.Position();
  const size_t first = script.Mark();
  const char* const start = script.Text(first, first).data();
  do {
    const uint8_t alternative = script.Alternative();
    if (alternative == 2) {
      BuildLiteralValue(script, start, row);
    } else {
      script.PassRaw();
      row.Add(alternative == 0 ? LiteralRow::Kind::kDefault : LiteralRow::Kind::kNull);
    }
  } while (script.Again(","));
  row.SetSource(script.Text(first, script.Mark() - 1), position);
  return row;
}

std::unique_ptr<TnxSqlValueListList> BuildValuesClause(ScriptReader& script) {
  auto rows = std::make_unique<TnxSqlValueListList>();
  script.Pass("VALUES", "(");
  do {
    TnxSqlValueList& row = rows->items.Add();
    if (HasOnlyLiterals(script)) {
      row.SetLiterals(BuildLiteralRow(script));
    } else {
      do {
        BuildGivenValue(script, row.Items().Add(), 2);
      } while (script.Again(","));
    }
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
  last_->values->further_statements.push_back(last_->values->items.Count());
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
