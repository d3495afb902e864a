#include "engine/storage/index/index_sorter.h"

#include <algorithm>
#include <condition_variable>
#include <cstring>
#include <deque>
#include <memory>
#include <mutex>
#include <thread>
#include <utility>

namespace nx {
namespace {

// The right to keep a processor busy with sorting. Waits until one is free.
class SortingTurn {
 public:
  SortingTurn() {
    std::unique_lock lock(turns_.mutex);
    turns_.ended.wait(lock, [this] { return turns_.free > 0; });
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
void Sort(std::vector<std::byte>& bytes, size_t entry_size, const Before& before) {
  std::vector<const std::byte*> entries(bytes.size() / entry_size);
  for (size_t i = 0; i < entries.size(); ++i) entries[i] = bytes.data() + i * entry_size;
  if (std::is_sorted(entries.begin(), entries.end(), before)) return;
  std::sort(entries.begin(), entries.end(), before);
  std::vector<std::byte> sorted(bytes.size());
  std::byte* to = sorted.data();
  for (const std::byte* entry : entries) {
    std::memcpy(to, entry, entry_size);
    to += entry_size;
  }
  bytes = std::move(sorted);
}

// Pieces none of which begins before the end of the one in front of it.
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

// Pieces that came in order need no merging.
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
    filling_.resize(sorted_.empty() ? std::max(2 * filling_.size(), kFirstRoom) : kPieceSize);
  }
  return filling_.data() + filled_;
}

void IndexSorter::SortPiece(std::launch where) {
  if (filled_ == 0) return;
  filling_.resize(filled_);
  filled_ = 0;
  const bool store =
      sorted_.size() >= kPiecesInMemory && storage_.HasSpaceFor(TnxBlockSize::nxbs64k);
  auto turn = where == std::launch::async ? std::make_unique<SortingTurn>() : nullptr;
  auto sort = [this, store, turn = std::move(turn), bytes = std::exchange(filling_, {})]() mutable {
    const auto until_done = std::move(turn);
    key_engine_.VisitOrder(
        [&](const auto& order) { Sort(bytes, layout_.entry_size, Before(order, layout_)); });
    SortedEntries piece(std::move(bytes), layout_.entry_size);
    if (store) piece.Store(storage_);
    return piece;
  };
  sorted_.push_back(std::async(where, std::move(sort)));
}

// This thread sorts the last piece itself, while the others finish theirs.
void IndexSorter::Finish(Taker take) {
  SortPiece(std::launch::deferred);
  if (sorted_.empty()) return;
  sorted_.back().wait();
  std::vector<SortedEntries> pieces;
  for (std::future<SortedEntries>& piece : sorted_) pieces.push_back(piece.get());
  sorted_.clear();
  key_engine_.VisitOrder([&](const auto& order) {
    const Before before(order, layout_);
    Merge(MakeRuns(std::move(pieces), before), before, take);
  });
}

}  // namespace nx
