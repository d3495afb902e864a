#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <mutex>

#include "engine/base/thread/thread_context.h"

namespace nx {

// What one transport has sent and received. Any thread may call.
class TransportStatistics {
 public:
  struct Figures {
    uint64_t messages = 0;
    uint64_t bytes = 0;               // as they travelled
    uint64_t uncompressed_bytes = 0;  // 0 where nothing was compressed: the same as `bytes`
  };

  void CountSent(uint64_t bytes, uint64_t uncompressed) { sent_.Count(bytes, uncompressed); }
  void CountReceived(uint64_t bytes, uint64_t uncompressed) {
    received_.Count(bytes, uncompressed);
  }
  [[nodiscard]] Figures Sent() const { return sent_.Read(); }
  [[nodiscard]] Figures Received() const { return received_.Read(); }
  void Clear();

 private:
  struct alignas(64) Direction {
    void Count(uint64_t count, uint64_t uncompressed);
    [[nodiscard]] Figures Read() const;
    std::atomic<uint64_t> messages = 0;
    std::atomic<uint64_t> bytes = 0;
    std::atomic<uint64_t> uncompressed_bytes = 0;
  };
  Direction sent_;
  Direction received_;
};

// How long a message of so many bytes would take on a slower line. Any thread may call.
class TransportThrottle {
 public:
  // Bytes each second in either direction; 0 for no delay at all, whatever the latency.
  void SetMaxBytesPerSecond(uint32_t bytes) { max_bytes_per_second_ = bytes; }
  [[nodiscard]] uint32_t MaxBytesPerSecond() const { return max_bytes_per_second_; }
  // For the way there and back, in milliseconds.
  void SetPingTime(uint32_t milliseconds) { ping_time_ = milliseconds; }
  [[nodiscard]] uint32_t PingTime() const { return ping_time_; }

  // Milliseconds for the next message of one direction.
  uint64_t DelayFor(uint64_t bytes, Ticks now);

 private:
  std::atomic<uint32_t> max_bytes_per_second_ = 0;
  std::atomic<uint32_t> ping_time_ = 0;

  std::mutex mutex_;  // guards what follows
  Ticks second_ = 0;
  uint64_t bytes_in_second_ = 0;
};

}  // namespace nx
