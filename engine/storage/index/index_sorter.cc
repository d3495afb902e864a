#include "engine/storage/index/index_sorter.h"

#include <algorithm>
#include <array>
#include <bit>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <deque>
#include <memory>
#include <mutex>
#include <numeric>
#include <optional>
#include <system_error>
#include <thread>
#include <utility>

#include "engine/base/thread/thread_context.h"
#include "engine/storage/cache/block_cache.h"
#include "engine/storage/cache/large_pages.h"

namespace nx {
namespace {

constexpr std::chrono::milliseconds kWaitBetweenChecks(10);

void WaitFor(const std::future<SortedEntries>& piece) {
  while (piece.wait_for(kWaitBetweenChecks) == std::future_status::timeout) CheckThreadTimeout();
}

// Limits the threads that sort at the same time to one for each processor. The constructor waits
// for a free one.
class SortingTurn {
 public:
  SortingTurn() {
    std::unique_lock lock(turns_.mutex);
    while (!turns_.ended.wait_for(lock, kWaitBetweenChecks, [this] { return turns_.free > 0; })) {
      lock.unlock();
      CheckThreadTimeout();
      lock.lock();
    }
    --turns_.free;
  }
  ~SortingTurn() {
    const std::lock_guard lock(turns_.mutex);
    ++turns_.free;
    turns_.ended.notify_one();
  }
  SortingTurn(const SortingTurn&) = delete;
  SortingTurn& operator=(const SortingTurn&) = delete;

 private:
  struct Turns {
    std::mutex mutex;
    std::condition_variable ended;
    unsigned free = std::max(std::thread::hardware_concurrency(), 1U);  // guarded by mutex
  };
  static Turns& OfProcess() {
    static Turns turns;
    return turns;
  }

  Turns& turns_ = OfProcess();
};

// Asks the system for large pages, since the first access to many small pages would take longer
// than the sorting.
std::vector<std::byte> FreshPiece(size_t size) {
  std::vector<std::byte> piece;
  piece.reserve(size);
  PreferLargePages(piece.data(), size);
  piece.resize(size);
  return piece;
}

// Whether one entry stands before another.
template <typename Order>
class Before {
 public:
  Before(const Order& order, const IndexPageLayout& layout) : order_(order), layout_(layout) {}

  bool operator()(const std::byte* a, const std::byte* b) const {
    const int compared = order_(a, b);
    return compared != 0 ? compared < 0 : layout_.Ref(a) < layout_.Ref(b);
  }

 private:
  const Order& order_;
  const IndexPageLayout& layout_;
};

template <typename Before>
void SortByComparing(std::vector<std::byte>& bytes, size_t entry_size, const Before& before) {
  std::vector<const std::byte*> entries(bytes.size() / entry_size);
  for (size_t i = 0; i < entries.size(); ++i) entries[i] = bytes.data() + i * entry_size;
  if (std::is_sorted(entries.begin(), entries.end(), before)) return;
  TimeoutPace pace;
  std::sort(entries.begin(), entries.end(), [&](const std::byte* a, const std::byte* b) {
    pace.Step();
    return before(a, b);
  });
  std::vector<std::byte> sorted = FreshPiece(bytes.size());
  std::byte* to = sorted.data();
  for (const std::byte* entry : entries) {
    std::memcpy(to, entry, entry_size);
    to += entry_size;
  }
  bytes = std::move(sorted);
}

// Sorts the entries by the chosen bits of a number, with a radix sort that begins with the lowest
// digit. Entries with the same bits keep their order.
void SortByBits(std::vector<std::byte>& bytes, std::vector<std::byte>& spare, size_t entry_size,
                uint64_t bits, const auto& number_of) {
  constexpr uint64_t kDigit = (1 << 11) - 1;
  while (bits != 0) {
    const int shift = std::countr_zero(bits);
    bits &= ~(kDigit << shift);
    const std::byte* const end = bytes.data() + bytes.size();
    std::array<size_t, kDigit + 1> places{};
    const auto place_of = [&](const std::byte* entry) -> size_t& {
      return places[static_cast<uint64_t>(number_of(entry)) >> shift & kDigit];
    };
    for (const std::byte* entry = bytes.data(); entry != end; entry += entry_size)
      place_of(entry) += entry_size;
    std::exclusive_scan(places.begin(), places.end(), places.begin(), size_t{0});
    for (const std::byte* entry = bytes.data(); entry != end; entry += entry_size) {
      size_t& place = place_of(entry);
      std::memcpy(&spare[place], entry, entry_size);
      place += entry_size;
    }
    bytes.swap(spare);
  }
}

template <typename Order>
void SortEntries(std::vector<std::byte>& bytes, const IndexPageLayout& layout, const Order& order) {
  SortByComparing(bytes, layout.entry_size, Before(order, layout));
}

// Keys that are one integer are sorted by the bits in which any two of them differ.
template <typename Unsigned, bool nullable>
void SortEntries(std::vector<std::byte>& bytes, const IndexPageLayout& layout,
                 const IntegerFirst<Unsigned, nullable, true>& order) {
  const size_t size = layout.entry_size;
  const auto is_null = [](const std::byte* key) { return nullable && (Load<uint8_t>(key) & 1); };
  const auto ref = [&](const std::byte* entry) { return static_cast<uint64_t>(layout.Ref(entry)); };
  const auto number = [&](const std::byte* key) { return order.Number(key); };
  uint64_t ref_bits = 0, number_bits = 0;
  bool refs_ascend = true, keys_ascend = true;
  std::optional<bool> nulls_first;  // known once a null has met a value
  for (size_t offset = size; offset < bytes.size(); offset += size) {
    const std::byte* const a = &bytes[offset - size];
    const std::byte* const b = &bytes[offset];
    const bool ascend = order(a, b) <= 0;
    keys_ascend &= ascend;
    refs_ascend &= ref(a) <= ref(b);
    ref_bits |= ref(a) ^ ref(b);
    number_bits |= number(a) ^ number(b);
    if (is_null(a) != is_null(b)) nulls_first = is_null(a) == ascend;
  }
  if (refs_ascend && keys_ascend) return;

  std::vector<std::byte> spare = FreshPiece(bytes.size());
  if (!refs_ascend) SortByBits(bytes, spare, size, ref_bits, ref);
  SortByBits(bytes, spare, size, number_bits, number);
  if (nulls_first)
    SortByBits(bytes, spare, size, 1, [&](auto* key) { return is_null(key) != *nulls_first; });
}

// Sorted pieces that don't overlap, so that they can be read one after the other.
class Run {
 public:
  Run() = default;
  Run(Run&&) noexcept = default;

  void Append(SortedEntries piece) { pieces_.push_back(std::move(piece)); }
  [[nodiscard]] const std::byte* Last() const { return pieces_.back().Last(); }

  // Null at the end.
  [[nodiscard]] const std::byte* Head() const {
    return pieces_.empty() ? nullptr : pieces_.front().Head();
  }
  void Next() {
    pieces_.front().Next();
    if (pieces_.front().Head() == nullptr) pieces_.pop_front();
  }

 private:
  std::deque<SortedEntries> pieces_;
};

// Puts pieces that came in order into one run, since they need no merging.
template <typename Before>
std::vector<Run> MakeRuns(std::vector<SortedEntries> pieces, const Before& before) {
  std::sort(pieces.begin(), pieces.end(), [&](const SortedEntries& a, const SortedEntries& b) {
    return before(a.Head(), b.Head());
  });
  std::vector<Run> runs;
  for (SortedEntries& piece : pieces) {
    const auto run = std::find_if(runs.begin(), runs.end(),
                                  [&](const Run& r) { return !before(piece.Head(), r.Last()); });
    (run == runs.end() ? runs.emplace_back() : *run).Append(std::move(piece));
  }
  return runs;
}

template <typename Before>
void Merge(std::vector<Run> runs, const Before& before, IndexSorter::Taker take) {
  // A tournament: the runs stand in the second half, and at i stands the better one of those at 2i
  // and 2i + 1. Only the winner's matches are played again.
  std::vector<Run*> places(2 * runs.size());
  const auto play = [&](size_t place) {
    Run* a = places[2 * place];
    Run* b = places[2 * place + 1];
    const bool b_wins =
        a->Head() == nullptr || (b->Head() != nullptr && before(b->Head(), a->Head()));
    places[place] = b_wins ? b : a;
  };
  for (size_t i = 0; i < runs.size(); ++i) places[runs.size() + i] = &runs[i];
  for (size_t place = runs.size() - 1; place > 0; --place) play(place);
  for (Run* winner = places[1]; winner->Head() != nullptr; winner = places[1]) {
    take(winner->Head());
    winner->Next();
    const size_t start = runs.size() + static_cast<size_t>(winner - runs.data());
    for (size_t place = start / 2; place > 0; place /= 2) play(place);
  }
}

}  // namespace

// The first piece grows with its entries, so that a small table doesn't pay for a whole one.
std::byte* IndexSorter::Room() {
  if (filled_ + layout_.entry_size > filling_.size()) {
    if (filling_.size() == kPieceSize) SortPiece(std::launch::async);
    const size_t grown = std::clamp(8 * filling_.size(), kFirstRoom, kPieceSize);
    std::vector<std::byte> larger = FreshPiece(sorted_.empty() ? grown : kPieceSize);
    std::copy_n(filling_.begin(), filled_, larger.begin());
    filling_ = std::move(larger);
  }
  return filling_.data() + filled_;
}

// A piece takes twice its size while it is sorted. One piece at a time is always allowed.
void IndexSorter::WaitForMemory() {
  for (; done_ < sorted_.size(); ++done_) {
    const bool ready =
        sorted_[done_].wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    if (!ready && share_.Reserve((kept_ + 2 * (sorted_.size() - done_ + 1)) * kPieceSize)) return;
    WaitFor(sorted_[done_]);
  }
}

void IndexSorter::SortPiece(std::launch where) {
  if (filled_ == 0) return;
  filling_.resize(filled_);
  filled_ = 0;
  TnxBaseTempStorage& storage = share_.Cache().TempStorage();
  if (where == std::launch::async) WaitForMemory();
  const bool stays = kept_ < kPiecesInMemory && share_.Reserve((kept_ + 1) * kPieceSize);
  if (stays) ++kept_;
  const bool store = !stays && storage.HasSpaceFor(TnxBlockSize::nxbs64k);
  const auto bytes = std::make_shared<std::vector<std::byte>>(std::exchange(filling_, {}));
  const auto sort = [this, store, &storage, bytes] {
    key_engine_.VisitOrder([&](const auto& order) { SortEntries(*bytes, layout_, order); });
    SortedEntries piece(std::move(*bytes), layout_.entry_size);
    if (store) piece.Store(storage);
    return piece;
  };
  if (where == std::launch::async) {
    auto turn = std::make_unique<SortingTurn>();
    try {
      sorted_.push_back(std::async(where, [this, sort, turn = std::move(turn)]() mutable {
        const auto until_done = std::move(turn);
        ExchangeThreadCancelFlag(&abandoned_);
        return sort();
      }));
      return;
    } catch (const std::system_error&) {  // the system has no thread to give
    }
  }
  sorted_.push_back(std::async(std::launch::deferred, sort));
  sorted_.back().wait();
}

// This thread sorts the last piece itself, while the others finish theirs.
void IndexSorter::Finish(Taker take) {
  SortPiece(std::launch::deferred);
  if (sorted_.empty()) return;
  std::vector<SortedEntries> pieces;
  for (std::future<SortedEntries>& piece : sorted_) {
    WaitFor(piece);
    pieces.push_back(piece.get());
  }
  sorted_.clear();
  key_engine_.VisitOrder([&](const auto& order) {
    const Before before(order, layout_);
    Merge(MakeRuns(std::move(pieces), before), before, take);
  });
}

}  // namespace nx
