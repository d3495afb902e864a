#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "engine/sql/expression/aggregate.h"
#include "engine/sql/value/value_order.h"

namespace nx {

class BlockCache;

// What an aggregate knows about the groups of one run. Owned by the aggregate.
class TAggCounter {
 public:
  virtual ~TAggCounter() = default;

  // Groups that are added have no values; those behind the count are forgotten.
  virtual void SetGroupCount(size_t count) = 0;
  // None of these rows is NULL. `groups` is found by the row's number; null stands for group 0.
  virtual void Add(const Values& values, RowSet rows, const uint32_t* groups) = 0;
  // Throws when a sum doesn't fit its type.
  virtual Variant Result(uint32_t group) = 0;
  // About how many bytes the groups take. Whoever passes `groups` keeps that within bounds; for
  // the values of a single group the counter does so itself, and may throw.
  [[nodiscard]] virtual uint64_t Memory() const = 0;
};

// Without groups. Integers, money and decimals are summed exactly; MIN and MAX go by the order.
// Only MED and LIST need the cache.
std::unique_ptr<TAggCounter> MakeAggCounter(TnxSqlAggregate::Kind kind, bool distinct,
                                            TnxFieldType argument, ValueOrder order,
                                            BlockCache* cache);

}  // namespace nx
