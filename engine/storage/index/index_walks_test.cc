/*
 * Checks what the passes over an index deliver against numbers worked out separately. IndexedTable
 * fills a table, remembers in refs where each number went and builds the index last; Batches runs
 * IterateBatches and returns the numbers, comparing each with refs. Walks gathers several ways
 * through a table as functions, so that the last two tests can put them all through the same
 * check, one for calling off and one for memory use.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>
#include <functional>
#include <map>
#include <vector>

#include "engine/base/error_testing.h"
#include "engine/dictionary/filter/filter_engine.h"
#include "engine/storage/disk/file_system_testing.h"
#include "engine/storage/index/indices_engine.h"
#include "engine/storage/table_testing.h"

namespace nx {
namespace {

using enum TnxRecordIteratorResult;
using testing::ElementsAre;

// Records with the numbers from 0 on in no order, and an index on them that is made afterwards.
class IndexedTable : public DescribedTable {
 public:
  IndexedTable(const Settings& settings, int32_t count) : DescribedTable(settings) {
    // 7919 is prime, so each number below count comes up once unless count is a multiple of it.
    // For 1000 the order begins with 0, 919, 838.
    for (int32_t i = 0; i < count; ++i) Add(i * 7919 % count);
    described_.Assign(dictionary);
    Descriptor().Clear();
    AddDescriptor("First");
    indices = TnxSimpleIndicesEngine::CreateEngine(Descriptor(), files_, records.get(),
                                                   Transaction(), true);
    Commit();
  }

  TnxMainIndicesDescriptor& Descriptor() { return *described_.IndicesDescriptor(); }
  // Only describes the index; its tree comes with CreateEngine or AddIndex. With idNone a second
  // record with the same number is a key violation.
  void AddDescriptor(const std::string& name) {
    TnxIndexDescriptor& index = Descriptor().AddIndex(name, 0, TnxIndexDups::idNone, "");
    static_cast<TnxCompKeyDescriptor&>(index.KeyDescriptor()).Add(0);
  }
  void OpenIndices() {
    indices =
        TnxSimpleIndicesEngine::OpenEngine(Descriptor(), files_, records.get(), &Transaction());
  }
  const TnxStaticKeyBstarTreeIndexEngine& Index() const { return indices->Index(0); }

  std::vector<std::byte> Record(int32_t number) const {
    std::vector<std::byte> record(records->RecordLength());
    Store<int32_t>(record, 0, number);
    return record;
  }
  // Writes to the records only, so an existing index doesn't learn of it. For a number added
  // twice, refs keeps the later place.
  void Add(int32_t number) {
    refs[number] = records->AddRecord(Transaction(), Record(number).data());
  }
  // An end made here belongs to its range: the case from 7 to 7 expects to find 7.
  TnxRangeInfo End(int32_t number) const {
    TnxRangeInfo end{std::vector<std::byte>(Index().KeyEngine().KeyLength()), 1, 0, false, true};
    nxCheckErrorCode(Index().KeyEngine().BuildKey(Record(number).data(), 0, end.riKey.data()));
    return end;
  }

  // The numbers in the records, batch by batch.
  std::vector<std::vector<int32_t>> Batches(const IndexSelection& selection, bool forward,
                                            TnxBaseIndexPath& path, size_t most = SIZE_MAX) {
    std::vector<std::vector<int32_t>> batches;
    const bool stopped =
        Index().IterateBatches(&Transaction(), selection, forward, path, [&](RecordBatch& batch) {
          std::vector<int32_t>& numbers = batches.emplace_back();
          for (uint32_t i = 0; i < batch.Count(); ++i) {
            numbers.push_back(Load<int32_t>(batch.Records()[i]));
            EXPECT_EQ(batch.Refs()[i], refs[numbers.back()]);
          }
          return batches.size() < most;
        });
    // The path is on an entry only after a stop. A walk that ran out leaves it beyond the end it
    // reached.
    EXPECT_EQ(stopped, path.IsOnKey());
    return batches;
  }

  std::map<int32_t, RefNr> refs;
  std::unique_ptr<TnxSimpleIndicesEngine> indices;

 private:
  TnxDataDictionary described_;
  TnxBlockAccess* const files_[1] = {&File()};
};

TEST(IndexWalksTest, BatchesGrowAndGoOnBehindThePath) {
  IndexedTable table({}, 2000);
  TnxBaseIndexPath path(table.Index());
  // The stop after two batches leaves the path on 4, so the way back begins with 3. That walk runs
  // out at the start, where another one backward finds nothing and one forward begins with 0.
  EXPECT_THAT(table.Batches({}, true, path, 2),
              ElementsAre(ElementsAre(0), ElementsAre(1, 2, 3, 4)));
  EXPECT_THAT(table.Batches({}, false, path), ElementsAre(ElementsAre(3), ElementsAre(2, 1, 0)));
  EXPECT_THAT(table.Batches({}, false, path), ElementsAre());
  std::vector<size_t> sizes;
  for (const auto& batch : table.Batches({}, true, path)) sizes.push_back(batch.size());
  // Batches grow fourfold from 1 and stay at 512. The first eight hold 1877 entries, which leaves
  // 123 of the 2000.
  EXPECT_THAT(sizes, ElementsAre(1, 4, 16, 64, 256, 512, 512, 512, 123));
}

TEST(IndexWalksTest, BatchesAndPositionsAgreeWithRangesAndFilters) {
  for (const std::string_view engine : {"Static", "Variable"}) {
    IndexedTable table({.records = engine, .compression = "Smart"}, 1500);
    const auto& index = table.Index();
    TnxCallbackFilterEngine odd(
        [](const std::byte* record) { return Load<int32_t>(record) % 2 != 0; },
        table.dictionary.FieldsDescriptor());
    // The number begins at the second byte of the key, hence key + 1.
    TnxCallbackFilterEngine no_third(
        [](const std::byte* key) { return Load<int32_t>(key + 1) % 3 != 0; }, index.KeyEngine());
    struct Case {
      int32_t from, to;
      bool by_record, by_key;
    };
    // A single entry, an empty range, one within the index and one reaching beyond both its ends,
    // then the key filter alone and with the record filter. The last case expects 268 numbers: 401
    // are odd from 101 to 901, and 133 of these are multiples of 3.
    for (const Case c : {Case{7, 7, false, false},
                         {8, 7, false, false},
                         {100, 1400, false, false},
                         {-5, 2000, true, false},
                         {100, 1400, false, true},
                         {101, 901, true, true}}) {
      // AddToBatch ignores a key filter that isn't active, so the cases by key would find too much
      // without this.
      ASSERT_EQ(odd.ActivateFilter(0), ErrorCode::kSuccess);
      ASSERT_EQ(no_third.ActivateFilter(0), ErrorCode::kSuccess);
      const TnxRangeInfo ends[] = {table.End(c.from), table.End(c.to)};
      const IndexSelection selection{&ends[0], &ends[1], c.by_record ? &odd : nullptr,
                                     c.by_key ? &no_third : nullptr};
      std::vector<int32_t> expected;
      for (int32_t n = std::max(c.from, 0); n <= std::min(c.to, 1499); ++n)
        if ((!c.by_record || n % 2 != 0) && (!c.by_key || n % 3 != 0)) expected.push_back(n);
      for (const bool forward : {true, false}) {
        TnxBaseIndexPath path(index);
        std::vector<int32_t> found;
        for (const auto& batch : table.Batches(selection, forward, path))
          found.insert(found.end(), batch.begin(), batch.end());
        EXPECT_EQ(found, expected) << engine << ' ' << c.from << ' ' << forward;
        // Without entries there is no position to set, and back() on an empty vector is undefined.
        if (expected.empty()) continue;
        const auto count = static_cast<uint32_t>(expected.size());
        uint32_t position = 0;
        // Positions count from 1 in the direction of the walk, so count stands for the last
        // expected entry. RecNoGet must lead from there back to the same number.
        EXPECT_EQ(index.RecNoSet(nullptr, selection, !forward, count, path), ErrorCode::kSuccess);
        EXPECT_EQ(path.RefNr(), table.refs[expected.back()]);
        EXPECT_EQ(index.RecNoGet(nullptr, selection, !forward, path, position),
                  ErrorCode::kSuccess);
        EXPECT_EQ(position, count);
        // The second pass goes backward and must deliver the same numbers in reverse.
        std::ranges::reverse(expected);
      }
    }
  }
}

TEST(IndexWalksTest, AnIteratorMayDeleteItsRecordThroughThePath) {
  IndexedTable table({.records = "Variable"}, 1000);
  TnxBaseTransaction& transaction = table.Transaction();
  TnxBaseIndexPath path(table.Index());
  // The path must already be on the entry when the iterator is called. DeleteKeys needs the
  // record's contents after DeleteRecord, so the iterator has to be given a copy.
  const auto remove = [&](RefNr ref, const std::byte* record) {
    EXPECT_EQ(path.RefNr(), ref);
    table.records->DeleteRecord(transaction, ref);
    EXPECT_EQ(table.indices->DeleteKeys(transaction, ref, record, &path), ErrorCode::kSuccess);
    return rirContinue;
  };
  // Each deletion goes through the caller's path, and the walk must still reach all 1000 records.
  table.Index().IterateBackward(&transaction, {}, std::nullopt, remove, path);
  EXPECT_EQ(table.records->GetRecordCount(&transaction), 0U);
}

TEST(IndexWalksTest, IndicesComeFilledAndGoWithTheirLevel) {
  IndexedTable table({}, 1000);
  TnxBaseTransaction& transaction = table.Transaction();
  const auto add_index = [&](const std::string& name) {
    // The description must be there before the index is made, and IndexCount() is the number the
    // new index will get.
    table.AddDescriptor(name);
    table.indices->AddIndex(transaction, table.indices->IndexCount());
  };
  add_index("Second");
  transaction.StartNested(true);
  table.Add(5);
  // The nested level holds a second record with the number 5, which an index without duplicates
  // can't take. The rollback undoes the record, while the descriptor is removed by hand so that
  // OpenIndices sees the two indices that remain.
  EXPECT_EQ(CodeOf([&] { add_index("Third"); }), ErrorCode::kKeyViolation);
  transaction.Rollback();
  table.Descriptor().RemoveIndex(2);
  table.OpenIndices();
  EXPECT_EQ(table.indices->Index(1).GetKeyCount(&transaction), 1000U);

  table.Add(1000);
  table.indices->RebuildIndex(transaction, 1);
  // Add didn't touch the index, so the key for 1000 can only come from the rebuild.
  EXPECT_EQ(table.indices->Index(1).GetKeyCount(&transaction), 1001U);
  // Read while the tree still exists. The second index is expected to have as many pages although
  // it holds one key more, and one block besides the two trees becomes available.
  const uint32_t pages =
      table.indices->Index(0).Tree().Counter(&transaction, index_counters::kPageCounts);
  table.indices->DeleteAll(transaction);
  EXPECT_EQ(table.File().AvailableBlocks(&transaction), 2 * pages + 1);
  EXPECT_EQ(CodeOf([&] { table.OpenIndices(); }), ErrorCode::kCorruptHeader);
}

// Every way through a table, each of which calls `visit` for every record.
std::map<std::string, std::function<void()>> Walks(IndexedTable& table,
                                                   const std::function<void()>& visit) {
  const auto each = [=](RefNr, const std::byte*) { return visit(), rirContinue; };
  const auto take = [=](RecordBatch& batch) {
    batch.Detach();
    for (uint32_t i = 0; i < batch.Count(); ++i) visit();
    return true;
  };
  // Visits and then turns down every key, so NextKey and RecNoSet find no match and must go on to
  // the end. The functions returned below share its ownership and keep it alive.
  const auto none = std::make_shared<TnxCallbackFilterEngine>(
      [=](const std::byte*) { return visit(), false; }, table.Index().KeyEngine());
  nxCheckErrorCode(none->ActivateFilter(0));
  // Captured as plain pointers, so the table and its indices must outlive the returned functions.
  const TnxBaseRecordEngine* records = table.records.get();
  const TnxStaticKeyBstarTreeIndexEngine* index = &table.Index();
  // Each function that needs the path captures its own copy and changes it, hence mutable.
  TnxBaseIndexPath path(*index);
  return {
      {"records", [=] { records->Iterate(nullptr, each); }},
      {"record batches", [=] { records->IterateBatches(nullptr, {}, take); }},
      {"index", [=]() mutable { index->Iterate(nullptr, {}, std::nullopt, each, path); }},
      {"index batches", [=]() mutable { index->IterateBatches(nullptr, {}, true, path, take); }},
      {"key filter", [=]() mutable { index->NextKey(nullptr, none.get(), path); }},
      {"position",
       [=]() mutable { (void)index->RecNoSet(nullptr, {.filter = none.get()}, false, 1, path); }}};
}

// One block holds all the records, and a leaf thousands.
TEST(IndexWalksTest, AWalkThatIsCalledOffEndsWithinAThousandRecords) {
  IndexedTable table({.block_size = TnxBlockSize::nxbs64k}, 7000);
  int visited = 0;
  std::atomic<bool> cancel = false;
  ExchangeThreadCancelFlag(&cancel);
  // Calls off at the first visit. The walk notices this only at its next timeout check, so further
  // visits are allowed, up to 1000 in all.
  const auto call_off = [&] {
    cancel = true;
    ++visited;
  };
  auto walks = Walks(table, call_off);
  // Returns true so that only the cancel flag can end the walk. As the keys are unique, each group
  // has one entry.
  const auto visit_group = [&](const std::byte*, uint64_t) { return call_off(), true; };
  walks["groups"] = [&] { table.Index().VisitGroups(nullptr, true, 1, true, visit_group); };
  for (const auto& walk : walks) {
    visited = 0;
    EXPECT_EQ(CodeOf(walk.second), ErrorCode::kTimeout) << walk.first;
    // Otherwise the next walk would begin already called off.
    cancel = false;
    EXPECT_LE(visited, 1000) << walk.first;
  }
  // The thread must not keep a pointer to the local flag. EXPECT doesn't return early, so this is
  // reached after a failed check too.
  ExchangeThreadCancelFlag(nullptr);
}

// As a join does it: for each record 4 MB of another table, through a cache of 1 MB.
TEST(IndexWalksTest, WhatIsReadInsideAWalkDoesntStayInMemory) {
  const RecordingFileSystem system(Disk{{"/db/", {}}, {"/tmp/", {}}});
  IndexedTable table({.path = "/db/table.nx1"}, 12);
  table.scope.reset();
  table.manager.Cache().SetBudget(1 << 20);
  TestTable other(table.manager, "/db/other.nx1");
  // A scope for each block lets it go before the next is made; a single one around the loop would
  // span all 1000.
  for (int i = 0; i < 1000; ++i) {
    const BlockScope scope;
    other.access.GetNewBlock(table.Transaction(), 7, BlockSignature("TEST"));
  }
  {
    // The table's own scope is gone, so the commit gets one. It comes before the walks because
    // they read without a transaction.
    const BlockScope scope;
    table.Commit();
  }
  const auto read_other = [&] {
    BlockScope scope;
    // Renews the scope after each block, so that this loop itself doesn't hold on to what it has
    // read.
    for (TnxBlockNumber number = 1; number <= 1000; ++number, scope.Renew())
      (void)other.access.GetBlock(nullptr, number, 7);
  };
  for (const auto& walk : Walks(table, read_other)) {
    walk.second();
    // The limit of 10 MB is ten times the budget, while the 12 visits of a walk read about 48 MB
    // in all.
    ASSERT_LT(table.manager.Cache().Taken(), 10U << 20) << walk.first;
  }
}

}  // namespace
}  // namespace nx
