#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/server/table/former_blobs.h"
#include "engine/storage/rows/row_store.h"
#include "engine/storage/rows/scratch_memory.h"
#include "engine/storage/table/blob_engine.h"

namespace nx {

class TnxDataDictionary;
class TnxServerBaseTable;
class TnxServerTableCursor;

// The BLOBs of a result that is no table: their bytes one behind the other, in the cache or the
// temporary storage like its rows. They are numbered from 1, and only the last one can change.
// Numbers that name none throw kInvalidBlobHandle.
class ResultBlobs {
 public:
  explicit ResultBlobs(BlockCache& cache)
      : pieces_(cache, kPieceSize), reader_(pieces_), blobs_(cache) {}

  [[nodiscard]] RefNr Count() const { return static_cast<RefNr>(blobs_.Count()); }
  RefNr Add();
  RefNr AddLink(std::string_view table, RefNr blob);
  // False, and nothing is done, unless the bytes go behind the end of the last BLOB.
  [[nodiscard]] bool Append(RefNr blob, uint32_t offset, Bytes bytes);

  [[nodiscard]] std::optional<TnxBaseBlobEngine::BlobLink> Link(RefNr blob) const;
  // These two know nothing of links.
  [[nodiscard]] uint32_t Length(RefNr blob) const { return At(blob).length; }
  void Read(RefNr blob, uint32_t offset, uint32_t length, TnxStream& stream);

 private:
  static constexpr uint32_t kPieceSize = 1024;

  struct Blob {
    uint64_t start;  // where its bytes begin; for a link, the number of the BLOB in the other table
    uint32_t length = 0;
    int32_t table = -1;  // for a link, the place of the other table's name in `tables_`
  };
  [[nodiscard]] Blob At(RefNr blob) const;

  RowStore pieces_;
  RowStore::Reader reader_;
  std::byte* last_piece_ = nullptr;
  uint64_t size_ = 0;
  mutable ScratchArray<Blob> blobs_;
  std::vector<std::string> tables_;
};

// What the cursors of one result share.
//
// A result begins light: rows and BLOBs without files, locks or transactions, the rows numbered
// from 1. When somebody changes or indexes it they move into a table. Their old numbers, which no
// table gives out, still lead to them.
class ResultRows {
 public:
  ResultRows(BlockCache& cache, std::shared_ptr<const TnxDataDictionary> description);

  // The number of the next light row; from 0 that of the first or the last one. 0 when there is
  // none.
  [[nodiscard]] RefNr Neighbour(RefNr from, bool forward) const {
    const RefNr count = rows.Count();
    if (forward) return from >= 0 && from < count ? from + 1 : 0;
    return from == 0 || from > count ? count : std::max<RefNr>(from, 1) - 1;
  }
  // Throws kNotSupported if the result has no field for BLOBs.
  [[nodiscard]] ResultBlobs& Blobs();
  // Removes the rows and BLOBs. MovedRow and MovedBlob still work afterwards.
  void Clear() noexcept;
  // True once the result has ended, if its memory can serve a new one of the same description.
  [[nodiscard]] bool CanServeAgain() const {
    return cursors.empty() && moved_ == nullptr && earlier_dictionaries.empty();
  }

  // The BLOBs of a table to which the result links; null where it has no link to that table.
  [[nodiscard]] const LinkedBlobs* Linked(std::string_view table) const;

  // Copies everything into an empty table of the same description, in a transaction of its own.
  void CopyInto(TnxServerBaseTable& table);
  // Called when the table has taken over. Removes the light rows as soon as nobody is Walking
  // through them.
  void Retire() noexcept;
  [[nodiscard]] bool IsRetired() const { return retired_; }
  class Walking {
   public:
    explicit Walking(ResultRows& result) : result_(result) { ++result.walks_; }
    ~Walking() {
      if (--result_.walks_ == 0 && result_.retired_) result_.Clear();
    }
    Walking(const Walking&) = delete;
    Walking& operator=(const Walking&) = delete;

   private:
    ResultRows& result_;
  };
  // The number in the table of what had this number in the light result. Any other number is
  // returned as it is.
  [[nodiscard]] RefNr MovedRow(RefNr ref) const;
  [[nodiscard]] RefNr MovedBlob(RefNr blob) const;
  void RenumberBlobs(const TnxServerBaseTable& table, std::byte* record) const;

  std::shared_ptr<const TnxDataDictionary> dictionary;
  std::vector<std::shared_ptr<const TnxDataDictionary>> earlier_dictionaries;  // before renames
  RowStore rows;
  std::vector<std::pair<std::string, LinkedBlobs>> linked;  // with the full names of their tables
  std::vector<TnxServerTableCursor*> cursors;

 private:
  struct Moved;

  void CopyBlobs(TnxServerBaseTable& table, TnxBaseTransaction& transaction);
  void CopyRows(TnxServerBaseTable& table, TnxBaseTransaction& transaction);

  std::unique_ptr<ResultBlobs> blobs_;  // made with the first one
  std::shared_ptr<Moved> moved_;
  int32_t walks_ = 0;
  bool retired_ = false;
};

}  // namespace nx
