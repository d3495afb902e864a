#include "engine/sql/routine/procedure.h"

#include <fmt/format.h>

#include <array>
#include <utility>

#include "engine/dictionary/descriptor/locale_descriptor.h"

namespace nx {

TnxSqlCREATEPROC::TnxSqlCREATEPROC() : Routine(this) {}
TnxSqlCREATEPROC::~TnxSqlCREATEPROC() = default;

NodeMembers TnxSqlCREATEPROC::Members() {
  return {locale_id, database, name,      description, parameters,
          body,      source,   null_call, data_access, clr};
}

void TnxSqlCREATEPROC::Stream(RoutineStream& stream) {
  StreamEngineVersion(stream);
  if (stream.Version() >= 2) stream(locale_id);
  stream(name);
  stream.Wide(description);
  stream.Unframed(parameters, [&](TnxSqlParmDef& parameter) {
    stream(parameter.name, parameter.type.type, parameter.type.units, parameter.type.decimals,
           parameter.mode);
    parameter.StreamLocale(stream);
  });
  CheckParameterNames();
  stream.Node(body);
  stream.Wide(source);
  stream(null_call, data_access);
}

void TnxSqlCREATEPROC::Print(SqlText& sql) const {
  (sql << "CREATE PROCEDURE " << name << "(").List(parameters, ", ") << ") AS " << body;
}

void TnxSqlCREATEPROC::Execute(TnxSqlContext& context, StatementResult& /*result*/) {
  CheckDataAccess();
  if (null_call != NullCall::kNotGiven)
    throw EnxInternalSQLException("Procedures may not specify a Null-call clause");
  TnxSqlDatabaseProxy& target = context.Database().GetNamedDatabase(database.Text());
  CheckNameIsFree(target);
  locale_id = context.Locale() ? static_cast<int32_t>(context.Locale()->Locale()) : 0;
  Store(target, RoutineKind::kProcedure);
}

void TnxSqlCREATEPROC::ExecuteProcedure(TnxSqlDatabaseProxy& target, StatementLog* log,
                                        std::span<TypedValue> arguments, StatementResult& result) {
  if (locale_id != 0 && !locale_) {
    locale_ = std::make_unique<TnxLocaleDescriptor>(nullptr);
    locale_->SetLocale(static_cast<LocaleId>(locale_id));
    locale_->ldIsDefaultStringLiteralLocale = true;
  }
  const Call call(*this, target, locale_.get(), arguments);
  if (log != nullptr) call.Context().UseLog(*log);
  WorkThen([&] { body->Execute(call.Context(), result); },
           [&] {
             for (size_t i = 0; i < arguments.size(); ++i) {
               if (parameters[i].mode != TnxSqlParmDef::Mode::kIn)
                 arguments[i].value = call.Parameter(i);
             }
           });
}

std::unique_ptr<TnxSqlNode> LoadStoredRoutine(TnxSqlDatabaseProxy& database,
                                              std::string_view name) {
  for (const RoutineKind kind : {RoutineKind::kProcedure, RoutineKind::kFunction}) {
    if (database.Routines().Exists(kind, name)) return database.Routines().Load(kind, name);
  }
  return nullptr;
}

std::unique_ptr<TnxSqlCREATEPROC> LoadProcedure(TnxSqlDatabaseProxy& database,
                                                std::string_view name) {
  std::unique_ptr<TnxSqlNode> routine = LoadStoredRoutine(database, name);
  if (!routine)
    throw EnxInternalSQLException(
        fmt::format("A stored procedure with the name {} does not exist", name));
  if (auto procedure = TakeAs<TnxSqlCREATEPROC>(routine)) return procedure;
  throw EnxInternalSQLException(
      "Only proper stored procedures may be invoked using the CALL construct");
}

void TnxSqlDROPROUTINE::Execute(TnxSqlContext& context, StatementResult& /*result*/) {
  TnxSqlPSMDictionary& routines = context.Database().GetNamedDatabase(database.Text()).Routines();
  const bool function =
      kind != Kind::kProcedure && routines.Exists(RoutineKind::kFunction, name.Text());
  if (function ||
      (kind != Kind::kFunction && routines.Exists(RoutineKind::kProcedure, name.Text()))) {
    if (restricted) CheckUnused(routines);
    if (routines.Delete(function ? RoutineKind::kFunction : RoutineKind::kProcedure, name.Text()))
      return;
  }
  if (if_exists) return;
  constexpr std::array kWords = {"routine", "procedure", "function"};
  throw EnxInternalSQLException(fmt::format("No {} found with the name \"{}\"",
                                            kWords[static_cast<size_t>(kind)], name.Text()));
}

void TnxSqlDROPROUTINE::CheckUnused(TnxSqlPSMDictionary& routines) const {
  constexpr std::array<std::pair<RoutineKind, std::string_view>, 4> kUsers = {{
      {RoutineKind::kTrigger, "trigger"},
      {RoutineKind::kFunction, "user-defined function"},
      {RoutineKind::kProcedure, "stored procedure"},
      {RoutineKind::kView, "view"},
  }};
  const auto* dropper = FindParentOfType<TnxSqlCREATEPROC>();
  for (const auto& [user_kind, words] : kUsers) {
    const bool spared = user_kind == RoutineKind::kProcedure && dropper != nullptr;
    const std::string user = routines.FindUsingTable(user_kind, name.Text(),
                                                     spared ? dropper->name.Text() : name.Text());
    if (user.empty()) continue;
    throw EnxInternalSQLException(
        fmt::format("The routine \"{}\" cannot be dropped. It is referred to from the {} \"{}\"",
                    name.Text(), words, user));
  }
}

}  // namespace nx
