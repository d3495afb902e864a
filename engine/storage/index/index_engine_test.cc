/*
 * Exercises the index engine through small tables: which duplicates are taken, how paths, filters
 * and bookmarks behave when entries come and go, what rollbacks and dropped indices leave behind,
 * the layout of the stored counters, bulk building with its sorter, estimates and damaged pages.
 * Many tests fill a TestIndices table, act on it and compare the record numbers that Refs reads by
 * walking the whole index. The sorter tests that depend on threads form a suite of their own, and
 * one of them changes the process's thread defaults while it runs.
 */
#include "engine/storage/index/index_engine.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <mutex>
#include <numeric>
#include <optional>
#include <random>
#include <system_error>
#include <thread>
#include <vector>

#include "engine/base/error_testing.h"
#include "engine/dictionary/filter/filter_engine.h"
#include "engine/storage/index/index_bulk_builder.h"
#include "engine/storage/index/index_testing.h"

namespace nx {
namespace {

using enum TnxIndexDups;
using enum TnxIndexPathPosition;
using enum TnxSearchKeyAction;
using testing::ElementsAre;
using testing::HasSubstr;

// The records in the order of an index.
std::vector<RefNr> Refs(TestIndices& table, uint32_t index) {
  std::vector<RefNr> refs;
  TnxBaseIndexPath path(table.engine->Index(index));
  while (table.engine->Index(index).NextKey(table.storage.transaction.get(), nullptr, path))
    refs.push_back(path.RefNr());
  return refs;
}

TEST(IndexEngineTest, DuplicatesAreTakenAsTheIndexAllows) {
  struct Case {
    TnxIndexDups dups;
    bool second_five, second_null;
  };
  for (const Case& c : {Case{idNone, false, false}, {idNull, false, true}, {idAll, true, true}}) {
    for (const RefNr other : {1, 9}) {  // before and behind the first one
      TestIndices table({c.dups});
      ASSERT_EQ(table.Insert(5, 4), ErrorCode::kSuccess);
      ASSERT_EQ(table.Insert(std::nullopt, 5), ErrorCode::kSuccess);
      EXPECT_EQ(table.Insert(5, other) == ErrorCode::kSuccess, c.second_five);
      EXPECT_EQ(table.Insert(std::nullopt, other + 1) == ErrorCode::kSuccess, c.second_null);
      // The same key with the same number is refused even by idAll, since the number only tells
      // entries of different records apart.
      EXPECT_EQ(table.Insert(5, 4), ErrorCode::kKeyViolation);
    }
  }
}

TEST(IndexEngineTest, ARefusedRecordChangesNoIndex) {
  // The strict index comes last: the first two allow the second null that the third refuses, and
  // must not keep it.
  TestIndices table({idAll, idNull, idNone});
  ASSERT_EQ(table.Insert(std::nullopt, 1), ErrorCode::kSuccess);
  ASSERT_EQ(table.Insert(6, 2), ErrorCode::kSuccess);

  EXPECT_EQ(table.Insert(std::nullopt, 3), ErrorCode::kKeyViolation);
  // GetKeyError left its text for the next exception with this code, so a newly made one shows
  // what the refused Insert reported.
  EXPECT_THAT(EnxBaseException(ErrorCode::kKeyViolation).what(),
              HasSubstr("Key violation.\r\nOperation: Insert\r\nFile: \"(memory)\"\r\nIndex: "
                        "\"Index2\"\r\nKey: NULL, "));
  // Moving record 2 from 6 to null fails in the third index, where record 1 has the null already.
  // The old keys must be back in all three.
  EXPECT_EQ(table.engine->UpdateKeys(*table.storage.transaction, 2, table.Record(6).data(), 2,
                                     table.Record(std::nullopt).data()),
            ErrorCode::kKeyViolation);
  EXPECT_THAT(EnxBaseException(ErrorCode::kKeyViolation).what(), HasSubstr("Modify/Insert"));
  for (uint32_t index = 0; index < 3; ++index) EXPECT_THAT(Refs(table, index), ElementsAre(1, 2));

  // Another record under the same number has keys of its own.
  EXPECT_EQ(table.engine->UpdateKeys(*table.storage.transaction, 2, table.Record(6).data(), 7,
                                     table.Record(6).data()),
            ErrorCode::kSuccess);
  for (uint32_t index = 0; index < 3; ++index) EXPECT_THAT(Refs(table, index), ElementsAre(1, 7));
  EXPECT_EQ(table.storage.transaction->CheckState(), ErrorCode::kSuccess);

  EXPECT_EQ(table.Delete(6, 8), ErrorCode::kKeyViolation);  // that record was never there
  // Unlike a refused insertion, a deletion that finds no key marks the transaction as corrupted.
  EXPECT_EQ(table.storage.transaction->CheckState(), ErrorCode::kTransactionCorrupted);
}

TEST(IndexEngineTest, KeysHiddenByAFilterAreNotFound) {
  TestIndices table({idAll});
  for (const RefNr ref : {1, 2, 3, 4, 5, 6})
    ASSERT_EQ(table.Insert(ref <= 2 ? 10 : ref <= 4 ? 20 : 30, ref), ErrorCode::kSuccess);
  const TnxStaticKeyBstarTreeIndexEngine& index = table.engine->Index(0);
  // Reads the integer behind the key's first byte and hides the keys of records 3 and 4.
  TnxCallbackFilterEngine not_20([](const std::byte* key) { return Load<int32_t>(key + 1) != 20; },
                                 index.KeyEngine());
  ASSERT_EQ(not_20.ActivateFilter(0), ErrorCode::kSuccess);

  struct Case {
    TnxSearchKeyAction action;
    RefNr all, filtered;  // 0: not found
  };
  const std::vector<std::byte> twenty = table.Key(20);
  // With the filter, an equal search has nothing left to find, while skaGreaterEqual moves on from
  // 3 to 5 and skaSmallerEqual back from 4 to 2.
  for (const Case& c : {Case{skaEqualFirst, 3, 0},
                        {skaEqualLast, 4, 0},
                        {skaAnyEqual, 3, 0},
                        {skaGreaterEqual, 3, 5},
                        {skaGreater, 5, 5},
                        {skaSmallerEqual, 4, 2},
                        {skaSmaller, 2, 2}}) {
    for (const bool filtered : {false, true}) {
      TnxBaseIndexPath path(index);
      const bool found =
          index.FindKey(table.storage.transaction.get(), {.key = twenty.data(), .field_count = 1},
                        c.action, filtered ? &not_20 : nullptr, path);
      const RefNr expected = filtered ? c.filtered : c.all;
      EXPECT_EQ(found, expected != 0);
      // A search that fails still leaves the path on a crack beside the wanted key, not at an end
      // of the table.
      EXPECT_TRUE(found ? path.RefNr() == expected : path.IsOnCrack());
    }
  }
}

TEST(IndexEngineTest, APathFollowsItsRecord) {
  TestIndices table({idAll});
  const TnxBaseTransaction* transaction = table.storage.transaction.get();
  const TnxStaticKeyBstarTreeIndexEngine& index = table.engine->Index(0);
  TnxBaseIndexPath path(index);
  for (const int32_t number : {10, 20, 30})
    ASSERT_EQ(table.Insert(number, number, &path), ErrorCode::kSuccess);
  EXPECT_TRUE(path.IsOnKey());
  EXPECT_EQ(path.RefNr(), 30);
  InxExceptionDataContainer data("Path");
  path.FillExceptionData(data);
  EXPECT_THAT(data.ToString(), testing::AllOf(HasSubstr("Index0"), HasSubstr("ippOnKey")));

  TnxBaseIndexPath other = path;
  // Taking out the last key leaves 20 as the neighbour before the gap, so the path stands after
  // it. Taking out 10, the first, leaves 20 behind the gap, so the path stands before it and the
  // next step gives 20.
  ASSERT_EQ(table.Delete(30, 30, &path), ErrorCode::kSuccess);
  EXPECT_EQ(path.Position(), ippOnCrackAfter);
  EXPECT_EQ(path.CheckCurrentState(), ErrorCode::kRecordDeleted);
  ASSERT_EQ(table.Delete(10, 10, &path), ErrorCode::kSuccess);
  EXPECT_EQ(path.Position(), ippOnCrackBefore);
  EXPECT_TRUE(index.NextKey(transaction, nullptr, path));
  EXPECT_EQ(path.RefNr(), 20);

  // A bookmark is a position too, and outlives the record.
  std::vector<std::byte> bookmark(path.BookmarkHandler().BookmarkSize());
  EXPECT_EQ(path.GetBookmark(std::span(bookmark).first(bookmark.size() - 1)),
            ErrorCode::kInvalidParameter);
  ASSERT_EQ(path.GetBookmark(bookmark), ErrorCode::kSuccess);
  ASSERT_EQ(table.Insert(25, 25), ErrorCode::kSuccess);
  ASSERT_EQ(table.Delete(20, 20), ErrorCode::kSuccess);
  // The bookmark was taken on 20, which is gone by now; from its gap the next key is 25, inserted
  // meanwhile.
  ASSERT_EQ(other.SetToBookmark(bookmark), ErrorCode::kSuccess);
  EXPECT_TRUE(index.NextKey(transaction, nullptr, other));
  EXPECT_EQ(other.RefNr(), 25);

  // This was the last key: its page is freed and no crack is left, so the path goes to the
  // beginning.
  ASSERT_EQ(table.Delete(25, 25, &path), ErrorCode::kSuccess);
  EXPECT_TRUE(path.IsBof());
  EXPECT_EQ(table.Counter(0, index_counters::kPageCounts), 0);
}

TEST(IndexEngineTest, ARefusedRecordLeavesThePathWhereItWas) {
  TestIndices table({idAll, idNone});
  TnxBaseIndexPath path(table.engine->Index(0));
  ASSERT_EQ(table.Insert(10, 1), ErrorCode::kSuccess);
  ASSERT_EQ(table.Insert(20, 2, &path), ErrorCode::kSuccess);
  // Index 0 allows the second 10, index 1 doesn't. The path belongs to index 0 and must still lead
  // to record 2 when the insertion as a whole has failed.
  EXPECT_EQ(table.Insert(10, 3, &path), ErrorCode::kKeyViolation);
  table.engine->Index(0).ValidateIndexPath(table.storage.transaction.get(), path);
  EXPECT_TRUE(path.IsOnKey());
  EXPECT_EQ(path.RefNr(), 2);
}

TEST(IndexEngineTest, OnlyAFailureBehindTheFirstChangeCorruptsTheLevel) {
  // With index 0 damaged nothing was changed before the error, so the transaction stays usable.
  // With index 1 damaged, index 0 already holds the new key.
  for (const uint32_t damaged : {0, 1}) {
    TestIndices table({idAll, idAll});
    TnxBaseTransaction& transaction = *table.storage.transaction;
    table.engine->Index(damaged).Tree().SetCounter(transaction, index_counters::kRoots, 1000);
    EXPECT_THROW((void)table.Insert(1, 1), EnxServerException);
    EXPECT_EQ(transaction.CheckState() == ErrorCode::kSuccess, damaged == 0);
  }
}

// The description gets larger blocks, the file that is there already doesn't.
TEST(IndexEngineTest, KeysThatDontFitTheFilesBlocksAreRefused) {
  EXPECT_EQ(CodeOf([] { const TestIndices table({idAll}, 4050); }), ErrorCode::kKeyTooLong);
}

// Pages keep the number that their index had when they were made, so it can't tell them apart.
TEST(IndexEngineTest, IndicesStayApartAfterOneBeforeThemWasDropped) {
  // Runs through thirty table sizes, so that leaves split and merge at different points of the
  // exchange.
  for (int32_t records = 10; records < 40; ++records) {
    TestIndices table({idAll, idAll}, 300);
    auto& key = static_cast<TnxCompKeyDescriptor&>(
        table.Descriptor().AddIndex("Other", 0, idAll, "").KeyDescriptor());
    for (const int32_t field : {1, 0}) key.Add(field);
    table.engine->AddIndex(*table.storage.transaction, 2);
    for (int32_t i = 1; i <= records; ++i) ASSERT_EQ(table.Insert(i, i), ErrorCode::kSuccess);
    // The two indices behind it become 0 and 1, while their pages still carry 1 and 2.
    table.RemoveIndex(0);
    table.storage.Commit();

    // In a transaction that is given up, the indices exchange pages.
    for (int32_t i = records; i > records - 4; --i)
      ASSERT_EQ(table.Delete(i, i), ErrorCode::kSuccess);
    for (int32_t i = records + 1; i <= records + 4; ++i)
      ASSERT_EQ(table.Insert(i, i), ErrorCode::kSuccess);
    // The rollback brings back records - 3 to records and drops the new ones, so one more
    // insertion makes 1 to records + 1.
    table.storage.Rollback();
    ASSERT_EQ(table.Insert(records + 1, records + 1), ErrorCode::kSuccess);

    std::vector<RefNr> all(static_cast<size_t>(records) + 1);
    std::iota(all.begin(), all.end(), 1);
    for (const uint32_t index : {0, 1}) ASSERT_EQ(Refs(table, index), all) << records;
  }
}

// A rollback frees the pages that an index remembers, and another table's index takes them.
TEST(IndexEngineTest, PagesThatWentToAnotherTableAreForgotten) {
  TestIndices table({idNone});
  TnxNestedTableDescriptor& lines = table.dictionary.TablesDescriptor().AddTable("Lines");
  lines.FieldsDescriptor().Assign(table.dictionary.FieldsDescriptor());
  TnxIndexDescriptor& index = lines.AddIndicesDescriptor().AddIndex("Index", 0, idNone, "");
  for (const int32_t field : {0, 1})
    static_cast<TnxCompKeyDescriptor&>(index.KeyDescriptor()).Add(field);
  TnxBlockAccess file(table.storage.access, lines.ID());
  TnxBlockAccess* const files[] = {&file};
  const auto others = TnxSimpleIndicesEngine::CreateEngine(*lines.IndicesDescriptor(), files,
                                                           nullptr, *table.storage.transaction);
  table.storage.Commit();

  TnxBaseIndexPath path(table.engine->Index(0));
  for (const int32_t number : {1, 2})
    ASSERT_EQ(table.Insert(number, number, &path), ErrorCode::kSuccess);
  // The path still remembers the page of its leaf, which is free now and goes to the other table
  // with the next insertion.
  table.storage.Rollback();
  ASSERT_EQ(others->InsertKeys(*table.storage.transaction, 1, table.Record(1).data()),
            ErrorCode::kSuccess);
  // Following the remembered page would lead to a key of the other table. The index itself is
  // empty, so there is no next key.
  EXPECT_FALSE(table.engine->Index(0).NextKey(table.storage.transaction.get(), nullptr, path));
  EXPECT_EQ(table.Insert(3, 3), ErrorCode::kSuccess);
  EXPECT_THAT(Refs(table, 0), ElementsAre(3));
}

TEST(IndexEngineTest, IndicesShareABlockForTheirCounters) {
  TestIndices table({idAll, idAll, idAll}, 5);
  TnxBaseTransaction& transaction = *table.storage.transaction;
  for (const int32_t number : {1, 2, 3}) {
    ASSERT_EQ(table.Insert(number, number), ErrorCode::kSuccess);
  }
  table.RemoveIndex(1);
  table.AddDescriptor(idAll);
  // Index 2 has moved down to 1, so the new index has to come last: 1 is refused, 2 accepted.
  EXPECT_THROW(table.engine->AddIndex(transaction, 1), EnxServerException);
  table.engine->AddIndex(transaction, 2);
  ASSERT_EQ(table.Insert(4, 4), ErrorCode::kSuccess);
  EXPECT_THAT(Refs(table, 1), ElementsAre(1, 2, 3, 4));
  EXPECT_THAT(Refs(table, 2), ElementsAre(4));
  table.storage.Commit();
  table.Reopen();
  EXPECT_THAT(Refs(table, 2), ElementsAre(4));

  // Block 1 is the first one that was made: signature, number, type, and four arrays of 256.
  const Bytes block = table.storage.access.GetBlock(nullptr, 1, 0);
  EXPECT_EQ(Load<uint32_t>(block, 0), 0x4849584E);  // "NXIH"
  EXPECT_EQ(Load<uint8_t>(block, 36), 0);
  const auto counters = [&](size_t from, size_t size) {
    std::vector<uint32_t> values;
    for (size_t i = 0; i < 4; ++i)
      values.push_back(size == 2 ? Load<uint16_t>(block, from + i * 2)
                                 : Load<uint32_t>(block, from + i * 4));
    return values;
  };
  // The arrays follow each other: 40 + 256 * 2 = 552, then 552 + 256 * 4 = 1576 and 1576 + 1024 =
  // 2600. They hold key lengths, key counts, roots and page counts.
  EXPECT_THAT(counters(40, 2), ElementsAre(10, 10, 10, 0));
  EXPECT_THAT(counters(552, 4), ElementsAre(4, 4, 1, 0));
  // The page that the dropped index gave back serves as the root of the new one.
  EXPECT_THAT(counters(1576, 4), ElementsAre(2, 4, 3, 0xFFFFFFFF));  // index 1 had page 3
  EXPECT_THAT(counters(2600, 4), ElementsAre(1, 1, 1, 0));

  // A description of other keys doesn't fit what is there.
  static_cast<TnxCompKeyDescriptor&>(table.Descriptor().IndexDescriptor(1).KeyDescriptor())
      .Delete(1);
  EXPECT_THROW(table.Reopen(), EnxServerException);
}

// Keys of 10 bytes: 225 entries fit in a leaf.
TEST(IndexEngineTest, NewTreesHaveRoomAtBothEndsOfTheirLeaves) {
  TestIndices table({idNone, idNone}, 5);
  TnxBaseTransaction& transaction = *table.storage.transaction;
  std::vector<int32_t> numbers(1800);
  std::iota(numbers.begin(), numbers.end(), 1);
  std::shuffle(numbers.begin(), numbers.end(), std::mt19937(1));
  TnxBaseBulkBuilder builder;
  builder.AddIndex(transaction, table.engine->Index(0));
  for (const int32_t number : numbers)
    ASSERT_EQ(builder.InsertKey(number, table.Record(number).data()), ErrorCode::kSuccess);
  builder.Finalize(transaction);

  IndexTree& tree = table.engine->Index(0).Tree();
  IndexWalk walk = tree.Begin(&transaction);
  for (RefNr ref = 1; ref <= 1800; ++ref) {
    const std::byte* entry = walk.Next();
    ASSERT_EQ(tree.Layout().Ref(entry), ref);
    if (ref % 180 == 1) {
      // Of 225 slots 180 are filled, which is 80 percent. The 45 free ones are split, 22 before
      // the first entry and 23 behind the last.
      ASSERT_EQ(index_page::FirstItem(walk.Leaf()), 22);
      ASSERT_EQ(index_page::KeyCount(walk.Leaf()), 180);
    }
  }
  EXPECT_EQ(walk.Next(), nullptr);
  EXPECT_EQ(table.Counter(0, index_counters::kKeyCounts), 1800);
  // 1800 keys at 180 each make 10 leaves, and one parent stands above them.
  EXPECT_EQ(table.Counter(0, index_counters::kPageCounts), 11);

  TnxBaseBulkBuilder another;
  EXPECT_THROW(another.AddIndex(transaction, table.engine->Index(0)), EnxBaseException);
  another.AddIndex(transaction, table.engine->Index(1));
  // Collecting equal keys succeeds, as they meet only when the sorted entries go into the tree.
  // Index 1 allows no duplicates, so Finalize throws.
  for (const RefNr ref : {1, 2})
    ASSERT_EQ(another.InsertKey(ref, table.Record(5).data()), ErrorCode::kSuccess);
  try {
    another.Finalize(transaction);
    FAIL();
  } catch (const EnxBaseException& e) {
    EXPECT_EQ(e.Code(), ErrorCode::kKeyViolation);
    EXPECT_THAT(e.what(), HasSubstr("Operation: BulkCreate"));
  }
}

// Such keys are sorted without being compared.
TEST(IndexEngineTest, BuildingOrdersKeysOfOneIntegerAsInsertingDoes) {
  // The bits of kind choose ascending order (1), nulls at the bottom (2) and record numbers that
  // rise instead of fall (4), which gives all eight combinations.
  for (int kind = 0; kind < 8; ++kind) {
    SCOPED_TRACE(kind);
    TestIndices table({idAll});
    TnxBaseTransaction& transaction = *table.storage.transaction;
    // Two indices with the same description: A is built in bulk, B takes one key after the other
    // and serves as the measure.
    for (const uint32_t index : {1, 2}) {
      TnxKeyFieldDescriptor& field =
          static_cast<TnxCompKeyDescriptor&>(
              table.Descriptor().AddIndex(index == 1 ? "A" : "B", 0, idAll, "").KeyDescriptor())
              .Add(0);
      field.kfdAscend = (kind & 1) != 0;
      if ((kind & 2) != 0) field.kfdNullBehaviour = TnxNullBehaviour::nbBottom;
      table.dictionary.CheckValid(true);
      table.engine->AddIndex(transaction, index);
    }
    TnxBaseBulkBuilder builder;
    builder.AddIndex(transaction, table.engine->Index(1));
    std::mt19937 random(1);
    for (RefNr count = 1; count <= 500; ++count) {
      // Record numbers run from 1 to 500 or from 500 to 1, so equal keys arrive in both orders and
      // must come out by number.
      const RefNr ref = (kind & 4) != 0 ? count : 501 - count;
      // The mask leaves seven bits, among them the sign, spread over all four bytes. At most 128
      // different numbers for 500 records give many equal keys, and negative ones as well.
      const auto number = static_cast<int32_t>(random() & 0x8040'1C03);
      const auto record = table.Record(count % 9 == 0 ? std::nullopt : std::optional(number));
      ASSERT_EQ(builder.InsertKey(ref, record.data()), ErrorCode::kSuccess);
      std::vector<std::byte> key(table.engine->Index(2).KeyEngine().KeyLength());
      nxCheckErrorCode(table.engine->Index(2).KeyEngine().BuildKey(record.data(), ref, key.data()));
      ASSERT_TRUE(table.engine->Index(2).InsertKey(transaction, key.data(), ref));
    }
    builder.Finalize(transaction);
    EXPECT_EQ(Refs(table, 1), Refs(table, 2));
  }
}

// More than the sorter keeps in memory, and in an order that makes all its pieces overlap.
void SortManyKeys() {
  TestIndices table({idNone}, 900);
  table.storage.manager.SetMaxRAM(1000);  // the pages themselves stay in memory
  table.storage.manager.SetTempStoreSize(1000);
  TnxBaseTransaction& transaction = *table.storage.transaction;
  constexpr int32_t kCount = 45'000;  // 4 MB hold 4,600
  TnxBaseBulkBuilder builder;
  builder.AddIndex(transaction, table.engine->Index(0));
  // 7 and 45,000 have no common factor, so i * 7 % kCount gives each number from 0 to 44,999 once.
  // The numbers climb through that range seven times, so 4,600 records in a row span about 32,000
  // of them and the pieces overlap.
  for (int32_t i = 1; i <= kCount; ++i)
    ASSERT_EQ(builder.InsertKey(i, table.Record(i * 7 % kCount).data()), ErrorCode::kSuccess);
  builder.Finalize(transaction);
  EXPECT_EQ(table.storage.manager.TempStorage().InUse(), 0);
  int32_t expected = 0;
  IndexWalk walk = table.engine->Index(0).Tree().Begin(&transaction);
  // Turns each record number back into its key with the same formula; sorted, these must count up
  // from 0 without a gap.
  while (const std::byte* entry = walk.Next())
    ASSERT_EQ(table.engine->Index(0).Tree().Layout().Ref(entry) * 7 % kCount, expected++);
  EXPECT_EQ(expected, kCount);
}

TEST(IndexSorterThreadsTest, ManyKeysAreSortedInTemporaryStorage) { SortManyKeys(); }

// While it lives, the system refuses new threads, since none could have so large a stack.
class NoNewThreads {
 public:
  NoNewThreads() {
    // The defaults apply to the whole process, so the former ones are kept for the destructor to
    // restore.
    pthread_getattr_default_np(&before_);
    pthread_attr_t huge;
    pthread_attr_init(&huge);
    pthread_attr_setstacksize(&huge, size_t{1} << 48);
    pthread_setattr_default_np(&huge);
    pthread_attr_destroy(&huge);
  }
  ~NoNewThreads() {
    pthread_setattr_default_np(&before_);
    pthread_attr_destroy(&before_);
  }
  // A copy would restore and destroy the saved attributes a second time.
  NoNewThreads(const NoNewThreads&) = delete;
  NoNewThreads& operator=(const NoNewThreads&) = delete;

 private:
  pthread_attr_t before_;
};

TEST(IndexSorterThreadsTest, ManyKeysAreSortedWhenTheSystemGivesNoThread) {
  // Must come before the guard, as the storage couldn't start its threads afterwards.
  const TestIndices first({idNone}, 900);  // the storage starts threads of its own once
  const NoNewThreads no_new_threads;
  // Proves that the guard works; otherwise the sorter could still get its threads and the test
  // would show nothing.
  ASSERT_THROW(std::thread([] {}).join(), std::system_error);
  SortManyKeys();
}

// Counts the threads that write at once. They stay until one too many is there, or for a moment.
class WatchedStorage final : public TnxBaseTempStorage {
 public:
  bool HasSpaceFor(TnxBlockSize) const override { return true; }
  // A writer waits up to 2 ms, so that writers from several threads overlap and the counter can
  // see them together. Once there is one too many, crowded stays true and wakes the rest. The
  // block itself is dropped, since this test never reads it back.
  TnxBlockTmpNum WriteBlock(Bytes) override {
    std::unique_lock lock(mutex_);
    if (++writers_ > std::thread::hardware_concurrency()) crowded = true;
    came_.notify_all();
    came_.wait_for(lock, std::chrono::milliseconds(2), [this] { return crowded.load(); });
    --writers_;
    return 0;
  }
  void PeekBlock(TnxBlockTmpNum, MutableBytes) override {}
  void ReleaseBlock(TnxBlockTmpNum, TnxBlockSize) override {}
  uint64_t Size() const override { return 0; }
  uint64_t InUse() const override { return 0; }

  std::atomic<bool> crowded = false;

 private:
  std::mutex mutex_;
  std::condition_variable came_;
  uint32_t writers_ = 0;
};

TEST(IndexSorterThreadsTest, NoMoreThreadsSortThanThereAreProcessors) {
  TestIndices table({idAll}, 900);
  TnxStaticKeyBstarTreeIndexEngine& index = table.engine->Index(0);
  BlockCache cache(std::make_unique<WatchedStorage>());
  cache.SetBudget(uint64_t{4} << 30);  // so that no piece waits for memory
  const auto& storage = static_cast<WatchedStorage&>(cache.TempStorage());
  IndexSorter sorter(index.KeyEngine(), index.Tree().Layout(), cache);
  // Enough pieces beyond those kept in memory to occupy each processor about three times. With 8
  // processors that makes 32.
  const size_t pieces = 8 + 3 * std::thread::hardware_concurrency();  // the first stay in memory
  // Each entry has at least 900 bytes, so this count fills at least that many pieces of 4 MB: for
  // 32 pieces, 32 * 4,194,304 / 900 = 149,130 entries.
  for (size_t i = 1; i <= pieces * (4 << 20) / 900; ++i) {
    index.Tree().CompleteEntry(sorter.Room(), static_cast<RefNr>(i));
    sorter.Add();
  }
  EXPECT_FALSE(storage.crowded);
}

TEST(IndexEngineTest, TellsOfTextThatWasSortedByOtherRules) {
  TestIndices table({idAll});
  table.dictionary.FieldsDescriptor().AddField("Text", "", {TnxFieldType::nxtNullString, 10});
  TnxLocaleDescriptor& locale = table.dictionary.AddLocaleDescriptor();
  static_cast<TnxCompKeyDescriptor&>(
      table.Descriptor().AddIndex("Text", 0, idAll, "").KeyDescriptor())
      .Add(2);
  table.dictionary.CheckValid(true);
  table.engine->AddIndex(*table.storage.transaction, 1);
  EXPECT_FALSE(table.engine->NLSVersionChanged());
  locale.SetLocale(0x0407);  // German, while the recorded rules are the Czech ones
  table.Reopen();
  EXPECT_TRUE(table.engine->NLSVersionChanged());
}

TEST(IndexEngineTest, RangesAreEstimatedFromTheWaysToTheirEnds) {
  TestIndices table({idNone}, 100);
  // 7919 and 40,000 have no common factor, so each number from 0 to 39,999 is inserted once, in
  // scattered order.
  for (int32_t number = 0; number < 40'000; ++number)
    ASSERT_EQ(table.Insert(number * 7919 % 40'000, number + 1), ErrorCode::kSuccess);
  const auto estimate = [&](int32_t from, int32_t to) {
    // The start is inclusive and the end exclusive, so 100 to 103 holds 100, 101 and 102.
    const TnxRangeInfo start{table.Key(from), 1, 0, false, true};
    const TnxRangeInfo end{table.Key(to), 1, 0, true, true};
    return table.engine->Index(0).EstimateRecordCount(table.storage.transaction.get(),
                                                      {&start, &end});
  };
  EXPECT_EQ(estimate(100, 103), 3);
  // A range whose end lies before its start counts as empty.
  EXPECT_EQ(estimate(103, 100), 0);
  // Ends far apart are only estimated: a quarter of the true number is allowed as error, also when
  // both ends lie outside the keys.
  EXPECT_NEAR(estimate(10'000, 20'000), 10'000, 2500);
  EXPECT_NEAR(estimate(-5, 50'000), 40'000, 10'000);
}

// Whatever a page says: an error, no walk in circles and no look outside of the page.
TEST(IndexEngineTest, DamagedPagesAreRefused) {
  struct Damage {
    TnxBlockNumber page;  // 2 and 3: leaves, 4: their parent
    size_t offset;
    uint32_t value;
  };
  for (const Damage& damage :
       {Damage{2, 0, 0x48584E4E},                     // signature
        Damage{2, index_page::kNextPage, 2},          // itself
        Damage{2, index_page::kNextPage, 4},          // no leaf
        Damage{2, index_page::kNextPage, 1},          // the counters
        Damage{2, index_page::kNextPage, 1'000'000},  // nothing
        Damage{3, index_page::kPrevPage, kNoBlock},
        Damage{3, index_page::kFirstItem, 0x00FF'00F0},  // 255 keys
        Damage{3, index_page::kType, 0}, Damage{4, index_page::kFirstItem, 0x1000'0000},
        Damage{4, index_page::kBody, 4}}) {  // its own first child
    TestIndices table({idNone}, 5);
    // A leaf holds 225 of these keys, so the 226th splits it and leaves two leaves under a new
    // parent, the pages that the damages name.
    for (int32_t number = 1; number <= 226; ++number)
      ASSERT_EQ(table.Insert(number, number), ErrorCode::kSuccess);
    TnxBaseTransaction& transaction = *table.storage.transaction;
    Store<uint32_t>(table.storage.access.DirtyBlock(transaction, damage.page, 0), damage.offset,
                    damage.value);
    // Walks the whole index, so it comes through the parent, both leaves and the link between
    // them.
    EXPECT_THROW(Refs(table, 0), EnxServerException) << damage.page << " at " << damage.offset;
  }
}

}  // namespace
}  // namespace nx
