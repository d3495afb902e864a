#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "engine/sql/expression/aggregate.h"
#include "engine/sql/value/value_order.h"

namespace nx {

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
};

// Without groups. Integers, money and decimals are summed exactly; MIN and MAX go by the order.
std::unique_ptr<TAggCounter> MakeAggCounter(TnxSqlAggregate::Kind kind, bool distinct,
                                            TnxFieldType argument, ValueOrder order);

// The same counter, which throws once the values that it was given since it last had no groups take
// more than `most_bytes`. Whoever keeps them needs `bytes_per_value` beside their characters.
std::unique_ptr<TAggCounter> WithMemoryLimit(std::unique_ptr<TAggCounter> counter,
                                             size_t bytes_per_value, size_t most_bytes);

}  // namespace nx
