#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include "engine/base/error.h"
#include "engine/interface/timeout_object.h"
#include "engine/protocol/client/session_link.h"
#include "engine/protocol/message/common_messages.h"
#include "engine/protocol/remoting/remote_instance.h"

namespace nx {

// What every object of a remote engine adds to its abstract class: its counterpart in the server.
class InxRemoteObject {
 public:
  // The server's ID, which goes into messages. That of TnxAbstractServerObject names the object in
  // this process.
  [[nodiscard]] Handle RemoteID() const { return id_; }
  // Sent with every request, for the server to follow. New objects have that of their parent.
  [[nodiscard]] TnxThreadPriority RemoteThreadPriority() const { return priority_; }
  void SetRemoteThreadPriority(TnxThreadPriority priority) { priority_ = priority; }
  // The session's way to its server, for a host's own messages.
  [[nodiscard]] std::shared_ptr<InxSessionRequests> SessionRequests() const { return link_; }

 protected:
  struct Counterpart {
    std::shared_ptr<SessionLink> link;
    Handle id;
    TnxThreadPriority priority = TnxThreadPriority::kNormal;
    std::optional<ObjectKind> kind{};  // if the counterpart is of another kind than this object
  };
  InxRemoteObject(Counterpart counterpart, ObjectKind kind)
      : link_(std::move(counterpart.link)),
        kind_(counterpart.kind.value_or(kind)),
        id_(counterpart.id),
        priority_(counterpart.priority) {}
  ~InxRemoteObject() = default;

  [[nodiscard]] SessionLink::Target Target() const { return {kind_, id_, priority_}; }
  // The counterpart of a new object of the same session.
  [[nodiscard]] Counterpart Made(Handle id) const { return {link_, id, priority_}; }

  const std::shared_ptr<SessionLink> link_;

 private:
  const ObjectKind kind_;
  const Handle id_;
  std::atomic<TnxThreadPriority> priority_;
};

// A remote object on top of its abstract class. When it ends, it closes its counterpart.
template <typename Base>
class Remote : public Base, public InxRemoteObject {
 public:
  template <typename... Arguments>
  explicit Remote(Counterpart counterpart, Arguments&&... arguments)
      : Base(std::forward<Arguments>(arguments)...),
        InxRemoteObject(std::move(counterpart), Base::Kind()) {}

  // The server's object keeps the options.
  ErrorCode esoOptionSet(std::string_view name, std::string_view value) override {
    return Send(message::OptionSet{name, value});
  }
  ErrorCode esoOptionClear(std::string_view name) override {
    return Send(message::OptionClear{name});
  }
  ErrorCode esoOptionGet(std::string_view name, std::string& value) const override {
    return Get(message::OptionGet{{name}}, &message::OptionGet::value, value);
  }
  ErrorCode esoOptionGetEffective(std::string_view name, std::string& value) const override {
    return Get(message::OptionGetEffective{{name}}, &message::OptionGetEffective::value, value);
  }
  ErrorCode esoOptionList(TnxStrings& list) const override {
    return Get(message::OptionList{}, &message::OptionList::list, list);
  }
  ErrorCode esoOptionListEffective(TnxStrings& list) const override {
    return Get(message::OptionListEffective{}, &message::OptionListEffective::list, list);
  }

  // The instance is made in the server. What comes back stands for it here, as long as the session
  // lasts.
  HResult CreateInstanceFor(std::string_view path, const InstanceRequest& request,
                            std::shared_ptr<InxInterface>& instance) override {
    const auto [kind, id, priority, timeout] = Target();
    const RemoteInstanceTarget target{
        CreateInstanceMessage(kind),
        kind == ObjectKind::kSession ? std::nullopt : std::optional(id), path};
    return CreateRemoteInstance(link_, target, request, instance);
  }

 protected:
  [[nodiscard]] SessionLink::Target Target() const {
    SessionLink::Target target = InxRemoteObject::Target();
    if constexpr (std::is_base_of_v<TnxAbstractTimeoutObject, Base>) {
      target.timeout = this->Timeout();
    } else {
      target.timeout = this->asoSession()->Timeout();
    }
    return target;
  }
  // For a thread that is in the session.
  ErrorCode Send(const message::MessageRef& message) const { return link_->Ask(Target(), message); }
  // For requests that may run beside a call of the session.
  ErrorCode SendBeside(const message::MessageRef& message) const {
    return link_->AskBeside(Target(), message);
  }
  // Asks the extenders, does the work unless they refuse, and tells them afterwards.
  template <typename... Arguments>
  ErrorCode Announced(FunctionRef<ErrorCode()> work, TnxEngineAction action,
                      Arguments... arguments) {
    ErrorCode result = this->NotifyExtenders(action, /*before=*/true, arguments...);
    if (result == ErrorCode::kSuccess) result = work();
    if (result == ErrorCode::kSuccess) this->NotifyAfter(action, arguments...);
    return result;
  }
  // Sends the message and stores one field of the reply in `to`, which stays as it is after a
  // failure.
  template <typename Message, typename Part, typename Field>
  ErrorCode Get(Message message, Field Part::*field, Field& to) const {
    const ErrorCode code = Send(message);
    if (code == ErrorCode::kSuccess) to = std::move(message.*field);
    return code;
  }

  // Keeps the thread's error message: an object may end after a failure, but before the failure's
  // message is used.
  void TellServer(const message::MessageRef& message) const noexcept {
    IgnoreFailure([&] {
      const ConvertedException kept = GetLastConvertedException();
      link_->Tell(Target(), message);
      (void)nxSetMessage(kept.code, kept.message);
    });
  }
  void DoEnd() noexcept override {
    TellServer(message::Close{});
    Base::DoEnd();
  }
};

// A remote object whose operations run inside the session. The server applies their time limit.
template <typename Base>
class RemoteTimed : public Remote<Base> {
 public:
  using Remote<Base>::Remote;

  void SetTimeout(uint32_t timeout) override {
    if (timeout == this->Timeout()) return;
    Base::SetTimeout(timeout);
    this->TellServer(message::SetTimeout{timeout});
  }

 protected:
  // Enters the session, and turns exceptions into codes.
  ErrorCode Ask(const message::MessageRef& message) {
    return this->InSessionUntimed([&] { return this->Send(message); });
  }
  // Like Ask, but asks the extenders before, and tells them afterwards.
  template <typename... Arguments>
  ErrorCode Ask(const message::MessageRef& message, TnxEngineAction action,
                Arguments... arguments) {
    const auto send = [&] { return this->Send(message); };
    return this->InSessionUntimed([&] { return this->Announced(send, action, arguments...); });
  }
};

}  // namespace nx
