#pragma once

#include <array>
#include <atomic>
#include <bit>
#include <cstddef>
#include <cstdint>

namespace nx {

// One T for each thread that shows others what it does.
//
// Threads take one and give it back when they end, and nobody waits. Whoever looks at all visits
// only those that are taken: threads that have ended cost next to nothing. A T is used again and
// never freed. Any thread may call.
template <typename T>
class ThreadSlots {
 public:
  constexpr ThreadSlots() = default;
  ThreadSlots(const ThreadSlots&) = delete;
  ThreadSlots& operator=(const ThreadSlots&) = delete;

  // As its last thread has left it. A walk that doesn't meet it yet has begun before, so all that
  // was stored before that walk is seen by what the caller loads afterwards.
  T& Take() {
    for (Chunk* chunk = first_; chunk != nullptr; chunk = chunk->next) {
      for (uint64_t taken = chunk->taken; taken != ~uint64_t{0};) {
        const int free = std::countr_one(taken);
        if (chunk->taken.compare_exchange_weak(taken, taken | uint64_t{1} << free))
          return chunk->slots[free];
      }
    }
    auto* const chunk = new Chunk;
    chunk->next = first_;
    while (!first_.compare_exchange_weak(chunk->next, chunk)) {
    }
    return chunk->slots[0];
  }

  void GiveBack(const T& slot) {
    for (Chunk* chunk = first_; chunk != nullptr; chunk = chunk->next)
      for (size_t i = 0; i < kSlots; ++i)
        if (&chunk->slots[i] == &slot) chunk->taken &= ~(uint64_t{1} << i);
  }

  // Visits the slots of all running threads that have taken one.
  template <typename Visit>
  void ForEachTaken(Visit visit) const {
    for (const Chunk* chunk = first_; chunk != nullptr; chunk = chunk->next)
      for (uint64_t left = chunk->taken; left != 0; left &= left - 1)
        visit(chunk->slots[std::countr_zero(left)]);
  }
  // Also visits the slots of threads that have ended.
  template <typename Visit>
  void ForEach(Visit visit) const {
    for (const Chunk* chunk = first_; chunk != nullptr; chunk = chunk->next)
      for (const T& slot : chunk->slots) visit(slot);
  }

 private:
  static constexpr size_t kSlots = 64;

  struct Chunk {
    std::atomic<uint64_t> taken = 1;  // a bit for each slot; its maker takes the first
    Chunk* next = nullptr;
    std::array<T, kSlots> slots{};
  };

  std::atomic<Chunk*> first_ = nullptr;
};

}  // namespace nx
