#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "engine/server/folder/named_objects.h"
#include "engine/server/table/table_use.h"

namespace nx {

// What happens to cursors that only keep a table open in case it is needed again.
enum class IdleUsers : uint8_t { kAskToClose, kLeave };

// The open tables of a folder, or those that a database and its private copies have to themselves.
// Any thread may call.
class OpenTables : public NamedObjects<TnxServerRootTable, LessIgnoringAsciiCase> {
 public:
  OpenTables() = default;
  // A table that a transaction still holds ends when the transaction does.
  ~OpenTables();

  struct Wish {
    TnxAbstractDatabase& database;
    std::string_view child_path;
    TnxServerRootTable::Passwords passwords;
    TableUse::Mode mode;
  };
  // True if nobody uses the table and somebody has put other files in the place of its own, such as
  // a backup. A commit to the old files would be lost, or mixed with the backup. False for null.
  // With IdleUsers::kAskToClose, the caller has locked the table's name.
  [[nodiscard]] static bool WasReplaced(const std::shared_ptr<TnxServerRootTable>& table,
                                        IdleUsers idle = IdleUsers::kLeave);
  // Null when no table of that name is open, or it was replaced. See TnxServerDatabase::sdUseTable.
  [[nodiscard]] std::unique_ptr<TableUse> Use(std::string_view name, const Wish& wish);

  // Throws kTableDoesNotExist.
  [[nodiscard]] std::shared_ptr<TnxServerRootTable> Get(std::string_view name);

  // Queries of others may still see the table as it was before a commit. Gives them a moment to
  // end. The caller mustn't have locked a name, since those queries may be about to open the table.
  void AwaitSnapshots(std::string_view name);

  // The caller of all that follows has locked the names.

  // True if no table of this name is open, or if nobody uses it. Then nobody can begin to use the
  // table as long as the name is locked.
  [[nodiscard]] bool Unused(std::string_view name, IdleUsers idle = IdleUsers::kAskToClose);
  // Throws kTableOpen unless Unused is true.
  void CheckUnused(std::string_view name);
  // Closes the table of this name, if there is one; it must be unused. If closing its files fails,
  // that is thrown, but the table is gone all the same.
  void Close(std::string_view name);
  // Puts a table in memory in the place of the one that is open under the name. Both must be
  // unused.
  void Put(std::string_view name, std::shared_ptr<TnxServerRootTable> table);
  void Rename(std::string_view old_name, std::string_view new_name);

  // Counts how often a table or an index came or went.
  std::atomic<uint32_t> structure_generation = 0;
};

}  // namespace nx
