/*
 * Drives one order-entry workload through two kinds of client and reports nanoseconds per
 * committed transaction for 1, 8, 50 and 200 clients. Each Shop gets a factory that opens a
 * connection with a given lock timeout: one connects to the embedded engine, the other makes a
 * PeerClient on a SQLite file. PeerClient reports a busy database as Conflict, and other SQLite
 * errors as runtime_error.
 */
#include <fmt/format.h>

#include <map>
#include <stdexcept>

#include "bench/bench.h"
#include "bench/order_entry.h"
#include "bench/peer.h"
#include "engine/sql/host/embedded_engine.h"
#include "engine/sql/host/order_entry_testing.h"

// Many writers: an order-entry workload in which every transaction wants tables that all others
// want too. Both sides make each commit durable, and their clients try again at once.

namespace {

using namespace nx;
using namespace nx::order_entry;

// Writers take SQLite's one lock when they begin, which is its fastest.
class PeerClient final : public Client {
 public:
  PeerClient(const std::string& file, uint32_t timeout) {
    // NOMUTEX leaves out SQLite's lock around the connection, so one PeerClient must not be used
    // by two threads at once.
    Check(sqlite3_open_v2(file.c_str(), &database_,
                          SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX,
                          nullptr));
    sqlite3_busy_timeout(database_, static_cast<int>(timeout));
    for (const char* pragma : {"PRAGMA journal_mode = WAL", "PRAGMA synchronous = FULL",
                               "PRAGMA mmap_size = 2000000000"})
      Run(pragma, {});
  }
  ~PeerClient() override {
    // Statements go first, since sqlite3_close refuses to close a connection that still has some.
    for (const auto& [sql, statement] : statements_) sqlite3_finalize(statement);
    sqlite3_close(database_);
  }

  Rows Run(const char* sql, const Row& parameters) override {
    // The key is the pointer, not the text, so callers should pass string literals: a buffer
    // reused for other SQL would find the old statement.
    sqlite3_stmt*& statement = statements_[sql];
    if (statement == nullptr) Check(sqlite3_prepare_v2(database_, sql, -1, &statement, nullptr));
    for (int place = 0; const Value& value : parameters) Bind(statement, ++place, value);
    Rows rows;
    // A failed step just ends the loop. sqlite3_reset then returns the same error, and Check
    // throws it with the statement ready for its next use.
    while (sqlite3_step(statement) == SQLITE_ROW) {
      Row& row = rows.emplace_back();
      for (int i = 0; i < sqlite3_column_count(statement); ++i)
        row.push_back(ValueAt(statement, i));
    }
    Check(sqlite3_reset(statement));
    return rows;
  }
  void Begin(bool writes) override { Run(writes ? "BEGIN IMMEDIATE" : "BEGIN", {}); }
  void Commit() override { Run("COMMIT", {}); }
  void Rollback() override {
    // SQLite ends a transaction by itself after some errors, and ROLLBACK would then fail.
    if (sqlite3_get_autocommit(database_) == 0) Run("ROLLBACK", {});
  }

 private:
  static void Bind(sqlite3_stmt* statement, int place, const Value& value) {
    if (const auto* number = std::get_if<int64_t>(&value)) {
      sqlite3_bind_int64(statement, place, *number);
    } else if (const auto* text = std::get_if<std::string>(&value)) {
      sqlite3_bind_text(statement, place, text->c_str(), -1, SQLITE_STATIC);
    } else {
      sqlite3_bind_null(statement, place);
    }
  }
  static Value ValueAt(sqlite3_stmt* statement, int column) {
    const int type = sqlite3_column_type(statement, column);
    if (type == SQLITE_INTEGER) return int64_t{sqlite3_column_int64(statement, column)};
    if (type == SQLITE_TEXT)
      return std::string(reinterpret_cast<const char*>(sqlite3_column_text(statement, column)));
    return {};
  }
  void Check(int code) const {
    if (code == SQLITE_BUSY) throw Conflict{true};
    if (code != SQLITE_OK) throw std::runtime_error(sqlite3_errmsg(database_));
  }

  sqlite3* database_ = nullptr;
  std::map<const char*, sqlite3_stmt*> statements_;
};

}  // namespace

void orders_bench(Bench& bench) {
  std::map<int, std::string> lines;
  for (const int clients : {1, 8, 50, 200}) {
    std::string name = fmt::format("orders.{}", clients);
    if (bench.Wants(name)) lines.emplace(clients, std::move(name));
  }
  if (lines.empty()) return;
  // Declared first and so destroyed last, after the shops and the engine that use its files.
  const peer::Folder folder;
  EmbeddedEngine engine;
  Shop ours([&](uint32_t timeout) { return ConnectTo(engine.Server(), folder / "", timeout); }, {});
  Shop theirs(
      [&](uint32_t timeout) { return std::make_unique<PeerClient>(folder / "peer.db", timeout); },
      {});
  for (const auto& [clients, name] : lines)
    bench.Report(name, MeasureOrders(name, ours, clients),
                 MeasureOrders(name + " of the peer", theirs, clients));
}
