#include "engine/storage/disk/missing_names.h"

#include <chrono>
#include <cstddef>

namespace nx {
namespace {

using std::chrono::nanoseconds;
using std::chrono::seconds;

constexpr size_t kMostNames = 1000;

// Unlike the time of the last write, nobody can set this one back.
nanoseconds ChangeTime(const struct stat& folder) {
  return seconds(folder.st_ctim.tv_sec) + nanoseconds(folder.st_ctim.tv_nsec);
}

}  // namespace

bool MissingNames::ShowsNextChange(const struct stat& folder) {
  // Some file systems only keep whole seconds, or every other one.
  const nanoseconds tick =
      folder.st_ctim.tv_nsec == 0 ? seconds(2) : nanoseconds(std::chrono::milliseconds(50));
  const nanoseconds now = std::chrono::system_clock::now().time_since_epoch();
  return now - ChangeTime(folder) > tick;
}

bool MissingNames::Has(const std::string& path, const struct stat& folder) {
  const std::lock_guard lock(mutex_);
  const auto known = folders_.find(path);
  return known != folders_.end() && known->second.st_dev == folder.st_dev &&
         known->second.st_ino == folder.st_ino && ChangeTime(known->second) == ChangeTime(folder);
}

void MissingNames::Add(const std::string& path, const struct stat& folder) {
  const std::lock_guard lock(mutex_);
  if (folders_.size() >= kMostNames) folders_.clear();
  folders_.insert_or_assign(path, folder);
}

}  // namespace nx
