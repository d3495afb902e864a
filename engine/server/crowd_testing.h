#pragma once

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <array>
#include <atomic>
#include <fstream>
#include <map>
#include <mutex>
#include <random>
#include <set>
#include <sstream>
#include <string>
#include <thread>
#include <vector>

#include "engine/server/folder/open_folders.h"
#include "engine/server/pairs_testing.h"

namespace nx {

// Many clients beside a plain model of what they may see, for tests of the whole engine.

// The tables, and how many rows each may have.
inline constexpr std::array kModelTables = {"A", "B"};
inline constexpr int32_t kModelIds = 40;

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
    const Content content = {Pairs(database, kModelTables[0]).Walk(),
                             Pairs(database, kModelTables[1]).Walk()};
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
  // `dawdles`: commits may come between the rows of a batch.
  Errand(TnxAbstractDatabase& database, History& history, std::mt19937& random, bool dawdles)
      : database_(database),
        history_(history),
        random_(random),
        dawdles_(dawdles),
        tables_{Pairs(database, kModelTables[0]), Pairs(database, kModelTables[1])} {}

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
    if (dawdles_) Dawdle();
    size_t age = history_.ReportedAge();
    for (size_t turn = 0; turn < 6; ++turn) {
      age = history_.Expect(tables_[turn % 2].Get(0), age).age;
      const Pairs::Map batch = tables_[turn % 2].Batch();
      EXPECT_EQ(batch, history_.Expect(batch.at(0), age).content[turn % 2]);
    }
  }

  void Dawdle() {
    const auto dawdle = [](const std::byte*) {
      std::this_thread::sleep_for(std::chrono::microseconds(50));
      return true;
    };
    TnxFilterID filter = 0;
    nxCheckErrorCode(tables_[1]->FilterAddCallback(dawdle, filter));
    nxCheckErrorCode(tables_[1]->FilterActivate(filter));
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
    const int32_t first = Pick(kModelIds);
    const int32_t last = first + Pick(kModelIds);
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
      const int32_t id = 1 + Pick(kModelIds);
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
  const bool dawdles_;
  std::array<Pairs, 2> tables_;
};

// Clients on threads, and a troublemaker at the server who cancels, kicks and closes.
class Crowd {
 public:
  Crowd(TnxServerEngine& engine, std::string folder, History& history)
      : Crowd(engine, engine, std::move(folder), history) {}
  // The clients use another engine, in front of the server's.
  Crowd(TnxServerEngine& server, TnxBaseServerEngine& engine, std::string folder, History& history)
      : server_(server), engine_(engine), folder_(std::move(folder)), history_(history) {
    const Owned session = Login();
    const auto database = OpenDatabase(*session, 0);
    for (const char* const table : kModelTables) {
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

  std::shared_ptr<TnxAbstractDatabase> OpenDatabase(TnxAbstractSession& session, uint32_t timeout) {
    std::shared_ptr<TnxAbstractDatabase> database;
    nxCheckErrorCode(session.DatabaseOpen(database, "Path", folder_, nullptr,
                                          TnxOpenMode::omReadWrite, TnxShareMode::smShared,
                                          timeout));
    return database;
  }

  void Work(std::mt19937 random, bool writes, uint32_t errands) {
    // A remote cursor reads no batches through a filter that works at the client.
    const bool dawdles = &engine_ == &server_;
    while (errands > 0 && !testing::Test::HasFailure()) {
      const Owned session = Login();
      try {
        constexpr uint32_t kTimeouts[] = {0, 30, 300, 300};
        const auto database = OpenDatabase(*session, kTimeouts[random() % 4]);
        while (errands > 0 && errands-- % 8 != 0)
          Errand(*database, history_, random, dawdles).Run(writes);
      } catch (const EnxBaseException& e) {
        EXPECT_THAT(e.Code(),
                    testing::AnyOf(ErrorCode::kLockTimeout, ErrorCode::kDeadlock,
                                   ErrorCode::kTimeout, ErrorCode::kInvalidHandle,
                                   ErrorCode::kSystemReentered, ErrorCode::kFilterTimeout,
                                   ErrorCode::kRecordLocked, ErrorCode::kRecordLockFailed))
            << e.what();
      } catch (const std::exception& e) {
        ADD_FAILURE() << e.what();
      }
    }
  }

  void MakeTrouble(std::mt19937& random) {
    std::this_thread::sleep_for(std::chrono::microseconds(random() % 8000));
    const auto sessions = server_.Sessions();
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
          return server_.Folders().CloseOldest(UINT64_MAX);
        default:
          return session.Failed(false);
      }
    });
  }

  TnxServerEngine& server_;
  TnxBaseServerEngine& engine_;
  const std::string folder_;
  History& history_;
};

}  // namespace nx
