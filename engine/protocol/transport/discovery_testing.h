#pragma once

#include <unistd.h>

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "engine/base/bytes.h"
#include "engine/protocol/transport/discovery.h"

namespace nx {

// The first of two ports that no other process of these tests takes.
inline uint16_t OwnPort() { return static_cast<uint16_t>(20000 + getpid() * 2 % 40000); }

inline Bytes AsBytes(const std::string& text) { return std::as_bytes(std::span(text)); }
inline std::string AsText(Bytes bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// What came in, in order.
template <typename T>
class Arrivals {
 public:
  void Add(T arrival) {
    const std::lock_guard lock(mutex_);
    arrivals_.push_back(std::move(arrival));
    changed_.notify_all();
  }
  std::vector<T> WaitFor(size_t count) {
    std::unique_lock lock(mutex_);
    changed_.wait_for(lock, std::chrono::seconds(10), [&] { return arrivals_.size() >= count; });
    return arrivals_;
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  std::vector<T> arrivals_;
};

// Servers that a discovery has found, with the start of their GUIDs and their versions.
class FoundServers final : public InxBroadcastReplyHandler, public Arrivals<std::string> {
 public:
  void AddReply(const TnxBroadcastReply& reply) override {
    Add(reply.server_name + " " + nxGuidToStr(reply.server_guid).substr(1, 8) + " " +
        std::to_string(reply.version));
  }
};

}  // namespace nx
