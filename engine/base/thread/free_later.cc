#include "engine/base/thread/free_later.h"

#include <chrono>
#include <future>
#include <mutex>
#include <vector>

namespace nx {
namespace {

constinit std::mutex mutex;
// Guarded by `mutex`. A host's global objects may still have garbage when the helpers are gone.
constinit bool helpers_gone = false;

struct Helpers {
  ~Helpers() {
    const std::lock_guard lock(mutex);
    helpers_gone = true;
  }

  std::vector<std::future<void>> under_way;  // guarded by `mutex`
};

}  // namespace

void FreeLater(std::shared_ptr<void> garbage) noexcept {
  const std::lock_guard lock(mutex);
  if (helpers_gone) return;
  static Helpers helpers;
  auto& under_way = helpers.under_way;
  std::erase_if(under_way, [](const std::future<void>& work) {
    return work.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
  });
  try {
    under_way.push_back(std::async(std::launch::async,
                                   [garbage = std::move(garbage)]() mutable { garbage.reset(); }));
  } catch (const std::exception&) {
    // Nothing else to do: the garbage is freed in any case.
  }
}

}  // namespace nx
