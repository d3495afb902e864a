#pragma once

#include <algorithm>
#include <cstddef>
#include <iterator>

#include "engine/base/thread/thread_context.h"

namespace nx {

// A vector of millions of items takes a good part of a second to grow, most of it for the first
// touch of its memory. These do it in steps and look at the thread's deadline in between. When that
// ends them, items may have been moved from.

template <typename Vector>
inline constexpr size_t kItemsPerStep = (256 << 10) / sizeof(typename Vector::value_type);

// Makes room for `count` items. If the vector has to grow, its capacity is at least doubled.
template <typename Vector>
void ReservePaced(Vector& items, size_t count) {
  if (count <= items.capacity()) return;
  Vector larger;
  larger.reserve(std::max(count, 2 * items.capacity()));
  for (auto next = items.begin(); next != items.end();) {
    if (!larger.empty()) CheckThreadTimeout();
    const auto end = next + std::min<ptrdiff_t>(items.end() - next, kItemsPerStep<Vector>);
    larger.insert(larger.end(), std::move_iterator(next), std::move_iterator(end));
    next = end;
  }
  items.swap(larger);
}

template <typename Vector>
void ResizePaced(Vector& items, size_t count) {
  ReservePaced(items, count);
  for (; items.size() + kItemsPerStep<Vector> < count; CheckThreadTimeout())
    items.resize(items.size() + kItemsPerStep<Vector>);
  items.resize(count);
}

}  // namespace nx
