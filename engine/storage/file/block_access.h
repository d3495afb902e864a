#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>

#include "engine/base/bytes.h"
#include "engine/storage/cache/block_scope.h"
#include "engine/storage/disk/block_types.h"

namespace nx {

class TnxBaseFile;
class TnxBaseTransaction;

// A table's way into one of its files, and the only one that sub-engines use.
//
// Owned by the table and shared by its cursors. Blocks come as their usable bytes: what the file
// format keeps behind them can't be overwritten. All operations need an open BlockScope and return
// pointers that stay valid until it ends or is renewed, except that a block got for reading shows
// its old content once the same transaction has taken it for change: ask again after changing.
//
// At most one transaction at a time changes a file; the server engine's table locks see to that.
class TnxBlockAccess {
 public:
  // For the main table of a file.
  explicit TnxBlockAccess(TnxBaseFile& file) : file_(file) {}
  // For a nested table: the ID of its description, which is not 0. `main` must outlive it.
  TnxBlockAccess(TnxBlockAccess& main, int32_t id) : file_(main.file_), main_(&main), id_(id) {}

  // The block as the transaction sees it: its own newest version, what its snapshot kept, or the
  // committed block. Without a transaction the committed block. Throws kCorruptFile when the block
  // is not the one asked for or belongs to another owner (0 leaves the owner unchecked).
  Bytes GetBlock(const TnxBaseTransaction* transaction, TnxBlockNumber number, int32_t owner) const;

  // Like GetBlock, for a number that was right once, but may name nothing or another owner's block
  // by now. Then the result is empty.
  [[nodiscard]] Bytes FindBlock(const TnxBaseTransaction* transaction, TnxBlockNumber number,
                                int32_t owner) const;

  // Prefetches the beginning of a block into the processor's cache, if the block is in memory.
  void ExpectBlock(TnxBlockNumber number) const;
  // ExpectBytes prefetches the block's header and a part of the block. ExpectPlace is called some
  // time earlier and prefetches the entry that tells where the block is. The number may be wrong.
  void ExpectBytes(TnxBlockNumber number, size_t offset, size_t size) const;
  void ExpectPlace(TnxBlockNumber number) const;

  // Returns the block for change in the transaction's innermost level. The first call in a level
  // copies the block, later ones find the copy.
  MutableBytes DirtyBlock(TnxBaseTransaction& transaction, TnxBlockNumber number, int32_t owner);

  struct NewBlock {
    TnxBlockNumber number;
    MutableBytes bytes;  // signature and number are set, everything behind the header is zero
  };
  // A freed block, the last one freed first, or one more at the end of the file. Throws kTableFull.
  NewBlock GetNewBlock(TnxBaseTransaction& transaction, int32_t owner, uint32_t signature);
  // The block's bytes must not be used any more.
  void DeleteBlock(TnxBaseTransaction& transaction, TnxBlockNumber number);

  // True if the number names a block of the file, other than block 0, as the transaction sees it.
  // Every number that comes from the disk or from a client must be checked so.
  [[nodiscard]] bool ValidBlock(const TnxBaseTransaction* transaction, TnxBlockNumber number) const;

  // The table's header block, where sub-engines keep a few bytes each in named sections: block 0,
  // or the block that a nested table has in its place.
  Bytes Header(const TnxBaseTransaction* transaction) const;
  MutableBytes DirtyHeader(TnxBaseTransaction& transaction);

  // Where a section stands in the header block; it never moves, so engines ask once, when the table
  // is opened. Throws kObjectNotFound when there is none, kCorruptHeader when it has another size.
  uint16_t FindHeaderSection(const TnxBaseTransaction* transaction, std::string_view name,
                             uint8_t size) const;
  // Makes room for a section, all zero. One that exists is refused with kNameNotUnique, or returned
  // as it is with `reuse`. Throws kOutOfMemory "File header is full".
  uint16_t AddHeaderSection(TnxBaseTransaction& transaction, std::string_view name, uint8_t size,
                            bool reuse = false);

  // The transaction that last changed the header block.
  [[nodiscard]] TnxLSN CurrentLSN(const TnxBaseTransaction* transaction) const;
  // How many free blocks block 0 lists itself; others are listed elsewhere.
  [[nodiscard]] uint32_t AvailableBlocks(const TnxBaseTransaction* transaction) const;
  // Only for the main table of an encrypted file; throws kNotSupported for any other.
  void ChangePassword(TnxBaseTransaction& transaction, std::string_view new_password);

  [[nodiscard]] uint32_t UsableBlockSize() const;
  // For messages.
  [[nodiscard]] std::string FileName() const;
  // The engine version that created the file; decides between older and newer stored forms.
  [[nodiscard]] int32_t TableVersion() const;
  [[nodiscard]] TnxBaseFile& File() const { return file_; }

 private:
  // Block 0, or the header block of the nested table; kNoBlock when it has none.
  TnxBlockNumber HeaderBlock(const TnxBaseTransaction* transaction) const;

  TnxBaseFile& file_;
  TnxBlockAccess* const main_ = nullptr;
  const int32_t id_ = 0;
  // set for a nested table, once that is committed
  mutable std::atomic<TnxBlockNumber> header_block_ = kNoBlock;
};

}  // namespace nx
