#pragma once

#include <cstddef>
#include <cstring>
#include <vector>

#include "engine/sql/plan/access/plan_run.h"

namespace nx {

// The parts of a table's records that a query reads. A join that keeps rows copies only these:
//
//   SELECT p.name FROM pupils p JOIN marks m ON m.pupil = p.id
//
// needs two short columns of a pupil, though the record also has room for addresses and remarks.
//
// The copies stand where the whole records would have their columns. But they overlap, so that
// they take little more memory than the parts: each begins Stride() bytes behind the one before,
// and its parts lie in the gaps between those of the others.
//
//   first copy    id........name..
//   second copy        id........name..
//   third copy              id........name..
class UsedBytes {
 public:
  // Behind each record there are `more` bytes, which are used too.
  UsedBytes(const PlanRun& run, const TnxSqlTableProxy& table, size_t more);

  [[nodiscard]] size_t Stride() const { return stride_; }
  // Leaves the other bytes of the copy as they are.
  void Copy(const std::byte* record, std::byte* copy) const {
    for (const auto& [offset, length] : parts_) std::memcpy(copy + offset, record + offset, length);
  }

 private:
  struct Part {
    size_t offset;
    size_t length;
  };

  // True if no part of one copy would lie on a part of another.
  [[nodiscard]] bool Fits(size_t stride, const Part& behind) const;

  std::vector<Part> parts_;  // of the record, in their order
  size_t stride_;
};

}  // namespace nx
