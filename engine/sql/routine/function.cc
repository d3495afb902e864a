#include "engine/sql/routine/function.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "engine/sql/query/query_node.h"
#include "engine/sql/routine/call.h"
#include "engine/sql/routine/control_flow.h"
#include "engine/sql/routine/dynamic_sql.h"
#include "engine/sql/routine/procedure.h"
#include "engine/sql/routine/script.h"

namespace nx {
namespace {

constexpr std::string_view kResultName = "$$RESULT$$";

[[noreturn]] void RaiseInvalidCall() { throw EnxInternalSQLException("Invalid function call"); }

}  // namespace

TnxSqlCREATEFUNC::TnxSqlCREATEFUNC() : Routine(this) {
  returned = std::make_unique<TnxSqlParmDef>();
  returned->name.Set(kResultName);
}

NodeMembers TnxSqlCREATEFUNC::Members() {
  return {name,
          database,
          declared_table,
          parameters,
          body,
          return_expression,
          return_query,
          NotCompared(returned),
          NotCompared(description),
          NotCompared(source),
          NotCompared(null_call),
          NotCompared(data_access),
          NotCompared(clr),
          NotCompared(deterministic)};
}

void TnxSqlCREATEFUNC::Stream(RoutineStream& stream) {
  StreamEngineVersion(stream);
  stream(name);
  stream.Wide(description);
  stream.Unframed(parameters, [&](TnxSqlParmDef& parameter) {
    stream(parameter.name, parameter.type.type, parameter.type.units, parameter.type.decimals);
    parameter.StreamLocale(stream);
    parameter.mode = TnxSqlParmDef::Mode::kIn;
  });
  CheckParameterNames();
  stream(returned->type.type, returned->type.units, returned->type.decimals);
  stream(body, return_expression, return_query);
  stream.Wide(source);
  stream(null_call, data_access, deterministic);
  // The declaration isn't stored. CREATE FUNCTION inside a stored routine still checks it, so it is
  // derived from the body.
  if (stream.Loading()) declared_table = return_query || (body && ReturnsTable());
}

void TnxSqlCREATEFUNC::Execute(TnxSqlContext& context, StatementResult& /*result*/) {
  CheckDataAccess();
  TnxSqlDatabaseProxy& target = context.Database().GetNamedDatabase(database.Text());
  CheckNameIsFree(target);
  CheckResults();
  Store(target, RoutineKind::kFunction);
}

void TnxSqlCREATEFUNC::CheckResults() {
  const auto refuse = [&](std::string_view why) {
    throw EnxInternalSQLException(
        fmt::format("Semantic error on function \"{}\" : {}", name.Text(), why));
  };
  const bool table = ReturnsTable();
  if (body) {
    for (const auto& statement : body->statements) {
      if (statement->IsStandAloneQuery())
        refuse("Stand-alone table expressions cannot appear in functions");
    }
    if (!body->Holds<TnxSqlRETURN>()) {
      throw EnxInternalSQLException(
          fmt::format("Semantic error: Function \"{}\" must return a value", name.Text()));
    }
  }
  if (table == declared_table) return;
  constexpr std::string_view kHint = ". A value is returned so: BEGIN RETURN (SELECT ...); END";
  refuse(fmt::format("Type mismatch between RETURNS and RETURN statement{}",
                     table && !body ? kHint : ""));
}

bool TnxSqlCREATEFUNC::ReturnsTable() {
  if (!body) return static_cast<bool>(return_query);
  bool queries = false;
  bool values = false;
  body->ForEach<TnxSqlRETURN>([&](TnxSqlRETURN& statement) {
    if (!statement.value && !statement.query) {
      throw EnxInternalSQLException(fmt::format(
          "Semantic error: Return of function \"{}\" must return a value", name.Text()));
    }
    (statement.query ? queries : values) = true;
  });
  return queries && !values;
}

Variant TnxSqlCREATEFUNC::Evaluate(TnxSqlContext& caller, std::span<const TypedValue> arguments) {
  if (IsNullFor(arguments)) return Variant::Null();
  if (!body && !return_expression) RaiseInvalidCall();
  const Call call(*this, home != nullptr ? *home : caller.Database(), caller.Locale(), arguments);
  if (return_expression) return return_expression->GetValue(call.Context());
  StatementResult result;
  body->ExecuteAsPart(call.Context(), result);
  return call.Context().Variable(result_).value;
}

// A statement of the body may make the table that RETURN reads. Then only a call tells its columns.
TnxSqlTableProxy* TnxSqlCREATEFUNC::DescribeTable(TnxSqlContext& caller, bool by_row) {
  std::vector<TnxSqlNode*> queries = {return_query.Get()};
  bool may_make_tables = false;
  if (body) {
    queries.clear();
    body->ForEach<TnxSqlRETURN>(
        [&](TnxSqlRETURN& statement) { queries.push_back(statement.query.Get()); });
    body->ForEach<TnxSqlRootNode>([&](TnxSqlRootNode& statement) {
      may_make_tables |= statement.InvalidatesBindings() ||
                         dynamic_cast<TnxSqlExecuteStatement*>(&statement) != nullptr ||
                         dynamic_cast<TnxSqlExecStatement*>(&statement) != nullptr;
    });
  }
  if (!by_row && (queries.size() > 1 || may_make_tables)) return nullptr;
  auto* query = queries.empty() ? nullptr : dynamic_cast<QueryNode*>(queries.front());
  if (query == nullptr) return nullptr;
  TnxSqlDatabaseProxy& target = home != nullptr ? *home : caller.Database();
  try {
    return &query->Describe(ContextFor(target, caller.Locale()));
  } catch (const EnxBaseException& error) {
    if (StopsOperation(error)) throw;
    return nullptr;
  }
}

void TnxSqlCREATEFUNC::ExecuteForTable(TnxSqlContext& caller, std::span<const TypedValue> arguments,
                                       StatementResult& result) {
  const Call call(*this, home != nullptr ? *home : caller.Database(), caller.Locale(), arguments);
  Statements().ExecuteAsPart(call.Context(), result);
  if (result.cursor.Get() == nullptr) RaiseInvalidCall();
}

void TnxSqlCREATEFUNC::ExecuteFunction(TnxSqlContext& caller, TnxSqlDatabaseProxy& target,
                                       std::span<const TypedValue> arguments,
                                       StatementResult& result) {
  if (IsNullFor(arguments)) return;
  const Call call(*this, target, caller.Locale(), arguments);
  call.Context().UseLog(caller.Log());
  if (!return_expression) return Statements().Execute(call.Context(), result);
  const Variant code = return_expression->GetValue(call.Context());
  if (!code.IsEmptyOrNull()) CheckAnswer(static_cast<ErrorCode>(code.ToInt64()));
}

bool TnxSqlCREATEFUNC::IsNullFor(std::span<const TypedValue> arguments) const {
  return null_call == NullCall::kReturnsNull &&
         std::ranges::any_of(arguments,
                             [](const TypedValue& one) { return one.value.IsEmptyOrNull(); });
}

TnxSqlRootNode& TnxSqlCREATEFUNC::Statements() {
  if (!body && !return_query) RaiseInvalidCall();
  return body ? static_cast<TnxSqlRootNode&>(*body) : *return_query;
}

void TnxSqlRETURN::Stream(RoutineStream& stream) {
  int32_t kind = value ? 0 : query ? 1 : 2;
  stream(kind);
  if (kind == 0) stream.Node(value);
  if (kind == 1) stream.Node(query);
}

// Outside routines, only a BEGIN ... END that is itself a statement of the text can be left. An IF
// around the RETURN would end, but the rest of the text would run.
void TnxSqlRETURN::Prepare(TnxSqlContext& /*context*/) {
  const TnxSqlNode* statement = this;
  while (dynamic_cast<const TnxSqlBlock*>(statement->Parent()) == nullptr)
    statement = statement->Parent();
  if (dynamic_cast<const TnxSqlStatementBlock*>(statement) == nullptr)
    throw EnxInternalSQLException("RETURN needs BEGIN ... END around the whole text");
}

void TnxSqlRETURN::Execute(TnxSqlContext& context, StatementResult& result) {
  if (!bound_) Bind(context);
  if (value) context.Variable(result_).value = value->GetValue(context);
  if (query) query->Execute(context, result);
  context.flow = TnxSqlContext::Flow::kReturn;
}

void TnxSqlRETURN::Bind(TnxSqlContext& context) {
  if (FindParentOfType<TnxSqlTRY>() != nullptr)
    throw EnxInternalSQLException(
        "Calling RETURN from within a TRY..CATCH..END block is not supported");
  if (FindParentOfType<TnxSqlCREATEPROC>() != nullptr)
    throw EnxInternalSQLException("Calling RETURN from a procedure is not allowed");
  if (value) {
    VariableNamed(context, kResultName);  // throws outside functions
    result_ = context.FindVariable(kResultName).value();
  }
  bound_ = true;
}

}  // namespace nx
