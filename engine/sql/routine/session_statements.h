#pragma once

#include <string>
#include <vector>

#include "engine/sql/tree/root_node.h"

namespace nx {

class TnxServerSession;

// Opens or ends the database's explicit transaction, of which there is one at a time.
class TransactionStatement : public TnxSqlRootNode {
 public:
  NodeMembers Members() override { return {}; }
  [[nodiscard]] virtual bool Opens() const { return false; }
};

class TnxSqlBeginTransaction final : public TransactionStatement {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlBeginTransaction"; }
  NodeMembers Members() override { return {snapshot}; }
  [[nodiscard]] int32_t GetStreamVersion() const override { return 2; }
  void Stream(RoutineStream& stream) override {
    if (stream.Version() >= 2) stream(snapshot);
  }
  void Print(SqlText& sql) const override { sql << " BEGIN TRANSACTION"; }

  [[nodiscard]] bool Opens() const override { return true; }
  void Execute(TnxSqlContext& context, StatementResult& result) override;

  bool snapshot = false;
};

class TnxSqlCommitTransaction final : public TransactionStatement {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlCommitTransaction"; }
  void Print(SqlText& sql) const override { sql << " COMMIT WORK"; }
  void Execute(TnxSqlContext& context, StatementResult& result) override;
};

class TnxSqlRollbackTransaction final : public TransactionStatement {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlRollbackTransaction"; }
  void Print(SqlText& sql) const override { sql << " ROLLBACK WORK"; }
  void Execute(TnxSqlContext& context, StatementResult& result) override;
};

// SET PASSWORDS: those with which the session opens encrypted tables. Takes effect when its text is
// prepared, not when it runs, and prints stars for each password.
class TnxSqlSetPasswords final : public TnxSqlRootNode {
 public:
  enum class Mode { kRemoveAll, kAdd, kRemove, kReplace, kLast = kReplace };

  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlSetPasswords"; }
  NodeMembers Members() override { return {mode, passwords}; }
  void Print(SqlText& sql) const override;

  void ApplyTo(TnxServerSession& session) const;
  void Prepare(TnxSqlContext& context) override;
  void Execute(TnxSqlContext& /*context*/, StatementResult& /*result*/) override {}

  Mode mode = Mode::kRemoveAll;
  std::vector<std::string> passwords;
};

}  // namespace nx
