/*
 * Counts the traffic of a transport without a lock, and works out delays for a slower line from
 * the bytes of the current second, kept under a mutex. The counters change one by one, so a Read
 * during a Count may see a message in one figure and not yet in another.
 */
#include "engine/protocol/transport/transport_statistics.h"

#include <algorithm>

namespace nx {

void TransportStatistics::Direction::Count(uint64_t count, uint64_t uncompressed) {
  constexpr auto kRelaxed = std::memory_order_relaxed;
  messages.fetch_add(1, kRelaxed);
  bytes.fetch_add(count, kRelaxed);
  // Zero means not compressed: Count(100, 0) adds 100 to both byte totals.
  uncompressed_bytes.fetch_add(uncompressed == 0 ? count : uncompressed, kRelaxed);
}

TransportStatistics::Figures TransportStatistics::Direction::Read() const {
  return {messages, bytes, uncompressed_bytes};
}

void TransportStatistics::Clear() {
  for (Direction* const direction : {&sent_, &received_}) {
    direction->messages = 0;
    direction->bytes = 0;
    direction->uncompressed_bytes = 0;
  }
}

uint64_t TransportThrottle::DelayFor(uint64_t bytes, Ticks now) {
  constexpr Ticks kSecond = 1000;
  const uint64_t most = max_bytes_per_second_;
  if (most == 0) return 0;
  uint64_t delay = 0;
  const std::lock_guard lock(mutex_);
  if (now / kSecond == second_) {
    bytes_in_second_ += bytes;
    if (bytes_in_second_ > most) delay = now % kSecond;
    if (const uint64_t seconds = bytes_in_second_ / most; seconds > 1)
      delay += (seconds - 1) * kSecond;
  } else {
    second_ = now / kSecond;
    bytes_in_second_ = 0;
  }
  // One direction bears half the ping time, and the larger delay counts, not the sum: a ping time
  // of 80 gives at least 40.
  return std::max<uint64_t>(delay, ping_time_ / 2);
}

}  // namespace nx
