#include "engine/storage/journal/shared_journals.h"

#include <gtest/gtest.h>

#include <latch>
#include <thread>
#include <utility>

#include "engine/base/thread/lock.h"
#include "engine/storage/disk/file_system_testing.h"

namespace nx {
namespace {

// Its first sync lasts until the test ends it.
struct SlowTable final : JournalledFile {
  [[nodiscard]] const std::string& Name() const override { return name; }
  [[nodiscard]] TnxBaseTransactionMgr* Folder() const override { return nullptr; }
  void MakeDurable(std::span<const TnxBlockNumber>) override {
    if (!std::exchange(slow, false)) return;
    syncing.SignalEvent();
    may_end.WaitFor();
  }
  void Refuse(const std::exception_ptr&) override { ADD_FAILURE(); }
  [[nodiscard]] bool Refuses() const override { return false; }

  std::string name = "/db/t.nx1";
  bool slow = true;
  TnxEvent syncing;
  TnxEvent may_end;
};

class SharedJournalsThreadsTest : public testing::Test {
 protected:
  SharedJournalsThreadsTest() {
    records_.AddBlock(table_.name, {}, 0, TnxBlockSize::nxbs4k, JournalRecords::Image::kAfter);
  }
  void Commit(SharedJournals& journals) {
    const SharedJournals::Commit commit(journals, blocks_, records_);
  }

  RecordingFileSystem system_{Disk{{"/db/", {}}}};
  AbandonedJournals abandoned_{"/db/"};
  SlowTable table_;
  const SharedJournals::Block blocks_[1] = {{&table_, 0}};
  JournalRecords records_;
};

// Nothing shows when a commit has joined its group, so the test tries until all were in time.
TEST_F(SharedJournalsThreadsTest, CommitsThatArriveMeanwhileShareTheNextJournal) {
  constexpr size_t kLate = 3;
  size_t shared = 0;
  for (int tries = 0; tries < 1000 && shared < kLate; ++tries) {
    SharedJournals journals("/db/", {.most_journals = 1, .in_background = false}, abandoned_);
    table_.slow = true;
    Commit(journals);
    {
      std::latch coming(kLate);
      std::vector<std::jthread> sessions;
      sessions.emplace_back([&] { Commit(journals); });  // is held up in a checkpoint
      table_.syncing.WaitFor();
      for (size_t i = 0; i < kLate; ++i)
        sessions.emplace_back([&] {
          coming.count_down();
          Commit(journals);
        });
      coming.wait();
      std::this_thread::yield();
      table_.may_end.SignalEvent();
    }
    shared =
        system_.Status("/db/" + system_.ListFiles("/db/").at(0))->size / records_.Content().size();
    journals.Release(table_.name);
  }
  EXPECT_EQ(shared, kLate);
}

// It would write the old blocks, and clear the flag of the journal that has the new ones.
TEST_F(SharedJournalsThreadsTest, ACheckpointWaitsForCommitsThatNobodyReadsYet) {
  SharedJournals journals("/db/", {.most_journals = 2}, abandoned_);
  table_.may_end.SignalEvent();
  {
    const SharedJournals::Commit writing(journals, blocks_, records_);
    EXPECT_FALSE(table_.syncing.WaitForQuietly(20));
  }
  table_.syncing.WaitFor();
  journals.Release(table_.name);
}

}  // namespace
}  // namespace nx
