/*
 * Makes random changes to a table on disk and to plain rows in memory, and fails when the two
 * differ. Model::Step picks an insert, an update, a delete, or the begin or end of a transaction
 * level; End then compares rows and indices with the top of levels_. That vector has a copy of the
 * rows for each open level, and committed_ has what an outermost rollback must bring back. The
 * test repeats this for several storage engines and seeds.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <optional>

#include "engine/base/setting_testing.h"
#include "engine/server/table/random_rows_testing.h"
#include "engine/storage/cache/block_scope.h"
#include "engine/storage/disk/file_system_testing.h"
#include "engine/storage/file/buffer_manager.h"
#include "engine/storage/journal/transaction_manager.h"

namespace nx {
namespace {

// A table on the disk and the rows that it should hold: after changes, in and behind nested
// transactions, and when it is opened anew.
class Model {
 public:
  Model(const RandomRows::Engines& engines, uint32_t seed) : random_(seed) {
    // In every other run blocks leave memory all the time.
    if (seed % 2 == 0) {
      manager_.SetTempStoreSize(1);
      manager_.Cache().SetBudget(64 * BlockSizeBytes(engines.block_size));
    }
    TnxDataDictionary dictionary;
    RandomRows::Describe(engines, dictionary);
    TnxServerRootTable(manager_, folder_, "Model", {}).srtCreate(dictionary);
    Open();
  }

  void Step() {
    const BlockScope scope;
    // The table grows and shrinks in turns.
    shrinking_ = shrinking_ ? !Now().empty() : Now().size() > 400;
    // Of 100 steps about 4 begin a level, 4 end one, 22 update and 70 insert or delete. While the
    // table grows, 50 of these insert and 20 delete; while it shrinks, the other way round. It
    // turns above 400 rows and again when empty.
    const uint32_t step = random_() % 100;
    if (step < 4) return Begin();
    if (step < 8) return End();
    if (step < 30) return rows_->Update(*transaction_, Now());
    (step < 80) == shrinking_ ? rows_->Delete(*transaction_, Now())
                              : rows_->Insert(*transaction_, Now());
  }

 private:
  using Rows = RandomRows::Rows;
  Rows& Now() { return levels_.back(); }

  void Open() {
    // The old transaction must go before the table it worked on is replaced; the new one starts
    // once the table is open again.
    transaction_.reset();
    table_.emplace(manager_, folder_, "Model", TnxServerRootTable::Options{});
    table_->srtOpen();
    rows_.emplace(*table_, random_);
    transaction_.emplace(manager_, TnxBaseTransaction::Kind{});
  }

  void Begin() {
    // Allows the outermost level and three nested ones.
    if (levels_.size() == 4) return;
    transaction_->StartNested(true);
    levels_.push_back(Now());
  }

  void End() {
    const bool keep = random_() % 3 != 0;
    const bool outermost = levels_.size() == 1;
    keep ? transaction_->Commit() : transaction_->Rollback();
    if (!keep) table_->ForgetChanges(*transaction_);
    if (!outermost) {
      // A nested commit hands its rows to the level below. After a rollback they are just dropped,
      // and the level below counts again.
      if (keep) levels_[levels_.size() - 2] = std::move(Now());
      levels_.pop_back();
    } else {
      if (keep) committed_ = Now();
      levels_ = {committed_};
      transaction_.emplace(manager_, TnxBaseTransaction::Kind{});
      if (random_() % 4 == 0) Open();
    }
    ASSERT_TRUE(rows_->Read(&*transaction_) == Now());
    rows_->CompareIndices(&*transaction_, Now());
  }

  std::mt19937 random_;
  // The order matters: rows_, transaction_ and table_ are destroyed before the manager and folder
  // they were made with.
  TestFolder disk_;
  TnxBufferManager manager_{"/tmp"};
  TnxBaseTransactionMgr folder_{disk_ / ""};
  std::optional<TnxServerRootTable> table_;
  std::optional<TnxServerTransaction> transaction_;
  std::optional<RandomRows> rows_;
  bool shrinking_ = false;
  Rows committed_;
  std::vector<Rows> levels_{1};  // what the table holds at each level of the transaction
};

class ServerTableModelTest : public testing::TestWithParam<RandomRows::Engines> {};

// NX_MODEL_SEED and NX_MODEL_SEEDS choose others than the usual runs, NX_MODEL_STEPS their length.
TEST_P(ServerTableModelTest, EveryIndexAgreesWithTheRecords) {
  const uint32_t first = TestSetting("NX_MODEL_SEED", 1);
  const uint32_t steps = TestSetting("NX_MODEL_STEPS", 3000);
  // By default seeds 1 and 2 run, one odd and one even, so both cache settings of Model are used.
  for (uint32_t seed = first; seed < first + TestSetting("NX_MODEL_SEEDS", 2); ++seed) {
    SCOPED_TRACE(fmt::format("NX_MODEL_SEED={}", seed));
    Model model(GetParam(), seed);
    // A failed ASSERT only leaves Model::End, so the loop has to check for it.
    for (uint32_t step = 0; step < steps && !HasFatalFailure(); ++step) model.Step();
  }
}

INSTANTIATE_TEST_SUITE_P(
    Engines, ServerTableModelTest,
    testing::Values(RandomRows::Engines{}, RandomRows::Engines{.blobs = "nx1xSimple"},
                    RandomRows::Engines{.records = "Variable", .block_size = TnxBlockSize::nxbs64k},
                    RandomRows::Engines{.records = "Variable",
                                        .compression = "Smart",
                                        .block_size = TnxBlockSize::nxbs8k}),
    [](const testing::TestParamInfo<RandomRows::Engines>& engines) {
      // GoogleTest needs distinct names. The block size isn't part of them, so two cases that
      // differ in it alone would clash.
      return fmt::format("{}{}{}", engines.param.records, engines.param.compression,
                         engines.param.blobs);
    });

}  // namespace
}  // namespace nx
