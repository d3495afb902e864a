#pragma once

#include <algorithm>
#include <cassert>
#include <compare>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <span>
#include <utility>
#include <vector>

#include "engine/base/service/hresult.h"
#include "engine/protocol/remoting/routing_path.h"

namespace nx {

// Which objects a factory is asked for: those of a class, their interface, or both.
struct RemoteSubject {
  Guid class_id;
  Guid interface_id{};  // the null GUID for factories that serve whole objects
};

// The factories of one kind by their identity, and for which classes and interfaces each is asked.
// A factory is bound to these with a priority from -5, which comes first, to 5. Any thread may
// call.
//
// Factory has a virtual CanCreate(const RemoteSubject&), whose S_OK says that it serves the
// subject. Factories are never called under the registry's lock.
template <typename Factory>
class FactoryRegistry : public std::enable_shared_from_this<FactoryRegistry<Factory>> {
 public:
  // A registration lasts as long as its control.
  class Control;

  HResult Register(const Guid& identity, std::shared_ptr<Factory> factory,
                   std::shared_ptr<Control>& control);

  // The factory with this identity; null if there is none.
  [[nodiscard]] std::shared_ptr<Factory> Find(const Guid& identity) const;
  // In the order of their identities as texts.
  [[nodiscard]] std::vector<std::shared_ptr<Factory>> All() const;

  // Lists the factories that serve the subject, each once. The order is by priority, then by the
  // kind of binding (class and interface, class, interface, everything), then by the time of
  // binding. Returns S_FALSE if the array is too short, and E_NOINTERFACE if there is no factory.
  // With an empty array, only counts them.
  HResult Enumerate(const RemoteSubject& subject, std::span<Guid> identities, size_t& count) const;

  // The first candidate that is registered here decides for all: S_FALSE where it isn't bound to
  // the subject, else what its CanCreate says. E_NOINTERFACE where none is registered.
  HResult Select(const RemoteSubject& subject, std::span<const Guid> candidates,
                 Guid& selected) const;

 private:
  // What a factory is bound to. A missing identity stands for all of them.
  struct Target {
    std::optional<Guid> class_id{};
    std::optional<Guid> interface_id{};
    friend bool operator==(const Target&, const Target&) = default;

    [[nodiscard]] bool Covers(const RemoteSubject& subject) const {
      return (!class_id || *class_id == subject.class_id) &&
             (!interface_id || *interface_id == subject.interface_id);
    }
    // The pair first, everything last.
    [[nodiscard]] int Rank() const {
      return class_id ? (interface_id ? 0 : 1) : interface_id ? 2 : 3;
    }
  };
  struct Binding {
    int priority;
    Target target;
    Guid identity;
    std::shared_ptr<Factory> factory;
  };
  struct LessAsText {
    bool operator()(const Guid& a, const Guid& b) const {
      for (const size_t place : internal::kGuidTextOrder)
        if (a.bytes[place] != b.bytes[place]) return a.bytes[place] < b.bytes[place];
      return false;
    }
  };

  mutable std::shared_mutex mutex_;  // guards what follows
  std::map<Guid, std::shared_ptr<Factory>, LessAsText> factories_;
  std::vector<Binding> bindings_;  // in the order of Enumerate
};

template <typename Factory>
class FactoryRegistry<Factory>::Control {
 public:
  Control(std::shared_ptr<FactoryRegistry> registry, const Guid& identity)
      : registry_(std::move(registry)), identity_(identity) {}
  Control(const Control&) = delete;
  Control& operator=(const Control&) = delete;
  ~Control() {
    std::shared_ptr<Factory> removed;  // destroyed after the lock is released
    (void)Revoke();
    const std::lock_guard lock(registry_->mutex_);
    const auto found = registry_->factories_.find(identity_);
    removed = std::move(found->second);
    registry_->factories_.erase(found);
  }

  // CO_E_OBJISREG for what the factory is bound to already, with whatever priority.
  HResult BindClassInterface(int priority, const Guid& class_id, const Guid& interface_id) {
    return Bind(priority, {class_id, interface_id});
  }
  HResult BindClass(int priority, const Guid& class_id) { return Bind(priority, {class_id}); }
  HResult BindInterface(int priority, const Guid& interface_id) {
    return Bind(priority, {std::nullopt, interface_id});
  }
  HResult BindGeneric(int priority) { return Bind(priority, {}); }

  // Ends all bindings. The factory is still found by its identity.
  HResult Revoke() {
    const std::lock_guard lock(registry_->mutex_);
    std::erase_if(registry_->bindings_, IsOwn());
    return HResult::S_OK;
  }

 private:
  [[nodiscard]] auto IsOwn() const {
    return [this](const Binding& binding) { return binding.identity == identity_; };
  }

  HResult Bind(int priority, const Target& target) {
    assert(priority >= -5 && priority <= 5);
    const std::lock_guard lock(registry_->mutex_);
    auto& bindings = registry_->bindings_;
    if (std::ranges::any_of(bindings, [&](const Binding& binding) {
          return IsOwn()(binding) && binding.target == target;
        }))
      return HResult::CO_E_OBJISREG;
    const auto place = [](const Binding& binding) {
      return std::pair(binding.priority, binding.target.Rank());
    };
    Binding binding{priority, target, identity_, registry_->factories_.at(identity_)};
    const auto after = std::ranges::upper_bound(bindings, place(binding), {}, place);
    bindings.insert(after, std::move(binding));
    return HResult::S_OK;
  }

  const std::shared_ptr<FactoryRegistry> registry_;
  const Guid identity_;
};

template <typename Factory>
HResult FactoryRegistry<Factory>::Register(const Guid& identity, std::shared_ptr<Factory> factory,
                                           std::shared_ptr<Control>& control) {
  control = nullptr;
  {
    const std::lock_guard lock(mutex_);
    if (factories_.contains(identity)) return HResult::CO_E_OBJISREG;
    if (factory == nullptr) return HResult::E_INVALIDARG;
    factories_.emplace(identity, std::move(factory));
  }
  control = std::make_shared<Control>(this->shared_from_this(), identity);
  return HResult::S_OK;
}

template <typename Factory>
std::shared_ptr<Factory> FactoryRegistry<Factory>::Find(const Guid& identity) const {
  const std::shared_lock lock(mutex_);
  const auto found = factories_.find(identity);
  return found == factories_.end() ? nullptr : found->second;
}

template <typename Factory>
std::vector<std::shared_ptr<Factory>> FactoryRegistry<Factory>::All() const {
  const std::shared_lock lock(mutex_);
  std::vector<std::shared_ptr<Factory>> all;
  for (const auto& [identity, factory] : factories_) all.push_back(factory);
  return all;
}

template <typename Factory>
HResult FactoryRegistry<Factory>::Enumerate(const RemoteSubject& subject,
                                            std::span<Guid> identities, size_t& count) const {
  count = 0;
  std::vector<std::pair<Guid, std::shared_ptr<Factory>>> bound;
  {
    const std::shared_lock lock(mutex_);
    for (const Binding& binding : bindings_) {
      const bool known = std::ranges::any_of(
          bound, [&](const auto& other) { return other.first == binding.identity; });
      if (!known && binding.target.Covers(subject))
        bound.emplace_back(binding.identity, binding.factory);
    }
  }
  for (const auto& [identity, factory] : bound) {
    if (factory->CanCreate(subject) != HResult::S_OK) continue;
    if (!identities.empty()) {
      if (count == identities.size()) return HResult::S_FALSE;
      identities[count] = identity;
    }
    ++count;
  }
  return count == 0 ? HResult::E_NOINTERFACE : HResult::S_OK;
}

template <typename Factory>
HResult FactoryRegistry<Factory>::Select(const RemoteSubject& subject,
                                         std::span<const Guid> candidates, Guid& selected) const {
  for (const Guid& candidate : candidates) {
    std::shared_ptr<Factory> factory;
    {
      const std::shared_lock lock(mutex_);
      const auto found = factories_.find(candidate);
      if (found == factories_.end()) continue;
      if (std::ranges::none_of(bindings_, [&](const Binding& binding) {
            return binding.identity == candidate && binding.target.Covers(subject);
          }))
        return HResult::S_FALSE;
      factory = found->second;
    }
    const HResult status = factory->CanCreate(subject);
    if (status == HResult::S_OK) selected = candidate;
    return status;
  }
  return HResult::E_NOINTERFACE;
}

}  // namespace nx
