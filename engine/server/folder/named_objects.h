#pragma once

#include <algorithm>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

namespace nx {

// What is open under a name: the folders of an engine, the tables of a folder. Any thread may call.
//
// Whoever opens, makes, closes, deletes or renames something locks its name with Take, and whoever
// looks that name up meanwhile waits. Work that needs several names locks them in one call, so
// there is no deadlock. A thread that has locked a name never waits for clients.
template <typename T, typename Less = std::less<>>
class NamedObjects {
 public:
  using Names = std::vector<std::string>;

  // Keeps names locked. The thread may lock the same names again.
  class Hold {
   public:
    Hold(NamedObjects& objects, Names names) : objects_(objects), names_(std::move(names)) {}
    Hold(Hold&& other) noexcept : objects_(other.objects_), names_(std::move(other.names_)) {}
    ~Hold() {
      if (!names_.empty()) objects_.Release(names_);
    }

   private:
    NamedObjects& objects_;
    Names names_;
  };

  [[nodiscard]] Hold Take(Names names) {
    std::unique_lock lock(mutex_);
    released_.wait(lock, [&] { return Free(names); });
    return Seize(std::move(names));
  }
  [[nodiscard]] std::optional<Hold> TryTake(Names names) {
    const std::lock_guard lock(mutex_);
    if (!Free(names)) return std::nullopt;
    return Seize(std::move(names));
  }

  // Waits until nobody else has locked the name, then calls `use` with what is open under it, or
  // null. `use` must be short and mustn't call this object.
  template <typename Use>
  auto With(std::string_view name, Use use) {
    std::unique_lock lock(mutex_);
    released_.wait(lock, [&] { return Free(name); });
    const auto found = open_.find(name);
    return found == open_.end() ? use(std::shared_ptr<T>()) : use(found->second);
  }
  // Without a lock on the name, the answer may be outdated at once.
  [[nodiscard]] std::shared_ptr<T> Find(std::string_view name) {
    return With(name, [](const std::shared_ptr<T>& object) { return object; });
  }
  // All that is open at this moment, in the order of the names.
  [[nodiscard]] std::vector<std::pair<std::string, std::shared_ptr<T>>> All() const {
    const std::lock_guard lock(mutex_);
    return {open_.begin(), open_.end()};
  }

  // The caller of these two has locked the name.
  void Add(std::string name, std::shared_ptr<T> object) {
    const std::lock_guard lock(mutex_);
    open_.emplace(std::move(name), std::move(object));
  }
  std::shared_ptr<T> Remove(std::string_view name) {
    const std::lock_guard lock(mutex_);
    return std::move(open_.extract(open_.find(name)).mapped());
  }

 private:
  [[nodiscard]] bool Free(std::string_view name) const {
    const auto holder = holders_.find(name);
    return holder == holders_.end() || holder->second == std::this_thread::get_id();
  }
  [[nodiscard]] bool Free(const Names& names) const {
    return std::ranges::all_of(names, [this](std::string_view name) { return Free(name); });
  }
  Hold Seize(Names names) {
    for (const std::string& name : names) holders_.emplace(name, std::this_thread::get_id());
    return Hold(*this, std::move(names));
  }
  void Release(const Names& names) {
    const std::lock_guard lock(mutex_);
    for (const std::string& name : names) holders_.erase(holders_.find(name));
    released_.notify_all();
  }

  mutable std::mutex mutex_;  // guards what follows
  std::condition_variable released_;
  std::map<std::string, std::shared_ptr<T>, Less> open_;
  std::multimap<std::string, std::thread::id, Less> holders_;  // once for each time it was taken
};

}  // namespace nx
