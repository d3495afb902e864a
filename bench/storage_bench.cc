/*
 * Measures two things: how reads of cached blocks hold up when eight threads do them at once, and
 * what a durable commit costs beside SQLite's. For the reads, CachedFile sets up blocks in memory,
 * TimeRead sends threads round the files and adds up their processor time, and CompareCachedReads
 * sets eight threads against one. The commits work on real files in a folder that is removed
 * afterwards.
 */
#include <fmt/format.h>
#include <sqlite3.h>

#include <atomic>
#include <ctime>
#include <filesystem>
#include <limits>
#include <memory>
#include <random>
#include <thread>
#include <vector>

#include "bench/bench.h"
#include "engine/storage/file/storage_testing.h"

namespace {

using namespace nx;

constexpr uint32_t kSignature = BlockSignature("TEST");
constexpr int32_t kOwner = 1;
constexpr size_t kThreads = 8;

// One file of blocks in memory.
class CachedFile {
 public:
  static constexpr uint32_t kBlocks = 8192;

  // The header goes in first, and the blocks that follow are the numbers 1 to kBlocks that
  // ReadAtRandom draws from.
  explicit CachedFile(TnxBufferManager& manager)
      : file_(manager, "/memory/bench", {.attributes = nxfaTemporary}), access_(file_) {
    const BlockScope scope;
    TestTransaction transaction(manager);
    file_.AddHeader(transaction, {}, table_header::kFormat2);
    for (uint32_t i = 0; i < kBlocks; ++i) access_.GetNewBlock(transaction, kOwner, kSignature);
    transaction.Commit();
  }

  void ReadAtRandom(uint64_t seed, int count) const {
    // The generator treats seed 0 as 1, so without the added 1 the seeds 0 and 1 would read the
    // same blocks.
    std::minstd_rand random(static_cast<uint32_t>(seed + 1));
    uint64_t sum = 0;
    for (int done = 0; done < count;) {
      const BlockScope scope;
      // Reads come in hundreds, each under a fresh scope, and the count is tested only between
      // them: a count of 150 would do 200 reads.
      for (int i = 0; i < 100; ++i, ++done) {
        const Bytes block = access_.GetBlock(nullptr, 1 + random() % kBlocks, kOwner);
        // Offsets go up to 3996, so a block needs at least 4000 bytes. Adding up the values gives
        // every read a use.
        sum += Load<uint32_t>(block, 4 * (random() % 1000));
      }
    }
    Keep(sum);
  }

 private:
  // Declared before access_, which is constructed from it.
  TnxBaseFile file_;
  TnxBlockAccess access_;
};

// The clock counts only the calling thread, so both readings of a span have to be taken in the
// thread that is measured.
double ThreadSeconds() {
  timespec time{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return static_cast<double>(time.tv_sec) + 1e-9 * static_cast<double>(time.tv_nsec);
}

// Nanoseconds of processor time for a read by each of so many threads at once. Each goes round all
// the files, so that one thread needs as much memory at hand as many do.
double TimeRead(const std::vector<std::unique_ptr<CachedFile>>& files, size_t threads) {
  constexpr int kReads = 500'000;
  constexpr int kTurn = 1000;
  std::atomic<double> seconds = 0;
  {
    // The threads are joined at the end of this block, so seconds is complete when the result is
    // computed.
    std::vector<std::jthread> readers;
    for (size_t i = 0; i < threads; ++i) {
      readers.emplace_back([&, i] {
        const double start = ThreadSeconds();
        // Thread i starts at file i and makes 500 turns: with eight files, thread 3 takes 3 to 7,
        // then 0, and so on. With one file, all threads are always on the same one.
        for (size_t turn = i; turn < i + kReads / kTurn; ++turn)
          files[turn % files.size()]->ReadAtRandom(turn, kTurn);
        seconds += ThreadSeconds() - start;
      });
    }
  }
  return seconds * 1e9 / (kReads * static_cast<double>(threads));
}

// How much more eight threads read than one, on as many files or all on the same one. Processor
// time tells it even where other programs take part of the machine.
void CompareCachedReads(Bench& bench, std::string_view name, size_t files) {
  if (!bench.Wants(name)) return;
  TnxBufferManager manager("/tmp");
  manager.Cache().SetBudget(uint64_t{1} << 30);
  std::vector<std::unique_ptr<CachedFile>> cached;
  for (size_t i = 0; i < files; ++i) cached.push_back(std::make_unique<CachedFile>(manager));
  double together = std::numeric_limits<double>::infinity();
  double alone = together;
  for (int round = 0; round < 7; ++round) {
    together = std::min(together, TimeRead(cached, kThreads));
    alone = std::min(alone, TimeRead(cached, 1));
  }
  // Divided by the threads to give the cost as if they shared the reads: 40 ns each with eight
  // threads and 40 ns alone are reported as 5 against 40, a full gain of eight.
  bench.Report(name, together / kThreads, alone);
}

// Fail-safe transactions that change two blocks each, against updates of one row each.
void CompareDurableCommits(Bench& bench, std::string_view name) {
  if (!bench.Wants(name)) return;
  constexpr int kCommits = 2000;
  const std::filesystem::path folder = std::filesystem::current_path() / "storage_bench.tmp";
  std::filesystem::remove_all(folder);
  std::filesystem::create_directory(folder);
  {
    // These objects live in an inner block so that they are gone before the folder is removed. The
    // table uses the other two and is declared last, so it is destroyed first.
    TnxBufferManager manager("/tmp");
    TnxBaseTransactionMgr transactions(folder / "");
    TestTable table(manager, folder / "ours.nx1", {.transactions = &transactions});
    TnxBlockNumber blocks[2];
    {
      const BlockScope scope;
      TestTransaction transaction(manager, {.fail_safe = true});
      // The two blocks are created and committed here, so the timed transactions only change
      // blocks that exist.
      for (TnxBlockNumber& block : blocks)
        block = table.access.GetNewBlock(transaction, kOwner, kSignature).number;
      transaction.Commit();
    }
    sqlite3* db = nullptr;
    sqlite3_open((folder / "theirs.db").c_str(), &db);
    const auto run = [db](const std::string& sql) {
      if (sqlite3_exec(db, sql.c_str(), nullptr, nullptr, nullptr) != SQLITE_OK)
        throw std::runtime_error(sqlite3_errmsg(db));
    };
    // With a rollback journal, EXTRA also syncs the folder after the journal is deleted. The one
    // inserted row is what every UPDATE below hits.
    run("PRAGMA journal_mode=DELETE; PRAGMA synchronous=EXTRA;"
        "CREATE TABLE t(id INTEGER PRIMARY KEY, v INTEGER); INSERT INTO t VALUES(1, 0);");
    // In turns of a tenth, since a disk's mood changes.
    bench.Compare(
        name, kCommits / 10,
        [&] {
          for (int i = 0; i < kCommits / 10; ++i) {
            const BlockScope scope;
            TestTransaction transaction(manager, {.fail_safe = true});
            // Adds 1 to a counter in both blocks, so each commit has real changes to write.
            for (const TnxBlockNumber block : blocks) {
              const MutableBytes bytes = table.access.DirtyBlock(transaction, block, kOwner);
              Store<uint32_t>(bytes, 100, Load<uint32_t>(bytes, 100) + 1);
            }
            transaction.Commit();
          }
        },
        [&] {
          // There is no BEGIN, so each UPDATE commits by itself, like each transaction on the
          // other side.
          for (int i = 0; i < kCommits / 10; ++i) run("UPDATE t SET v = v + 1 WHERE id = 1");
        },
        10);
    sqlite3_close(db);
  }
  std::filesystem::remove_all(folder);
}

}  // namespace

void storage_bench(Bench& bench) {
  // First a file for each thread, then one file for all, which shows what sharing the same blocks
  // costs.
  CompareCachedReads(bench, "storage.cache.files", kThreads);
  CompareCachedReads(bench, "storage.cache.file", 1);
  CompareDurableCommits(bench, "storage.commit.durable");
}
