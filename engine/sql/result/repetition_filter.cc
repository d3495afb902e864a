#include "engine/sql/result/repetition_filter.h"

#include <algorithm>
#include <utility>

#include "engine/sql/table/field_proxy.h"

namespace nx {
namespace {

// The filter gives up when its table has grown to this size. Then most rows are different, and a
// larger table would be slow itself.
constexpr size_t kMostBytes = 16 << 20;

}  // namespace

RepetitionFilter::RepetitionFilter(BlockCache& cache, std::vector<TnxSqlFieldProxy*> columns)
    : columns_(std::move(columns)), share_(cache) {
  const auto is_stored = [](const TnxSqlFieldProxy* column) { return column && !column->IsBlob(); };
  if (std::ranges::all_of(columns_, is_stored)) numbers_.emplace(columns_);
}

RowSet RepetitionFilter::Pass(const RowBatch& batch, RowSet rows,
                              std::span<RowNumber, kMostRows> room) {
  if (!numbers_) return rows;
  std::array<uint32_t, kMostRows> numbers;
  rows = numbers_->Assign(batch, rows, numbers, room);
  if (numbers_->Memory() > kMostBytes || !share_.Reserve(numbers_->Memory())) {
    numbers_.reset();
    share_.Release();
  }
  return rows;
}

}  // namespace nx
