// A server whose disk fails for a while comes back without a restart.

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <thread>

#include "engine/server/folder/open_folders.h"
#include "engine/server/pairs_testing.h"
#include "engine/storage/file/disk_file.h"
#include "engine/storage/journal/transaction_manager.h"

namespace nx {
namespace {

using enum ErrorCode;

// Has a cursor on each of two tables, whose first rows are committed.
class School : public TestServer {
 public:
  explicit School(TnxServerEngineOptions options) : TestServer({}, options) {
    for (const char* const table : {"A", "B"}) BuildPairs(*database, table);
    OpenCursors();
    for (const auto* const pairs : {&a, &b}) (*pairs)->Put(1, 1);
  }

  void OpenCursors() {
    a = std::make_unique<Pairs>(*database, "A");
    b = std::make_unique<Pairs>(*database, "B");
  }
  void CloseCursors() {
    a.reset();
    b.reset();
  }
  // What the background would try a little later.
  void Checkpoint() {
    // The way from the cursor to the file under its table. It needs cursor a to be open.
    const TableUse& use = *dynamic_cast<InxTableCursor&>(*a->Cursor()).UsedTable();
    DiskFile& file = *use.Root().MainFile().Blocks().Disk();
    // Two separate attempts, so that a failed sync doesn't keep the release from being tried.
    IgnoreFailure([&] { file.Sync(); });
    IgnoreFailure([&] { file.Folder()->Shared().Release(file.Name()); });
  }
  // The disk fails from this step on, of a commit and the syncs behind it. False when there are
  // fewer.
  bool FailFrom(size_t step) {
    // Counts from now, so the steps that set up the tables don't matter. If 120 are done and
    // `step` is 5, the disk fails from 125 on, and the result is false unless the count gets
    // beyond 125. The loops of the tests end there.
    const size_t first = disk.Steps() + step;
    disk.FailStep(first, true);
    // Remembers whether the commit was reported as done, since only then must row 2 be found
    // later.
    promised = CodeOf([&] { a->Put(2, 2); }) == kSuccess;
    Checkpoint();
    return disk.Steps() > first;
  }
  bool TakesChanges() {
    return CodeOf([&] {
             for (const auto* const pairs : {&a, &b}) (*pairs)->Put(3, 3);
           }) == kSuccess;
  }
  // A commit that was in doubt may have happened.
  void ExpectAllRows() {
    Pairs::Map rows = a->Walk();
    // Row 2 is taken out before the comparison, so one expected map fits both outcomes. Table b
    // never got that row and must equal what is left.
    EXPECT_TRUE(rows.erase(2) == 1 || !promised);
    EXPECT_EQ(rows, (Pairs::Map{{1, 1}, {3, 3}}));
    EXPECT_EQ(b->Walk(), rows);
  }

  // Declared before the cursors, so it is destroyed after them.
  const std::shared_ptr<TnxServerDatabase> database = Connect();
  std::unique_ptr<Pairs> a;
  std::unique_ptr<Pairs> b;
  bool promised = false;
};

class FailingDiskThreadsTest : public testing::Test {
 protected:
  ~FailingDiskThreadsTest() override {
    // The journal class is a static setting that outlasts a test. Resetting it here also works
    // when an ASSERT has left the test early.
    Tnx1xJournalEngine::SetJournalEngineClass("Tnx1xRollbackJournalEngine");
  }
};

TEST_F(FailingDiskThreadsTest, TablesCanBeReadMeanwhileAndChangedOnceTheyWereUnused) {
  for (const char* const kind : {"Tnx1xRollbackJournalEngine", "Tnx1xCommitJournalEngine"}) {
    Tnx1xJournalEngine::SetJournalEngineClass(kind);
    for (size_t step = 0; !HasFailure(); ++step) {
      SCOPED_TRACE(fmt::format("{}, step {}", kind, step));
      School school(seoForceFailSafe);
      if (!school.FailFrom(step)) break;
      // With the cursors closed nobody uses the tables, so they can be closed for recovery. The
      // disk still fails at this point, yet row 1 must be readable.
      school.CloseCursors();
      school.engine.Folders().CloseTablesForRecovery();
      school.OpenCursors();
      EXPECT_EQ(school.a->Get(1), 1);

      // A step that is never reached: the disk works again.
      school.disk.FailStep(SIZE_MAX);
      // Only a is closed, so table B is still in use during this attempt. Reading A must work all
      // the same; changes are demanded only after both cursors were closed.
      school.a.reset();
      school.engine.Folders().CloseTablesForRecovery();
      EXPECT_EQ(Pairs(*school.database, "A").Get(1), 1);
      school.CloseCursors();
      school.engine.Folders().CloseTablesForRecovery();
      school.OpenCursors();
      ASSERT_TRUE(school.TakesChanges());
      school.ExpectAllRows();
    }
  }
}

TEST_F(FailingDiskThreadsTest, AfterOrdinaryCommitsEvenOpenCursorsGoOn) {
  for (size_t step = 0; !HasFailure(); ++step) {
    SCOPED_TRACE(step);
    School school(0);
    if (!school.FailFrom(step)) break;
    school.Checkpoint();
    // The disk still fails, so a change must be refused rather than reported as done.
    EXPECT_FALSE(school.TakesChanges());
    school.disk.FailStep(SIZE_MAX);
    ASSERT_TRUE(school.TakesChanges());
    school.CloseCursors();
    school.engine.Close();
    TestServer next(
        school.disk.CutPower(school.disk.Steps(), RecordingFileSystem::Unsynced::kLost));
    // Rows 1 and 3 make two, and a promised row 2 makes three. Unlike in ExpectAllRows, a commit
    // that reported a failure must not show up here.
    EXPECT_EQ(Pairs(*next.Connect(), "A").Walk().size(), school.promised ? 3u : 2u);
  }
}

TEST_F(FailingDiskThreadsTest, TheEngineSeesToTheRecoveryByItself) {
  School school(seoForceFailSafe);
  ASSERT_TRUE(school.FailFrom(5));  // between the writes to the table
  school.disk.FailStep(SIZE_MAX);
  ASSERT_FALSE(school.TakesChanges());
  // Waits at least 10 seconds in all, 500 times 20 ms, before it gives up. The cursors are closed
  // during each sleep, because the engine can only recover tables that are unused.
  for (int tries = 0; tries < 500 && !school.TakesChanges(); ++tries) {
    school.CloseCursors();
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    school.OpenCursors();
  }
  school.ExpectAllRows();
}

}  // namespace
}  // namespace nx
