/*
 * Keeps the list of open folders, opens them on demand and closes those that are no longer used.
 * Attach and the closing of a folder run with its name locked, so nobody can look up a folder that
 * is half opened or half closed. The lists of inactive ones are snapshots taken without those
 * locks, which is why CloseIfInactive checks again once the name is locked. CloseInactiveFolders
 * waits for a name, while the functions for the timer skip one that is taken and leave it to a
 * later run.
 */
#include "engine/server/folder/open_folders.h"

#include <algorithm>

namespace nx {
namespace {

// Ticks are milliseconds: 60 * 60 * 1000.
constexpr Ticks kHour = 3'600'000;

// How much may stay open without being used, and how long.
struct Patience {
  size_t count;
  Ticks time;
};
constexpr Patience kForFolders = {16, 16 * kHour};
constexpr Patience kForTables = {256, 20 * kHour};

// Picks the oldest ones beyond the permitted count, then those behind them that have waited too
// long. Of 20 folders with 16 permitted, the first 4 are due at once, and the fifth only if it has
// been inactive for more than 16 hours. With 10 folders the min makes it 10 - 10 = 0 instead of an
// unsigned underflow. As the list is sorted by age, the loop can stop at the first one that isn't
// overdue.
template <typename Inactive>
std::vector<Inactive> Overdue(std::vector<Inactive> all, const Patience& patience, Ticks now) {
  std::ranges::stable_sort(all, {}, &Inactive::since);
  size_t due = all.size() - std::min(all.size(), patience.count);
  while (due < all.size() && all[due].since + patience.time < now) ++due;
  all.resize(due);
  return all;
}

// The name of a folder in the list. Folders on the disk have the disk's spelling; stores in memory
// ignore case.
std::string NameOfFolder(std::string path) {
  if (TnxServerFolder::IsMemoryPath(path))
    for (char& c : path) c = AsciiUpper(c);
  return path;
}

}  // namespace

OpenFolders::~OpenFolders() {
  for (const auto& [name, folder] : folders_.All()) folder->End();
}

std::shared_ptr<TnxServerFolder> OpenFolders::Attach(const std::string& path,
                                                     TnxServerFolder::Attachment attachment,
                                                     bool ignore_share) {
  const std::string name = NameOfFolder(path);
  // Held to the end, so two threads that attach the same path can't both make a folder. Find
  // doesn't block on it, as the holder is this very thread.
  const auto hold = folders_.Take({name});
  auto folder = folders_.Find(name);
  // The folder on the disk is no longer the one that was opened. If the old one is inactive it is
  // closed and a new one is made below; if it is still in use, Find returns it again and the
  // database joins it.
  if (folder != nullptr && !folder->InPlace()) {
    folder->CloseReplacedTables();
    nxCheckErrorCode(CloseIfInactive(name));
    folder = folders_.Find(name);
  }
  if (folder == nullptr) {
    folder = TnxServerFolder::Make<TnxServerFolder>(engine_, manager_, path, settings_);
    // In the list before it is attached to, so when Attach throws, the folder stays open without
    // this database.
    folders_.Add(name, folder);
  }
  attachment.writes &= !folder->ReadOnly();
  folder->Attach(attachment, ignore_share);
  return folder;
}

auto OpenFolders::InactiveFolders() const -> std::vector<Inactive> {
  std::vector<Inactive> inactive;
  for (const auto& [name, folder] : folders_.All())
    if (const auto since = folder->InactiveSince()) inactive.push_back({*since, folder, name});
  return inactive;
}

auto OpenFolders::InactiveTables() const -> std::vector<Inactive> {
  std::vector<Inactive> inactive;
  for (const auto& [path, folder] : folders_.All()) {
    for (const auto& [name, table] : folder->Tables().All()) {
      const auto since = table->Users().UnusedSince();
      if (since && table->Scope() == TnxTableScope::tsPersistent && !table->InUse())
        inactive.push_back({*since, folder, name});
    }
  }
  return inactive;
}

// Closes the tables first. The end of the folder would close them too, but can't report a failure.
ErrorCode OpenFolders::CloseIfInactive(const std::string& name) {
  const auto folder = folders_.Find(name);
  // Not a failure: since the caller made its list, somebody may have closed the folder or attached
  // to it.
  if (folder == nullptr || !folder->InactiveSince()) return ErrorCode::kSuccess;
  try {
    for (const auto& [table_name, table] : folder->Tables().All()) {
      // Locks a table while the folder's name is locked. Code that waits for both must keep to
      // this order. If closing throws, the folder is neither ended nor removed, so it can be tried
      // again.
      const auto hold = folder->Tables().Take({table_name});
      folder->Tables().Close(table_name);
    }
  } catch (...) {
    return folder->asoConvertException();
  }
  // Ended before it is removed, while the caller's lock keeps others from finding it in between.
  folder->End();
  folders_.Remove(name);
  return ErrorCode::kSuccess;
}

ErrorCode OpenFolders::CloseInactiveFolders() {
  ErrorCode last_failure = ErrorCode::kSuccess;
  for (const Inactive& inactive : InactiveFolders()) {
    const auto hold = folders_.Take({inactive.name});
    // A failure doesn't stop the loop; the remaining folders still get their turn.
    if (const ErrorCode result = CloseIfInactive(inactive.name); result != ErrorCode::kSuccess)
      last_failure = result;
  }
  return last_failure;
}

ErrorCode OpenFolders::CloseInactiveTables() {
  for (const auto& [name, folder] : folders_.All())
    if (const ErrorCode result = folder->sfCloseInactiveTables(); result != ErrorCode::kSuccess)
      return result;
  return ErrorCode::kSuccess;
}

// A path that can't be resolved any more leads to a folder that CloseReplaced closes.
void OpenFolders::LetGo(std::string_view path) {
  IgnoreFailure([&] {
    const auto folder = folders_.Find(NameOfFolder(TnxServerFolder::Resolve(path)));
    // Only leaves a mark, as the folder may still be in use. CloseOldest acts on it.
    if (folder != nullptr) folder->close_when_unused = true;
  });
}

void OpenFolders::CloseOldest(Ticks now) {
  const auto close = [this](const Inactive& folder) {
    if (const auto hold = folders_.TryTake({folder.name})) (void)CloseIfInactive(folder.name);
  };
  // Each pass makes a new list, so what an earlier one closed no longer counts. With 18 inactive
  // folders, 3 of them marked, 15 remain, and none has to go for the sake of the limit of 16.
  for (const Inactive& inactive : InactiveFolders())
    if (inactive.folder->close_when_unused) close(inactive);
  for (const Inactive& inactive : Overdue(InactiveFolders(), kForFolders, now)) close(inactive);
  for (const Inactive& inactive : Overdue(InactiveTables(), kForTables, now)) {
    // Only the table is locked, not its folder, which may meanwhile have left the list. The shared
    // pointer in the entry keeps the object alive.
    if (const auto hold = inactive.folder->Tables().TryTake({inactive.name}))
      inactive.folder->CloseIfInactive(inactive.name, IdleUsers::kLeave);
  }
}

void OpenFolders::CloseReplaced() {
  for (const auto& open : folders_.All()) {
    const std::string& name = open.first;
    TnxServerFolder& folder = *open.second;
    const auto hold = folders_.TryTake({name});
    // The list is a copy, so another thread may have ended the folder before its name was locked
    // here.
    if (!hold || folder.Ended()) continue;
    // A folder whose mount has gone can't be looked at. It stays open, but keeps no other one open.
    IgnoreFailure([&] {
      folder.CloseReplacedTables();
      if (!folder.InPlace()) (void)CloseIfInactive(name);
    });
  }
}

void OpenFolders::CloseTablesForRecovery() {
  // Visits the folders in use as well, since a single table in them may be unused.
  for (const auto& [name, folder] : folders_.All())
    if (const auto hold = folders_.TryTake({name}); hold && !folder->Ended())
      folder->CloseTablesForRecovery();
}

}  // namespace nx
