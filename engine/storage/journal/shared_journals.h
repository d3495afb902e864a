#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "engine/storage/disk/flush_thread.h"
#include "engine/storage/journal/abandoned_journals.h"
#include "engine/storage/journal/journal.h"
#include "engine/storage/journal/journalled_file.h"

namespace nx {

// The journals with after images that the commits of a folder share: a commit is durable with its
// journal, and its blocks are written to the tables later.
//
// This is a group commit: commits that arrive while a journal is being written share the next one.
// That one waits a moment for the sessions that took part in the last one. Journals count side by
// side until a checkpoint has written and synced their tables and cleared their flags. Then their
// files wait under new numbers for further commits. Any thread may call.
class SharedJournals final : private TnxFlushRequest {
  struct Group;

 public:
  struct Settings {
    // When this many journals count, the next commit waits for a checkpoint.
    size_t most_journals = 64;
    // Checkpoints run in the background, once half as many count or commits pause.
    bool in_background = true;
  };
  SharedJournals(std::string folder, Settings settings, AbandonedJournals& abandoned);
  // Every file was released.
  ~SharedJournals();

  using Block = std::pair<JournalledFile*, TnxBlockNumber>;

  // A commit from the moment when it is durable until everybody reads its blocks. Checkpoints wait
  // for that, since they write what is read.
  class Commit {
   public:
    // Returns when the records of these blocks are durable. Nothing else may be written to their
    // files meanwhile, and what was written to them without such a journal must be durable. When
    // this throws the journal doesn't count, or the files refuse changes.
    Commit(SharedJournals& journals, std::span<const Block> blocks, const JournalRecords& records);
    ~Commit();
    Commit(const Commit&) = delete;
    Commit& operator=(const Commit&) = delete;

   private:
    SharedJournals& journals_;
    std::shared_ptr<Group> group_;
  };

  // Comes before everything that a redo must not undo: other writes to the table file, and its
  // closing. Afterwards no journal names it. Throws while the disk fails. The last try doesn't: it
  // abandons the journals, and their files refuse changes.
  void Release(const std::string& path, bool last_try = false);

 private:
  using Journal = std::unique_ptr<Tnx1xJournalEngine>;
  using Groups = std::vector<std::shared_ptr<Group>>;

  std::shared_ptr<Group> Join(std::span<const Block> blocks, const JournalRecords& records);
  void Write(Group& group) noexcept;
  void WriteJournal(Group& group);
  void SettleOrAbandon(Group& group) noexcept;
  Journal TakeSpare();
  Journal PopSpare();
  [[nodiscard]] size_t Counting();
  [[nodiscard]] bool Names(const std::string& path);
  void FlushFile() noexcept override;

  // With checkpoint_mutex_ held.
  [[nodiscard]] bool AllInPlace();
  void Checkpoint(bool last_try = false);
  // Both return whether the journals have new names, under which their files may be used again.
  bool MakeNeedless(const Groups& groups, bool last_try);
  static bool Clear(const Groups& round);
  struct ChangedBlocks {
    JournalledFile* file;
    std::vector<TnxBlockNumber> numbers;
  };
  static std::vector<ChangedBlocks> ChangesOf(const Groups& groups);
  static std::vector<Groups> RoundsOfClearing(const Groups& groups);
  void MakeSpares(size_t count);
  void AddSpares(std::vector<Journal> journals);

  const std::string folder_;
  const Settings settings_;
  AbandonedJournals& abandoned_;

  // The number of the last journal that was made durable. Belongs to the thread that writes one.
  uint64_t last_durable_ = 0;

  // Held during a checkpoint, and while spare journals get their numbers, so that these rise in
  // order.
  std::mutex checkpoint_mutex_;

  std::mutex mutex_;                             // guards what follows, and the groups
  std::shared_ptr<Group> gathering_;             // the commits that wait for the next journal
  bool writing_ = false;                         // a journal is being written
  std::condition_variable turn_;                 // notified when that is done
  std::deque<std::shared_ptr<Group>> counting_;  // with journals that count, the oldest first
  std::condition_variable published_;            // notified when readers see all commits of a group
  std::deque<Journal> spares_;                   // with durable names, the lowest number first
  std::chrono::steady_clock::time_point last_commit_;
  size_t expected_ = 0;  // how many commits the next journal waits for
  std::chrono::steady_clock::time_point expected_until_;
  std::condition_variable complete_;  // notified when they have come
};

}  // namespace nx
