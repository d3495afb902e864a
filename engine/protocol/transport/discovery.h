#pragma once

#include <cstdint>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "engine/base/guid.h"
#include "engine/base/text.h"

namespace nx {

// A server that has answered: "name@host", and what it says of itself.
struct TnxBroadcastReply {
  std::string server_name{};
  Guid server_guid{};
  int32_t version = 0;
};

class InxBroadcastReplyHandler {
 public:
  // Called by the threads of a discovery, several at once.
  virtual void AddReply(const TnxBroadcastReply& reply) = 0;

 protected:
  ~InxBroadcastReplyHandler() = default;
};

// A discovery that runs: requests go out again and again, and answers come in, until it is stopped
// or destroyed. Its destructor waits for its threads.
class InxActiveBroadcast {
 public:
  virtual ~InxActiveBroadcast() = default;
  // No more requests, until Resume was called as often.
  virtual void Pause() = 0;
  virtual void Resume() = 0;
  virtual void Stop() = 0;
};

// Keeps the names of the servers that have answered.
class TnxGetServerNamesHandler final : public InxBroadcastReplyHandler {
 public:
  void AddReply(const TnxBroadcastReply& reply) override;
  // In order, each once, without regard to case.
  [[nodiscard]] std::vector<std::string> Names() const;

 private:
  mutable std::mutex mutex_;  // guards what follows
  std::set<std::string, LessIgnoringAsciiCase> names_;
};

}  // namespace nx
