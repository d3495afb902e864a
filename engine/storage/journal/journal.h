#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/bytes.h"
#include "engine/storage/disk/block_types.h"
#include "engine/storage/disk/file_system.h"
#include "engine/storage/journal/commit_mark.h"

namespace nx {

// Which content of the changed blocks a journal holds, and so whether a commit that was interrupted
// is finished or undone. The codes are stored.
enum class TnxJournalKind : uint32_t { kBothImages = 0, kAfterImages = 1, kBeforeImages = 2 };

// Images of blocks on their way into a journal. Each is a record, followed by the block as it
// stands in the table file:
//
//     0   4  "NXJR"
//     4   4  number of the block
//     8   1  code of the block size
//     9   1  0xFF: the block before the commit, 0: after it
//    10   2  1: has a CommitMark, 2: has a JournalSeal, 3: has both
//    12 256  path of the table file in the ANSI code page, length first; behind it
//   220   8  CommitMark::before
//   228   8  CommitMark::after
//   236  32  the JournalSeal
//
// Older engines have neither written nor read what stands behind the path. A path of more than 207
// bytes leaves no room for either.
class JournalRecords {
 public:
  // Where all tables lie in the journal's own folder, "?/" stands for it in a path that leaves no
  // room for the mark or has letters that the code page lacks.
  explicit JournalRecords(bool one_folder = true) : one_folder_(one_folder) {}

  // The block as it was before the commit, or as it is from then on.
  enum class Image { kBefore, kAfter };

  // Returns the room for the block, all zero, which is there until the next call. Throws
  // kWriteFailure when the path of the table has no place in the record.
  MutableBytes AddBlock(const std::string& table, const CommitMark& commit, TnxBlockNumber number,
                        TnxBlockSize size, Image image);

  // Takes the memory for so many blocks at once, which have so many bytes in all.
  void Reserve(size_t blocks, size_t bytes);

  [[nodiscard]] Bytes Content() const { return content_; }
  [[nodiscard]] Bytes LastRecord() const { return Content().subspan(last_); }
  void Clear() { content_.clear(); }

 private:
  const bool one_folder_;
  std::vector<std::byte> content_;
  size_t last_ = 0;
  std::string table_;            // of the last record
  std::vector<std::byte> path_;  // the same as it is stored
};

// What a recovery tells its program about a journal.
struct JournalNotice {
  enum class Event : uint8_t {
    kDirection,   // it has both images: `undo` may be changed
    kIncomplete,  // it doesn't count and is removed
    kApplyError,  // its tables can't be brought up to date, and their folder doesn't open
    kOtherError,  // it can't be read or removed, or its signature is damaged
  };
  Event event;
  const std::string& journal;
  std::string_view error{};
  bool undo = false;
};

// A journal file: what the blocks of fail-safe commits were or will be, durable before the first
// table file is touched.
//
//     0   4  "NXJH"
//     4   4  0xFFFFFFFF while the journal counts, else 0
//     8   4  kind
//    12      records, up to the end of the file
//
// Where the first record has a seal, the journal counts only if it is whole.
//
// One object serves many commits, one after the other and on one thread at a time: writing over a
// file costs the disk less than making one. The file vanishes with the object, unless it may count.
class Tnx1xJournalEngine {
 public:
  // Makes the file.
  Tnx1xJournalEngine(std::string file_name, TnxJournalKind kind);
  ~Tnx1xJournalEngine();
  Tnx1xJournalEngine(const Tnx1xJournalEngine&) = delete;
  Tnx1xJournalEngine& operator=(const Tnx1xJournalEngine&) = delete;

  // A name without a folder that no journal has had. Later ones have higher numbers, and all have
  // the same count of digits.
  static std::string NewName();
  [[nodiscard]] const std::string& FileName() const { return file_name_; }
  [[nodiscard]] TnxJournalKind Kind() const { return kind_; }
  // Of the file, in bytes.
  [[nodiscard]] uint64_t Size() const { return size_; }
  // Nobody has taken the file away, so the next start would find it.
  [[nodiscard]] bool InPlace() const { return file_ != nullptr && file_->HasName(file_name_); }
  // Makes the names of all journals in its folder durable, which they must be before they are used.
  void SyncNames() const { system_.SyncFolder(FolderOf(file_name_)); }

  // The steps of a commit, in this order; AddRecords as often as needed.
  void PrepareJournal() { written_ = 0; }
  void AddRecords(std::span<const Bytes> records);
  void SyncRecords();
  // Makes the journal count. After an exception, it may count or not.
  void FinalizeJournal();
  // All these steps in one, for after images in one folder. Takes one sync, unless the path in the
  // first record leaves no room for a seal. `durable_before` is the number of the last journal of
  // the folder for which this went well, or 0. May be tried again.
  void WriteAtOnce(std::span<const Bytes> records, Bytes last_record, uint64_t durable_before);
  // The tables are whole and durable: whatever happens, the journal doesn't count any more. When
  // these throw it may count, and they may be tried again. The second one removes a file whose flag
  // can't be cleared.
  void ClearFlag();
  void Invalidate();
  // Does the same to several journals of one folder, and gives them new names, under which their
  // files may be used again. Takes one sync where all have seals: a seal counts only under the name
  // that it was made for. When this throws, each may count, and Invalidate is left to be tried.
  static void InvalidateByName(std::span<Tnx1xJournalEngine* const> journals);

  // After a failure, when it can't be made not to count: now it does, and recovery will finish or
  // undo the commit for certain, by its kind. One with both images will finish it.
  void Insist();

  [[nodiscard]] bool MayCount() const { return may_count_; }
  // Leaves the file to recovery.
  void Abandon() { file_.reset(); }

  // Finishes or undoes what interrupted commits have left in a folder. Called before anybody uses
  // its tables; when it throws, nobody may. Leaves tables alone that somebody has replaced since,
  // and returns a line for the log about each of their files.
  static std::vector<std::string> Check(const std::string& folder);
  // Hears of every journal that a recovery meets, on its thread. Set before the first folder is
  // opened; empty for none.
  static void SetRecoveryHook(std::function<void(JournalNotice& notice)> hook);
  // Used in place of Check for a folder that may only be read. Throws kCannotAccessFile when
  // recovery would have to change a table. Ignores journals that a running engine holds.
  static void CheckNothingToRecover(const std::string& folder);
  // Does what Check does, for some journals of a folder. Nobody may have their tables open.
  static std::vector<std::string> Recover(const std::string& folder,
                                          std::vector<std::string> names);

  // The kind of new journals, by the names of their classes: "Tnx1xJournalEngine",
  // "Tnx1xCommitJournalEngine" and "Tnx1xRollbackJournalEngine". Unknown names change nothing.
  static void SetJournalEngineClass(std::string_view name);
  static std::string_view JournalEngineClass();
  static TnxJournalKind CurrentKind();

 private:
  void KeepLength(std::vector<Bytes>& records, Bytes last_record) const;

  FileSystem& system_ = FileSystem::Instance();
  std::string file_name_;
  const TnxJournalKind kind_;
  std::unique_ptr<File> file_;
  uint64_t size_ = 0;     // of the file
  uint64_t written_ = 0;  // for this commit
  bool may_count_ = false;
  bool counts_ = false;  // for certain
  bool sealed_ = false;
};

}  // namespace nx
