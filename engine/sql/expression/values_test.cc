/*
 * Holds the batch code against the code for single values, and the aggregate counters against
 * results worked out by hand. A Values is filled, read from records or set row by row, then
 * compared through At with what the same operation gives for plain Variants. The counters get
 * their batches in two forms, so that a change of form between two calls of Add is covered. The
 * last test compares two ways of finding a median with each other.
 */
#include "engine/sql/expression/values.h"

#include <gtest/gtest.h>

#include <functional>
#include <optional>
#include <random>
#include <vector>

#include "engine/base/error.h"
#include "engine/dictionary/record/fields_source.h"
#include "engine/sql/expression/aggregate_counters.h"
#include "engine/sql/expression/median.h"
#include "engine/sql/value/arithmetic.h"
#include "engine/storage/file/buffer_manager.h"

namespace nx {
namespace {

using enum TnxFieldType;

// Nothing when it throws.
template <typename Calculation>
std::optional<Variant> Outcome(Calculation calculation) {
  // Two calculations count as equal also when both fail, since two empty optionals are equal: an
  // error must come from both sides or from neither. Exceptions of other types pass through.
  try {
    return calculation();
  } catch (const EnxBaseException&) {
    return std::nullopt;
  }
}

TEST(Values, EveryPairOfFormsCalculatesAsSingleValuesDo) {
  // Chosen for the edges: INT64_MIN has no positive counterpart in 64 bits, so neither its
  // negation nor its division by -1 fits, and 1e308 times itself is beyond a double.
  const std::vector<Variant> numbers = {Variant(int64_t{-7}),
                                        Variant(int64_t{-1}),
                                        Variant(INT64_MIN),
                                        Variant(Currency{12'345}),
                                        Variant(Currency{INT64_MAX}),
                                        Variant(2.5),
                                        Variant(1e308),
                                        Variant(0.5F)};
  // A row other than 0, so that code which takes the place in the list for the row's number is
  // found out.
  const RowNumber row = 3;
  const RowSet rows(&row, 1);
  Values left;
  Values right;
  for (const Variant& a : numbers) {
    left.Fill(rows, a);
    EXPECT_EQ(Outcome([&] { return Negate(left, rows), left.At(row); }),
              Outcome([&] { return Negate(a); }));
    for (const Variant& b : numbers) {
      for (const Arithmetic operation :
           {Arithmetic::kAdd, Arithmetic::kSubtract, Arithmetic::kMultiply, Arithmetic::kDivide}) {
        left.Fill(rows, a);
        right.Fill(rows, b);
        EXPECT_EQ(Outcome([&] { return Calculate(operation, left, right, rows), left.At(row); }),
                  Outcome([&] { return Calculate(operation, a, b); }))
            << a.ToDouble() << " " << static_cast<int>(operation) << " " << b.ToDouble();
      }
    }
  }
}

TEST(Values, FieldsAreReadWithTheirSignAndTheirNullFlag) {
  std::array<std::byte, 9> present;
  // With 0xBF in each byte a signed integer of any width is negative, and a float or double is a
  // finite negative number. With 0xFF it would be a NaN, which equals nothing.
  present.fill(std::byte{0xBF});
  present[0] = std::byte{0};
  const std::array<std::byte, 9> absent = {std::byte{1}};
  const std::array<const std::byte*, 2> records = {absent.data(), present.data()};
  for (const TnxFieldType type : {nxtByte, nxtWord16, nxtWord32, nxtInt8, nxtInt16, nxtInt32,
                                  nxtInt64, nxtSingle, nxtDouble, nxtCurrency, nxtBCD}) {
    const FieldSlot slot{{.type = type, .length = FixedFieldSize(type)}, 1, 0, 1};
    Values values;
    values.Read(FirstRows(2), slot, records.data());
    Values::RowList room;
    EXPECT_EQ(values.NotNull(FirstRows(2), room).front(), 1);
    EXPECT_EQ(ValueOrder().CompareVariantValues(values.At(1), slot.AsVariant(present.data())), 0);
  }
}

TEST(AggregateCounters, KeepGroupsApartOverBatchesOfAnyForm) {
  using enum TnxSqlAggregate::Kind;
  // Group 0 gets 1, 2 and 6; group 1 gets -4, -3 and -4; group 2 nothing.
  const std::array<uint32_t, 3> groups = {0, 1, 0};
  const std::array<uint32_t, 3> other_groups = {1, 0, 1};
  Values integers;
  integers.Fill(FirstRows(3), Variant(1));
  integers.cells[1].integer = -4;
  integers.cells[2].integer = 2;
  Values variants;
  variants.BeginVariants(FirstRows(3));
  for (RowNumber row = 0; const int32_t number : {-3, 6, -4})
    variants.SetVariant(row++, Variant(number));

  TnxBufferManager manager(testing::TempDir());
  // Worked out for group 1 with -4, -3 and -4: the sum is -11, the average of -3.67 is cut to -3,
  // the median of -4, -4, -3 is -4, and the deviation is the root of 0.667 / 2. A group without
  // rows gives 0 for the count and the average, and empty text for the others.
  for (const auto& [kind, expected] : {std::pair{kCount, "3 3 0 "},
                                       {kMin, "1 -4  "},
                                       {kMax, "6 -3  "},
                                       {kSum, "9 -11  "},
                                       {kAvg, "3 -3 0 "},
                                       {kMed, "2 -4  "},
                                       {kStd, "2.6457 0.5773  "}}) {
    const auto counter = MakeAggCounter(kind, /*distinct=*/false, nxtInt32, {}, &manager.Cache());
    counter->SetGroupCount(2);
    counter->Add(integers, FirstRows(3), groups.data());
    counter->SetGroupCount(3);
    counter->Add(variants, FirstRows(3), other_groups.data());
    std::string results;
    for (uint32_t group = 0; group < 3; ++group)
      results += ToUtf8(counter->Result(group).ToText()).substr(0, 6) + " ";
    EXPECT_EQ(results, expected);
  }
}

TEST(AggregateCounters, ListsKeepWholeLineBreaksAndSortWhatIsDistinct) {
  Values texts;
  texts.BeginVariants(FirstRows(4));
  for (RowNumber row = 0; const char16_t* text : {u"b\r\nx\ny ", u"\tA", u"a,", u"a"})
    texts.SetVariant(row++, Variant(text));
  TnxBufferManager manager(testing::TempDir());
  manager.Cache().SetBudget(64 << 10);
  for (const bool distinct : {false, true}) {
    const auto list =
        MakeAggCounter(TnxSqlAggregate::Kind::kList, distinct, nxtWideString, {}, &manager.Cache());
    list->SetGroupCount(1);
    list->Add(texts, FirstRows(4), nullptr);
    // A \r\n stays, a lone \n becomes a space, and white space at the ends goes. With distinct, A
    // and a are one value, of which the one that came first is kept, and the list is sorted.
    EXPECT_EQ(ToUtf8(list->Result(0).Text()), distinct ? "A, a,, b\r\nx y" : "b\r\nx y, A, a,, a");
    const auto add_without_end = [&] {
      for (int i = 0; i < 1000; ++i) list->Add(texts, FirstRows(4), nullptr);
    };
    EXPECT_THROW(add_without_end(), EnxInternalSQLException);
  }
}

TEST(AggregateCounters, TheMedianOfManyIsThatOfFew) {
  std::mt19937 random;
  // The second kind packs the numbers within 3e-12 of each other, the third has only three values
  // and the last only two: of 10,000 the middle ones are -7 and 8, of 10,001 the middle one is -7.
  const std::function<double(uint32_t)> kinds[] = {
      [&](uint32_t) { return std::normal_distribution(-1.0, 1e3)(random); },
      [&](uint32_t) { return 1 + static_cast<double>(random() % 3000) * 1e-15; },
      [&](uint32_t) { return static_cast<double>(random() % 3) - 1; },
      [&](uint32_t i) { return i % 2 == 0 ? -7.0 : 8.0; },
  };
  for (const auto& make : kinds) {
    for (const uint32_t count : {10'000U, 10'001U}) {
      std::vector<double> numbers;
      for (uint32_t i = 0; i < count; ++i) numbers.push_back(make(i));
      const double of_many = MedianOf(count, [&](auto take) { take(numbers); });
      EXPECT_EQ(of_many, MedianOf(numbers)) << &make - kinds << " " << count;
    }
  }
}

}  // namespace
}  // namespace nx
