#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/interface/abstract_session.h"

namespace nx {

class TnxLocaleDescriptor;
class TnxServerEngine;

// A session in this process.
class TnxServerSession : public TnxAbstractSession {
 public:
  TnxServerSession(TnxServerEngine& engine, Login login);
  ~TnxServerSession() override;

  [[nodiscard]] TnxServerEngine& Engine() const;
  // Throws the client out. Any thread.
  void Kick() { Failed(/*permanent=*/true); }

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

  // The same without entering the session, for any thread.
  ErrorCode ssPasswordAdd(std::string_view password);
  ErrorCode ssPasswordRemove(std::string_view password);
  void ssPasswordRemoveAll();
  // The session's passwords, the given one unless it is empty, and what extenders add.
  [[nodiscard]] TnxStrings ssBuildPasswords(std::string_view alias, std::string_view table,
                                            std::string_view password);
  // Counts the changes of the session's passwords.
  [[nodiscard]] uint64_t PasswordGeneration() const { return password_generation_; }

  // For the string literals of SQL: what the option "SQL_DEFAULT_LOCALE" said at the first call, or
  // null.
  [[nodiscard]] const TnxLocaleDescriptor* ClientDefaultLocale();

 private:
  TnxStrings passwords_;  // guarded by mutex_
  std::atomic<uint64_t> password_generation_ = 0;
  bool default_locale_checked_ = false;
  std::unique_ptr<TnxLocaleDescriptor> default_locale_;
};

}  // namespace nx
