#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <ranges>
#include <span>
#include <vector>

#include "engine/sql/plan/access/join_key.h"
#include "engine/sql/plan/access/row_request.h"
#include "engine/sql/plan/join/combinations.h"
#include "engine/sql/plan/join/spilled_rows.h"
#include "engine/sql/plan/join/used_bytes.h"
#include "engine/storage/cache/large_vector.h"
#include "engine/storage/cache/memory_share.h"

namespace nx {

class RowOrder;

// For each row of a batch, by its number.
using FoundRows = std::array<bool, kMostRows>;

// Copies of rows, in memory and in the order in which they came, for a join that reads them many
// times. Each is a row of one table, or a combination of rows of several. If there is a key, a hash
// table finds the partners of a row among them. They have only the columns that the run reads.
//
// After AddOrSpill they may be in the temporary storage. Then InMemory is false, and Rows, Show and
// MeanPartners can't be used. The same holds for rows with several keys.
class BufferedRows {
 public:
  using Order = SpilledRows::Order;

  // There may be no key. The columns of a key belong to one of the tables. With several keys, for
  // "b.x = a.x OR b.y = a.y", partners are equal in one of them; `fits` must test all factors then.
  // Keys and tables must outlive this object.
  BufferedRows(const PlanRun& run, const std::vector<TnxSqlTableProxy*>& tables,
               std::span<const JoinKey> keys, Order order = Order::kAsAdded);

  // Adds none and returns false when there isn't enough memory for the rows and their part of the
  // hash table.
  [[nodiscard]] bool Add(const RowBatch& batch, RowSet rows);
  // Goes on in the temporary storage when there isn't enough memory. For one table only.
  void AddOrSpill(const RowBatch& batch, RowSet rows);
  // Called after the last row was added. Equal rows stay as they came. For one table only.
  void Sort(const RowOrder& order);
  // Called last, if there is a key. Does nothing if there is a hash table already.
  void BuildHashTable();
  // How many rows share the key of a row, itself included. The average of a sample of rows.
  [[nodiscard]] uint32_t MeanPartners() const;

  [[nodiscard]] std::vector<TnxSqlTableProxy*> Tables() const;
  [[nodiscard]] uint32_t Count() const { return count_; }
  [[nodiscard]] bool InMemory() const { return spilled_ == nullptr; }
  // One row of a single table. Unless the rows are in memory, good until another one is read.
  [[nodiscard]] RowBatch::Source Row(uint32_t number) const {
    if (spilled_) return spilled_->Row(number);
    const auto& [table, records, refs] = sources_.front();
    return {table, records + number, refs + number};
  }
  // All rows, one behind the other, for each table.
  [[nodiscard]] std::span<const RowBatch::Source> Rows() const { return sources_; }
  // Gives `count` rows to `take`, from this one on.
  bool Show(uint32_t first, uint32_t count, RowSink take) const;
  // All rows, in batches, until `take` says false.
  bool Scan(RowSink take);

  // Adds the rows to `joined` in their order, each with every kept row that has an equal key and
  // for which `fits(row, number)` is true. Returns false when `joined` has enough.
  template <typename Fits>
  bool AddPartners(const RowBatch& batch, RowSet rows, Combinations& joined, Fits fits) {
    if (spilled_) return spilled_->AddPartners(batch, rows, joined, fits);
    const auto add = [&](RowNumber row, uint32_t number) {
      return !fits(row, number) || joined.Add(row, sources_, number);
    };
    Firsts firsts;
    FindFirsts(batch, rows, firsts);
    return std::ranges::all_of(rows, [&](RowNumber row) {
      return ProbeFrom(firsts[row], batch, row, add) && joined.EndRow(row);
    });
  }

  // Tells for each row whether `fits(row, number)` is true for some kept row with an equal key.
  template <typename Fits>
  void FindAny(const RowBatch& batch, RowSet rows, Fits fits, FoundRows& found) const {
    if (spilled_) return spilled_->FindAny(batch, rows, fits, found);
    Firsts firsts;
    FindFirsts(batch, rows, firsts);
    const auto differs = [&](RowNumber row, uint32_t number) { return !fits(row, number); };
    for (const RowNumber row : rows) found[row] = !ProbeFrom(firsts[row], batch, row, differs);
  }

 private:
  static constexpr uint32_t kNone = UINT32_MAX;
  static constexpr uint32_t kEach = kNone - 1;  // the row may have any key
  using Firsts = std::array<uint32_t, kMostRows>;
  struct GiveBack {
    size_t size = 0;
    void operator()(std::byte* memory) const noexcept { GiveBackLargeMemory(memory, size); }
  };
  using Piece = std::unique_ptr<std::byte[], GiveBack>;
  struct Column {
    TnxSqlTableProxy* table;
    UsedBytes used;
    MutableBytes room = {};  // in one of the pieces
    LargeVector<const std::byte*> records = {};
    LargeVector<RefNr> refs = {};
  };
  struct Slot {
    uint64_t hash = 0;
    uint32_t first = kNone;
    uint32_t last = kNone;
  };

  void Spill();
  // Memory for one more row.
  std::byte* TakeRoom(Column& column);
  // Gives the rows with one hash, from the given one on, among those that may have any key.
  template <typename Partner>
  bool ProbeFrom(uint32_t number, const RowBatch& batch, RowNumber row, Partner& partner) const {
    const JoinKey& key = keys_.front();
    const bool hash_decides = key.HashDecides();
    const auto goes_on = [&](uint32_t one) {
      return (!hash_decides && !key.Equal(key_records_[one], batch, row)) || partner(row, one);
    };
    if (number == kEach) return std::ranges::all_of(std::views::iota(0U, count_), goes_on);
    for (uint32_t any = any_key_; number != any;) {
      uint32_t& next = number < any ? number : any;
      if (!goes_on(next)) return false;
      next = next_[next];
    }
    return true;
  }
  // The slot with this hash, or the free slot for it.
  [[nodiscard]] size_t Find(uint64_t hash) const;
  void Link(uint32_t number, uint64_t hash);
  void FindFirsts(const RowBatch& batch, RowSet rows, Firsts& firsts) const;

  const std::span<const JoinKey> keys_;
  const Order order_;
  MemoryShare share_;
  std::vector<Piece> pieces_;  // each record with its number behind it
  uint32_t count_ = 0;
  std::vector<Column> columns_;                    // one for each table
  std::vector<RowBatch::Source> sources_;          // the same
  const std::byte* const* key_records_ = nullptr;  // of the table that has the key
  LargeVector<Slot> slots_;                        // a power of two of them, at most half in use
  int shift_ = 0;               // shifts a hash so that the number of its slot is left
  LargeVector<uint32_t> next_;  // for each row, the next one with the same hash
  uint32_t any_key_ = kNone;    // the first row that may have any key
  // Has all rows if there are several keys, or once they don't fit into memory.
  std::unique_ptr<SpilledRows> spilled_;
};

// Owns rows that a plan keeps for later runs of a subquery. They are freed at the latest when the
// statement ends, though the plan may live on.
class RowsOfStatement {
 public:
  RowsOfStatement() = default;
  ~RowsOfStatement() { Forget(); }
  RowsOfStatement(const RowsOfStatement&) = delete;
  RowsOfStatement& operator=(const RowsOfStatement&) = delete;

  // Begins with no rows. The result lives until Forget, Begin or the end of the statement.
  BufferedRows& Begin(const PlanRun& run, TnxSqlTableProxy& table, std::span<const JoinKey> keys);
  void Forget();

 private:
  std::weak_ptr<std::optional<BufferedRows>> rows_;  // the context has them
};

}  // namespace nx
