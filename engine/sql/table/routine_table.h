#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/bytes.h"
#include "engine/sql/table/routine_dictionary.h"

namespace nx {

class TnxServerRootTable;
class TnxServerTransContext;
class TnxSqlFieldProxy;

// How the routines of one kind are called in tables and messages.
struct RoutineWords {
  std::string_view table;
  std::string_view table_description;
  std::string_view title;      // "Procedure"
  std::string_view noun;       // "procedure"
  std::string_view long_noun;  // "stored procedure"

  static const RoutineWords& Of(RoutineKind kind);
};

// The table in which a database keeps its routines of one kind, and what is remembered of it.
class RoutineTable {
 public:
  // Makes the table if it is missing. Returns null if it can be neither opened nor made.
  static std::unique_ptr<RoutineTable> Open(TnxSqlDatabaseProxy& database, RoutineKind kind,
                                            const SqlSettings& settings);
  RoutineTable(std::unique_ptr<TnxSqlTableProxy> table, RoutineKind kind);
  ~RoutineTable();

  [[nodiscard]] TnxSqlTableProxy& Table() const { return *table_; }
  // The table is in nobody's way between the two. False when it was closed meanwhile, and this has
  // to be opened anew.
  void Rest();
  [[nodiscard]] bool Wake();
  // True if nobody has changed the routines since they were last read. Costs a few reads of memory,
  // also while the table rests. May be false without a change.
  [[nodiscard]] bool IsKnownUnchanged() const;
  // Counts the changes that have been noticed.
  [[nodiscard]] uint64_t Generation();
  // The same without looking for further ones.
  [[nodiscard]] uint64_t KnownGeneration() const { return generation_; }

  // All routines in alphabetical order, with nothing but their names and targets.
  [[nodiscard]] std::vector<RoutineInfo> List();
  [[nodiscard]] bool Has(std::string_view name) { return Find(name) != nullptr; }
  [[nodiscard]] std::optional<RoutineInfo> GetInfo(std::string_view name);
  // Null when there is none. Good until the next call.
  [[nodiscard]] TnxSqlNode* Tree(std::string_view name);

  // False when there is one of that name, also one that another session has just made.
  [[nodiscard]] bool Insert(const RoutineInfo& info, Bytes code);
  // False when there is none, or none any more.
  [[nodiscard]] bool Delete(std::string_view name);

 private:
  struct Entry {
    std::string name;
    std::string target;
    std::unique_ptr<TnxSqlNode> tree;  // once somebody has asked for it
  };

  [[nodiscard]] TnxServerTransContext& Context() const;
  // In a transaction: nobody else changes the table from here on.
  void TakeForChange() const;
  void Refresh();
  Entry* Find(std::string_view name);
  // Reads the routine's row into the table's buffer. Returns false if there is none.
  bool MoveTo(std::string_view name);
  [[nodiscard]] TnxSqlFieldProxy& Column(std::string_view name) const;
  [[nodiscard]] std::string Text(std::string_view column) const;

  std::unique_ptr<TnxSqlTableProxy> table_;
  RoutineKind kind_;
  std::map<std::u16string, Entry> entries_;  // by the name in upper case
  std::optional<int64_t> entries_lsn_;       // of the commit that they show, if they show one
  std::shared_ptr<const TnxServerRootTable> root_;
  int64_t checked_change_ = 0;  // the root's last one before the entries were last checked
  uint64_t generation_ = 0;
};

}  // namespace nx
