/*
 * Sorts entries in two stages. Room and SortPiece cut the incoming entries into pieces and have
 * each sorted by an asynchronous task; Finish waits for them, chains pieces that don't overlap
 * into runs and merges the runs. With entries that arrive in order, one run is left and the merge
 * just passes it through.
 */
#include "engine/storage/index_sorter.h"

#include <algorithm>
#include <cstring>
#include <deque>
#include <utility>

namespace nx {
namespace {

using Piece = std::vector<std::byte>;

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

// Moves pointers while sorting and copies each entry once at the end; a piece already in order is
// returned uncopied.
template <typename Before>
Piece Sort(Piece piece, size_t entry_size, const Before& before) {
  std::vector<const std::byte*> entries(piece.size() / entry_size);
  for (size_t i = 0; i < entries.size(); ++i) entries[i] = piece.data() + i * entry_size;
  if (std::is_sorted(entries.begin(), entries.end(), before)) return piece;
  std::sort(entries.begin(), entries.end(), before);
  Piece sorted(piece.size());
  std::byte* to = sorted.data();
  for (const std::byte* entry : entries) {
    std::memcpy(to, entry, entry_size);
    to += entry_size;
  }
  return sorted;
}

// Sorted pieces, none of which begins before the end of the one in front of it.
class Run {
 public:
  Run(Piece piece, size_t entry_size) : entry_size_(entry_size) { Append(std::move(piece)); }

  void Append(Piece piece) { pieces_.push_back(std::move(piece)); }
  [[nodiscard]] const std::byte* Last() const {
    return pieces_.back().data() + pieces_.back().size() - entry_size_;
  }

  // Null at the end.
  [[nodiscard]] const std::byte* Head() const {
    return pieces_.empty() ? nullptr : pieces_.front().data() + position_;
  }
  void Next() {
    position_ += entry_size_;
    if (position_ < pieces_.front().size()) return;
    pieces_.pop_front();
    position_ = 0;
  }

 private:
  size_t entry_size_;
  std::deque<Piece> pieces_;
  size_t position_ = 0;  // in the first piece
};

// Pieces that came in order need no merging.
template <typename Before>
std::vector<Run> MakeRuns(std::vector<Piece> pieces, size_t entry_size, const Before& before) {
  std::sort(pieces.begin(), pieces.end(),
            [&](const Piece& a, const Piece& b) { return before(a.data(), b.data()); });
  std::vector<Run> runs;
  for (Piece& piece : pieces) {
    // For pieces 1-5, 3-9 and 6-8, the second begins before 5 and opens a run of its own, while
    // the third goes behind 5: two runs to merge instead of three.
    const auto run = std::find_if(runs.begin(), runs.end(),
                                  [&](const Run& r) { return !before(piece.data(), r.Last()); });
    if (run == runs.end()) {
      runs.emplace_back(std::move(piece), entry_size);
    } else {
      run->Append(std::move(piece));
    }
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
  // Backwards, so that both players of a match are known. A single run already stands at place 1
  // and plays none.
  for (size_t place = runs.size() - 1; place > 0; --place) play(place);
  for (Run* winner = places[1]; winner->Head() != nullptr; winner = places[1]) {
    // The entry must be used within the call, since Next may free its piece.
    take(winner->Head());
    winner->Next();
    // With 3 runs, run 1 stands at place 4, so the matches at 2 and 1 are replayed.
    const size_t start = runs.size() + static_cast<size_t>(winner - runs.data());
    for (size_t place = start / 2; place > 0; place /= 2) play(place);
  }
}

}  // namespace

std::byte* IndexSorter::Room() {
  // Also true on the first call, when filling_ is empty and SortPiece has nothing to do.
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
  // The task owns its piece but reads layout_ through this, so the sorter must stay where it is. A
  // future of std::async waits in its destructor, and sorted_ is the last member, so the tasks are
  // done before layout_ goes.
  sorted_.push_back(
      std::async(std::launch::async, [this, piece = std::exchange(filling_, {})]() mutable {
        return key_engine_.VisitOrder([&](const auto& order) {
          return Sort(std::move(piece), layout_.entry_size, Before(order, layout_));
        });
      }));
}

void IndexSorter::Finish(Taker take) {
  SortPiece();
  if (sorted_.empty()) return;
  std::vector<Piece> pieces;
  for (std::future<Piece>& piece : sorted_) pieces.push_back(piece.get());
  key_engine_.VisitOrder([&](const auto& order) {
    const Before before(order, layout_);
    Merge(MakeRuns(std::move(pieces), layout_.entry_size, before), before, take);
  });
}

}  // namespace nx
