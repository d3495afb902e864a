#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "engine/dictionary/descriptor/dictionary_item.h"
#include "engine/interface/base_server_engine.h"
#include "engine/server/session/database_services.h"
#include "engine/server/session/server_trans_context.h"

namespace nx {

class OpenTables;
class TnxServerEngine;
class TnxServerFolder;
class TnxServerStatement;

struct CursorRequest {
  std::string_view table;  // or the path of a table inside another one
  std::string_view password{};
  TnxOpenMode open_mode = TnxOpenMode::omReadWrite;
  TnxShareMode share_mode = TnxShareMode::smShared;
  bool ignore_exclusive = false;  // also opens a table that others use exclusively
  bool for_server = false;
  bool internal = false;  // accepts a file that was copied from a table of another name
};

// A database in this process: on a folder that it shares with others, with tables of its own whose
// names begin with "##".
class TnxServerDatabase final : public TnxAbstractDatabase,
                                public InterfacedObject<InxAbstractDatabase31000> {
 public:
  struct Settings {
    std::string alias{};
    std::string path{};  // as TnxServerFolder wants it
    TnxAbstractTransContext* context = nullptr;
    TnxOpenMode open_mode = TnxOpenMode::omReadWrite;
    TnxShareMode share_mode = TnxShareMode::smShared;
    uint32_t timeout = 0;
    // for a private copy of a database: the tables of the original
    std::shared_ptr<OpenTables> private_with{};
  };
  TnxServerDatabase(TnxServerSession& session, Settings settings);
  ~TnxServerDatabase() override;

  ErrorCode TableBuild(bool overwrite, std::string_view table, std::string_view password,
                       const TnxDataDictionary& dictionary, TnxTableScope scope,
                       bool allow_system) override;
  ErrorCode TableDelete(std::string_view table, std::string_view password) override;
  ErrorCode TableEmpty(std::string_view table, std::string_view password) override;
  ErrorCode TableRename(std::string_view old_name, std::string_view new_name,
                        std::string_view password) override;
  ErrorCode TableChangePassword(std::string_view table, std::string_view old_password,
                                std::string_view new_password) override;
  ErrorCode TableAddIndex(std::string_view table, std::string_view password,
                          const TnxIndexDescriptor& index, bool new_default) override;
  ErrorCode TableDropIndex(std::string_view table, std::string_view password,
                           std::string_view index_name, int32_t index_id) override;
  ErrorCode TableExists(std::string_view table, std::string_view password, bool& exists,
                        bool allow_system) override;
  ErrorCode TableGetDictionary(std::string_view table, std::string_view password,
                               TnxDataDictionary& dictionary) override;
  ErrorCode TableGetList(TnxStrings& list) override;
  ErrorCode TableAutoIncGet(std::string_view table, std::string_view password,
                            uint32_t& value) override;
  ErrorCode GetChangedTables(TnxStrings& tables) override;
  ErrorCode TablePack(std::string_view table, std::string_view password, Task& task) override;
  ErrorCode TableBackup(std::string_view table, std::string_view password,
                        TnxAbstractDatabase& target, Task& task) override;
  ErrorCode TableRebuildIndex(std::string_view table, std::string_view password,
                              std::string_view index_name, int32_t index_id, Task& task) override;
  ErrorCode TableRestructure(std::string_view table, std::string_view password,
                             const TnxDataDictionary& dictionary,
                             const TnxTableMapperDescriptor& mapper, bool allow_system,
                             Task& task) override;
  ErrorCode TableRecover(std::string_view table, std::string_view password, Task& task) override;
  ErrorCode TableVerifyChecksum(std::string_view table, std::string_view password, bool raw,
                                bool force_recheck, Task& task) override;
  ErrorCode CursorOpen(std::shared_ptr<TnxAbstractCursor>& cursor, std::string_view table,
                       std::string_view password, TnxOpenMode open_mode, TnxShareMode share_mode,
                       uint32_t timeout, bool allow_system) override;
  ErrorCode StatementAlloc(std::shared_ptr<TnxAbstractStatement>& statement,
                           uint32_t timeout) override;
  ErrorCode StatementExecDirect(const DirectStatement& statement,
                                std::shared_ptr<TnxAbstractCursor>& cursor,
                                TnxStatementExecDirectPhase& phase) override;
  ErrorCode GetFreespace(int64_t& free_space) override;
  ErrorCode GetPath(std::string& path) override;
  TnxStrings GetTablesNeedingPack() override;
  HResult CreateInstance(const InstanceRequest& request,
                         std::shared_ptr<InxInterface>& instance) override;

  // What follows is for the thread that is in the session. These operations check no names, and
  // throw.

  [[nodiscard]] TnxServerSession& ServerSession() const;
  [[nodiscard]] TnxServerEngine& ServerEngine() const;
  [[nodiscard]] TnxBufferManager& BufferManager() const;
  [[nodiscard]] TnxServerFolder& Folder() const { return *folder_; }
  [[nodiscard]] const std::string& Alias() const { return settings_.alias; }
  [[nodiscard]] TnxOpenMode OpenMode() const { return settings_.open_mode; }
  [[nodiscard]] TnxShareMode ShareMode() const { return settings_.share_mode; }
  // Throws kDatabaseReadOnly if the database is read-only.
  void CheckWritable() const;
  // Neither is to be kept beyond a call. The transaction is null while none runs.
  [[nodiscard]] TnxServerTransContext& Context() const {
    return static_cast<TnxServerTransContext&>(TnxAbstractDatabase::Context());
  }
  [[nodiscard]] TnxServerTransaction* Transaction() const { return Context().Transaction(); }

  // Another database with the same folder, modes and "##" tables, for a task. It has a lock and a
  // context of its own and doesn't end with the session; the engine's stop waits for its end.
  [[nodiscard]] Owned<TnxServerDatabase> OpenPrivateDatabase();

  // Opens the table if need be. A conflict is kExclusiveUseRefused, after one round of requests to
  // close. Where the password allows only reading, the use does.
  [[nodiscard]] std::unique_ptr<TableUse> sdUseTable(const CursorRequest& request);
  [[nodiscard]] std::shared_ptr<TnxAbstractCursor> sdCursorOpen(const CursorRequest& request,
                                                                uint32_t timeout);
  // An unnamed table in memory, and its exclusive use. Further uses come from TableUse::TryJoin.
  [[nodiscard]] std::unique_ptr<TableUse> sdCreateUnnamedTable(const TnxDataDictionary& dictionary);

  void sdTableBuild(bool overwrite, std::string_view table, std::string_view password,
                    const TnxDataDictionary& dictionary, TnxTableScope scope);
  // `built`, of the same scope, takes the place of `table`, and that is deleted; a power cut leaves
  // one of them whole under the name. First `close_cursors` is called, when nobody can open either
  // any more; then both must be unused, or it is kTableOpen.
  void sdTableReplace(std::string_view table, std::string_view built, std::string_view password,
                      FunctionRef<void()> close_cursors);
  void sdTableDelete(std::string_view table, std::string_view password);
  void sdTableEmpty(std::string_view table, std::string_view password);
  void sdTableRename(std::string_view old_name, std::string_view new_name,
                     std::string_view password);

  [[nodiscard]] bool sdTableExists(std::string_view table, std::string_view password = {});
  void sdTableGetDictionary(std::string_view table, std::string_view password,
                            TnxDataDictionary& dictionary);
  // In the order of the names.
  [[nodiscard]] TnxStrings sdTableGetList(bool allow_system);
  TnxIteratorResult sdIterateDictionaries(
      FunctionRef<TnxIteratorResult(const TnxDataDictionary&)> iterator, bool allow_system,
      bool ignore_errors);
  [[nodiscard]] std::shared_ptr<TnxServerStatement> sdStatementAlloc(uint32_t timeout);

  // Changes whenever a table or an index that the database sees may have been added or removed.
  [[nodiscard]] uint32_t GetStructureGeneration() const;
  // Changes that number after an index of the table was added or removed, and again when the
  // running transaction ends, since others see the new index only then.
  void sdStructureChanged(const TnxServerRootTable& table);

  // The last value that an SQL statement drew from a table's counter.
  uint32_t sdLastAutoInc = 0;

 private:
  void Open() override;
  void DoEnd() noexcept override;
  std::shared_ptr<TnxAbstractTransContext> MakeOwnContext() override;
  [[nodiscard]] const TnxExtendableServerObject* SharedOptions() const override;
  [[nodiscard]] TnxExtendableServerObject* ObjectAt(const Inside& inside,
                                                    std::string_view step) override;

  // Does the work in the session, unless the check of a name has failed: then it returns that
  // error.
  ErrorCode IfNamed(ErrorCode name_check, FunctionRef<void()> work);
  ErrorCode StartTask(ErrorCode name_check, Task& task, FunctionRef<Task()> start);
  [[nodiscard]] TnxStrings sdBuildPasswords(std::string_view table, std::string_view password);
  [[nodiscard]] std::shared_ptr<const TnxDataDictionary> DictionaryOf(std::string_view table,
                                                                      std::string_view password);
  [[nodiscard]] bool HasOwnTable(std::string_view table) const;
  // Like HasOwnTable, but throws when the passwords don't open the table.
  [[nodiscard]] bool OpensOwnTable(std::string_view table, const TnxStrings& passwords) const;
  void DeleteOwnTable(std::string_view table);

  Settings settings_;
  TnxSimpleLock private_lock_;
  std::shared_ptr<TnxServerFolder> folder_;
  std::shared_ptr<OpenTables> own_tables_;
  TnxLSN last_check_ = 0;  // of GetChangedTables
};

}  // namespace nx
