#pragma once

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "engine/storage/disk/block_types.h"

namespace nx {

// The records that were last added to a table. A new record may get the number of a deleted one,
// and its key too; only this tells the two apart for a cursor that has read the older one.
//
// Owned by the root table. For the transaction that has the table's exclusive link, unless more is
// said.
class NewRecords {
 public:
  using Moment = uint64_t;  // how many records had been added

  // For a transaction with a link that keeps writers out.
  [[nodiscard]] Moment Now() const { return count_; }
  // The moment that readers of committed records have reached. Any thread may call.
  [[nodiscard]] Moment Settled() const { return settled_.load(std::memory_order_relaxed); }

  void Add(RefNr ref);
  // A record was deleted.
  void NoteVacancy() {
    last_vacancy_ = count_;
    ++vacancies_;
  }
  // A rollback may have removed some records and brought back others.
  void NoteRollback() {
    NoteVacancy();
    ++rollbacks_;
  }
  // How often either was noted. While the number stays, no record takes the place of another one
  // that was there.
  [[nodiscard]] uint64_t Vacancies() const { return vacancies_; }
  [[nodiscard]] uint64_t Rollbacks() const { return rollbacks_; }
  // The transaction's changes have become visible, or were taken back.
  void Settle() { settled_.store(count_, std::memory_order_relaxed); }

  // Calls `take` for the records that were added since that moment, as far as they are remembered.
  template <typename Take>
  void ForEachSince(Moment since, Take take) const {
    for (Moment at = std::max(since, count_ - last_.size()); at < count_; ++at)
      take(last_[at % kRemembered]);
  }

  // True if the number may belong to another record than at that moment. When that isn't known the
  // answer is also true: after a rollback, and when more records were added since than are
  // remembered.
  [[nodiscard]] bool Replaced(RefNr ref, Moment since) const;

 private:
  static constexpr size_t kRemembered = 4096;

  Moment count_ = 0;
  std::atomic<Moment> settled_ = 0;
  std::optional<Moment> last_vacancy_;
  uint64_t vacancies_ = 0;
  uint64_t rollbacks_ = 0;
  std::vector<RefNr> last_;  // a ring, which grows to its size
};

}  // namespace nx
