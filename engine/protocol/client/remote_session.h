#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/interface/abstract_session.h"
#include "engine/interface/abstract_task_info.h"
#include "engine/protocol/client/remote_object.h"

namespace nx {

class TnxRemoteServerEngine;

// A session of another process's engine. What the server lets run beside a call runs beside it here
// too, over a connection of its own.
class TnxRemoteSession final : public RemoteTimed<TnxAbstractSession> {
 public:
  TnxRemoteSession(std::shared_ptr<SessionLink> link, TnxRemoteServerEngine& engine,
                   const Login& login);

  [[nodiscard]] int32_t ServerVersion() const override { return link_->ServerVersion(); }
  void Failed(bool permanent) override;

  ErrorCode AliasAdd(std::string_view alias, std::string_view path, bool enforce) override;
  ErrorCode AliasDelete(std::string_view alias) override;
  ErrorCode AliasModify(std::string_view alias, std::string_view new_name,
                        std::string_view new_path, bool enforce) override;
  ErrorCode AliasGetList(std::vector<TnxAliasDescriptor>& list) override;
  ErrorCode AliasGetPath(std::string_view alias, std::string& path) override;

  ErrorCode PasswordAdd(std::string_view password) override;
  ErrorCode PasswordRemove(std::string_view password) override;
  ErrorCode PasswordRemoveAll() override;

  ErrorCode CloseInactiveFolders() override;
  ErrorCode CloseInactiveTables() override;

  ErrorCode DatabaseOpen(std::shared_ptr<TnxAbstractDatabase>& database,
                         std::string_view alias_type, std::string_view alias,
                         TnxAbstractTransContext* context, TnxOpenMode open_mode,
                         TnxShareMode share_mode, uint32_t timeout) override;
  ErrorCode TransContextCreate(std::shared_ptr<TnxAbstractTransContext>& context,
                               uint32_t timeout) override;
  ErrorCode GetRegisteredClassList(TnxClassListType type, TnxStrings& list) override;

  // Makes the object for a task of the server.
  [[nodiscard]] std::shared_ptr<TnxAbstractTaskInfo> CreateTaskInfo(Handle task);

 private:
  struct KnownAliases {
    std::vector<TnxAliasDescriptor> list;
    uint64_t generation;
  };

  void Open() override;
  void DoEnd() noexcept override;

  // Runs work beside the session's other calls. Asks the extenders before, and tells them
  // afterwards.
  template <typename... Arguments>
  ErrorCode Beside(FunctionRef<ErrorCode()> work, TnxEngineAction action, Arguments... arguments) {
    return BesideSession([&] { return Announced(work, action, arguments...); });
  }
  [[nodiscard]] TnxRemoteServerEngine& Engine() const;
  [[nodiscard]] std::optional<std::vector<TnxAliasDescriptor>> CachedAliases() const;

  mutable std::mutex aliases_mutex_;  // guards aliases_
  std::optional<KnownAliases> aliases_;
};

}  // namespace nx
