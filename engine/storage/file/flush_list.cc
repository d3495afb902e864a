#include "engine/storage/file/flush_list.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "engine/storage/cache/block_scope.h"
#include "engine/storage/file/base_file.h"
#include "engine/storage/file/buffer_manager.h"

namespace nx {
namespace {

// So many neighbouring blocks are written at once.
constexpr size_t kMostBlocks = 256;

// New blocks at the end of the file come first, then changed ones, then blocks 1 and 2, and block 0
// at last.
int WriteOrder(TnxBlockNumber number, uint32_t physical_blocks) {
  if (number == 0) return 3;
  if (number < 3) return 2;
  return number < physical_blocks ? 1 : 0;
}

ErrorCode CurrentError() {
  try {
    throw;
  } catch (const EnxBaseException& e) {
    return e.Code();
  } catch (...) {
    return ErrorCode::kWriteFailure;
  }
}

}  // namespace

TnxFlushList::TnxFlushList(TnxBaseTransaction& transaction) : transaction_(transaction) {
  for (ChangedFile* const file : transaction.Files()) {
    auto* const blocks = static_cast<FileBlocks*>(file);
    if (!blocks->File().Has(nxfaTemporary)) files_.push_back(blocks);
  }
}

TnxFlushList::~TnxFlushList() {
  for (FileBlocks* const blocks : files_) blocks->File().ResumeSyncing();
}

void TnxFlushList::Flush() {
  nxCheckErrorCode(transaction_.CheckState());
  if (files_.empty()) return;
  Prepare();
  try {
    if (transaction_.State().fail_safe) WriteJournals();
    WriteTables();
    if (!transaction_.State().fail_safe) {
      for (FileBlocks* const blocks : files_) blocks->File().SyncSoon();
      return;
    }
    for (FileBlocks* const blocks : files_) blocks->File().SyncNow();
  } catch (...) {
    Restore(CurrentError());
    throw;
  }
  InvalidateJournals();
  if (journals_.size() == 1) journals_[0].owner->KeepJournal(std::move(journals_[0].engine));
}

// Whatever can go wrong should do so here, where nothing is written yet.
void TnxFlushList::Prepare() {
  const BlockScope scope;
  for (FileBlocks* const blocks : files_) {
    if (transaction_.State().fail_safe) {
      blocks->File().StopSyncing();
      blocks->File().SyncName();
    }
    blocks->File().CheckWritable();
    std::byte* const header = blocks->DirtyBlock(transaction_, 0, 0);
    Store<TnxLSN>(header + block_header::kLsn, transaction_.LSN());
  }
  for (const auto& version : transaction_.TransLevel().Blocks()) {
    const auto file = std::ranges::find(files_, version->file);
    if (file == files_.end()) continue;
    if (version->place.OnlyInMemory())
      (*file)->Format().ValidateBlock(version->place.Bytes(), version->number);
    changes_.push_back({static_cast<size_t>(file - files_.begin()),
                        WriteOrder(version->number, (*file)->File().PhysicalBlockCount()),
                        version.get()});
  }
  std::vector<TnxBlockNumber> last_blocks(files_.size());
  for (const Change& change : changes_)
    last_blocks[change.file] = std::max(last_blocks[change.file], change.version->number);
  for (size_t i = 0; i < files_.size(); ++i) files_[i]->File().PrepareFlushFile(last_blocks[i]);
}

// A journal lies in the folder of its tables, where the next start looks for it. Where a
// transaction has changed tables of several folders, each gets a journal of everything, all with
// one name; they count only together.
void TnxFlushList::WriteJournals() {
  for (FileBlocks* const blocks : files_) {
    TnxBaseTransactionMgr* const owner = blocks->File().Transactions();
    if (owner != nullptr && std::ranges::find(journals_, owner, &Journal::owner) == journals_.end())
      journals_.push_back({owner, nullptr});
  }
  if (journals_.empty()) return;
  for (Journal& journal : journals_) {
    journal.engine = journal.owner->CreateJournal(transaction_.LSN(), journals_.size() == 1);
    journal.engine->PrepareJournal();
  }
  std::vector<std::byte> coded;
  for (const Change& change : changes_) {
    const BlockScope scope;
    TnxBaseFile& file = files_[change.file]->File();
    const BlockFormat& format = files_[change.file]->Format();
    const TnxBlockNumber number = change.version->number;
    coded.resize(format.Size());
    for (const bool before : {true, false}) {
      if (!journals_[0].engine->Wants(before)) continue;
      if (before && !Existed(change)) {
        std::ranges::fill(coded, std::byte{0});
      } else {
        const Bytes block{before ? files_[change.file]->KeepCommitted(number)
                                 : files_[change.file]->VersionBytes(*change.version),
                          format.Size()};
        file.CodeBlocks(number, {&block, 1}, coded);
      }
      for (const Journal& journal : journals_)
        journal.engine->AddBlock(file.Name(), number, format.block_size, before, coded);
    }
  }
  for (const Journal& journal : journals_) journal.engine->FinalizeJournal();
}

bool TnxFlushList::Existed(const Change& change) const {
  return change.version->number < files_[change.file]->UsedBlocks(nullptr);
}

void TnxFlushList::WriteTables() {
  for (const Change& change : changes_) {
    const BlockScope scope;
    if (Existed(change)) files_[change.file]->KeepCommitted(change.version->number);
  }
  tables_touched_ = true;
  std::ranges::sort(changes_, {}, [](const Change& change) {
    return std::tuple(change.file, change.order, change.version->number);
  });
  const BlockCache& cache = transaction_.TransBufferManager().Cache();
  std::vector<Bytes> run;
  std::vector<std::vector<std::byte>> brought;
  for (auto change = changes_.begin(); change != changes_.end();) {
    FileBlocks& blocks = *files_[change->file];
    const size_t file = change->file;
    const TnxBlockNumber first = change->version->number;
    run.clear();
    brought.clear();
    // What is on the disk was written while the transaction went on.
    for (; change != changes_.end() && change->file == file && run.size() < kMostBlocks &&
           change->version->number == first + run.size() && !change->version->place.OnDisk();
         ++change) {
      const BlockPlace place = change->version->place;
      if (place.InMemory()) {
        run.emplace_back(place.Bytes(), blocks.Format().Size());
      } else {
        brought.emplace_back(blocks.Format().Size());
        cache.TempStorage().PeekBlock(place.Number(), brought.back());
        blocks.Format().ValidateBlock(brought.back().data(), change->version->number);
        run.emplace_back(brought.back());
      }
    }
    if (run.empty()) {
      ++change;
    } else {
      blocks.File().WriteBlocks(first, run);
    }
  }
}

// Writes the old content over what was changed. When the disk doesn't take even that, the memory
// has the only whole copy: the files can be read but not changed, and the journal stays for the
// next start.
void TnxFlushList::Restore(ErrorCode code) {
  try {
    if (tables_touched_) {
      for (const Change& change : changes_) {
        if (!Existed(change)) continue;
        const BlockScope scope;
        FileBlocks& blocks = *files_[change.file];
        const TnxBlockNumber number = change.version->number;
        const Bytes block{blocks.KeepCommitted(number), blocks.Format().Size()};
        blocks.File().WriteBlocks(number, {&block, 1});
      }
      if (transaction_.State().fail_safe)
        for (FileBlocks* const blocks : files_) blocks->File().SyncNow();
      for (const Change& change : changes_)
        if (Existed(change)) files_[change.file]->RestoreCommitted(change.version->number);
    }
    for (const Journal& journal : journals_)
      if (journal.engine != nullptr) journal.engine->Invalidate();
  } catch (const std::exception&) {
    Refuse(code);
  }
}

// Journals count only together, so the commit is done as soon as the first one doesn't. While that
// one may still count, the next start decides, and finds whole tables as long as nobody touches
// them.
void TnxFlushList::InvalidateJournals() {
  for (const Journal& journal : journals_) {
    try {
      journal.engine->Invalidate();
    } catch (...) {
      if (&journal != &journals_.front()) continue;
      Refuse(CurrentError());
      throw;
    }
  }
}

void TnxFlushList::Refuse(ErrorCode code) {
  for (FileBlocks* const blocks : files_) blocks->File().Refuse(code);
  for (const Journal& journal : journals_)
    if (journal.engine != nullptr) journal.engine->Abandon();
}

}  // namespace nx
