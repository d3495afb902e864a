#pragma once

#include <cstdint>
#include <memory>

#include "engine/base/error_code.h"
#include "engine/sql/tree/node.h"

namespace nx {

class TnxServerBaseCursor;

// The cursor with the rows of a statement. Closes it, unless somebody has taken it.
class ResultCursor {
 public:
  ResultCursor() = default;
  ResultCursor(const ResultCursor&) = delete;
  ResultCursor& operator=(const ResultCursor&) = delete;
  ~ResultCursor() { Close(); }

  // In place of the one that was there.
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

// What a statement leaves for whoever ran it. It finds no cursor and both counts at 0.
struct StatementResult {
  // Before: the client would like to change the table through the result. After: it can.
  bool live = false;
  ResultCursor cursor;
  int64_t records_read = 0;
  int64_t rows_affected = 0;
};

// A statement, or a query that could be one.
class TnxSqlRootNode : public TnxSqlNode {
 public:
  // Called once when a client prepares the text, before parameters have values and before earlier
  // statements have made their tables; not at all for those in routines and behind TRY. What must
  // be bound is bound when the statement runs.
  virtual void Prepare(TnxSqlContext& /*context*/) {}

  // A code ends the text there and leaves all else as it is. An exception that no TRY catches also
  // rolls the explicit transaction back and drops the "#" tables.
  [[nodiscard]] virtual ErrorCode Execute(TnxSqlContext& context, StatementResult& result) = 0;

  // Changes the schema, and so can't run inside a transaction.
  [[nodiscard]] virtual bool IsDDL() const { return false; }
  // Needs tables for itself, or changes what names mean: all statements of its text, this one too,
  // clear their bindings before it runs.
  [[nodiscard]] virtual bool InvalidatesBindings() const { return IsDDL(); }
  // A query whose rows go to the caller, and not into a table.
  [[nodiscard]] virtual bool IsStandAloneQuery() const { return false; }

  // What it does to tables by itself, its children not counted. SELECT ... INTO reads.
  enum class DataAccess : uint8_t { kNoSql, kContainsSql, kReads, kModifies, kLast = kModifies };
  [[nodiscard]] virtual DataAccess OwnDataAccess() const { return DataAccess::kContainsSql; }
};

}  // namespace nx
