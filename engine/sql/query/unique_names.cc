#include "engine/sql/query/unique_names.h"

#include "engine/base/identifiers.h"

namespace nx {

const std::string& UniqueNames::Add(std::string_view name) {
  const auto [taken, is_free] = names_.try_emplace(std::string(name), Entry{names_.size()});
  if (is_free) return taken->first;
  for (;;) {
    const std::string suffix = "_" + std::to_string(taken->second.next_number++);
    std::string candidate(name.substr(0, kLongestIdentifier - suffix.size()));
    const auto [entry, added] = names_.try_emplace(candidate + suffix, Entry{names_.size()});
    if (added) return entry->first;
  }
}

std::optional<size_t> UniqueNames::Find(std::string_view name) const {
  const auto found = names_.find(name);
  return found != names_.end() ? std::optional(found->second.place) : std::nullopt;
}

}  // namespace nx
