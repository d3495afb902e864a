#include "engine/storage/journal/journal.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <utility>

#include "engine/base/locale/code_page.h"
#include "engine/base/text.h"
#include "engine/storage/journal/journal_format.h"

namespace nx {

using namespace journal_format;

namespace {

// So much is written at once.
constexpr size_t kBuffer = size_t{1} << 20;

std::atomic<TnxJournalKind> current_kind = TnxJournalKind::kBeforeImages;

}  // namespace

void Tnx1xJournalEngine::SetJournalEngineClass(std::string_view name) {
  constexpr std::string_view kNames[] = {"Tnx1xJournalEngine", "Tnx1xCommitJournalEngine",
                                         "Tnx1xRollbackJournalEngine"};
  for (uint32_t kind = 0; kind < std::size(kNames); ++kind)
    if (EqualIgnoringAsciiCase(name, kNames[kind])) current_kind = TnxJournalKind{kind};
}

TnxJournalKind Tnx1xJournalEngine::CurrentKind() { return current_kind; }

Tnx1xJournalEngine::Tnx1xJournalEngine(std::string file_name, TnxJournalKind kind)
    : file_name_(std::move(file_name)), kind_(kind) {}

Tnx1xJournalEngine::~Tnx1xJournalEngine() {
  if (file_ == nullptr) return;
  file_.reset();
  try {
    FileSystem::Instance().DeleteFileOrRaise(file_name_);
  } catch (const EnxServerException&) {
    // It doesn't count, so the next start removes it.
  }
}

void Tnx1xJournalEngine::PrepareJournal() {
  if (file_ == nullptr) {
    file_ = FileSystem::Instance().Open(file_name_, {.create = true});
    new_name_ = true;
  }
  written_ = 0;
  buffer_.assign(kHeaderSize, std::byte{0});
  Store<uint32_t>(buffer_, 0, kHeaderSignature);
  Store<TnxJournalKind>(buffer_, kKind, kind_);
}

void Tnx1xJournalEngine::AddBlock(const std::string& table, TnxBlockNumber number,
                                  TnxBlockSize size, bool before_image, Bytes block) {
  const AnsiText path = ToAnsi(table);
  if (path.Size() > kMostPath || FromAnsi(path) != table)
    throw EnxServerException(ErrorCode::kWriteFailure,
                             fmt::format("The journal has no place for the path \"{}\"", table));
  std::array<std::byte, kRecordSize> record{};
  Store<uint32_t>(record, 0, kRecordSignature);
  Store<uint32_t>(record, kNumber, number);
  Store<TnxBlockSize>(record, kBlockSize, size);
  Store<uint8_t>(record, kImage, before_image ? kBefore : 0);
  Store<uint8_t>(record, kPath, static_cast<uint8_t>(path.Size()));
  std::ranges::copy(path.Content(), record.begin() + kPath + 1);
  buffer_.insert(buffer_.end(), record.begin(), record.end());
  buffer_.insert(buffer_.end(), block.begin(), block.end());
  if (buffer_.size() >= kBuffer) WriteOut();
}

void Tnx1xJournalEngine::WriteOut() {
  file_->WriteAt(written_, buffer_);
  written_ += buffer_.size();
  buffer_.clear();
}

// The records are durable before the flag can be.
void Tnx1xJournalEngine::FinalizeJournal() {
  WriteOut();
  if (file_->Size() != written_) file_->SetSize(written_);
  file_->Sync();
  if (std::exchange(new_name_, false)) FileSystem::Instance().SyncFolder(FolderOf(file_name_));
  std::array<std::byte, sizeof(kComplete)> flag;
  Store<uint32_t>(flag, 0, kComplete);
  file_->WriteAt(kFlag, flag);
  file_->Sync();
}

void Tnx1xJournalEngine::Invalidate() {
  if (file_ == nullptr) return;
  try {
    const std::array<std::byte, sizeof(kComplete)> flag{};
    file_->WriteAt(kFlag, flag);
    file_->Sync();
  } catch (const EnxServerException&) {
    Abandon();
    FileSystem::Instance().DeleteFileOrRaise(file_name_);
    FileSystem::Instance().SyncFolder(FolderOf(file_name_));
  }
}

}  // namespace nx
