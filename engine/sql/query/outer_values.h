#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "engine/sql/table/field_proxy.h"
#include "engine/storage/cache/large_vector.h"
#include "engine/storage/cache/memory_share.h"

namespace nx {

class TnxSqlContext;

// The values that a correlated query takes from the rows around it. As long as they stay the same,
// so does its result. In this example, "c" is read once for each row of "a", and not for each row
// of "b":
//
//   SELECT ... FROM a WHERE EXISTS
//     (SELECT * FROM b WHERE b.x = a.x AND b.y > (SELECT AVG(y) FROM c WHERE c.z = a.z))
class OuterValues {
 public:
  using Columns = std::span<const TnxSqlFieldProxy* const>;

  // Reads the present values of the columns. Returns false if no result that was found before is
  // still valid, because another run has begun or this thread has changed a table.
  bool Read(const TnxSqlContext& context, Columns columns);
  // True if a result of the last call is still valid, and the columns have the same values as then.
  [[nodiscard]] bool AreSame(const TnxSqlContext& context, Columns columns);

  // Each value has a byte before it that tells whether it is NULL.
  [[nodiscard]] const std::vector<std::byte>& Now() const { return now_; }

 private:
  uint64_t run_ = 0;
  uint64_t own_changes_ = 0;
  std::vector<std::byte> now_;
  std::vector<std::byte> before_;
};

// What a subquery has found in this run for the outer values that it has met, as in
//
//   SELECT ... FROM pupils p WHERE born = (SELECT MIN(born) FROM pupils WHERE class = p.class)
class KnownResults {
 public:
  // Null when the result for the present values isn't known.
  [[nodiscard]] const Variant* Find(TnxSqlContext& context, OuterValues::Columns columns);
  // The result for the values of the last Find.
  void Add(const Variant& result);

 private:
  struct Slot {
    uint64_t era = 0;
    std::vector<std::byte> values;
    Variant result;
  };
  struct Slots {
    explicit Slots(BlockCache& cache) : share(cache) {}

    MemoryShare share;
    uint64_t bytes = 0;       // of the content
    LargeVector<Slot> slots;  // a power of two of them, found by a hash of the values
  };

  void Grow(TnxSqlContext& context);
  [[nodiscard]] Slot& SlotOfValues() const;

  OuterValues values_;
  uint64_t era_ = 1;  // results of earlier eras are out of date
  uint64_t misses_ = 0;
  std::weak_ptr<Slots> kept_;  // the context has them until the run ends
  Slots* known_ = nullptr;     // the same
};

}  // namespace nx
