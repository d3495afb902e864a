#include "engine/sql/table/record_hash.h"

#include <algorithm>
#include <bit>

#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

constexpr int kNeighbourBits = 6;

uint64_t BitOf(RefNr ref) { return uint64_t{1} << (ref & ((1 << kNeighbourBits) - 1)); }

}  // namespace

bool TnxNRecordHash::IsAmongFirst() const {
  for (size_t i = 0; i < first_count_; i += tables_.size()) {
    if (std::ranges::equal(tables_, std::span(first_).subspan(i, tables_.size()), {},
                           &TnxSqlTableProxy::ref))
      return true;
  }
  return false;
}

uint64_t TnxNRecordHash::CurrentHash() const {
  uint64_t hash = static_cast<uint64_t>(tables_.front()->ref) >> kNeighbourBits;
  for (const TnxSqlTableProxy* table : tables_.subspan(1))
    hash = std::rotl(hash * 0x9E3779B97F4A7C15, 29) ^ static_cast<uint64_t>(table->ref);
  return hash;
}

bool TnxNRecordHash::IsCurrent(uint64_t place) {
  return std::all_of(tables_.begin() + 1, tables_.end(), [&](const TnxSqlTableProxy* table) {
    return static_cast<uint64_t>(table->ref) == entries_.Get(++place);
  });
}

bool TnxNRecordHash::ContainsCurrent() {
  if (IsAmongFirst()) return true;
  const auto place = hashes_.Find(CurrentHash(), [&](uint64_t entry) { return IsCurrent(entry); });
  return place && (entries_.Get(*place) & BitOf(tables_.front()->ref)) != 0;
}

bool TnxNRecordHash::AddCurrent() {
  if (IsAmongFirst()) return false;
  if (first_count_ + tables_.size() <= first_.size()) {
    for (const TnxSqlTableProxy* table : tables_) first_[first_count_++] = table->ref;
    return true;
  }
  const uint64_t bit = BitOf(tables_.front()->ref);
  const auto is_current = [&](uint64_t entry) { return IsCurrent(entry); };
  if (const auto place = hashes_.FindOrAdd(CurrentHash(), entries_.Count(), is_current)) {
    const uint64_t bits = entries_.Get(*place);
    if ((bits & bit) != 0) return false;
    entries_.Set(*place, bits | bit);
    return true;
  }
  entries_.Append(bit);
  for (const TnxSqlTableProxy* table : tables_.subspan(1))
    entries_.Append(static_cast<uint64_t>(table->ref));
  return true;
}

}  // namespace nx
