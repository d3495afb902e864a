#include "engine/sql/query_log.h"

#include "engine/base/thread/thread_context.h"
#include "engine/base/value/date_time.h"
#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/server/session/server_database.h"
#include "engine/sql/text/passwords.h"

namespace nx {
namespace {

constexpr uint32_t kTimeout = 10'000;
constexpr int32_t kNameLength = 100;

void DescribeLog(TnxDataDictionary& dictionary) {
  using enum TnxFieldType;
  const auto add = [&](std::string_view name, TnxFieldType type, int32_t units, bool required) {
    dictionary.FieldsDescriptor().AddField(name, "",
                                           {.type = type, .units = units, .required = required});
  };
  add("LogID", nxtAutoInc, 10, true);
  add("Finished", nxtBoolean, 0, true);
  add("StartTime", nxtDateTime, 0, true);
  add("EndTime", nxtDateTime, 0, false);
  add("AliasName", nxtWideString, kNameLength, true);
  add("UserName", nxtWideString, kNameLength, false);
  add("Timeout", nxtWord32, 10, false);
  add("ErrorCode", nxtInt32, 0, false);
  add("ErrorString", nxtBlobMemo, 0, false);
  add("Query", nxtBlobMemo, 0, false);
}

Variant NameValue(std::string_view name) { return Variant(ToUtf16(name).substr(0, kNameLength)); }

}  // namespace

void QueryLog::SetPlace(std::string_view path, std::string_view table) {
  const std::lock_guard lock(mutex_);
  CloseSession();
  path_ = path;
  table_name_ = table;
}

QueryLog::Row QueryLog::LogStatementStart(TnxServerDatabase& database,
                                          std::string_view text) noexcept {
  const uint32_t time_left = GetThreadTimeoutRemaining().value_or(0);
  const UninterruptedWork uninterrupted;
  const std::lock_guard lock(mutex_);
  try {
    if (!table_) Open(database.Session().ServerEngine());
    table_->Insert();
    table_->SetValueByName("AliasName", NameValue(database.Alias()));
    table_->SetValueByName("UserName", NameValue(database.Session().UserName()));
    table_->SetValueByName("Finished", Variant(false));
    table_->SetValueByName("StartTime", Variant(Now()));
    table_->SetValueByName("Timeout", Variant(time_left));
    table_->SetBlobFromString("Query", ToUtf16(HidePasswords(text)));
    table_->Post();
    int32_t index = -1;
    nxCheckErrorCode(cursor_->GetIndexID(index));
    Row row(cursor_->TableDescriptor().BookmarkSize(index));
    nxCheckErrorCode(cursor_->GetBookmark(row));
    return row;
  } catch (const std::exception&) {
    // The session may have been thrown out.
    CloseSession();
    return {};
  }
}

void QueryLog::LogStatementEnd(const Row& row, ErrorCode code, std::string_view message) noexcept {
  const UninterruptedWork uninterrupted;
  const std::lock_guard lock(mutex_);
  if (row.empty() || !table_) return;
  try {
    nxCheckErrorCode(cursor_->SetToBookmark(row));
    table_->Edit();
    table_->SetValueByName("Finished", Variant(true));
    table_->SetValueByName("EndTime", Variant(Now()));
    table_->SetValueByName("ErrorCode", Variant(static_cast<int32_t>(code)));
    if (!message.empty()) table_->SetBlobFromString("ErrorString", ToUtf16(message));
    table_->Post();
  } catch (const std::exception&) {
    IgnoreFailure([&] { table_->Cancel(); });
  }
}

void QueryLog::Close() noexcept {
  const std::lock_guard lock(mutex_);
  CloseSession();
}

void QueryLog::Open(TnxBaseServerEngine& engine) {
  using enum TnxOpenMode;
  using enum TnxShareMode;
  nxCheckErrorCode(engine.SessionOpenEx(session_, {.timeout = kTimeout}));
  std::shared_ptr<TnxAbstractDatabase> database;
  nxCheckErrorCode(
      session_->DatabaseOpen(database, "Path", path_, nullptr, omReadWrite, smShared, kTimeout));
  bool exists = false;
  nxCheckErrorCode(database->TableExists(table_name_, "", exists, true));
  if (!exists) {
    TnxDataDictionary dictionary;
    DescribeLog(dictionary);
    nxCheckErrorCode(database->TableBuild(false, table_name_, "", dictionary,
                                          TnxTableScope::tsPersistent, true));
  }
  nxCheckErrorCode(
      database->CursorOpen(cursor_, table_name_, "", omReadWrite, smShared, kTimeout, true));
  table_.emplace(cursor_, table_name_, false);
}

void QueryLog::CloseSession() noexcept {
  table_.reset();
  cursor_.reset();
  if (session_) IgnoreFailure([&] { (void)session_->Close(); });
  session_.reset();
}

}  // namespace nx
