#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/text.h"
#include "engine/interface/engine_types.h"

namespace nx {

class TnxBaseTransactionMgr;
class TnxDataDictionary;

// The files of a folder's tables while they are closed: which there are, and how they move.
//
// Any thread may call that has locked the names of the tables. When a call returns, its change is
// durable.
//
// A new table is built under a passing name and then takes its place, so that a power cut leaves
// the old table or the new one, whole. For one file that is a single step of the file system. For
// more, the file "<table>.n$r" first says what is to be done, one line each:
//
//     the passing name
//     "+" and an extension of the new table
//     "-" and an extension that only the old one has
//
// Whoever finds such a file does the rest. What has a passing name without one is rubbish. A plan
// that can't be followed keeps its table from being used, and no other.
//
// A table of several files is deleted by a plan without a "+". While it is renamed, a plan under
// its old name has the new one in its first line, and so brings back the files that have moved.
class TableFiles {
 public:
  // The extensions of a table's files, the main file first.
  using Extensions = std::vector<std::string>;

  TableFiles(TnxBaseTransactionMgr& folder, std::string extension)
      : folder_(folder), extension_(std::move(extension)) {}

  // If the description isn't known, only that of the main file. Throws kInvalidFileExtension for an
  // extension that has another meaning in a folder.
  [[nodiscard]] Extensions ExtensionsOf(const TnxDataDictionary* dictionary) const;
  [[nodiscard]] std::string MainPath(std::string_view table) const;
  [[nodiscard]] std::string_view WithoutExtension(std::string_view table) const;
  // Also false for a text that can't be the name of a file.
  [[nodiscard]] bool Exists(std::string_view table) const;
  // In no order. Leaves out copies such as "marks.old.nx1", which can't be opened as tables.
  [[nodiscard]] TnxStrings List() const;

  // After a failure the table is whole. Only if the disk keeps failing, the table may be gone when
  // it is opened next.
  void Delete(std::string_view table, const Extensions& extensions);
  // A failure leaves all with the old name, unless its message says otherwise, as for Replace.
  void Rename(std::string_view from, std::string_view to, const Extensions& extensions);

  // A new passing name: no client can give such a name, and no other table has it.
  [[nodiscard]] static std::string PassingName();
  // The files of `built` become those of `table`, which had the old extensions: none, where it is
  // new. Of other files only those are written over that an earlier table of the name has left.
  // After a failure `table` is the old one, unless the message says that it has been replaced: then
  // it will be the new one, durably, when it is opened next.
  void Replace(std::string_view table, const Extensions& old_extensions, std::string_view built,
               const Extensions& extensions);
  // Must be called before the files of a table are used. Finishes a replacement or renaming of the
  // table that has failed half way.
  void Finish(std::string_view table);
  // The same for the whole folder, before it is used; removes the rubbish.
  void Recover();
  // For a folder that can only be read: kCannotAccessFile while a table is half replaced.
  void CheckNothingToRecover() const;

 private:
  [[nodiscard]] std::string Path(std::string_view table, std::string_view extension) const;
  // Like Path, but first makes sure that no journal still needs the file under this path.
  std::string Settled(std::string_view table, std::string_view extension);
  void MoveFiles(std::string_view from, std::string_view to, const Extensions& extensions);
  struct Plan;
  // Throws before anything is written when nobody could follow the plan.
  void WritePlan(std::string_view table, const Extensions& old_extensions, std::string_view built,
                 const Extensions& extensions);
  [[nodiscard]] Plan ReadPlan(std::string_view table) const;
  [[nodiscard]] bool HasPlan(std::string_view table) const;
  void FollowPlan(std::string_view table);
  // Notes that the table may have a plan, which must be followed before anybody uses either of the
  // two names.
  void LeaveUnfinished(std::string_view table, std::string_view built);
  void FinishOrExplain(std::string_view table);

  TnxBaseTransactionMgr& folder_;
  const std::string extension_;
  std::atomic<bool> had_failure_ = false;
  std::mutex mutex_;  // guards unfinished_, and is held while its plans are followed
  // The plans that still have to be followed: for each table, the name of its new files, which is
  // empty for a damaged plan.
  std::map<std::string, std::string, LessIgnoringAsciiCase> unfinished_;
  // How many replacements weren't synced, and how many of them a later sync has made durable.
  std::atomic<uint32_t> failed_syncs_ = 0;
  std::atomic<uint32_t> mended_syncs_ = 0;
};

}  // namespace nx
