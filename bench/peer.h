/*
 * Wraps SQLite's C interface in objects that free what they hold and throw on error codes. A
 * Statement is prepared on a Peer's connection, gets its parameters through Bind, counted from 1,
 * and runs through one of the reading methods, which reset it for another round while its bindings
 * stay.
 */
#pragma once

#include <fmt/format.h>
#include <sqlite3.h>
#include <unistd.h>

#include <filesystem>
#include <initializer_list>
#include <stdexcept>
#include <string>
#include <string_view>

#include "engine/base/bytes.h"

// What comparisons with SQLite share.
namespace nx::peer {

// A folder for the files of both sides.
class Folder {
 public:
  // The process id keeps two runs at the same time apart.
  Folder() : path_(std::filesystem::temp_directory_path() / fmt::format("nx_bench.{}", getpid())) {
    std::filesystem::create_directory(path_);
  }
  ~Folder() { std::filesystem::remove_all(path_); }
  Folder(const Folder&) = delete;
  Folder& operator=(const Folder&) = delete;

  std::string operator/(const std::string& name) const { return path_ / name; }

 private:
  std::filesystem::path path_;
};

// One connection.
class Peer {
 public:
  Peer(const std::string& path, std::initializer_list<const char*> pragmas) {
    Check(sqlite3_open(path.c_str(), &database_));
    for (const char* pragma : pragmas) Run("PRAGMA " + std::string(pragma));
  }
  // sqlite3_close_v2 puts off the closing until the last statement is finalized, so a Statement
  // may outlive its Peer.
  ~Peer() { sqlite3_close_v2(database_); }
  Peer(const Peer&) = delete;
  Peer& operator=(const Peer&) = delete;

  void Run(const std::string& sql) {
    Check(sqlite3_exec(database_, sql.c_str(), nullptr, nullptr, nullptr));
  }

  // Uses the general text for the code, not the connection's own message, and so needs no
  // connection.
  static void Check(int code) {
    if (code != SQLITE_OK) throw std::runtime_error(sqlite3_errstr(code));
  }

 private:
  friend class Statement;
  sqlite3* database_ = nullptr;
};

class Statement {
 public:
  Statement(Peer& peer, const char* sql) {
    Peer::Check(sqlite3_prepare_v2(peer.database_, sql, -1, &statement_, nullptr));
  }
  ~Statement() { sqlite3_finalize(statement_); }
  Statement(const Statement&) = delete;
  Statement& operator=(const Statement&) = delete;

  Statement& Bind(int place, int64_t value) {
    Peer::Check(sqlite3_bind_int64(statement_, place, value));
    return *this;
  }
  Statement& Bind(int place, Bytes value) {
    // SQLITE_STATIC means that SQLite keeps the pointer without a copy: the bytes must live until
    // the statement has run or the place is bound again.
    Peer::Check(sqlite3_bind_blob(statement_, place, value.data(), static_cast<int>(value.size()),
                                  SQLITE_STATIC));
    return *this;
  }

  Statement& Bind(int place, std::string_view text) {
    Peer::Check(sqlite3_bind_text(statement_, place, text.data(), static_cast<int>(text.size()),
                                  SQLITE_STATIC));
    return *this;
  }

  // Runs the statement and gives each of its rows to `read`.
  template <typename Read>
  void ReadAll(Read read) {
    while (sqlite3_step(statement_) == SQLITE_ROW) read(statement_);
    Peer::Check(sqlite3_reset(statement_));
  }
  // Runs the statement and gives its only row, if there is one, to `read`.
  template <typename Read>
  void Run(Read read) {
    if (sqlite3_step(statement_) == SQLITE_ROW) read(statement_);
    // Only one row was read; the reset drops the rest, and returns the error of the step if there
    // was one.
    Peer::Check(sqlite3_reset(statement_));
  }
  // The same for all of its rows.
  template <typename Read>
  void ForEach(Read read) {
    while (sqlite3_step(statement_) == SQLITE_ROW) read(statement_);
    Peer::Check(sqlite3_reset(statement_));
  }
  void Run() {
    Run([](sqlite3_stmt*) {});
  }

 private:
  sqlite3_stmt* statement_ = nullptr;
};

}  // namespace nx::peer
