/*
 * Tests the "Static" and "Variable" record engines through a table, and compares raw words of
 * blocks and of the engine's header section with expected ones. Records and VariableRecords wrap
 * such a table and keep a number in each record, so that a test can tell which record it got back.
 * Some tests write wrong values into dirty blocks first and then check which error follows, or
 * that the engine goes round the damage. The parameterized tests run the same walks on both
 * engines and compare them with plain lists of references. Expected offsets and slot counts depend
 * on block and record size, so a change of either moves them.
 */
#include "engine/storage/table/record_engine.h"

#include <gmock/gmock.h>

#include <numeric>
#include <set>

#include "engine/base/error_testing.h"
#include "engine/dictionary/filter/filter_engine.h"
#include "engine/storage/disk/file_system_testing.h"
#include "engine/storage/table/block_heap_engine.h"
#include "engine/storage/table_testing.h"

namespace nx {
namespace {

using std::string_literals::operator""s;
using testing::ElementsAre;
using enum TnxFieldType;

// Records of which each holds one number in its first bytes.
class Records : public DescribedTable {
 public:
  using DescribedTable::DescribedTable;

  RefNr Add(int32_t number) { return records->AddRecord(Transaction(), Record(number).data()); }
  void Update(RefNr ref, int32_t number) {
    records->UpdateRecord(Transaction(), ref, Record(number).data());
  }
  void Delete(RefNr ref) { records->DeleteRecord(Transaction(), ref); }
  // The number is loaded from what ReadRecord returns, not from `buffer`, so it doesn't matter
  // whether the engine made use of the buffer.
  int32_t Read(RefNr ref) {
    std::vector<std::byte> buffer(records->RecordLength());
    return Load<int32_t>(records->ReadRecord(&Transaction(), ref, buffer.data()));
  }
  // The bytes behind the number are zero, because the vector starts out zeroed. A test that needs
  // more content changes the returned copy.
  std::vector<std::byte> Record(int32_t number) const {
    std::vector<std::byte> record(records->RecordLength());
    Store<int32_t>(record, 0, number);
    return record;
  }

  // Keeps the order in which Iterate meets the records, so a comparison with ElementsAre notices a
  // wrong order, a missing record and one that is met twice.
  std::vector<RefNr> Refs() const {
    std::vector<RefNr> refs;
    records->Iterate(&Transaction(), [&](RefNr ref, const std::byte*) {
      refs.push_back(ref);
      return TnxRecordIteratorResult::rirContinue;
    });
    return refs;
  }

  std::vector<RefNr> RefsInBatches(const RecordSelection& selection) {
    std::vector<RefNr> refs;
    records->IterateBatches(&Transaction(), selection, [&](RecordBatch& batch) {
      // Detaches a batch when an odd number of references has been collected so far, so that one
      // walk can cover attached and detached batches.
      if (refs.size() % 2 != 0) batch.Detach();
      for (uint32_t i = 0; i < batch.Count(); ++i) {
        refs.push_back(batch.Refs()[i]);
        // Reads the same record in a second way while the batch is still open, which ties each
        // reference to the right bytes.
        EXPECT_EQ(Load<int32_t>(batch.Records()[i]), Read(refs.back()));
      }
      return true;
    });
    return refs;
  }

  // `begin` and `end` are byte offsets, `end` not included. A 32-bit field shows up as two words,
  // the low one first: block number 3 at offset 20 reads as 3, 0.
  std::vector<int> Words(TnxBlockNumber block, size_t begin, size_t end) const {
    const Bytes bytes = File().GetBlock(&Transaction(), block, 0);
    std::vector<int> words;
    for (; begin < end; begin += 2) words.push_back(Load<uint16_t>(bytes, begin));
    return words;
  }
  // The record engine's section in the header.
  std::vector<int> Section(size_t size) const {
    // This is the offset of the section within block 0, which is why Words reads that block.
    const uint16_t section = File().FindHeaderSection(nullptr, "Record", size);
    return Words(0, section, section + size);
  }
};

TEST(StaticRecordEngineTest, KeepsRecordsInSlotsAndUsesTheLastFreedOneFirst) {
  // 100 bytes with the null flags: 40 slots behind 5 bytes of bits, the first one at 92.
  Records table({.fields = {{nxtByteArray, 96}}});
  // A new table's section is all zeros: the first block comes with the first record.
  EXPECT_THAT(table.Section(20), ElementsAre(0, 0, 0, 0, 0, 0, 0, 0, 0, 0));
  for (int32_t number = 1; number <= 5; ++number) EXPECT_EQ(RefPlace(table.Add(number)), number);
  const TnxBlockNumber block = RefBlock(table.Add(6));
  // Freed slots form a list with the last freed one in front. Deleting 5 and then 3 makes 3 the
  // head, which leads to 5, which leads to 7, the first slot that was never used.
  table.Delete(MakeRef(block, 5));
  table.Delete(MakeRef(block, 3));

  // Six records less two make 4, and the block's 40 slots less these 4 make 36 free ones. The same
  // block is the first, the last and the first with free slots.
  EXPECT_THAT(table.Section(20), ElementsAre(4, 0, block, 0, block, 0, 36, 0, block, 0));
  EXPECT_THAT(table.Words(block, 0, 4), ElementsAre('N' | 'X' << 8, 'D' | 'H' << 8));
  // The first free slot, 3, stands at 28 and the number of used slots, 4, at 30. The bits begin at
  // 32: slots 1, 2, 4 and 6 set the bits 0, 1, 3 and 5, which gives 0b101011.
  EXPECT_THAT(table.Words(block, 16, 38), ElementsAre(0, 0, 0, 0, 0, 0, 3, 4, 0b101011, 0, 0));
  EXPECT_THAT(table.Words(block, 92, 96), ElementsAre(1, 0));
  // Slot n begins at 92 + (n - 1) * 100, so slot 3 is at 292 and slot 5 at 492. A free slot starts
  // with the number of the next free one.
  EXPECT_THAT(table.Words(block, 292, 296), ElementsAre(5, 0));
  EXPECT_THAT(table.Words(block, 492, 496), ElementsAre(7, 0));

  EXPECT_EQ(table.Add(7), MakeRef(block, 3));
  EXPECT_EQ(table.Add(8), MakeRef(block, 5));
  EXPECT_EQ(table.Add(9), MakeRef(block, 7));
}

TEST(StaticRecordEngineTest, FullBlocksLeaveTheChainOfFreeSlotsUntilADelete) {
  Records table({.fields = {{nxtByteArray, 96}}});
  std::vector<RefNr> refs;
  for (int32_t number = 0; number < 81; ++number) refs.push_back(table.Add(number));
  const TnxBlockNumber first = RefBlock(refs[0]);
  const TnxBlockNumber second = RefBlock(refs[40]);
  const TnxBlockNumber third = RefBlock(refs[80]);
  // 81 records fill two blocks of 40 and put one into the third, which leaves 39 free slots there
  // and makes it the only block in the chain of free slots.
  EXPECT_THAT(table.Section(20), ElementsAre(81, 0, first, 0, third, 0, 39, 0, third, 0));
  // A block names its successor at 16, its predecessor at 20 and the next block with free slots at
  // 24. The full block has 0 there, 0 as its free slot and 40 slots in use.
  EXPECT_THAT(table.Words(second, 16, 32), ElementsAre(third, 0, first, 0, 0, 0, 0, 40));
  // refs[45] is the sixth record of the second block. Deleting it puts the block in front of the
  // third one in the chain, so the next record lands there. That fills the block again, and the
  // one after it goes to slot 2 of the third.
  table.Delete(refs[45]);
  EXPECT_THAT(table.Words(second, 16, 32), ElementsAre(third, 0, first, 0, third, 0, 6, 39));
  EXPECT_EQ(table.Add(1), refs[45]);
  EXPECT_EQ(table.Add(2), MakeRef(third, 2));
}

TEST(StaticRecordEngineTest, RefusesReferencesThatNameNoRecord) {
  Records table({.records = "Static"});
  const RefNr ref = table.Add(1);
  table.Delete(ref);
  // Reference 0 means block 0, which is the header, and the file has no block 99. In a real block,
  // place 0 is wrong because places count from 1, and 9999 lies far behind the last one.
  const struct {
    RefNr ref;
    ErrorCode code;
  } cases[] = {
      {ref, ErrorCode::kRecordDeleted},
      {0, ErrorCode::kBlockNumberOutOfRange},
      {MakeRef(99, 1), ErrorCode::kBlockNumberOutOfRange},
      {MakeRef(RefBlock(ref), 0), ErrorCode::kInvalidRecordReference},
      {MakeRef(RefBlock(ref), 9999), ErrorCode::kInvalidRecordReference},
  };
  for (const auto& c : cases) {
    const RefNr wrong = c.ref;
    const ErrorCode code = c.code;
    // Reading, updating and deleting have to refuse a wrong reference with the same code.
    EXPECT_EQ(CodeOf([&] { table.Read(wrong); }), code) << wrong;
    EXPECT_EQ(CodeOf([&] { table.Update(wrong, 2); }), code) << wrong;
    EXPECT_EQ(CodeOf([&] { table.Delete(wrong); }), code) << wrong;
  }
}

class VariableRecords : public Records {
 public:
  VariableRecords(std::string_view compression, std::vector<FieldSetup> fields)
      : Records({.records = "Variable", .compression = compression, .fields = std::move(fields)}) {}

  // Returns a copy, so the text stays valid when later calls change the block. Tests compare it
  // with literals that have the suffix s, because a plain literal would end at its first zero
  // byte.
  std::string Segment(RefNr ref) const {
    const TnxNonfragmentingBlockHeapEngine segments(File().UsableBlockSize(), 24);
    const Bytes segment =
        segments.GetSegment(File().GetBlock(&Transaction(), RefBlock(ref), 0), RefPlace(ref));
    return {reinterpret_cast<const char*>(segment.data()), segment.size()};
  }
};

TEST(VariableRecordEngineTest, PadsSegmentsSoThatAForwarderFits) {
  VariableRecords raw("Null", {{nxtInt32}});
  // One type byte, the record's 8 bytes (the number with its low byte first, then the null flags)
  // and one byte of padding. The last byte tells how many bytes of padding there are, here 1.
  EXPECT_EQ(raw.Segment(raw.Add(0x01020304)), "\xA\4\3\2\1\0\0\0\0\1"s);

  VariableRecords packed("Smart", {{nxtInt32}, {nxtShortString, 20}});
  std::vector<std::byte> record(packed.records->RecordLength());
  packed.dictionary.FieldsDescriptor().InitRecord(record.data());
  const RefNr ref = packed.records->AddRecord(packed.Transaction(), record.data());
  // The empty record shrinks to the single byte 0xFF. Eight bytes of padding, the last of which
  // holds their number, bring the segment to 10 bytes, enough for a forwarder of 9.
  EXPECT_EQ(packed.Segment(ref), "\x8\xFF\0\0\0\0\0\0\0\x8"s);
}

TEST(VariableRecordEngineTest, ARecordThatOutgrowsItsBlockKeepsItsNumber) {
  VariableRecords table("Smart", {{nxtInt32}, {nxtNullString, 3000}});
  const auto update = [&](RefNr ref, int32_t number, size_t length) {
    std::vector<std::byte> record = table.Record(number);
    std::fill_n(record.begin() + 4, length, std::byte{'x'});
    table.records->UpdateRecord(table.Transaction(), ref, record.data());
  };
  const RefNr first = table.Add(1);
  const RefNr second = table.Add(2);
  // The second record takes up most of the block first. When the first one then grows to 2000
  // bytes, it finds no room there and has to move.
  update(second, 2, 3000);
  update(first, 10, 2000);
  const std::string forwarder = table.Segment(first);
  // A forwarder is one type byte, 4, and the 8-byte reference of the moved content.
  EXPECT_EQ(forwarder.size(), 9U);
  EXPECT_EQ(forwarder[0], 4);
  const auto moved = Load<RefNr>(std::as_bytes(std::span(forwarder)), 1);
  EXPECT_NE(RefBlock(moved), RefBlock(first));

  EXPECT_EQ(table.Read(first), 10);
  EXPECT_THAT(table.Refs(), ElementsAre(first, second));  // each record once
  // The moved content has a reference of its own, but that is no record number, so callers can't
  // use it.
  EXPECT_EQ(CodeOf([&] { table.Update(moved, 3); }), ErrorCode::kInvalidRecordReference);

  // The moved content goes with the record.
  table.Delete(first);
  // The code changes from an invalid reference to a deleted record, which shows that the content's
  // place was freed along with the forwarder.
  EXPECT_EQ(CodeOf([&] { table.Update(moved, 3); }), ErrorCode::kRecordDeleted);
  EXPECT_EQ(table.records->GetRecordCount(&table.Transaction()), 1U);
}

TEST(VariableRecordEngineTest, ListsTheDataBlocksThatHaveRoom) {
  VariableRecords table("Null", {{nxtByteArray, 996}});  // four in a block
  std::vector<RefNr> refs;
  for (int32_t number = 0; number < 5; ++number) refs.push_back(table.Add(number));
  const TnxBlockNumber full = RefBlock(refs[0]);
  const TnxBlockNumber last = RefBlock(refs[4]);
  // Word 6 is the low half of the management block's number. The test takes it from the section,
  // since it can't foretell which block the heap picks.
  const int management = table.Section(24)[6];
  EXPECT_THAT(table.Section(24), ElementsAre(5, 0, full, 0, last, 0, management, 0, 0, 0, 0, 0));
  EXPECT_THAT(table.Words(management, 0, 4), ElementsAre('N' | 'X' << 8, 'H' | 'M' << 8));
  // The list has one entry: the last block with 3046 free bytes. The full block isn't listed.
  EXPECT_THAT(table.Words(management, 16, 30), ElementsAre(0, 0, 1, last, 0, 3046, 0));
  table.Commit();

  table.Delete(refs[4]);
  EXPECT_THAT(table.Section(24), ElementsAre(4, 0, full, 0, last, 0, management, 0, 0, 0, 0, 0));
  // Deleting gives back 1006 bytes, from 3046 to 4052: the record's segment and a few bytes of
  // bookkeeping.
  EXPECT_THAT(table.Words(management, 16, 30), ElementsAre(0, 0, 1, last, 0, 4052, 0));
  // The engine is told of the rollback apart from the file, because it has state of its own. The
  // record deleted above is back at place 1 afterwards, so the new one gets place 2.
  table.records->Rollback(table.Transaction());
  table.Rollback();
  EXPECT_EQ(table.Add(6), MakeRef(last, 2));
}

TEST(VariableRecordEngineTest, ABlockWithLessRoomThanListedIsPassedOver) {
  VariableRecords table("Null", {{nxtByteArray, 1496}});  // two in a block, which stays listed
  table.Add(1);
  const RefNr second = table.Add(2);
  const auto management = static_cast<TnxBlockNumber>(table.Section(24)[6]);
  // The entry's block number stands at 22 and its free bytes at 26. Two records leave too little
  // for a third, but the list now claims 4000 bytes.
  Store<uint16_t>(table.File().DirtyBlock(table.Transaction(), management, 0), 26, 4000);
  table.Commit();
  // Opening the table anew makes the engine start from the wrong number in the file and not from
  // what it knew before.
  table.Reopen();
  const RefNr third = table.Add(3);
  EXPECT_NE(RefBlock(third), RefBlock(second));
  EXPECT_EQ(table.Read(third), 3);
}

TEST(VariableRecordEngineTest, ABlockThatPromisesTooMuchIsAskedOnlyOnce) {
  VariableRecords table("Null", {{nxtInt32}, {nxtByteArray, 60}});
  const MutableBytes block =
      table.File().DirtyBlock(table.Transaction(), RefBlock(table.Add(0)), 0);
  // The block now claims far more bytes in gaps than it has in all.
  Store<uint16_t>(block, block.size() - 6, 60'000);  // bytes in gaps
  std::set<TnxBlockNumber> blocks;
  for (int32_t number = 0; number < 1000; ++number) blocks.insert(RefBlock(table.Add(number)));
  // 1000 records of about 70 bytes need roughly 18 blocks of 4096. The limit leaves some slack,
  // but is exceeded if the false promise makes the engine begin new blocks again and again.
  EXPECT_LT(blocks.size(), 25U);
}

TEST(VariableRecordEngineTest, ASegmentWithoutRoomForAForwarderIsRefused) {
  VariableRecords table("Null", {{nxtInt32}, {nxtByteArray, 1000}});
  const RefNr ref = table.Add(0);
  // These fill up the block, so that the update below can't enlarge the segment where it is.
  for (int32_t number = 1; number < 8; ++number) table.Add(number);
  // A forwarder needs 9 bytes. With a size of 3 it would run into the neighbouring segment, so the
  // update has to fail.
  Store<uint16_t>(table.File().DirtyBlock(table.Transaction(), RefBlock(ref), 0), 28, 3);  // size
  EXPECT_EQ(CodeOf([&] { table.Update(ref, 1); }), ErrorCode::kCorruptFile);
}

// In files of format 1 no block names its owner, and the heap for BLOBs has the same blocks.
TEST(VariableRecordEngineTest, RecoveryTellsRecordsFromBlobsWithoutOwners) {
  std::vector<std::byte> header(4096);
  Store<uint32_t>(header, 0, table_header::kFormat1);
  Store<uint32_t>(header, table_header::kUsableBytes, 4096);
  Store<uint32_t>(header, table_header::kFreeHead, kNoBlock);
  Store<uint32_t>(header, table_header::kUsedBlocks, 1);
  const RecordingFileSystem system(Disk{{"/db/", {}}, {"/db/t.nx1", header}});
  Records table({.path = "/db/t.nx1", .records = "Variable"});
  for (int32_t number = 1; number <= 3; ++number) table.Add(number);
  for (const size_t size : {5, 6, 9000})
    table.blobs->Write(table.Transaction(), table.blobs->AddBlob(table.Transaction()), 0,
                       std::vector<std::byte>(size, std::byte{'x'}));
  table.Commit();

  // 0 means that blocks can't be matched by owner, so recovery has to tell by the segments
  // themselves what is a record.
  EXPECT_EQ(table.records->GetRecoverID(), 0);
  std::vector<int32_t> found;
  // Begins behind the header and offers every block to the record engine, those of the BLOB heap
  // included.
  for (TnxBlockNumber number = 1; table.File().ValidBlock(nullptr, number); ++number)
    table.records->RecoverIterate(table.File().GetBlock(nullptr, number, 0), number,
                                  [&](RefNr, const std::byte* record) {
                                    found.push_back(Load<int32_t>(record));
                                    return TnxRecordIteratorResult::rirContinue;
                                  });
  EXPECT_THAT(found, ElementsAre(1, 2, 3));
}

// Whatever finds records by their order, against the plain list of them.
class RecordOrderTest : public testing::TestWithParam<std::string_view> {};

TEST_P(RecordOrderTest, WalksAndPositionsAgree) {
  Records table(
      {.records = GetParam(), .compression = "Smart", .fields = {{nxtInt32}, {nxtByteArray, 60}}});
  const TnxBaseTransaction* const transaction = &table.Transaction();
  const TnxBaseRecordEngine& engine = *table.records;
  std::vector<RefNr> all;
  for (int32_t number = 0; number < 700; ++number) all.push_back(table.Add(number));
  std::vector<RefNr> left;
  std::vector<RefNr> odd;
  for (int32_t number = 0; number < 700; ++number) {
    // Leaves two kinds of gaps: single records, and the run from 201 to 499, which at 68 bytes a
    // record empties whole blocks of the static engine.
    if (number % 7 == 3 || (number > 200 && number < 500)) {
      table.Delete(all[number]);
    } else {
      left.push_back(all[number]);
      if (number % 2 != 0) odd.push_back(all[number]);
    }
  }
  const TnxCallbackFilterDescriptor is_odd(
      [](const std::byte* record) { return Load<int32_t>(record) % 2 != 0; });
  const auto filter = TnxBaseFilterEngine::CreateFor(is_odd, table.dictionary.FieldsDescriptor());

  // The filter lets everything through until it is activated at the end of the first round, so
  // `left` comes first and `odd` second. `expected` is a copy, so reversing it leaves both lists
  // alone.
  for (std::vector<RefNr> expected : {left, odd}) {
    const auto count = static_cast<uint32_t>(expected.size());
    for (const bool backward : {false, true}) {
      std::vector<RefNr> met;
      const auto meet = [&](RefNr ref, const std::byte*) {
        met.push_back(ref);
        return TnxRecordIteratorResult::rirContinue;
      };
      backward ? engine.IterateBackward(transaction, meet, filter.get())
               : engine.Iterate(transaction, meet, filter.get());
      EXPECT_EQ(met, expected);
      EXPECT_EQ(table.RefsInBatches({!backward, 0, filter.get()}), expected);
      // Behind the tenth record, expected[9], the walk goes on with the eleventh.
      EXPECT_EQ(table.RefsInBatches({!backward, expected[9], filter.get()}),
                std::vector(expected.begin() + 10, expected.end()));
      for (uint32_t i = 0; i < count; ++i) {
        uint32_t position = 0;
        RefNr ref = 0;
        ASSERT_EQ(engine.RecNoGet(transaction, expected[i], filter.get(), backward, position),
                  ErrorCode::kSuccess);
        // Positions count from 1 in the direction of the walk, and only records that pass the
        // filter count.
        ASSERT_EQ(position, i + 1);
        ASSERT_EQ(engine.RecNoSet(transaction, i + 1, filter.get(), backward, ref),
                  ErrorCode::kSuccess);
        ASSERT_EQ(ref, expected[i]);
      }
      RefNr none = 0;
      EXPECT_EQ(engine.RecNoSet(transaction, count + 1, filter.get(), backward, none),
                ErrorCode::kEndOfTable);
      std::ranges::reverse(expected);
    }
    ASSERT_EQ(filter->ActivateFilter(0), ErrorCode::kSuccess);
  }

  uint32_t position = 0;
  // The filter is active by now, and record 0 holds an even number, so it has no position.
  EXPECT_EQ(engine.RecNoGet(transaction, all[0], filter.get(), false, position),
            ErrorCode::kNoCurrentRecord);
  std::vector<std::byte> buffer(engine.RecordLength());
  const auto next = [&](RefNr ref) {
    return engine.ReadNextRecord(transaction, ref, buffer.data());
  };
  const auto prev = [&](RefNr ref) {
    return engine.ReadPrevRecord(transaction, ref, buffer.data());
  };
  // Reference 0 means the place before the first record or behind the last one, depending on the
  // direction. It also comes back when there is nothing more to find.
  EXPECT_EQ(next(0).ref, left.front());
  EXPECT_EQ(prev(0).ref, left.back());
  EXPECT_EQ(next(all[2]).ref, all[4]);
  // 500 % 7 is 3, so record 500 is itself deleted. The way back starts from its empty place and
  // passes over 499 down to 201. For the same reason 501 follows 200 below.
  EXPECT_EQ(prev(all[500]).ref, all[200]);
  EXPECT_EQ(Load<int32_t>(next(all[200]).record), 501);
  EXPECT_EQ(next(left.back()).ref, 0);
  EXPECT_EQ(prev(left.front()).ref, 0);
}

TEST_P(RecordOrderTest, TheWayGoesOnFromRecordsThatAreGone) {
  Records table(
      {.records = GetParam(), .compression = "Smart", .fields = {{nxtInt32}, {nxtByteArray, 400}}});
  const TnxBaseTransaction* const transaction = &table.Transaction();
  std::vector<RefNr> refs;
  for (int32_t number = 0; number < 40; ++number) refs.push_back(table.Add(number));
  // A null buffer is allowed for a caller that only wants to know whether the record exists.
  EXPECT_EQ(CodeOf([&] { table.records->ReadRecord(transaction, refs[0], nullptr); }),
            ErrorCode::kSuccess);

  // Each record takes the next one with it, which the walk then doesn't meet.
  table.records->Iterate(transaction, [&](RefNr ref, const std::byte*) {
    table.Delete(ref);
    // Looks for the next record from one that was deleted a moment ago. The even number of records
    // matters: with an odd one, the last round would try to delete reference 0.
    table.Delete(table.records->ReadNextRecord(transaction, ref, nullptr).ref);
    return TnxRecordIteratorResult::rirContinue;
  });
  EXPECT_EQ(table.records->GetRecordCount(transaction), 0U);
  EXPECT_EQ(table.records->ReadPrevRecord(transaction, refs[20], nullptr).ref, 0);
  EXPECT_EQ(CodeOf([&] { table.Read(refs[20]); }), ErrorCode::kRecordDeleted);
  EXPECT_EQ(CodeOf([&] { table.Update(refs[20], 1); }), ErrorCode::kRecordDeleted);
  EXPECT_EQ(CodeOf([&] { table.Delete(refs[20]); }), ErrorCode::kRecordDeleted);
  // The emptied blocks have to be used again before the file grows, so no block number may exceed
  // the last one from before.
  for (int32_t number = 0; number < 36; ++number)
    EXPECT_LE(RefBlock(table.Add(number)), RefBlock(refs[39]));
}

TEST_P(RecordOrderTest, ABlockThatWasRolledBackIsNoDamagedOne) {
  Records table({.records = GetParam(),
                 .compression = "Smart",
                 .fields = {{nxtInt32}, {nxtByteArray, 400}, {nxtBlob}}});
  const RefNr kept = table.Add(1);
  table.Commit();
  // Adds records until one lands in a new block. The rollback then takes that block away, and
  // `lost` points to nothing.
  RefNr lost = kept;
  while (RefBlock(lost) == RefBlock(kept)) lost = table.Add(2);
  table.Rollback();
  const auto expect_lost = [&] {
    const TnxBaseTransaction* const transaction = &table.Transaction();
    // From a lost block there is no way forward, but the way back still leads to the last record
    // that exists.
    EXPECT_TRUE(table.records->LostBlockOf(transaction, lost));
    EXPECT_EQ(table.records->ReadNextRecord(transaction, lost, nullptr).ref, 0);
    EXPECT_EQ(table.records->ReadPrevRecord(transaction, lost, nullptr).ref, kept);
    EXPECT_THAT(table.RefsInBatches({.behind = lost}), ElementsAre());
  };
  expect_lost();
  const std::vector<std::byte> content(20'000, std::byte{7});
  // The BLOB is large enough to take several blocks, so the lost number may now belong to a block
  // of another engine. The answers must stay the same.
  table.blobs->Write(table.Transaction(), table.blobs->AddBlob(table.Transaction()), 0, content);
  expect_lost();

  for (const size_t damaged : {block_header::kSignature, block_header::kNumber}) {
    table.Commit();
    // One flipped bit in the signature or in the block's own number is real damage, which has to
    // raise an error and not pass for a lost block. The rollback below undoes it before the next
    // round.
    table.File().DirtyBlock(table.Transaction(), RefBlock(kept), 0)[damaged] ^= std::byte{1};
    const auto go_on = [&] { table.records->ReadNextRecord(&table.Transaction(), kept, nullptr); };
    EXPECT_NE(CodeOf(go_on), ErrorCode::kSuccess) << damaged;
    table.Rollback();
  }
}

INSTANTIATE_TEST_SUITE_P(Engines, RecordOrderTest, testing::Values("Static", "Variable"));

TEST(StaticRecordEngineTest, EndsWalksWhereTheChainIsDamaged) {
  Records table({.fields = {{nxtByteArray, 996}}});
  const TnxBlockNumber first = RefBlock(table.Add(0));
  for (int32_t number = 1; number < 9; ++number) table.Add(number);
  // Nine records at four to a block use three blocks in a row, so first + 2 is the last one.
  const MutableBytes last = table.File().DirtyBlock(table.Transaction(), first + 2, 0);
  // Offset 16 holds the number of the next block. Without a check the walk would now go in
  // circles.
  Store<TnxBlockNumber>(last, 16, first);  // back to the beginning
  EXPECT_EQ(CodeOf([&] { table.Refs(); }), ErrorCode::kNotADataBlock);
}

}  // namespace
}  // namespace nx
