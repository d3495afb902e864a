#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <utility>

namespace nx {

// Hands items from any threads to any others, in the order in which they came.
template <typename T>
class TnxThreadSafeQueue {
 public:
  using Ticket = uint64_t;  // never 0

  Ticket Enqueue(T item) {
    const std::lock_guard lock(mutex_);
    items_.emplace(++last_, std::move(item));
    changed_.notify_one();
    return last_;
  }

  // Waits for an item, for so many milliseconds at most. Nothing once the queue is terminated.
  std::optional<T> Dequeue(std::optional<uint32_t> milliseconds = std::nullopt) {
    std::unique_lock lock(mutex_);
    Wait(lock, milliseconds, [this] { return terminated_ || !items_.empty(); });
    if (terminated_ || items_.empty()) return std::nullopt;
    return std::move(items_.extract(items_.begin()).mapped());
  }

  // Forgets an item that nobody has taken yet.
  void Remove(Ticket ticket) {
    typename std::map<Ticket, T>::node_type removed;  // destroyed after the lock is released
    const std::lock_guard lock(mutex_);
    removed = items_.extract(ticket);
  }

  // Ends all waits, now and later.
  void Terminate() {
    const std::lock_guard lock(mutex_);
    terminated_ = true;
    changed_.notify_all();
  }
  // False when the time has passed without that.
  bool WaitForTermination(uint32_t milliseconds) {
    std::unique_lock lock(mutex_);
    Wait(lock, milliseconds, [this] { return terminated_; });
    return terminated_;
  }

 private:
  template <typename Condition>
  void Wait(std::unique_lock<std::mutex>& lock, std::optional<uint32_t> milliseconds,
            Condition condition) {
    if (milliseconds) {
      changed_.wait_for(lock, std::chrono::milliseconds(*milliseconds), condition);
    } else {
      changed_.wait(lock, condition);
    }
  }

  std::mutex mutex_;  // guards what follows
  std::condition_variable changed_;
  std::map<Ticket, T> items_;
  Ticket last_ = 0;
  bool terminated_ = false;
};

}  // namespace nx
