#include "engine/sql/expression/aggregate_counters.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "engine/base/locale/collator.h"
#include "engine/base/thread/free_later.h"
#include "engine/base/thread/paced_growth.h"
#include "engine/base/thread/thread_context.h"
#include "engine/base/value/decimal.h"
#include "engine/sql/expression/median.h"
#include "engine/sql/expression/values.h"
#include "engine/sql/value/arithmetic.h"
#include "engine/sql/value/type_rules.h"
#include "engine/storage/cache/large_vector.h"
#include "engine/storage/rows/scratch_memory.h"

namespace nx {
namespace {

// A counter that keeps one State for each group.
template <typename State>
class CounterOf : public TAggCounter {
 public:
  ~CounterOf() override { FreeStates(); }

  void SetGroupCount(size_t count) override {
    constexpr size_t kMostKeptStates = 1024;
    if (count == 0 && states_.capacity() > kMostKeptStates) FreeStates();
    if (count == 0) content_bytes_ = 0;
    ResizePaced(states_, count);
  }
  [[nodiscard]] uint64_t Memory() const final {
    return states_.capacity() * sizeof(State) + content_bytes_;
  }

 protected:
  // Calls add(state of the row's group, row).
  template <typename AddRow>
  void EachRow(RowSet rows, const uint32_t* groups, AddRow add) {
    if (groups != nullptr) {
      for (const RowNumber row : rows) add(states_[groups[row]], row);
    } else if constexpr (std::is_trivially_copyable_v<State>) {
      State state = states_[0];  // stays in registers
      for (const RowNumber row : rows) add(state, row);
      states_[0] = state;
    } else {
      for (const RowNumber row : rows) add(states_[0], row);
    }
  }

  LargeVector<State> states_;
  uint64_t content_bytes_ = 0;  // that the states own

 private:
  void FreeStates() {
    if (content_bytes_ != 0) FreeWithoutWaiting(states_);
    states_ = LargeVector<State>();
  }
};

double DoubleAt(const Values& values, RowNumber row) {
  return values.form == ValueForm::kDouble ? values.cells[row].real : values.At(row).ToDouble();
}

class TAggCounterCount final : public CounterOf<int64_t> {
 public:
  void Add(const Values& /*values*/, RowSet rows, const uint32_t* groups) override {
    EachRow(rows, groups, [](int64_t& count, RowNumber) { ++count; });
  }
  Variant Result(uint32_t group) override { return Variant(states_[group]); }
};

// MIN and MAX. Of equal values the first stays.
class TAggCounterExtreme final : public CounterOf<Variant> {
 public:
  // A value takes the place of the one so far when this is their order: -1 or 1.
  TAggCounterExtreme(int better, ValueOrder order) : better_(better), order_(order) {}

  void Add(const Values& values, RowSet rows, const uint32_t* groups) override {
    if (groups == nullptr && !rows.empty() && values.form <= ValueForm::kDouble)
      return Offer(states_[0], values.At(BestNumber(values, rows)));
    EachRow(rows, groups, [&](Variant& best, RowNumber row) { Offer(best, values.At(row)); });
  }
  Variant Result(uint32_t group) override {
    return states_[group].IsEmpty() ? Variant::Null() : states_[group];
  }

 private:
  void Offer(Variant& best, Variant value) {
    if (!best.IsEmpty() && order_.CompareVariantValues(value, best) != better_) return;
    content_bytes_ += ContentBytes(value) - ContentBytes(best);
    best = std::move(value);
  }

  [[nodiscard]] RowNumber BestNumber(const Values& values, RowSet rows) const {
    return *std::ranges::min_element(rows, [&](RowNumber a, RowNumber b) {
      return better_ == (values.form == ValueForm::kDouble
                             ? CompareNumbers(values.cells[a].real, values.cells[b].real)
                             : CompareNumbers(values.cells[a].integer, values.cells[b].integer));
    });
  }

  int better_;
  ValueOrder order_;
};

// The ways to sum. Each names the form whose cells it adds as they are, and what it makes of any
// other value.

struct Integers {
  using Total = Int128;
  static constexpr ValueForm kForm = ValueForm::kInt64;
  static int64_t Of(Values::Cell cell) { return cell.integer; }
  static int64_t Of(const Variant& value) { return value.TruncateToInt64(); }
  static Variant Sum(Total total) { return Variant(CheckedInt64(total)); }
  // Cut off, and 0 where there is nothing to divide.
  static Variant Average(Total total, int64_t count) { return Sum(count == 0 ? 0 : total / count); }
};

Variant FloatingAverage(double total, int64_t count) {
  return count == 0 ? Variant::Null() : Variant(CheckedDouble(total / static_cast<double>(count)));
}

// Quotients come as doubles. They are summed in a much finer unit, and rounded once at the end.
struct Amounts {
  using Total = Int128;
  static constexpr ValueForm kForm = ValueForm::kCurrency;
  static constexpr int64_t kFine = int64_t{1} << 28;  // in one unit of Currency

  static Total Of(Values::Cell cell) { return Total{cell.integer} * kFine; }
  static Total Of(const Variant& value) {
    const int64_t rounded = value.ToCurrency().scaled;
    if (value.GetKind() != Variant::Kind::kDouble) return Total{rounded} * kFine;
    const double rest = value.Get<double>() * kCurrencyUnit - static_cast<double>(rounded);
    return Total{rounded} * kFine + std::llround(rest * kFine);
  }
  static Variant Sum(Total total) {
    return Variant(Currency{CheckedInt64(DivideHalfEven(total, kFine))});
  }
  static Variant Average(Total total, int64_t count) {
    return FloatingAverage(static_cast<double>(total) / kFine, count * kCurrencyUnit);
  }
};

struct Doubles {
  using Total = double;
  static constexpr ValueForm kForm = ValueForm::kDouble;
  static double Of(Values::Cell cell) { return cell.real; }
  static double Of(const Variant& value) { return value.ToDouble(); }
  static Variant Sum(Total total) { return Variant(CheckedDouble(total)); }
  static Variant Average(Total total, int64_t count) { return FloatingAverage(total, count); }
};

// Decimals of up to 64 digits.
struct Decimals {
  struct Total {
    void operator+=(const Variant& value) { sum = nx::Add(sum, value); }
    Variant sum{int64_t{0}};
  };
  static constexpr ValueForm kForm = ValueForm::kInt64;
  static Variant Of(Values::Cell cell) { return Variant(cell.integer); }
  static Variant Of(const Variant& value) { return value; }
  static Variant Sum(const Total& total) { return total.sum; }
  static Variant Average(const Total& total, int64_t count) {
    return count == 0 ? Variant::Null() : Divide(Variant(total.sum.ToDecimal()), Variant(count));
  }
};

template <typename Numbers>
struct SumState {
  typename Numbers::Total total{};
  int64_t count = 0;
};

// SUM and AVG
template <typename Numbers>
class TAggCounterSum final : public CounterOf<SumState<Numbers>> {
 public:
  explicit TAggCounterSum(bool average) : average_(average) {}

  void Add(const Values& values, RowSet rows, const uint32_t* groups) override {
    if (values.form == Numbers::kForm)
      return AddEach(rows, groups, [&](RowNumber row) { return values.cells[row]; });
    AddEach(rows, groups, [&](RowNumber row) { return values.At(row); });
  }
  Variant Result(uint32_t group) override {
    const SumState<Numbers>& state = this->states_[group];
    if (average_) return Numbers::Average(state.total, state.count);
    return state.count == 0 ? Variant::Null() : Numbers::Sum(state.total);
  }

 private:
  template <typename Read>
  void AddEach(RowSet rows, const uint32_t* groups, Read read) {
    this->EachRow(rows, groups, [&](SumState<Numbers>& state, RowNumber row) {
      state.total += Numbers::Of(read(row));
      ++state.count;
    });
  }

  bool average_;
};

class TAggCounterMed final : public CounterOf<std::vector<double>> {
 public:
  explicit TAggCounterMed(BlockCache& cache) : earlier_(cache) {}

  void SetGroupCount(size_t count) override {
    if (count == 0 && std::exchange(earlier_count_, 0) > 0) earlier_.Clear();
    CounterOf::SetGroupCount(count);
  }
  void Add(const Values& values, RowSet rows, const uint32_t* groups) override {
    EachRow(rows, groups, [&](std::vector<double>& numbers, RowNumber row) {
      numbers.push_back(DoubleAt(values, row));
    });
    if (groups != nullptr) content_bytes_ += rows.size() * 2 * sizeof(double);
    if (groups != nullptr || states_[0].size() < kPiece) return;
    earlier_.Write(earlier_count_ * sizeof(double), std::as_bytes(std::span(states_[0])));
    earlier_count_ += states_[0].size();
    states_[0].clear();
  }
  Variant Result(uint32_t group) override {
    std::vector<double>& numbers = states_[group];
    const uint64_t count = earlier_count_ + numbers.size();
    if (count == 0) return Variant::Null();
    if (earlier_count_ == 0 && count <= kMostAtOnce) return Variant(MedianOf(numbers));
    return Variant(MedianOf(count, [&](FunctionRef<void(std::span<const double>)> take) {
      std::array<double, kPiece> room;
      for (uint64_t done = 0; done < earlier_count_; done += kPiece) {
        const std::span piece(room.data(), std::min(kPiece, earlier_count_ - done));
        earlier_.Read(done * sizeof(double), std::as_writable_bytes(piece));
        take(piece);
      }
      for (uint64_t done = 0; done < numbers.size(); done += kPiece)
        take({&numbers[done], std::min(kPiece, numbers.size() - done)});
    }));
  }

 private:
  static constexpr uint64_t kPiece = 2048;
  static constexpr uint64_t kMostAtOnce = 1 << 13;

  // The numbers of the only group, but for the last ones.
  ScratchMemory earlier_;
  uint64_t earlier_count_ = 0;
};

struct Spread {
  double count = 0;
  double mean = 0;
  double squares = 0;  // of the distances from the mean
};

// The standard deviation of a sample, by Welford's method, which needs no second pass.
class TAggCounterStd final : public CounterOf<Spread> {
 public:
  void Add(const Values& values, RowSet rows, const uint32_t* groups) override {
    EachRow(rows, groups, [&](Spread& spread, RowNumber row) {
      const double number = DoubleAt(values, row);
      const double distance = number - spread.mean;
      spread.mean += distance / ++spread.count;
      spread.squares += distance * (number - spread.mean);
    });
  }
  Variant Result(uint32_t group) override {
    const Spread& spread = states_[group];
    if (spread.count < 2) return spread.count == 0 ? Variant::Null() : Variant(0);
    const double deviation = CheckedDouble(std::sqrt(spread.squares / (spread.count - 1)));
    // The result of integers is cut off, which makes 0 of 0.9999999999999999.
    const double whole = std::round(deviation);
    return Variant(std::fabs(deviation - whole) < whole * 1e-12 ? whole : deviation);
  }
};

constexpr std::u16string_view kSeparator = u", ";

struct Items {
  std::u16string text;       // each with a separator behind it
  std::vector<size_t> ends;  // of those that are to be distinct, behind the separator
};

// "b, a, c"; of distinct items "a, b, c", whatever their letter case. That is one value, which has
// to be in memory.
class TAggCounterList final : public CounterOf<Items> {
 public:
  TAggCounterList(BlockCache& cache, bool distinct) : share_(cache), distinct_(distinct) {}

  void SetGroupCount(size_t count) override {
    if (count == 0) share_.Release();
    CounterOf::SetGroupCount(count);
  }
  void Add(const Values& values, RowSet rows, const uint32_t* groups) override {
    EachRow(rows, groups, [&](Items& items, RowNumber row) {
      const Variant value = values.At(row);
      if (!IsText(value)) return;
      const std::u16string item = ItemOf(value.ToText());
      items.text.append(item).append(kSeparator);
      if (distinct_) items.ends.push_back(items.text.size());
      // A text grows to twice its size, and is copied for the result.
      content_bytes_ += 3 * sizeof(char16_t) * (item.size() + kSeparator.size());
      content_bytes_ += distinct_ ? kBytesToOrderItem : 0;
    });
    if (groups == nullptr && !share_.Reserve(content_bytes_))
      RaiseStatementError("The text of a LIST is too long for the memory");
  }
  Variant Result(uint32_t group) override {
    const std::u16string ordered = distinct_ ? DistinctText(states_[group]) : u"";
    const std::u16string_view list = distinct_ ? ordered : states_[group].text;
    return Variant(list.substr(0, list.find_last_not_of(kSeparator) + 1));
  }

 private:
  static constexpr size_t kBytesToOrderItem = 48;

  // Blanks and control characters at the ends go. Whole line breaks stay; half a one separates.
  static std::u16string ItemOf(std::u16string_view text) {
    const auto blank = [](char16_t c) { return c <= u' ' && c != u'\r' && c != u'\n'; };
    while (!text.empty() && blank(text.front())) text.remove_prefix(1);
    while (!text.empty() && blank(text.back())) text.remove_suffix(1);
    std::u16string item(text);
    for (size_t i = 0; i < item.size(); ++i) {
      if (text.substr(i).starts_with(u"\r\n")) {
        ++i;
      } else if (item[i] == u'\r' || item[i] == u'\n') {
        item[i] = item[i] == u'\r' ? u',' : u' ';
      }
    }
    return item;
  }

  static std::u16string DistinctText(const Items& items) {
    using Item = std::u16string_view;
    std::vector<Item> sorted;
    for (size_t start = 0; const size_t end : items.ends) {
      sorted.push_back(Item(items.text).substr(start, end - kSeparator.size() - start));
      start = end;
    }
    const Collator& collator = Collator::For(kSystemDefaultLocale, kIgnoreCase);
    TimeoutPace pace;
    const auto compare = [&](Item a, Item b) {
      pace.Step();
      return collator.Compare(a, b);
    };
    std::ranges::stable_sort(sorted, [&](Item a, Item b) { return compare(a, b) < 0; });
    std::u16string text;
    for (size_t i = 0; i < sorted.size(); ++i) {
      if (i == 0 || compare(sorted[i - 1], sorted[i]) != 0)
        text.append(sorted[i]).append(kSeparator);
    }
    return text;
  }

  MemoryShare share_;  // for the only group
  bool distinct_;
};

std::unique_ptr<TAggCounter> MakeSumCounter(TnxFieldType type, bool average) {
  if (IsIntegerFieldType(type)) return std::make_unique<TAggCounterSum<Integers>>(average);
  if (IsFloatFieldType(type)) return std::make_unique<TAggCounterSum<Doubles>>(average);
  if (type == TnxFieldType::nxtFmtBCD) return std::make_unique<TAggCounterSum<Decimals>>(average);
  return std::make_unique<TAggCounterSum<Amounts>>(average);
}

}  // namespace

std::unique_ptr<TAggCounter> MakeAggCounter(TnxSqlAggregate::Kind kind, bool distinct,
                                            TnxFieldType argument, ValueOrder order,
                                            BlockCache* cache) {
  using enum TnxSqlAggregate::Kind;
  switch (kind) {
    case kCount:
      return std::make_unique<TAggCounterCount>();
    case kMin:
    case kMax:
      return std::make_unique<TAggCounterExtreme>(kind == kMin ? -1 : 1, order);
    case kSum:
    case kAvg:
      return MakeSumCounter(argument, kind == kAvg);
    case kMed:
      return std::make_unique<TAggCounterMed>(*cache);
    case kStd:
      return std::make_unique<TAggCounterStd>();
    case kList:
      break;
  }
  return std::make_unique<TAggCounterList>(*cache, distinct);
}

}  // namespace nx
