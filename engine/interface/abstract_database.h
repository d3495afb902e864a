#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/service/remotable.h"
#include "engine/interface/abstract_trans_context.h"
#include "engine/interface/base_server_engine.h"

namespace nx {

class TnxAbstractStatement;
class TnxAbstractTaskInfo;
class TnxDataDictionary;
class TnxIndexDescriptor;
class TnxStream;
struct TnxTableMapperDescriptor;

// All steps of a statement in one call. Streams take the answers of the steps and may be null.
struct DirectStatement {
  uint32_t timeout = 0;
  TnxStatementType type = TnxStatementType::stQuery;
  std::string_view text{};
  TnxSqlParamList* params = nullptr;
  TnxOpenMode open_mode = TnxOpenMode::omReadOnly;  // of the result
  TnxStream* prepare_stream = nullptr;
  TnxStream* set_params_stream = nullptr;
  TnxStream* exec_stream = nullptr;        // without it exceptions aren't turned into codes
  TnxStream* get_params_stream = nullptr;  // without it the parameters aren't read back
};

// What a database offers through CreateInstanceFor, with the path "<Self>".
class InxAbstractDatabase31000 : public InxInterface {
 public:
  static constexpr Guid kClassID = nxGuid("{5C00AAC9-F6CE-4ECB-BE82-FBED01C2CCE6}");
  static constexpr Guid kInterfaceID = nxGuid("{41BDEED6-5BC3-4599-9212-15DEDBCD55C0}");
  // Reports a failure by an exception.
  virtual TnxStrings GetTablesNeedingPack() = 0;
  NX_REMOTABLE(InxInterface, GetTablesNeedingPack);
};

// A session's way to the tables of one folder, and the owner of its cursors and statements.
//
// The password that an operation takes may be empty. It is tried after those of the session.
// `allow_system` admits names that begin with "$". Operations that return a task go on in the
// background.
class TnxAbstractDatabase : public TnxBaseTransContext {
 public:
  using Task = std::shared_ptr<TnxAbstractTaskInfo>;

  [[nodiscard]] TnxAbstractSession& Session() const { return *asoSession(); }
  // When its context is closed, the database gets another one. Any thread may call.
  [[nodiscard]] std::shared_ptr<TnxAbstractTransContext> TransContext() const;
  // Identifies the context. Only for comparisons, by the thread that is in the session.
  [[nodiscard]] const void* ContextKey() const { return context_.get(); }
  // True if the database's own option "ALLOWSYSTEMTABLEACCESS" is "1".
  [[nodiscard]] bool ExplicitAllowSystem() const;
  void SetTimeout(uint32_t timeout) override;

  ErrorCode TransactionStart(bool fail_safe, bool snapshot) override;
  ErrorCode TransactionStartWith(bool fail_safe, bool snapshot,
                                 std::span<TnxAbstractCursor* const> cursors) override;
  ErrorCode TransactionCommit() override;
  ErrorCode TransactionRollback() override;
  ErrorCode TransactionCorrupted() override;
  ErrorCode TransactionGetLevel(int32_t& level) override;

  virtual ErrorCode TableBuild(bool overwrite, std::string_view table, std::string_view password,
                               const TnxDataDictionary& dictionary, TnxTableScope scope,
                               bool allow_system) = 0;
  virtual ErrorCode TableDelete(std::string_view table, std::string_view password) = 0;
  virtual ErrorCode TableEmpty(std::string_view table, std::string_view password) = 0;
  virtual ErrorCode TableRename(std::string_view old_name, std::string_view new_name,
                                std::string_view password) = 0;
  virtual ErrorCode TableChangePassword(std::string_view table, std::string_view old_password,
                                        std::string_view new_password) = 0;
  virtual ErrorCode TableAddIndex(std::string_view table, std::string_view password,
                                  const TnxIndexDescriptor& index, bool new_default) = 0;
  // An index is given by its name or, where that is empty, by its number.
  virtual ErrorCode TableDropIndex(std::string_view table, std::string_view password,
                                   std::string_view index_name, int32_t index_id) = 0;

  virtual ErrorCode TableExists(std::string_view table, std::string_view password, bool& exists,
                                bool allow_system) = 0;
  virtual ErrorCode TableGetDictionary(std::string_view table, std::string_view password,
                                       TnxDataDictionary& dictionary) = 0;
  virtual ErrorCode TableGetList(TnxStrings& list) = 0;
  virtual ErrorCode TableAutoIncGet(std::string_view table, std::string_view password,
                                    uint32_t& value) = 0;
  // Adds the tables of the database's cursors that have changed since the last call.
  virtual ErrorCode GetChangedTables(TnxStrings& tables) = 0;

  virtual ErrorCode TablePack(std::string_view table, std::string_view password, Task& task) = 0;
  virtual ErrorCode TableBackup(std::string_view table, std::string_view password,
                                TnxAbstractDatabase& target, Task& task) = 0;
  virtual ErrorCode TableRebuildIndex(std::string_view table, std::string_view password,
                                      std::string_view index_name, int32_t index_id,
                                      Task& task) = 0;
  virtual ErrorCode TableRestructure(std::string_view table, std::string_view password,
                                     const TnxDataDictionary& dictionary,
                                     const TnxTableMapperDescriptor& mapper, bool allow_system,
                                     Task& task) = 0;
  virtual ErrorCode TableRecover(std::string_view table, std::string_view password, Task& task) = 0;
  virtual ErrorCode TableVerifyChecksum(std::string_view table, std::string_view password, bool raw,
                                        bool force_recheck, Task& task) = 0;

  virtual ErrorCode CursorOpen(std::shared_ptr<TnxAbstractCursor>& cursor, std::string_view table,
                               std::string_view password, TnxOpenMode open_mode,
                               TnxShareMode share_mode, uint32_t timeout, bool allow_system) = 0;
  virtual ErrorCode StatementAlloc(std::shared_ptr<TnxAbstractStatement>& statement,
                                   uint32_t timeout) = 0;
  // The phase names the step that failed, or is sedFree.
  virtual ErrorCode StatementExecDirect(const DirectStatement& statement,
                                        std::shared_ptr<TnxAbstractCursor>& cursor,
                                        TnxStatementExecDirectPhase& phase) = 0;

  // In kilobytes.
  virtual ErrorCode GetFreespace(int64_t& free_space) = 0;
  // Any thread may call this, also beside another call of the session.
  virtual ErrorCode GetPath(std::string& path) = 0;

  void FillExceptionData(InxExceptionDataContainer& data) const override;

 protected:
  // The context may be null. By default the database shares the lock of its session, so that one
  // thread at a time uses both. With a `lock` of its own it can be used beside the session.
  TnxAbstractDatabase(TnxAbstractSession& session, TnxAbstractTransContext* context,
                      uint32_t timeout, TnxSimpleLock* lock = nullptr);

  // A context for this database alone.
  virtual std::shared_ptr<TnxAbstractTransContext> MakeOwnContext() = 0;

  void Open() override;
  void DoEnd() noexcept override;
  void AfterEnd() noexcept override { admission_.reset(); }
  [[nodiscard]] std::shared_ptr<const TnxExtendableServerObject> esoOptionParent() const override;
  [[nodiscard]] TnxExtendableServerObject* ObjectAt(const Inside& inside,
                                                    std::string_view step) override;
  // For the thread that is in the session.
  [[nodiscard]] TnxAbstractTransContext& Context() const { return *context_; }

 private:
  friend class TnxAbstractTransContext;

  void adUseOwnTransContext();
  [[nodiscard]] std::shared_ptr<TnxAbstractTransContext> HoldContext() const;

  std::optional<TnxBaseServerEngine::Admission> admission_;
  // Both are changed under mutex_, by the thread that is in the session.
  std::shared_ptr<TnxAbstractTransContext> context_;
  bool owns_context_ = false;
};

}  // namespace nx
