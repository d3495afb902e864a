#include "engine/sql/query/top_rows.h"

#include "engine/sql/result/result_operations.h"

namespace nx {
namespace {

// The result is sorted and cut when it has twice the rows needed and this many more.
constexpr uint64_t kSpareRows = 4096;

}  // namespace

TopRows::TopRows(TnxSqlTableProxy& result, const Ordering& ordering, const RowOrder& order,
                 uint64_t needed)
    : result_(result), ordering_(ordering), order_(order), needed_(needed) {}

bool TopRows::MayTake(const std::byte* record) {
  if (last_.empty()) return needed_ > 0;
  ended_ = ended_ || (sorted_keys_ > 0 && sorted_by_.Compare(record, last_.data()) > 0);
  return !ended_ && order_.Compare(record, last_.data()) < 0;
}

bool TopRows::EndBatch() {
  if (needed_ == 0) return false;
  const bool first_cut = sorted_keys_ > 0 && last_.empty();
  const uint64_t most = first_cut ? needed_ : 2 * needed_ + kSpareRows;
  if (RowStoreOf(result_).Count() < most) return !ended_;
  SortRecords(result_, order_);
  KeepRowRange(result_, 0, needed_);
  RowStore::Reader reader(RowStoreOf(result_));
  const std::byte* record = reader.Row(static_cast<uint32_t>(needed_ - 1));
  last_.assign(record, record + result_.RecordLength());
  if (first_cut) sorted_by_ = ordering_.OrderByFirst(sorted_keys_);
  return !ended_;
}

}  // namespace nx
