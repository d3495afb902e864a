#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "engine/base/function_ref.h"
#include "engine/server/table/blob_edits.h"
#include "engine/server/table/table_use.h"

namespace nx {

class TnxServerDatabase;

// Stands between a cursor and the BLOB engine of its table. This class serves results, and passes
// every call on to the engine.
//
// Owned by the cursor, which calls it under its content lock. Opens its scopes itself. Only reads
// answer with codes; all else throws, and the level has to be rolled back then.
class TnxPassthroughBlobHandler {
 public:
  TnxPassthroughBlobHandler(TnxServerBaseTable& table, TnxBaseBlobLinkHandler& links)
      : table_(table), engine_(*table.BlobEngine()), links_(links) {}
  virtual ~TnxPassthroughBlobHandler() = default;

  [[nodiscard]] TnxBaseBlobEngine& Engine() const { return engine_; }
  // True if the handler knows what BLOBs held before the edit of their record.
  [[nodiscard]] virtual bool KeepsOriginals() const { return false; }
  // Called when the cursor has made a BLOB with the engine.
  virtual void BlobCreated(TnxServerTransaction& /*transaction*/, RefNr /*blob*/) {}
  virtual void BlobDelete(TnxServerTransaction& transaction, RefNr blob);
  // True if a write to the BLOB changes what a record has stored.
  [[nodiscard]] virtual bool WritesInPlace(RefNr /*blob*/) const { return false; }
  // Gives up the edit of the BLOB if that doesn't change the table. Returns false where BlobFree
  // has to follow. Waits for nobody.
  [[nodiscard]] virtual bool GiveUpEdit(RefNr /*blob*/) { return false; }
  [[nodiscard]] virtual std::vector<RefNr> Edited() const { return {}; }
  // Returns true if the BLOB was empty and so was deleted.
  virtual bool BlobFree(TnxServerTransaction& transaction, RefNr blob);
  virtual void BlobTruncate(TnxServerTransaction& transaction, RefNr blob, uint32_t length);
  virtual void BlobWrite(TnxServerTransaction& transaction, RefNr blob, uint32_t offset,
                         Bytes bytes);

  virtual ErrorCode BlobGetLength(const TnxBaseTransaction* transaction, RefNr blob, bool original,
                                  uint32_t& length);
  virtual ErrorCode BlobRead(const TnxBaseTransaction* transaction, RefNr blob, bool original,
                             uint32_t offset, uint32_t length, TnxStream& stream);
  [[nodiscard]] virtual bool BlobModified(RefNr blob) const;
  [[nodiscard]] virtual std::optional<TnxBaseBlobEngine::BlobLink> BlobIsLink(
      const TnxBaseTransaction* transaction, RefNr blob) const;

  // True if the next change of a record needs a transaction level of its own, because the following
  // operations will change BLOBs in it.
  [[nodiscard]] virtual bool NeedNested() const { return false; }
  // The client has read a record into its buffer.
  virtual void RecordRead(const std::byte* /*record*/) {}
  // Makes a BLOB with the content of one that belongs to a record which the client has read; throws
  // for all others.
  using CopyBlob = FunctionRef<RefNr(RefNr blob)>;
  virtual void BeforeInsert(TnxServerTransaction& /*transaction*/, std::byte* /*record*/,
                            CopyBlob /*copy*/) {}
  // Checks that the record holds only its own BLOBs and those that were made for it, with all that
  // the client has written into them. Called first in a modify. Changes nothing.
  [[nodiscard]] virtual ErrorCode CheckModify(const std::byte* /*old_record*/,
                                              const std::byte* /*new_record*/) const {
    return ErrorCode::kSuccess;
  }
  virtual void BeforeModify(TnxServerTransaction& /*transaction*/, std::byte* /*record*/) {}
  virtual void AfterModify(TnxServerTransaction& /*transaction*/, const std::byte* /*old_record*/,
                           const std::byte* /*new_record*/) {}
  virtual void AfterDelete(TnxServerTransaction& transaction, const std::byte* record);
  // The cursor ends. BLOBs that only it knows of will be deleted.
  virtual void LeaveBlobs() {}

 protected:
  TnxServerBaseTable& table_;
  TnxBaseBlobEngine& engine_;
  TnxBaseBlobLinkHandler& links_;
};

// Keeps what a client does to the BLOBs of a record out of the table until the record is posted, so
// that an edit can be given up. New BLOBs are made in the table, where nobody knows of them yet;
// deletions wait; changes go to a copy in a temporary table. A rollback takes all of it back. What
// the state of a BLOB doesn't allow is kGeneralBlobError. A deletion is forgotten if the client
// reads a record again and then uses the BLOB.
//
// Every BLOB has one owner: a record, or the edit that has made it. A record that is posted with
// the BLOB of another one is refused.
class TnxCachingBlobHandler final : public TnxPassthroughBlobHandler {
 public:
  // Old clients never give up an edit: what they write into a stored BLOB goes `in_place`. `reads`
  // counts the records that the client reads.
  TnxCachingBlobHandler(TnxServerDatabase& database, TnxServerBaseTable& table,
                        TnxBaseBlobLinkHandler& links, bool in_place, const uint32_t& reads)
      : TnxPassthroughBlobHandler(table, links),
        database_(database),
        in_place_(in_place),
        reads_(reads) {}

  [[nodiscard]] bool KeepsOriginals() const override { return !in_place_; }
  void BlobCreated(TnxServerTransaction& transaction, RefNr blob) override;
  void BlobDelete(TnxServerTransaction& transaction, RefNr blob) override;
  [[nodiscard]] bool WritesInPlace(RefNr blob) const override {
    return in_place_ && !IsEdited(blob);
  }
  [[nodiscard]] bool GiveUpEdit(RefNr blob) override;
  [[nodiscard]] std::vector<RefNr> Edited() const override;
  bool BlobFree(TnxServerTransaction& transaction, RefNr blob) override;
  void BlobTruncate(TnxServerTransaction& transaction, RefNr blob, uint32_t length) override;
  void BlobWrite(TnxServerTransaction& transaction, RefNr blob, uint32_t offset,
                 Bytes bytes) override;

  ErrorCode BlobGetLength(const TnxBaseTransaction* transaction, RefNr blob, bool original,
                          uint32_t& length) override;
  ErrorCode BlobRead(const TnxBaseTransaction* transaction, RefNr blob, bool original,
                     uint32_t offset, uint32_t length, TnxStream& stream) override;
  [[nodiscard]] bool BlobModified(RefNr blob) const override;
  [[nodiscard]] std::optional<TnxBaseBlobEngine::BlobLink> BlobIsLink(
      const TnxBaseTransaction* transaction, RefNr blob) const override;

  [[nodiscard]] bool NeedNested() const override { return !edits_->All().empty(); }
  void RecordRead(const std::byte* record) override;
  void BeforeInsert(TnxServerTransaction& transaction, std::byte* record, CopyBlob copy) override;
  [[nodiscard]] ErrorCode CheckModify(const std::byte* old_record,
                                      const std::byte* new_record) const override;
  void BeforeModify(TnxServerTransaction& transaction, std::byte* record) override;
  void AfterModify(TnxServerTransaction& transaction, const std::byte* old_record,
                   const std::byte* new_record) override;
  void AfterDelete(TnxServerTransaction& transaction, const std::byte* record) override;
  void LeaveBlobs() override;

 private:
  using State = BlobEdits::State;
  using Edit = BlobEdits::Edit;

  // Without the change of a former BLOB that had the same number.
  [[nodiscard]] Edit Find(RefNr blob) const {
    const Edit edit = edits_->Find(blob);
    return edit.used_again != nullptr && *edit.used_again ? Edit() : edit;
  }
  // The edit as it counts for somebody who uses the BLOB: without a deletion from before the last
  // read.
  [[nodiscard]] Edit InUse(RefNr blob) const {
    const Edit edit = Find(blob);
    return edit.state == State::kDeleted && edit.read != reads_ ? Edit() : edit;
  }
  [[nodiscard]] bool IsEdited(RefNr blob) const { return InUse(blob).state != State::kUntouched; }
  // Replaces the edit of a BLOB and deletes the copy that the old edit had. Registers a step that
  // restores the old edit when the level is rolled back.
  void Set(TnxServerTransaction& transaction, RefNr blob, Edit edit);
  // Ends the edit of a BLOB, which must be in the expected state.
  void Settle(TnxServerTransaction& transaction, RefNr blob, State expected);
  void GiveUp(TnxServerTransaction& transaction, RefNr blob, bool replaced);
  [[nodiscard]] bool FreeIfEmpty(TnxServerTransaction& transaction, RefNr blob);

  // The engine of the copies, ready for changes in the transaction.
  TnxBaseBlobEngine& Copies(TnxServerTransaction& transaction);
  RefNr MakeCopy(TnxServerTransaction& transaction, RefNr blob, uint32_t max_length);
  void CopyBack(TnxServerTransaction& transaction, RefNr blob);

  TnxServerDatabase& database_;
  const bool in_place_;
  const uint32_t& reads_;
  const std::shared_ptr<BlobEdits> edits_ = std::make_shared<BlobEdits>();
  std::unique_ptr<TableUse> copies_;
};

}  // namespace nx
