#include "engine/sql/table/record_hash.h"

#include <algorithm>
#include <bit>

namespace nx {

uint64_t TnxNRecordHash::CurrentHash() const {
  uint64_t hash = 0;
  for (const CurrentRow* table : tables_)
    hash = std::rotl(hash * 0x9E3779B97F4A7C15, 29) ^ static_cast<uint64_t>(table->ref);
  return hash;
}

bool TnxNRecordHash::IsCurrent(uint64_t place) {
  return std::all_of(tables_.begin() + 1, tables_.end(), [&](const CurrentRow* table) {
    return table->ref == combinations_.Get(place++);
  });
}

bool TnxNRecordHash::ContainsCurrent() {
  return hashes_.Find(CurrentHash(), [&](uint64_t place) { return IsCurrent(place); }).has_value();
}

bool TnxNRecordHash::AddCurrent() {
  const auto is_current = [&](uint64_t place) { return IsCurrent(place); };
  if (hashes_.FindOrAdd(CurrentHash(), combinations_.Count(), is_current)) return false;
  for (const CurrentRow* table : std::span(tables_).subspan(1)) combinations_.Append(table->ref);
  return true;
}

}  // namespace nx
