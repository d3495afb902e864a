#include "engine/base/service/session_notifications.h"

#include <exception>
#include <utility>

namespace nx {

TnxSessionNotifications::Registration TnxSessionNotifications::Register(Notifier notifier) {
  if (!notifier) return 0;
  const std::lock_guard lock(mutex_);
  notifiers_.emplace(++last_, std::move(notifier));
  return last_;
}

void TnxSessionNotifications::Unregister(Registration registration) {
  const std::lock_guard lock(mutex_);
  notifiers_.erase(registration);
}

void TnxSessionNotifications::Disconnected() {
  for (;;) {
    std::unique_lock lock(mutex_);
    if (notifiers_.empty()) return;
    const auto first = notifiers_.extract(notifiers_.begin());
    lock.unlock();
    try {
      first.mapped()();
    } catch (const std::exception&) {
      // The others must be told all the same.
    }
  }
}

}  // namespace nx
