#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <mutex>
#include <set>
#include <unordered_map>
#include <utility>

namespace nx {

// A reference that leaves the process in place of an address. 0 names nothing.
using Handle = uint32_t;

// Every object that clients refer to by number: filters, cursors, statements, registrations.
//
// A handle is a random number from 1 to 2^31 - 1. It is answered only for the type and the owner
// that it was given out for, so a forged, stale or foreign one finds nothing. Any thread may call.
class HandleTable {
 public:
  static HandleTable& Instance();

  // T is the type under which the object is looked up again. The owner is compared, never followed;
  // it removes its handles before it ends.
  template <typename T>
  Handle Add(std::shared_ptr<T> object, const void* owner) {
    return Insert({std::move(object), &kTypeTag<T>, owner});
  }

  // A hold that keeps the object alive through the call that looked it up; nothing when the handle
  // doesn't name such an object of this owner.
  template <typename T>
  [[nodiscard]] std::shared_ptr<T> Find(Handle handle, const void* owner) const {
    return std::static_pointer_cast<T>(Lookup(handle, &kTypeTag<T>, owner));
  }

  // False when the handle is not this owner's. The object ends with its last hold.
  bool Remove(Handle handle, const void* owner);
  void RemoveAll(const void* owner);

 private:
  template <typename T>
  static constexpr char kTypeTag = 0;  // its address stands for the type

  struct Entry {
    std::shared_ptr<void> object;
    const char* type;
    const void* owner;
  };

  Handle Insert(Entry entry);
  std::shared_ptr<void> Lookup(Handle handle, const char* type, const void* owner) const;

  // Handles are spread over parts, so that threads seldom meet at a lock.
  struct alignas(64) Part {
    mutable std::mutex mutex;  // guards what follows
    std::unordered_map<Handle, Entry> entries;
    std::set<std::pair<uintptr_t, Handle>> by_owner;
  };
  static constexpr size_t kParts = 64;

  std::array<Part, kParts> parts_;
};

}  // namespace nx
