#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/bytes.h"
#include "engine/base/open_mode.h"
#include "engine/storage/disk/block_types.h"

namespace nx {

// A failed call of the operating system; the message names the file and the system's reason.
class EnxBaseFileException : public EnxServerException {
 public:
  using EnxServerException::EnxServerException;
};

// The folder, one "/", the name.
std::string JoinPath(std::string_view folder, std::string_view name);
// The path without its last name: ends with "/", or is empty.
std::string FolderOf(const std::string& path);
// The last name of the path.
inline std::string_view NameOf(std::string_view path) { return path.substr(path.rfind('/') + 1); }

// An open file: positioned reads and writes, and nothing that depends on a current position.
//
// Reads and writes may run on several threads at once. Everything throws EnxBaseFileException:
// kReadFailure, kWriteFailure, or kTableFull where a file can't grow to the size asked for. What
// was written is in the file for every reader at once, but survives a power cut only after Sync.
class File {
 public:
  // Syncs unsynced writes and closes. A caller that must know whether that went well calls Close
  // first.
  virtual ~File() = default;

  // Returns how much was there, less than asked for only at the end of the file.
  virtual size_t ReadAt(uint64_t offset, MutableBytes to) = 0;
  // Writes the pieces one behind the other, all of them or throws.
  virtual void WriteAt(uint64_t offset, std::span<const Bytes> pieces) = 0;
  // Data and size are durable when it returns. When it throws, the system may have forgotten any
  // write since the last good Sync, and a later one vouches only for what was written again.
  virtual void Sync() = 0;
  // A Sync will follow: the disk may begin, so that it works for several files at once.
  virtual void ExpectSync() noexcept {}
  [[nodiscard]] virtual uint64_t Size() = 0;
  virtual void SetSize(uint64_t size) = 0;
  // Grows the file and takes the disk space for it, so that later writes can't fail for lack of it.
  // A file that is that long already stays as it is, and so does one that can't grow.
  virtual void Allocate(uint64_t size) = 0;
  // Gives the disk space of a range back where the file system can do that. Its content is void.
  virtual void ReleaseSpace(uint64_t offset, uint64_t size) noexcept = 0;
  virtual void Close() = 0;

  // False once somebody has removed, moved or replaced the file that this path led to.
  [[nodiscard]] virtual bool HasName(const std::string& path) = 0;
  // False also once somebody has written into the file beside us, as by copying another over it. It
  // may go unnoticed when we have written since the last Sync.
  [[nodiscard]] virtual bool IsUntouched(const std::string& path) { return HasName(path); }
  // How the file was opened. A file that may not be written is always opened with omReadOnly.
  [[nodiscard]] virtual TnxOpenMode Mode() const = 0;

  void WriteAt(uint64_t offset, Bytes bytes) { WriteAt(offset, std::span(&bytes, 1)); }
};

// Throws kReadFailure where the file ends too early; its name is for the message.
void ReadFileExactAt(File& file, std::string_view name, uint64_t offset, MutableBytes to);

// What the engine asks of the system's folders. The process has one object of this kind. Tests
// replace it by one that records every step and can simulate a power cut after any of them.
//
// Paths are absolute Linux paths in UTF-8. Every operation finds a name without regard to case, the
// exact one first; FindName says how the disk spells it. Names of files appear and vanish durably
// only with SyncFolder. Any thread may call.
class FileSystem {
 public:
  static FileSystem& Instance();
  // Replaces the instance; nullptr stands for the operating system's own file system. Returns the
  // old instance.
  static FileSystem* Replace(FileSystem* other);

  virtual ~FileSystem() = default;

  struct OpenOptions {
    TnxOpenMode mode = TnxOpenMode::omReadWrite;
    TnxShareMode share = TnxShareMode::smExclusive;
    bool create = false;         // anew: an existing file is refused
    bool write_through = false;  // every write is durable when it returns
    bool temporary = false;      // has no name any more once it is open, and vanishes when closed
  };
  // Throws kCannotAccessFile, also for a file that is open elsewhere and not shared, be it in this
  // process or in another. A new file that root makes belongs to the owner of its folder.
  virtual std::unique_ptr<File> Open(const std::string& path, const OpenOptions& options) = 0;

  virtual void DeleteFileOrRaise(const std::string& path) = 0;
  // Refuses to replace another file.
  virtual void RenameFileOrRaise(const std::string& from, const std::string& to) = 0;
  // Like RenameFileOrRaise, for a name that no file has, in upper or lower case. Spares the search
  // through its folder.
  virtual void RenameToUniqueName(const std::string& from, const std::string& to) {
    RenameFileOrRaise(from, to);
  }
  // Like RenameFileOrRaise, but replaces an existing target in the same step. Whoever may use the
  // target may use the new file, as far as this process can arrange that.
  virtual void ReplaceFileOrRaise(const std::string& from, const std::string& to) = 0;
  // Makes the folder and all missing ones above it; an existing folder is left alone. Throws
  // kCannotAccessDirectory.
  virtual void CreateFolder(const std::string& folder) = 0;
  virtual void SyncFolder(const std::string& folder) = 0;

  [[nodiscard]] virtual bool FolderExists(const std::string& folder) = 0;
  // The names of the files in a folder, in no order; folders are left out.
  virtual std::vector<std::string> ListFiles(const std::string& folder) = 0;
  // The existing spelling of a path that may differ in case, part by part; nothing when there is no
  // such file. Two files whose names differ only in case: the exact one, else the first in byte
  // order.
  virtual std::optional<std::string> FindName(const std::string& path) = 0;
  struct FileStatus {
    uint64_t size;
    std::chrono::sys_seconds modified;
  };
  // Nothing when there is no such file.
  virtual std::optional<FileStatus> Status(const std::string& path) = 0;
  // The one name of a folder by which folders are compared: without links, "." and "..", with "/"
  // at the end.
  virtual std::string CanonicalFolder(const std::string& folder) = 0;

  // In bytes; 0 when the volume can't be asked.
  [[nodiscard]] virtual uint64_t FreeSpace(const std::string& folder) = 0;
  [[nodiscard]] virtual uint64_t MaxFileSize(const std::string& folder) = 0;
};

}  // namespace nx
