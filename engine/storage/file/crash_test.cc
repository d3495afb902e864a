#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <new>

#include "engine/base/error_testing.h"
#include "engine/base/setting_testing.h"
#include "engine/storage/disk/failing_looks_testing.h"
#include "engine/storage/file/crash_testing.h"

namespace nx {
namespace {

using Engine = CrashEngine;
using Random = Engine::Random;
using Shape = Engine::Shape;
using State = Engine::State;
using Unsynced = RecordingFileSystem::Unsynced;

constexpr Unsynced kAllWays[] = {Unsynced::kKept, Unsynced::kLost, Unsynced::kTorn};

template <typename Work>
bool Succeeds(Work work) {
  try {
    return CodeOf(work) == ErrorCode::kSuccess;
  } catch (const std::bad_alloc&) {
    return false;
  }
}

// A commit, and where the disk's record has it.
struct Commit {
  Commit(RecordingFileSystem& system, Engine& engine, Random& random, size_t tables = 0)
      : begin(system.Steps()), before(engine.Read()) {
    engine.RunTransaction(random, true, tables);
    end = system.Steps();
    after = engine.Read();
  }

  // What a power cut at this step may leave, of everything up to the commit.
  [[nodiscard]] bool Allows(size_t cut, const State& found) const {
    return (cut < end && found == before) || ((cut > begin || cut >= end) && found == after);
  }

  size_t begin;    // steps before it
  size_t end = 0;  // steps when its success was reported
  State before;
  State after;
};

class CrashTest : public testing::TestWithParam<const char*> {
 protected:
  CrashTest() { Tnx1xJournalEngine::SetJournalEngineClass(GetParam()); }
  ~CrashTest() override { Tnx1xJournalEngine::SetJournalEngineClass("Tnx1xRollbackJournalEngine"); }

  // Each seed makes other tables, transactions and accidents.
  template <typename Prove>
  static void ForEachSeed(uint32_t count, Prove prove) {
    const uint64_t first = TestSetting("CRASH_SEED", 1);
    const uint64_t last = first + TestSetting("CRASH_SEEDS", count);
    for (uint64_t seed = first; seed < last && !HasFailure(); ++seed) {
      SCOPED_TRACE(fmt::format("CRASH_SEED={}", seed));
      prove(Random(seed));
    }
  }
};

void CutPower(const Shape& shape, Random& random, size_t stride) {
  RecordingFileSystem system(Engine::NewTables(shape));
  std::vector<Commit> commits;
  {
    Engine engine(shape);
    for (int i = 0; i < 3; ++i) commits.emplace_back(system, engine, random);
  }
  for (size_t first_cut = 0; first_cut <= system.Steps(); first_cut += stride) {
    const auto running =
        std::ranges::find_if(commits, [&](const Commit& commit) { return first_cut < commit.end; });
    for (const Unsynced unsynced : kAllWays) {
      size_t cut = first_cut;
      Disk disk = system.CutPower(cut, unsynced, random());
      std::optional<Commit> commit = running == commits.end() ? commits.back() : *running;
      // Power fails again, while the tables are recovered or later.
      for (int restart = 0; restart < 3; ++restart) {
        RecordingFileSystem next(std::move(disk));
        {
          Engine engine(shape);
          ASSERT_TRUE(commit->Allows(cut, engine.Read()))
              << "cut at " << cut << " of " << commit->begin << ".." << commit->end << ", "
              << static_cast<int>(unsynced) << ", restart " << restart;
          commit.emplace(next, engine, random);
        }
        cut = Pick(random, next.Steps() + 1);
        disk = next.CutPower(cut, kAllWays[Pick(random, 3)], random());
      }
    }
  }
}

TEST_P(CrashTest, EveryPowerCutLeavesWholeCommits) {
  ForEachSeed(4, [](Random random) { CutPower(Shape::Any(random), random, 1); });
}

// A torn block of such a table can't even be read. Coding is slow, so only a long run cuts at every
// step.
TEST_P(CrashTest, PowerCutsLeaveWholeCommitsInEncryptedTables) {
  ForEachSeed(1, [](Random random) {
    Shape shape = Shape::Any(random);
    shape.encrypted = true;
    CutPower(shape, random, TestSetting("CRASH_SEEDS", 0) == 0 ? 7 : 1);
  });
}

// A killed process leaves writes that show but aren't durable, the more so when the disk has
// failed. The next one builds on them, and then power fails.
TEST_P(CrashTest, PowerCutsAfterAKilledProcessLeaveWholeCommits) {
  ForEachSeed(4, [](Random random) {
    const Shape shape = Shape::Any(random);
    RecordingFileSystem system(Engine::NewTables(shape));
    std::optional<Engine> first(std::in_place, shape);
    first->RunTransaction(random);
    const State before = first->Read();
    std::unique_ptr<TestTransaction> transaction = first->Change(random);
    const State after = first->Read(transaction.get());
    const size_t begin = system.Steps();
    if (Pick(random, 2) == 0) system.FailStep(begin + Pick(random, 8), true);
    const bool committed = Succeeds([&] { transaction->Commit(); });
    const size_t end = system.Steps();
    for (size_t kill = begin; kill <= end; ++kill) {
      const RecordingFileSystem next(system, kill);
      const State found = Engine(shape).Read();
      ASSERT_TRUE(found == after || (found == before && !(committed && kill == end))) << kill;
      for (size_t cut = kill; cut <= next.Steps(); ++cut) {
        const RecordingFileSystem last(next.CutPower(cut, Unsynced::kTorn, random()));
        const State then = Engine(shape).Read();
        ASSERT_TRUE(then == found || (cut < next.Steps() && (then == before || then == after)))
            << "killed at " << kill << " of " << begin << ".." << end << ", cut at " << cut
            << " of " << next.Steps();
      }
    }
    transaction.reset();
  });
}

// A table that somebody puts back from a copy, each time with the first table's file and content.
class RestoredTables {
 public:
  // Makes the copies between some runs of the engine, and leaves the tables at a later state.
  RestoredTables(const Shape& shape, Random& random) : disk(Engine::NewTables(shape)) {
    for (int run = 0; run < 4; ++run) {
      RecordingFileSystem system(std::move(disk));
      Engine engine(shape);
      copies.push_back({system.Now().at(engine.Path(0)), engine.Read()[0]});
      for (size_t i = 1 + Pick(random, 2); i > 0; --i)
        engine.RunTransaction(random, true, shape.tables);
      for (size_t table = 0; table < shape.tables; ++table) engine.Close(table);
      disk = system.Now();
    }
  }

  struct Copy {
    std::vector<std::byte> file;
    std::vector<std::byte> blocks;
  };
  std::vector<Copy> copies;
  Disk disk;
};

// The journals would write newer blocks into it. The other tables get theirs.
TEST_P(CrashTest, NoRecoveryWritesIntoATableThatWasPutBack) {
  ForEachSeed(6, [](Random random) {
    Shape shape = Shape::Any(random);
    shape.long_names = false;  // their journals don't tell tables that were put back
    const RestoredTables restored(shape, random);
    RecordingFileSystem system(restored.disk);
    std::vector<Commit> commits;
    {
      Engine engine(shape);
      for (int i = 0; i < 3; ++i) commits.emplace_back(system, engine, random, shape.tables);
    }
    for (size_t cut = 0; cut <= system.Steps(); ++cut) {
      const auto running =
          std::ranges::find_if(commits, [&](const Commit& commit) { return cut < commit.end; });
      const Commit& commit = running == commits.end() ? commits.back() : *running;
      const RestoredTables::Copy& copy = restored.copies[Pick(random, restored.copies.size())];
      Disk disk = system.CutPower(cut, kAllWays[Pick(random, 3)], random());
      disk.at("/db/t0.nx1") = copy.file;
      for (int start = 0; start < 3; ++start) {
        const RecordingFileSystem next(disk);
        State found = Engine(shape).Read();
        ASSERT_TRUE(found[0] == copy.blocks) << "cut at " << cut << ", start " << start;
        const auto others_fit = [&](const State& whole) {
          found[0] = whole[0];
          return commit.Allows(cut, found);
        };
        ASSERT_TRUE(others_fit(commit.before) || others_fit(commit.after)) << "cut at " << cut;
        disk = next.CutPower(Pick(random, next.Steps() + 1), kAllWays[Pick(random, 3)], random());
      }
    }
  });
}

TEST_P(CrashTest, NoRunningEngineWritesIntoATableThatWasPutBack) {
  ForEachSeed(40, [](Random random) {
    Shape shape = Shape::Any(random);
    shape.long_names = false;  // their journals don't tell tables that were put back
    const RestoredTables restored(shape, random);
    const RestoredTables::Copy& copy = restored.copies[Pick(random, restored.copies.size())];
    RecordingFileSystem system(restored.disk);
    {
      Engine engine(shape);
      const auto commit = [&] { engine.RunTransaction(random, Pick(random, 4) > 0); };
      for (size_t i = Pick(random, 4); i > 0; --i) commit();
      system.CopyOver(engine.Path(0), copy.file);
      for (size_t i = Pick(random, 4); i > 0; --i) (void)Succeeds(commit);
    }
    const RecordingFileSystem next(system.CutPower(system.Steps(), Unsynced::kTorn, random()));
    ASSERT_TRUE(Engine(shape).Read()[0] == copy.blocks);
  });
}

// One step of a commit fails, or all from there on. The error arrives, and memory and disk agree on
// what was there before. After a single failure the engine goes on, at the latest once its tables
// were opened again.
TEST_P(CrashTest, FailingStepsLoseNothing) {
  ForEachSeed(10, [](Random random) {
    const Shape shape = Shape::Any(random);
    const Disk disk = Engine::NewTables(shape);
    const Random first = random;
    const Commit whole = [&] {
      RecordingFileSystem system(disk);
      Engine engine(shape);
      engine.RunTransaction(random);
      return Commit(system, engine, random);
    }();
    for (size_t step = whole.begin; step < whole.end; ++step) {
      for (const bool ever_after : {false, true}) {
        SCOPED_TRACE(fmt::format("step {} of {}..{}{}", step, whole.begin, whole.end,
                                 ever_after ? " and all later ones" : ""));
        RecordingFileSystem system(disk);
        State last;
        bool succeeded;
        {
          Engine engine(shape);
          random = first;
          engine.RunTransaction(random);
          system.FailStep(step, ever_after);
          (void)engine.Read();  // as Commit does: what is in memory decides about later steps
          succeeded = Succeeds([&] { engine.RunTransaction(random); });
          last = succeeded ? whole.after : whole.before;
          ASSERT_TRUE(engine.TryRead().value_or(last) == last);
          if (!ever_after) {
            if (!Succeeds([&] { engine.RunTransaction(random, true, shape.tables); })) {
              engine.Reopen();
              ASSERT_TRUE(engine.Read() == last);
              engine.RunTransaction(random);
            }
            last = engine.Read();
          }
        }
        RecordingFileSystem next(system.CutPower(system.Steps(), Unsynced::kTorn, step));
        const State found = Engine(shape).Read();
        ASSERT_TRUE(found == last || (ever_after && !succeeded && found == whole.after));
      }
    }
  });
}

// The start after a power cut finds whole commits or nothing at all, whichever of its openings,
// look-ups and reads fail, and a later one finds them too.
TEST_P(CrashTest, FailingLooksMisleadNoRecovery) {
  ForEachSeed(4, [](Random random) {
    const Shape shape = Shape::Any(random);
    RecordingFileSystem system(Engine::NewTables(shape));
    std::optional<Engine> first(std::in_place, shape);
    first->RunTransaction(random);
    const Commit commit(system, *first, random);
    first.reset();
    for (size_t cut = commit.begin; cut <= commit.end && !HasFailure(); ++cut) {
      const Disk disk = system.CutPower(cut, Unsynced::kTorn, random());
      bool failed = true;
      for (size_t look = 0; failed; look += 1 + Pick(random, 3)) {
        SCOPED_TRACE(
            fmt::format("cut at {} of {}..{}, look {}", cut, commit.begin, commit.end, look));
        const RecordingFileSystem next(disk);
        {
          FailingLooks looks;
          looks.Fail(look, 1 + Pick(random, 2));
          (void)Succeeds([&] { ASSERT_TRUE(commit.Allows(cut, Engine(shape).Read())); });
          failed = looks.Looks() > look;
        }
        const RecordingFileSystem last(next.CutPower(next.Steps(), Unsynced::kTorn, random()));
        ASSERT_TRUE(commit.Allows(cut, Engine(shape).Read()));
      }
    }
  });
}

// Commits that nobody waited for, and the undoing of those that failed, are durable with the next
// commit that is, or that one fails.
TEST_P(CrashTest, DurableCommitsKeepTheOthers) {
  ForEachSeed(100, [](Random random) {
    Shape shape = Shape::Any(random);
    shape.tables = 1;
    RecordingFileSystem system(Engine::NewTables(shape));
    Engine engine(shape);
    for (int i = 0; i < 8; ++i) {
      if (Pick(random, 3) == 0) system.FailStep(system.Steps() + Pick(random, 15));
      const bool fail_safe = Pick(random, 2) == 0;
      if (!Succeeds([&] { engine.RunTransaction(random, fail_safe, 1); }) || !fail_safe) continue;
      const std::optional<State> last = engine.TryRead();
      const RecordingFileSystem next(system.CutPower(system.Steps(), Unsynced::kTorn, random()));
      ASSERT_TRUE(!last || Engine(shape).Read() == last) << i;
    }
  });
}

// What happens to an engine that runs for long, and what a power cut may leave at each step of it.
class History {
 public:
  explicit History(Random& random)
      : random_(random),
        shape_(Shape::Any(random)),
        system_(Engine::NewTables(shape_)),
        engine_(shape_),
        now_(engine_.Read()) {
    if (Pick(random, 2) == 0) system_.ForgetWhatIsNotSynced();
    if (Pick(random, 4) == 0) system_.FailWithoutMemory();
  }

  void GoOn() {
    Stretch stretch{.begin = system_.Steps(), .allowed = {now_}};
    const size_t event = Pick(random_, 12);
    if (event < 8) {
      if (Pick(random_, 3) == 0)
        system_.FailSteps(system_.Steps() + Pick(random_, 20), 1 + Pick(random_, 8));
      const size_t table = Pick(random_, shape_.tables);
      event < 6 ? CommitDurably(stretch) : event < 7 ? Checkpoint(table) : CloseAndOpen(table);
    } else {
      system_.FailSteps(0, 0);
      if (!Succeeds([&] { engine_.Change(random_, true, shape_.tables); })) engine_.Reopen();
      stretch.allowed.clear();
      event < 10 ? CommitOrdinarily() : event < 11 ? RemoveJournals() : SwapTables();
    }
    EXPECT_TRUE(engine_.TryRead().value_or(now_) == now_);
    stretches_.push_back(std::move(stretch));
    stretches_.push_back({.begin = system_.Steps(), .allowed = {now_}});
  }

  void CutEverywhere() {
    for (size_t i = 0; i + 1 < stretches_.size(); i += 2) {
      const size_t end = stretches_[i + 1].begin;
      for (size_t cut = stretches_[i].begin + 1; cut < end; ++cut)
        Cut(cut, kAllWays[Pick(random_, 3)], stretches_[i].allowed);
      for (const Unsynced unsynced : kAllWays) Cut(end, unsynced, stretches_[i + 1].allowed);
    }
  }

 private:
  struct Stretch {
    size_t begin;
    std::vector<State> allowed;  // empty where nothing is promised
  };

  // A commit that fails is tried again. If that fails too, recovery decides.
  void CommitDurably(Stretch& stretch) {
    const bool committed = Succeeds([&] {
      const auto transaction = engine_.Change(random_);
      stretch.allowed.push_back(engine_.Read(transaction.get()));
      if (!Succeeds([&] { transaction->Commit(); })) transaction->Commit();
    });
    if (committed) {
      now_ = stretch.allowed.back();
      return;
    }
    EXPECT_TRUE(engine_.TryRead().value_or(now_) == now_);
    engine_.Reopen();
    now_ = engine_.Read();
    EXPECT_NE(std::ranges::count(stretch.allowed, now_), 0);
  }

  // As the background would, with steps that fail and one more try.
  void Checkpoint(size_t table) {
    system_.FailSteps(system_.Steps() + Pick(random_, 4), 1 + Pick(random_, 3));
    for (int tries = 0; tries < 2; ++tries)
      (void)Succeeds([&] { engine_.Folder(table).Shared().Release(engine_.Path(table)); });
  }

  void CloseAndOpen(size_t table) {
    engine_.Close(table);
    if (!Succeeds([&] { engine_.Open(table); })) engine_.Reopen();
  }

  // Its blocks are safe with the next durable commit.
  void CommitOrdinarily() {
    engine_.RunTransaction(random_, false, 1);
    engine_.RunTransaction(random_, true, 1);
    now_ = engine_.Read();
  }

  // Somebody tidies the folders up; the next commit notices.
  void RemoveJournals() {
    engine_.Reopen();
    for (const char* const folder : Engine::kFolders) {
      for (const std::string& name : system_.ListFiles(folder))
        if (name.ends_with("n$2")) system_.DeleteFileOrRaise(folder + name);
      system_.SyncFolder(folder);
    }
  }

  void SwapTables() {
    const size_t other = shape_.tables - 1;
    if (other == 0) return;
    for (const size_t table : {size_t{0}, other}) engine_.Close(table);
    system_.RenameFileOrRaise(engine_.Path(0), "/db/aside");
    system_.RenameFileOrRaise(engine_.Path(other), engine_.Path(0));
    system_.RenameFileOrRaise("/db/aside", engine_.Path(other));
    for (const char* const folder : Engine::kFolders) system_.SyncFolder(folder);
    engine_.Reopen();
    std::swap(now_[0], now_[other]);
  }

  void Cut(size_t step, Unsynced unsynced, const std::vector<State>& allowed) {
    if (allowed.empty() || testing::Test::HasFailure()) return;
    const RecordingFileSystem next(system_.CutPower(step, unsynced, random_()));
    EXPECT_NE(std::ranges::count(allowed, Engine(shape_).Read()), 0)
        << "cut at " << step << ", " << static_cast<int>(unsynced);
  }

  Random& random_;
  const Shape shape_;
  RecordingFileSystem system_;
  Engine engine_;
  State now_;
  std::vector<Stretch> stretches_;  // of each event, and of the moment when it was over
};

TEST_P(CrashTest, ALongRunOnABadDiskLosesNothing) {
  ForEachSeed(12, [](Random random) {
    History history(random);
    for (int i = 0; i < 12 && !HasFailure(); ++i) history.GoOn();
    history.CutEverywhere();
  });
}

// Power fails during a commit in two folders, and the next start has only the first one, or both in
// another place. Tables that open are whole, and what is committed to them stays.
TEST_P(CrashTest, FoldersThatAreMissingOrMovedSpoilNoTable) {
  ForEachSeed(1, [](Random random) {
    const Shape both{.tables = 3};
    RecordingFileSystem system(Engine::NewTables(both));
    Engine first(both);
    first.RunTransaction(random, true, 3);
    const Commit commit(system, first, random, 3);
    const auto start_with_one = [&](const Disk& disk, bool hide_other) {
      Disk hidden;
      Disk seen;
      for (const auto& file : disk)
        (hide_other && file.first.starts_with("/far/") ? hidden : seen).insert(file);
      RecordingFileSystem next(seen);
      std::optional<Engine> engine;
      EXPECT_TRUE(Succeeds([&] { engine.emplace(Shape{.tables = 2}); }) || hide_other);
      if (!engine) return;
      const State found = engine->Read();
      engine->RunTransaction(random, true, 2);
      const State changed = engine->Read();
      hidden.merge(next.CutPower(next.Steps(), Unsynced::kLost));
      const RecordingFileSystem last(hidden);
      Tnx1xJournalEngine::Check("/far/");
      const State whole = Engine(both).Read();
      EXPECT_TRUE(std::ranges::equal(changed, std::span(whole).first(2)));
      // Both may hold: some commits leave the first two tables as they were.
      const auto is_whole = [&](const State& state) {
        return std::ranges::equal(found, std::span(state).first(2)) && whole[2] == state[2];
      };
      EXPECT_TRUE(is_whole(commit.before) || is_whole(commit.after));
    };
    for (size_t cut = commit.begin; cut <= commit.end && !HasFailure(); ++cut) {
      SCOPED_TRACE(cut);
      const Disk disk = system.CutPower(cut, Unsynced::kTorn, cut);
      for (const bool hide_other : {false, true}) start_with_one(disk, hide_other);
      Disk moved;
      for (const auto& [path, content] : disk) moved["/new" + path] = content;
      const RecordingFileSystem next(moved);
      (void)Succeeds(
          [&] { EXPECT_TRUE(commit.Allows(cut, Engine({.tables = 3, .root = "/new"}).Read())); });
    }
  });
}

INSTANTIATE_TEST_SUITE_P(Journals, CrashTest,
                         testing::Values("Tnx1xJournalEngine", "Tnx1xCommitJournalEngine",
                                         "Tnx1xRollbackJournalEngine"));

}  // namespace
}  // namespace nx
