#pragma once

#include <semaphore.h>

#include <atomic>
#include <semaphore>
#include <thread>

#include "engine/host/connection.h"

// While this lives, Ctrl-C, SIGTERM and a closed output end the reading of input and call off the
// statement that runs. One for the process.
//
// A server that stands still answers nobody, so a second Ctrl-C ends the process at once, and
// SIGTERM ends it after a few seconds.
class Interruption {
 public:
  explicit Interruption(const nx::Connection& connection);
  ~Interruption();
  Interruption(const Interruption&) = delete;
  Interruption& operator=(const Interruption&) = delete;

  // The signal that came, or 0.
  static int Signal() { return signal_; }
  // At a terminal: waits until a line is typed. False if a signal comes, or came before the call.
  static bool WaitForLine();
  // Lets the program go on. The connection may refuse one more call.
  void Forget();

 private:
  static void OnSignal(int signal);

  static inline std::atomic<int> signal_ = 0;
  static inline std::atomic<bool> typing_ = false;  // nothing runs that could be called off
  static inline sem_t wake_;
  static inline int came_ = -1;  // an eventfd, readable while there is a signal
  std::counting_semaphore<> called_off_{0};
  std::jthread canceller_;
};
