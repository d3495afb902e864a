#include "engine/sql/prepared_text.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>

#include "engine/base/scope_exit.h"
#include "engine/server/session/server_database.h"
#include "engine/server/session/server_session.h"
#include "engine/sql/change/change_statement.h"
#include "engine/sql/expression/case_functions.h"
#include "engine/sql/expression/function_call.h"
#include "engine/sql/expression/parameter.h"
#include "engine/sql/routine/statement_level.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/explicit_transaction.h"

namespace nx {
namespace {

int32_t LengthOf(const Variant& value) {
  if (value.GetKind() == Variant::Kind::kText) return static_cast<int32_t>(value.Text().size());
  if (value.GetKind() != Variant::Kind::kBytes) return 0;
  return static_cast<int32_t>(value.ByteArray().size());
}

// True for a single INSERT, UPDATE or DELETE, or a query with a function that may change tables.
bool MayChangeTables(TnxSqlContext& context, TnxSqlBlock& text) {
  if (text.statements.Count() != 1) return false;
  bool may = dynamic_cast<ChangeStatement*>(&text.statements[0]) != nullptr;
  if (!text.statements[0].IsStandAloneQuery()) return may;
  text.ForEach<TnxSqlFieldRef>(
      [&](TnxSqlFieldRef& name) { may = may || FunctionCall::IsChanging(context, name); });
  return may;
}

}  // namespace

PreparedText::PreparedText(TnxSqlDatabaseProxy& database, std::unique_ptr<TnxSqlBlock> text)
    : context_(&database, database.Database().ServerSession().ClientDefaultLocale()),
      text_(std::move(text)),
      parameter_count_(static_cast<size_t>(text_->parameter_count)) {
  const StatementTables::Run run(tables_, database);
  text_->BindAndPrepare(context_);
}

PreparedText::PreparedText(TnxSqlDatabaseProxy& database, std::string_view procedure)
    : context_(&database, nullptr), procedure_name_(procedure) {
  const StatementTables::Run run(tables_, database);
  procedure_ = LoadProcedure(database, procedure_name_);
  parameter_count_ = procedure_->parameters.Count();
}

std::string PreparedText::ParameterName(size_t number) const {
  return procedure_ ? procedure_->parameters[number].name.Text() : fmt::format("Param[{}]", number);
}

void PreparedText::Run(TnxExtendableServerObject& runner, std::vector<TypedValue>& values,
                       StatementResult& result) {
  if (runs_) throw Refusal(ErrorCode::kSystemReentered);
  runs_ = true;
  const ScopeExit ended([this] { runs_ = false; });
  try {
    IsProcedure() ? RunProcedure(values, result) : RunText(runner, values, result);
  } catch (const Refusal&) {
    throw;
  } catch (...) {
    // The types of the values may be the reason. That of a NULL is a guess.
    tables_.Outdate();
    if (std::ranges::any_of(values, [](const TypedValue& value) { return value.value.IsNull(); }))
      bound_.clear();
    // The text has let go of its tables. If their folder was replaced, the new one opens only then.
    Database().ResetStatementState();
    throw;
  }
}

void PreparedText::RunText(TnxExtendableServerObject& runner, std::vector<TypedValue>& values,
                           StatementResult& result) {
  // Another statement has called a host's function that runs this text, and may catch its error.
  const bool nested = StatementTables::Running(Database()) != nullptr;
  const bool in_callers_transaction = nested && Database().Explicit().IsOpen();
  if (!Fit(values)) tables_.Outdate();
  const StatementTables::Run run(tables_, Database());
  if (run.Outdated()) text_->ClearBinding();
  text_->owner = &runner;
  context_.parameters.swap(values);
  const ScopeExit give_back([&] { context_.parameters.swap(values); });
  try {
    std::optional<StatementLevel> level;
    if (nested && MayChangeTables(context_, *text_)) level.emplace(Database());
    text_->Execute(context_, result);
    if (level) level->Commit();
  } catch (const Refusal&) {
    throw;
  } catch (...) {
    text_->ClearBinding();
    if (!nested) Database().DropTemporaryTables();
    if (!in_callers_transaction) Database().Explicit().RollBack(ExplicitTransaction::Owner::kText);
    throw;
  }
  // If the text was bound anew, it now fits these values.
  if (run.Outdated()) NoteBoundTypes();
}

void PreparedText::NoteBoundTypes() {
  bound_.clear();
  for (const TypedValue& value : context_.parameters) bound_.push_back({value.type, value.size});
  text_->ForEach<TnxSqlsfCoalesce>([this](TnxSqlsfCoalesce& function) {
    if (!function.MixesKinds()) return;
    for (const auto& argument : function.arguments) {
      const auto* const marker = argument->As<TnxSqlFacParm>();
      if (marker == nullptr) continue;
      const auto number = static_cast<size_t>(marker->number);
      bound_[number].null_fits = context_.parameters[number].value.IsNull();
    }
  });
}

void PreparedText::RunProcedure(std::vector<TypedValue>& values, StatementResult& result) {
  const StatementTables::Run run(tables_, Database());
  if (run.Outdated() || !procedure_) {
    procedure_.reset();
    auto procedure = LoadProcedure(Database(), procedure_name_);
    if (procedure->parameters.Count() != parameter_count_) {
      throw EnxInternalSQLException(fmt::format(
          "The procedure {} has got other parameters. Prepare it again", procedure_name_));
    }
    procedure_ = std::move(procedure);
  }
  // If the procedure leaves a transaction open, it is rolled back. Otherwise the client's next
  // changes would be part of it.
  ExplicitTransaction& transaction = Database().Explicit();
  const ScopeExit end_transaction([&transaction, before = transaction.IsOpen()] {
    if (!before) IgnoreFailure([&] { transaction.RollBack(ExplicitTransaction::Owner::kText); });
  });
  procedure_->ExecuteProcedure(Database(), nullptr, values, result);
}

// What is bound depends on the types of the values, and the size of a column on the longest.
bool PreparedText::Fit(std::vector<TypedValue>& values) const {
  bool fits = bound_.size() == values.size();
  for (size_t i = 0; i < values.size(); ++i) {
    TypedValue& value = values[i];
    value.size = LengthOf(value.value);
    if (i >= bound_.size()) continue;
    // NULL comes with any type, mostly that of a text. With one that has fitted, "mark + ?" takes
    // it, and what is bound stays when every other pupil has no mark.
    if (value.value.IsNull() && bound_[i].null_fits) value.type = bound_[i].type;
    fits &= value.type == bound_[i].type && value.size <= bound_[i].size &&
            (bound_[i].null_fits || !value.value.IsNull());
    value.size = std::max(value.size, bound_[i].size);
  }
  return fits;
}

}  // namespace nx
