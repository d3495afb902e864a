#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>

#include "engine/server/cursor/table_work.h"
#include "engine/storage/table/blob_engine.h"

namespace nx {

class HeldBlobs;
class ResultBlobs;
class TnxBlobLinkHandler;
class TnxPassthroughBlobHandler;
class TnxServerTableCursor;
class TnxServerTransaction;

// The BLOBs of a table cursor: those of its table, or those of its light result.
//
// Owned by the cursor, and used by the thread that is in its session. What CursorOperations says of
// sbc operations holds here too; those that return no code throw. A light result becomes a table
// when a BLOB is changed in any other way than by writing behind the end of the youngest one.
class CursorBlobs {
 public:
  explicit CursorBlobs(TnxServerTableCursor& cursor);
  ~CursorBlobs();
  CursorBlobs(const CursorBlobs&) = delete;
  CursorBlobs& operator=(const CursorBlobs&) = delete;
  // Called when the cursor ends.
  void Close() noexcept;

  [[nodiscard]] RefNr sbcBlobCreate();
  [[nodiscard]] RefNr sbcBlobCreateFile(std::string_view file_name);
  // Only in a transaction, or into a light result.
  [[nodiscard]] RefNr sbcBlobCreateLink(std::string_view table, RefNr blob);
  void sbcBlobDelete(RefNr blob);
  // Returns true if the BLOB was empty and so was deleted.
  bool sbcBlobFree(RefNr blob);
  // Does that for all BLOBs that the cursor has edited.
  void GiveUpEdits();
  void sbcBlobWrite(RefNr blob, uint32_t offset, Bytes bytes);
  void sbcBlobTruncate(RefNr blob, uint32_t length);
  ErrorCode sbcBlobGetLength(RefNr blob, uint32_t& length, bool read_org = false);
  ErrorCode sbcBlobRead(RefNr blob, uint32_t offset, uint32_t length, TnxStream& stream,
                        bool read_org = false);
  // Reads all of the BLOB as of one moment. The reader of a long one waits until there is memory
  // for it, and gets kOutOfMemory if that takes too long.
  ErrorCode ReadWhole(RefNr blob, TnxStream& content);
  [[nodiscard]] bool sbcBlobModified(RefNr blob);
  [[nodiscard]] std::optional<TnxBaseBlobEngine::BlobLink> sbcBlobIsLink(RefNr blob);

  // Runs a client's call with a BLOB, and returns `conflict` if another user has deleted the BLOB
  // since the client read its record. The storage's own error would look like damage.
  ErrorCode CallOfClient(RefNr blob, ErrorCode conflict, FunctionRef<ErrorCode()> call);

  // These three make a BLOB for a record that will be inserted.

  // With the content that another cursor's table has stored.
  [[nodiscard]] RefNr sbcBlobCopyPrim(CursorBlobs& source, RefNr blob,
                                      uint32_t max_length = kWholeBlob);
  [[nodiscard]] RefNr CreateWith(Bytes content);
  // A link to the BLOB of another cursor's table. Copies it where a link wouldn't do: no link leads
  // into a result, and a result needs a copy of what others have changed or may still take back.
  [[nodiscard]] RefNr CreateLinkOrCopy(CursorBlobs& source, RefNr blob);

  // While such an object exists, BLOBs are read as they were before the edit of their record.
  class ReadingOriginals {
   public:
    explicit ReadingOriginals(CursorBlobs& blobs) : count_(++blobs.reads_originals_) {}
    ~ReadingOriginals() { --count_; }
    ReadingOriginals(const ReadingOriginals&) = delete;
    ReadingOriginals& operator=(const ReadingOriginals&) = delete;

   private:
    int32_t& count_;
  };

  // Called when the cursor's user has read a record; null if only its position was wanted.
  void RecordRead(const std::byte* record);
  // From now on, the BLOBs of a record are read from there if they have changed; null ends that.
  void Hold(HeldBlobs* held) { held_ = held; }

  // What keeps the edits of BLOBs; null for a table without BLOBs. Makes a table of a light result.
  [[nodiscard]] TnxPassthroughBlobHandler* Handler();

 private:
  [[nodiscard]] bool IsLight() const;
  // The BLOBs of a light result; null for any other cursor.
  [[nodiscard]] ResultBlobs* Light() const;
  // The BLOB's copy if it is held and has changed, else 0.
  [[nodiscard]] RefNr HeldCopy(RefNr blob) const;
  // The number that a BLOB of a light result got when that became a table. Any other number is
  // returned as it is. Only while the cursor has a table.
  [[nodiscard]] RefNr Moved(RefNr blob) const;
  [[nodiscard]] TnxPassthroughBlobHandler& RequireHandler();
  [[nodiscard]] TnxBlobLinkHandler& Links();
  [[nodiscard]] bool MayLink(CursorBlobs& source, const TnxBaseBlobEngine::BlobLink& link);
  [[nodiscard]] bool KeepsOriginals();
  // Calls `read` with the handler, the transaction to read with and the number in the table.
  template <typename Read>
  ErrorCode FromTable(RefNr blob, Read read);
  void Change(FunctionRef<void(TnxPassthroughBlobHandler&, TnxServerTransaction&)> change);
  // Adds a BLOB without the handler, in the running transaction level if there is one.
  RefNr Add(FunctionRef<RefNr(TnxBaseBlobEngine&, TnxBaseTransaction&)> add);

  TnxServerTableCursor& cursor_;
  // Both are made when they are first needed.
  std::unique_ptr<TnxBlobLinkHandler> links_;
  std::unique_ptr<TnxPassthroughBlobHandler> handler_;
  HeldBlobs* held_ = nullptr;
  int32_t reads_originals_ = 0;
};

}  // namespace nx
