#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "engine/base/text.h"
#include "engine/storage/disk/file_system.h"

namespace nx {

// An empty folder on the real disk that vanishes with its content.
class TestFolder {
 public:
  TestFolder();
  ~TestFolder();
  TestFolder(const TestFolder&) = delete;
  TestFolder& operator=(const TestFolder&) = delete;

  [[nodiscard]] std::string operator/(std::string_view name) const { return JoinPath(path_, name); }

 private:
  std::string path_;
};

// What a disk holds, by path. A path that ends with "/" is a folder. Only ASCII letters are found
// in either case.
using Disk = std::map<std::string, std::vector<std::byte>, LessIgnoringAsciiCase>;

// Keeps files in memory, records every step that changes them, and shows the disk as a power cut at
// any of these steps would leave it. It stands in for the system's own while it lives.
//
// The disk is as unkind as the contract of FileSystem allows: only what was synced is certain, and
// names are certain only with their folder.
class RecordingFileSystem final : public FileSystem {
 public:
  explicit RecordingFileSystem(Disk disk);
  // As the next process finds the files when this one is killed right before the step of this
  // number: everything written shows, but a power cut may still take what wasn't synced.
  RecordingFileSystem(const RecordingFileSystem& killed, size_t step);
  ~RecordingFileSystem() override;
  RecordingFileSystem(const RecordingFileSystem&) = delete;
  RecordingFileSystem& operator=(const RecordingFileSystem&) = delete;

  // The number of the next step. Writes, syncs, changes of size, creations, renamings, removals and
  // syncs of folders are steps.
  [[nodiscard]] size_t Steps() const;
  // How many of them were syncs, of files or folders.
  [[nodiscard]] size_t Syncs() const;

  // The step of this number fails, a write in the middle of its bytes. `ever_after`: so does every
  // later one.
  void FailStep(size_t number, bool ever_after = false);
  // Lets `count` steps fail, beginning with the step `first`. Later steps succeed again.
  void FailSteps(size_t first, size_t count);
  // From now on a failed sync makes a file show what it held at its last good one.
  void ForgetWhatIsNotSynced() { forgets_ = true; }
  // From now on a failed step throws std::bad_alloc, as if memory for its error were missing.
  void FailWithoutMemory() { has_memory_ = false; }
  // As "cp" does it: whoever has the file open goes on with the new content.
  void CopyOver(const std::string& path, std::vector<std::byte> content);

  // What becomes of steps that weren't synced. kTorn keeps any subset of them and of the sectors of
  // 512 bytes of each write; the seed chooses it.
  enum class Unsynced { kKept, kLost, kTorn };
  // The disk after a power cut right before the step of this number.
  [[nodiscard]] Disk CutPower(size_t step, Unsynced unsynced, uint64_t seed = 0) const;
  // The disk as running programs see it.
  [[nodiscard]] Disk Now() const { return CutPower(Steps(), Unsynced::kKept); }

  std::unique_ptr<File> Open(const std::string& path, const OpenOptions& options) override;
  void DeleteFileOrRaise(const std::string& path) override;
  void RenameFileOrRaise(const std::string& from, const std::string& to) override;
  void ReplaceFileOrRaise(const std::string& from, const std::string& to) override;
  void CreateFolder(const std::string& folder) override;
  void SyncFolder(const std::string& folder) override;
  bool FolderExists(const std::string& folder) override;
  std::vector<std::string> ListFiles(const std::string& folder) override;
  std::optional<std::string> FindName(const std::string& path) override;
  // Its clock counts the steps as seconds.
  std::optional<FileStatus> Status(const std::string& path) override;
  std::string CanonicalFolder(const std::string& folder) override;
  uint64_t FreeSpace(const std::string& folder) override;
  uint64_t MaxFileSize(const std::string& folder) override;

 private:
  class OpenFile;
  using FileNumber = size_t;
  using Content = std::vector<std::byte>;

  // Files keep their number whatever happens to their names.
  struct State {
    std::map<std::string, FileNumber, LessIgnoringAsciiCase> names;
    std::vector<Content> files;
  };

  struct Step {
    enum Kind {
      kNothing,
      kWrite,
      kSize,
      kSync,
      kFailedSync,
      kCreate,
      kRemove,
      kRename,
      kSyncFolder
    };
    Kind kind = kNothing;
    FileNumber file = 0;
    uint64_t offset = 0;  // of a write, or the new size
    Content bytes{};
    std::string path{};
    std::string new_path{};

    void ApplyTo(State& state) const;
  };

  // Does the step and records it, or throws when it was chosen to fail.
  void Do(Step step);
  void Forget(FileNumber file);
  [[nodiscard]] std::vector<bool> CertainSteps(size_t cut) const;

  mutable std::recursive_mutex mutex_;  // guards everything below
  State at_start_;
  State now_;
  std::vector<std::vector<const OpenFile*>> open_;  // by file number
  std::vector<std::string> folders_;
  std::vector<Step> steps_;
  size_t failing_step_ = SIZE_MAX;
  size_t failing_steps_ = 0;
  bool forgets_ = false;
  bool has_memory_ = true;
  FileSystem* outer_;
};

}  // namespace nx
