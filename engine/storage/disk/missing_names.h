#pragma once

#include <sys/stat.h>

#include <mutex>
#include <string>
#include <unordered_map>

namespace nx {

// Names that no entry of their folder has, in any spelling. Only the whole folder shows that, and
// each query that names a view asks whether there is a table of that name.
//
// What is known of a folder lasts until anything in it changes. Any thread may call.
class MissingNames {
 public:
  // False if the folder has changed so lately that its next change may get the same time. The
  // clock for files ticks slowly.
  static bool ShowsNextChange(const struct stat& folder);

  // `folder` is the present status of the folder that `path` is in.
  bool Has(const std::string& path, const struct stat& folder);
  // `folder` is its status from before it was read, and showed the next change then.
  void Add(const std::string& path, const struct stat& folder);

 private:
  std::mutex mutex_;
  std::unordered_map<std::string, struct stat> folders_;  // by path; guarded by mutex_
};

}  // namespace nx
