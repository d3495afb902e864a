#include "engine/sql/table/record_hash.h"

#include <algorithm>

namespace nx {
namespace {

uint64_t Mix(uint64_t hash, RefNr ref) {
  hash = (hash ^ static_cast<uint64_t>(ref)) * 0x9E3779B97F4A7C15;
  return hash ^ hash >> 32;
}

}  // namespace

size_t TnxNRecordHash::FindCurrent() const {
  uint64_t hash = 0;
  for (const CurrentRow* table : tables_) hash = Mix(hash, table->ref);
  const size_t mask = slots_.size() - 1;
  size_t slot = hash & mask;
  for (; slots_[slot] != 0; slot = (slot + 1) & mask) {
    const RefNr* stored = &combinations_[(slots_[slot] - 1) * tables_.size()];
    if (std::ranges::all_of(tables_, [&](const CurrentRow* row) { return row->ref == *stored++; }))
      break;
  }
  return slot;
}

bool TnxNRecordHash::ContainsCurrent() const {
  return !slots_.empty() && slots_[FindCurrent()] != 0;
}

bool TnxNRecordHash::AddCurrent() {
  const size_t count = combinations_.size() / tables_.size();
  if (2 * count >= slots_.size()) Grow();
  uint32_t& slot = slots_[FindCurrent()];
  if (slot != 0) return false;
  for (const CurrentRow* table : tables_) combinations_.push_back(table->ref);
  slot = static_cast<uint32_t>(count + 1);
  return true;
}

void TnxNRecordHash::Grow() {
  slots_.assign(std::max<size_t>(64, 2 * slots_.size()), 0);
  const size_t mask = slots_.size() - 1;
  uint32_t number = 0;
  for (auto ref = combinations_.begin(); ref != combinations_.end();) {
    uint64_t hash = 0;
    for (size_t i = 0; i < tables_.size(); ++i) hash = Mix(hash, *ref++);
    size_t slot = hash & mask;
    while (slots_[slot] != 0) slot = (slot + 1) & mask;
    slots_[slot] = ++number;
  }
}

void TnxNRecordHash::Clear() {
  combinations_.clear();
  slots_.clear();
}

}  // namespace nx
