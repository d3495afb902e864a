#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/sql/table/database_proxy.h"

namespace nx {

class RoutineTable;
class TnxSqlNode;

enum class RoutineKind : uint8_t { kProcedure, kView, kFunction, kTrigger };

// What is stored about a routine beside its code.
struct RoutineInfo {
  std::string name;
  std::string target;  // the table of a trigger
  std::string description;
  std::string source;
};

// The stored procedures, functions, views and triggers of a database, in one enciphered table for
// each kind. Each is kept as its SQL text and as the stored form of its CREATE statement. Names
// and trees stay in memory until their table changes, so that asking costs little. Between two
// statements the tables are in nobody's way: who wants one closes it, and it is opened again.
//
// Owned by the database proxy and used inside its session, so that it needs no lock. Names are
// compared without regard to case. With dmDisabled there are no tables: nothing is found, and
// adding, deleting and loading throw kNotSupported.
class TnxSqlPSMDictionary {
 public:
  // The database and the settings must outlive this object. Disabled until Open is called.
  TnxSqlPSMDictionary(TnxSqlDatabaseProxy& database, const SqlSettings& settings);
  ~TnxSqlPSMDictionary();

  // Opens the tables; makes those that are missing and brings old ones up to date. Throws
  // kEncryptionNotSupported when one of them can't be opened. Nothing happens when they are open,
  // nor inside a snapshot.
  void Open();
  // Lets others close the tables until the next statement needs them.
  void Rest() noexcept;
  [[nodiscard]] size_t TableCount() const { return tables_[0] == nullptr ? 0 : tables_.size(); }

  [[nodiscard]] bool Exists(RoutineKind kind, std::string_view name);
  // In alphabetical order.
  [[nodiscard]] std::vector<std::string> GetNames(RoutineKind kind);
  [[nodiscard]] std::optional<RoutineInfo> GetInfo(RoutineKind kind, std::string_view name);
  [[nodiscard]] std::vector<std::string> GetTableTriggers(std::string_view table);
  // Returns a new copy of the routine's tree. Throws if there is no such routine.
  [[nodiscard]] std::unique_ptr<TnxSqlNode> Load(RoutineKind kind, std::string_view name);

  // Throws for an empty name, for one that is taken, and for a tree that can't be read back.
  void Add(RoutineKind kind, const RoutineInfo& info, TnxSqlNode& statement);
  // False when there is none, or another session was faster.
  bool Delete(RoutineKind kind, std::string_view name);

  // The first routine of the kind that refers to the table, or to its column, which a view may show
  // under another table's name; empty when none does. The one named by `except` doesn't count, nor
  // a view for the table of its own name.
  [[nodiscard]] std::string FindUsingTable(RoutineKind kind, std::string_view table,
                                           std::string_view except = {});
  [[nodiscard]] std::string FindUsingColumn(RoutineKind kind, std::string_view table,
                                            std::string_view column);

  // Changes the password of all four tables, and adds it to the session's passwords.
  void ChangePassword(std::string_view password);

  // Changes whenever any session may have added or deleted a routine.
  [[nodiscard]] uint64_t Generation();

 private:
  // Both open the tables again if they were closed meanwhile.
  [[nodiscard]] RoutineTable* Find(RoutineKind kind);  // null when disabled
  [[nodiscard]] RoutineTable& Enabled(RoutineKind kind);
  // The table, and then the views and functions that have its columns by way of a star, such as
  // CREATE VIEW everybody AS SELECT * FROM pupils.
  [[nodiscard]] std::vector<std::string> FindAllThatShow(std::string_view table);

  TnxSqlDatabaseProxy& database_;
  const SqlSettings& settings_;
  bool opened_ = false;
  bool resting_ = false;
  uint64_t past_generations_ = 0;                        // of tables that were closed
  std::array<std::unique_ptr<RoutineTable>, 4> tables_;  // by kind
};

}  // namespace nx
