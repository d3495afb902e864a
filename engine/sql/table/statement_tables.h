#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

namespace nx {

class ProxyCursor;
class TnxSqlDatabaseProxy;
class TnxSqlPSMDictionary;

// The tables that a prepared statement keeps open between its runs.
//
// While the statement rests, they are in nobody's way: who wants to drop, change or pack one closes
// its cursor. The statement learns that when it runs again, and binds anew. Its nodes needn't know
// about any of this: the table proxies that are opened during a run belong here by themselves.
class StatementTables {
 public:
  StatementTables() = default;
  ~StatementTables();
  StatementTables(const StatementTables&) = delete;
  StatementTables& operator=(const StatementTables&) = delete;

  // Lives while the statement is prepared or runs.
  class Run {
   public:
    Run(StatementTables& tables, TnxSqlDatabaseProxy& database);
    ~Run();
    Run(const Run&) = delete;
    Run& operator=(const Run&) = delete;

    // The statement must let go of all its table proxies before it goes on: one was closed, or
    // shows a system table, or "#" tables, routines, passwords or the chosen database have changed,
    // or Outdate was called.
    [[nodiscard]] bool Outdated() const { return outdated_; }

   private:
    StatementTables& tables_;
    TnxSqlDatabaseProxy& database_;
    StatementTables* outer_;
    bool outdated_;
  };

  // The tables of the statement that runs in this database, or that has opened it by name; null if
  // there is none.
  static StatementTables* Running(TnxSqlDatabaseProxy& database);
  // Makes the statement bind anew before its next run.
  void Outdate() { outdated_ = true; }
  // Note what else the statement's binding depends on.
  void DependOnSystemTable() { has_system_table_ = true; }
  void DependOnRoutines(TnxSqlPSMDictionary& routines);

 private:
  friend class ProxyCursor;  // comes and goes

  static StatementTables*& RunningIn(TnxSqlDatabaseProxy& database);
  // False when something is outdated.
  bool Wake(TnxSqlDatabaseProxy& database);

  std::vector<ProxyCursor*> cursors_;
  bool outdated_ = false;
  uint64_t generation_ = 0;    // of database and passwords, when the last run began
  std::string database_name_;  // that USE had chosen when it ended; an earlier USE clears bindings
  bool has_system_table_ = false;
  std::vector<std::pair<TnxSqlPSMDictionary*, uint64_t>> routines_;  // with their generations
};

}  // namespace nx
