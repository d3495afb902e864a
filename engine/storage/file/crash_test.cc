#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <random>

#include "engine/base/error_testing.h"
#include "engine/storage/disk/file_system_testing.h"
#include "engine/storage/file/storage_testing.h"

namespace nx {
namespace {

using Unsynced = RecordingFileSystem::Unsynced;
using Random = std::mt19937_64;

constexpr uint32_t kSignature = BlockSignature("TEST");
constexpr int32_t kOwner = 7;
// The third table lies in a folder of its own.
constexpr const char* kFolders[] = {"/db/", "/far/"};

size_t Pick(Random& random, size_t count) { return random() % count; }

// What the tables hold: for each one its used blocks, one behind the other. Free blocks don't
// count.
using State = std::vector<std::vector<std::byte>>;

struct Shape {
  explicit Shape(Random& random)
      : tables(1 + Pick(random, 3)), little_memory(Pick(random, 2) == 0) {}

  size_t tables;
  // Changed blocks leave memory before the commit, some of them for their place in the table.
  bool little_memory;
};

// An engine from its start to its end, with a few tables.
class Engine {
 public:
  explicit Engine(const Shape& shape) {
    if (shape.little_memory) {
      manager_.SetTempStoreSize(1);
      manager_.Cache().SetBudget(16 * 4096);
    }
    for (const char* folder : kFolders) Tnx1xJournalEngine::Check(folder);
    for (size_t i = 0; i < shape.tables; ++i)
      tables_.push_back(std::make_unique<TestTable>(
          manager_, fmt::format("{}t{}.nx1", kFolders[i / 2], i),
          TnxBaseFile::Settings{.transactions = &transactions_[i / 2]}));
  }

  State Read() {
    const BlockScope scope;
    State state;
    for (const auto& table : tables_) {
      std::vector<std::byte>& blocks = state.emplace_back();
      const Bytes header = table->access.Header(nullptr);
      blocks.assign(header.begin(), header.end());
      for (const TnxBlockNumber number : BlocksOf(table->access, nullptr)) {
        const Bytes block = table->access.GetBlock(nullptr, number, 0);
        blocks.insert(blocks.end(), block.begin(), block.end());
      }
    }
    return state;
  }

  // Changes some blocks of some tables, on several levels, and commits.
  void RunTransaction(Random& random, bool fail_safe = true) {
    BlockScope scope;
    TestTransaction transaction(manager_, {.fail_safe = fail_safe});
    const size_t tables = 1 + Pick(random, tables_.size());
    for (size_t i = 1 + Pick(random, 12); i > 0; --i, scope.Renew()) {
      const size_t action = Pick(random, 10);
      if (action == 0) {
        transaction.StartNested();
      } else if (action == 1 && transaction.Nested()) {
        if (Pick(random, 2) == 0)
          transaction.Commit();
        else
          transaction.Rollback();
      } else {
        ChangeBlock(random, transaction, tables_[Pick(random, tables)]->access);
      }
    }
    while (transaction.Nested()) transaction.Commit();
    transaction.Commit();
  }

 private:
  static std::vector<TnxBlockNumber> BlocksOf(const TnxBlockAccess& access,
                                              const TnxBaseTransaction* transaction) {
    std::vector<TnxBlockNumber> blocks;
    for (TnxBlockNumber number = 1; access.ValidBlock(transaction, number); ++number) {
      const auto signature = Load<uint32_t>(access.GetBlock(transaction, number, 0));
      if (signature != BlockSignature("DEAD")) blocks.push_back(number);
    }
    return blocks;
  }

  static void ChangeBlock(Random& random, TnxBaseTransaction& transaction, TnxBlockAccess& access) {
    std::vector<TnxBlockNumber> blocks = BlocksOf(access, &transaction);
    std::erase_if(blocks, [&](TnxBlockNumber number) {
      return Load<uint32_t>(access.GetBlock(&transaction, number, 0)) != kSignature;
    });
    const size_t action = Pick(random, 8);
    if (blocks.empty() || action < 3) {
      for (size_t i = action == 0 ? Pick(random, 6) : 1; i > 0; --i)
        Fill(random, access.GetNewBlock(transaction, kOwner, kSignature).bytes);
    } else if (action < 6) {
      Fill(random, access.DirtyBlock(transaction, blocks[Pick(random, blocks.size())], kOwner));
    } else {
      for (size_t i = Pick(random, 25); i > 0 && !blocks.empty(); --i) {
        access.DeleteBlock(transaction, blocks.back());
        blocks.pop_back();
      }
    }
  }

  static void Fill(Random& random, MutableBytes block) {
    const uint64_t content = random();
    for (size_t at = block_header::kSize; at + 8 <= block.size(); at += 8)
      Store<uint64_t>(block, at, content + at);
  }

  TnxBufferManager manager_{"/tmp"};
  std::array<TnxBaseTransactionMgr, 2> transactions_{TnxBaseTransactionMgr(kFolders[0]),
                                                     TnxBaseTransactionMgr(kFolders[1])};
  std::vector<std::unique_ptr<TestTable>> tables_;
};

Disk NewTables(const Shape& shape) {
  RecordingFileSystem system({{kFolders[0], {}}, {kFolders[1], {}}, {"/tmp/", {}}});
  { const Engine engine(shape); }
  return system.Now();
}

// A commit, and where the disk's record has it.
struct Commit {
  Commit(RecordingFileSystem& system, Engine& engine, Random& random)
      : begin(system.Steps()), before(engine.Read()) {
    engine.RunTransaction(random);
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

  // Each seed makes other tables, transactions and accidents.
  template <typename Prove>
  static void ForEachSeed(uint64_t count, Prove prove) {
    const auto setting = [](const char* name, uint64_t other) {
      const char* const text = std::getenv(name);
      return text == nullptr ? other : std::strtoull(text, nullptr, 10);
    };
    const uint64_t first = setting("CRASH_SEED", 1);
    const uint64_t last = first + setting("CRASH_SEEDS", count);
    for (uint64_t seed = first; seed < last && !HasFatalFailure(); ++seed) {
      SCOPED_TRACE(fmt::format("CRASH_SEED={}", seed));
      prove(Random(seed));
    }
  }
};

TEST_P(CrashTest, EveryPowerCutLeavesWholeCommits) {
  ForEachSeed(12, [](Random random) {
    const Shape shape(random);
    RecordingFileSystem system(NewTables(shape));
    std::vector<Commit> commits;
    {
      Engine engine(shape);
      for (int i = 0; i < 3; ++i) commits.emplace_back(system, engine, random);
    }
    for (size_t first_cut = 0; first_cut <= system.Steps(); ++first_cut) {
      const auto running = std::ranges::find_if(
          commits, [&](const Commit& commit) { return first_cut < commit.end; });
      for (const Unsynced unsynced : {Unsynced::kKept, Unsynced::kLost, Unsynced::kTorn}) {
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
          disk = next.CutPower(cut, Unsynced{static_cast<int>(Pick(random, 3))}, random());
        }
      }
    }
  });
}

// One step of a commit fails, or all from there on. The error arrives, memory and disk agree on
// what was there before, and after a single failure the engine goes on as if nothing had happened.
TEST_P(CrashTest, FailingStepsLoseNothing) {
  ForEachSeed(20, [](Random random) {
    const Shape shape(random);
    const Disk disk = NewTables(shape);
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
          succeeded = CodeOf([&] { engine.RunTransaction(random); }) == ErrorCode::kSuccess;
          last = engine.Read();
          ASSERT_TRUE(last == (succeeded ? whole.after : whole.before));
          if (!ever_after) {
            engine.RunTransaction(random);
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

// Commits that nobody waited for are durable with the next one that is, or that one fails.
TEST_P(CrashTest, DurableCommitsKeepTheOthers) {
  ForEachSeed(300, [](Random random) {
    Shape shape(random);
    shape.tables = 1;
    RecordingFileSystem system(NewTables(shape));
    Engine engine(shape);
    system.FailStep(system.Steps() + Pick(random, 60));
    for (int i = 0; i < 8; ++i) {
      const State before = engine.Read();
      const bool fail_safe = Pick(random, 2) == 0;
      const ErrorCode code = CodeOf([&] { engine.RunTransaction(random, fail_safe); });
      const State last = engine.Read();
      // A commit without changes promises nothing.
      if (!fail_safe || code != ErrorCode::kSuccess || last == before) continue;
      RecordingFileSystem next(system.CutPower(system.Steps(), Unsynced::kLost));
      ASSERT_TRUE(Engine(shape).Read() == last) << i;
    }
  });
}

INSTANTIATE_TEST_SUITE_P(Journals, CrashTest,
                         testing::Values("Tnx1xJournalEngine", "Tnx1xCommitJournalEngine",
                                         "Tnx1xRollbackJournalEngine"));

}  // namespace
}  // namespace nx
