#pragma once

#include <chrono>
#include <functional>
#include <string>
#include <thread>

namespace nx {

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

// Calls something again and again, each time so long after the last call has ended; never with an
// interval of 0. What a call throws is ignored. Its destructor interrupts the wait, not the call.
class TnxSimpleTimerThread {
 public:
  TnxSimpleTimerThread(std::string name, std::chrono::milliseconds interval,
                       std::function<void()> callback);

 private:
  TnxInitThread thread_;
};

}  // namespace nx
