#include "engine/interface/base_server_engine.h"

#include <algorithm>

#include "engine/base/text.h"
#include "engine/base/value/value_text.h"
#include "engine/interface/abstract_session.h"
#include "engine/interface/engine_extender.h"

namespace nx {

TnxBaseServerEngine::Admission::Admission(TnxBaseServerEngine& engine) : engine_(engine) {
  const std::lock_guard lock(engine_.mutex_);
  if (!engine_.admitting_) throw EnxBaseException(ErrorCode::kInvalidHandle);
  ++engine_.admitted_;
}

TnxBaseServerEngine::Admission::~Admission() {
  const std::lock_guard lock(engine_.mutex_);
  if (--engine_.admitted_ == 0) engine_.all_done_.notify_all();
}

ErrorCode TnxBaseServerEngine::SessionOpen(std::shared_ptr<TnxAbstractSession>& session,
                                           std::string_view user_name, std::string_view password,
                                           std::string_view connected_from, uint32_t timeout) {
  return SessionOpenEx(session, {.user_name = std::string(user_name),
                                 .password = std::string(password),
                                 .connected_from = std::string(connected_from),
                                 .timeout = timeout});
}

std::vector<std::shared_ptr<TnxAbstractSession>> TnxBaseServerEngine::Sessions() const {
  const std::lock_guard lock(mutex_);
  return sessions_;
}

void TnxBaseServerEngine::AddSession(std::shared_ptr<TnxAbstractSession> session) {
  const std::lock_guard lock(mutex_);
  if (!admitting_) throw EnxBaseException(ErrorCode::kInvalidHandle);
  sessions_.push_back(std::move(session));
}

void TnxBaseServerEngine::RemoveSession(const TnxAbstractSession& session) {
  const std::lock_guard lock(mutex_);
  std::erase_if(sessions_, [&](const auto& other) { return other.get() == &session; });
}

void TnxBaseServerEngine::DoStarting() {
  const std::lock_guard lock(mutex_);
  admitting_ = true;
}

void TnxBaseServerEngine::DoStopping() {
  {
    const std::lock_guard lock(mutex_);
    admitting_ = false;
  }
  const auto sessions = Sessions();
  for (const auto& session : sessions) session->Failed(/*permanent=*/true);
  {
    std::unique_lock lock(mutex_);
    all_done_.wait(lock, [this] { return admitted_ == 0; });
  }
  for (const auto& session : sessions) session->End();
}

void TnxBaseServerEngine::AddDependent(TnxComponent& other) {
  auto* const monitor = dynamic_cast<TnxBaseEngineMonitor*>(&other);
  if (monitor == nullptr) return;
  const std::lock_guard lock(mutex_);
  monitors_.push_back(monitor);
  has_monitors_ = true;
}

void TnxBaseServerEngine::RemoveDependent(TnxComponent& other) {
  TnxStateComponent::RemoveDependent(other);
  const std::lock_guard lock(mutex_);
  std::erase_if(monitors_, [&](const TnxComponent* monitor) { return monitor == &other; });
  has_monitors_ = !monitors_.empty();
}

void TnxBaseServerEngine::ForEachStartedMonitor(
    FunctionRef<void(TnxBaseEngineMonitor&)> call) const {
  if (!has_monitors_) return;
  std::unique_lock lock(mutex_);
  const std::vector<TnxBaseEngineMonitor*> monitors = monitors_;
  lock.unlock();
  for (TnxBaseEngineMonitor* const monitor : monitors)
    if (monitor->State() == TnxState::nxsStarted) call(*monitor);
}

HResult TnxBaseServerEngine::bseCreateInstance(std::string_view name,
                                               const InstanceRequest& request,
                                               std::shared_ptr<InxInterface>& instance) {
  if (EqualIgnoringAsciiCase(name, "<ServerEngine>")) return nxcCreateInstance(request, instance);
  instance = nullptr;
  HResult status = HResult::E_NOINTERFACE;
  const ReadAccess others_stay = HoldLinks();
  ForEachDependent([&](TnxComponent& other) {
    const bool meant = name.empty() || EqualIgnoringAsciiCase(name, other.Name());
    if (instance == nullptr && meant) status = other.nxcCreateInstance(request, instance);
  });
  return instance == nullptr ? HResult::E_NOINTERFACE : status;
}

void TnxBaseServerEngine::AddFigure(Statistics& statistics, std::string_view caption,
                                    int64_t figure) {
  statistics.emplace_back(caption, nxFormatThousands(figure));
}

void TnxBaseServerEngine::GetStatsValues(Statistics& statistics) const {
  TnxStateComponent::GetStatsValues(statistics);
  AddFigure(statistics, "Sessions", SessionCount());
  AddFigure(statistics, "Databases", DatabaseCount());
  AddFigure(statistics, "Transaction Contexts", TransContextCount());
  AddFigure(statistics, "Cursors", CursorCount());
  AddFigure(statistics, "Statements", StatementCount());
}

}  // namespace nx
