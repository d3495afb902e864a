#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "engine/base/function_ref.h"
#include "engine/sql/plan/access/plan_run.h"

namespace nx {

// Makes the batches of a join: rows of an outer batch, each together with a row of one more table,
// or of several that were joined before. An outer join also keeps the rows without a partner.
//
// The first batch has one row and each further one up to four times as many, so that whoever needs
// few rows doesn't pay for many. Keeps its memory from one run to the next.
class Combinations {
 public:
  explicit Combinations(std::vector<TnxSqlTableProxy*> inner, bool keeps_unmatched = false)
      : inner_(std::move(inner)), keeps_unmatched_(keeps_unmatched) {}

  // Called before the first Join of a run.
  void Begin(const PlanRun& run);

  // Calls `add`, and hands the combinations that it adds to `next`, in the same order. Returns
  // false as soon as one of the two does. When `add` throws, `next` first gets the combinations
  // made before. If they are enough for it, the error is dropped.
  bool Join(const RowBatch& outer, RowSink next, FunctionRef<bool()> add);

  // `add` calls these. They return false when `next` has enough. If the outer tables stood on
  // `outer_row` before, they do so afterwards.

  // The row with this number in arrays that have all inner tables and last until Join ends.
  bool Add(RowNumber outer_row, std::span<const RowBatch::Source> kept, uint32_t number) {
    for (size_t table = 0; table < kept.size(); ++table) {
      records_[table * capacity_ + count_] = kept[table].records[number];
      refs_[table * capacity_ + count_] = kept[table].refs[number];
    }
    outer_rows_[count_] = outer_row;
    matched_ = true;
    return ++count_ < capacity_ || Flush();
  }
  // For a single inner table, whose record may go away afterwards.
  bool AddCopy(RowNumber outer_row, const std::byte* record, RefNr ref);
  // Called behind the partners of each outer row. If there were none, an outer join adds the null
  // row of its single inner table.
  bool EndRow(RowNumber outer_row) {
    if (!keeps_unmatched_) return true;
    const bool wants_more = matched_ || AddUnmatched(outer_row);
    matched_ = false;
    return wants_more;
  }

 private:
  bool AddUnmatched(RowNumber outer_row);
  bool Flush();
  void MakeRoom();

  const std::vector<TnxSqlTableProxy*> inner_;
  const bool keeps_unmatched_;
  bool matched_ = false;  // the present outer row has a partner
  const RowBatch* outer_ = nullptr;
  const RowSink* next_ = nullptr;
  uint32_t count_ = 0;
  uint32_t capacity_ = 1;
  uint32_t most_ = 1;
  std::vector<RowNumber> outer_rows_;
  // `capacity_` for each table: the inner ones, then the outer ones.
  std::vector<const std::byte*> records_;
  std::vector<RefNr> refs_;
  std::vector<RowBatch::Source> sources_;
  std::vector<std::byte> copies_;
};

}  // namespace nx
