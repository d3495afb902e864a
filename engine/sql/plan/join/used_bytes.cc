#include "engine/sql/plan/join/used_bytes.h"

#include <algorithm>

#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

// Parts that are so close to each other are copied as one.
constexpr size_t kLeastGap = 64;

}  // namespace

UsedBytes::UsedBytes(const PlanRun& run, const TnxSqlTableProxy& table) {
  const size_t length = table.RecordLength();
  if (run.columns == nullptr || length <= 2 * kLeastGap) {
    parts_ = {{0, length}};
    return;
  }
  std::vector<Part> used;
  for (const TnxSqlFieldProxy* column : *run.columns) {
    if (&column->Table() != &table) continue;
    const FieldSlot& slot = column->Slot();
    used.push_back({slot.offset, slot.shape.length});
    used.push_back({slot.null_byte, 1});
  }
  std::ranges::sort(used, {}, &Part::offset);
  for (const Part& part : used) {
    Part* const last = parts_.empty() ? nullptr : &parts_.back();
    if (last != nullptr && part.offset < last->offset + last->length + kLeastGap) {
      last->length = std::max(last->length, part.offset + part.length - last->offset);
    } else {
      parts_.push_back(part);
    }
  }
}

}  // namespace nx
