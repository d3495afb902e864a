#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <stop_token>
#include <vector>

#include "engine/base/thread/engine_thread.h"

namespace nx {

// A file with writes that a commit left unsynced, or the shared journals of a folder.
class TnxFlushRequest {
 public:
  // Makes the writes durable. Runs on the flush thread, and may ask for another try after a
  // failure.
  virtual void FlushFile() noexcept = 0;

 protected:
  ~TnxFlushRequest() = default;
};

// Syncs files shortly after commits that didn't wait for it, many at a time: half a second after
// the last request, and each no later than five seconds after its first. Any thread may call.
class TnxFlushThread {
 public:
  static TnxFlushThread& Instance();
  // A second flush thread, which syncs without delay. For syncs that commits will soon wait for.
  static TnxFlushThread& Eager();

  using Duration = std::chrono::steady_clock::duration;
  TnxFlushThread(Duration after_last, Duration after_first);

  // Takes no memory while fewer than a thousand requests wait: commits and failed syncs call it.
  void EnqueueFlush(TnxFlushRequest& request);
  // Nothing is synced for the request any more once this returns. The caller holds no lock that its
  // FlushFile takes.
  void DequeueFlush(TnxFlushRequest& request);

 private:
  struct Waiting {
    TnxFlushRequest* request;
    std::chrono::steady_clock::time_point since;
  };

  void Run(const std::stop_token& stop);

  const Duration after_last_;
  const Duration after_first_;

  std::mutex mutex_;  // guards everything below
  std::condition_variable_any requested_;
  std::condition_variable_any flushed_;
  std::vector<Waiting> queue_;  // the oldest first
  TnxFlushRequest* running_ = nullptr;
  std::chrono::steady_clock::time_point last_request_;

  TnxInitThread thread_;  // the last member: it uses the others
};

}  // namespace nx
