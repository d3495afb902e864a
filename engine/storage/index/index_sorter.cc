#include "engine/storage/index/index_sorter.h"

#include <algorithm>
#include <cstring>
#include <deque>
#include <utility>

namespace nx {
namespace {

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

std::byte* IndexSorter::Room() {
  if (filled_ + layout_.entry_size > filling_.size()) {
    SortPiece();
    filling_.resize(kPieceSize);
  }
  return filling_.data() + filled_;
}

void IndexSorter::SortPiece() {
  if (filled_ == 0) return;
  filling_.resize(filled_);
  filled_ = 0;
  const bool store =
      sorted_.size() >= kPiecesInMemory && storage_.HasSpaceFor(TnxBlockSize::nxbs64k);
  auto sort = [this, store, bytes = std::exchange(filling_, {})]() mutable {
    key_engine_.VisitOrder(
        [&](const auto& order) { Sort(bytes, layout_.entry_size, Before(order, layout_)); });
    SortedEntries piece(std::move(bytes), layout_.entry_size);
    if (store) piece.Store(storage_);
    return piece;
  };
  sorted_.push_back(std::async(std::launch::async, std::move(sort)));
}

void IndexSorter::Finish(Taker take) {
  SortPiece();
  if (sorted_.empty()) return;
  std::vector<SortedEntries> pieces;
  for (std::future<SortedEntries>& piece : sorted_) pieces.push_back(piece.get());
  sorted_.clear();
  key_engine_.VisitOrder([&](const auto& order) {
    const Before before(order, layout_);
    Merge(MakeRuns(std::move(pieces), before), before, take);
  });
}

}  // namespace nx
