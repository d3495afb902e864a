#include <array>
#include <utility>

#include "engine/sql/builder/builders.h"
#include "engine/sql/schema/alias_statements.h"
#include "engine/sql/schema/drop_table.h"
#include "engine/sql/schema/index_statements.h"
#include "engine/sql/schema/view.h"

namespace nx {
namespace {

// True for MEMORY, which has no path.
bool BuildAliasPath(ScriptReader& script, WrittenText& path, bool& enforce) {
  if (script.Alternative() == 1) {
    script.Pass("MEMORY");
    return true;
  }
  path.Set(script.PassString());
  enforce = script.Option("ENFORCE");
  return false;
}

BuiltStatement BuildCreateAlias(ScriptReader& script) {
  auto alias = std::make_unique<TnxSqlCREATEALIAS>();
  script.Pass("ALIAS");
  alias->name = script.PassWritten();
  script.Pass("FROM");
  alias->memory = BuildAliasPath(script, alias->path, alias->enforce);
  return alias;
}

BuiltStatement BuildCreateView(ScriptReader& script) {
  auto view = std::make_unique<TnxSqlCREATEVIEW>();
  const size_t create = script.Mark() - 1;
  script.Pass("VIEW");
  script.PassQualified(view->database, view->name);
  if (script.Option("(")) {
    view->column_names = BuildColumnNameList(script);
    script.Pass(")");
  }
  if (script.Option("DESCRIPTION")) view->description = ToUtf16(script.PassString());
  script.Pass("AS");
  view->query = BuildQueryExpression(script);
  view->source = script.Text(create, script.Mark());
  return view;
}

BuiltStatement BuildAlterAlias(ScriptReader& script) {
  auto alias = std::make_unique<TnxSqlALTERALIAS>();
  script.Pass("ALIAS");
  alias->name = script.PassWritten();
  script.Pass("SET");
  if (script.Alternative() == 0) {
    script.Pass("PATH", "TO");
    BuildAliasPath(script, alias->path, alias->enforce);
  } else {
    script.Pass("NAME", "TO");
    alias->new_name = script.PassWritten();
  }
  return alias;
}

// The name of an engine has no effect.
BuiltStatement BuildAlterSystemPassword(ScriptReader& script) {
  auto statement = std::make_unique<TnxSqlAlterSystemPassword>();
  script.Pass("SYSTEMPASSWORD", "TO");
  statement->password = script.PassWritten().Text();
  if (script.Option("ENCRYPTION")) {
    script.Option("ENGINE");
    script.PassRaw();
  }
  return statement;
}

// ( TABLE | VIEW ) [ IF EXISTS ] name [ "." name ] [ RESTRICT ]
template <typename Statement>
BuiltStatement BuildDropByName(ScriptReader& script) {
  auto drop = std::make_unique<Statement>();
  script.PassRaw();
  drop->if_exists = script.Option("IF", "EXISTS");
  script.PassQualified(drop->database, drop->name);
  script.Option("RESTRICT");
  return drop;
}

BuiltStatement BuildDropIndex(ScriptReader& script) {
  auto drop = std::make_unique<TnxSqlDROPINDEX>();
  script.Pass("INDEX");
  drop->if_exists = script.Option("IF", "EXISTS");
  drop->table = script.PassWritten();
  script.Pass(".");
  drop->name = script.PassWritten();
  if (script.Option("."))
    drop->database = std::exchange(drop->table, std::exchange(drop->name, script.PassWritten()));
  return drop;
}

BuiltStatement BuildDropAlias(ScriptReader& script) {
  auto drop = std::make_unique<TnxSqlDROPALIAS>();
  script.Pass("ALIAS");
  drop->if_exists = script.Option("IF", "EXISTS");
  drop->name = script.PassWritten();
  return drop;
}

}  // namespace

BuiltStatement BuildCreate(ScriptReader& script) {
  constexpr std::array kBuilders = {BuildCreateFunction, BuildCreateIndex,   BuildCreateProcedure,
                                    BuildCreateTable,    BuildCreateTrigger, BuildCreateView,
                                    BuildCreateAssembly, BuildCreateAlias};
  script.Pass("CREATE");
  return kBuilders[script.Alternative()](script);
}

BuiltStatement BuildAlter(ScriptReader& script) {
  constexpr std::array kBuilders = {BuildAlterTable, BuildAlterAlias, BuildAlterSystemPassword};
  script.Pass("ALTER");
  return kBuilders[script.Alternative()](script);
}

BuiltStatement BuildDrop(ScriptReader& script) {
  constexpr std::array kBuilders = {
      BuildDropByName<TnxSqlDROPTABLE>, BuildDropIndex,    BuildDropRoutine, BuildDropTrigger,
      BuildDropByName<TnxSqlDROPVIEW>,  BuildDropAssembly, BuildDropAlias};
  script.Pass("DROP");
  return kBuilders[script.Alternative()](script);
}

BuiltStatement BuildUse(ScriptReader& script) {
  auto use = std::make_unique<TnxSqlUseAlias>();
  script.Pass("USE");
  const bool own_database = script.NextIs("DEFAULT_ALIAS");
  const WrittenText name = script.PassWritten();
  if (!own_database) use->alias = name;
  return use;
}

}  // namespace nx
