#pragma once

#include <cstdint>
#include <memory>

#include "engine/sql/tree/node.h"
#include "engine/sql/tree/refusal.h"

namespace nx {

class TnxServerBaseCursor;

// Holds the cursor with the rows of a statement, and closes it unless somebody has taken it.
class ResultCursor {
 public:
  ResultCursor() = default;
  ResultCursor(const ResultCursor&) = delete;
  ResultCursor& operator=(const ResultCursor&) = delete;
  ~ResultCursor() { Close(); }

  // Closes the previous cursor and holds this one.
  void Put(std::shared_ptr<TnxServerBaseCursor> cursor) {
    Close();
    cursor_ = std::move(cursor);
  }
  [[nodiscard]] std::shared_ptr<TnxServerBaseCursor> Take() { return std::move(cursor_); }
  void Close() noexcept {
    if (cursor_) End();
  }
  [[nodiscard]] TnxServerBaseCursor* Get() const { return cursor_.get(); }

 private:
  void End() noexcept;

  std::shared_ptr<TnxServerBaseCursor> cursor_;
};

// What a statement gives to its caller. Before it runs there is no cursor, and both counts are 0.
struct StatementResult {
  // Before the run: whether the client would like to change the table through the result. After it:
  // whether it can.
  bool live = false;
  ResultCursor cursor;
  int64_t records_read = 0;
  int64_t rows_affected = 0;
};

// A statement, or a query that could be one.
class TnxSqlRootNode : public TnxSqlNode {
 public:
  // Called once when a client prepares the text. Parameters have no values yet, and tables that
  // earlier statements make don't exist yet. Not called for statements in routines and behind TRY.
  // So whatever has to be bound is bound when the statement runs.
  virtual void Prepare(TnxSqlContext& /*context*/) {}

  // Throws a Refusal when what it asks for is refused, and another exception when it is wrong.
  virtual void Execute(TnxSqlContext& context, StatementResult& result) = 0;

  // Executes it for another statement, which is wrong if this one is refused something.
  void ExecuteAsPart(TnxSqlContext& context, StatementResult& result) {
    try {
      Execute(context, result);
    } catch (const Refusal& refusal) {
      throw EnxBaseException(refusal);
    }
  }

  // Whether it changes the schema, and so can't run inside a transaction.
  [[nodiscard]] virtual bool IsDDL() const { return false; }
  // Whether it needs its tables exclusively, or changes what names mean. Before it runs, all
  // statements of its text clear their bindings, and so does this one.
  [[nodiscard]] virtual bool InvalidatesBindings() const { return IsDDL(); }
  // Whether it is a query whose rows go to the caller, and not into a table.
  [[nodiscard]] virtual bool IsStandAloneQuery() const { return false; }

  // What the statement itself does to tables, apart from its children. SELECT ... INTO counts as
  // reading.
  enum class DataAccess : uint8_t { kNoSql, kContainsSql, kReads, kModifies, kLast = kModifies };
  [[nodiscard]] virtual DataAccess OwnDataAccess() const { return DataAccess::kContainsSql; }
};

}  // namespace nx
