#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <string_view>

#include "engine/server/session/server_statement.h"
#include "engine/sql/query_log.h"
#include "engine/sql/table/database_proxy.h"

namespace nx {

// The component that gives a server engine its SQL statements. The server engine is started after
// it and stopped before it, and its statements end with their databases.
//
// One thread configures it; any session may ask for statements.
class TnxSqlEngine final : public TnxBaseSqlEngine {
 public:
  // Registers the classes of SQL.
  TnxSqlEngine();
  ~TnxSqlEngine() override;

  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlEngine"; }

  // These two only while it is inactive.
  void SetDictionaryMode(TnxSqlPSMDictionaryMode mode);
  void SetRoutinePassword(std::string_view password);
  [[nodiscard]] const SqlSettings& Settings() const { return settings_; }

  // Whether each statement gets a row in a table, and where that is.
  [[nodiscard]] bool StmtLogging() const { return logging_; }
  void SetStmtLogging(bool on) { logging_ = on; }
  [[nodiscard]] const std::string& StmtLogPathName() const { return log_path_; }
  void SetStmtLogPathName(std::string_view path);
  [[nodiscard]] const std::string& StmtLogTableName() const { return log_table_; }
  void SetStmtLogTableName(std::string_view name);
  [[nodiscard]] QueryLog& StatementTable() { return query_log_; }
  // Tells the event log.
  void LogFailure(std::string_view what, std::string_view text, ErrorCode code) const;

  void GetConfigSettings(TnxBaseSettings& settings) const override;
  void LoadConfig(TnxBaseComponentConfiguration& config) override;
  void SaveConfig(TnxBaseComponentConfiguration& config) const override;

  void PrepareShutdown() override { query_log_.Close(); }
  std::shared_ptr<TnxServerStatement> StatementAlloc(TnxServerDatabase& database,
                                                     uint32_t timeout) override;

 private:
  void DoStopping() override;

  SqlSettings settings_;
  std::atomic<bool> logging_ = false;
  std::string log_path_;
  std::string log_table_;
  QueryLog query_log_;
};

// The database's proxy, with the settings of its engine's SQL engine if that has one.
TnxSqlDatabaseProxy& ProxyOf(TnxServerDatabase& database);

}  // namespace nx
