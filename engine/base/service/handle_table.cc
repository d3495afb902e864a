#include "engine/base/service/handle_table.h"

#include <vector>

#include "engine/base/random.h"

namespace nx {

HandleTable& HandleTable::Instance() {
  static HandleTable table;
  return table;
}

Handle HandleTable::Insert(Entry entry) {
  const std::lock_guard lock(mutex_);
  for (;;) {
    const Handle handle = SecureRandom32() >> 1;
    if (handle != 0 && entries_.try_emplace(handle, std::move(entry)).second) return handle;
  }
}

std::shared_ptr<void> HandleTable::Lookup(Handle handle, const char* type,
                                          const void* owner) const {
  const std::lock_guard lock(mutex_);
  const auto found = entries_.find(handle);
  if (found == entries_.end()) return nullptr;
  const Entry& entry = found->second;
  return entry.type == type && entry.owner == owner ? entry.object : nullptr;
}

bool HandleTable::Remove(Handle handle, const void* owner) {
  std::shared_ptr<void> last_hold;  // ends outside the lock: the object may remove handles itself
  const std::lock_guard lock(mutex_);
  const auto found = entries_.find(handle);
  if (found == entries_.end() || found->second.owner != owner) return false;
  last_hold = std::move(found->second.object);
  entries_.erase(found);
  return true;
}

void HandleTable::RemoveAll(const void* owner) {
  std::vector<std::shared_ptr<void>> last_holds;
  const std::lock_guard lock(mutex_);
  std::erase_if(entries_, [&](auto& item) {
    if (item.second.owner != owner) return false;
    last_holds.push_back(std::move(item.second.object));
    return true;
  });
}

}  // namespace nx
