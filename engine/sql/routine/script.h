#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engine/sql/routine/statement_block.h"

namespace nx {

class TnxExtendableServerObject;

// #OPT::owner::name='value'; without a value the option is cleared.
struct TnxSqlCustomSwitch {
  std::string owner;
  std::string name;
  std::optional<std::string> value;
};

// #B, #I and #S before one statement.
struct StatementSwitches {
  bool copy_blobs = false;
  bool optimize = true;
  bool simplify = true;
};

// A whole statement text. A copy has its statements, but none of its switches.
class TnxSqlBlock final : public TnxSqlStatementBlock {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlBlock"; }
  void Print(SqlText& sql) const override;

  // Simplifies the statements, and lets each of them prepare. The context gets the text's log and
  // variables, and serves this text from then on. Names are bound only when a statement runs.
  void BindAndPrepare(TnxSqlContext& context);
  void Execute(TnxSqlContext& context, StatementResult& result) override;
  void ReleaseTables() override;

  StatementLog log;
  std::optional<uint32_t> timeout;
  std::vector<TnxSqlCustomSwitch> custom_switches;
  std::vector<StatementSwitches> switches;  // by statement
  int32_t parameter_count = 0;
  // The object whose text this is; null for a text that a statement runs.
  TnxExtendableServerObject* owner = nullptr;

 private:
  void SimplifyStatements(TnxSqlContext& context);
  [[nodiscard]] StatementSwitches SwitchesOf(size_t statement) const;
  void UseSwitches(TnxSqlContext& context, size_t statement) const;
  void ApplyCustomSwitches(TnxSqlDatabaseProxy& database) const;
  [[nodiscard]] bool AutoCommitsOnDDL() const;
  void CheckNoDDLInTransaction(const TnxSqlDatabaseProxy& database) const;
  void RunAll(TnxSqlContext& context, StatementResult& result);
  void RunLogged(TnxSqlRootNode& statement, TnxSqlContext& context, StatementResult& result);

  bool has_ddl_ = false;
  // The statements that may hold tables are those from the first to the running one, or all.
  std::optional<size_t> first_bound_;
  size_t running_ = 0;
};

}  // namespace nx
