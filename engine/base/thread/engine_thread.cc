#include "engine/base/thread/engine_thread.h"

#include <pthread.h>

#include <condition_variable>
#include <exception>
#include <future>
#include <mutex>
#include <utility>
#include <vector>

#include "engine/base/error.h"

namespace nx {
namespace {

constexpr size_t kLongestName = 15;

// All that a thread does.
struct ThreadBody {
  void operator()(const std::stop_token& stop) {
    pthread_setname_np(pthread_self(), name.substr(0, kLongestName).c_str());
    try {
      if (before_execute) before_execute();
    } catch (...) {
      return started.set_exception(std::current_exception());
    }
    started.set_value();
    IgnoreFailure([&] { execute(stop); });
  }

  std::string name;
  TnxInitThread::StartUp before_execute;
  TnxInitThread::Work execute;
  std::promise<void> started{};
};

void CallAgainAndAgain(const std::stop_token& stop, std::chrono::milliseconds interval,
                       const std::function<void()>& callback) {
  std::mutex mutex;
  std::condition_variable_any stopped;
  std::unique_lock lock(mutex);
  const auto never = [] { return false; };
  for (;;) {
    if (interval == interval.zero()) {
      stopped.wait(lock, stop, never);
    } else {
      stopped.wait_for(lock, stop, interval, never);
    }
    if (stop.stop_requested()) return;
    IgnoreFailure([&] { callback(); });
  }
}

}  // namespace

TnxInitThread::TnxInitThread(std::string name, StartUp before_execute, Work execute) {
  ThreadBody body{std::move(name), std::move(before_execute), std::move(execute)};
  std::future<void> started = body.started.get_future();
  thread_ = std::jthread(std::move(body));
  started.get();
}

SelfFreeingThreads::~SelfFreeingThreads() {
  RequestStop();
  WaitUntilNone();
}

void SelfFreeingThreads::Start(std::string_view name, TnxInitThread::StartUp before_execute,
                               TnxInitThread::Work execute) {
  const bool waits = before_execute != nullptr;
  auto body = std::make_unique<ThreadBody>(
      ThreadBody{std::string(name), std::move(before_execute), std::move(execute)});
  std::future<void> started = body->started.get_future();
  std::list<std::jthread> made(1);
  auto run = [this, self = made.begin(),
              body = std::move(body)](const std::stop_token& stop) mutable {
    (*body)(stop);
    body.reset();
    Retire(self);
  };
  {
    const std::lock_guard lock(mutex_);  // keeps it from retiring before it is listed
    made.front() = std::jthread(std::move(run));
    running_.splice(running_.end(), made);
  }
  if (waits) started.get();
}

void SelfFreeingThreads::Retire(std::list<std::jthread>::iterator thread) {
  std::jthread previous;  // is joined outside the lock
  const std::lock_guard lock(mutex_);
  previous = std::exchange(last_ended_, std::move(*thread));
  running_.erase(thread);
  ended_.notify_all();
}

void SelfFreeingThreads::RequestStop() {
  std::vector<std::stop_source> sources;  // what waits for a stop is called outside the lock
  {
    const std::lock_guard lock(mutex_);
    for (std::jthread& thread : running_) sources.push_back(thread.get_stop_source());
  }
  for (const std::stop_source& source : sources) source.request_stop();
}

void SelfFreeingThreads::WaitUntilNone() {
  std::jthread last;  // is joined outside the lock, and has joined all others
  std::unique_lock lock(mutex_);
  ended_.wait(lock, [this] { return running_.empty(); });
  last = std::move(last_ended_);
}

size_t SelfFreeingThreads::Count() const {
  const std::lock_guard lock(mutex_);
  return running_.size();
}

TnxSimpleTimerThread::TnxSimpleTimerThread(std::string name, std::chrono::milliseconds interval,
                                           std::function<void()> callback)
    : thread_(std::move(name), nullptr,
              [interval, callback = std::move(callback)](const std::stop_token& stop) {
                CallAgainAndAgain(stop, interval, callback);
              }) {}

}  // namespace nx
