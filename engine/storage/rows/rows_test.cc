/*
 * Puts rows, scratch memory, the hash table and the sort engine to work, often under cache budgets
 * smaller than the data, so that they have to use the temporary storage. The tests share a fixture
 * whose buffer manager is new for each of them. Expected values come from the data itself: a row
 * holds its own number, scratch memory is compared with a plain vector, and sorted rows are
 * compared with their neighbours. The random generators start from their default seed, so a
 * failure comes again in the next run.
 */
#include <gtest/gtest.h>

#include <array>
#include <deque>
#include <random>

#include "engine/base/memory_status.h"
#include "engine/base/thread/thread_context.h"
#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/storage/file/buffer_manager.h"
#include "engine/storage/rows/scratch_hash_table.h"
#include "engine/storage/rows/sort_engine.h"

namespace nx {
namespace {

using enum TnxFieldType;

class Rows : public testing::Test {
 protected:
  Rows() { manager.SetTempStoreSize(1); }
  // Runs when the locals of the test body are gone, so whatever is still in use here was not given
  // back by a destructor.
  void TearDown() override {
    EXPECT_EQ(manager.Cache().InUse(), 0U);
    EXPECT_EQ(manager.Cache().Shared(), 0U);
    EXPECT_EQ(manager.TempStorage().InUse(), 0U);
  }

  TnxBufferManager manager{testing::TempDir()};
};

TEST_F(Rows, AreFoundAgainWhereverTheyWent) {
  manager.Cache().SetBudget(512 << 10);
  for (const uint32_t length : {8U, 1000U, 70'000U}) {
    RowStore rows(manager.Cache(), length);
    RowStore::Reader reader(rows);
    // About a megabyte of rows, twice the budget: 125,000 rows of 8 bytes, 1000 of 1000 bytes, or
    // 14 of 70,000 bytes.
    const uint32_t count = 1'000'000 / length;
    // The number stands in the last four bytes, so a long row is checked at its far end and not
    // just where it begins.
    const auto number_of = [&](const std::byte* row) { return Load<uint32_t>(row + length - 4); };
    for (uint32_t i = 0; i < count; ++i) {
      rows.Append();
      // A row taken off at once must leave its number free: the next `Append` has to become row i
      // again.
      rows.RemoveLast();
      Store<uint32_t>(rows.Append() + length - 4, i);
      // Reads back while the store still grows, from none to two rows behind the newest: i = 7 and
      // i = 8 both ask for row 6.
      ASSERT_EQ(number_of(reader.Row(i - i % 3)), i - i % 3);
    }
    EXPECT_FALSE(rows.InMemory());
    EXPECT_LE(manager.Cache().InUse(), 256U << 10);

    for (const bool forward : {true, false}) {
      std::array<const std::byte*, 100> batch;
      for (uint32_t done = 0; done < count;) {
        // Looks at `done` afresh on each call, so it gives the start of a batch and then the
        // number of each row in it. Backwards with 14 rows it runs 13, 12, and so on to 0.
        const auto next = [&] { return forward ? done : count - 1 - done; };
        for (const std::byte* row : std::span(batch).first(reader.Read(next(), forward, batch))) {
          ASSERT_EQ(number_of(row), next());
          ++done;
        }
      }
    }
  }
}

TEST_F(Rows, SharesTakeHalfOfWhatOthersLeaveAndAlwaysGetALittle) {
  constexpr uint64_t kMegabyte = 1 << 20;
  manager.Cache().SetBudget(64 * kMegabyte);
  std::deque<MemoryShare> shares;
  // The shares together may hold 32 of the 64 MB, and one gets half of what the others leave of
  // that: first 16, so 17 is refused, and then 8.
  EXPECT_FALSE(shares.emplace_back(manager.Cache()).Reserve(17 * kMegabyte));
  // A refused `Reserve` must leave nothing behind.
  EXPECT_EQ(manager.Cache().Shared(), 0U);
  EXPECT_TRUE(shares.back().Reserve(16 * kMegabyte));
  EXPECT_EQ(shares.emplace_back(manager.Cache()).ReserveUpTo(99 * kMegabyte), 8 * kMegabyte);
  while (shares.size() < 200)
    EXPECT_GE(shares.emplace_back(manager.Cache()).ReserveUpTo(99 * kMegabyte), kMegabyte / 4);
  // The 198 small shares were granted at least 49.5 MB in sum, and still no more than 32 MB may be
  // counted: the least grant is given even when nothing is left.
  EXPECT_LE(manager.Cache().Shared(), 32 * kMegabyte);
  // The last share got only a little above; with these 16 MB back it must be able to grow to 8.
  shares.front().Release();
  EXPECT_TRUE(shares.back().Reserve(8 * kMegabyte));
}

TEST_F(Rows, TheCacheAndAllSharesFitIntoTheMachine) {
  manager.SetMaxRAM(1 << 20);
  std::deque<MemoryShare> shares;
  while (shares.size() < 20)
    EXPECT_GT(shares.emplace_back(manager.Cache()).ReserveUpTo(uint64_t{1} << 40), 0U);
  EXPECT_LT(manager.Cache().Budget() + manager.Cache().Shared(), nxGetMemoryStatus().total);
}

TEST_F(Rows, ScratchMemoryKeepsWhatOutgrowsItsShare) {
  manager.Cache().SetBudget(64 << 10);
  ScratchMemory memory(manager.Cache());
  std::mt19937 random;
  // 100,000 bytes take 25 pages and 4000 bytes a single one. The later rounds reuse the memory
  // after `Clear` and start from a model of zeros, so old bytes that survived would be noticed.
  for (const size_t size : {100'000U, 4000U, 100'000U}) {
    std::vector<std::byte> model(size);
    for (int step = 0; step < 300; ++step) {
      const size_t place = random() % size;
      // `size - place` is at least 1, so there is no division by zero. A part may be empty, and
      // one of up to 8999 bytes can touch four pages.
      const MutableBytes part =
          std::span(model).subspan(place, random() % std::min<size_t>(size - place, 9000));
      std::vector<std::byte> read(part.size());
      memory.Read(place, read);
      ASSERT_TRUE(std::ranges::equal(read, part));
      ASSERT_TRUE(memory.Holds(place, part));
      // Even steps only read. Odd ones go on to change the model through `part`, while `read`
      // keeps the old bytes.
      if (part.empty() || step % 2 == 0) continue;
      std::ranges::fill(part, static_cast<std::byte>(step));
      // The fill may happen to equal what is stored. Turning round the last old byte makes sure of
      // a difference, which `Holds` must see before the write.
      part.back() = ~read.back();
      ASSERT_FALSE(memory.Holds(place, part));
      memory.Write(place, part);
    }
    EXPECT_LE(manager.Cache().Shared(), 16U << 10);
    EXPECT_EQ(manager.TempStorage().InUse() > 0, size > ScratchMemory::kPageSize);
    memory.Clear();
  }
}

TEST_F(Rows, AHashTableTellsThingsWithOneHashApart) {
  manager.Cache().SetBudget(64 << 10);
  ScratchHashTable table(manager.Cache());
  // 3000 things make the table grow past one page, and `Clear` then drops it. After 10 things it
  // has a single page, which `Clear` keeps for the 20 that follow.
  for (const uint64_t count : {3000U, 10U, 20U}) {
    const auto is = [](uint64_t wanted) { return [=](uint64_t place) { return place == wanted; }; };
    // Three places share each hash: 3, 4 and 5 all come with hash 1, and only `is` tells them
    // apart.
    for (uint64_t i = 0; i < count; ++i) ASSERT_FALSE(table.FindOrAdd(i / 3, i, is(i)));
    for (uint64_t i = 0; i < count; ++i) ASSERT_EQ(table.FindOrAdd(i / 3, 0, is(i)), i);
    // Place 3 is in the table, but under hash 1, so a search with hash 0 must not come upon it.
    EXPECT_FALSE(table.Find(0, is(3)));
    table.Clear();
  }
}

// A text field, a number and the row's own number, filled at random.
class Sorting : public Rows {
 protected:
  void Fill(RowStore& rows, const TnxFieldsDescriptor& fields, std::u16string_view alphabet) {
    // So few numbers, all within the range of an Int8, give many equal keys. Zero comes with both
    // signs.
    constexpr double kNumbers[] = {-100, -1, -0.0, 0, 1, 2, 100};
    for (int32_t i = 0; i < 2000; ++i) {
      std::byte* row = rows.Append();
      fields.InitRecord(row);
      // Half of the texts begin with the same ten letters, so their order is decided behind those.
      // With up to four more they stay within the 20 of the field.
      std::u16string text = random() % 2 == 0 ? u"" : u"Procházkov";
      for (auto size = random() % 5; size > 0; --size) text += alphabet[random() % alphabet.size()];
      if (random() % 20 != 0) fields.fsdSetFieldByIndexAsVariant(row, 0, Variant(text));
      if (random() % 9 != 0)
        fields.fsdSetFieldByIndexAsVariant(row, 1, Variant(kNumbers[random() % 7]));
      fields.fsdSetFieldByIndexAsVariant(row, 2, Variant(i));
    }
  }

  // In the order of plain comparisons, and equal rows as they came.
  static void ExpectSorted(const RowStore& rows, const RowOrder& order, const FieldSlot& number) {
    ASSERT_EQ(rows.Count(), 2000U);
    RowStore::Reader earlier(rows);
    RowStore::Reader later(rows);
    for (uint32_t i = 1; i < rows.Count(); ++i) {
      const std::byte* a = earlier.Row(i - 1);
      const std::byte* b = later.Row(i);
      // A negative comparison passes whatever the row numbers are, and a positive one fails. At 0
      // the numbers decide: rows 5 and 9 pass in this order, but not as 9 and 5.
      ASSERT_LT(std::pair(order.Compare(a, b), number.AsVariant(a).ToInt32()),
                std::pair(0, number.AsVariant(b).ToInt32()))
          << "row " << i;
    }
  }

  std::mt19937 random;
};

TEST_F(Sorting, AgreesWithTheOrderOfIndices) {
  const struct {
    TnxFieldType text;
    TnxFieldType number;
    LocaleId locale;
    std::u16string_view alphabet;
    bool ignore_case = false;
    bool descending = false;
    uint64_t budget = 10 << 20;
  } cases[] = {
      {nxtShortString, nxtInt8, 0, u"aAbz"},
      {nxtWideString, nxtDouble, 0, u"aAbž", true, true},
      {nxtNullString, nxtInt32, 0x405, u"cChHčiáa -ß"},
      {nxtWideString, nxtInt64, 0x405, u"cChHčiáaßl·", true, true},
      {nxtWideString, nxtSingle, 0x405, u"chcchcchcchca\u030Cя"},  // some that the table lacks
      {nxtWideString, nxtExtended, 0x40E, u"dzscy"},               // letters of three characters
      {nxtNullString, nxtInt16, 0x405, u"ch", false, true, 3000},  // more runs than one merge takes
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    manager.Cache().SetBudget(c.budget);
    TnxDataDictionary table;
    table.AddLocaleDescriptor().SetLocale(c.locale);
    TnxFieldsDescriptor& fields = table.FieldsDescriptor();
    fields.AddField("Text", "", {c.text, 20});
    fields.AddField("Number", "", {c.number});
    fields.AddField("Row", "", {nxtInt32});
    const RowOrder::Field text{0, c.descending, c.ignore_case, c.ignore_case};
    const RowOrder::Field number{1, c.descending, !c.ignore_case};
    // With the number first, seven values and the unset ones leave large groups for the text to
    // decide.
    for (const auto& keys : {std::array{text, number}, std::array{number, text}}) {
      RowStore rows(manager.Cache(), fields.RecordLength());
      Fill(rows, fields, c.alphabet);
      const RowOrder order(table, keys);
      TnxMergeSortEngine(order).Sort(rows);
      ExpectSorted(rows, order, fields.SlotAt(2));
    }
  }
}

TEST_F(Sorting, EndsWhenItIsCalledOffAndKeepsTheRows) {
  RowStore rows(manager.Cache(), 4);
  // The values fall from ~0, so the rows come in exactly the reverse of the wanted order, and the
  // first row tells whether they were sorted.
  for (uint32_t i = 0; i < 50'000; ++i) Store<uint32_t>(rows.Append(), ~i);
  const FieldSlot slot{{.type = nxtWord32, .length = 4}};
  RowOrder order;
  order.Add(slot, MakeSegmentOrder(slot.shape), false);

  const std::atomic<bool> cancel = true;
  ExchangeThreadCancelFlag(&cancel);
  EXPECT_THROW(TnxMergeSortEngine(order).Sort(rows), EnxBaseException);
  // The flag is a local variable and still true: the thread must let go of it before it ends, and
  // before the next sort, which would be called off too.
  ExchangeThreadCancelFlag(nullptr);
  EXPECT_EQ(Load<uint32_t>(RowStore::Reader(rows).Row(0)), ~0U);
  TnxMergeSortEngine(order).Sort(rows);
  EXPECT_EQ(Load<uint32_t>(RowStore::Reader(rows).Row(0)), ~49'999U);
}

}  // namespace
}  // namespace nx
