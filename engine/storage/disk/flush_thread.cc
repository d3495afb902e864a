#include "engine/storage/disk/flush_thread.h"

#include <algorithm>

namespace nx {

using std::chrono::steady_clock;
using namespace std::chrono_literals;

namespace {

constexpr size_t kUsualRequests = 1000;

}  // namespace

TnxFlushThread& TnxFlushThread::Instance() {
  static TnxFlushThread thread(500ms, 5s);
  return thread;
}

TnxFlushThread& TnxFlushThread::Eager() {
  static TnxFlushThread thread(0ms, 0ms);
  return thread;
}

TnxFlushThread::TnxFlushThread(Duration after_last, Duration after_first)
    : after_last_(after_last),
      after_first_(after_first),
      thread_("FlushThread", nullptr, [this](const std::stop_token& stop) { Run(stop); }) {
  const std::lock_guard lock(mutex_);
  queue_.reserve(kUsualRequests);
}

void TnxFlushThread::EnqueueFlush(TnxFlushRequest& request) {
  const std::lock_guard lock(mutex_);
  last_request_ = steady_clock::now();
  if (queue_.empty()) requested_.notify_one();
  if (std::ranges::find(queue_, &request, &Waiting::request) == queue_.end())
    queue_.push_back({&request, last_request_});
}

void TnxFlushThread::DequeueFlush(TnxFlushRequest& request) {
  std::unique_lock lock(mutex_);
  flushed_.wait(lock, [&] {
    std::erase_if(queue_, [&](const Waiting& waiting) { return waiting.request == &request; });
    return running_ != &request;
  });
}

void TnxFlushThread::Run(const std::stop_token& stop) {
  std::unique_lock lock(mutex_);
  while (requested_.wait(lock, stop, [this] { return !queue_.empty(); })) {
    const auto due = std::min(last_request_ + after_last_, queue_.front().since + after_first_);
    if (steady_clock::now() < due) {
      // Later requests may put it off.
      requested_.wait_until(lock, stop, due, [] { return false; });
      if (stop.stop_requested()) return;
      continue;
    }
    running_ = queue_.front().request;
    queue_.erase(queue_.begin());
    lock.unlock();
    running_->FlushFile();
    lock.lock();
    running_ = nullptr;
    flushed_.notify_all();
  }
}

}  // namespace nx
