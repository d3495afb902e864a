#include "engine/storage/journal/shared_journals.h"

#include <algorithm>
#include <exception>
#include <iterator>
#include <map>
#include <utility>

#include "engine/storage/journal/journal_seal.h"

namespace nx {
namespace {

// After this time without commits, a folder keeps only one spare journal.
constexpr std::chrono::milliseconds kQuiet(400);
// No commit waits longer for others to share its journal.
constexpr std::chrono::steady_clock::duration kLongestGathering = std::chrono::milliseconds(2);

void AddOnce(std::vector<JournalledFile*>& files, JournalledFile* file) {
  if (std::find(files.rbegin(), files.rend(), file) == files.rend()) files.push_back(file);
}

}  // namespace

// The commits of one journal. The first of them writes it for all.
struct SharedJournals::Group : std::enable_shared_from_this<Group> {
  std::vector<Bytes> records;
  Bytes last_record;
  std::vector<Block> blocks;
  std::vector<JournalledFile*> files;  // the files of `blocks`
  size_t unpublished = 0;              // commits whose blocks nobody reads yet
  Journal journal;

  bool decided = false;
  std::condition_variable decision;
  std::exception_ptr failure;
};

SharedJournals::SharedJournals(std::string folder, Settings settings, AbandonedJournals& abandoned)
    : folder_(std::move(folder)), settings_(settings), abandoned_(abandoned) {}

SharedJournals::~SharedJournals() {
  if (last_commit_ == std::chrono::steady_clock::time_point()) return;
  TnxFlushThread::Eager().DequeueFlush(*this);  // first, since it may ask the other one
  TnxFlushThread::Instance().DequeueFlush(*this);
}

SharedJournals::Commit::Commit(SharedJournals& journals, std::span<const Block> blocks,
                               const JournalRecords& records)
    : journals_(journals), group_(journals.Join(blocks, records)) {
  if (group_->failure == nullptr) return;
  // Each session gets an exception of its own, so that no thread frees the one that another reads.
  try {
    std::rethrow_exception(group_->failure);
  } catch (const EnxBaseFileException& error) {
    throw EnxBaseFileException(error);
  } catch (const EnxServerException& error) {
    throw EnxServerException(error);
  }
}

SharedJournals::Commit::~Commit() {
  const std::lock_guard lock(journals_.mutex_);
  if (--group_->unpublished == 0) journals_.published_.notify_all();
}

// Returns when the group's journal is written, or has failed.
//
// Sessions that commit without pause would split into two groups that take turns, and each commit
// would wait for two journals. So a journal expects as many commits as the last one had, and those
// that came meanwhile; it waits for them half as long as the last one took.
std::shared_ptr<SharedJournals::Group> SharedJournals::Join(std::span<const Block> blocks,
                                                            const JournalRecords& records) {
  std::unique_lock lock(mutex_);
  const std::shared_ptr<Group> group = gathering_ ? gathering_ : std::make_shared<Group>();
  group->records.reserve(group->records.size() + 1);  // so that a commit joins wholly or not at all
  group->blocks.insert(group->blocks.end(), blocks.begin(), blocks.end());
  group->records.push_back(records.Content());
  group->last_record = records.LastRecord();
  if (++group->unpublished > 1) {
    if (!writing_ && group->unpublished == expected_) complete_.notify_one();
    group->decision.wait(lock, [&] { return group->decided; });
    return group;
  }
  gathering_ = group;
  turn_.wait(lock, [this] { return !writing_; });
  complete_.wait_until(lock, expected_until_, [&] { return group->unpublished >= expected_; });
  gathering_ = nullptr;
  writing_ = true;
  lock.unlock();
  Write(*group);
  return group;
}

void SharedJournals::Write(Group& group) noexcept {
  const auto begin = std::chrono::steady_clock::now();
  try {
    for (const auto& [file, number] : group.blocks) AddOnce(group.files, file);
    group.journal = TakeSpare();
    WriteJournal(group);
  } catch (...) {
    group.failure = std::current_exception();
    if (group.journal != nullptr) IgnoreFailure([&] { group.journal->Invalidate(); });
    if (group.journal != nullptr && !group.journal->MayCount()) group.journal = nullptr;
    if (group.journal != nullptr) SettleOrAbandon(group);
  }
  std::unique_lock lock(mutex_);
  if (group.failure == nullptr) counting_.push_back(group.shared_from_this());
  const bool many = 2 * counting_.size() >= settings_.most_journals;
  last_commit_ = std::chrono::steady_clock::now();
  expected_ = group.unpublished + (gathering_ == nullptr ? 0 : gathering_->unpublished);
  expected_until_ = last_commit_ + std::min((last_commit_ - begin) / 2, kLongestGathering);
  writing_ = false;
  group.decided = true;
  lock.unlock();
  turn_.notify_one();
  group.decision.notify_all();
  if (!settings_.in_background) return;
  // During a checkpoint, most journals that count are about to be cleared. If this asked for
  // another one, that would sync all tables for the few commits that have come meanwhile.
  if (many && std::unique_lock(checkpoint_mutex_, std::try_to_lock))
    TnxFlushThread::Eager().EnqueueFlush(*this);
  TnxFlushThread::Instance().EnqueueFlush(*this);  // also lets the spares go when commits pause
}

void SharedJournals::WriteJournal(Group& group) {
  group.journal->WriteAtOnce(group.records, group.last_record, last_durable_);
  last_durable_ = JournalSeal::NumberOf(group.journal->FileName());
}

// The journal may count, and can't be made not to. So it is made to count, which is a success. The
// disk may have lost any part of it, so all of it is written again.
void SharedJournals::SettleOrAbandon(Group& group) noexcept {
  const std::exception_ptr reason = std::current_exception();
  try {
    if (!group.journal->InPlace()) throw EnxBaseFileException(ErrorCode::kWriteFailure);
    WriteJournal(group);
    group.failure = nullptr;
    return;
  } catch (...) {
  }
  abandoned_.Add(*group.journal, group.files, reason);
  try {
    try {
      std::rethrow_exception(group.failure);
    } catch (...) {
      RaiseInDoubt();
    }
  } catch (...) {
    group.failure = std::current_exception();
  }
}

SharedJournals::Journal SharedJournals::TakeSpare() {
  Journal spare = PopSpare();
  if (spare != nullptr && spare->InPlace()) return spare;
  const std::lock_guard checkpoint(checkpoint_mutex_);
  if (Counting() >= settings_.most_journals) {
    Checkpoint(/*last_try=*/true);  // one table that can't be synced must not hold up all others
  } else if (spare != nullptr || !AllInPlace()) {
    Checkpoint();  // who has taken a spare journal away may have taken those that count, too
  }
  while ((spare = PopSpare()) != nullptr)
    if (spare->InPlace()) return spare;
  // Makes as many spare journals as are in use, since one sync of the folder makes all their names
  // durable.
  const size_t counting = Counting();
  try {
    MakeSpares(std::min(counting + 1, settings_.most_journals - counting));
  } catch (const EnxBaseFileException&) {
    if (counting == 0) throw;
    // The process may open no more files, or the disk is full. A checkpoint frees the journals that
    // there are.
    Checkpoint();
    if ((spare = PopSpare()) != nullptr) return spare;
    MakeSpares(1);
  }
  return PopSpare();
}

void SharedJournals::MakeSpares(size_t count) {
  std::vector<Journal> journals(count);
  for (Journal& journal : journals)
    journal = std::make_unique<Tnx1xJournalEngine>(JoinPath(folder_, Tnx1xJournalEngine::NewName()),
                                                   TnxJournalKind::kAfterImages);
  journals.front()->SyncNames();
  AddSpares(std::move(journals));
}

SharedJournals::Journal SharedJournals::PopSpare() {
  const std::lock_guard lock(mutex_);
  if (spares_.empty()) return nullptr;
  Journal spare = std::move(spares_.front());
  spares_.pop_front();
  return spare;
}

void SharedJournals::AddSpares(std::vector<Journal> journals) {
  const std::lock_guard lock(mutex_);
  std::ranges::move(journals, std::back_inserter(spares_));
}

size_t SharedJournals::Counting() {
  const std::lock_guard lock(mutex_);
  return counting_.size();
}

// True if no journal that counts was removed.
bool SharedJournals::AllInPlace() {
  std::unique_lock lock(mutex_);
  const Groups groups(counting_.begin(), counting_.end());
  lock.unlock();
  return std::ranges::all_of(groups, [](const auto& group) { return group->journal->InPlace(); });
}

bool SharedJournals::Names(const std::string& path) {
  const std::lock_guard lock(mutex_);
  return std::ranges::any_of(counting_, [&](const auto& group) {
    return std::ranges::any_of(
        group->files, [&](const JournalledFile* file) { return SameTable(file->Name(), path); });
  });
}

void SharedJournals::Release(const std::string& path, bool last_try) {
  if (!Names(path)) return;
  const std::lock_guard checkpoint(checkpoint_mutex_);
  if (Names(path)) Checkpoint(last_try);
}

void SharedJournals::FlushFile() noexcept {
  const std::lock_guard checkpoint(checkpoint_mutex_);
  try {
    Checkpoint();
  } catch (...) {
    return TnxFlushThread::Instance().EnqueueFlush(*this);
  }
  std::vector<Journal> surplus;  // whose files vanish once the mutex is free again
  const std::lock_guard lock(mutex_);
  if (std::chrono::steady_clock::now() - last_commit_ < kQuiet) return;
  for (; spares_.size() > 1; spares_.pop_back()) surplus.push_back(std::move(spares_.back()));
}

// The order in which journals are cleared, in rounds; within a round it doesn't matter. If an old
// image of a block stayed after the newest one was cleared, recovery would write the old one into
// the table. So journals with older images are cleared in earlier rounds.
std::vector<SharedJournals::Groups> SharedJournals::RoundsOfClearing(const Groups& groups) {
  std::map<Block, size_t> newest;
  for (size_t i = 0; i < groups.size(); ++i)
    for (const Block& block : groups[i]->blocks) newest[block] = i;
  std::vector<size_t> round_of(groups.size());
  std::vector<Groups> rounds(groups.size());
  for (size_t i = 0; i < groups.size(); ++i) {
    rounds[round_of[i]].push_back(groups[i]);
    for (const Block& block : groups[i]->blocks)
      if (const size_t later = newest[block]; later != i)
        round_of[later] = std::max(round_of[later], round_of[i] + 1);
  }
  std::erase_if(rounds, &Groups::empty);
  return rounds;
}

// Each block once, however many commits have changed it.
std::vector<SharedJournals::ChangedBlocks> SharedJournals::ChangesOf(const Groups& groups) {
  std::vector<ChangedBlocks> changes;
  for (const auto& group : groups) {
    for (const auto& [file, number] : group->blocks) {
      auto changed = std::ranges::find(changes, file, &ChangedBlocks::file);
      if (changed == changes.end()) changed = changes.insert(changed, {file, {}});
      changed->numbers.push_back(number);
    }
  }
  for (auto& [file, numbers] : changes) {
    std::ranges::sort(numbers);
    numbers.erase(std::ranges::unique(numbers).begin(), numbers.end());
  }
  return changes;
}

// While the disk fails the journals go on counting, and the next checkpoint tries again. After the
// last try, or when no try can make a file whole, they are left to recovery. Then all their files
// refuse changes, so that every newer journal that names one of them stays too. A file that refuses
// changes because somebody has replaced it needs none of them, and holds nobody up.
bool SharedJournals::MakeNeedless(const Groups& groups, bool last_try) {
  const std::vector<ChangedBlocks> changes = ChangesOf(groups);
  const JournalledFile* file = nullptr;
  try {
    for (const ChangedBlocks& changed : changes) {
      file = changed.file;
      changed.file->MakeDurable(changed.numbers);
    }
    file = nullptr;
    bool renamed = true;
    for (const Groups& round : RoundsOfClearing(groups)) renamed = Clear(round) && renamed;
    return renamed;
  } catch (...) {
    if (!last_try && (file == nullptr || !file->Refuses())) throw;
    for (const auto& group : groups)
      if (group->journal->MayCount())
        abandoned_.Add(*group->journal, group->files, std::current_exception());
    return false;
  }
}

bool SharedJournals::Clear(const Groups& round) {
  std::vector<Tnx1xJournalEngine*> journals;
  for (const auto& group : round) journals.push_back(group->journal.get());
  try {
    Tnx1xJournalEngine::InvalidateByName(journals);
    return true;
  } catch (const EnxServerException&) {
    for (Tnx1xJournalEngine* const journal : journals) journal->Invalidate();
    return false;
  }
}

void SharedJournals::Checkpoint(bool last_try) {
  std::unique_lock lock(mutex_);
  const Groups groups(counting_.begin(), counting_.end());
  for (const auto& group : groups) published_.wait(lock, [&] { return group->unpublished == 0; });
  lock.unlock();
  const bool renamed = MakeNeedless(groups, last_try);
  lock.lock();
  counting_.erase(counting_.begin(), counting_.begin() + std::ssize(groups));
  lock.unlock();
  if (!renamed) return;  // the next commit makes new ones
  IgnoreFailure([&] {
    std::vector<Journal> cleared;
    for (const auto& group : groups) cleared.push_back(std::move(group->journal));
    std::ranges::sort(cleared, {}, [](const Journal& journal) -> const std::string& {
      return journal->FileName();
    });
    AddSpares(std::move(cleared));
  });
}

}  // namespace nx
