/*
 * Sorts a store in one of two ways. If its rows are in memory and the share covers the sort
 * entries, pointers to the rows are sorted and the store is given their new order. Otherwise
 * `WriteRuns` copies the rows into a second store as sorted runs, and `Merge` joins neighbouring
 * runs, pass after pass, until one is left. The caller's store is changed only by the last step of
 * either way, so an exception before that leaves it alone.
 */
#include "engine/storage/rows/sort_engine.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "engine/base/thread/paced_growth.h"
#include "engine/base/thread/thread_context.h"
#include "engine/storage/cache/block_cache.h"
#include "engine/storage/cache/large_vector.h"
#include "engine/storage/cache/memory_share.h"
#include "engine/storage/rows/head_sort.h"

namespace nx {
namespace {

// Each run of a merge has a block in memory.
constexpr size_t kBytesPerRun = 64 << 10;
// Used even if the share is smaller than that. It has to be at least 2, or a pass would not lower
// the number of runs and `Sort` would never end.
constexpr size_t kLeastRuns = 4;
constexpr size_t kMostRuns = 128;
constexpr uint32_t kRowsBetweenChecks = 1024;
// A row takes two entries while the rows are sorted.
constexpr size_t kBytesToSortRow = 2 * sizeof(SortEntry);

void Append(RowStore& to, const std::byte* row) {
  if (to.Count() % kRowsBetweenChecks == 0) CheckThreadTimeout();
  std::memcpy(to.Append(), row, to.RowLength());
}

}  // namespace

void TnxMergeSortEngine::Sort(RowStore& rows) const {
  if (rows.Count() < 2) return;
  MemoryShare share(rows.Cache());
  if (rows.InMemory() && share.Reserve(rows.Count() * kBytesToSortRow)) return SortInPlace(rows);

  const size_t bytes_per_row = rows.RowLength() + kBytesToSortRow;
  const size_t bytes = share.ReserveUpTo(rows.Count() * bytes_per_row);
  // A share of 1 MB merges 16 runs at a time. With the least values, 2000 rows give 1000 runs of
  // two, and passes of four leave 250, 63, 16, 4 and 1.
  const size_t most_runs = std::clamp(bytes / kBytesPerRun, kLeastRuns, kMostRuns);
  const auto run_length = static_cast<uint32_t>(std::max<size_t>(bytes / bytes_per_row, 2));
  RowStore sorted(rows.Cache(), rows.RowLength());
  std::vector<Run> runs = WriteRuns(rows, run_length, sorted);
  while (runs.size() > 1) {
    RowStore merged(rows.Cache(), rows.RowLength());
    std::vector<Run> longer;
    // Only neighbours are merged, and the longer runs keep their sequence. Equal rows depend on
    // this to stay as they came.
    for (size_t i = 0; i < runs.size(); i += most_runs) {
      const auto some = std::span(runs).subspan(i, std::min(most_runs, runs.size() - i));
      longer.push_back(Merge(sorted, some, merged));
    }
    // The bounds in `longer` count rows of `merged`, so store and runs have to change together.
    // The rows of the last pass go away with `merged`.
    sorted.Swap(merged);
    runs = std::move(longer);
  }
  rows.Swap(sorted);
}

void TnxMergeSortEngine::SortInPlace(RowStore& rows) const {
  LargeVector<SortEntry> entries;
  ResizePaced(entries, rows.Count());
  RowStore::Reader reader(rows);
  std::array<const std::byte*, kRowsBetweenChecks> some;
  for (uint32_t done = 0; done < entries.size();) {
    if (done >= kRowsBetweenChecks) CheckThreadTimeout();
    // The pointers are kept beyond the next `Read`, which is why `Sort` comes here only with a
    // store that is in memory.
    for (const std::byte* row : std::span(some).first(reader.Read(done, true, some)))
      entries[done++].row = row;
  }
  SortByHeads(entries, order_);
  LargeVector<const std::byte*> order;
  order.reserve(entries.size());
  TimeoutPace pace;
  for (const SortEntry& entry : entries) {
    pace.Step();
    order.push_back(entry.row);
  }
  rows.Reorder(std::move(order));
}

std::vector<TnxMergeSortEngine::Run> TnxMergeSortEngine::WriteRuns(const RowStore& rows,
                                                                   uint32_t most,
                                                                   RowStore& to) const {
  const size_t length = rows.RowLength();
  // One buffer serves all runs, so the rows of a run must be appended to `to` before the next run
  // is copied over them.
  const auto copies = std::make_unique_for_overwrite<std::byte[]>(most * length);
  LargeVector<SortEntry> room;
  ResizePaced(room, most);
  TimeoutPace pace;
  RowStore::Reader reader(rows);
  std::vector<Run> runs;
  while (to.Count() < rows.Count()) {
    // What is written so far is also the next row to read: ten rows with `most` at 4 give [0, 4),
    // [4, 8) and [8, 10).
    const uint32_t first = to.Count();
    const std::span entries(room.data(), std::min(most, rows.Count() - first));
    for (uint32_t i = 0; i < entries.size(); ++i, pace.Step()) {
      entries[i].row = copies.get() + i * length;
      std::memcpy(copies.get() + i * length, reader.Row(first + i), length);
    }
    SortByHeads(entries, order_);
    for (const SortEntry& entry : entries) Append(to, entry.row);
    runs.push_back({first, to.Count()});
  }
  return runs;
}

// A tournament: each node knows the winner of its two children, so that the next row costs one
// comparison for each level. Among equal rows the earlier run wins.
TnxMergeSortEngine::Run TnxMergeSortEngine::Merge(const RowStore& rows, std::span<const Run> runs,
                                                  RowStore& to) const {
  struct Source {
    RowStore::Reader reader;
    Run rest;
    const std::byte* row = nullptr;  // none behind the end
    void Next() { row = rest.first == rest.end ? nullptr : reader.Row(rest.first++); }
  };
  // Five runs get eight leaves, and the three empty ones have no row from the start. The root is
  // `winners[1]` and the leaves begin at `winners[leaves]`. A single run is leaf and root at once,
  // and nothing is played.
  const size_t leaves = std::bit_ceil(runs.size());
  std::vector<Source> sources;
  std::vector<size_t> winners(2 * leaves);
  for (size_t i = 0; i < leaves; ++i) {
    sources.push_back({RowStore::Reader(rows), i < runs.size() ? runs[i] : Run{0, 0}});
    sources.back().Next();
    winners[leaves + i] = i;
  }
  const auto play = [&](size_t node) {
    const std::byte* earlier = sources[winners[2 * node]].row;
    const std::byte* later = sources[winners[2 * node + 1]].row;
    // The later run must be strictly smaller to win. A source at its end loses to any row, so a
    // root without a row means that all are used up.
    const bool overtakes =
        earlier == nullptr || (later != nullptr && order_.Compare(later, earlier) < 0);
    winners[node] = winners[2 * node + (overtakes ? 1 : 0)];
  };
  for (size_t node = leaves - 1; node > 0; --node) play(node);

  const uint32_t first = to.Count();
  for (size_t winner = winners[1]; sources[winner].row != nullptr; winner = winners[1]) {
    Append(to, sources[winner].row);
    sources[winner].Next();
    // Only the nodes above the winner's leaf can change: with eight leaves, source 5 replays nodes
    // 6, 3 and 1.
    for (size_t node = (leaves + winner) / 2; node > 0; node /= 2) play(node);
  }
  return {first, to.Count()};
}

}  // namespace nx
