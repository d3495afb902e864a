#include "engine/base/service/session_notifications.h"

#include <utility>

#include "engine/base/error.h"

namespace nx {

TnxSessionNotifications::Registration TnxSessionNotifications::Register(Notifier notifier) {
  if (!notifier) return 0;
  {
    const std::lock_guard lock(mutex_);
    if (!disconnected_) {
      notifiers_.emplace(++last_, std::move(notifier));
      return last_;
    }
  }
  IgnoreFailure(notifier);
  return 0;
}

void TnxSessionNotifications::Unregister(Registration registration) {
  // Destroyed after the lock is released: what it holds may unregister.
  decltype(notifiers_)::node_type removed;
  const std::lock_guard lock(mutex_);
  removed = notifiers_.extract(registration);
}

void TnxSessionNotifications::Disconnected() {
  for (;;) {
    std::unique_lock lock(mutex_);
    disconnected_ = true;
    if (notifiers_.empty()) return;
    const auto first = notifiers_.extract(notifiers_.begin());
    lock.unlock();
    IgnoreFailure([&] { first.mapped()(); });  // the others must be told all the same
  }
}

}  // namespace nx
