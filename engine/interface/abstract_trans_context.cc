#include "engine/interface/abstract_trans_context.h"

#include "engine/interface/abstract_database.h"
#include "engine/interface/abstract_session.h"

namespace nx {

TnxAbstractTransContext::TnxAbstractTransContext(TnxAbstractSession& session, uint32_t timeout,
                                                 TnxAbstractDatabase* own_of)
    : TnxBaseTransContext(ObjectKind::kTransContext, session, timeout,
                          own_of == nullptr ? nullptr : &own_of->Lock()) {
  if (own_of != nullptr) LeaveUnlisted();
}

bool TnxAbstractTransContext::Attach(std::shared_ptr<TnxAbstractDatabase> database) {
  const std::lock_guard lock(mutex_);
  if (Ended()) return false;
  databases_.push_back(std::move(database));
  return true;
}

void TnxAbstractTransContext::Detach(const TnxAbstractDatabase& database) {
  const std::lock_guard lock(mutex_);
  std::erase_if(databases_, [&](const auto& other) { return other.get() == &database; });
}

// A database that can't get another context keeps this one, which refuses everything.
void TnxAbstractTransContext::DoEnd() noexcept {
  atcForceRollback();
  std::unique_lock lock(mutex_);
  const auto databases = std::exchange(databases_, {});
  lock.unlock();
  for (const auto& database : databases) IgnoreFailure([&] { database->adUseOwnTransContext(); });
}

void TnxAbstractTransContext::FillExceptionData(InxExceptionDataContainer& data) const {
  TnxBaseTransContext::FillExceptionData(data);
  data.AddObject("Session", *asoSession());
  const std::lock_guard lock(mutex_);
  data.AddString("AttachedDatabases", HowMany(databases_.size()));
}

}  // namespace nx
