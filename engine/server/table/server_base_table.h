#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/interface/extendable_object.h"
#include "engine/server/table/former_blobs.h"
#include "engine/server/table/table_lock_container.h"
#include "engine/storage/file/block_access.h"
#include "engine/storage/index/indices_engine.h"
#include "engine/storage/table/auto_inc_engine.h"
#include "engine/storage/table/blob_engine.h"
#include "engine/storage/table/record_engine.h"

namespace nx {

class TnxBaseTableDescriptor;
class TnxFulltextTableEngine;
class TnxNestedTableDescriptor;
class TnxServerDataDict;
class TnxServerRootTable;

struct TnxServerTableStats {
  uint32_t stsUsedBlocks = 0;
  uint32_t stsAvailableBlocks = 0;
  uint32_t stsHeaderSignature = 0;
  std::string stsMainFileName;
  int64_t stsMainFileSize = 0;
  uint32_t stsFileVersion = 0;
  uint32_t stsOpenCursors = 0;
  uint32_t stsOpenByDatabases = 0;
  uint32_t stsOpenBySessions = 0;
  uint32_t stsNamedStreamCount = 0;
};

// An open table: its part of the description, the engines that keep what it describes, its locks.
//
// Either a root, which has files, or a table inside another one, which belongs to that one and
// lives in the files of the root. Who changes records keeps the other engines in step with them.
class TnxServerBaseTable : public TnxExtendableServerObject {
 public:
  // A table inside another one.
  TnxServerBaseTable(TnxServerBaseTable& parent, const TnxNestedTableDescriptor& descriptor);
  ~TnxServerBaseTable() override;

  [[nodiscard]] TnxServerRootTable& Root() const { return root_; }
  // The name by which the table's database or parent table knows it.
  [[nodiscard]] std::string NameInScope() const;
  // The names from the root on: "Orders:Lines:Notes".
  [[nodiscard]] std::string FullName() const;
  // Follows a path of such names from here, in which "." stays and ".." goes up. Throws
  // kTableDoesNotExist.
  [[nodiscard]] TnxServerBaseTable& GetChild(std::string_view path);

  // TableDescriptor and IndicesEngine return new objects after a change of the description, and
  // after its rollback. Old objects stay valid as long as a cursor that has seen them is open. See
  // DescriptionGeneration.
  [[nodiscard]] const TnxBaseTableDescriptor& TableDescriptor() const { return *descriptor_; }
  // Null where the description has none, like the engines of BLOBs, the counter and full text.
  [[nodiscard]] TnxSimpleIndicesEngine* IndicesEngine() const { return indices_.get(); }
  [[nodiscard]] TnxBaseRecordEngine& RecordEngine() const { return *records_; }
  [[nodiscard]] TnxBaseBlobEngine* BlobEngine() const { return blobs_.get(); }
  // Null for a table without BLOB fields, and for results, into which no link leads.
  [[nodiscard]] const std::shared_ptr<FormerBlobs>& Former() const { return former_blobs_; }
  // True while a result links to BLOBs of this table or of one inside. It can't read them any more
  // once the table is closed.
  [[nodiscard]] bool HasLinkedBlobs() const;
  [[nodiscard]] TnxSimpleAutoIncEngine* AutoIncEngine() const { return auto_inc_.get(); }
  [[nodiscard]] TnxFulltextTableEngine* FulltextEngine() const { return fulltext_.get(); }
  // Access to the blocks of each file of the outermost table.
  [[nodiscard]] BlockAccessList Files() const { return files_; }
  [[nodiscard]] TnxTableLockContainer& Locks() { return locks_; }

  [[nodiscard]] const std::vector<int32_t>& BlobFields() const { return blob_fields_; }
  // -1 where there is none.
  [[nodiscard]] int32_t AutoIncField() const { return auto_inc_field_; }
  [[nodiscard]] int32_t RecRevField() const { return rec_rev_field_; }
  // A new record without a revision gets 0.
  void sbtInitRecRev(std::byte* record) const;
  // kRecordChangedByOther unless both have the same revision, which is then counted up in the new
  // one.
  ErrorCode sbtCheckRecRev(const std::byte* old_record, std::byte* new_record) const;

  // All under a ContentLock, with its transaction.

  // How many records the table has. Nothing unless its header and all indices that leave out no
  // record have counted the same.
  [[nodiscard]] std::optional<uint32_t> CountedRecords(const TnxBaseTransaction* transaction) const;
  [[nodiscard]] TnxLSN sbtCurrentLSN(const TnxBaseTransaction* transaction) const;
  [[nodiscard]] TnxServerTableStats Stats(const TnxBaseTransaction* transaction) const;

  // The transaction or a level of it was rolled back: what the engines remember of it is void, here
  // and in the tables inside.
  void ForgetChanges(const TnxBaseTransaction& transaction);
  // Called when the transaction that could change the table has ended, or gives up its link. Also
  // for the tables inside.
  void SettleBlobs();

  void FillExceptionData(InxExceptionDataContainer& data) const override;

 protected:
  TnxServerBaseTable(TnxServerRootTable& root, const TableLinks& links,
                     TnxExtendableServerObject* folder, std::string name);

  [[nodiscard]] TnxExtendableServerObject* ObjectAt(const Inside& inside,
                                                    std::string_view step) override;

 private:
  friend class TnxServerRootTable;

  // These four also work on the tables inside. `creating` is the transaction that makes a new
  // table, and null for one that exists.
  void OpenEngines(const TnxBaseTableDescriptor& descriptor, TnxBaseTransaction* creating);
  void CloseEngines();
  void UseDescriptor(const TnxBaseTableDescriptor& descriptor);
  void EndLocksOf(const TnxServerTransaction& transaction);

  TnxServerRootTable& root_;
  TnxServerBaseTable* const outer_ = nullptr;  // none of a root
  std::string name_in_scope_;                  // guarded by mutex_
  std::deque<TnxBlockAccess> block_access_;
  std::vector<TnxBlockAccess*> files_;
  const TnxBaseTableDescriptor* descriptor_ = nullptr;
  std::vector<int32_t> blob_fields_;
  int32_t auto_inc_field_ = -1;
  int32_t rec_rev_field_ = -1;

  std::shared_ptr<FormerBlobs> former_blobs_;
  std::unique_ptr<TnxBaseBlobEngine> blobs_;
  std::unique_ptr<TnxBaseRecordEngine> records_;
  std::unique_ptr<TnxSimpleAutoIncEngine> auto_inc_;
  std::shared_ptr<TnxSimpleIndicesEngine> indices_;  // holds the description that it was made for
  std::unique_ptr<TnxFulltextTableEngine> fulltext_;
  std::vector<std::shared_ptr<TnxServerBaseTable>> inner_;
  TnxTableLockContainer locks_;
};

}  // namespace nx
