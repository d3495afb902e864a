#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/server/folder/open_tables.h"
#include "engine/server/folder/server_transaction_mgr.h"
#include "engine/server/folder/table_files.h"

namespace nx {

// A folder of table files, or a store in memory, shared by all databases that were opened on it.
//
// Belongs to the engine's OpenFolders. Opening it finishes what a crash has interrupted. Any thread
// may call for a database that is attached; everything throws.
class TnxServerFolder final : public TnxExtendableServerObject {
 public:
  using Passwords = TnxServerRootTable::Passwords;
  struct Settings {
    std::string extension{kTableExtension};
    bool in_memory = false;
    bool read_only = false;
    bool force_fail_safe = false;
    bool verify_names = false;  // a table opens only under the name that its files remember
  };

  // Takes a path that Resolve has returned.
  TnxServerFolder(TnxBaseServerEngine& engine, TnxBufferManager& manager, std::string path,
                  Settings settings);
  // What tells folders apart: an absolute path without links that ends with "/". The empty path and
  // those that begin with "#" name stores in memory and stay. Throws kAliasDirectoryMissing.
  static std::string Resolve(std::string_view path);
  // As the system takes a path that a user wrote: absolute, with "/" for "\".
  static std::string Expand(std::string_view path);
  static bool IsMemoryPath(std::string_view path) { return path.empty() || path.starts_with('#'); }

  [[nodiscard]] const std::string& Path() const { return path_; }
  [[nodiscard]] bool InMemOnly() const { return settings_.in_memory; }
  [[nodiscard]] bool ReadOnly() const { return settings_.read_only; }
  [[nodiscard]] OpenTables& Tables() { return tables_; }
  // False once somebody has removed or replaced the folder.
  [[nodiscard]] bool InPlace() const { return transactions_->FolderInPlace(); }
  // Whether another folder has the path by now. Nobody has finished what its journals hold, so this
  // object opens no table there.
  [[nodiscard]] bool WasReplaced() const { return transactions_->FolderWasReplaced(); }

  // Set when an alias no longer leads here, and reset by the next database. An unused folder isn't
  // kept open then, so that its disk can be unmounted.
  std::atomic<bool> close_when_unused = false;

  struct Attachment {
    const TnxAbstractDatabase* database;
    bool writes;
    TnxShareMode share;
  };
  // The caller has locked the folder's name, or attaches another database beside one that is
  // attached already. Unless `ignore_share`, throws kExclusiveUseRefused where the modes conflict
  // with those of the others.
  void Attach(const Attachment& attachment, bool ignore_share);
  void Detach(const TnxAbstractDatabase& database);
  // Since when the folder has no database. Nothing while it has a database, a table in use or a
  // table in memory.
  [[nodiscard]] std::optional<Ticks> InactiveSince() const;
  ErrorCode sfCloseInactiveTables();
  // Closes a table on the disk if nobody uses it. With IdleUsers::kLeave, results that link to its
  // BLOBs keep it open too. Returns false if the table stays open. The caller has locked its name.
  bool CloseIfInactive(std::string_view name, IdleUsers idle);
  // After a failing disk has left journals behind, their tables can be read but not changed.
  // Recovery runs when one of these tables is opened after all were closed. This closes them
  // together, once the disk works again. The caller has locked the folder's name.
  void CloseTablesForRecovery();
  // Closes unused tables whose files somebody has removed or replaced. The files occupy the disk as
  // long as they are open.
  void CloseReplacedTables();

  // A new table in memory that isn't in the folder's list.
  [[nodiscard]] std::shared_ptr<TnxServerRootTable> sfCreateTable(
      std::string_view name, std::string_view password, TnxTableScope scope,
      const TnxDataDictionary& dictionary, bool for_server = false);
  // Opens the table if need be.
  [[nodiscard]] std::unique_ptr<TableUse> Use(std::string_view name, const OpenTables::Wish& wish,
                                              bool for_server, bool internal);

  // These ask cursors that only keep the table open to close it, and throw kTableOpen if it is
  // still used then. A failed build or emptying leaves the old table.
  void sfTableBuild(bool overwrite, std::string_view name, std::string_view password,
                    const TnxDataDictionary& dictionary, TnxTableScope scope);
  // Where the description can't be read, the main file alone is deleted.
  void sfTableDelete(std::string_view name, Passwords passwords);
  void sfTableEmpty(std::string_view name, Passwords passwords);
  void sfTableRename(std::string_view old_name, std::string_view new_name, Passwords passwords);
  // See TnxServerDatabase::sdTableReplace.
  void sfTableReplace(std::string_view name, std::string_view built, Passwords passwords,
                      FunctionRef<void()> close_cursors);

  [[nodiscard]] bool sfTableExists(std::string_view name);
  // Of an open table without asking for a password, and as the context sees it.
  [[nodiscard]] std::shared_ptr<const TnxDataDictionary> sfTableGetDictionary(
      std::string_view name, Passwords passwords, const TnxAbstractTransContext* context);
  // In no order, and maybe with a name twice.
  [[nodiscard]] TnxStrings sfTableGetList();

  void FillExceptionData(InxExceptionDataContainer& data) const override;

 private:
  struct Facts {
    std::shared_ptr<const TnxDataDictionary> dictionary;
    std::string password;
    TnxTableScope scope;
  };

  void Open() override;
  void DoEnd() noexcept override;
  void CheckWritable() const;

  void Log(const std::string& line) const;

  // The callers of the rest have locked the table's name.
  void CloseAndLog(std::string_view name) noexcept;
  [[nodiscard]] bool OnDisk(std::string_view name);
  [[nodiscard]] Owned<TnxServerRootTable> NewTable(std::string_view name,
                                                   TnxServerRootTable::Options options);
  [[nodiscard]] Owned<TnxServerRootTable> OpenFiles(std::string_view name, Passwords passwords,
                                                    TnxOpenMode mode, bool for_server = false);
  void OpenTable(std::string_view name, Passwords passwords, bool for_server, bool internal);
  // Of a table that is open. Any other one can't be opened with wrong ones.
  void CheckPasswords(std::string_view name, Passwords passwords);
  // An open table tells them to everybody.
  [[nodiscard]] Facts FactsOf(std::string_view name, Passwords passwords,
                              const TnxAbstractTransContext* context = nullptr);
  // Of the files that the table has on the disk, as far as they can be told.
  [[nodiscard]] TableFiles::Extensions FilesOf(std::string_view name, Passwords passwords);
  // What is open under the name is unused.
  void Build(std::string_view name, std::string_view password, const TnxDataDictionary& dictionary,
             TnxTableScope scope);
  // A table that isn't open will go by another name; answers the extensions of its files.
  TableFiles::Extensions StoreName(std::string_view name, std::string_view stored,
                                   Passwords passwords);

  TnxBufferManager& manager_;
  const std::string path_;
  Settings settings_;
  std::optional<TnxServerTransactionMgr> transactions_;
  TableFiles files_;
  OpenTables tables_;

  std::vector<Attachment> databases_;  // both guarded by mutex_
  Ticks detached_at_ = NowTicks();
};

}  // namespace nx
