#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <csignal>
#include <cstdlib>
#include <thread>

#include "engine/base/error_testing.h"
#include "engine/base/setting_testing.h"
#include "engine/storage/disk/file_system_testing.h"
#include "engine/storage/file/storage_testing.h"

namespace nx {
namespace {

using Unsynced = RecordingFileSystem::Unsynced;

constexpr int32_t kOwner = 7;

// A table whose first two blocks hold the same number after every commit.
class Counter {
 public:
  Counter(TnxBufferManager& manager, TnxBaseTransactionMgr& folder, size_t name)
      : manager_(manager),
        table_(manager, Path(name, folder.Folder()), {.transactions = &folder}) {}
  static std::string Path(size_t name, std::string_view folder = "/db/") {
    return fmt::format("{}{}.nx1", folder, name);
  }

  void Set(TnxBaseTransaction& transaction, uint32_t number, uint32_t blocks = 2) {
    const BlockScope scope;
    for (TnxBlockNumber block = 1; block <= blocks; ++block) {
      if (!table_.access.ValidBlock(&transaction, block))
        table_.access.GetNewBlock(transaction, kOwner, BlockSignature("TEST"));
      Store<uint32_t>(table_.access.DirtyBlock(transaction, block, kOwner), 100, number);
    }
  }
  void Set(uint32_t number) {
    TestTransaction transaction(manager_, {.fail_safe = true});
    Set(transaction, number);
    transaction.Commit();
  }
  uint32_t Get() {
    const BlockScope scope;
    if (!table_.access.ValidBlock(nullptr, 1)) return 0;
    const auto number = Load<uint32_t>(table_.access.GetBlock(nullptr, 1, kOwner), 100);
    EXPECT_EQ(Load<uint32_t>(table_.access.GetBlock(nullptr, 2, kOwner), 100), number);
    return number;
  }

 private:
  TnxBufferManager& manager_;
  TestTable table_;
};

class DurableCommitTest : public testing::Test {
 protected:
  DurableCommitTest() { Tnx1xJournalEngine::SetJournalEngineClass("Tnx1xCommitJournalEngine"); }
  ~DurableCommitTest() override {
    Tnx1xJournalEngine::SetJournalEngineClass("Tnx1xRollbackJournalEngine");
  }

  std::vector<std::string> Journals() {
    std::vector<std::string> names = system_.ListFiles("/db/");
    std::erase_if(names, [](const std::string& name) { return !name.ends_with(".n$2"); });
    return names;
  }
  // What the next start finds in a table.
  static uint32_t Recovered(Disk disk, size_t name) {
    const RecordingFileSystem next(std::move(disk));
    Tnx1xJournalEngine::Check("/db/");
    TnxBufferManager manager("/tmp");
    TnxBaseTransactionMgr folder("/db/");
    return Counter(manager, folder, name).Get();
  }
  uint32_t AfterPowerCut(size_t name) {
    return Recovered(system_.CutPower(system_.Steps(), Unsynced::kLost), name);
  }

  RecordingFileSystem system_{Disk{{"/db/", {}}}};
  TnxBufferManager manager_{"/tmp"};
  TnxBaseTransactionMgr folder_{"/db/", {.most_journals = 8, .in_background = false}};
};

// And two writes, of which the second one adds the flag.
TEST_F(DurableCommitTest, CostsOneSyncAndABoundedNumberOfJournals) {
  {
    Counter counter(manager_, folder_, 0);
    for (uint32_t number = 1; number <= 16; ++number) counter.Set(number);
    const size_t syncs = system_.Syncs();
    const size_t steps = system_.Steps();
    for (uint32_t number = 17; number <= 20; ++number) counter.Set(number);
    EXPECT_EQ(system_.Syncs() - syncs, 4u);
    EXPECT_EQ(system_.Steps() - steps, 12u);
    EXPECT_EQ(Journals().size(), 8u);
    EXPECT_EQ(AfterPowerCut(0), 20u);
  }
  // A closed table needs none of them.
  Disk disk = system_.CutPower(system_.Steps(), Unsynced::kLost);
  std::erase_if(disk, [](const auto& file) { return file.first.ends_with(".n$2"); });
  EXPECT_EQ(Recovered(disk, 0), 20u);
}

// One for the table, one for the journals with older blocks, and one for the last journal.
TEST_F(DurableCommitTest, ACheckpointNeedsNoSyncForEachJournal) {
  Counter counter(manager_, folder_, 0);
  for (uint32_t number = 1; number <= 7; ++number) counter.Set(number);
  const size_t syncs = system_.Syncs();
  folder_.Settle(Counter::Path(0));
  EXPECT_EQ(system_.Syncs() - syncs, 3u);
}

TEST_F(DurableCommitTest, TheJournalOfALargeCommitGivesItsRoomBack) {
  const auto journals_after = [this](size_t length) {
    auto journal = folder_.CreateJournal(TnxJournalKind::kAfterImages);
    const std::vector<std::byte> records(length);
    journal->PrepareJournal();
    journal->AddRecords(std::array<Bytes, 1>{records});
    journal->SyncRecords();
    folder_.KeepJournal(std::move(journal));
    return Journals().size();
  };
  EXPECT_EQ(journals_after(2 << 20), 1u);  // waits for the next commit
  EXPECT_EQ(journals_after(20 << 20), 0u);
}

TEST_F(DurableCommitTest, NoCutInACheckpointBringsOlderBlocksBack) {
  Counter first(manager_, folder_, 0);
  Counter second(manager_, folder_, 1);
  for (uint32_t number = 1; number <= 3; ++number) {
    first.Set(number);
    second.Set(number);
  }
  const size_t begin = system_.Steps();
  folder_.Settle(Counter::Path(0));
  for (size_t cut = begin; cut < system_.Steps(); ++cut)
    for (uint64_t seed = 0; seed < 8; ++seed)
      ASSERT_EQ(Recovered(system_.CutPower(cut, Unsynced::kTorn, seed), seed % 2), 3u) << cut;
}

// Only the last journal may be one that a power cut has cut off. The first one lies in a file that
// was used before.
TEST_F(DurableCommitTest, DamageInAJournalIsNoPowerCut) {
  Counter counter(manager_, folder_, 0);
  counter.Set(1);
  folder_.Settle(Counter::Path(0));
  for (uint32_t number = 2; number <= 4; ++number) counter.Set(number);
  const std::vector<std::string> names = Journals();
  constexpr size_t kSignature = 0;
  constexpr size_t kContent = 5000;
  const struct {
    size_t journal;
    size_t place;
    uint32_t number;  // 0: nothing opens
  } cases[] = {
      {0, kSignature, 4}, {2, kSignature, 4}, {0, kContent, 0}, {1, kContent, 0}, {2, kContent, 3}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    Disk disk = system_.CutPower(system_.Steps(), Unsynced::kLost);
    disk.at("/db/" + names.at(c.journal)).at(c.place) ^= std::byte{4};
    if (c.number != 0) {
      EXPECT_EQ(Recovered(disk, 0), c.number);
      continue;
    }
    const RecordingFileSystem next(disk);
    for (int start = 0; start < 2; ++start)
      EXPECT_EQ(CodeOf([] { Tnx1xJournalEngine::Check("/db/"); }), ErrorCode::kInvalidFileData);
    EXPECT_EQ(next.Now(), disk);
  }
  for (const size_t lost : {size_t{512}, std::string::npos}) {
    Disk disk = system_.CutPower(system_.Steps(), Unsynced::kLost);
    std::vector<std::byte>& journal = disk.at("/db/" + names.at(1));
    lost == std::string::npos ? journal.clear()
                              : void(std::fill_n(journal.begin(), lost, std::byte{0}));
    const RecordingFileSystem next(disk);
    EXPECT_EQ(CodeOf([] { Tnx1xJournalEngine::Check("/db/"); }), ErrorCode::kInvalidFileData);
  }
}

// The disk fails from the sync of a journal on, until that is left to recovery. Then it may hold
// any part of the journal, and whole ones behind it.
TEST_F(DurableCommitTest, AJournalInDoubtHoldsNoOtherUp) {
  Counter failing(manager_, folder_, 0);
  Counter other(manager_, folder_, 1);
  for (Counter* const counter : {&failing, &other}) counter->Set(1);
  system_.FailSteps(system_.Steps() + 2, 5);
  EXPECT_EQ(CodeOf([&] { failing.Set(2); }), ErrorCode::kWriteFailure);
  other.Set(2);
  for (uint64_t seed = 0; seed < 40; ++seed) {
    const Disk disk = system_.CutPower(system_.Steps(), Unsynced::kTorn, seed);
    EXPECT_EQ(Recovered(disk, 1), 2u);
    EXPECT_NE(Recovered(disk, 0), 0u);
  }
}

// With a spare journal among them, and without.
TEST_F(DurableCommitTest, TheNextCommitMakesUpForJournalsThatSomebodyRemoved) {
  for (uint32_t commits = 1; commits <= 2; ++commits) {
    TnxBaseTransactionMgr folder("/db/", {.in_background = false});
    Counter first(manager_, folder, 0);
    Counter second(manager_, folder, 1);
    for (uint32_t number = 1; number <= commits; ++number) first.Set(number);
    for (const std::string& name : Journals()) system_.DeleteFileOrRaise("/db/" + name);
    system_.SyncFolder("/db/");
    second.Set(commits);
    EXPECT_EQ(AfterPowerCut(0), commits);
    EXPECT_EQ(AfterPowerCut(1), commits);
  }
}

TEST_F(DurableCommitTest, ACheckpointThatFailsAtAnyStepIsTriedAgain) {
  Counter first(manager_, folder_, 0);
  Counter second(manager_, folder_, 1);
  for (uint32_t step = 0, number = 0;; ++step) {
    for (Counter* const counter : {&first, &second, &first}) counter->Set(++number);
    system_.FailStep(system_.Steps() + step, true);
    if (CodeOf([&] { folder_.Settle(Counter::Path(0)); }) == ErrorCode::kSuccess) break;
    system_.FailStep(SIZE_MAX);
    EXPECT_EQ(AfterPowerCut(0), number) << step;
    folder_.Settle(Counter::Path(0));
    EXPECT_EQ(AfterPowerCut(0), number) << step;
    EXPECT_EQ(AfterPowerCut(1), number - 1) << step;
  }
}

TEST_F(DurableCommitTest, ATableThatCannotBeSyncedHoldsNoOtherUp) {
  Counter failing(manager_, folder_, 0);
  Counter other(manager_, folder_, 1);
  folder_.Settle(Counter::Path(1));
  for (uint32_t number = 1; number <= 8; ++number) failing.Set(number);
  system_.FailStep(system_.Steps());  // in the checkpoint that makes room for a journal
  other.Set(1);
  EXPECT_EQ(AfterPowerCut(0), 8u);
  EXPECT_EQ(AfterPowerCut(1), 1u);
}

// The checkpoint meets a table that somebody has replaced, and then a disk that fails once.
TEST_F(DurableCommitTest, AReplacedTableLeavesTheJournalsToTheOthers) {
  Counter replaced(manager_, folder_, 0);
  Counter other(manager_, folder_, 1);
  std::vector<std::byte> backup;
  for (uint32_t number = 1; number <= 2; ++number) {
    backup = system_.Now().at(Counter::Path(0));
    replaced.Set(number);
    folder_.Settle(Counter::Path(0));
  }
  for (Counter* const counter : {&replaced, &other}) counter->Set(3);
  system_.CopyOver(Counter::Path(0), backup);
  system_.FailStep(system_.Steps());
  EXPECT_EQ(CodeOf([&] { folder_.Settle(Counter::Path(1)); }), ErrorCode::kWriteFailure);
  other.Set(4);
  folder_.Settle(Counter::Path(1));
  EXPECT_EQ(AfterPowerCut(0), 1u);
  EXPECT_EQ(AfterPowerCut(1), 4u);
}

TEST_F(DurableCommitTest, ATableThatTheDiskFailedWaitsForRecovery) {
  auto failed = std::make_unique<Counter>(manager_, folder_, 0);
  auto neighbour = std::make_unique<Counter>(manager_, folder_, 1);
  failed->Set(1);
  neighbour->Set(1);
  system_.ForgetWhatIsNotSynced();
  system_.FailStep(system_.Steps());  // the sync of a checkpoint
  failed.reset();
  EXPECT_EQ(CodeOf([&] { neighbour->Set(2); }), ErrorCode::kWriteFailure);
  EXPECT_THAT([&] { folder_.Settle("/db/0.NX1"); },
              testing::ThrowsMessage<EnxServerException>(
                  testing::ContainsRegex("are still in use.*/9218\\]")));
  Counter(manager_, folder_, 2).Set(1);  // other tables go on

  neighbour.reset();
  EXPECT_EQ(Counter(manager_, folder_, 0).Get(), 1u);
  system_.DeleteFileOrRaise(Counter::Path(0));
  Counter(manager_, folder_, 0).Set(5);
  EXPECT_EQ(AfterPowerCut(0), 5u);
  EXPECT_EQ(AfterPowerCut(1), 1u);
}

// In the long folder the path of the first table just fits into a record.
TEST_F(DurableCommitTest, WorksInAFolderWhosePathNoJournalCanHold) {
  for (const std::string& path : {std::string("/日本/"), "/" + std::string(248, 'x') + "/"}) {
    system_.CreateFolder(path);
    TnxBaseTransactionMgr folder(path, {.in_background = false});
    Counter first(manager_, folder, 1);
    Counter second(manager_, folder, 10);
    TestTransaction transaction(manager_, {.fail_safe = true});
    for (Counter* const counter : {&first, &second}) counter->Set(transaction, 7);
    transaction.Commit();
    const RecordingFileSystem next(system_.CutPower(system_.Steps(), Unsynced::kLost));
    Tnx1xJournalEngine::Check(path);
    TnxBaseTransactionMgr again(path);
    for (const size_t name : {1, 10}) EXPECT_EQ(Counter(manager_, again, name).Get(), 7u);
  }
}

// The parameter says how many steps of the disk fail now and then.
class DurableCommitThreadsTest : public DurableCommitTest,
                                 public testing::WithParamInterface<size_t> {
 protected:
  static constexpr size_t kSessions = 4;
  static constexpr uint32_t kCommits = 30;

  // Closes its table from time to time, and after each failure.
  void Work(TnxBaseTransactionMgr& folder, size_t session) {
    std::vector<size_t>& steps = durable_at_[session];
    while (steps.size() < kCommits && !HasFailure()) {
      const ErrorCode code = CodeOf([&] {
        Counter counter(manager_, folder, session);
        EXPECT_GE(counter.Get(), steps.size());
        do {
          counter.Set(static_cast<uint32_t>(steps.size() + 1));
          steps.push_back(system_.Steps());
          if (steps.size() % 7 == session)
            system_.FailSteps(steps.back() + steps.size(), GetParam());
        } while (steps.size() % 10 != 0);
      });
      EXPECT_TRUE(code == ErrorCode::kSuccess || GetParam() != 0);
      std::this_thread::yield();
    }
  }

  std::vector<size_t> durable_at_[kSessions];  // the step of each commit's success
};
INSTANTIATE_TEST_SUITE_P(, DurableCommitThreadsTest, testing::Values(0, 1, 4));

// With checkpoints in the background.
TEST_P(DurableCommitThreadsTest, EverySessionKeepsWhatItWasPromised) {
  system_.ForgetWhatIsNotSynced();
  size_t begin;
  {
    TnxBaseTransactionMgr folder("/db/", {.most_journals = 6});
    for (size_t session = 0; session < kSessions; ++session) Counter(manager_, folder, session);
    begin = system_.Steps();
    std::vector<std::jthread> sessions;
    for (size_t session = 0; session < kSessions; ++session)
      sessions.emplace_back([&, session] { Work(folder, session); });
  }
  for (size_t cut = begin; cut <= system_.Steps() && !HasFailure(); cut += 29) {
    const Disk disk = system_.CutPower(cut, Unsynced::kTorn, cut);
    for (size_t session = 0; session < kSessions; ++session) {
      const std::vector<size_t>& steps = durable_at_[session];
      const auto promised = std::ranges::upper_bound(steps, cut) - steps.begin();
      EXPECT_GE(Recovered(disk, session), promised) << cut;
    }
  }
}

// Another process, which commits to real files on many threads until it is killed. Each session
// gives two tables the same number, and then notes that it was promised.
class KilledEngineThreadsTest : public DurableCommitTest {
 protected:
  static constexpr size_t kSessions = 8;
  static constexpr const char* kFolderVariable = "KILLED_ENGINE_FOLDER";

  KilledEngineThreadsTest() { FileSystem::Replace(nullptr); }

  // Every fourth session has its second table in another folder.
  struct Engine {
    explicit Engine(const std::string& root) : near(root), far(root + "far/") {
      Tnx1xJournalEngine::Check(near.Folder());
      Tnx1xJournalEngine::Check(far.Folder());
    }
    Counter First(size_t session) { return {manager, near, session}; }
    Counter Second(size_t session) {
      return {manager, session % 4 == 0 ? far : near, kSessions + session};
    }

    TnxBufferManager manager{"/tmp"};
    TnxBaseTransactionMgr near;
    TnxBaseTransactionMgr far;
  };

  static std::unique_ptr<File> OpenPromises(const std::string& root, bool create = false) {
    return FileSystem::Instance().Open(root + "promises",
                                       {.share = TnxShareMode::smShared, .create = create});
  }
  static uint32_t Promised(File& promises, size_t session) {
    std::array<std::byte, sizeof(uint32_t)> number{};
    promises.ReadAt(session * number.size(), number);
    return Load<uint32_t>(number);
  }

  // Now and then a commit is too large for a shared journal, or the tables are closed.
  static void Work(Engine& engine, File& promises, size_t session) {
    for (;;) {
      Counter first = engine.First(session);
      Counter second = engine.Second(session);
      for (uint32_t number = first.Get() + 1, end = number + 20; number < end; ++number) {
        TestTransaction transaction(engine.manager, {.fail_safe = true});
        first.Set(transaction, number, session == 1 && number % 4 == 0 ? 300 : 2);
        second.Set(transaction, number);
        transaction.Commit();
        promises.WriteAt(session * sizeof(number), std::as_bytes(std::span(&number, 1)));
      }
    }
  }
  static void WorkUntilKilled(const std::string& root) {
    alarm(60);  // should the test end without killing it
    Engine engine(root);
    const std::unique_ptr<File> promises = OpenPromises(root);
    std::vector<std::jthread> sessions;
    for (size_t session = 0; session < kSessions; ++session)
      sessions.emplace_back([&, session] { Work(engine, *promises, session); });
  }

  static void RunAndKill(const std::string& root, FunctionRef<bool()> enough) {
    std::string program = "/proc/self/exe";
    std::string filter = "--gtest_filter=KilledEngineThreadsTest.*";
    std::string quiet = "--gtest_brief=1";
    std::string variable = fmt::format("{}={}", kFolderVariable, root);
    char* const arguments[] = {program.data(), filter.data(), quiet.data(), nullptr};
    char* const environment[] = {variable.data(), nullptr};
    pid_t process;
    ASSERT_EQ(posix_spawn(&process, program.c_str(), nullptr, nullptr, arguments, environment), 0);
    for (; !enough(); std::this_thread::sleep_for(std::chrono::milliseconds(1)))
      ASSERT_EQ(waitpid(process, nullptr, WNOHANG), 0) << "It has ended by itself";
    kill(process, SIGKILL);
    waitpid(process, nullptr, 0);
  }
};

TEST_F(KilledEngineThreadsTest, EveryCommitIsWholeAndEveryPromiseKept) {
  if (const char* const root = std::getenv(kFolderVariable)) return WorkUntilKilled(root);
  const TestFolder folder;
  const std::string root = folder / "";
  FileSystem::Instance().CreateFolder(root + "far");
  const std::unique_ptr<File> promises = OpenPromises(root, true);
  for (uint32_t round = 0; round < TestSetting("CRASH_SEEDS", 3); ++round) {
    {
      Engine engine(root);  // makes the tables at first
      for (size_t session = 0; session < kSessions; ++session) {
        const uint32_t number = engine.First(session).Get();
        ASSERT_EQ(engine.Second(session).Get(), number) << round;
        ASSERT_GE(number, Promised(*promises, session)) << round;
      }
    }
    const uint32_t goal = Promised(*promises, 2) + 3 + static_cast<uint32_t>(round) * 11 % 40;
    RunAndKill(root, [&] { return Promised(*promises, 2) >= goal; });
  }
}

}  // namespace
}  // namespace nx
