#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <exception>
#include <map>
#include <set>
#include <vector>

#include "engine/base/locale/code_page.h"
#include "engine/storage/journal/journal.h"
#include "engine/storage/journal/journal_format.h"

namespace nx {

using namespace journal_format;

namespace {

std::string NameOf(const std::string& path) { return path.substr(path.rfind('/') + 1); }

bool AllZero(Bytes bytes) {
  return std::ranges::all_of(bytes, [](std::byte b) { return b == std::byte{0}; });
}

// What one interrupted commit has left.
class JournalRecovery {
 public:
  explicit JournalRecovery(std::string name)
      : name_(std::move(name)), file_(FileSystem::Instance().Open(name_, {})) {}

  void Run() {
    std::array<std::byte, kHeaderSize> header{};
    const size_t size = file_->ReadAt(0, header);
    // A journal that never got its header to the disk is no more than an incomplete one.
    if (size == header.size() && !AllZero(header)) {
      if (Load<uint32_t>(header) != kHeaderSignature) return;  // not ours: it stays where it is
      if (Load<uint32_t>(header, kFlag) != 0) {
        Apply(Load<TnxJournalKind>(header, kKind));
        Invalidate();
      }
    }
    file_.reset();
    FileSystem::Instance().DeleteFileOrRaise(name_);
  }

 private:
  struct Record {
    std::string table;
    TnxBlockNumber number;
    uint32_t block_size;
    bool before_image;
    uint64_t block;  // where its bytes stand
  };

  void Apply(TnxJournalKind kind) {
    if (kind > TnxJournalKind::kBeforeImages) Damaged(kKind);
    if (kind == TnxJournalKind::kBothImages) kind = Tnx1xJournalEngine::CurrentKind();
    const bool undo = kind == TnxJournalKind::kBeforeImages;
    const std::vector<Record> records = ReadRecords();
    if (!Counts(records)) return;
    std::vector<std::byte> block;
    for (const Record& record : records) {
      if (record.before_image != undo) continue;
      block.resize(record.block_size);
      Read(record.block, block);
      Write(moved_ ? FolderOf(name_) + NameOf(record.table) : record.table, record.number, block,
            undo);
    }
    Finish();
  }

  std::vector<Record> ReadRecords() {
    std::vector<Record> records;
    std::array<std::byte, kRecordSize> record;
    for (uint64_t offset = kHeaderSize, end = file_->Size(); offset < end;) {
      Read(offset, record);
      const auto size = Load<TnxBlockSize>(record, kBlockSize);
      if (Load<uint32_t>(record) != kRecordSignature ||
          static_cast<uint8_t>(size) >= kFileBlockSizes)
        Damaged(offset);
      offset += kRecordSize;
      std::string path =
          FromAnsi(AnsiText(Bytes(record).subspan(kPath + 1, Load<uint8_t>(record, kPath))));
      std::ranges::replace(path, '\\', '/');  // as other systems write them
      records.push_back({std::move(path), Load<uint32_t>(record, kNumber), BlockSizeBytes(size),
                         Load<uint8_t>(record, kImage) == kBefore, offset});
      offset += BlockSizeBytes(size);
    }
    return records;
  }

  [[noreturn]] void Damaged(uint64_t offset) const {
    throw EnxServerException(ErrorCode::kInvalidFileData,
                             fmt::format("The journal \"{}\" is damaged at {}", name_, offset));
  }

  void Read(uint64_t offset, MutableBytes to) {
    if (file_->ReadAt(offset, to) != to.size())
      throw EnxServerException(
          ErrorCode::kReadFailure,
          fmt::format("INTERNAL: Could not read exact number of bytes from file [{}, {} bytes]",
                      name_, to.size()));
  }

  // A commit in several folders has a journal of the same name in each of them. As soon as one of
  // them doesn't count any more, or doesn't yet, there is nothing to finish or to undo.
  bool Counts(const std::vector<Record>& records) {
    FileSystem& system = FileSystem::Instance();
    std::set<std::string> folders;
    for (const Record& record : records)
      folders.insert(system.CanonicalFolder(FolderOf(record.table)));
    // None of the tables is here: the folder was moved or copied as a whole, and they with it.
    moved_ = folders.erase(system.CanonicalFolder(FolderOf(name_))) == 0;
    return moved_ || std::ranges::all_of(folders, [&](const std::string& folder) {
             return IsComplete(folder + NameOf(name_));
           });
  }

  static bool IsComplete(const std::string& journal) {
    if (!FileSystem::Instance().FindName(journal)) return false;
    const std::unique_ptr<File> file = FileSystem::Instance().Open(journal, {});
    std::array<std::byte, kHeaderSize> header{};
    return file->ReadAt(0, header) == header.size() && Load<uint32_t>(header) == kHeaderSignature &&
           Load<uint32_t>(header, kFlag) != 0;
  }

  void Write(const std::string& table, TnxBlockNumber number, Bytes block, bool undo) {
    // Without a block 0 there was no file yet.
    if (undo && number == 0 && AllZero(block)) new_tables_.insert(table);
    if (new_tables_.contains(table)) return;
    std::unique_ptr<File>& file = tables_[table];
    if (file == nullptr) file = FileSystem::Instance().Open(table, {});
    file->WriteAt(uint64_t{number} * block.size(), block);
  }

  void Finish() {
    for (const auto& [name, file] : tables_) file->Sync();
    tables_.clear();
    for (const std::string& table : new_tables_) {
      if (!FileSystem::Instance().FindName(table)) continue;
      FileSystem::Instance().DeleteFileOrRaise(table);
      FileSystem::Instance().SyncFolder(FolderOf(table));
    }
  }

  // Before the tables change again: the removal of the file alone might not survive a power cut.
  void Invalidate() {
    const std::array<std::byte, 4> flag{};
    file_->WriteAt(kFlag, flag);
    file_->Sync();
  }

  const std::string name_;
  std::unique_ptr<File> file_;
  bool moved_ = false;
  std::map<std::string, std::unique_ptr<File>> tables_;
  std::set<std::string> new_tables_;
};

}  // namespace

void Tnx1xJournalEngine::Check(const std::string& folder) {
  FileSystem& system = FileSystem::Instance();
  if (!system.FolderExists(folder)) throw EnxServerException(ErrorCode::kAliasDirectoryMissing);
  std::exception_ptr failure;
  for (const std::string& name : system.ListFiles(folder)) {
    if (name.size() < kExtension.size() ||
        !EqualIgnoringAsciiCase(std::string_view(name).substr(name.size() - kExtension.size()),
                                kExtension))
      continue;
    try {
      JournalRecovery(JoinPath(folder, name)).Run();
    } catch (const EnxServerException&) {
      if (failure == nullptr) failure = std::current_exception();
    }
  }
  if (failure != nullptr) std::rethrow_exception(failure);
}

}  // namespace nx
