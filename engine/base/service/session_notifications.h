#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>

namespace nx {

// Tells whoever asked for it that a client's session is gone. Any thread may call.
class TnxSessionNotifications {
 public:
  using Notifier = std::function<void()>;
  using Registration = uint64_t;  // 0 for none

  TnxSessionNotifications() = default;
  TnxSessionNotifications(const TnxSessionNotifications&) = delete;
  TnxSessionNotifications& operator=(const TnxSessionNotifications&) = delete;
  ~TnxSessionNotifications() { Disconnected(); }

  // A notifier that comes after the end is told at once.
  Registration Register(Notifier notifier);
  // Nothing happens for one that isn't registered any more. A notifier that is being told already
  // goes on.
  void Unregister(Registration registration);

  // Tells each notifier once, in the order of their registration, and forgets them. What they throw
  // is ignored.
  void Disconnected();

 private:
  std::mutex mutex_;  // guards what follows; not held while a notifier is told
  std::map<Registration, Notifier> notifiers_;
  Registration last_ = 0;
  bool disconnected_ = false;
};

}  // namespace nx
