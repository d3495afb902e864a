#include "examples/interruption.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <array>
#include <csignal>

Interruption::Interruption(const nx::Connection& connection) {
  sem_init(&wake_, 0, 0);
  came_ = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
  // A signal handler may do next to nothing, so a thread does the calling off.
  canceller_ = std::jthread([this, &connection](const std::stop_token& stop) {
    for (;;) {
      while (sem_wait(&wake_) != 0) continue;
      if (stop.stop_requested()) return;
      if (!typing_) connection.Cancel();
      called_off_.release();
    }
  });
  struct sigaction action = {};
  action.sa_handler = OnSignal;
  for (const int signal : {SIGINT, SIGTERM, SIGPIPE, SIGALRM}) sigaction(signal, &action, nullptr);
}

Interruption::~Interruption() {
  canceller_.request_stop();
  sem_post(&wake_);
}

bool Interruption::WaitForLine() {
  std::array<pollfd, 2> files = {{{STDIN_FILENO, POLLIN, 0}, {came_, POLLIN, 0}}};
  typing_ = true;
  while (poll(files.data(), files.size(), -1) < 0) continue;
  if (files[1].revents != 0) return false;
  typing_ = false;
  return signal_ == 0;  // one that came right behind the line may have called nothing off
}

void Interruption::Forget() {
  called_off_.acquire();
  eventfd_t signals = 0;
  eventfd_read(came_, &signals);
  signal_ = 0;
}

void Interruption::OnSignal(int signal) {
  constexpr unsigned kSecondsToEnd = 5;
  int before = 0;
  if (!signal_.compare_exchange_strong(before, signal)) {
    // Each write to a closed pipe brings a further SIGPIPE.
    if (signal != SIGPIPE) _exit(128 + before);
    return;
  }
  if (signal == SIGTERM) alarm(kSecondsToEnd);
  eventfd_write(came_, 1);
  sem_post(&wake_);
}
