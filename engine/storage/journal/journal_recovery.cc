#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <array>
#include <bit>
#include <deque>
#include <exception>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "engine/base/locale/code_page.h"
#include "engine/base/text.h"
#include "engine/storage/disk/file_fault.h"
#include "engine/storage/journal/journal.h"
#include "engine/storage/journal/journal_format.h"
#include "engine/storage/journal/journal_seal.h"
#include "engine/storage/journal/replaced_tables.h"

namespace nx {

using namespace journal_format;

namespace {

// One recovery at a time: it may reach into another folder whose own recovery begins at the same
// moment.
std::mutex recovery_mutex;

std::function<void(JournalNotice&)>& RecoveryHook() {
  static std::function<void(JournalNotice&)> hook;
  return hook;
}

JournalNotice Tell(JournalNotice notice) {
  if (RecoveryHook()) RecoveryHook()(notice);
  return notice;
}

bool AllZero(Bytes bytes) {
  return std::ranges::all_of(bytes, [](std::byte b) { return b == std::byte{0}; });
}

struct Record {
  std::string table;
  std::optional<CommitMark> commit;
  TnxBlockNumber number;
  uint32_t block_size;
  bool before_image;
  uint64_t block;  // where its bytes stand
};

std::string HeaderIsCorrupt(std::string_view path) {
  return fmt::format("\"{}\" is not a VuzovIZ formatted file, or its file header is corrupt", path);
}

// The path of the record's table.
std::string PathIn(Bytes record) {
  std::string path = FromAnsi(AnsiText(record.subspan(kPath + 1, Load<uint8_t>(record, kPath))));
  std::ranges::replace(path, '\\', '/');  // as other systems write them
  return path;
}

// A file with the name of a journal.
class JournalFile {
 public:
  explicit JournalFile(std::string path, const FileSystem::OpenOptions& options = {})
      : path_(std::move(path)), file_(FileSystem::Instance().Open(path_, options)) {
    std::array<std::byte, kHeaderSize + kRecordSize> start{};
    // A journal that never got its header to the disk is no more than an incomplete one.
    if (file_->ReadAt(0, start) < kHeaderSize) start = {};
    std::copy_n(start.begin(), kHeaderSize, header_.begin());
    const Bytes record = Bytes(start).subspan(kHeaderSize);
    has_record_ = Load<uint32_t>(record) == kRecordSignature;
    seal_ = JournalSeal::In(record);
    is_cut_ = seal_ && HasFlag() && ReadSealed().empty();
  }

  [[nodiscard]] const std::string& Path() const { return path_; }
  [[nodiscard]] bool HasSignature() const { return Load<uint32_t>(header_) == kHeaderSignature; }
  // A record behind a damaged signature shows that this is a journal all the same.
  [[nodiscard]] bool HasHeader() const { return HasSignature() || has_record_; }
  [[nodiscard]] bool IsUnwritten() const { return !HasHeader() && AllZero(header_); }
  [[nodiscard]] bool IsJournal() const { return HasHeader() || IsUnwritten(); }
  // All bits of the flag are the same, unless one is damaged.
  [[nodiscard]] bool HasFlag() const {
    return HasHeader() && std::popcount(Load<uint32_t>(header_, kFlag)) > 16;
  }
  // It has its flag, but not all of its records.
  [[nodiscard]] bool IsCut() const { return is_cut_; }
  [[nodiscard]] bool Complete() const { return HasFlag() && !IsCut(); }
  [[nodiscard]] const std::optional<JournalSeal>& Seal() const { return seal_; }

  // Writes the flag even if the file shows the same one: after a failed sync the disk may hold
  // another. The same is true of records that were synced together with their flag.
  void SetFlag(uint32_t flag) {
    if (!HasHeader()) return;
    if (flag == kComplete && seal_) {
      const std::vector<std::byte> records = ReadSealed();
      if (records.empty()) Damaged(kHeaderSize);
      file_->WriteAt(0, std::array<Bytes, 2>{header_, records});
    } else {
      WriteFlag(*file_, flag);
    }
    file_->Sync();
  }

  [[nodiscard]] bool Undoes() const {
    if (seal_) return false;
    const auto kind = Load<TnxJournalKind>(header_, kKind);
    if (kind > TnxJournalKind::kBeforeImages) Damaged(kKind);
    if (kind != TnxJournalKind::kBothImages) return kind == TnxJournalKind::kBeforeImages;
    return Tell({JournalNotice::Event::kDirection,
                 path_,
                 {},
                 Tnx1xJournalEngine::CurrentKind() == TnxJournalKind::kBeforeImages})
        .undo;
  }

  // An incomplete journal may be torn anywhere; its records end there. One with a seal concerns a
  // single folder, so nobody needs them.
  std::vector<Record> ReadRecords() {
    std::vector<Record> records;
    if (seal_ && !Complete()) return records;
    const uint64_t end = seal_ ? kHeaderSize + seal_->size : file_->Size();
    for (uint64_t offset = kHeaderSize; offset < end;) {
      if (!Complete() && end - offset < kRecordSize) break;
      std::array<std::byte, kRecordSize> record;
      Read(offset, record);
      const auto size = Load<TnxBlockSize>(record, kBlockSize);
      if (Load<uint32_t>(record) != kRecordSignature ||
          static_cast<uint8_t>(size) >= kFileBlockSizes) {
        if (!Complete()) break;
        Damaged(offset);
      }
      std::optional<CommitMark> commit;
      if ((Load<uint16_t>(record, kMarks) & kHasCommit) != 0)
        commit = {Load<TnxLSN>(record, kCommitBefore), Load<TnxLSN>(record, kCommitAfter)};
      records.push_back({PathIn(record), commit, Load<uint32_t>(record, kNumber),
                         BlockSizeBytes(size), Load<uint8_t>(record, kImage) == kBefore,
                         offset + kRecordSize});
      offset += kRecordSize + BlockSizeBytes(size);
    }
    return records;
  }

  void Read(uint64_t offset, MutableBytes to) { ReadFileExactAt(*file_, path_, offset, to); }

  void Delete() {
    file_.reset();
    FileSystem::Instance().DeleteFileOrRaise(path_);
  }

  // Names the tables, which may be torn once somebody has taken the journal away: a checkpoint may
  // have written some of their newer blocks already. Nothing else tells which tables these are.
  [[noreturn]] void Damaged(uint64_t offset) const {
    throw EnxServerException(
        ErrorCode::kInvalidFileData,
        fmt::format("The journal \"{}\" is damaged at {}. It has changes of these files: {}", path_,
                    offset, fmt::join(FindTables(), ", ")));
  }

 private:
  // The files named in all records that can be found, also behind a damaged one. The last entry
  // says so if a record is missing: it may be the only one that named its table.
  [[nodiscard]] std::vector<std::string> FindTables() const {
    std::set<std::string> tables;
    uint64_t next = kHeaderSize;  // where the next record should stand
    bool complete = true;
    std::vector<std::byte> part(1 << 20);
    size_t size = part.size();
    for (uint64_t start = 0; size == part.size(); start += part.size() - kRecordSize + 1) {
      size = file_->ReadAt(start, part);
      for (size_t at = 0; at + kRecordSize <= size; ++at) {
        const Bytes record = Bytes(part).subspan(at, kRecordSize);
        const auto block_size = Load<TnxBlockSize>(record, kBlockSize);
        if (Load<uint32_t>(record) != kRecordSignature ||
            static_cast<uint8_t>(block_size) >= kFileBlockSizes)
          continue;
        tables.emplace(NameOf(PathIn(record)));
        complete &= start + at == next;
        next = start + at + kRecordSize + BlockSizeBytes(block_size);
      }
    }
    std::vector<std::string> found(tables.begin(), tables.end());
    if (!complete || next != file_->Size()) found.emplace_back("perhaps others");
    return found;
  }

  // All records as they were sealed; nothing if one is missing. A seal with another number is what
  // an earlier journal has left in the file.
  [[nodiscard]] std::vector<std::byte> ReadSealed() {
    std::vector<std::byte> records;
    if (seal_->number != JournalSeal::NumberOf(path_) ||
        !Fits(kHeaderSize, seal_->size, file_->Size()))
      return records;
    records.resize(seal_->size);
    Read(kHeaderSize, records);
    if (!seal_->Holds(records)) records.clear();
    return records;
  }

  std::string path_;
  std::unique_ptr<File> file_;
  std::array<std::byte, kHeaderSize> header_{};
  bool has_record_ = false;
  std::optional<JournalSeal> seal_;
  bool is_cut_ = false;
};

// Writes the images of all journals into their tables.
class TableWriter {
 public:
  explicit TableWriter(const ReplacedTables& replaced) : replaced_(replaced) {}

  void Write(const std::string& table, const std::optional<CommitMark>& commit,
             TnxBlockNumber number, Bytes block, bool undo) {
    if (replaced_.LeaveOut(table, commit)) return;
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
    FileSystem& system = FileSystem::Instance();
    for (const std::string& table : new_tables_) {
      if (system.FindName(table)) system.DeleteFileOrRaise(table);
      system.SyncFolder(FolderOf(table));
    }
  }

 private:
  const ReplacedTables& replaced_;
  std::map<std::string, std::unique_ptr<File>> tables_;
  std::set<std::string> new_tables_;
};

// What has to be done about one journal.
//
// A commit in several folders has a journal of the same name in each of them, its siblings. They
// count while all of them have their flag. None gets it before all are there, and none is removed
// while another one has it.
class JournalRecovery {
 public:
  explicit JournalRecovery(JournalFile journal)
      : journal_(std::move(journal)), records_(journal_.ReadRecords()) {
    FindSiblings();
  }

  [[nodiscard]] const std::string& Path() const { return journal_.Path(); }

  // Makes sure that the journal counts on the disk too, if it does.
  void Prepare(ReplacedTables& replaced) {
    if (!journal_.Complete()) return;
    if (!missing_.empty())
      throw EnxServerException(
          ErrorCode::kCannotAccessFile,
          fmt::format("The journal \"{}\" belongs to a commit in several folders, and can't be "
                      "applied without \"{}\" in its place",
                      journal_.Path(), missing_));
    counts_ = std::ranges::all_of(siblings_, &JournalFile::Complete);
    if (!counts_) return;
    SetFlags(kComplete);
    const Record* last = nullptr;
    for (const Record& record : records_) {
      const bool is_known =
          last != nullptr && record.table == last->table && record.commit == last->commit;
      if (!is_known) replaced.AddCommit(PathOf(record.table), record.commit);
      last = &record;
    }
  }

  void ApplyTo(TableWriter& tables) {
    if (!counts_) return;
    const bool undo = journal_.Undoes();
    std::vector<std::byte> block;
    for (const Record& record : records_) {
      if (record.before_image != undo) continue;
      block.resize(record.block_size);
      journal_.Read(record.block, block);
      tables.Write(PathOf(record.table), record.commit, record.number, block, undo);
    }
  }

  // Clears the flags before the tables change again: the removal of the file alone might not
  // survive a power cut.
  void Remove() {
    if (journal_.Complete() || !siblings_.empty() || !missing_.empty()) SetFlags(kIncomplete);
    if (!out_of_reach_) journal_.Delete();
  }

 private:
  void FindSiblings() {
    FileSystem& system = FileSystem::Instance();
    std::set<std::string> named;
    for (const Record& record : records_) named.insert(FolderOf(record.table));
    named.erase(std::string(kOwnFolder));
    std::set<std::string> folders;
    for (const std::string& folder : named) folders.insert(system.CanonicalFolder(folder));
    moved_ = !folders.contains(system.CanonicalFolder(FolderOf(journal_.Path())));
    if (folders.size() <= 1) return;
    folders.erase(system.CanonicalFolder(FolderOf(journal_.Path())));
    for (const std::string& folder : folders) {
      const std::string sibling = JoinPath(folder, NameOf(journal_.Path()));
      if (!moved_ && system.FindName(sibling)) {
        siblings_.emplace_back(sibling);
        continue;
      }
      missing_ = sibling;
      // An empty folder may be the place of a volume that isn't mounted.
      if (moved_ || !system.FolderExists(folder) || system.ListFiles(folder).empty())
        out_of_reach_ = true;
    }
  }

  void SetFlags(uint32_t flag) {
    journal_.SetFlag(flag);
    for (JournalFile& sibling : siblings_) sibling.SetFlag(flag);
  }

  [[nodiscard]] std::string PathOf(const std::string& table) const {
    const bool here = moved_ || table.starts_with(kOwnFolder);
    return here ? JoinPath(FolderOf(journal_.Path()), NameOf(table)) : table;
  }

  JournalFile journal_;
  const std::vector<Record> records_;
  // True if no table is at its old path, since the whole folder was moved or copied together with
  // its tables.
  bool moved_ = false;
  std::vector<JournalFile> siblings_;
  std::string missing_;  // one of the siblings
  bool counts_ = false;
  // A missing sibling may turn up again with its flag. Then only this journal tells that it doesn't
  // count.
  bool out_of_reach_ = false;
};

// A power cut may leave a journal with its flag and without some of its records, or without
// anything. It was never durable, and doesn't count. But if another journal knows that it was, it
// is damaged. Only all journals of a folder together can tell.
class CutJournals {
 public:
  void Add(const JournalFile& journal) {
    if (journal.Seal()) durable_.insert(journal.Seal()->durable_before);
    if (journal.IsCut() || journal.IsUnwritten()) cut_.push_back(journal.Path());
  }
  void RefuseDamaged() const {
    for (const std::string& path : cut_)
      if (durable_.contains(JournalSeal::NumberOf(path)))
        JournalFile(path, {TnxOpenMode::omReadOnly, TnxShareMode::smShared}).Damaged(kHeaderSize);
  }

 private:
  std::set<uint64_t> durable_;
  std::vector<std::string> cut_;
};

// Removes the journals that don't count, each whatever becomes of the others, and returns those
// that do.
std::vector<std::string> DismissIncomplete(const std::string& folder,
                                           const std::vector<std::string>& names) {
  std::vector<std::string> complete;
  std::exception_ptr failure;
  for (const std::string& name : names) {
    const std::string path = JoinPath(folder, name);
    try {
      if (!FileSystem::Instance().FindName(path)) continue;
      JournalFile journal(path);
      if (!journal.HasSignature() && !journal.IsUnwritten())
        Tell({JournalNotice::Event::kOtherError, path, HeaderIsCorrupt(path)});
      if (journal.Complete()) {
        complete.push_back(path);
      } else if (journal.IsJournal()) {  // any other file stays where it is
        Tell({JournalNotice::Event::kIncomplete, path});
        JournalRecovery(std::move(journal)).Remove();
      }
    } catch (const EnxServerException& error) {
      Tell({JournalNotice::Event::kOtherError, path, error.what()});
      if (failure == nullptr) failure = std::current_exception();
    }
  }
  if (failure != nullptr) std::rethrow_exception(failure);
  // The disk may still have a flag whose clearing wasn't synced.
  if (complete.size() < names.size()) FileSystem::Instance().SyncFolder(folder);
  return complete;
}

std::vector<std::string> ListJournals(const std::string& folder) {
  FileSystem& system = FileSystem::Instance();
  if (!system.FolderExists(folder)) throw EnxServerException(ErrorCode::kAliasDirectoryMissing);
  std::vector<std::string> names = system.ListFiles(folder);
  std::erase_if(names, [](std::string_view name) {
    return name.size() < kExtension.size() ||
           !EqualIgnoringAsciiCase(name.substr(name.size() - kExtension.size()), kExtension);
  });
  return names;
}

}  // namespace

std::vector<std::string> Tnx1xJournalEngine::Check(const std::string& folder) {
  return Recover(folder, ListJournals(folder));
}

void Tnx1xJournalEngine::CheckNothingToRecover(const std::string& folder) {
  CutJournals cut;
  for (const std::string& name : ListJournals(folder)) {
    const std::string path = JoinPath(folder, name);
    bool complete = false;
    try {
      const JournalFile journal(path, {TnxOpenMode::omReadOnly, TnxShareMode::smShared});
      cut.Add(journal);
      complete = journal.Complete();
    } catch (const EnxBaseFileException& failure) {
      const FileFault fault = FaultOf(failure);
      if (fault != FileFault::kInUse && fault != FileFault::kAbsent) throw;
    }
    if (complete)
      throw EnxServerException(
          ErrorCode::kCannotAccessFile,
          fmt::format("The journal \"{}\" has to be applied, but its folder can't be written. Open "
                      "the folder once with the right to write",
                      path));
  }
  cut.RefuseDamaged();
}

// A later journal may hold newer images of the same blocks. So it is applied after the earlier
// ones, and removed after them.
//
// All journals stay until their tables are durable. If one went earlier, its table would be at a
// commit that the others don't know, and would look like a replaced one after a power cut.
std::vector<std::string> Tnx1xJournalEngine::Recover(const std::string& folder,
                                                     std::vector<std::string> names) {
  const std::lock_guard lock(recovery_mutex);
  std::ranges::sort(names, {}, [](std::string_view name) { return std::pair(name.size(), name); });
  try {
    CutJournals cut;  // before any journal is removed
    for (const std::string& name : names) {
      const std::string path = JoinPath(folder, name);
      if (FileSystem::Instance().FindName(path)) cut.Add(JournalFile(path));
    }
    cut.RefuseDamaged();
  } catch (const EnxServerException& error) {
    Tell({JournalNotice::Event::kOtherError, folder, error.what()});
    throw;
  }
  const std::vector<std::string> complete = DismissIncomplete(folder, names);
  std::string current = folder;
  try {
    std::deque<JournalRecovery> journals;
    ReplacedTables replaced;
    for (const std::string& path : complete) {
      current = path;
      journals.emplace_back(JournalFile(path)).Prepare(replaced);
    }
    std::vector<std::string> report;
    for (const std::string& file : replaced.Find())
      report.push_back(fmt::format(
          "\"{}\" lacks its last commits: somebody has replaced it, or taken a journal away",
          file));
    TableWriter tables(replaced);
    for (JournalRecovery& journal : journals) {
      current = journal.Path();
      journal.ApplyTo(tables);
    }
    tables.Finish();
    for (JournalRecovery& journal : journals) {
      current = journal.Path();
      journal.Remove();
    }
    return report;
  } catch (const EnxBaseException& error) {
    Tell({JournalNotice::Event::kApplyError, current, error.what()});
    throw;
  }
}

void Tnx1xJournalEngine::SetRecoveryHook(std::function<void(JournalNotice&)> hook) {
  const std::lock_guard lock(recovery_mutex);
  RecoveryHook() = std::move(hook);
}

}  // namespace nx
