#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "engine/storage/disk/file_system.h"

namespace nx {

// Lets chosen calls fail that open, find or read files, as in a short disturbance of the system.
// Passes all other calls on to the file system that it replaces. Outlives the files that are opened
// through it.
//
// What changes the disk isn't counted: RecordingFileSystem has numbers of its own for that, since a
// power cut leaves the same disk before and behind a look.
class FailingLooks final : public FileSystem {
 public:
  FailingLooks();
  ~FailingLooks() override;
  FailingLooks(const FailingLooks&) = delete;
  FailingLooks& operator=(const FailingLooks&) = delete;

  // The number of the next look.
  [[nodiscard]] size_t Looks() const { return looks_; }
  // Lets `count` looks fail, beginning with the look `first`.
  void Fail(size_t first, size_t count = 1);

  std::unique_ptr<File> Open(const std::string& path, const OpenOptions& options) override;
  void DeleteFileOrRaise(const std::string& path) override;
  void RenameFileOrRaise(const std::string& from, const std::string& to) override;
  void ReplaceFileOrRaise(const std::string& from, const std::string& to) override;
  void CreateFolder(const std::string& folder) override;
  void SyncFolder(const std::string& folder) override;
  bool FolderExists(const std::string& folder) override;
  std::vector<std::string> ListFiles(const std::string& folder) override;
  std::optional<std::string> FindName(const std::string& path) override;
  std::optional<FileStatus> Status(const std::string& path) override;
  std::string CanonicalFolder(const std::string& folder) override;
  uint64_t FreeSpace(const std::string& folder) override;
  uint64_t MaxFileSize(const std::string& folder) override;

 private:
  class OpenFile;

  void Look(const std::string& path, ErrorCode code = ErrorCode::kCannotAccessFile);

  FileSystem& real_ = Instance();
  FileSystem* const replaced_;
  std::atomic<size_t> looks_ = 0;
  std::atomic<size_t> first_ = SIZE_MAX;
  std::atomic<size_t> count_ = 0;
};

}  // namespace nx
