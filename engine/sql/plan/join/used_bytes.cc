/*
 * Finds the byte ranges of a record that a query reads, and the smallest stride it can at which
 * copies of them interlock without touching. The constructor merges near ranges, then tries
 * strides with Fits until one works; otherwise the full length stays.
 */
#include "engine/sql/plan/join/used_bytes.h"

#include <algorithm>

#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

// Shorter records are copied whole, at their full stride.
constexpr size_t kLeastWide = 128;
// Parts that are so close to each other are copied as one.
constexpr size_t kLeastGap = 16;
constexpr size_t kStrideStep = 8;

}  // namespace

UsedBytes::UsedBytes(const PlanRun& run, const TnxSqlTableProxy& table, size_t more)
    : stride_(table.RecordLength() + more) {
  const size_t length = table.RecordLength();
  if (run.columns == nullptr || length < kLeastWide) {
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
    // Behind a part from 0 to 8, one at offset 20 is merged, as 20 is less than 8 + 16. One at 24
    // begins a new part.
    if (last != nullptr && part.offset < last->offset + last->length + kLeastGap) {
      // A part may end within the last one, for example a null byte that was listed twice.
      last->length = std::max(last->length, part.offset + part.length - last->offset);
    } else {
      parts_.push_back(part);
    }
  }
  size_t bytes = more;
  for (const Part& part : parts_) bytes += part.length;
  // No stride can be smaller than the sum of the bytes. From a sum of 20, it tries 20, 28, 36 and
  // so on.
  for (size_t stride = std::max(bytes, kStrideStep); stride < stride_; stride += kStrideStep) {
    if (!Fits(stride, {length, more})) continue;
    stride_ = stride;
    break;
  }
}

bool UsedBytes::Fits(size_t stride, const Part& behind) const {
  const auto are_apart = [&](const Part& a, const Part& b) {
    // Parts at 0 with 8 bytes and at 100 with 4: a stride of 32 leaves a distance of 4, too little
    // for the first. With 40 it is 20, and both fit. The difference can't be negative, as the
    // parts are sorted.
    const size_t distance = (b.offset - a.offset) % stride;
    return distance >= a.length && stride - distance >= b.length;
  };
  for (auto part = parts_.begin(); part != parts_.end(); ++part) {
    if (!are_apart(*part, behind) || !std::all_of(part + 1, parts_.end(), [&](const Part& one) {
          return are_apart(*part, one);
        }))
      return false;
  }
  return true;
}

}  // namespace nx
