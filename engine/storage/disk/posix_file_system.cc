#include <dirent.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/uio.h>
#include <sys/vfs.h>
#include <unicode/uchar.h>
#include <unicode/utf8.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <limits>
#include <mutex>
#include <system_error>
#include <utility>

#include "engine/storage/disk/file_fault.h"
#include "engine/storage/disk/missing_names.h"

namespace nx {
namespace {

namespace fs = std::filesystem;

// Repeats a call that a signal interrupted.
template <typename Call>
auto Complete(Call call) {
  for (;;) {
    const auto result = call();
    if (result != -1 || errno != EINTR) return result;
  }
}

class Descriptor {
 public:
  explicit Descriptor(int number) : number_(number) {}
  Descriptor(Descriptor&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
  Descriptor& operator=(Descriptor&&) = delete;
  ~Descriptor() {
    if (number_ != -1) close(number_);
  }

  [[nodiscard]] int Get() const { return number_; }
  // False when the system reports a failure; the descriptor is gone in any case.
  bool Close() { return close(std::exchange(number_, -1)) == 0 || errno == EINTR; }

 private:
  int number_;
};

// Share modes are kept as locks on four bytes far behind the end of any file, each of which stands
// for something that an open file does: read, write, forbid others to read, forbid others to write.
// The locks belong to the open file, so two opens of one process are kept apart like those of two
// processes, and they vanish with it.
//
// Each open locks first and looks for others then, so of two that don't agree and come at the same
// moment both may be refused. Returns 0 or the reason, EBUSY for a conflict with others.
int Share(int descriptor, TnxOpenMode mode, TnxShareMode share) {
  constexpr uint32_t kReads = 1;
  constexpr uint32_t kWrites = 2;
  constexpr uint32_t kForbidsReading = 4;
  constexpr uint32_t kForbidsWriting = 8;
  constexpr off_t kFirstByte = std::numeric_limits<off_t>::max() - 8;

  const uint32_t does = (mode != TnxOpenMode::omWriteOnly ? kReads : 0) |
                        (mode != TnxOpenMode::omReadOnly ? kWrites : 0) |
                        (share == TnxShareMode::smExclusive ? kForbidsReading : 0) |
                        (share != TnxShareMode::smShared ? kForbidsWriting : 0);
  const uint32_t against = does / kForbidsReading | (does & (kReads | kWrites)) * kForbidsReading;

  const auto lock = [&](int command, short type, int byte) {
    struct flock what {};
    what.l_type = type;
    what.l_whence = SEEK_SET;
    what.l_start = kFirstByte + byte;
    what.l_len = 1;
    if (Complete([&] { return fcntl(descriptor, command, &what); }) == -1)
      return errno == EAGAIN || errno == EACCES ? EBUSY : errno;
    return command == F_OFD_SETLK || what.l_type == F_UNLCK ? 0 : EBUSY;
  };
  int error = 0;
  for (int byte = 0; byte < 4 && error == 0; ++byte)
    if ((does >> byte & 1) != 0) error = lock(F_OFD_SETLK, F_RDLCK, byte);
  for (int byte = 0; byte < 4 && error == 0; ++byte)
    if ((against >> byte & 1) != 0) error = lock(F_OFD_GETLK, F_WRLCK, byte);
  return error;
}

class PosixFile final : public File {
 public:
  PosixFile(std::string path, Descriptor descriptor, TnxOpenMode mode, bool needs_sync)
      : path_(std::move(path)),
        descriptor_(std::move(descriptor)),
        mode_(mode),
        needs_sync_(needs_sync),
        last_change_(LastChange()) {}

  ~PosixFile() override {
    IgnoreFailure([this] { Close(); });  // who needs to know its result calls Close himself
  }

  size_t ReadAt(uint64_t offset, MutableBytes to) override {
    size_t filled = 0;
    while (filled < to.size()) {
      const ssize_t count = Complete([&] {
        return pread(descriptor_.Get(), to.data() + filled, to.size() - filled,
                     static_cast<off_t>(offset + filled));
      });
      if (count == -1) Raise(ErrorCode::kReadFailure, "Error when reading from file");
      if (count == 0) break;
      filled += static_cast<size_t>(count);
    }
    return filled;
  }

  void WriteAt(uint64_t offset, std::span<const Bytes> pieces) override {
    const OwnChange change(*this);
    std::array<iovec, 256> vectors;
    size_t done = 0;  // of the first piece
    while (!pieces.empty()) {
      const size_t count = std::min(pieces.size(), vectors.size());
      for (size_t i = 0; i < count; ++i) {
        const Bytes rest = pieces[i].subspan(i == 0 ? done : 0);
        vectors[i] = {const_cast<std::byte*>(rest.data()), rest.size()};
      }
      const ssize_t written = Complete([&] {
        return pwritev(descriptor_.Get(), vectors.data(), static_cast<int>(count),
                       static_cast<off_t>(offset));
      });
      if (written == -1) RaiseWrite("Error when writing to file");
      offset += static_cast<size_t>(written);
      done += static_cast<size_t>(written);
      for (; !pieces.empty() && done >= pieces.front().size(); pieces = pieces.subspan(1))
        done -= pieces.front().size();
    }
  }

  void Sync() override {
    std::unique_lock lock(mutex_);
    const uint64_t changes = changes_;
    const bool quiet = running_changes_ == 0;
    lock.unlock();
    if (Complete([&] { return fdatasync(descriptor_.Get()); }) == -1)
      Raise(ErrorCode::kWriteFailure, "Error when flushing file");
    lock.lock();
    if (!quiet || changes_ != changes) return;  // the sync may have missed something
    synced_changes_ = changes;
    last_change_ = LastChange();
  }

  void ExpectSync() noexcept override {
    sync_file_range(descriptor_.Get(), 0, 0, SYNC_FILE_RANGE_WRITE);
  }

  uint64_t Size() override { return static_cast<uint64_t>(Status().st_size); }

  void SetSize(uint64_t size) override {
    const OwnChange change(*this);
    if (Complete([&] { return ftruncate(descriptor_.Get(), static_cast<off_t>(size)); }) == -1)
      RaiseWrite("Error when setting end-of-file");
  }

  void Allocate(uint64_t size) override {
    const uint64_t old_size = Size();
    if (size <= old_size) return;
    const OwnChange change(*this);
    // Writes zeros where the file system can't promise space.
    const int error = Complete([&] {
      const int failure = posix_fallocate(descriptor_.Get(), static_cast<off_t>(old_size),
                                          static_cast<off_t>(size - old_size));
      errno = failure;
      return failure == EINTR ? -1 : failure;
    });
    if (error != 0) {
      (void)!ftruncate(descriptor_.Get(), static_cast<off_t>(old_size));
      errno = error;
      RaiseWrite("Error when setting end-of-file");
    }
  }

  void ReleaseSpace(uint64_t offset, uint64_t size) noexcept override {
    fallocate(descriptor_.Get(), FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE,
              static_cast<off_t>(offset), static_cast<off_t>(size));
  }

  void Close() override {
    if (descriptor_.Get() == -1) return;
    const bool synced =
        !needs_sync_ || synced_changes_ == changes_ || fdatasync(descriptor_.Get()) == 0;
    const int sync_error = errno;
    const bool closed = descriptor_.Close();
    if (!closed) Raise(ErrorCode::kFileNotClosed, "File could not be closed");
    errno = sync_error;
    if (!synced) Raise(ErrorCode::kWriteFailure, "Error when flushing file");
  }

  bool HasName(const std::string& path) override { return EntryAt(path).has_value(); }
  bool IsUntouched(const std::string& path) override {
    std::unique_lock lock(mutex_);
    const int64_t known = last_change_;
    const uint64_t changes = changes_;
    lock.unlock();
    const std::optional<struct stat> entry = EntryAt(path);
    if (!entry || known == kUnknown || TimeOfChange(*entry) == known) return entry.has_value();
    lock.lock();
    return changes_ != changes;  // we have changed it ourselves meanwhile
  }
  [[nodiscard]] TnxOpenMode Mode() const override { return mode_; }

 private:
  static constexpr int64_t kUnknown = -1;

  // In nanoseconds. It moves with every write, and can't be set to an earlier time.
  static int64_t TimeOfChange(const struct stat& status) {
    return status.st_ctim.tv_sec * int64_t{1'000'000'000} + status.st_ctim.tv_nsec;
  }
  [[nodiscard]] int64_t LastChange() const noexcept {
    struct stat status;
    return fstat(descriptor_.Get(), &status) == 0 ? TimeOfChange(status) : kUnknown;
  }
  // Stands for one of our own changes while it runs. The time of change moves as soon as the change
  // begins, and also when it fails.
  class OwnChange {
   public:
    explicit OwnChange(PosixFile& file) : file_(file) {
      const std::lock_guard lock(file_.mutex_);
      ++file_.changes_;
      ++file_.running_changes_;
      file_.last_change_ = kUnknown;
    }
    ~OwnChange() {
      const std::lock_guard lock(file_.mutex_);
      --file_.running_changes_;
    }
    OwnChange(const OwnChange&) = delete;
    OwnChange& operator=(const OwnChange&) = delete;

   private:
    PosixFile& file_;
  };
  // The status of the file at this path; nothing if it is another file.
  std::optional<struct stat> EntryAt(const std::string& path);

  [[nodiscard]] struct stat Status() const {
    struct stat status;
    if (fstat(descriptor_.Get(), &status) == -1)
      Raise(ErrorCode::kReadFailure, "Error when reading the size of file");
    return status;
  }
  [[noreturn]] void Raise(ErrorCode code, std::string_view failure) const {
    throw FileError(code, failure, path_, errno);
  }
  [[noreturn]] void RaiseWrite(std::string_view failure) const {
    // A file that may not be written was opened for reading. The system now blames the descriptor.
    if (mode_ == TnxOpenMode::omReadOnly) errno = EACCES;
    Raise(errno == EFBIG ? ErrorCode::kTableFull : ErrorCode::kWriteFailure, failure);
  }

  const std::string path_;
  Descriptor descriptor_;
  const TnxOpenMode mode_;
  const bool needs_sync_;
  std::mutex mutex_;      // guards the next four
  uint64_t changes_ = 0;  // of our own, counted as they begin
  uint64_t synced_changes_ = 0;
  uint32_t running_changes_ = 0;
  // The file's time of change after our own last change. kUnknown from the beginning of a change to
  // the next sync that covers it.
  int64_t last_change_;
  // Identify the file once somebody has asked for its name. The inode is set last.
  std::atomic<dev_t> device_ = 0;
  std::atomic<ino_t> inode_ = 0;
};

// Case is folded for each character alone, so that "ss" isn't "ß". What isn't UTF-8 equals only
// itself.
bool SameName(std::string_view a, std::string_view b) {
  size_t i = 0;
  size_t j = 0;
  while (i < a.size() && j < b.size()) {
    UChar32 c;
    UChar32 d;
    U8_NEXT(a.data(), i, a.size(), c);
    U8_NEXT(b.data(), j, b.size(), d);
    if (c < 0 || d < 0) return a == b;
    if (c != d && u_foldCase(c, U_FOLD_CASE_DEFAULT) != u_foldCase(d, U_FOLD_CASE_DEFAULT))
      return false;
  }
  return i == a.size() && j == b.size();
}

[[noreturn]] void RaiseNotLookedFor(const fs::path& path, int error) {
  throw FileError(ErrorCode::kCannotAccessFile, "File could not be looked for", path.native(),
                  error);
}

// Nothing when there is no such file or folder.
std::optional<struct stat> Look(const std::string& path) {
  struct stat status;
  if (stat(path.c_str(), &status) == 0) return status;
  if (FaultOf(errno) != FileFault::kAbsent) RaiseNotLookedFor(path, errno);
  return std::nullopt;
}

// Follows links.
bool IsFile(const std::string& path) {
  const std::optional<struct stat> status = Look(path);
  return status && S_ISREG(status->st_mode);
}

// Visits the entries of a folder, "." and ".." among them. Returns 0, or the reason why there may
// be more. std::filesystem would end the process when there is no memory for the next entry.
template <typename Visit>
int ForEachEntry(const std::string& folder, Visit visit) {
  const std::unique_ptr<DIR, int (*)(DIR*)> entries(opendir(folder.c_str()), closedir);
  if (entries == nullptr) return errno;
  for (;;) {
    errno = 0;
    const dirent* const entry = readdir(entries.get());
    if (entry == nullptr) return errno;
    visit(*entry);
  }
}

// Looks for an entry of the folder: first for exactly this name, then without regard to case. Of
// several such entries, returns the first in byte order.
std::optional<std::string> FindEntry(const fs::path& folder, const std::string& name) {
  if (Look(folder / name)) return name;
  static MissingNames missing;
  std::optional<struct stat> unchanged = Look(folder);
  if (unchanged && missing.Has(folder / name, *unchanged)) return std::nullopt;
  if (unchanged && !MissingNames::ShowsNextChange(*unchanged)) unchanged.reset();
  std::optional<std::string> found;
  const int error = ForEachEntry(folder, [&](const dirent& entry) {
    const std::string_view candidate = entry.d_name;
    if (SameName(candidate, name) && (!found || candidate < *found)) found = candidate;
  });
  if (error != 0 && FaultOf(error) != FileFault::kAbsent) RaiseNotLookedFor(folder / name, error);
  if (unchanged && !found) missing.Add(folder / name, *unchanged);
  return found;
}

struct Spelling {
  fs::path path;
  bool exists;
};

// The path as the disk spells it, as far as it exists.
Spelling Spell(const std::string& path) {
  if (Look(path)) return {path, true};
  Spelling spelling{{}, true};
  for (const fs::path& part : fs::path(path)) {
    std::optional<std::string> entry;
    if (spelling.exists) entry = FindEntry(spelling.path, part);
    spelling.exists = entry.has_value();
    spelling.path /= entry ? *entry : part.string();
  }
  return spelling;
}

std::optional<struct stat> PosixFile::EntryAt(const std::string& path) {
  if (inode_ == 0) {
    const struct stat own = Status();
    device_ = own.st_dev;
    inode_ = own.st_ino;
  }
  std::optional<struct stat> named = Look(path);
  if (!named) named = Look(Spell(path).path);
  if (named && (device_ != named->st_dev || inode_ != named->st_ino)) named.reset();
  return named;
}

// Some file systems don't know RENAME_NOREPLACE. There, this checks for the target before the
// renaming.
int RenameWithoutReplacing(const fs::path& source, const fs::path& target) {
  if (renameat2(AT_FDCWD, source.c_str(), AT_FDCWD, target.c_str(), RENAME_NOREPLACE) == 0)
    return 0;
  if (errno != EINVAL && errno != ENOSYS) return -1;
  if (access(target.c_str(), F_OK) != 0) return rename(source.c_str(), target.c_str());
  errno = EEXIST;
  return -1;
}

// Gives a file the owner and group of `like`, and its mode too if that is a file. Only root can
// give a file away; what the system refuses stays as it is.
void TakeAccess(int descriptor, const fs::path& like) {
  struct stat status;
  if (stat(like.c_str(), &status) == -1) return;
  if (fchown(descriptor, status.st_uid, status.st_gid) == -1)
    (void)!fchown(descriptor, -1, status.st_gid);
  if (S_ISREG(status.st_mode)) (void)!fchmod(descriptor, status.st_mode & ACCESSPERMS);
}

void Rename(const std::string& from, const std::string& to, bool replace) {
  const fs::path source = Spell(from).path;
  fs::path target = Spell(to).path;
  const bool only_spelling = target == source;
  if (replace && !only_spelling) {
    const Descriptor file(open(source.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    if (file.Get() != -1) TakeAccess(file.Get(), target);
  }
  if (only_spelling) target.replace_filename(fs::path(to).filename());
  const int result = replace || only_spelling ? rename(source.c_str(), target.c_str())
                                              : RenameWithoutReplacing(source, target);
  if (result == -1)
    throw nxCreateOSErrorException<EnxServerException>(
        errno, fmt::format("RenameFile (from \"{}\" to \"{}\")", from, to),
        ErrorCode::kFileRenameFailed);
}

// True if the file's mode lets nobody write to it. The system would let root do so all the same.
bool IsProtected(const fs::path& path) {
  constexpr mode_t kAnybodyWrites = S_IWUSR | S_IWGRP | S_IWOTH;
  const std::optional<struct stat> status = Look(path);
  return status && (status->st_mode & kAnybodyWrites) == 0;
}

class PosixFileSystem final : public FileSystem {
 public:
  // A program may be started without standard input, output or error. The next file that it opened
  // would take their numbers, and a table would get what is printed.
  PosixFileSystem() {
    int unused = 0;
    while (0 <= unused && unused <= STDERR_FILENO) unused = open("/dev/null", O_RDWR);
    if (unused != -1) close(unused);
  }

  std::unique_ptr<File> Open(const std::string& path, const OpenOptions& options) override {
    const auto fail = [&](int error) {
      return FileError(ErrorCode::kCannotAccessFile, "File could not be opened", path, error);
    };
    const Spelling spelling = Spell(path);
    if (options.create && spelling.exists) throw fail(EEXIST);
    TnxOpenMode mode = options.mode;
    // A file that is only written is opened for both: the share locks need it. A name that a client
    // gave may lead to a pipe, which nobody shall wait for.
    const auto open_as = [&] {
      const int flags = (mode == TnxOpenMode::omReadOnly ? O_RDONLY : O_RDWR) | O_CLOEXEC |
                        O_NONBLOCK | (options.create ? O_CREAT | O_EXCL : 0) |
                        (options.write_through ? O_DSYNC : 0);
      constexpr mode_t kOwnerAndGroup = S_IRUSR | S_IWUSR | S_IRGRP | S_IWGRP;
      return Complete([&] { return open(spelling.path.c_str(), flags, kOwnerAndGroup); });
    };
    if (!options.create && mode != TnxOpenMode::omReadOnly && IsProtected(spelling.path))
      mode = TnxOpenMode::omReadOnly;
    int opened = open_as();
    if (opened == -1 && !options.create && FaultOf(errno) == FileFault::kReadOnly &&
        std::exchange(mode, TnxOpenMode::omReadOnly) != TnxOpenMode::omReadOnly)
      opened = open_as();
    if (opened == -1) throw fail(errno);
    Descriptor descriptor(opened);
    // If root makes a file in somebody else's folder, the folder's owner must be able to use that
    // file later.
    if (options.create && geteuid() == 0) TakeAccess(descriptor.Get(), spelling.path.parent_path());
    const int error = options.temporary ? 0 : Share(descriptor.Get(), mode, options.share);
    if (options.temporary || (options.create && error != 0)) unlink(spelling.path.c_str());
    if (error != 0) throw fail(error);
    return std::make_unique<PosixFile>(path, std::move(descriptor), mode, !options.temporary);
  }

  void DeleteFileOrRaise(const std::string& path) override {
    if (unlink(Spell(path).path.c_str()) == -1)
      throw nxCreateOSErrorException<EnxServerException>(
          errno, fmt::format("DeleteFile (\"{}\")", path), ErrorCode::kFileDeleteFailed);
  }

  void RenameFileOrRaise(const std::string& from, const std::string& to) override {
    Rename(from, to, false);
  }

  void RenameToUniqueName(const std::string& from, const std::string& to) override {
    if (RenameWithoutReplacing(from, to) == -1) Rename(from, to, false);
  }

  void ReplaceFileOrRaise(const std::string& from, const std::string& to) override {
    Rename(from, to, true);
  }

  void CreateFolder(const std::string& folder) override {
    fs::path path;
    for (const fs::path& part : Spell(folder).path) {
      const fs::path parent = std::exchange(path, path / part);
      std::error_code error;
      if (fs::create_directory(path, error)) SyncFolder(parent);
      if (error)
        throw nxCreateOSErrorException<EnxServerException>(
            error.value(), fmt::format("CreateFolder (\"{}\")", folder),
            ErrorCode::kCannotAccessDirectory);
    }
  }

  void SyncFolder(const std::string& folder) override {
    const Descriptor descriptor(
        open(Spell(folder).path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    // Some file systems have nothing to sync here and say so with EINVAL.
    if (descriptor.Get() == -1 ||
        (Complete([&] { return fsync(descriptor.Get()); }) == -1 && errno != EINVAL))
      throw FileError(ErrorCode::kWriteFailure, "Error when flushing folder", folder, errno);
  }

  bool FolderExists(const std::string& folder) override {
    const Spelling spelling = Spell(folder);
    if (!spelling.exists) return false;
    const std::optional<struct stat> status = Look(spelling.path);
    return status && S_ISDIR(status->st_mode);
  }

  std::vector<std::string> ListFiles(const std::string& folder) override {
    const std::string path = Spell(folder).path;
    std::vector<std::string> names;
    const int error = ForEachEntry(path, [&](const dirent& entry) {
      const bool is_known = entry.d_type != DT_LNK && entry.d_type != DT_UNKNOWN;
      if (is_known ? entry.d_type == DT_REG : IsFile(JoinPath(path, entry.d_name)))
        names.emplace_back(entry.d_name);
    });
    if (error != 0)
      throw nxCreateOSErrorException<EnxServerException>(
          error, fmt::format("ListFiles (\"{}\")", folder), ErrorCode::kCannotAccessDirectory);
    return names;
  }

  std::optional<std::string> FindName(const std::string& path) override {
    Spelling spelling = Spell(path);
    if (!spelling.exists) return std::nullopt;
    return spelling.path;
  }

  std::optional<FileStatus> Status(const std::string& path) override {
    const std::optional<struct stat> status = Look(Spell(path).path);
    if (!status || !S_ISREG(status->st_mode)) return std::nullopt;
    return FileStatus{static_cast<uint64_t>(status->st_size),
                      std::chrono::sys_seconds(std::chrono::seconds(status->st_mtime))};
  }

  std::string CanonicalFolder(const std::string& folder) override {
    std::error_code error;
    const fs::path canonical = fs::weakly_canonical(Spell(folder).path, error);
    if (error) RaiseNotLookedFor(folder, error.value());
    return canonical / "";
  }

  uint64_t FreeSpace(const std::string& folder) override {
    std::error_code error;
    const fs::space_info space = fs::space(Spell(folder).path, error);
    return error ? 0 : space.available;
  }

  uint64_t MaxFileSize(const std::string& folder) override {
    struct statfs volume;
    if (statfs(Spell(folder).path.c_str(), &volume) == -1) {
      if (FaultOf(errno) == FileFault::kAbsent) return 0;
      throw FileError(ErrorCode::kCannotAccessFile, "Volume could not be asked", folder, errno);
    }
    switch (volume.f_type) {
      case MSDOS_SUPER_MAGIC:
        return 0xFFFFFFFE;
      case ISOFS_SUPER_MAGIC:
        return 0;
      default:
        return std::numeric_limits<int64_t>::max();
    }
  }
};

std::atomic<FileSystem*> replacement = nullptr;

}  // namespace

FileSystem& FileSystem::Instance() {
  static PosixFileSystem system;
  FileSystem* const other = replacement;
  return other != nullptr ? *other : system;
}

FileSystem* FileSystem::Replace(FileSystem* other) { return replacement.exchange(other); }

}  // namespace nx
