#pragma once

#include <atomic>
#include <cstdint>
#include <span>

#include "engine/base/thread/thread_slots.h"

namespace nx {

// Keeps the committed rows of a table still while single rows are read outside transactions.
//
// A reader marks its own thread and looks whether the gate is closed, so readers share nothing that
// changes. A commit closes the gates of all its tables and waits for the marks to go, which isn't
// long: inside a gate nobody waits for anything but the disk.
class ContentGate {
 public:
  // The gate that the calling thread is in; it can be in one only.
  static const ContentGate* Entered() {
    return Reader::current == nullptr ? nullptr
                                      : Reader::current->gate.load(std::memory_order_relaxed);
  }

  // A reader publishes its mark before it checks the gate. A commit closes the gate before it
  // checks the marks. Both are sequentially consistent, so at least one side sees the other.
  void Enter() const {
    if (Reader::current == nullptr) Reader::Register();
    Reader::current->gate = this;
    if (Closed()) WaitOutside();
  }
  static void Leave() { Reader::current->gate.store(nullptr, std::memory_order_release); }

  [[nodiscard]] bool Closed() const { return closed_ != 0; }

  // While such an object exists, nobody is inside these gates. Only the session that may change a
  // table closes the table's gate.
  class Closing {
   public:
    explicit Closing(std::span<ContentGate* const> gates) noexcept;
    ~Closing();
    Closing(const Closing&) = delete;
    Closing& operator=(const Closing&) = delete;

   private:
    const std::span<ContentGate* const> gates_;
  };

 private:
  // Each thread that reads tables has one.
  struct alignas(64) Reader {
    std::atomic<const ContentGate*> gate = nullptr;

    static constinit thread_local Reader* current;
    static void Register();
  };
  static constinit ThreadSlots<Reader> readers_;

  void WaitOutside() const;

  alignas(64) std::atomic<int32_t> closed_ = 0;
};

}  // namespace nx
