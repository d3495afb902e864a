#include "engine/base/service/handle_table.h"

#include <array>
#include <span>
#include <vector>

#include "engine/base/random.h"

namespace nx {
namespace {

uintptr_t Address(const void* owner) { return reinterpret_cast<uintptr_t>(owner); }

// A handle that nobody can guess. Draws many at once: the result of every query needs one, and
// asking the system takes longer than a small query.
Handle RandomHandle() {
  thread_local std::array<Handle, 64> drawn;
  thread_local size_t left = 0;
  if (left == 0) {
    SecureRandom(std::as_writable_bytes(std::span(drawn)));
    left = drawn.size();
  }
  return drawn[--left] >> 1;
}

}  // namespace

HandleTable& HandleTable::Instance() {
  static HandleTable table;
  return table;
}

Handle HandleTable::Insert(Entry entry) {
  for (;;) {
    const Handle handle = RandomHandle();
    Part& part = parts_[handle % kParts];
    const std::lock_guard lock(part.mutex);
    if (handle == 0 || part.entries.contains(handle)) continue;
    part.by_owner.emplace(Address(entry.owner), handle);
    part.entries.emplace(handle, std::move(entry));
    return handle;
  }
}

std::shared_ptr<void> HandleTable::Lookup(Handle handle, const char* type,
                                          const void* owner) const {
  const Part& part = parts_[handle % kParts];
  const std::lock_guard lock(part.mutex);
  const auto found = part.entries.find(handle);
  if (found == part.entries.end()) return nullptr;
  const Entry& entry = found->second;
  return entry.type == type && entry.owner == owner ? entry.object : nullptr;
}

bool HandleTable::Remove(Handle handle, const void* owner) {
  Part& part = parts_[handle % kParts];
  // The object is destroyed after the lock is released, since it may remove handles itself.
  decltype(part.entries)::node_type removed;
  const std::lock_guard lock(part.mutex);
  if (part.by_owner.erase({Address(owner), handle}) == 0) return false;
  removed = part.entries.extract(handle);
  return true;
}

void HandleTable::RemoveAll(const void* owner) {
  std::vector<Handle> handles;
  for (const Part& part : parts_) {
    const std::lock_guard lock(part.mutex);
    for (auto own = part.by_owner.lower_bound({Address(owner), 0});
         own != part.by_owner.end() && own->first == Address(owner); ++own)
      handles.push_back(own->second);
  }
  for (const Handle handle : handles) Remove(handle, owner);
}

}  // namespace nx
