#include "engine/server/table/table_users.h"

#include <algorithm>

#include "engine/interface/abstract_database.h"
#include "engine/server/table/table_use.h"

namespace nx {
namespace {

using enum TnxShareMode;

bool Writes(const TableUse& use) { return use.OpenMode() != TnxOpenMode::omReadOnly; }

}  // namespace

bool TableUsers::TryAdd(TableUse& use) {
  const std::lock_guard lock(mutex_);
  if (reserved_for_ != nullptr && reserved_for_ != use.Database().ContextKey()) return false;
  if (!use.mode_.ignore_exclusive && Conflicts(use)) return false;
  uses_.push_back(&use);
  return true;
}

// Only cursors on the same table conflict, not those on different tables inside one root. Cursors
// that joined with `ignore_exclusive` aren't asked: the oldest cursor tells whether the table is
// exclusive.
bool TableUsers::Conflicts(const TableUse& use) const {
  bool oldest = true;
  for (const TableUse* const other : uses_) {
    if (&other->Table() != &use.Table()) continue;
    if (use.ShareMode() == smExclusive) return true;
    if (std::exchange(oldest, false) && other->ShareMode() == smExclusive) return true;
    if (Writes(use) && other->ShareMode() == smShareRead) return true;
    if (use.ShareMode() == smShareRead) {
      if (Writes(*other)) return true;
    } else if (!Writes(use) || (other->ShareMode() == smShared && Writes(*other))) {
      return false;
    }
  }
  return false;
}

bool TableUsers::Remove(const TableUse& use) {
  const std::lock_guard lock(mutex_);
  uses_.erase(std::find(uses_.rbegin(), uses_.rend(), &use).base() - 1);
  if (uses_.empty()) unused_since_ = NowTicks();
  return uses_.empty();
}

bool TableUsers::Empty() const { return UnusedSince().has_value(); }

std::optional<Ticks> TableUsers::UnusedSince() const {
  const std::lock_guard lock(mutex_);
  return uses_.empty() ? std::optional(unused_since_) : std::nullopt;
}

std::vector<TableUsers::User> TableUsers::All() const {
  const std::lock_guard lock(mutex_);
  std::vector<User> users;
  for (const TableUse* const use : uses_)
    users.push_back({&use->Table(), &use->Database(), use->session});
  return users;
}

void TableUsers::SetOnRequestClose(TableUse& use, std::function<void()> request) {
  const std::lock_guard lock(mutex_);
  use.on_request_close_.swap(request);
}

void TableUsers::RequestClose() {
  std::vector<std::function<void()>> requests;
  {
    const std::lock_guard lock(mutex_);
    for (const TableUse* const use : uses_)
      if (use->on_request_close_) requests.push_back(use->on_request_close_);
  }
  for (const auto& request : requests) IgnoreFailure(request);
}

bool TableUsers::TryReserve(const TableUse& use) {
  const TnxAbstractDatabase& database = use.Database();
  const std::lock_guard lock(mutex_);
  // The transaction context of another database can change at any time, unless that database shares
  // this one's session lock.
  const bool alone = std::ranges::all_of(uses_, [&](const TableUse* other) {
    return &other->Database().Lock() == &database.Lock() &&
           other->Database().ContextKey() == database.ContextKey();
  });
  if (alone) reserved_for_ = database.ContextKey();
  return alone;
}

void TableUsers::EndReservation() {
  const std::lock_guard lock(mutex_);
  reserved_for_ = nullptr;
}

bool TableUsers::ReservedFor(const TnxAbstractTransContext* context) const {
  const std::lock_guard lock(mutex_);
  return reserved_for_ != nullptr && reserved_for_ == context;
}

}  // namespace nx
