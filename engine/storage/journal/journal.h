#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/bytes.h"
#include "engine/storage/disk/block_types.h"
#include "engine/storage/disk/file_system.h"

namespace nx {

// Which content of the changed blocks a journal holds, and so whether a commit that was interrupted
// is finished or undone. The codes are stored.
enum class TnxJournalKind : uint32_t { kBothImages = 0, kAfterImages = 1, kBeforeImages = 2 };

// The journal of a fail-safe commit: what the changed blocks were or will be, durable before the
// first table file is touched.
//
//     0   4  "NXJH"
//     4   4  0xFFFFFFFF while the commit may be half done, else 0
//     8   4  kind
//
// then for each image a record, followed by the block as it stands in the table file:
//
//     0   4  "NXJR"
//     4   4  number of the block
//     8   1  code of the block size
//     9   1  0xFF: the block before the commit, 0: after it
//    10   2  0
//    12 256  path of the table file in the ANSI code page, length first
//
// The file vanishes with the object. In between one object serves many commits, one after the
// other: writing over a file costs the disk less than making one.
class Tnx1xJournalEngine {
 public:
  Tnx1xJournalEngine(std::string file_name, TnxJournalKind kind);
  ~Tnx1xJournalEngine();
  Tnx1xJournalEngine(const Tnx1xJournalEngine&) = delete;
  Tnx1xJournalEngine& operator=(const Tnx1xJournalEngine&) = delete;

  [[nodiscard]] TnxJournalKind Kind() const { return kind_; }
  // Whether it holds blocks as they were before the commit, or as they will be after it.
  [[nodiscard]] bool Wants(bool before_image) const {
    return kind_ != (before_image ? TnxJournalKind::kAfterImages : TnxJournalKind::kBeforeImages);
  }

  // Begins the journal of a commit.
  void PrepareJournal();
  // Throws kWriteFailure when the path of the table has no place in the record.
  void AddBlock(const std::string& table, TnxBlockNumber number, TnxBlockSize size,
                bool before_image, Bytes block);
  // From now on it counts, whatever happens.
  void FinalizeJournal();
  // The commit is done, or undone: whatever happens, the journal doesn't count any more. When this
  // throws it may count.
  void Invalidate();
  // Leaves the file to the next start.
  void Abandon() { file_.reset(); }

  // Finishes or undoes what interrupted commits have left in a folder. Called before anybody uses
  // its tables; when it throws, nobody may.
  static void Check(const std::string& folder);

  // The kind of new journals, by the names of their classes: "Tnx1xJournalEngine",
  // "Tnx1xCommitJournalEngine" and "Tnx1xRollbackJournalEngine". Unknown names change nothing.
  static void SetJournalEngineClass(std::string_view name);
  static TnxJournalKind CurrentKind();

 private:
  void WriteOut();

  std::string file_name_;
  const TnxJournalKind kind_;
  std::unique_ptr<File> file_;
  bool new_name_ = false;  // the folder isn't synced since the file was made
  uint64_t written_ = 0;
  std::vector<std::byte> buffer_;  // what follows
};

}  // namespace nx
