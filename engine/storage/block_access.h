#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "engine/base/bytes.h"
#include "engine/storage/block_types.h"

namespace nx {

class TnxBaseFile;
class TnxBaseTransaction;

// While a thread has one open, every block that it gets stays where it is and as it is, whatever
// other threads commit or evict meanwhile. Each operation of the server engine opens one; nested
// ones cost a counter. Nothing that threads share is touched, so readers don't slow each other
// down.
class BlockScope {
 public:
  BlockScope();
  ~BlockScope();
  BlockScope(const BlockScope&) = delete;
  BlockScope& operator=(const BlockScope&) = delete;

  // Gives up the blocks got so far, so that the cache can use their memory again. Long walks call
  // it between two blocks; does nothing in a nested scope, whose caller may hold blocks of its own.
  void Renew();
};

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
  // The block as the transaction sees it: its own newest version, what its snapshot kept, or the
  // committed block. Without a transaction the committed block. Throws kCorruptFile when the block
  // is not the one asked for or belongs to another owner (0 leaves the owner unchecked).
  Bytes GetBlock(const TnxBaseTransaction* transaction, TnxBlockNumber number, int32_t owner) const;

  // The same block for change in the transaction's innermost level. The first call of a level
  // copies the block, later ones find the copy.
  MutableBytes DirtyBlock(TnxBaseTransaction& transaction, TnxBlockNumber number, int32_t owner);

  struct NewBlock {
    TnxBlockNumber number;
    MutableBytes bytes;  // signature and number are set, everything behind the header is zero
  };
  // A freed block, the last one freed first, or one more at the end of the file. Throws kTableFull.
  NewBlock GetNewBlock(TnxBaseTransaction& transaction, int32_t owner, uint32_t signature);
  // Its bytes must not be used any more.
  void DeleteBlock(TnxBaseTransaction& transaction, TnxBlockNumber number);

  // The number names a block of the file, other than block 0, as the transaction sees it. Every
  // number that comes from disk or from a client is asked for first.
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

  [[nodiscard]] uint32_t UsableBlockSize() const;
  // For messages.
  [[nodiscard]] std::string FileName() const;
  // The engine version that created the file; decides between older and newer stored forms.
  [[nodiscard]] int32_t TableVersion() const;
  [[nodiscard]] TnxBaseFile& File() const;
};

}  // namespace nx
