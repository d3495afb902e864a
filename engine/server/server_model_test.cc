// Many sessions on threads beside a plain model of what they may see; the same work under power
// cuts and in a process that is killed; and a full house that must leave nothing behind.

#include <fcntl.h>
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <malloc.h>
#include <spawn.h>
#include <sys/inotify.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <random>
#include <thread>

#include "engine/base/setting_testing.h"
#include "engine/server/crowd_testing.h"
#include "engine/server/register_classes.h"
#include "engine/storage/journal/journal.h"

namespace nx {
namespace {

using enum ErrorCode;

// SERVER_SEED and SERVER_SEEDS choose other runs than the usual ones, and more.
void ForEachSeed(FunctionRef<void(uint32_t)> run) {
  const uint32_t first = TestSetting("SERVER_SEED", 1);
  const uint32_t end = first + TestSetting("SERVER_SEEDS", 1);
  for (uint32_t seed = first; seed < end && !testing::Test::HasFailure(); ++seed) {
    SCOPED_TRACE(fmt::format("SERVER_SEED={}", seed));
    run(seed);
  }
}

TEST(ServerModelTest, ThreadsSeeWhatWasCommittedAndLoseNothing) {
  ForEachSeed([](uint32_t seed) {
    TestServer server({}, seed % 2 == 0 ? seoForceFailSafe : TnxServerEngineOptions{0});
    History history(nullptr);
    Crowd crowd(server.engine, "/db", history);
    do {
      crowd.Run(seed++, 5, 3, 80);
    } while (history.ReportedAge() < 20 && !HasFailure());
    history.ExpectIn(*server.Connect());
  });
}

// With the usual kind of journal, and with the one that commits share.
class ServerCrashTest : public testing::TestWithParam<const char*> {
 protected:
  ServerCrashTest() { Tnx1xJournalEngine::SetJournalEngineClass(GetParam()); }
  ~ServerCrashTest() override { Tnx1xJournalEngine::SetJournalEngineClass(usual_); }

 private:
  const std::string usual_{Tnx1xJournalEngine::JournalEngineClass()};
};

INSTANTIATE_TEST_SUITE_P(Journals, ServerCrashTest,
                         testing::Values("Tnx1xRollbackJournalEngine", "Tnx1xCommitJournalEngine"));

TEST_P(ServerCrashTest, WhatThreadsWereToldIsDoneSurvivesAPowerCut) {
  using enum RecordingFileSystem::Unsynced;
  ForEachSeed([](uint32_t seed) {
    TestServer server;
    History history(&server.disk);
    Crowd crowd(server.engine, "/db", history);
    const size_t first = server.disk.Steps();
    do {
      crowd.Run(seed++, 3, 3, 30);
    } while (history.ReportedAge() < 10 && !HasFailure());
    server.engine.Close();

    std::mt19937 random(seed);
    for (int cut = 0; cut < 60 && !HasFailure(); ++cut) {
      const size_t step = first + random() % (server.disk.Steps() - first + 1);
      SCOPED_TRACE(fmt::format("step {}", step));
      constexpr RecordingFileSystem::Unsynced kFates[] = {kKept, kLost, kTorn, kTorn};
      TestServer restarted(server.disk.CutPower(step, kFates[cut % 4], random()));
      history.ExpectIn(*restarted.Connect(), step);
    }
  });
}

void OpenOnRealDisk(TnxServerEngine& engine) {
  RegisterServerClasses();
  engine.SetOptions(seoForceFailSafe);
  engine.SetMaxRAM(10);
  engine.Open();
}

// Runs the current test in another process, with two settings. Answers the signal that ended it.
int RunAgain(std::string folder_setting, std::string seed_setting) {
  const testing::TestInfo& test = *testing::UnitTest::GetInstance()->current_test_info();
  std::string program = "/proc/self/exe";
  std::string filter = fmt::format("--gtest_filter={}.{}", test.test_suite_name(), test.name());
  std::string quiet = "--gtest_brief=1";
  char* const arguments[] = {program.data(), filter.data(), quiet.data(), nullptr};
  char* const environment[] = {folder_setting.data(), seed_setting.data(), nullptr};
  pid_t process = 0;
  int status = 0;
  if (posix_spawn(&process, program.c_str(), nullptr, nullptr, arguments, environment) == 0)
    waitpid(process, &status, 0);
  return WIFSIGNALED(status) ? WTERMSIG(status) : 0;
}

// The system kills the process right behind its next write to the file. No clock would hit the
// short time in which a commit is half in its tables.
void DieAtNextWrite(const std::string& path) {
  const int watch = inotify_init();
  fcntl(watch, F_SETOWN, getpid());
  fcntl(watch, F_SETSIG, SIGKILL);
  fcntl(watch, F_SETFL, O_ASYNC);
  inotify_add_watch(watch, path.c_str(), IN_MODIFY);
}

// Returns only when an expectation has failed.
void WorkUntilKilled(const std::string& folder, uint32_t seed) {
  TnxServerEngine engine;
  OpenOnRealDisk(engine);
  History history(nullptr);
  history.KeepDiary(folder + "diary");
  Crowd crowd(engine, folder, history);
  const std::jthread killer([&, seed](const std::stop_token& stop) {
    const auto await = [&](size_t commits) {
      while (history.ReportedAge() < commits && !stop.stop_requested())
        std::this_thread::sleep_for(std::chrono::milliseconds(3));
      return !stop.stop_requested();
    };
    const size_t commits = 3 + seed % 7;
    if (seed % 2 == 1 && await(commits))
      DieAtNextWrite(folder + kModelTables[seed / 2 % 2] + ".nx1");
    if (await(commits + 3)) std::raise(SIGKILL);
  });
  while (!testing::Test::HasFailure()) crowd.Run(seed++, 3, 3, 30);
}

TEST_P(ServerCrashTest, WhatThreadsWereToldIsDoneSurvivesAKill) {
  if (const char* const folder = std::getenv("KILLED_SERVER_FOLDER"))
    return WorkUntilKilled(folder, TestSetting("SERVER_SEED", 1));
  ForEachSeed([](uint32_t seed) {
    const TestFolder folder;
    ASSERT_EQ(RunAgain("KILLED_SERVER_FOLDER=" + folder / "", fmt::format("SERVER_SEED={}", seed)),
              SIGKILL);
    History history(nullptr);
    history.ReadDiary(folder / "diary");
    ASSERT_GT(history.ReportedAge(), 2u);
    TnxServerEngine engine;
    OpenOnRealDisk(engine);
    std::shared_ptr<TnxAbstractSession> session;
    ASSERT_EQ(engine.SessionOpen(session, "", "", "", 0), kSuccess);
    history.ExpectIn(*TestServer::OpenDatabase(*session, folder / ""));
  });
}

// SERVER_SECONDS lets it go on.
TEST(ServerModelTest, TwoHundredThreadsLeaveNothingBehind) {
  const auto entries = [](const char* folder) {
    return std::distance(std::filesystem::directory_iterator(folder), {});
  };
  TnxServerEngine engine;
  OpenOnRealDisk(engine);
  const auto round = [&](uint32_t seed) {
    const TestFolder folder;
    History history(nullptr);
    Crowd(engine, folder / "", history).Run(seed, 200, 10, 3);
    EXPECT_EQ(engine.Folders().CloseInactiveFolders(), kSuccess);
    EXPECT_EQ(engine.SessionCount() + engine.DatabaseCount() + engine.TransContextCount() +
                  engine.CursorCount() + engine.TableCount() + engine.FolderCount(),
              0);
  };
  round(0);
  const auto files = entries("/proc/self/fd");
  const auto threads = entries("/proc/self/task");
  const size_t memory = mallinfo2().uordblks;
  const Ticks end = NowTicks() + Ticks{1000} * TestSetting("SERVER_SECONDS", 0);
  for (uint32_t seed = 1; seed == 1 || (NowTicks() < end && !HasFailure()); ++seed) round(seed);
  EXPECT_EQ(entries("/proc/self/fd"), files);
  // The system lists a thread for a moment after it was joined.
  for (const Ticks limit = NowTicks() + 5000; entries("/proc/self/task") > threads;)
    ASSERT_LT(NowTicks(), limit);
  EXPECT_LT(mallinfo2().uordblks, memory + (256 << 10));
}

}  // namespace
}  // namespace nx
