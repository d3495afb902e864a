#pragma once

#include <array>
#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/guid.h"
#include "engine/base/service/login.h"
#include "engine/base/service/state_component.h"
#include "engine/interface/extendable_object.h"

namespace nx {

class TnxBaseEngineMonitor;

// What clients open their sessions on, in this process or in another one.
//
// Any thread may open sessions. When the engine stops, it throws them all out and waits until what
// they did has ended.
class TnxBaseServerEngine : public TnxStateComponent {
 public:
  [[nodiscard]] virtual Guid ServerGuid() const = 0;
  [[nodiscard]] virtual std::string ServerName() const = 0;

  // Throws when the engine isn't started.
  virtual ErrorCode SessionOpenEx(std::shared_ptr<TnxAbstractSession>& session,
                                  const Login& login) = 0;
  ErrorCode SessionOpen(std::shared_ptr<TnxAbstractSession>& session, std::string_view user_name,
                        std::string_view password, std::string_view connected_from,
                        uint32_t timeout);
  [[nodiscard]] std::vector<std::shared_ptr<TnxAbstractSession>> Sessions() const;

  [[nodiscard]] int32_t SessionCount() const { return Count(ObjectKind::kSession); }
  [[nodiscard]] int32_t DatabaseCount() const { return Count(ObjectKind::kDatabase); }
  [[nodiscard]] int32_t TransContextCount() const { return Count(ObjectKind::kTransContext); }
  [[nodiscard]] int32_t CursorCount() const { return Count(ObjectKind::kCursor); }
  [[nodiscard]] int32_t StatementCount() const { return Count(ObjectKind::kStatement); }

  // "<ServerEngine>" asks the engine; any other name the linked components of that name, the empty
  // one all of them.
  virtual HResult bseCreateInstance(std::string_view name, const InstanceRequest& request,
                                    std::shared_ptr<InxInterface>& instance);

  void GetStatsValues(Statistics& statistics) const override;

  // Work that the engine's stop waits for: a session until it has cleaned up, a database until it
  // has ended. An engine that stops refuses it with kInvalidHandle.
  class Admission {
   public:
    explicit Admission(TnxBaseServerEngine& engine);
    ~Admission();
    Admission(const Admission&) = delete;
    Admission& operator=(const Admission&) = delete;

   private:
    TnxBaseServerEngine& engine_;
  };

 protected:
  [[nodiscard]] int32_t Count(ObjectKind kind) const {
    return counts_[static_cast<size_t>(kind)].value;
  }
  // With separators between the thousands.
  static void AddFigure(Statistics& statistics, std::string_view caption, int64_t figure);

  void DoStarting() override;
  void DoStopping() override;
  [[nodiscard]] bool HasUptime() const override { return true; }
  void AddDependent(TnxComponent& other) override;
  void RemoveDependent(TnxComponent& other) override;

 private:
  friend class TnxAbstractServerObject;
  friend class TnxAbstractSession;
  friend class TnxExtendableServerObject;

  void AddSession(std::shared_ptr<TnxAbstractSession> session);
  void RemoveSession(const TnxAbstractSession& session);
  void ForEachStartedMonitor(FunctionRef<void(TnxBaseEngineMonitor&)> call) const;

  struct alignas(64) Counter {
    std::atomic<int32_t> value = 0;
  };
  std::array<Counter, static_cast<size_t>(ObjectKind::kFolder) + 1> counts_;
  std::atomic<bool> has_monitors_ = false;

  mutable std::mutex mutex_;  // guards what follows
  std::vector<std::shared_ptr<TnxAbstractSession>> sessions_;
  std::vector<TnxBaseEngineMonitor*> monitors_;
  bool admitting_ = false;
  size_t admitted_ = 0;
  std::condition_variable all_done_;
};

}  // namespace nx
