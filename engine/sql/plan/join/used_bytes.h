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
class UsedBytes {
 public:
  UsedBytes(const PlanRun& run, const TnxSqlTableProxy& table);

  // Leaves the other bytes of the copy as they are.
  void Copy(const std::byte* record, std::byte* copy) const {
    for (const auto& [offset, length] : parts_) std::memcpy(copy + offset, record + offset, length);
  }

 private:
  struct Part {
    size_t offset;
    size_t length;
  };

  std::vector<Part> parts_;  // in their order
};

}  // namespace nx
