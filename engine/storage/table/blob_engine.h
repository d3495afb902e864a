#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/stream/stream.h"
#include "engine/storage/table/sub_engine.h"

namespace nx {

class TnxBaseBlobDescriptor;

// Reads the BLOBs of other tables that BLOB links lead to. The server engine has them.
class TnxBaseBlobLinkHandler {
 public:
  virtual ErrorCode BlobLinkGetLength(std::string_view table_name, RefNr blob,
                                      uint32_t& length) = 0;
  virtual ErrorCode BlobLinkRead(std::string_view table_name, RefNr blob, uint32_t offset,
                                 uint32_t length, TnxStream& stream) = 0;

 protected:
  ~TnxBaseBlobLinkHandler() = default;
};

// Hears of each new BLOB of a table, and of each one that is about to change or to go. The server
// engine has them.
class BlobWatcher {
 public:
  virtual void BlobAdded(TnxBaseTransaction& transaction, RefNr blob) = 0;
  virtual void BeforeChange(const TnxBaseTransaction& transaction, RefNr blob) = 0;

 protected:
  ~BlobWatcher() = default;
};

// The store of a table's BLOBs: bytes of any length, found again by the number that the record
// keeps.
//
// A BLOB may also stand for a file on the disk or for the BLOB of another table; these can be read
// and deleted, and a change of them is refused with kFieldReadOnly. All operations run in the
// caller's transaction. What can't be found or read throws; only files and links give their own
// errors as codes, since their absence is no fault of the table.
//
// Changes, and Read, open their scopes themselves. Within one of the caller's, all blocks of the
// BLOB stay in memory. The other operations need the caller's scope.
class TnxBaseBlobEngine : public TnxBaseSubEngine {
 public:
  // The engine that the descriptor names.
  static std::unique_ptr<TnxBaseBlobEngine> CreateEngine(const TnxBaseBlobDescriptor& descriptor,
                                                         BlockAccessList files,
                                                         TnxBaseTransaction& transaction);
  static std::unique_ptr<TnxBaseBlobEngine> OpenEngine(
      const TnxBaseBlobDescriptor& descriptor, BlockAccessList files,
      const TnxBaseTransaction* transaction = nullptr);
  static void CheckValidDescriptor(const TnxBaseBlobDescriptor& descriptor);

  // The watcher must outlive the engine.
  void SetWatcher(BlobWatcher& watcher) { watcher_ = &watcher; }

  RefNr AddBlob(TnxBaseTransaction& transaction) {
    const BlockScope scope;
    return Added(transaction, MakeBlob(transaction));
  }
  // Throw kInvalidParameter for a name that can't be stored: too long, or not in the code page of a
  // table that keeps 8-bit names.
  RefNr AddBlobLink(TnxBaseTransaction& transaction, std::string_view table_name,
                    RefNr table_blob) {
    const BlockScope scope;
    return Added(transaction, MakeBlobLink(transaction, table_name, table_blob));
  }
  RefNr AddFileBlob(TnxBaseTransaction& transaction, std::string_view file_name) {
    const BlockScope scope;
    return Added(transaction, MakeFileBlob(transaction, file_name));
  }
  void DeleteBlob(TnxBaseTransaction& transaction, RefNr blob) {
    if (watcher_ != nullptr) watcher_->BeforeChange(transaction, blob);
    BlockScope scope;
    Remove(transaction, blob, scope);
  }
  // Deletes the BLOB only when it is empty; returns whether it was.
  bool FreeBlob(TnxBaseTransaction& transaction, RefNr blob) {
    const BlockScope scope;
    const bool empty = IsEmpty(transaction, blob);
    if (empty) DeleteBlob(transaction, blob);
    return empty;
  }

  // Writes over and behind what is there; an offset behind the end is refused with
  // kInvalidBlobOffset.
  void Write(TnxBaseTransaction& transaction, RefNr blob, uint32_t offset, Bytes bytes) {
    if (watcher_ != nullptr) watcher_->BeforeChange(transaction, blob);
    BlockScope scope;
    WriteStored(transaction, blob, offset, bytes, scope);
  }
  // Cuts the BLOB; a length above its own is refused with kInvalidBlobLength.
  void Truncate(TnxBaseTransaction& transaction, RefNr blob, uint32_t length) {
    if (watcher_ != nullptr) watcher_->BeforeChange(transaction, blob);
    BlockScope scope;
    TruncateStored(transaction, blob, length, scope);
  }

  struct BlobLink {
    std::string table_name;
    RefNr blob;
  };
  [[nodiscard]] std::optional<std::string> IsFileBlob(const TnxBaseTransaction* transaction,
                                                      RefNr blob) const;
  [[nodiscard]] std::optional<BlobLink> IsBlobLink(const TnxBaseTransaction* transaction,
                                                   RefNr blob) const;

  // These two follow links, and return kGeneralBlobError where more than 16 lead from one to the
  // next, as those do that go round in a circle.
  ErrorCode GetBlobLength(const TnxBaseTransaction* transaction, RefNr blob,
                          TnxBaseBlobLinkHandler& links, uint32_t& length) const;
  // Appends up to `length` bytes from the offset on to the stream; none behind the end.
  ErrorCode Read(const TnxBaseTransaction* transaction, RefNr blob, uint32_t offset,
                 uint32_t length, TnxBaseBlobLinkHandler& links, TnxStream& stream) const;
  // Appends the whole BLOB. False, and nothing is done, where it is longer than `most` or its bytes
  // aren't in the table.
  [[nodiscard]] bool ReadShort(const TnxBaseTransaction& transaction, RefNr blob, uint32_t most,
                               TnxStream& stream) const;

  virtual void Rollback(const TnxBaseTransaction& transaction) = 0;

 protected:
  TnxBaseBlobEngine(const TnxBaseBlobDescriptor& descriptor, BlockAccessList files);

  // Where a BLOB's bytes are, if not in the table.
  struct Elsewhere {
    bool is_link;      // else a file
    std::string name;  // of the other table or the file
    RefNr blob = 0;    // in the other table
  };
  virtual std::optional<Elsewhere> FindElsewhere(const TnxBaseTransaction* transaction,
                                                 RefNr blob) const = 0;
  // The length that the BLOB's header claims.
  virtual uint32_t GetStoredLength(const TnxBaseTransaction* transaction, RefNr blob) const = 0;
  // The same, but throws kGeneralBlobError where the file can't hold that much: its blocks may lead
  // round in a circle, and whoever reads them to the end would get gigabytes.
  [[nodiscard]] uint32_t PossibleLength(const TnxBaseTransaction* transaction, RefNr blob) const;
  // The scope of these four is to be renewed wherever no pointer into a block is needed any more.
  virtual void ReadStored(const TnxBaseTransaction* transaction, RefNr blob, uint32_t offset,
                          uint32_t length, TnxStream& stream, BlockScope& scope) const = 0;
  virtual void WriteStored(TnxBaseTransaction& transaction, RefNr blob, uint32_t offset,
                           Bytes bytes, BlockScope& scope) = 0;
  virtual void TruncateStored(TnxBaseTransaction& transaction, RefNr blob, uint32_t length,
                              BlockScope& scope) = 0;
  virtual void Remove(TnxBaseTransaction& transaction, RefNr blob, BlockScope& scope) = 0;

  virtual RefNr MakeBlob(TnxBaseTransaction& transaction) = 0;
  virtual RefNr MakeBlobLink(TnxBaseTransaction& transaction, std::string_view table_name,
                             RefNr table_blob) = 0;
  virtual RefNr MakeFileBlob(TnxBaseTransaction& transaction, std::string_view file_name) = 0;
  // Has no bytes, here or elsewhere.
  [[nodiscard]] virtual bool IsEmpty(const TnxBaseTransaction& transaction, RefNr blob) const = 0;

  // Throw for an offset or a length behind the BLOB's end.
  void CheckOffset(RefNr blob, uint32_t offset, uint32_t length) const;
  void CheckNewLength(RefNr blob, uint32_t new_length, uint32_t length) const;
  // For engines that store 8-bit names; refuses one with letters that the code page lacks.
  static AnsiText AnsiName(std::string_view name);

  TnxBlockAccess& file_;

 private:
  RefNr Added(TnxBaseTransaction& transaction, RefNr blob) {
    if (watcher_ != nullptr) watcher_->BlobAdded(transaction, blob);
    return blob;
  }
  [[noreturn]] void RaiseBehindEnd(ErrorCode code, std::string_view message, RefNr blob,
                                   uint32_t offset, uint32_t length) const;

  BlobWatcher* watcher_ = nullptr;
};

struct BlobEngineClass {
  std::string_view name;
  uint8_t section_size;  // of its section in the table's header; 0: it has none
  std::unique_ptr<TnxBaseBlobEngine> (*open)(const TnxBaseBlobDescriptor&, BlockAccessList,
                                             uint16_t section);
  void (*check_valid)(const TnxBaseBlobDescriptor&);
};
ClassRegistry<BlobEngineClass>& BlobEngines();

}  // namespace nx
