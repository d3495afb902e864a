#pragma once

#include <any>
#include <array>
#include <atomic>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/base/function_ref.h"
#include "engine/base/service/interface.h"
#include "engine/interface/engine_action.h"
#include "engine/interface/engine_types.h"
#include "engine/interface/server_object.h"
#include "engine/interface/simple_lock.h"

namespace nx {

class TnxBaseEngineExtender;

// An object with named options, and with extenders that hear of its operations and may refuse them.
// Neither costs anything while there are none. Both may be used by any thread.
class TnxExtendableServerObject : public TnxAbstractServerObject, public InxInstanceSource {
 public:
  // The object's options. Their names ignore case, and lists hold "name=value". Setting an empty
  // value removes an option; asking for a missing one returns kObjectNotFound. The effective
  // options include those of the objects above this one. Each call enters the object's session, if
  // it has one, and throws when the session refuses.
  ErrorCode OptionSet(std::string_view name, std::string_view value);
  ErrorCode OptionClear(std::string_view name);
  ErrorCode OptionGet(std::string_view name, std::string& value);
  ErrorCode OptionGetEffective(std::string_view name, std::string& value);
  ErrorCode OptionList(TnxStrings& list);
  ErrorCode OptionListEffective(TnxStrings& list);
  // The same for the thread that is in the object's session.
  virtual ErrorCode esoOptionSet(std::string_view name, std::string_view value);
  virtual ErrorCode esoOptionClear(std::string_view name);
  virtual ErrorCode esoOptionGet(std::string_view name, std::string& value) const;
  virtual ErrorCode esoOptionGetEffective(std::string_view name, std::string& value) const;
  virtual ErrorCode esoOptionList(TnxStrings& list) const;
  virtual ErrorCode esoOptionListEffective(TnxStrings& list) const;

  // The object keeps the extender until the object ends or the extender's monitor stops.
  void AttachExtender(std::shared_ptr<TnxBaseEngineExtender> extender);
  void DetachExtender(const TnxBaseEngineExtender& extender);
  // The first extender of that class; null when there is none.
  template <typename T>
  [[nodiscard]] std::shared_ptr<T> GetExtenderOfType() const {
    if (const auto extenders = Extenders())
      for (const auto& extender : *extenders)
        if (auto found = std::dynamic_pointer_cast<T>(extender)) return found;
    return nullptr;
  }

  [[nodiscard]] bool ExtendersWant(TnxEngineAction action) const {
    return (actions_.load(std::memory_order_relaxed) & ActionSet(action)) != 0;
  }
  // Asks the extenders one after the other, until one answers with something other than success,
  // and returns that answer. The caller holds no lock.
  template <typename... Arguments>
  ErrorCode NotifyExtenders(TnxEngineAction action, bool before, Arguments... arguments) {
    if (!ExtendersWant(action)) return ErrorCode::kSuccess;
    const std::array<std::any, sizeof...(arguments)> values = {std::any(arguments)...};
    return TellExtenders(action, before, values);
  }
  // Asks the extenders before an operation, and throws if one refuses it.
  template <typename... Arguments>
  void NotifyBefore(TnxEngineAction action, Arguments... arguments) {
    if (ExtendersWant(action))
      nxCheckErrorCode(NotifyExtenders(action, /*before=*/true, arguments...));
  }
  template <typename... Arguments>
  void NotifyAfter(TnxEngineAction action, Arguments... arguments) {
    (void)NotifyExtenders(action, /*before=*/false, arguments...);
  }

  // Between these two calls, extenders that guard the object or its children let the engine's own
  // work through.
  void BeginIgnoreSecurity() { ++ignore_security_; }
  void EndIgnoreSecurity() { --ignore_security_; }
  [[nodiscard]] bool IgnoreSecurity() const;

  // Follows a path such as "<Database>.<Folder>.<Extenders>" and asks what it leads to. Names that
  // no object knows go to the engine. The instance is null after a failure.
  virtual HResult CreateInstanceFor(std::string_view path, const InstanceRequest& request,
                                    std::shared_ptr<InxInterface>& instance);

  void FillExceptionData(InxExceptionDataContainer& data) const override;

 protected:
  using TnxAbstractServerObject::TnxAbstractServerObject;

  // Where an option is looked up that the object doesn't have: first in the folder or table that it
  // shares with other sessions, then in its parent.
  [[nodiscard]] virtual const TnxExtendableServerObject* SharedOptions() const { return nullptr; }
  [[nodiscard]] virtual std::shared_ptr<const TnxExtendableServerObject> esoOptionParent() const;
  // The value is empty where the option is gone.
  virtual void esoOptionChanged(std::string_view /*name*/, std::string_view /*value*/) {}
  // Runs the work inside the object's session, if it has one.
  virtual ErrorCode Exclusively(FunctionRef<ErrorCode(const Inside&)> work) {
    return work(Inside());
  }

  // The object to which one step of a path leads, such as "<Folder>"; null for an unknown step.
  // This implementation knows the object itself and the objects above it, by their kinds.
  [[nodiscard]] virtual TnxExtendableServerObject* ObjectAt(const Inside& inside,
                                                            std::string_view step);

 private:
  using ExtenderList = std::vector<std::shared_ptr<TnxBaseEngineExtender>>;

  void AnnounceBirth() override;
  void AnnounceEnd() noexcept override;
  void DropExtenders() noexcept override;

  [[nodiscard]] std::shared_ptr<const ExtenderList> Extenders() const;
  ErrorCode TellExtenders(TnxEngineAction action, bool before, std::span<const std::any> arguments);

  std::atomic<TnxEngineActions> actions_ = 0;  // all that any extender has ever asked for
  std::atomic<int32_t> ignore_security_ = 0;
  std::atomic<bool> had_options_ = false;  // spares most searches the lock
  bool announced_ = false;
  // Guarded by mutex_. The list is replaced, never changed, so that it is walked without the lock.
  std::shared_ptr<const ExtenderList> extenders_;
  std::vector<std::pair<std::string, std::string>> options_;
};

}  // namespace nx
