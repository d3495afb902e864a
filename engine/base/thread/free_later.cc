#include "engine/base/thread/free_later.h"

#include <chrono>
#include <future>
#include <mutex>
#include <vector>

namespace nx {

void FreeLater(std::shared_ptr<void> garbage) noexcept {
  static std::mutex mutex;
  static std::vector<std::future<void>> under_way;  // guarded by mutex
  const std::lock_guard lock(mutex);
  std::erase_if(under_way, [](const std::future<void>& work) {
    return work.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
  });
  try {
    under_way.push_back(std::async(std::launch::async,
                                   [garbage = std::move(garbage)]() mutable { garbage.reset(); }));
  } catch (const std::exception&) {
    // It is gone all the same.
  }
}

}  // namespace nx
