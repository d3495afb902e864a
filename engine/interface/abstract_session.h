#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/service/session_notifications.h"
#include "engine/interface/base_server_engine.h"
#include "engine/interface/timeout_object.h"

namespace nx {

class TnxAbstractDatabase;
class TnxAbstractTransContext;

// One client of an engine, and the owner of its databases, transaction contexts and tasks.
//
// One thread at a time works in a session and its objects; a second one is refused. Aliases,
// opening databases, making contexts, closing what is inactive and Failed work beside it. The
// engine keeps the session until it is closed.
class TnxAbstractSession : public TnxAbstractTimeoutObject {
 public:
  static ErrorCode LookupByID(TnxSessionID id, std::shared_ptr<TnxAbstractSession>& session);

  [[nodiscard]] TnxBaseServerEngine& ServerEngine() const { return *asoServerEngine(); }
  [[nodiscard]] const std::string& UserName() const { return login_.user_name; }
  [[nodiscard]] const std::string& Password() const { return login_.password; }
  [[nodiscard]] const std::string& ConnectedFrom() const { return login_.connected_from; }
  [[nodiscard]] int32_t ClientVersion() const { return login_.client_version; }
  [[nodiscard]] virtual int32_t ServerVersion() const { return nxEngineVersion; }
  [[nodiscard]] int32_t MinVersion() const override;
  // True if somebody has checked who the client is. The engine itself checks no passwords of users.
  [[nodiscard]] virtual bool Authenticated() const { return false; }
  // Adds lines that tell other users whose session this is, for example those who wait for its
  // locks. Any thread may call.
  void GetUserInfo(TnxStrings& lines) const;
  [[nodiscard]] TnxSessionNotifications& SessionNotifications() { return notifications_; }

  // Any thread: calls off the running call, or the next one. After a permanent failure all objects
  // of the session end as soon as no call runs, and it refuses everything but Close.
  virtual void Failed(bool permanent);
  [[nodiscard]] bool CleanedUp() const { return cleaned_up_; }
  // The frame of the few operations that may run beside a call of the session.
  template <typename Work>
  ErrorCode BesideSession(Work work) {
    return Ended() ? ErrorCode::kInvalidHandle : Converting(work);
  }
  ErrorCode Close() override;

  // `enforce` makes the folder where it is missing. An empty new name or path keeps the old one.
  virtual ErrorCode AliasAdd(std::string_view alias, std::string_view path, bool enforce) = 0;
  virtual ErrorCode AliasDelete(std::string_view alias) = 0;
  virtual ErrorCode AliasModify(std::string_view alias, std::string_view new_name,
                                std::string_view new_path, bool enforce) = 0;
  // Appends to the list.
  virtual ErrorCode AliasGetList(std::vector<TnxAliasDescriptor>& list) = 0;
  virtual ErrorCode AliasGetPath(std::string_view alias, std::string& path) = 0;

  // The passwords that the session tries on every encrypted table.
  virtual ErrorCode PasswordAdd(std::string_view password) = 0;
  virtual ErrorCode PasswordRemove(std::string_view password) = 0;
  virtual ErrorCode PasswordRemoveAll() = 0;

  virtual ErrorCode CloseInactiveFolders() = 0;
  virtual ErrorCode CloseInactiveTables() = 0;

  // With the alias type "Name" an alias is given, with "Path" a folder; the empty path and those
  // that begin with "#" are in memory. Without a context the database has one of its own.
  virtual ErrorCode DatabaseOpen(std::shared_ptr<TnxAbstractDatabase>& database,
                                 std::string_view alias_type, std::string_view alias,
                                 TnxAbstractTransContext* context, TnxOpenMode open_mode,
                                 TnxShareMode share_mode, uint32_t timeout) = 0;
  virtual ErrorCode TransContextCreate(std::shared_ptr<TnxAbstractTransContext>& context,
                                       uint32_t timeout) = 0;

  virtual ErrorCode GetRegisteredClassList(TnxClassListType type, TnxStrings& list) = 0;

  void FillExceptionData(InxExceptionDataContainer& data) const override;

 protected:
  TnxAbstractSession(TnxBaseServerEngine& engine, Login login);

  void Open() override;
  void EndChildren() noexcept override;
  void DoEnd() noexcept override;

 private:
  void CleanUp();

  TnxSimpleLock session_lock_;
  const Login login_;
  const VariantDate connected_since_;
  std::optional<TnxBaseServerEngine::Admission> admission_;
  std::atomic<bool> cleaned_up_ = false;
  TnxSessionNotifications notifications_;
};

}  // namespace nx
