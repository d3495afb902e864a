#include "engine/storage/disk/failing_looks_testing.h"

#include <cerrno>
#include <utility>

#include "engine/storage/disk/file_fault.h"

namespace nx {

class FailingLooks::OpenFile final : public File {
 public:
  OpenFile(FailingLooks& system, std::string path, std::unique_ptr<File> real)
      : system_(system), path_(std::move(path)), real_(std::move(real)) {}

  size_t ReadAt(uint64_t offset, MutableBytes to) override {
    system_.Look(path_, ErrorCode::kReadFailure);
    return real_->ReadAt(offset, to);
  }
  void WriteAt(uint64_t offset, std::span<const Bytes> pieces) override {
    real_->WriteAt(offset, pieces);
  }
  void Sync() override { real_->Sync(); }
  uint64_t Size() override { return real_->Size(); }
  void SetSize(uint64_t size) override { real_->SetSize(size); }
  void Allocate(uint64_t size) override { real_->Allocate(size); }
  void ReleaseSpace(uint64_t offset, uint64_t size) noexcept override {
    real_->ReleaseSpace(offset, size);
  }
  void Close() override { real_->Close(); }
  bool HasName(const std::string& path) override {
    system_.Look(path);
    return real_->HasName(path);
  }
  [[nodiscard]] TnxOpenMode Mode() const override { return real_->Mode(); }

 private:
  FailingLooks& system_;
  const std::string path_;
  const std::unique_ptr<File> real_;
};

FailingLooks::FailingLooks() : replaced_(Replace(this)) {}
FailingLooks::~FailingLooks() { Replace(replaced_); }

void FailingLooks::Fail(size_t first, size_t count) {
  first_ = first;
  count_ = count;
}

void FailingLooks::Look(const std::string& path, ErrorCode code) {
  const size_t look = looks_++;
  if (look >= first_ && look - first_ < count_)
    throw FileError(code, "This look was chosen to fail", path, EIO);
}

std::unique_ptr<File> FailingLooks::Open(const std::string& path, const OpenOptions& options) {
  Look(path);
  return std::make_unique<OpenFile>(*this, path, real_.Open(path, options));
}

bool FailingLooks::FolderExists(const std::string& folder) {
  Look(folder);
  return real_.FolderExists(folder);
}

std::vector<std::string> FailingLooks::ListFiles(const std::string& folder) {
  Look(folder);
  return real_.ListFiles(folder);
}

std::optional<std::string> FailingLooks::FindName(const std::string& path) {
  Look(path);
  return real_.FindName(path);
}

std::optional<FileSystem::FileStatus> FailingLooks::Status(const std::string& path) {
  Look(path);
  return real_.Status(path);
}

void FailingLooks::DeleteFileOrRaise(const std::string& path) { real_.DeleteFileOrRaise(path); }
void FailingLooks::RenameFileOrRaise(const std::string& from, const std::string& to) {
  real_.RenameFileOrRaise(from, to);
}
void FailingLooks::ReplaceFileOrRaise(const std::string& from, const std::string& to) {
  real_.ReplaceFileOrRaise(from, to);
}
void FailingLooks::CreateFolder(const std::string& folder) { real_.CreateFolder(folder); }
void FailingLooks::SyncFolder(const std::string& folder) { real_.SyncFolder(folder); }
std::string FailingLooks::CanonicalFolder(const std::string& folder) {
  return real_.CanonicalFolder(folder);
}
uint64_t FailingLooks::FreeSpace(const std::string& folder) { return real_.FreeSpace(folder); }
uint64_t FailingLooks::MaxFileSize(const std::string& folder) { return real_.MaxFileSize(folder); }

}  // namespace nx
