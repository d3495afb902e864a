/*
 * Sets the engine's lock, text order and number stream against std::shared_mutex, ICU and a small
 * varint codec. Each comparison prepares what both sides share and then hands Bench::Compare two
 * closures that do the same work. These run once in each round, so they must leave the shared
 * input as they found it. Where the work yields numbers, they go into a sum that is passed to
 * Keep, or else the compiler could drop the loops.
 */
#include <unicode/ucol.h>

#include <mutex>
#include <shared_mutex>
#include <thread>
#include <vector>

#include "bench/bench.h"
#include "engine/base/locale/collator.h"
#include "engine/base/stream/value_stream.h"
#include "engine/base/thread/lock.h"

namespace {

constexpr int kReads = 200'000;

template <typename Read>
void OnThreads(int count, Read read) {
  // Leaving the function joins the threads. So `read`, which they all use by reference, outlives
  // them, and starting and joining them counts in the measured time.
  std::vector<std::jthread> threads;
  for (int i = 0; i < count; ++i) {
    threads.emplace_back([&] {
      for (int n = 0; n < kReads; ++n) read();
    });
  }
}

// The work is given as kReads for any number of threads, so a figure is the elapsed time for one
// read of each thread: 8 threads make 1,600,000 reads, but the time is divided by 200,000.
void ComparePortal(nx::Bench& bench, std::string_view name, int threads) {
  nx::TnxInternalReadWritePortal portal;
  std::shared_mutex mutex;
  bench.Compare(
      name, kReads, [&] { OnThreads(threads, [&] { const nx::ReadAccess read(portal); }); },
      [&] { OnThreads(threads, [&] { const std::shared_lock read(mutex); }); });
}

// Pairs of 20 characters, half of them with their difference in the first half.
using Pairs = std::vector<std::pair<std::u16string, std::u16string>>;

Pairs MakePairs(bool differ) {
  constexpr std::u16string_view kLetters = u"aábcčdeéěfghiíjklmnňoóprřsštťuúůvyýzž ";
  Pairs pairs;
  uint32_t random = 1;
  const auto letter = [&] {
    // Unsigned overflow wraps, which makes this a generator modulo 2^32. The lowest bits of such a
    // generator repeat soon, so the letter is chosen by the upper 16.
    random = random * 1664525 + 1013904223;
    return kLetters[(random >> 16) % kLetters.size()];
  };
  for (size_t i = 0; i < 1000; ++i) {
    std::u16string text;
    while (text.size() < 20) text += letter();
    pairs.emplace_back(text, text);
    // There is no x in kLetters, so the two texts surely differ. Pair 27, for example, differs at
    // place 27 % 20 = 7.
    if (differ) pairs.back().second[i % text.size()] = u'x';
  }
  return pairs;
}

void CompareTexts(nx::Bench& bench, std::string_view name, bool differ) {
  const Pairs pairs = MakePairs(differ);
  const nx::Collator& collator = nx::Collator::For(0x0405, nx::kCompareDefault);
  UErrorCode error = U_ZERO_ERROR;
  const icu::LocalUCollatorPointer bare(ucol_open("cs_CZ", &error));
  int sum = 0;
  constexpr int kRounds = 50;
  const auto all = [&](auto compare) {
    for (int round = 0; round < kRounds; ++round)
      for (const auto& [a, b] : pairs) sum += compare(a, b);
    nx::Keep(sum);
  };
  bench.Compare(
      name, kRounds * static_cast<double>(pairs.size()),
      [&] { all([&](const auto& a, const auto& b) { return collator.Compare(a, b); }); },
      [&] {
        all([&](const auto& a, const auto& b) {
          return ucol_strcoll(bare.getAlias(), a.data(), static_cast<int32_t>(a.size()), b.data(),
                              static_cast<int32_t>(b.size()));
        });
      });
}

// The plainest way to write numbers of any size: seven bits in a byte, the top bit says that more
// follow.
void WriteVarint(std::vector<uint8_t>& to, uint64_t value) {
  // 300 becomes AC 02: its low seven bits are 2C, sent with the top bit set, and 300 >> 7 leaves
  // 2.
  for (; value >= 0x80; value >>= 7) to.push_back(static_cast<uint8_t>(value | 0x80));
  to.push_back(static_cast<uint8_t>(value));
}

// Reads the number at `position` and moves it past the last byte. AC 02 gives 2C + (2 << 7) = 44 +
// 256 = 300. If the bytes end within a number, at() throws.
uint64_t ReadVarint(const std::vector<uint8_t>& from, size_t& position) {
  uint64_t value = 0;
  for (int shift = 0;; shift += 7) {
    const uint8_t byte = from.at(position++);
    value |= uint64_t{byte & 0x7Fu} << shift;
    if (byte < 0x80) return value;
  }
}

void CompareValues(nx::Bench& bench, std::string_view name) {
  constexpr int64_t kValues = 1'000'000;
  // 7919 has no factor in common with 1000, so each thousand values of i give every number from 0
  // to 999 once, in mixed order: 0, 919, 838 and so on.
  const auto value = [](int64_t i) { return i * 7919 % 1000; };
  int64_t sum = 0;
  bench.Compare(
      name, kValues,
      [&] {
        nx::TnxMemoryStream stream;
        nx::TnxWriter writer(stream);
        for (int64_t i = 0; i < kValues; ++i) writer.WriteInteger(value(i));
        // Must come before the seek and the reader, as the writer may still hold the last bytes.
        writer.FlushBuffer();
        stream.Seek(0, nx::TnxStream::Origin::kStart);
        nx::TnxReader reader(stream);
        for (int64_t i = 0; i < kValues; ++i) sum += reader.ReadInteger();
        nx::Keep(sum);
      },
      [&] {
        std::vector<uint8_t> bytes;
        for (int64_t i = 0; i < kValues; ++i) WriteVarint(bytes, static_cast<uint64_t>(value(i)));
        size_t position = 0;
        for (int64_t i = 0; i < kValues; ++i)
          sum += static_cast<int64_t>(ReadVarint(bytes, position));
        nx::Keep(sum);
      });
}

}  // namespace

void base_bench(nx::Bench& bench) {
  ComparePortal(bench, "base.portal.1", 1);
  ComparePortal(bench, "base.portal.8", 8);
  CompareTexts(bench, "base.collate.differ", true);
  CompareTexts(bench, "base.collate.same", false);
  CompareValues(bench, "base.values");
}
