#pragma once

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <list>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>

namespace nx {

// What settings and requests ask for: any number from -15 to 15. It is kept and handed on, but no
// thread follows it, since without special rights a thread that stepped back could never return.
enum class TnxThreadPriority : int8_t {
  kIdle = -15,
  kLowest = -2,
  kBelowNormal = -1,
  kNormal = 0,
  kAboveNormal = 1,
  kHighest = 2,
  kTimeCritical = 15,
};

// A thread whose maker waits until its start-up code has run on it, and gets what that throws.
//
// Its destructor asks it to stop and waits for its end. What its work throws ends it quietly: who
// must know catches it there. The name, at most 15 bytes of it, is for the system's tools.
class TnxInitThread {
 public:
  using StartUp = std::function<void()>;
  using Work = std::function<void(std::stop_token)>;

  TnxInitThread(std::string name, StartUp before_execute, Work execute);

 private:
  std::jthread thread_;
};

// Threads like TnxInitThread for which nobody waits one by one: each frees itself, and all that its
// work holds, when the work is done. Any thread may call.
//
// The destructor asks them to stop and waits for them, so it never runs on one of them.
class SelfFreeingThreads {
 public:
  SelfFreeingThreads() = default;
  ~SelfFreeingThreads();

  // Returns when the start-up code has run, and throws what that threw. Without such code it
  // returns at once.
  void Start(std::string_view name, TnxInitThread::StartUp before_execute,
             TnxInitThread::Work execute);

  // Asks the threads that run now to stop.
  void RequestStop();
  void WaitUntilNone();
  [[nodiscard]] size_t Count() const;

 private:
  void Retire(std::list<std::jthread>::iterator thread);

  mutable std::mutex mutex_;  // guards what follows
  std::condition_variable ended_;
  std::list<std::jthread> running_;
  std::jthread last_ended_;  // joined by the next one that ends
};

// Calls a function repeatedly, with the given interval between the end of one call and the next
// one. Never calls it if the interval is 0. What a call throws is ignored. Its destructor
// interrupts the wait, not the call.
class TnxSimpleTimerThread {
 public:
  TnxSimpleTimerThread(std::string name, std::chrono::milliseconds interval,
                       std::function<void()> callback);

 private:
  TnxInitThread thread_;
};

}  // namespace nx
