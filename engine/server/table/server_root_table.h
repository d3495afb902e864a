#pragma once

#include <atomic>
#include <exception>
#include <limits>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/server/table/blob_edits.h"
#include "engine/server/table/content_gate.h"
#include "engine/server/table/new_records.h"
#include "engine/server/table/server_base_table.h"
#include "engine/server/table/server_data_dict.h"
#include "engine/server/table/table_links.h"
#include "engine/server/table/table_users.h"
#include "engine/storage/file/base_file.h"
#include "engine/storage/table/stream_engine.h"

namespace nx {

class TnxBaseTransactionMgr;
class TnxBufferManager;
class TnxIndexDescriptor;

// Table files are named after the table and this, unless the engine is told otherwise. Further
// files of a table have extensions of their own.
inline constexpr std::string_view kTableExtension = "nx1";

// An open table with its files and its dictionary, shared by everybody who uses it.
//
// Made without its files; then srtCreate or srtOpen is called, once. When that fails, the table is
// good for nothing but its end, which closes what was opened. Whoever has locked the table's name
// may end the table when it isn't InUse.
class TnxServerRootTable final : public TnxServerBaseTable {
 public:
  using Passwords = TnxBaseFile::Passwords;
  struct Options {
    TnxTableScope scope = TnxTableScope::tsPersistent;
    TnxOpenMode open_mode = TnxOpenMode::omReadWrite;
    TnxShareMode share_mode = TnxShareMode::smExclusive;
    bool for_server = false;  // a table that the server keeps for itself
    std::string extension{kTableExtension};
    TnxExtendableServerObject* folder = nullptr;
  };

  // Both are older than the table. The name is that of its files, without an extension.
  TnxServerRootTable(TnxBufferManager& manager, TnxBaseTransactionMgr& folder, std::string name,
                     const Options& options);
  ~TnxServerRootTable() override;

  // Makes the files, which don't exist yet, in a transaction of its own. After a failure none of
  // them is there. They remember the table's name, or the one that they will get.
  void srtCreate(const TnxDataDictionary& dictionary, Passwords passwords = {},
                 std::string_view stored_name = {});
  // Finds the files without regard to case. The table takes over the spelling on the disk. Throws
  // kTableDoesNotExist also when others keep the files to themselves.
  void srtOpen(Passwords passwords = {});
  // Syncs and closes the files, and throws if that fails. The end of the table closes them too, and
  // keeps a failure for RaiseCloseFailure.
  void srtCloseFiles();
  void RaiseCloseFailure() const;

  [[nodiscard]] TnxTableScope Scope() const { return options_.scope; }
  [[nodiscard]] bool ForServer() const { return options_.for_server; }
  // omReadOnly as soon as one of the files can't be changed.
  [[nodiscard]] TnxOpenMode OpenMode() const { return options_.open_mode; }
  [[nodiscard]] TnxBaseFile& MainFile() const { return *open_files_.front(); }
  [[nodiscard]] TnxSimpleStreamEngine& StreamEngine() { return *streams_; }
  [[nodiscard]] TnxBufferManager& BufferManager() const { return manager_; }

  // The name that the files remember, by which a copy under another name is told; nothing where
  // they don't.
  [[nodiscard]] std::optional<std::string> StoredName();
  // In a transaction of its own, for a table that nobody uses.
  void StoreName(std::string_view name, bool fail_safe);
  // Only for a table in memory.
  void Rename(std::string_view name);

  // Returns kTableReadOnly if the passwords only allow reading.
  [[nodiscard]] ErrorCode srtCheckPasswords(Passwords passwords) const;
  // The password that opened the table; empty without encryption.
  [[nodiscard]] std::string srtExtractPassword() const;
  // Under a ContentLock for changes. Counts from the outermost commit on, for everybody.
  void srtChangePassword(TnxServerTransaction& transaction, std::string_view new_password);

  // The description as the table's cursors see it.
  [[nodiscard]] const TnxServerDataDict& Dictionary() const { return *dictionary_; }
  // The description as the databases of this context see it, which may be null. Any thread may
  // call.
  [[nodiscard]] std::shared_ptr<const TnxServerDataDict> DictionaryFor(
      const TnxAbstractTransContext* context) const;
  // Counts changes of the description and their rollbacks. A cursor that finds another number asks
  // for the descriptor and the indices engine again, and for its index by name.
  [[nodiscard]] uint32_t DescriptionGeneration() const { return generation_; }

  // These change the description of the use's table, under a ContentLock for changes; a rollback of
  // the level, which must follow a failure, takes it back. Until the transaction ends the table is
  // open to its context alone; kExclusiveUseRefused where others have cursors on it.
  void AddIndex(const TableUse& use, TnxServerTransaction& transaction,
                const TnxIndexDescriptor& index, bool new_default);
  void DropIndex(const TableUse& use, TnxServerTransaction& transaction, int32_t number);
  void RenameField(const TableUse& use, TnxServerTransaction& transaction, int32_t field,
                   std::string_view name);

  // Tells when the table was last committed: a number above those of all transactions that had
  // begun by then, or kCommitting while the changes become visible. If `running`, which may be
  // null, has changed the table, the result is its number.
  static constexpr TnxLSN kCommitting = std::numeric_limits<TnxLSN>::max();
  [[nodiscard]] TnxLSN LastChange(const TnxServerTransaction* running) const;
  // Counts each change as it begins, committed or not, for those who keep copies of rows. Only a
  // transaction with the exclusive link may count one.
  [[nodiscard]] uint64_t Changes() const { return changes_.load(std::memory_order_relaxed); }
  void CountChange() { changes_.store(Changes() + 1, std::memory_order_relaxed); }

  [[nodiscard]] ContentGate& Gate() { return gate_; }
  [[nodiscard]] TableLinks& Links() { return links_; }
  [[nodiscard]] NewRecords& Arrivals() { return arrivals_; }
  [[nodiscard]] LeftBlobs& BlobsLeft() { return left_blobs_; }
  [[nodiscard]] TableUsers& Users() { return users_; }
  // True if the table has a cursor or a link, deletes the BLOBs that cursors have left, or keeps
  // old blocks for a snapshot.
  [[nodiscard]] bool InUse() const;
  // True if a snapshot needs the table as it was before a commit. That may be a commit of another
  // table which was changed together with this one.
  [[nodiscard]] bool KeepsOldBlocks() const { return kept_blocks_ > 0; }
  // Nobody can find the table any more: it ends as soon as it isn't in use.
  void Abandon();

  void FillExceptionData(InxExceptionDataContainer& data) const override;

 private:
  friend class TableUse;
  friend class TnxServerTransaction;
  // A description that is being changed, and the indices of one of its tables as they go with it.
  struct Draft {
    TnxServerBaseTable& table;
    std::shared_ptr<TnxServerDataDict> dictionary;
    TnxBaseTableDescriptor& descriptor;
    std::unique_ptr<TnxSimpleIndicesEngine> indices;
  };

  void DoEnd() noexcept override;
  [[nodiscard]] bool ChangedBy(const TnxServerTransaction& transaction) const;
  void Unlink(const TnxServerTransaction& transaction);
  void LastUseLeft(const TableUse& use);
  void EndIfAbandoned();

  [[nodiscard]] std::shared_ptr<TnxServerDataDict> CopyDescription() const;
  Draft BeginDraft(const TableUse& use, TnxServerTransaction& transaction);
  void StoreDraft(Draft& draft, TnxServerTransaction& transaction);
  void AdoptDraft(Draft& draft, TnxServerTransaction& transaction);
  void UseDescription(std::shared_ptr<TnxServerDataDict> dictionary, TnxServerBaseTable& table,
                      std::shared_ptr<TnxSimpleIndicesEngine> indices);

  TnxBaseFile& OpenFile(std::string_view extension, bool create, TnxBaseFile::Settings settings);
  void CreateFile(const TnxFileDescriptor& descriptor, TnxBaseTransaction& transaction,
                  Passwords passwords);
  void OpenExistingFile(std::string_view extension, Passwords passwords);
  void ConfigureFiles();
  void WriteName(TnxBaseTransaction& transaction, std::string_view name);
  void DeleteFiles();

  ContentGate gate_;
  TnxBufferManager& manager_;
  TnxBaseTransactionMgr& folder_;
  Options options_;
  std::string file_name_;                                 // without folder and extension
  std::atomic<size_t> kept_blocks_ = 0;                   // for snapshots
  std::vector<std::unique_ptr<TnxBaseFile>> open_files_;  // the main file first
  std::unique_ptr<TnxSimpleStreamEngine> streams_;
  TableLinks links_;
  TableUsers users_;
  NewRecords arrivals_;
  LeftBlobs left_blobs_;
  std::atomic<uint32_t> deleting_left_blobs_ = 0;  // threads that have just given up their link
  std::atomic<bool> abandoned_;
  std::atomic<TnxLSN> last_commit_ = 0;
  std::atomic<uint64_t> changes_ = 0;
  std::exception_ptr close_failure_;

  // A description is never changed once the table is open, but replaced; under mutex_.
  const std::shared_ptr<TnxServerDataDict> first_dictionary_;  // the engines were made for it
  std::shared_ptr<TnxServerDataDict> dictionary_;
  std::shared_ptr<TnxServerDataDict> committed_dictionary_;
  std::vector<std::shared_ptr<const void>> retired_;  // what open cursors may still point to
  uint32_t generation_ = 0;
  std::atomic<const TnxServerTransaction*> describing_ = nullptr;  // has changed the description
};

}  // namespace nx
