// The system tables about stored routines and built-in functions.

#include <fmt/format.h>

#include <array>

#include "engine/sql/expression/builtin_functions.h"
#include "engine/sql/routine/function.h"
#include "engine/sql/routine/procedure.h"
#include "engine/sql/routine/trigger.h"
#include "engine/sql/system/definitions.h"
#include "engine/sql/table/function_resolver.h"
#include "engine/sql/table/routine_dictionary.h"

namespace nx {
namespace {

struct RoutineRow {
  size_t position;
  const RoutineInfo& info;
  std::string schema;
};

void RoutineRows(RoutineKind kind, const SystemQuery& query, EachRow<RoutineRow> add) {
  TnxSqlPSMDictionary& routines = query.database.Routines();
  for (size_t position = 0; const std::string& name : routines.GetNames(kind)) {
    // Another session may just have dropped it.
    if (const auto info = routines.GetInfo(kind, name))
      add({position++, *info, query.database.GetAliasName()});
  }
}

// The same, each with its tree.
template <typename Node>
void LoadedRows(RoutineKind kind, const SystemQuery& query,
                FunctionRef<void(const RoutineRow&, Node&)> add) {
  RoutineRows(kind, query, [&](const RoutineRow& row) {
    const std::unique_ptr<TnxSqlNode> tree = query.database.Routines().Load(kind, row.info.name);
    auto* node = dynamic_cast<Node*>(tree.get());
    if (node == nullptr) RoutineStream::RaiseDamaged();
    add(row, *node);
  });
}

template <typename Row>
void AddNameColumns(SystemTable<Row>& t, const std::string& prefix) {
  t.Number(prefix + "_INDEX", [](auto& r) { return r.position; });
  t.Text(prefix + "_NAME", [](auto& r) { return r.info.name; });
}

SystemTable<RoutineRow> RoutinesTable(RoutineKind kind, const std::string& prefix) {
  SystemTable<RoutineRow> t(std::bind_front(RoutineRows, kind));
  AddNameColumns(t, prefix);
  t.Text(prefix + "_DESCRIPTION", [](auto& r) { return r.info.description; });
  t.Memo(prefix + "_SOURCE", [](auto& r) { return r.info.source; });
  return t;
}

struct ArgumentRow : RoutineRow {
  const TnxSqlParmDef& parameter;
  std::optional<size_t> number;  // none for the result of a function
  bool is_table = false;
};

void ParameterRows(const RoutineRow& row, const Routine& routine, EachRow<ArgumentRow> add) {
  for (size_t i = 0; i < routine.parameters.Count(); ++i) add({row, routine.parameters[i], i});
}

void ProcedureArgumentRows(const SystemQuery& query, EachRow<ArgumentRow> add) {
  LoadedRows<TnxSqlCREATEPROC>(RoutineKind::kProcedure, query, [&](auto& row, auto& procedure) {
    ParameterRows(row, procedure, add);
  });
}

void FunctionArgumentRows(const SystemQuery& query, EachRow<ArgumentRow> add) {
  LoadedRows<TnxSqlCREATEFUNC>(RoutineKind::kFunction, query, [&](auto& row, auto& function) {
    add({row, *function.returned, std::nullopt, function.ReturnsTable()});
    ParameterRows(row, function, add);
  });
}

// By TnxSqlParmDef::Mode.
constexpr std::array kModes = {"IN", "OUT", "INOUT"};

SystemTableDef ArgumentsTable(SystemTable<ArgumentRow>::Rows rows, const std::string& prefix) {
  SystemTable<ArgumentRow> t(std::move(rows));
  AddNameColumns(t, prefix);
  t.Number(prefix + "_ARGUMENT_INDEX", [](auto& r) { return r.number; });
  t.Text(prefix + "_ARGUMENT_NAME",
         [](auto& r) { return r.number ? ToCell(r.parameter.name.Text()) : Variant::Null(); });
  t.Text(prefix + "_ARGUMENT_TYPE", [](auto& r) {
    return r.is_table ? "<TABLE>" : SqlTypeName(r.parameter.type.type, r.parameter.type.decimals);
  });
  t.Text(prefix + "_ARGUMENT_KIND", [](auto& r) {
    return r.number ? kModes[static_cast<size_t>(r.parameter.mode)] : "RESULT";
  });
  t.Number(prefix + "_ARGUMENT_UNITS", [](auto& r) { return r.parameter.type.units; });
  t.Number(prefix + "_ARGUMENT_DECIMALS", [](auto& r) { return r.parameter.type.decimals; });
  return t.Done();
}

using Trigger = TnxSqlCREATETRIGGER;

struct TriggerRow : RoutineRow {
  const Trigger& trigger;
};

void TriggerRows(const SystemQuery& query, EachRow<TriggerRow> add) {
  LoadedRows<Trigger>(RoutineKind::kTrigger, query, [&](auto& row, auto& node) {
    add({row, node});
  });
}

Variant TextOf(const TnxSqlNode* node) {
  return node != nullptr ? ToCell(Trim(node->GetSqlText())) : Variant::Null();
}

std::string EventsOf(const Trigger& trigger) {
  const auto word = [&](int32_t event, const char* text) {
    return trigger.events & event ? text : "";
  };
  return fmt::format("{}{}{}", word(Trigger::kInsert, "INSERT "), word(Trigger::kUpdate, "UPDATE "),
                     word(Trigger::kDelete, "DELETE "));
}

struct AssemblyRow {
  uint32_t position;
  const FunctionStorage& storage;
};

void AssemblyRows(const SystemQuery& /*query*/, EachRow<AssemblyRow> add) {
  uint32_t position = 0;
  for (const auto& resolver : FunctionResolvers()) add({position++, resolver->Storage()});
  add({position,
       {"StoredProcs", FunctionStorage::Kind::kInternal, "Stored Procedure Storage",
        /*unloadable=*/false}});
}

struct FunctionRow {
  uint32_t position;
  std::string_view module_name;
  std::string_view name;
  bool enabled;
};

void FunctionRows(const SystemQuery& /*query*/, EachRow<FunctionRow> add) {
  uint32_t position = 0;
  for (const auto& resolver : FunctionResolvers()) {
    TnxMultiFunctionResolver::States functions = resolver->FunctionStates();
    if (position == 0) {  // the first one lists the built-in functions too
      for (const TnxSqlBuiltinFunc& function : BuiltinFunctions())
        functions.insert_or_assign(std::string(function.name), true);
    }
    for (const auto& [name, enabled] : functions)
      add({position++, resolver->Storage().module_name, name, enabled});
  }
}

}  // namespace

SystemTableDef FunctionsTable() { return RoutinesTable(RoutineKind::kFunction, "FUNCTION").Done(); }

SystemTableDef ProceduresTable() {
  return RoutinesTable(RoutineKind::kProcedure, "PROCEDURE").Done();
}

SystemTableDef ViewsTable() {
  SystemTable<RoutineRow> t = RoutinesTable(RoutineKind::kView, "VIEW");
  t.Text("TABLE_SCHEMA", [](auto& r) { return r.schema; });
  return t.Done();
}

SystemTableDef TriggersTable() {
  SystemTable<TriggerRow> t(TriggerRows);
  AddNameColumns(t, "TRIGGER");
  t.Text("TRIGGER_TARGET", [](auto& r) { return r.info.target; });
  t.Text("TRIGGER_DESCRIPTION", [](auto& r) { return r.info.description; });
  t.Text("TRIGGER_DATABASEALIAS", [](auto& r) { return r.schema; });
  t.Memo("TRIGGER_SOURCE", [](auto& r) { return r.info.source; });
  t.Text("TRIGGER_CONDITION", 255, [](auto& r) { return TextOf(r.trigger.when.Get()); });
  t.Text("TRIGGER_FOR_UPDATE_OF_COLUMN_LIST", 255,
         [](auto& r) { return TextOf(r.trigger.update_columns.Get()); });
  t.Text("TRIGGER_TIMING",
         [](auto& r) { return r.trigger.timing == Trigger::Timing::kAfter ? "AFTER" : "BEFORE"; });
  t.Text("TRIGGER_EVENTS", [](auto& r) { return EventsOf(r.trigger); });
  t.Text("TRIGGER_NEW_REF", [](auto& r) { return r.trigger.new_row_name.Text(); });
  t.Text("TRIGGER_OLD_REF", [](auto& r) { return r.trigger.old_row_name.Text(); });
  t.Text("TRIGGER_FOR_EACH", [](auto&) { return "ROW"; });
  return t.Done();
}

SystemTableDef FunctionArgumentsTable() { return ArgumentsTable(FunctionArgumentRows, "FUNCTION"); }

SystemTableDef ProcedureArgumentsTable() {
  return ArgumentsTable(ProcedureArgumentRows, "PROCEDURE");
}

SystemTableDef AssembliesTable() {
  SystemTable<AssemblyRow> t(AssemblyRows);
  t.Number("METATABLE_INDEX", [](auto& r) { return r.position; });
  t.Text("ASSEMBLY_NAME", [](auto& r) { return r.storage.module_name; });
  t.Text("ASSEMBLY_TYPE", 32, [](auto& r) { return r.storage.KindName(); });
  t.Text("ASSEMBLY_LOCATION", 1024, [](auto& r) { return r.storage.location; });
  t.Flag("ASSEMBLY_UNLOADABLE", [](auto& r) { return r.storage.unloadable; });
  return t.Done();
}

SystemTableDef AssemblyFunctionsTable() {
  SystemTable<FunctionRow> t(FunctionRows);
  t.Number("METATABLE_INDEX", [](auto& r) { return r.position; });
  t.Text("ASSEMBLY_NAME", [](auto& r) { return r.module_name; });
  t.Text("ASSEMBLY_FUNCTION_NAME", [](auto& r) { return r.name; });
  t.Flag("ASSEMBLY_FUNCTION_ENABLED", [](auto& r) { return r.enabled; });
  return t.Done();
}

}  // namespace nx
