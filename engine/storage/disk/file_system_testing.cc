#include "engine/storage/disk/file_system_testing.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <filesystem>
#include <new>
#include <random>
#include <set>
#include <utility>

#include "engine/storage/disk/file_fault.h"

namespace nx {
namespace {

constexpr size_t kSector = 512;

// True if each of the two opens allows what the other one does.
bool Agree(const FileSystem::OpenOptions& a, const FileSystem::OpenOptions& b) {
  const auto allows = [](TnxShareMode share, TnxOpenMode mode) {
    return share == TnxShareMode::smShared ||
           (share == TnxShareMode::smShareRead && mode == TnxOpenMode::omReadOnly);
  };
  return allows(a.share, b.mode) && allows(b.share, a.mode);
}

}  // namespace

TestFolder::TestFolder() {
  path_ = JoinPath(std::filesystem::temp_directory_path().string(), "engine_XXXXXX");
  if (mkdtemp(path_.data()) == nullptr) nxRaiseLastOSError(errno, path_);
}

TestFolder::~TestFolder() { std::filesystem::remove_all(path_); }

class RecordingFileSystem::OpenFile final : public File {
 public:
  OpenFile(RecordingFileSystem& system, FileNumber number, const OpenOptions& options)
      : system_(system), number_(number), options_(options) {
    system_.open_[number_].push_back(this);
  }

  ~OpenFile() override {
    IgnoreFailure([this] { Close(); });  // who needs to know its result calls Close himself
  }

  size_t ReadAt(uint64_t offset, MutableBytes to) override {
    const std::lock_guard lock(system_.mutex_);
    const Content& content = system_.now_.files[number_];
    if (offset >= content.size()) return 0;
    const Bytes rest = Bytes(content).subspan(offset);
    const size_t count = std::min(rest.size(), to.size());
    std::copy_n(rest.begin(), count, to.begin());
    return count;
  }

  void WriteAt(uint64_t offset, std::span<const Bytes> pieces) override {
    Step step{.kind = Step::kWrite, .file = number_, .offset = offset};
    for (const Bytes piece : pieces)
      step.bytes.insert(step.bytes.end(), piece.begin(), piece.end());
    Change(std::move(step));
  }

  void Sync() override {
    system_.Do({.kind = Step::kSync, .file = number_});
    unsynced_ = false;
  }

  uint64_t Size() override {
    const std::lock_guard lock(system_.mutex_);
    return system_.now_.files[number_].size();
  }

  void SetSize(uint64_t size) override {
    Change({.kind = Step::kSize, .file = number_, .offset = size});
  }

  void Allocate(uint64_t size) override {
    if (size > Size()) SetSize(size);
  }

  void ReleaseSpace(uint64_t, uint64_t) noexcept override {}

  void Close() override {
    const std::lock_guard lock(system_.mutex_);
    if (std::erase(system_.open_[number_], this) > 0 && unsynced_ && !options_.temporary) Sync();
  }

  bool HasName(const std::string& path) override {
    const std::lock_guard lock(system_.mutex_);
    const auto found = system_.now_.names.find(path);
    return found != system_.now_.names.end() && found->second == number_;
  }

  [[nodiscard]] TnxOpenMode Mode() const override { return options_.mode; }

  const OpenOptions& Options() const { return options_; }

 private:
  void Change(Step step) {
    if (options_.mode == TnxOpenMode::omReadOnly)
      throw EnxBaseFileException(ErrorCode::kWriteFailure, "The file is open for reading only");
    unsynced_ = true;
    system_.Do(std::move(step));
    if (options_.write_through) Sync();
  }

  RecordingFileSystem& system_;
  const FileNumber number_;
  const OpenOptions options_;
  std::atomic<bool> unsynced_ = false;
};

RecordingFileSystem::RecordingFileSystem(Disk disk) : outer_(Replace(this)) {
  for (auto& [path, content] : disk) {
    if (path.ends_with('/')) {
      folders_.push_back(path);
    } else {
      at_start_.names[path] = at_start_.files.size();
      at_start_.files.push_back(std::move(content));
    }
  }
  now_ = at_start_;
  open_.resize(now_.files.size());
}

RecordingFileSystem::RecordingFileSystem(const RecordingFileSystem& killed, size_t step)
    : at_start_(killed.at_start_),
      now_(killed.at_start_),
      open_(killed.open_.size()),
      folders_(killed.folders_),
      steps_(killed.steps_.begin(), killed.steps_.begin() + static_cast<ptrdiff_t>(step)),
      outer_(Replace(this)) {
  now_.files.resize(killed.now_.files.size());
  for (const Step& done : steps_) done.ApplyTo(now_);
}

RecordingFileSystem::~RecordingFileSystem() { Replace(outer_); }

size_t RecordingFileSystem::Steps() const {
  const std::lock_guard lock(mutex_);
  return steps_.size();
}

size_t RecordingFileSystem::Syncs() const {
  const std::lock_guard lock(mutex_);
  return static_cast<size_t>(std::ranges::count_if(steps_, [](const Step& step) {
    return step.kind == Step::kSync || step.kind == Step::kSyncFolder;
  }));
}

void RecordingFileSystem::FailStep(size_t number, bool ever_after) {
  FailSteps(number, ever_after ? SIZE_MAX : 1);
}

void RecordingFileSystem::FailSteps(size_t first, size_t count) {
  const std::lock_guard lock(mutex_);
  failing_step_ = first;
  failing_steps_ = count;
}

void RecordingFileSystem::CopyOver(const std::string& path, std::vector<std::byte> content) {
  const std::lock_guard lock(mutex_);
  const FileNumber file = now_.names.at(path);
  Do({.kind = Step::kSize, .file = file});
  Do({.kind = Step::kWrite, .file = file, .bytes = std::move(content)});
  Do({.kind = Step::kSync, .file = file});
}

void RecordingFileSystem::Step::ApplyTo(State& state) const {
  switch (kind) {
    case kWrite: {
      Content& content = state.files[file];
      content.resize(std::max(content.size(), offset + bytes.size()));
      std::copy(bytes.begin(), bytes.end(), content.begin() + static_cast<ptrdiff_t>(offset));
      break;
    }
    case kSize:
      state.files[file].resize(offset);
      break;
    case kCreate:
      state.names[path] = file;
      break;
    case kRename:
      state.names.erase(path);
      state.names.erase(new_path);  // which may have been spelled differently
      state.names[new_path] = file;
      break;
    case kRemove:
      state.names.erase(path);
      break;
    default:
      break;
  }
}

void RecordingFileSystem::Do(Step step) {
  const std::lock_guard lock(mutex_);
  const bool fails =
      steps_.size() >= failing_step_ && steps_.size() - failing_step_ < failing_steps_;
  if (fails) {
    if (step.kind == Step::kWrite)
      step.bytes.resize(step.bytes.size() / 2);
    else
      step.kind = step.kind == Step::kSync ? Step::kFailedSync : Step::kNothing;
  }
  step.ApplyTo(now_);
  steps_.push_back(std::move(step));
  if (forgets_ && steps_.back().kind == Step::kFailedSync) Forget(steps_.back().file);
  if (fails && !has_memory_) throw std::bad_alloc();
  if (fails) throw EnxBaseFileException(ErrorCode::kWriteFailure, "This step was chosen to fail");
}

// Makes a file show what it held at its last good sync, but keeps its size.
void RecordingFileSystem::Forget(FileNumber file) {
  State state = at_start_;
  state.files.resize(now_.files.size());
  const std::vector<bool> certain = CertainSteps(steps_.size());
  for (size_t i = 0; i < steps_.size(); ++i)
    if (certain[i] && steps_[i].file == file) steps_[i].ApplyTo(state);
  state.files[file].resize(now_.files[file].size());
  now_.files[file] = std::move(state.files[file]);
}

// Steps with a file are certain from its next sync on, unless one failed in between; steps with
// names from the next sync of their folders on.
std::vector<bool> RecordingFileSystem::CertainSteps(size_t cut) const {
  std::vector<bool> certain(cut);
  std::vector<bool> synced_files(now_.files.size());
  std::set<std::string, LessIgnoringAsciiCase> synced_folders;
  const auto is_synced = [&](const std::string& path) {
    return path.empty() || synced_folders.contains(FolderOf(path));
  };
  for (size_t i = cut; i-- > 0;) {
    const Step& step = steps_[i];
    switch (step.kind) {
      case Step::kWrite:
      case Step::kSize:
        certain[i] = synced_files[step.file];
        break;
      case Step::kSync:
      case Step::kFailedSync:
        synced_files[step.file] = step.kind == Step::kSync;
        break;
      case Step::kSyncFolder:
        synced_folders.insert(step.path);
        break;
      default:
        certain[i] = is_synced(step.path) && is_synced(step.new_path);
    }
  }
  return certain;
}

Disk RecordingFileSystem::CutPower(size_t step, Unsynced unsynced, uint64_t seed) const {
  const std::lock_guard lock(mutex_);
  std::mt19937_64 random(seed);
  const uint64_t kept_of_8 = 1 + random() % 7;
  const auto is_kept = [&] {
    return unsynced == Unsynced::kTorn ? random() % 8 < kept_of_8 : unsynced == Unsynced::kKept;
  };

  State state = at_start_;
  state.files.resize(now_.files.size());
  const std::vector<bool> certain = CertainSteps(step);
  for (size_t i = 0; i < step; ++i) {
    const Step& done = steps_[i];
    if (certain[i] || done.kind != Step::kWrite || unsynced != Unsynced::kTorn) {
      if (certain[i] || is_kept()) done.ApplyTo(state);
      continue;
    }
    Step part = done;
    for (Bytes rest = done.bytes; !rest.empty(); rest = rest.subspan(part.bytes.size())) {
      const Bytes sector = rest.first(std::min(rest.size(), kSector - part.offset % kSector));
      part.bytes.assign(sector.begin(), sector.end());
      if (is_kept()) part.ApplyTo(state);
      part.offset += sector.size();
    }
  }

  Disk disk;
  for (const std::string& folder : folders_) disk[folder];
  for (const auto& [path, file] : state.names) disk[path] = std::move(state.files[file]);
  return disk;
}

std::unique_ptr<File> RecordingFileSystem::Open(const std::string& path,
                                                const OpenOptions& options) {
  const std::lock_guard lock(mutex_);
  const auto refuse = [&](int error) {
    return FileError(ErrorCode::kCannotAccessFile, "File could not be opened", path, error);
  };
  const auto found = now_.names.find(path);
  if (options.create != (found == now_.names.end())) throw refuse(options.create ? EEXIST : ENOENT);
  if (!FolderExists(FolderOf(path))) throw refuse(ENOENT);

  const FileNumber number = options.create ? now_.files.size() : found->second;
  if (options.create) {
    now_.files.emplace_back();
    open_.emplace_back();
    Do({.kind = Step::kCreate, .file = number, .path = path});
    if (options.temporary) Do({.kind = Step::kRemove, .path = path});
  }
  for (const OpenFile* other : open_[number])
    if (!Agree(options, other->Options())) throw refuse(EBUSY);
  return std::make_unique<OpenFile>(*this, number, options);
}

void RecordingFileSystem::DeleteFileOrRaise(const std::string& path) {
  const std::lock_guard lock(mutex_);
  if (!now_.names.contains(path)) throw EnxServerException(ErrorCode::kFileDeleteFailed, path);
  Do({.kind = Step::kRemove, .path = path});
}

void RecordingFileSystem::RenameFileOrRaise(const std::string& from, const std::string& to) {
  const std::lock_guard lock(mutex_);
  if (now_.names.contains(to) && !EqualIgnoringAsciiCase(from, to))
    throw EnxServerException(ErrorCode::kFileRenameFailed, to);
  ReplaceFileOrRaise(from, to);
}

void RecordingFileSystem::ReplaceFileOrRaise(const std::string& from, const std::string& to) {
  const std::lock_guard lock(mutex_);
  const auto found = now_.names.find(from);
  if (found == now_.names.end()) throw EnxServerException(ErrorCode::kFileRenameFailed, from);
  Do({.kind = Step::kRename, .file = found->second, .path = from, .new_path = to});
}

void RecordingFileSystem::CreateFolder(const std::string& folder) {
  const std::lock_guard lock(mutex_);
  const std::string path = CanonicalFolder(folder);
  for (size_t end = path.find('/', 1); end != std::string::npos; end = path.find('/', end + 1))
    if (!FolderExists(path.substr(0, end + 1))) folders_.push_back(path.substr(0, end + 1));
}

void RecordingFileSystem::SyncFolder(const std::string& folder) {
  Do({.kind = Step::kSyncFolder, .path = CanonicalFolder(folder)});
}

bool RecordingFileSystem::FolderExists(const std::string& folder) {
  const std::lock_guard lock(mutex_);
  return std::ranges::any_of(folders_, [&](const std::string& known) {
    return EqualIgnoringAsciiCase(known, CanonicalFolder(folder));
  });
}

std::vector<std::string> RecordingFileSystem::ListFiles(const std::string& folder) {
  const std::lock_guard lock(mutex_);
  const std::string prefix = CanonicalFolder(folder);
  std::vector<std::string> names;
  for (const auto& [path, file] : now_.names)
    if (EqualIgnoringAsciiCase(FolderOf(path), prefix)) names.push_back(path.substr(prefix.size()));
  return names;
}

std::optional<std::string> RecordingFileSystem::FindName(const std::string& path) {
  const std::lock_guard lock(mutex_);
  const auto found = now_.names.find(path);
  if (found == now_.names.end()) return std::nullopt;
  return found->first;
}

std::optional<FileSystem::FileStatus> RecordingFileSystem::Status(const std::string& path) {
  const std::lock_guard lock(mutex_);
  const auto found = now_.names.find(path);
  if (found == now_.names.end()) return std::nullopt;
  const auto changed = std::find_if(steps_.rbegin(), steps_.rend(), [&](const Step& step) {
    return (step.kind == Step::kWrite || step.kind == Step::kSize) && step.file == found->second;
  });
  return FileStatus{now_.files[found->second].size(),
                    std::chrono::sys_seconds(std::chrono::seconds(steps_.rend() - changed))};
}

std::string RecordingFileSystem::CanonicalFolder(const std::string& folder) {
  return JoinPath(folder, "");
}

uint64_t RecordingFileSystem::FreeSpace(const std::string&) { return uint64_t{1} << 40; }
uint64_t RecordingFileSystem::MaxFileSize(const std::string&) { return INT64_MAX; }

}  // namespace nx
