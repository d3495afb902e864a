/*
 * Cuts the power at each step of a random transaction and checks that the next start finds the
 * table as it was before or after it, with indices and records in agreement. NewTable fills a
 * table, and an Engine recovers, reads and changes it on a recorded disk. One random generator
 * drives all of it, so a seed repeats its run.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>

#include "engine/base/setting_testing.h"
#include "engine/server/table/random_rows_testing.h"
#include "engine/storage/cache/block_scope.h"
#include "engine/storage/disk/file_system_testing.h"
#include "engine/storage/file/buffer_manager.h"
#include "engine/storage/journal/journal.h"
#include "engine/storage/journal/transaction_manager.h"

namespace nx {
namespace {

using Rows = RandomRows::Rows;
using Unsynced = RecordingFileSystem::Unsynced;

constexpr const char* kFolder = "/db/";

// An engine from its start, where it recovers what the last one left, to its end.
class Engine {
 public:
  explicit Engine(std::mt19937& random) : random_(random), rows_(table_, random) {
    if (random() % 2 == 0) {  // changed blocks leave memory before the commit
      manager_.SetTempStoreSize(1);
      manager_.Cache().SetBudget(64 * 4096);
    }
    // Recovery comes before the table is opened, since the last engine may have left its file half
    // written.
    Tnx1xJournalEngine::Check(kFolder);
    table_.srtOpen();
  }

  // With every index in agreement.
  Rows Read() {
    const BlockScope scope;
    Rows rows = rows_.Read(nullptr);
    rows_.CompareIndices(nullptr, rows);
    return rows;
  }

  void RunTransaction(uint32_t steps) {
    const BlockScope scope;
    Rows rows = rows_.Read(nullptr);
    TnxServerTransaction transaction(manager_, {.fail_safe = true});
    for (; steps > 0; --steps) {
      // One step in six deletes, two update and three insert, so the table tends to grow.
      const uint32_t action = random_() % 6;
      if (action == 0) {
        rows_.Delete(transaction, rows);
      } else if (action < 3) {
        rows_.Update(transaction, rows);
      } else {
        rows_.Insert(transaction, rows);
      }
    }
    transaction.Commit();
  }

 private:
  std::mt19937& random_;
  // Declared in the order of need: the table uses the manager and the folder, and the rows use the
  // table. They end in reverse.
  TnxBufferManager manager_{"/tmp"};
  TnxBaseTransactionMgr folder_{kFolder};
  TnxServerRootTable table_{manager_, folder_, "Table", {}};
  RandomRows rows_;
};

Disk NewTable(const RandomRows::Engines& engines, std::mt19937& random) {
  RecordingFileSystem system{Disk{{kFolder, {}}, {"/tmp/", {}}}};
  TnxBufferManager manager("/tmp");
  TnxBaseTransactionMgr folder(kFolder);
  TnxDataDictionary dictionary;
  RandomRows::Describe(engines, dictionary);
  TnxServerRootTable(manager, folder, "Table", {}).srtCreate(dictionary);
  // The table made above is closed by now, as it was a temporary object, so this engine opens it
  // from the disk.
  Engine(random).RunTransaction(200);
  return system.Now();
}

// CRASH_SEED and CRASH_SEEDS choose other runs than the usual ones.
TEST(TableCrashTest, IndicesAndRecordsAgreeAfterAnyPowerCut) {
  const RandomRows::Engines kEngines[] = {{},
                                          {.blobs = "nx1xSimple"},
                                          {.records = "Variable"},
                                          {.records = "Variable", .compression = "Smart"}};
  const uint32_t first = TestSetting("CRASH_SEED", 1);
  for (uint32_t seed = first; seed < first + TestSetting("CRASH_SEEDS", 4); ++seed) {
    SCOPED_TRACE(fmt::format("CRASH_SEED={}", seed));
    std::mt19937 random(seed);
    // The usual seeds 1 to 4 choose entries 1, 2, 3 and 0, and so cover all the kinds.
    Disk disk = NewTable(kEngines[seed % 4], random);
    for (int commit = 0; commit < 4 && !HasFailure(); ++commit) {
      RecordingFileSystem system(std::move(disk));
      Rows before;
      Rows after;
      size_t begin;
      size_t end;
      {
        Engine engine(random);
        before = engine.Read();
        begin = system.Steps();
        engine.RunTransaction(1 + random() % 20);
        end = system.Steps();
        after = engine.Read();
      }
      for (size_t cut = begin; cut <= end && !HasFailure(); ++cut) {
        for (const Unsynced unsynced : {Unsynced::kKept, Unsynced::kLost, Unsynced::kTorn}) {
          const RecordingFileSystem next(system.CutPower(cut, unsynced, random()));
          const Rows found = Engine(random).Read();
          // With begin 10 and end 14, a cut at 10 must find the old rows and a cut at 14 the new
          // ones, since the commit has returned by then. From 11 to 13 either will do, but no
          // mixture.
          ASSERT_TRUE((cut < end && found == before) || (cut > begin && found == after))
              << "cut at " << cut << " of " << begin << ".." << end << ", "
              << static_cast<int>(unsynced);
        }
      }
      // The next transaction builds on the disk that had no power cut.
      disk = system.Now();
    }
  }
}

}  // namespace
}  // namespace nx
