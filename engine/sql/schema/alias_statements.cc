#include "engine/sql/schema/alias_statements.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>

#include "engine/base/thread/thread_context.h"
#include "engine/interface/abstract_session.h"
#include "engine/server/session/server_database.h"
#include "engine/sql/table/routine_dictionary.h"
#include "engine/sql/tree/context.h"

namespace nx {
namespace {

TnxAbstractSession& SessionOf(TnxSqlContext& context) {
  return context.Database().Database().Session();
}

bool IsFolder(std::string_view path) { return !path.empty() && !path.starts_with('#'); }

// The path of a new database in memory. Its number comes from the clock, but no number is used
// twice.
std::string NewMemoryPath() {
  static std::atomic<Ticks> last;
  Ticks number = 0;
  for (Ticks seen = last;
       !last.compare_exchange_weak(seen, number = std::max(NowTicks(), seen + 1));) {
  }
  return fmt::format("#memorydb{}", number);
}

}  // namespace

void TnxSqlCREATEALIAS::Print(SqlText& sql) const {
  sql << "CREATE ALIAS " << name << " FROM " << path.Text() << (enforce ? " ENFORCE" : "");
}

void TnxSqlCREATEALIAS::Execute(TnxSqlContext& context, StatementResult& /*result*/) {
  const std::string place = memory ? NewMemoryPath() : path.Text();
  CheckAnswer(SessionOf(context).AliasAdd(name.Text(), place, enforce && IsFolder(place)));
}

void TnxSqlALTERALIAS::Print(SqlText& sql) const {
  sql << "ALTER ALIAS " << name << " SET ";
  if (path.Empty()) {
    sql << "NAME TO " << new_name;
  } else {
    sql << "PATH TO " << path.Text() << (enforce ? " ENFORCE" : "");
  }
}

void TnxSqlALTERALIAS::Execute(TnxSqlContext& context, StatementResult& /*result*/) {
  TnxAbstractSession& session = SessionOf(context);
  std::string place = path.Text();
  if (place.empty()) CheckAnswer(session.AliasGetPath(name.Text(), place));
  CheckAnswer(session.AliasModify(name.Text(), (new_name.Empty() ? name : new_name).Text(), place,
                                  enforce && IsFolder(place)));
}

void TnxSqlDROPALIAS::Execute(TnxSqlContext& context, StatementResult& /*result*/) {
  const ErrorCode code = SessionOf(context).AliasDelete(name.Text());
  if (!if_exists || code != ErrorCode::kUnknownDatabase) CheckAnswer(code);
}

void TnxSqlUseAlias::Prepare(TnxSqlContext& context) {
  context.Database().current_database_name = alias.Text();
}

void TnxSqlUseAlias::Execute(TnxSqlContext& context, StatementResult& /*result*/) {
  Prepare(context);
}

void TnxSqlAlterSystemPassword::Execute(TnxSqlContext& context, StatementResult& /*result*/) {
  context.Database().Routines().ChangePassword(password);
}

}  // namespace nx
