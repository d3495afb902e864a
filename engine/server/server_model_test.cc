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
#include <fstream>
#include <random>
#include <set>
#include <sstream>
#include <thread>

#include "engine/base/setting_testing.h"
#include "engine/server/folder/open_folders.h"
#include "engine/server/pairs_testing.h"
#include "engine/server/register_classes.h"
#include "engine/storage/journal/journal.h"

namespace nx {
namespace {

using enum ErrorCode;

constexpr std::array kTables = {"A", "B"};
constexpr int32_t kIds = 40;

// What the two tables have held. Each transaction writes a number of its own into row 0 of both,
// and tells the model before it commits; so whoever reads that row knows all the others.
class History {
 public:
  using Content = std::array<Pairs::Map, 2>;
  struct Version {
    Content content;
    int32_t before = -1;         // the number of the one that it was made from
    size_t age = 0;              // how many came before it
    size_t begun = 0;            // the disk's step before its commit
    size_t reported = SIZE_MAX;  // and after its success
  };

  explicit History(const RecordingFileSystem* disk) : disk_(disk) {
    versions_[0] = {.content = {Pairs::Map{{0, 0}}, Pairs::Map{{0, 0}}}, .reported = 0};
  }

  // From now on it notes what it is told in a file, from which another process can learn it.
  void KeepDiary(const std::string& path) { diary_.open(path); }
  void ReadDiary(const std::string& path) {
    std::ifstream diary(path);
    for (std::string line; std::getline(diary, line) && !diary.eof();) {
      std::istringstream words(line);
      std::string what;
      int32_t number = 0;
      words >> what >> number;
      Content content;
      for (int32_t table = 0, id = 0; words >> table >> id;)
        words >> content.at(static_cast<size_t>(table))[id];
      what == "reported" ? Report(number) : Propose(content, number);
    }
  }

  int32_t NewNumber() { return ++numbers_; }
  void Propose(const Content& content, int32_t before) {
    const std::lock_guard lock(mutex_);
    versions_[content[0].at(0)] = {content, before, versions_.at(before).age + 1, Step()};
    diary_ << "proposed " << before;
    for (size_t table = 0; table < content.size(); ++table)
      for (const auto& [id, value] : content[table])
        diary_ << ' ' << table << ' ' << id << ' ' << value;
    diary_ << std::endl;
  }
  void Report(int32_t number) {
    const std::lock_guard lock(mutex_);
    versions_.at(number).reported = Step();
    reported_age_ = std::max(reported_age_.load(), versions_.at(number).age);
    diary_ << "reported " << number << std::endl;
  }

  // Nobody who begins to read now may see an older one.
  [[nodiscard]] size_t ReportedAge() const { return reported_age_; }
  Version Expect(std::optional<int32_t> number, size_t least_age) const {
    const std::lock_guard lock(mutex_);
    const auto found = versions_.find(number.value_or(-1));
    if (found == versions_.end()) throw std::runtime_error("Read what nobody has committed");
    EXPECT_GE(found->second.age, least_age);
    return found->second;
  }

  // The tables hold one version, whole, whose ancestors include all that were reported by then.
  void ExpectIn(TnxAbstractDatabase& database, size_t step = SIZE_MAX - 1) const {
    const Content content = {Pairs(database, kTables[0]).Walk(),
                             Pairs(database, kTables[1]).Walk()};
    const Version version = Expect(content[0].at(0), 0);
    EXPECT_EQ(content, version.content);
    EXPECT_LE(version.begun, step);
    std::set<int32_t> ancestors;
    for (int32_t n = content[0].at(0); n >= 0; n = versions_.at(n).before) ancestors.insert(n);
    for (const auto& [number, other] : versions_)
      EXPECT_TRUE(other.reported > step || ancestors.contains(number)) << "lost: " << number;
  }

 private:
  [[nodiscard]] size_t Step() const { return disk_ == nullptr ? 0 : disk_->Steps(); }

  const RecordingFileSystem* const disk_;
  std::atomic<int32_t> numbers_ = 0;
  std::atomic<size_t> reported_age_ = 0;
  mutable std::mutex mutex_;
  std::map<int32_t, Version> versions_;
  std::ofstream diary_;
};

// One piece of random work in a database. Others may get in its way, which is thrown.
class Errand {
 public:
  Errand(TnxAbstractDatabase& database, History& history, std::mt19937& random)
      : database_(database),
        history_(history),
        random_(random),
        tables_{Pairs(database, kTables[0]), Pairs(database, kTables[1])} {}

  void Run(bool may_write) {
    const int32_t choice = Pick(may_write ? 6 : 3);
    if (choice == 0) return ReadCommitted();
    if (choice > 2) return Write();
    const size_t age = history_.ReportedAge();
    nxCheckErrorCode(database_.TransactionStart(false, choice == 1));
    const History::Version version = history_.Expect(tables_[0].Get(0), age);
    Compare(0, version.content[0]);
    Compare(1, version.content[1]);
    nxCheckErrorCode(database_.TransactionCommit());
  }

 private:
  int32_t Pick(int32_t bound) { return static_cast<int32_t>(random_() % bound); }

  void ReadCommitted() {
    // It lets commits come between the rows of a batch.
    const auto dawdle = [](const std::byte*) {
      std::this_thread::sleep_for(std::chrono::microseconds(50));
      return true;
    };
    TnxFilterID filter = 0;
    nxCheckErrorCode(tables_[1]->FilterAddCallback(dawdle, filter));
    nxCheckErrorCode(tables_[1]->FilterActivate(filter));
    size_t age = history_.ReportedAge();
    for (size_t turn = 0; turn < 6; ++turn) {
      age = history_.Expect(tables_[turn % 2].Get(0), age).age;
      const Pairs::Map batch = tables_[turn % 2].Batch();
      EXPECT_EQ(batch, history_.Expect(batch.at(0), age).content[turn % 2]);
    }
  }

  void Compare(size_t table, Pairs::Map expected) {
    Pairs& pairs = tables_[table];
    TnxFilterID filter = 0;
    if (Pick(3) == 0) {
      const auto even = [](const std::byte* record) { return Pairs::ValueOf(record) % 2 == 0; };
      nxCheckErrorCode(pairs->FilterAddCallback(even, filter));
      nxCheckErrorCode(pairs->FilterActivate(filter));
      std::erase_if(expected, [](const auto& pair) { return pair.second % 2 != 0; });
    }
    const int32_t first = Pick(kIds);
    const int32_t last = first + Pick(kIds);
    EXPECT_EQ(pairs.Walk(first, last, Pick(2) == 0),
              Pairs::Map(expected.lower_bound(first), expected.upper_bound(last)));
    uint32_t count = 0;
    nxCheckErrorCode(pairs->GetRecordCount(count, false));
    EXPECT_EQ(count, expected.size());
    nxCheckErrorCode(pairs->FilterRemove(0));
  }

  void Write() {
    const size_t age = history_.ReportedAge();
    const std::array cursors = {tables_[0].Cursor(), tables_[1].Cursor()};
    nxCheckErrorCode(
        database_.TransactionStartWith(false, false, std::span(cursors).first(Pick(3))));
    const std::optional<int32_t> before = tables_[Pick(2)].Get(0);
    History::Content content = history_.Expect(before, age).content;
    Change(content, 0);
    const int32_t number = history_.NewNumber();
    for (size_t table = 0; table < 2; ++table) {
      tables_[table].Put(0, content[table][0] = number);
      Compare(table, content[table]);
    }
    if (Pick(5) == 0) return nxCheckErrorCode(database_.TransactionRollback());
    history_.Propose(content, *before);
    nxCheckErrorCode(database_.TransactionCommit());
    history_.Report(number);
  }

  void Change(History::Content& content, int depth) {
    for (int32_t changes = Pick(5); changes > 0; --changes) {
      const auto table = static_cast<size_t>(Pick(2));
      const int32_t id = 1 + Pick(kIds);
      if (const int32_t choice = Pick(depth < 2 ? 5 : 4); choice < 3) {
        tables_[table].Put(id, content[table][id] = Pick(1000));
      } else if (choice == 3) {
        tables_[table].Erase(id);
        content[table].erase(id);
      } else {
        History::Content inner = content;
        nxCheckErrorCode(database_.TransactionStart(false, false));
        Change(inner, depth + 1);
        const bool keep = Pick(2) == 0;
        nxCheckErrorCode(keep ? database_.TransactionCommit() : database_.TransactionRollback());
        if (keep) content = inner;
      }
    }
  }

  TnxAbstractDatabase& database_;
  History& history_;
  std::mt19937& random_;
  std::array<Pairs, 2> tables_;
};

// Clients on threads, and a troublemaker who cancels, kicks and closes.
class Crowd {
 public:
  Crowd(TnxServerEngine& engine, std::string folder, History& history)
      : engine_(engine), folder_(std::move(folder)), history_(history) {
    const Owned session = Login();
    const auto database = TestServer::OpenDatabase(*session, folder_);
    for (const char* const table : kTables) {
      BuildPairs(*database, table);
      Pairs(*database, table).Put(0, 0);
    }
  }

  // Each one does so many errands; the first `writers` also write.
  void Run(uint32_t seed, uint32_t clients, uint32_t writers, uint32_t errands) {
    const std::jthread troublemaker([=, this](const std::stop_token& stop) {
      for (std::mt19937 random(seed); !stop.stop_requested();) MakeTrouble(random);
    });
    std::vector<std::jthread> threads;
    for (uint32_t i = 0; i < clients; ++i)
      threads.emplace_back(
          [=, this] { Work(std::mt19937(seed * 1000 + i), i < writers, errands); });
  }

 private:
  std::shared_ptr<TnxAbstractSession> Login() {
    std::shared_ptr<TnxAbstractSession> session;
    nxCheckErrorCode(engine_.SessionOpen(session, "", "", "", 0));
    return session;
  }

  void Work(std::mt19937 random, bool writes, uint32_t errands) {
    while (errands > 0 && !testing::Test::HasFailure()) {
      const Owned session = Login();
      try {
        constexpr uint32_t kTimeouts[] = {0, 30, 300, 300};
        const auto database = TestServer::OpenDatabase(*session, folder_, kTimeouts[random() % 4]);
        while (errands > 0 && errands-- % 8 != 0) Errand(*database, history_, random).Run(writes);
      } catch (const EnxBaseException& e) {
        EXPECT_THAT(e.Code(), testing::AnyOf(kLockTimeout, kDeadlock, kTimeout, kInvalidHandle,
                                             kSystemReentered, kFilterTimeout, kRecordLocked,
                                             kRecordLockFailed))
            << e.what();
      } catch (const std::exception& e) {
        ADD_FAILURE() << e.what();
      }
    }
  }

  void MakeTrouble(std::mt19937& random) {
    std::this_thread::sleep_for(std::chrono::microseconds(random() % 8000));
    const auto sessions = engine_.Sessions();
    if (sessions.empty()) return;
    TnxAbstractSession& session = *sessions[random() % sessions.size()];
    IgnoreFailure([&] {
      switch (random() % 6) {
        case 0:
          return session.Failed(true);
        case 1:
          return (void)session.Close();
        case 2:
          return (void)session.CloseInactiveTables();
        case 3:
          return engine_.Folders().CloseOldest(UINT64_MAX);
        default:
          return session.Failed(false);
      }
    });
  }

  TnxServerEngine& engine_;
  const std::string folder_;
  History& history_;
};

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
    if (seed % 2 == 1 && await(commits)) DieAtNextWrite(folder + kTables[seed / 2 % 2] + ".nx1");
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
