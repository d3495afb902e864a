#include "engine/sql/routine/dynamic_sql.h"

#include <fmt/format.h>

#include <algorithm>
#include <string>
#include <vector>

#include "engine/base/scope_exit.h"
#include "engine/base/thread/thread_context.h"
#include "engine/sql/routine/script.h"
#include "engine/sql/text/passwords.h"
#include "engine/sql/tree/parse.h"
#include "engine/sql/value/type_rules.h"

namespace nx {

void TnxSqlExecuteStatement::Print(SqlText& sql) const {
  sql << HidePasswords("EXECUTE IMMEDIATE " + text->GetSqlText());
}

void TnxSqlExecuteStatement::Execute(TnxSqlContext& context, StatementResult& result) {
  CheckNesting();
  if (!IsCharacterFieldType(text->GetType(context))) {
    throw EnxInternalSQLException(
        "Expression passed to EXECUTE IMMEDIATE must be of one of the character types");
  }
  const std::string script = ToUtf8(text->GetValue(context).ToText());
  if (Trim(script).empty())
    throw EnxInternalSQLException("EXECUTE IMMEDIATE: Query argument is empty " +
                                  text->position.Text());
  try {
    TnxSqlContext own(&context.Database(), context.Locale());
    const std::unique_ptr<TnxSqlBlock> block = ParseSqlText(script, SyntaxErrorForm::kShort);
    block->caller = this;
    block->BindAndPrepare(own);
    // A #T in the text gives time to that text only. The caller keeps its deadline.
    const ScopeExit restore([&block, deadline = GetThreadDeadline()] {
      if (!block->timeout) return;
      const Ticks now = NowTicks();
      ForceThreadTimeout(deadline ? static_cast<uint32_t>(std::max(*deadline, now + 1) - now) : 0);
    });
    block->Execute(own, result);
  } catch (const EnxInternalSQLException& error) {
    if (error.ErrorString().ends_with(kInImmediateText)) throw;
    throw EnxInternalSQLException(fmt::format("{}{}", error.ErrorString(), kInImmediateText));
  }
}

void TnxSqlLogStatement::Execute(TnxSqlContext& context, StatementResult& /*result*/) {
  if (!context.Log().Logging()) return;
  std::vector<std::string> texts;
  for (const auto& argument : arguments) {
    const Variant value = argument->GetValue(context);
    texts.push_back(value.IsEmptyOrNull() ? "<null>" : ToUtf8(value.ToText()));
  }
  context.Log().Log("{}", fmt::join(texts, ", "));
}

}  // namespace nx
