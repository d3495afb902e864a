#include "engine/sql/expression/aggregate_counters.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "engine/base/locale/collator.h"
#include "engine/sql/expression/values.h"
#include "engine/sql/value/arithmetic.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

using Kind = TnxSqlAggregate::Kind;

// A counter that keeps one State for each group.
template <typename State>
class CounterOf : public TAggCounter {
 public:
  void SetGroupCount(size_t count) final { states_.resize(count); }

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

  std::vector<State> states_;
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
  void Offer(Variant& best, Variant value) const {
    if (best.IsEmpty() || order_.CompareVariantValues(value, best) == better_)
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

struct Amounts {
  using Total = Int128;
  static constexpr ValueForm kForm = ValueForm::kCurrency;
  static int64_t Of(Values::Cell cell) { return cell.integer; }
  static int64_t Of(const Variant& value) { return value.ToCurrency().scaled; }
  static Variant Sum(Total total) { return Variant(Currency{CheckedInt64(total)}); }
  static Variant Average(Total total, int64_t count) {
    return FloatingAverage(static_cast<double>(total) / kCurrencyUnit, count);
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
    return FloatingAverage(total.sum.ToDouble(), count);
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
  void Add(const Values& values, RowSet rows, const uint32_t* groups) override {
    EachRow(rows, groups, [&](std::vector<double>& numbers, RowNumber row) {
      numbers.push_back(DoubleAt(values, row));
    });
  }
  Variant Result(uint32_t group) override {
    std::vector<double>& numbers = states_[group];
    if (numbers.empty()) return Variant::Null();
    const auto less = [](double a, double b) { return CompareNumbers(a, b) < 0; };
    const auto middle = numbers.begin() + std::ssize(numbers) / 2;
    std::nth_element(numbers.begin(), middle, numbers.end(), less);
    if (numbers.size() % 2 != 0) return Variant(*middle);
    return Variant(std::midpoint(*std::max_element(numbers.begin(), middle, less), *middle));
  }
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
    return Variant(CheckedDouble(std::sqrt(spread.squares / (spread.count - 1))));
  }
};

// "b, a, c"; of distinct items "a, b, c", whatever their letter case.
class TAggCounterList final : public CounterOf<std::vector<std::u16string>> {
 public:
  explicit TAggCounterList(bool distinct) : distinct_(distinct) {}

  void Add(const Values& values, RowSet rows, const uint32_t* groups) override {
    EachRow(rows, groups, [&](std::vector<std::u16string>& items, RowNumber row) {
      if (const Variant value = values.At(row); IsText(value))
        items.push_back(ItemOf(value.ToText()));
    });
  }
  Variant Result(uint32_t group) override {
    if (distinct_) KeepDistinct(states_[group]);
    std::u16string list;
    for (const std::u16string& item : states_[group]) list += item + u", ";
    list.resize(list.find_last_not_of(u", ") + 1);
    return Variant(list);
  }

 private:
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

  static void KeepDistinct(std::vector<std::u16string>& items) {
    const Collator& collator = Collator::For(kSystemDefaultLocale, kIgnoreCase);
    using Item = const std::u16string&;
    std::ranges::stable_sort(items, [&](Item a, Item b) { return collator.Compare(a, b) < 0; });
    const auto same = [&](Item a, Item b) { return collator.Compare(a, b) == 0; };
    items.erase(std::unique(items.begin(), items.end(), same), items.end());
  }

  bool distinct_;
};

class LimitedCounter final : public TAggCounter {
 public:
  LimitedCounter(std::unique_ptr<TAggCounter> counter, size_t bytes_per_value, size_t most_bytes)
      : counter_(std::move(counter)), bytes_per_value_(bytes_per_value), most_bytes_(most_bytes) {}

  void SetGroupCount(size_t count) override {
    if (count == 0) bytes_ = 0;
    counter_->SetGroupCount(count);
  }
  void Add(const Values& values, RowSet rows, const uint32_t* groups) override {
    bytes_ += rows.size() * bytes_per_value_;
    if (values.form > ValueForm::kDouble) {
      for (const RowNumber row : rows) {
        if (const Variant value = values.At(row); value.GetKind() == Variant::Kind::kText)
          bytes_ += value.Text().size() * sizeof(char16_t);
      }
    }
    if (bytes_ > most_bytes_)
      RaiseStatementError("Too many values for an aggregate with MED, LIST or DISTINCT");
    counter_->Add(values, rows, groups);
  }
  Variant Result(uint32_t group) override { return counter_->Result(group); }

 private:
  std::unique_ptr<TAggCounter> counter_;
  size_t bytes_per_value_;
  size_t most_bytes_;
  size_t bytes_ = 0;
};

std::unique_ptr<TAggCounter> MakeSumCounter(TnxFieldType type, bool average) {
  if (IsIntegerFieldType(type)) return std::make_unique<TAggCounterSum<Integers>>(average);
  if (IsFloatFieldType(type)) return std::make_unique<TAggCounterSum<Doubles>>(average);
  if (type == TnxFieldType::nxtFmtBCD) return std::make_unique<TAggCounterSum<Decimals>>(average);
  return std::make_unique<TAggCounterSum<Amounts>>(average);
}

}  // namespace

std::unique_ptr<TAggCounter> MakeAggCounter(Kind kind, bool distinct, TnxFieldType argument,
                                            ValueOrder order) {
  switch (kind) {
    case Kind::kCount:
      return std::make_unique<TAggCounterCount>();
    case Kind::kMin:
    case Kind::kMax:
      return std::make_unique<TAggCounterExtreme>(kind == Kind::kMin ? -1 : 1, order);
    case Kind::kSum:
    case Kind::kAvg:
      return MakeSumCounter(argument, kind == Kind::kAvg);
    case Kind::kMed:
      return std::make_unique<TAggCounterMed>();
    case Kind::kStd:
      return std::make_unique<TAggCounterStd>();
    case Kind::kList:
      break;
  }
  return std::make_unique<TAggCounterList>(distinct);
}

std::unique_ptr<TAggCounter> WithMemoryLimit(std::unique_ptr<TAggCounter> counter,
                                             size_t bytes_per_value, size_t most_bytes) {
  return std::make_unique<LimitedCounter>(std::move(counter), bytes_per_value, most_bytes);
}

}  // namespace nx
