#pragma once

#include <atomic>

namespace nx {

// A fence between a store and a load, for two sides of which one comes often and the other hardly
// ever. Where each side stores, passes its fence and then loads what the other one stores, at least
// one of them sees the other's store. Any thread may call.
class UnevenFence {
 public:
  UnevenFence();

  // Costs nothing where the system can do the work in Rare.
  void Frequent() const {
    by_system_ ? std::atomic_signal_fence(std::memory_order_seq_cst) : Full();
  }
  // Interrupts the other threads of the process, and may take some milliseconds.
  void Rare() const;

 private:
  static void Full();

  const bool by_system_;
};

}  // namespace nx
