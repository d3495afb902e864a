#include "engine/sql/sql_statement.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <utility>

#include "engine/base/service/error_conversion.h"
#include "engine/base/thread/task_cancel.h"
#include "engine/interface/statement_parameters.h"
#include "engine/server/cursor/table_cursor.h"
#include "engine/server/session/server_session.h"
#include "engine/sql/expression/parameter.h"
#include "engine/sql/known_texts.h"
#include "engine/sql/routine/session_statements.h"
#include "engine/sql/sql_engine.h"
#include "engine/sql/text/passwords.h"
#include "engine/sql/tree/parse.h"

namespace nx {
namespace {

using enum TnxEngineAction;

int32_t AtMostInt32(int64_t count) {
  return static_cast<int32_t>(std::min<int64_t>(count, INT32_MAX));
}

// Each line in double quotes, with those inside it doubled, and commas between them.
std::string CommaText(const std::vector<std::string>& lines) {
  std::string text;
  for (const std::string& line : lines) {
    text += text.empty() ? "\"" : ",\"";
    for (const char c : line) text.append(c == '"' ? 2 : 1, c);
    text += '"';
  }
  return text;
}

// What describes a value in an error, which travels to the client whole.
Variant BeginningOf(const Variant& value) {
  constexpr size_t kMost = 200;
  if (value.GetKind() == Variant::Kind::kText && value.Text().size() > kMost)
    return Variant(std::u16string(value.Text().substr(0, kMost)) + u"…");
  if (value.GetKind() == Variant::Kind::kBytes && value.ByteArray().size() > kMost)
    return Variant(value.ByteArray().first(kMost));
  return value;
}

// The message for a failure that has undone the transaction. The standard texts of a deadlock and
// of a transaction that can't be committed ask for a ROLLBACK, which would be refused now.
std::string WithoutRequest(ErrorCode code, const std::string& message) {
  constexpr std::string_view kRequest = "You need to rollback this transaction.";
  const std::string_view standard = nxErrorCodeToMessage(code);
  const size_t mark = message.find(kStandardMessageMark);
  if (!standard.ends_with(kRequest) || (mark == message.npos && !message.empty())) return message;
  std::string text(standard.substr(0, standard.size() - kRequest.size()));
  text += "The transaction is undone.";
  return message.empty() ? text
                         : std::string(message).replace(mark, kStandardMessageMark.size(), text);
}

void CheckParameterCount(size_t given, size_t there) {
  if (given == there) return;
  throw EnxBaseException(ErrorCode::kInvalidParameter,
                         fmt::format("The statement has {} parameters, not {}", there, given));
}

void CheckMostParameters(size_t given, size_t there, std::string_view verb) {
  if (given <= there) return;
  if (there == 0)
    throw EnxInternalSQLException(
        fmt::format("Error: Attempt to {} parameter on non-parameterized query", verb));
  CheckParameterCount(given, there);
}

// Mostly somebody has typed the value that can't become what the statement needs. So it is an error
// like any other in an SQL text.
template <typename Step>
auto WithSqlErrors(Step step) {
  try {
    return step();
  } catch (const EConvertError& error) {
    throw EnxInternalSQLException(BreakMarks(error.what()));
  }
}

}  // namespace

ErrorCode TnxSqlStatement::DoPrepare(TnxStatementType type, std::string_view text,
                                     TnxStream* stream) {
  const ErrorCode refusal =
      NotifyExtenders(eaStatementPrepare, /*before=*/true, type, text, stream);
  if (refusal != ErrorCode::kSuccess) return refusal;
  const LoggedWork logged(*this);
  try {
    const KeepThreadTimeout keep;
    Unprepare();
    text_ = text;
    WithSqlErrors([&] {
      if (type != TnxStatementType::stStoredProcedure) return PrepareText();
      database_ = &ProxyOf(ServerDatabase());
      prepared_ = std::make_shared<PreparedText>(*database_, text_);
      values_.resize(prepared_->ParameterCount());
    });
  } catch (const std::exception& error) {
    Unprepare();
    const ErrorCode code = asoConvertException();
    if (stream == nullptr) return code;
    // The text of a std::bad_alloc tells nobody anything.
    WriteText(code == ErrorCode::kOutOfMemory ? EnxBaseException(code).what() : error.what(),
              *stream);
    return code;
  }
  NotifyAfter(eaStatementPrepare, type, text, stream);
  return ErrorCode::kSuccess;
}

void TnxSqlStatement::PrepareText() {
  KnownTexts& known = KnownTexts::Of(ServerDatabase());
  if (RunsOnce()) prepared_ = known.Find(text_);
  if (prepared_) return;
  std::unique_ptr<TnxSqlBlock> text = ParseSqlText(text_, SyntaxErrorForm::kWithFoundToken);
  // Sets passwords before the proxy is made, since that opens the encrypted tables of the routines.
  for (const auto& statement : text->statements) {
    const auto* passwords = dynamic_cast<TnxSqlSetPasswords*>(&*statement);
    if (passwords == nullptr) break;
    passwords->ApplyTo(ServerDatabase().ServerSession());
  }
  database_ = &ProxyOf(ServerDatabase());
  prepared_ = std::make_shared<PreparedText>(*database_, std::move(text));
  if (!RunsOnce()) known.Add(text_, prepared_);
}

ErrorCode TnxSqlStatement::DoSetParams(const TnxSqlParamList& params, TnxStream* stream) {
  try {
    NotifyBefore(eaStatementSetParams, &params, stream);
    if (!prepared_) return ErrorCode::kNotApplicable;
    SetParameters(params);
  } catch (...) {
    return asoConvertException();
  }
  NotifyAfter(eaStatementSetParams, &params, stream);
  return ErrorCode::kSuccess;
}

template <typename Parameters>
void TnxSqlStatement::SetParameters(const Parameters& params) {
  const size_t count = prepared_->ParameterCount();
  CheckMostParameters(params.size(), count, "set");
  // The others would keep the values of the run before.
  if (!RunsProcedure()) CheckParameterCount(params.size(), count);
  values_.reserve(count);
  for (size_t i = 0; i < params.size(); ++i) {
    if (i == values_.size()) values_.emplace_back();
    values_[i] = ValueOfParameter(params[i]);
  }
}

ErrorCode TnxSqlStatement::DoExec(std::shared_ptr<TnxAbstractCursor>& cursor, TnxOpenMode open_mode,
                                  TnxStream* stream) {
  StatementAnswer answer;
  Failure failure;
  const ErrorCode code = Execute(answer, open_mode, stream, failure);
  cursor = std::move(answer.rows);
  if (!failure.exception) return code;
  if (stream == nullptr) std::rethrow_exception(failure.exception);
  if (auto* memory = dynamic_cast<TnxMemoryStream*>(stream)) memory->Clear();
  stream->Seek(0, TnxStream::Origin::kStart);
  WriteText(failure.message, *stream);
  return code;
}

ErrorCode TnxSqlStatement::DoRun(std::span<const ParameterValue> values, TnxOpenMode open_mode,
                                 StatementAnswer& answer) {
  if (!prepared_) return ErrorCode::kNotApplicable;
  try {
    SetParameters(values);
  } catch (...) {
    return asoConvertException();
  }
  Failure reported;
  return Execute(answer, open_mode, nullptr, reported);
}

ErrorCode TnxSqlStatement::Execute(StatementAnswer& answer, TnxOpenMode open_mode,
                                   TnxStream* stream, Failure& failure) {
  QueryLog::Row log_row;
  if (engine_.StmtLogging())
    log_row = engine_.StatementTable().LogStatementStart(ServerDatabase(), text_);
  ErrorCode code =
      NotifyExtenders(eaStatementExec, /*before=*/true, &answer.rows, open_mode, stream);
  if (code != ErrorCode::kSuccess) return code;

  const LoggedWork logged(*this);
  try {
    WithSqlErrors([&] { RunPrepared(answer, open_mode, stream); });
  } catch (const Refusal&) {
    code = nxConvertException();
    failure.message = GetLastConvertedException().message;
  } catch (...) {
    failure.exception = std::current_exception();
    code = ReportFailure(failure.message);
  }
  if (prepared_) prepared_->Log().Clear();
  if (code == ErrorCode::kSuccess) {
    // All but a query that only reads leaves something, if only an open transaction.
    if (answer.rows == nullptr || ServerDatabase().Transaction() != nullptr) NoteLastingResult();
    NotifyAfter(eaStatementExec, &answer.rows, open_mode, stream);
  } else if (ServerDatabase().Transaction() == nullptr) {
    failure.message = WithoutRequest(code, failure.message);
    (void)nxSetMessage(code, failure.message);
  }
  if (log_row) {
    engine_.StatementTable().LogStatementEnd(log_row, code, failure.message);
    (void)nxSetMessage(code, failure.message);  // since the log may have left another one
  }
  return code;
}

void TnxSqlStatement::RunPrepared(StatementAnswer& answer, TnxOpenMode open_mode,
                                  TnxStream* stream) {
  if (!prepared_) throw Refusal(ErrorCode::kNotApplicable);
  const KeepThreadTimeout keep;
  uint32_t reduce_after = 0;
  if (std::string option;
      esoOptionGetEffective("PRIORITY_REDUCTION_TIMEOUT", option) == ErrorCode::kSuccess)
    std::from_chars(option.data(), option.data() + option.size(), reduce_after);
  const ThreadPriorityReduction reduction(reduce_after);

  StatementResult result;
  result.live = open_mode == TnxOpenMode::omReadWrite;
  const std::shared_ptr<PreparedText> prepared = prepared_;
  CheckParameterCount(values_.size(), prepared->ParameterCount());
  prepared->Run(*this, values_, result);
  answer.records_read = AtMostInt32(result.records_read);
  if (!prepared->Log().Lines().empty()) answer.log = prepared->Log().Lines();
  TnxServerBaseCursor* const rows = result.cursor.Get();
  if (rows == nullptr) {
    answer.rows_affected = AtMostInt32(result.rows_affected);
    if (stream != nullptr) WriteReply(answer, {}, *stream);
    return;
  }
  rows->TableCursor().sbcSetToBegin();
  answer.live = result.live;
  if (!result.live) rows->sbcMarkReadonly();
  if (stream != nullptr) {
    const int32_t version = asoSession()->MinVersion();
    const Bytes dictionary = prepared->last_dictionary.Write(rows->SharedDictionary(), version);
    WriteReply(answer, {rows->ID(), dictionary, rows->sbcGetIndexID(), version}, *stream);
  }
  answer.rows = result.cursor.Take();
}

ErrorCode TnxSqlStatement::ReportFailure(std::string& message) {
  const ErrorCode code = asoConvertException();
  message = GetLastConvertedException().message;
  if (prepared_ && !prepared_->Log().Lines().empty())
    message += nxMakeCustomInfo("SqlLog", BreakMarks(CommaText(prepared_->Log().Lines())));
  engine_.LogFailure(RunsProcedure() ? "Store procedure" : "Query", text_, code);
  return nxSetMessage(code, message);
}

ErrorCode TnxSqlStatement::DoGetParams(TnxSqlParamList& params, TnxStream* stream) {
  try {
    NotifyBefore(eaStatementGetParams, &params, stream);
    if (!prepared_) return ErrorCode::kNotApplicable;
    for (size_t i = 0; i < params.size(); ++i) {
      if (!GivesValueBack(params[i])) continue;
      CheckMostParameters(i + 1, values_.size(), "get");
      SetParameterData(params[i], values_[i].value);
    }
    if (stream != nullptr) WriteParameters(params, *stream);
  } catch (...) {
    return asoConvertException();
  }
  NotifyAfter(eaStatementGetParams, &params, stream);
  return ErrorCode::kSuccess;
}

void TnxSqlStatement::DoEnd() noexcept {
  Unprepare();
  if (database_ != nullptr) database_->ResetStatementState();
  TnxServerStatement::DoEnd();
}

void TnxSqlStatement::Unprepare() noexcept {
  prepared_.reset();
  values_.clear();
}

void TnxSqlStatement::DescribeState(const Inside& /*inside*/,
                                    InxExceptionDataContainer& data) const {
  const std::string shown = HidePasswords(text_);
  data.AddString(RunsProcedure() ? "StoredProc" : "Source", shown);
  const size_t count = prepared_ ? prepared_->ParameterCount() : 0;
  // Leaves out the parameters if the text contains a password, since they may be a part of it.
  if (count == 0 || !prepared_ || shown != text_) return;
  InxExceptionDataContainer& values = data.AddContainer("Params");
  for (size_t i = 0; i < count; ++i) {
    values.AddVariant(prepared_->ParameterName(i),
                      i < values_.size() ? BeginningOf(values_[i].value) : Variant());
  }
}

}  // namespace nx
