#include "engine/sql/sql_engine.h"

#include <fmt/format.h>

#include "engine/server/session/server_database.h"
#include "engine/server/session/server_engine.h"
#include "engine/sql/register_classes.h"
#include "engine/sql/sql_statement.h"
#include "engine/sql/text/passwords.h"

namespace nx {

TnxSqlEngine::TnxSqlEngine() {
  RegisterSqlClasses();
  SetDisplayCategory("SQL Engine");
  SetStmtLogTableName("QueryLog");
  settings_.locale = kSystemDefaultLocale;
}

TnxSqlEngine::~TnxSqlEngine() { PrepareDestroy(); }

void TnxSqlEngine::SetDictionaryMode(TnxSqlPSMDictionaryMode mode) {
  CheckInactive();
  settings_.dictionary_mode = mode;
}

void TnxSqlEngine::SetRoutinePassword(std::string_view password) {
  CheckInactive();
  settings_.routine_password = password;
}

void TnxSqlEngine::SetStmtLogPathName(std::string_view path) {
  log_path_ = path;
  query_log_.SetPlace(log_path_, log_table_);
}

void TnxSqlEngine::SetStmtLogTableName(std::string_view name) {
  log_table_ = name;
  query_log_.SetPlace(log_path_, log_table_);
}

void TnxSqlEngine::LogFailure(std::string_view what, std::string_view text, ErrorCode code) const {
  if (!EventLogEnabled()) return;
  lcLog(fmt::format("{} that failed:\r\n{}", what, HidePasswords(text)),
        {TnxLogPriority::lpError, static_cast<uint32_t>(code)});
}

void TnxSqlEngine::GetConfigSettings(TnxBaseSettings& settings) const {
  using enum TnxSettingType;
  TnxBaseSqlEngine::GetConfigSettings(settings);
  const auto add = [&](const char* name, TnxSettingType type, const char* label = "") {
    settings.push_back({.name = name, .type = type, .property_name = name, .label = label});
  };
  add("StmtLogTableName", nxstString, "Statement Log table name");
  add("StmtLogPathName", nxstString);
  add("StmtLogging", nxstBoolean);
  add("UseFieldCache", nxstBoolean);  // kept for old configurations; has no effect
}

void TnxSqlEngine::LoadConfig(TnxBaseComponentConfiguration& config) {
  TnxBaseSqlEngine::LoadConfig(config);
  const auto text = [&](std::string_view name, const std::string& now) {
    return ToUtf8(config.GetValue(name, Variant(ToUtf16(now))).ToText());
  };
  SetStmtLogTableName(text("StmtLogTableName", log_table_));
  SetStmtLogPathName(text("StmtLogPathName", log_path_));
  SetStmtLogging(config.GetValue("StmtLogging", Variant(StmtLogging())).ToBoolean());
}

void TnxSqlEngine::SaveConfig(TnxBaseComponentConfiguration& config) const {
  TnxBaseSqlEngine::SaveConfig(config);
  config.SetValue("StmtLogTableName", Variant(ToUtf16(log_table_)));
  config.SetValue("StmtLogPathName", Variant(ToUtf16(log_path_)));
  config.SetValue("StmtLogging", Variant(StmtLogging()));
  config.SetValue("UseFieldCache", Variant(false));
}

std::shared_ptr<TnxServerStatement> TnxSqlEngine::StatementAlloc(TnxServerDatabase& database,
                                                                 uint32_t timeout) {
  return TnxSqlStatement::Make<TnxSqlStatement>(*this, database, timeout);
}

void TnxSqlEngine::DoStopping() {
  query_log_.Close();
  TnxBaseSqlEngine::DoStopping();
}

TnxSqlDatabaseProxy& ProxyOf(TnxServerDatabase& database) {
  const auto* engine = dynamic_cast<const TnxSqlEngine*>(database.ServerEngine().SqlEngine());
  return engine ? AcquireDatabaseProxy(database, engine->Settings())
                : AcquireDatabaseProxy(database, {});
}

}  // namespace nx
