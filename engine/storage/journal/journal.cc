#include "engine/storage/journal/journal.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <optional>
#include <utility>

#include "engine/base/locale/code_page.h"
#include "engine/base/text.h"
#include "engine/storage/journal/journal_format.h"
#include "engine/storage/journal/journal_seal.h"

namespace nx {

using namespace journal_format;

namespace {

// Writing up to this many bytes again takes less time than another sync.
constexpr uint64_t kMostRepeated = uint64_t{128} << 10;
// After this many bytes of a long journal, the disk is told to begin with the sync while the rest
// is being written.
constexpr uint64_t kSyncAhead = uint64_t{2} << 20;

std::atomic<TnxJournalKind> current_kind = TnxJournalKind::kBeforeImages;
// The number in the last name. No lower number has as many digits.
std::atomic<int64_t> last_number = 1'000'000'000'000'000'000;

// In the order of the kinds.
constexpr std::string_view kClassNames[] = {"Tnx1xJournalEngine", "Tnx1xCommitJournalEngine",
                                            "Tnx1xRollbackJournalEngine"};

// The path as a record stores it. Nothing if a record can't hold it.
std::optional<AnsiText> StoredPath(std::string_view path) {
  AnsiText stored = ToAnsi(path);
  if (stored.Size() > kMostPath || FromAnsi(stored) != path) return std::nullopt;
  return stored;
}

std::array<std::byte, kHeaderSize> Header(TnxJournalKind kind, uint32_t flag) {
  std::array<std::byte, kHeaderSize> header;
  Store<uint32_t>(header, 0, kHeaderSignature);
  Store<uint32_t>(header, kFlag, flag);
  Store<TnxJournalKind>(header, kKind, kind);
  return header;
}

}  // namespace

MutableBytes JournalRecords::AddBlock(const std::string& table, const CommitMark& commit,
                                      TnxBlockNumber number, TnxBlockSize size, Image image) {
  if (table != table_) {
    std::optional<AnsiText> path = StoredPath(table);
    if (one_folder_ && (!path || path->Size() > kMostPathWithMarks))
      if (auto name = StoredPath(JoinPath(kOwnFolder, NameOf(table)))) path = std::move(name);
    if (!path)
      throw EnxServerException(ErrorCode::kWriteFailure,
                               fmt::format("The journal has no place for the path \"{}\"", table));
    path_.assign(path->Content().begin(), path->Content().end());
    table_ = table;
  }
  const size_t length = kRecordSize + BlockSizeBytes(size);
  last_ = content_.size();
  content_.resize(last_ + length);
  const MutableBytes record = MutableBytes(content_).last(length);
  Store<uint32_t>(record, 0, kRecordSignature);
  Store<uint32_t>(record, kNumber, number);
  Store<TnxBlockSize>(record, kBlockSize, size);
  Store<uint8_t>(record, kImage, image == Image::kBefore ? kBefore : 0);
  Store<uint8_t>(record, kPath, static_cast<uint8_t>(path_.size()));
  std::ranges::copy(path_, record.begin() + kPath + 1);
  if (path_.size() <= kMostPathWithMarks) {
    Store<uint16_t>(record, kMarks, kHasCommit);
    Store<TnxLSN>(record, kCommitBefore, commit.before);
    Store<TnxLSN>(record, kCommitAfter, commit.after);
  }
  return record.subspan(kRecordSize);
}

void JournalRecords::Reserve(size_t blocks, size_t bytes) {
  content_.reserve(blocks * kRecordSize + bytes);
}

void Tnx1xJournalEngine::SetJournalEngineClass(std::string_view name) {
  for (uint32_t kind = 0; kind < std::size(kClassNames); ++kind)
    if (EqualIgnoringAsciiCase(name, kClassNames[kind])) current_kind = TnxJournalKind{kind};
}

std::string_view Tnx1xJournalEngine::JournalEngineClass() {
  return kClassNames[static_cast<size_t>(CurrentKind())];
}

TnxJournalKind Tnx1xJournalEngine::CurrentKind() { return current_kind; }

// The clock's nanoseconds keep the names apart from those of earlier runs, which may still lie in
// folders that nobody has opened since.
std::string Tnx1xJournalEngine::NewName() {
  const int64_t now =
      std::chrono::nanoseconds(std::chrono::system_clock::now().time_since_epoch()).count();
  int64_t last = last_number;
  while (!last_number.compare_exchange_weak(last, std::max(last + 1, now))) {
  }
  return fmt::format("{}{}", std::max(last + 1, now), kExtension);
}

Tnx1xJournalEngine::Tnx1xJournalEngine(std::string file_name, TnxJournalKind kind)
    : file_name_(std::move(file_name)),
      kind_(kind),
      file_(system_.Open(file_name_, {.create = true})) {}

// A file that can't be removed doesn't count either, so the next start removes it.
Tnx1xJournalEngine::~Tnx1xJournalEngine() {
  if (may_count_) return;
  IgnoreFailure([this] {
    if (InPlace()) system_.DeleteFileOrRaise(file_name_);
  });
}

void Tnx1xJournalEngine::AddRecords(std::span<const Bytes> records) {
  const std::array<std::byte, kHeaderSize> header = Header(kind_, kIncomplete);
  std::vector<Bytes> pieces{Bytes(header).first(written_ == 0 ? kHeaderSize : 0)};
  pieces.insert(pieces.end(), records.begin(), records.end());
  file_->WriteAt(written_, pieces);
  const uint64_t before = written_;
  for (const Bytes piece : pieces) written_ += piece.size();
  if (written_ / kSyncAhead != before / kSyncAhead) file_->ExpectSync();
}

// Repeats the last record where a few more make the file as long as it was: a new length costs the
// disk as much as another sync.
void Tnx1xJournalEngine::KeepLength(std::vector<Bytes>& records, Bytes last_record) const {
  uint64_t end = kHeaderSize;
  for (const Bytes piece : records) end += piece.size();
  const uint64_t rest = size_ - std::min(size_, end);
  if (rest <= kMostRepeated && rest % last_record.size() == 0)
    records.insert(records.end(), rest / last_record.size(), last_record);
}

void Tnx1xJournalEngine::SyncRecords() {
  if (size_ > written_) file_->SetSize(written_);
  size_ = written_;
  file_->Sync();
}

void Tnx1xJournalEngine::FinalizeJournal() {
  may_count_ = true;
  WriteFlag(*file_, kComplete);
  file_->Sync();
  counts_ = true;
}

void Tnx1xJournalEngine::WriteAtOnce(std::span<const Bytes> records, Bytes last_record,
                                     uint64_t durable_before) {
  PrepareJournal();
  std::array<std::byte, kRecordSize> first;
  std::ranges::copy(records.front().first(kRecordSize), first.begin());
  std::vector<Bytes> pieces{first};
  pieces.insert(pieces.end(), records.begin(), records.end());
  pieces[1] = pieces[1].subspan(kRecordSize);
  sealed_ = JournalSeal::HasRoom(first);
  if (sealed_)
    JournalSeal::WriteTo(first, pieces, JournalSeal::NumberOf(file_name_), durable_before);
  KeepLength(pieces, last_record);
  AddRecords(pieces);
  if (!sealed_) {
    SyncRecords();
    return FinalizeJournal();
  }

  // Writes the seal once more, in one sector with the flag: no disk has the flag without it.
  may_count_ = true;
  const std::array<std::byte, kHeaderSize> header = Header(kind_, kComplete);
  file_->WriteAt(0, std::array<Bytes, 2>{header, first});
  SyncRecords();
  counts_ = true;
}

void Tnx1xJournalEngine::Insist() {
  if (!may_count_ || !InPlace()) throw EnxBaseFileException(ErrorCode::kWriteFailure);
  if (counts_ && kind_ != TnxJournalKind::kBothImages) return;
  std::array<std::byte, kHeaderSize - kFlag> rest;
  Store<uint32_t>(rest, 0, kComplete);
  Store<TnxJournalKind>(
      rest, kKind - kFlag,
      kind_ == TnxJournalKind::kBothImages ? TnxJournalKind::kAfterImages : kind_);
  file_->WriteAt(kFlag, Bytes(rest));
  file_->Sync();
  counts_ = true;
}

void Tnx1xJournalEngine::ClearFlag() {
  if (!may_count_) return;
  counts_ = false;
  WriteFlag(*file_, kIncomplete);
  file_->Sync();
  may_count_ = false;
}

void Tnx1xJournalEngine::Invalidate() {
  try {
    ClearFlag();
  } catch (const EnxServerException&) {
    system_.DeleteFileOrRaise(file_name_);
    SyncNames();
    file_.reset();
    may_count_ = false;
  }
}

// A journal without a seal would count under the new name too, and be taken for a newer one. So its
// flag is cleared first. Behind a seal the cleared flag needn't be durable: it is for an older
// engine, which knows no seals and may be started after this process was killed.
void Tnx1xJournalEngine::InvalidateByName(std::span<Tnx1xJournalEngine* const> journals) {
  for (Tnx1xJournalEngine* const journal : journals) {
    if (!journal->InPlace()) throw EnxBaseFileException(ErrorCode::kWriteFailure);
    if (!journal->sealed_) journal->ClearFlag();
    WriteFlag(*journal->file_, kIncomplete);
    journal->counts_ = false;
    std::string name = FolderOf(journal->file_name_) + NewName();
    journal->system_.RenameToUniqueName(journal->file_name_, name);
    journal->file_name_ = std::move(name);
  }
  journals.front()->SyncNames();
  for (Tnx1xJournalEngine* const journal : journals) journal->may_count_ = false;
}

}  // namespace nx
