#include "engine/sql/expression/median.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numeric>
#include <vector>

#include "engine/base/thread/thread_context.h"
#include "engine/base/value/native_value.h"

namespace nx {
namespace {

constexpr int kPileBits = 12;
constexpr uint64_t kFewNumbers = 2048;

bool Less(double a, double b) { return CompareNumbers(a, b) < 0; }

// Integers in the order of the numbers.
uint64_t KeyOf(double number) {
  constexpr uint64_t kSign = uint64_t{1} << 63;
  const auto bits = std::bit_cast<uint64_t>(number);
  return std::isnan(number) ? 0 : (bits & kSign) != 0 ? ~bits : bits | kSign;
}

// Calls take(number, key) for those whose keys lie in a range.
template <typename Take>
void ForEachBetween(NumberPieces pieces, uint64_t low, uint64_t high, Take take) {
  pieces([&](std::span<const double> piece) {
    CheckThreadTimeout();
    for (const double number : piece) {
      if (const uint64_t key = KeyOf(number); key - low <= high - low) take(number, key);
    }
  });
}

// Finds the number that has `rank` smaller ones before it. Each pass divides a range of keys into
// piles and counts the numbers in each pile. The pile with the wanted number is the next range.
double NumberOfRank(uint64_t rank, uint64_t count, NumberPieces pieces) {
  uint64_t low = 0;
  uint64_t high = UINT64_MAX;
  while (count > kFewNumbers) {
    const int shift = std::max(static_cast<int>(std::bit_width(high - low)) - kPileBits, 0);
    std::vector<uint64_t> piles(size_t{1} << kPileBits);
    uint64_t least = high;
    uint64_t greatest = low;
    double last = 0;
    ForEachBetween(pieces, low, high, [&](double number, uint64_t key) {
      ++piles[(key - low) >> shift];
      least = std::min(least, key);
      greatest = std::max(greatest, key);
      last = number;
    });
    if (least == greatest) return last;
    uint64_t pile = 0;
    for (; rank >= piles[pile]; ++pile) rank -= piles[pile];
    count = piles[pile];
    low += pile << shift;
    high = low + ((uint64_t{1} << shift) - 1);
  }
  std::vector<double> few;
  ForEachBetween(pieces, low, high, [&](double number, uint64_t) { few.push_back(number); });
  std::ranges::nth_element(few, few.begin() + static_cast<ptrdiff_t>(rank), Less);
  return few[rank];
}

}  // namespace

double MedianOf(std::span<double> numbers) {
  const auto middle = numbers.begin() + std::ssize(numbers) / 2;
  const auto less = [](double a, double b) { return Less(a, b); };
  std::nth_element(numbers.begin(), middle, numbers.end(), less);
  if (numbers.size() % 2 != 0) return *middle;
  return std::midpoint(*std::max_element(numbers.begin(), middle, less), *middle);
}

double MedianOf(uint64_t count, NumberPieces pieces) {
  const double upper = NumberOfRank(count / 2, count, pieces);
  if (count % 2 != 0 || KeyOf(upper) == 0) return upper;
  uint64_t below = 0;
  double lower = NAN;
  ForEachBetween(pieces, 0, KeyOf(upper) - 1, [&](double number, uint64_t) {
    ++below;
    if (Less(lower, number)) lower = number;
  });
  return below < count / 2 ? upper : std::midpoint(lower, upper);
}

}  // namespace nx
