#include "engine/server/table/content_gate.h"

#include <algorithm>
#include <chrono>
#include <thread>
#include <utility>

namespace nx {
namespace {

// How often a thread checks the other side before it sleeps. Reading a row, or making a commit
// visible, usually takes less time than that.
constexpr int kEagerLooks = 2000;

// After that, the other side has lost its processor or waits for the disk.
constexpr std::chrono::microseconds kPause{20};

}  // namespace

constinit thread_local ContentGate::Reader* ContentGate::Reader::current = nullptr;
constinit ThreadSlots<ContentGate::Reader> ContentGate::readers_;

void ContentGate::Reader::Register() {
  struct GiveBack {
    ~GiveBack() { readers_.GiveBack(*std::exchange(current, nullptr)); }
  };
  current = &readers_.Take();
  thread_local const GiveBack at_the_threads_end;
}

void ContentGate::WaitOutside() const {
  do {
    Leave();
    for (int looks = 0; looks < kEagerLooks && closed_ != 0;) ++looks;
    closed_.wait(1);
    Reader::current->gate = this;
  } while (closed_ != 0);
}

ContentGate::Closing::Closing(std::span<ContentGate* const> gates) noexcept : gates_(gates) {
  for (ContentGate* const gate : gates_) gate->closed_ = 1;
  readers_.ForEachTaken([this](const Reader& reader) {
    for (int looks = 0; std::ranges::find(gates_, reader.gate.load()) != gates_.end(); ++looks)
      if (looks >= kEagerLooks) std::this_thread::sleep_for(kPause);
  });
}

ContentGate::Closing::~Closing() {
  for (ContentGate* const gate : gates_) {
    gate->closed_ = 0;
    gate->closed_.notify_all();
  }
}

}  // namespace nx
