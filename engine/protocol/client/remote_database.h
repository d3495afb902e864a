#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "engine/interface/abstract_database.h"
#include "engine/interface/statement_reply.h"
#include "engine/protocol/client/remote_object.h"

namespace nx {

// A database of another process's engine. Names are checked here, so that a wrong one costs no
// trip.
class TnxRemoteDatabase final : public RemoteTimed<TnxAbstractDatabase> {
 public:
  // If `context` is null, the database has a context of its own, with the ID `own_context` in the
  // server.
  TnxRemoteDatabase(Counterpart counterpart, Handle own_context, TnxAbstractSession& session,
                    TnxAbstractTransContext* context, uint32_t timeout);

  ErrorCode TableBuild(bool overwrite, std::string_view table, std::string_view password,
                       const TnxDataDictionary& dictionary, TnxTableScope scope,
                       bool allow_system) override;
  ErrorCode TableDelete(std::string_view table, std::string_view password) override;
  ErrorCode TableEmpty(std::string_view table, std::string_view password) override;
  ErrorCode TableRename(std::string_view old_name, std::string_view new_name,
                        std::string_view password) override;
  ErrorCode TableChangePassword(std::string_view table, std::string_view old_password,
                                std::string_view new_password) override;
  ErrorCode TableAddIndex(std::string_view table, std::string_view password,
                          const TnxIndexDescriptor& index, bool new_default) override;
  ErrorCode TableDropIndex(std::string_view table, std::string_view password,
                           std::string_view index_name, int32_t index_id) override;

  ErrorCode TableExists(std::string_view table, std::string_view password, bool& exists,
                        bool allow_system) override;
  ErrorCode TableGetDictionary(std::string_view table, std::string_view password,
                               TnxDataDictionary& dictionary) override;
  ErrorCode TableGetList(TnxStrings& list) override;
  ErrorCode TableAutoIncGet(std::string_view table, std::string_view password,
                            uint32_t& value) override;
  ErrorCode GetChangedTables(TnxStrings& tables) override;

  ErrorCode TablePack(std::string_view table, std::string_view password, Task& task) override;
  ErrorCode TableBackup(std::string_view table, std::string_view password,
                        TnxAbstractDatabase& target, Task& task) override;
  ErrorCode TableRebuildIndex(std::string_view table, std::string_view password,
                              std::string_view index_name, int32_t index_id, Task& task) override;
  ErrorCode TableRestructure(std::string_view table, std::string_view password,
                             const TnxDataDictionary& dictionary,
                             const TnxTableMapperDescriptor& mapper, bool allow_system,
                             Task& task) override;
  ErrorCode TableRecover(std::string_view table, std::string_view password, Task& task) override;
  ErrorCode TableVerifyChecksum(std::string_view table, std::string_view password, bool raw,
                                bool force_recheck, Task& task) override;

  ErrorCode CursorOpen(std::shared_ptr<TnxAbstractCursor>& cursor, std::string_view table,
                       std::string_view password, TnxOpenMode open_mode, TnxShareMode share_mode,
                       uint32_t timeout, bool allow_system) override;
  ErrorCode StatementAlloc(std::shared_ptr<TnxAbstractStatement>& statement,
                           uint32_t timeout) override;
  // Stands in remote_statement.cc, beside the other steps of statements.
  ErrorCode StatementExecDirect(const DirectStatement& statement,
                                std::shared_ptr<TnxAbstractCursor>& cursor,
                                TnxStatementExecDirectPhase& phase) override;

  ErrorCode GetFreespace(int64_t& free_space) override;
  ErrorCode GetPath(std::string& path) override;

 private:
  std::shared_ptr<TnxAbstractTransContext> MakeOwnContext() override;

  template <typename... Arguments>
  ErrorCode AskIfNamed(ErrorCode name_check, const message::MessageRef& request,
                       TnxEngineAction action, Arguments... arguments);
  // Extenders hear of a task only before it starts.
  template <typename Message, typename... Arguments>
  ErrorCode StartTask(ErrorCode name_check, Task& task, Message&& request, TnxEngineAction action,
                      Arguments... arguments);
  template <typename Message>
  ErrorCode Start(Message&& request, Task& task);
  // Gives a new task the database's priority. Otherwise it would have the session's.
  ErrorCode WithOwnPriority(ErrorCode started, const Task& task) const;

  Handle own_context_;
  ResultDictionary last_dictionary_;  // of direct statements
};

}  // namespace nx
