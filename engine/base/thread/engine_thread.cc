#include "engine/base/thread/engine_thread.h"

#include <pthread.h>

#include <condition_variable>
#include <exception>
#include <future>
#include <mutex>

namespace nx {
namespace {

constexpr size_t kLongestName = 15;

template <typename Call>
void Quietly(Call call) {
  try {
    call();
  } catch (const std::exception&) {
  }
}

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
    Quietly(callback);
  }
}

}  // namespace

TnxInitThread::TnxInitThread(std::string name, StartUp before_execute, Work execute) {
  std::promise<void> promise;
  std::future<void> started = promise.get_future();
  thread_ = std::jthread([name = name.substr(0, kLongestName), promise = std::move(promise),
                          before_execute = std::move(before_execute),
                          execute = std::move(execute)](const std::stop_token& stop) mutable {
    pthread_setname_np(pthread_self(), name.c_str());
    try {
      if (before_execute) before_execute();
    } catch (...) {
      return promise.set_exception(std::current_exception());
    }
    promise.set_value();
    Quietly([&] { execute(stop); });
  });
  started.get();
}

TnxSimpleTimerThread::TnxSimpleTimerThread(std::string name, std::chrono::milliseconds interval,
                                           std::function<void()> callback)
    : thread_(std::move(name), nullptr,
              [interval, callback = std::move(callback)](const std::stop_token& stop) {
                CallAgainAndAgain(stop, interval, callback);
              }) {}

}  // namespace nx
