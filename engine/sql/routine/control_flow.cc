#include "engine/sql/routine/control_flow.h"

#include <fmt/format.h>

#include "engine/base/thread/thread_context.h"

namespace nx {

using Flow = TnxSqlContext::Flow;

void TnxSqlIfStatement::Print(SqlText& sql) const {
  (sql << "IF " << condition << " THEN " << then_block).List(else_ifs, "");
  if (else_block) sql << " ELSE " << else_block;
  sql << " END IF";
}

void TnxSqlIfStatement::Prepare(TnxSqlContext& context) {
  if (then_block) then_block->Prepare(context);
  if (else_block) else_block->Prepare(context);
  for (const auto& else_if : else_ifs) else_if->block->Prepare(context);
}

void TnxSqlIfStatement::Execute(TnxSqlContext& context, StatementResult& result) {
  if (condition->Test(context) == TnxSqlTriState::kTrue) {
    if (then_block) then_block->Execute(context, result);
    return;
  }
  for (const auto& else_if : else_ifs) {
    if (else_if->condition->Test(context) == TnxSqlTriState::kTrue)
      return else_if->block->Execute(context, result);
  }
  if (else_block) else_block->Execute(context, result);
}

bool LoopStatement::ConditionHolds(TnxSqlContext& context) {
  context.BeginRun();
  return condition->Test(context) == TnxSqlTriState::kTrue;
}

bool LoopStatement::RunBody(TnxSqlContext& context, StatementResult& result) {
  // Each statement looks at the deadline, but a body may have none.
  if (body->statements.Empty()) CheckThreadTimeout();
  body->Execute(context, result);
  const Flow flow = context.flow;
  if (flow != Flow::kReturn) context.flow = Flow::kNext;
  return flow == Flow::kNext || flow == Flow::kContinue;
}

void TnxSqlWHILE::Execute(TnxSqlContext& context, StatementResult& result) {
  while (ConditionHolds(context) && RunBody(context, result)) continue;
}

void TnxSqlREPEAT::Execute(TnxSqlContext& context, StatementResult& result) {
  while (RunBody(context, result) && !ConditionHolds(context)) continue;
}

void JumpStatement::Jump(TnxSqlContext& context, Flow flow) {
  if (!inside_loop_ && FindParentOfType<LoopStatement>() == nullptr)
    throw EnxInternalSQLException(fmt::format("{} may not appear outside loops", GetSqlText()));
  inside_loop_ = true;
  context.flow = flow;
}

void TnxSqlTRY::Prepare(TnxSqlContext& context) {
  for (const auto& phrase : catches) {
    if (phrase->condition->GetType(context) != TnxFieldType::nxtBoolean)
      throw EnxInternalSQLException("CATCH phrases must be Boolean expressions");
  }
}

void TnxSqlTRY::Execute(TnxSqlContext& context, StatementResult& result) {
  TnxSqlCatchBlock* phrase = nullptr;
  try {
    return block->Execute(context, result);
  } catch (const std::exception& error) {
    context.flow = Flow::kNext;
    phrase = FindCatch(context, error);
    // What was refused in a TRY that doesn't catch it is an error of the TRY.
    if (const auto* refusal = dynamic_cast<const Refusal*>(&error); refusal && phrase == nullptr)
      throw EnxBaseException(*refusal);
    if (phrase == nullptr) throw;
  }
  result.cursor.Close();
  // A TRY can't catch that the deadline has passed.
  CheckThreadTimeout();
  if (phrase->statements) phrase->statements->Execute(context, result);
}

TnxSqlCatchBlock* TnxSqlTRY::FindCatch(TnxSqlContext& context, const std::exception& error) {
  const auto* ours = dynamic_cast<const EnxBaseException*>(&error);
  const bool signal = ours != nullptr && ours->Code() == ErrorCode::kSignalRaised;
  context.error_message = ToUtf16(signal ? ours->ProcessedErrorString() : error.what());
  context.BeginRun();
  for (const auto& phrase : catches) {
    if (phrase->condition->Test(context) == TnxSqlTriState::kTrue) return &*phrase;
  }
  return nullptr;
}

void TnxSqlTHROW::Execute(TnxSqlContext& context, StatementResult& /*result*/) {
  throw EnxBaseException(ErrorCode::kSignalRaised,
                         BreakMarks(ToUtf8(message->GetValue(context).ToText())));
}

}  // namespace nx
