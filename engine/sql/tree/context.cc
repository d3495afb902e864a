#include "engine/sql/tree/context.h"

#include <atomic>

#include "engine/base/thread/thread_context.h"
#include "engine/base/value/date_time.h"
#include "engine/sql/tree/sql_error.h"

namespace nx {
namespace {

thread_local uint64_t routine_calls = 0;

// Each context numbers its runs within a range of its own. So threads share no counter.
uint64_t FirstRunOfNewContext() {
  static std::atomic<uint64_t> contexts{0};
  return contexts.fetch_add(1, std::memory_order_relaxed) << 32 | 1;
}

}  // namespace

TnxSqlContext::TnxSqlContext(TnxSqlDatabaseProxy* database, const TnxLocaleDescriptor* locale)
    : database_(database), locale_(locale), run_(FirstRunOfNewContext()) {
  SqlVariable join_switch;
  join_switch.type = TnxFieldType::nxtInt32;
  AddVariable("$SQL$NO_HASH_JOIN", join_switch);
  AddVariable("$SQL$NO_MERGE_JOIN", join_switch);
}

uint64_t TnxSqlContext::RoutineCalls() { return routine_calls; }

void TnxSqlContext::CountRoutineCall() { ++routine_calls; }

VariantDate TnxSqlContext::StatementTime() {
  if (!statement_time_) statement_time_ = Now();
  return *statement_time_;
}

size_t TnxSqlContext::AddVariable(std::string_view name, const SqlVariable& variable) {
  if (const auto known = FindVariable(name)) return *known;
  variables_.push_back(variable);
  variable_numbers_.emplace(name, variables_.size() - 1);
  return variables_.size() - 1;
}

std::optional<size_t> TnxSqlContext::FindVariable(std::string_view name) const {
  const auto found = variable_numbers_.find(name);
  if (found == variable_numbers_.end()) return std::nullopt;
  return found->second;
}

void TnxSqlContext::RaiseNoDatabase() {
  RaiseStatementError("No database is available in this context");
}

void TnxSqlContext::CheckDeadline() {
  steps_ = 0;
  CheckThreadTimeout();
}

bool TnxSqlContext::IsSet(size_t variable) const {
  const Variant& value = variables_[variable].value;
  return !value.IsEmptyOrNull() && value.ToBoolean();
}

}  // namespace nx
