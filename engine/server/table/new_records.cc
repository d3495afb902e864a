#include "engine/server/table/new_records.h"

namespace nx {

void NewRecords::Add(RefNr ref) {
  if (last_.size() < kRemembered) last_.emplace_back();
  last_[count_++ % kRemembered] = ref;
}

bool NewRecords::Replaced(RefNr ref, Moment since) const {
  if (!last_vacancy_ || *last_vacancy_ < since) return false;
  if (count_ - since > kRemembered) return true;
  for (Moment moment = since; moment < count_; ++moment)
    if (last_[moment % kRemembered] == ref) return true;
  return false;
}

}  // namespace nx
