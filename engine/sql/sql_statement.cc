#include "engine/sql/sql_statement.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <utility>

#include "engine/base/locale/code_page.h"
#include "engine/base/scope_exit.h"
#include "engine/base/service/error_conversion.h"
#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/interface/statement_parameters.h"
#include "engine/server/cursor/table_cursor.h"
#include "engine/server/session/server_session.h"
#include "engine/sql/expression/parameter.h"
#include "engine/sql/known_texts.h"
#include "engine/sql/routine/session_statements.h"
#include "engine/sql/sql_engine.h"
#include "engine/sql/table/explicit_transaction.h"
#include "engine/sql/text/passwords.h"
#include "engine/sql/tree/parse.h"

namespace nx {
namespace {

using enum TnxEngineAction;

template <typename Number>
void WriteNumber(TnxStream& stream, Number number) {
  std::array<std::byte, sizeof(Number)> bytes;
  Store<Number>(bytes.data(), number);
  stream.Write(bytes);
}

int32_t AtMostInt32(int64_t count) {
  return static_cast<int32_t>(std::min<int64_t>(count, INT32_MAX));
}

void WriteCount(TnxStream& stream, int64_t count) { WriteNumber(stream, AtMostInt32(count)); }

void WriteText(TnxStream& stream, std::string_view text) {
  const AnsiText ansi = ToAnsi(text);
  WriteCount(stream, static_cast<int64_t>(ansi.Size()));
  stream.Write(ansi.Content());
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

int32_t LengthOf(const Variant& value) {
  if (value.GetKind() == Variant::Kind::kText) return static_cast<int32_t>(value.Text().size());
  if (value.GetKind() != Variant::Kind::kBytes) return 0;
  return static_cast<int32_t>(value.ByteArray().size());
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

std::vector<TnxFieldType> TypesOf(const std::vector<TypedValue>& values) {
  std::vector<TnxFieldType> types;
  for (const TypedValue& value : values) types.push_back(value.type);
  return types;
}

// What is bound depends on the types of the parameters. That of a NULL is a guess.
void ForgetTypes(PreparedText& text) {
  text.tables.Outdate();
  const auto is_null = [](const TypedValue& parameter) { return parameter.value.IsNull(); };
  if (std::ranges::any_of(text.context->parameters, is_null)) text.fitting_types.clear();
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
    WithSqlErrors(
        [&] { type == TnxStatementType::stStoredProcedure ? PrepareStoredProc() : PrepareText(); });
  } catch (const std::exception& error) {
    Unprepare();
    const ErrorCode code = asoConvertException();
    if (stream == nullptr) return code;
    // The text of a std::bad_alloc tells nobody anything.
    WriteText(*stream,
              code == ErrorCode::kOutOfMemory ? EnxBaseException(code).what() : error.what());
    return code;
  }
  NotifyAfter(eaStatementPrepare, type, text, stream);
  return ErrorCode::kSuccess;
}

void TnxSqlStatement::PrepareText() {
  if (RunsOnce()) prepared_ = KnownTexts::Of(ServerDatabase()).Find(text_);
  if (prepared_) {
    database_ = &prepared_->context->Database();
    return;
  }
  const auto text = std::make_shared<PreparedText>(*this);
  text->block = ParseSqlText(text_, SyntaxErrorForm::kWithFoundToken);
  TnxServerSession& session = ServerDatabase().ServerSession();
  // Sets passwords before the proxy is made, since that opens the encrypted tables of the routines.
  for (const auto& statement : text->block->statements) {
    const auto* passwords = dynamic_cast<TnxSqlSetPasswords*>(&*statement);
    if (passwords == nullptr) break;
    passwords->ApplyTo(session);
  }
  if (database_ == nullptr) database_ = &ProxyOf(ServerDatabase());
  text->context = std::make_unique<TnxSqlContext>(database_, session.ClientDefaultLocale());
  const StatementTables::Run run(text->tables, *database_);
  text->block->Simplify(*text->context);
  text->block->BindAndPrepare(*text->context);
  prepared_ = text;
  if (!RunsOnce()) KnownTexts::Of(ServerDatabase()).Add(text_, text);
}

void TnxSqlStatement::PrepareStoredProc() {
  if (database_ == nullptr) database_ = &ProxyOf(ServerDatabase());
  const auto text = std::make_shared<PreparedText>(*this);
  const StatementTables::Run run(text->tables, *database_);
  procedure_ = LoadProcedure(*database_, text_);
  text->context = std::make_unique<TnxSqlContext>(database_, nullptr);
  text->context->parameters.resize(procedure_->parameters.Count());
  prepared_ = text;
}

void TnxSqlStatement::LoadStoredProc() {
  procedure_.reset();
  auto procedure = LoadProcedure(*database_, text_);
  if (procedure->parameters.Count() != prepared_->context->parameters.size()) {
    throw EnxInternalSQLException(
        fmt::format("The procedure {} has got other parameters. Prepare it again", text_));
  }
  procedure_ = std::move(procedure);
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
  prepared_->BringValuesOf(*this);
  std::vector<TypedValue>& values = prepared_->context->parameters;
  const size_t count = prepared_->ParameterCount();
  CheckMostParameters(params.size(), count, "set");
  // The others would keep the values of the run before.
  if (!RunsProcedure()) CheckParameterCount(params.size(), count);
  if (params.empty()) return;
  if (values.empty()) prepared_->tables.Outdate();
  values.resize(count);
  const std::vector<TnxFieldType>& fitting = prepared_->fitting_types;
  for (size_t i = 0; i < params.size(); ++i) {
    TypedValue value = ValueOfParameter(params[i]);
    // NULL comes with any type, mostly that of a text. With one that has fitted, "mark + ?" takes
    // it, and what is bound stays when every other pupil has no mark.
    if (i < fitting.size() && value.value.IsNull()) value.type = fitting[i];
    // What is bound depends on the types of the values, and the size of a column on the longest.
    value.size = std::max(values[i].size, LengthOf(value.value));
    if (value.type != values[i].type || value.size > values[i].size) prepared_->tables.Outdate();
    values[i] = std::move(value);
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
  WriteText(*stream, failure.message);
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
    answer = WithSqlErrors([&] { return RunPrepared(open_mode, stream); });
  } catch (const Refusal&) {
    code = nxConvertException();
    failure.message = GetLastConvertedException().message;
  } catch (...) {
    failure.exception = std::current_exception();
    code = ReportFailure(failure.message);
    if (prepared_) ForgetTypes(*prepared_);  // they may be the reason
  }
  if (prepared_ && prepared_->block) prepared_->block->log.Clear();
  if (code == ErrorCode::kSuccess) {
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

StatementAnswer TnxSqlStatement::RunPrepared(TnxOpenMode open_mode, TnxStream* stream) {
  if (!prepared_) throw Refusal(ErrorCode::kNotApplicable);
  const KeepThreadTimeout keep;
  uint32_t reduce_after = 0;
  if (std::string option;
      esoOptionGetEffective("PRIORITY_REDUCTION_TIMEOUT", option) == ErrorCode::kSuccess)
    std::from_chars(option.data(), option.data() + option.size(), reduce_after);
  const ThreadPriorityReduction reduction(reduce_after);

  StatementResult result;
  result.live = open_mode == TnxOpenMode::omReadWrite;
  RunWithTables(result);
  if (TnxServerBaseCursor* rows = result.cursor.Get()) {
    rows->TableCursor().sbcSetToBegin();
    if (!result.live) rows->sbcMarkReadonly();
  }
  const bool has_rows = result.cursor.Get() != nullptr;
  StatementAnswer answer{.rows = nullptr,
                         .live = has_rows && result.live,
                         .rows_affected = has_rows ? 0 : AtMostInt32(result.rows_affected),
                         .records_read = AtMostInt32(result.records_read),
                         .log = prepared_->context->Log().Lines()};
  if (stream != nullptr) WriteReply(answer, result.cursor.Get(), *stream);
  answer.rows = result.cursor.Take();
  return answer;
}

void TnxSqlStatement::RunWithTables(StatementResult& result) {
  if (prepared_->runs) throw Refusal(ErrorCode::kSystemReentered);
  prepared_->BringValuesOf(*this);
  const std::shared_ptr<PreparedText> running = prepared_;
  running->runs = true;
  const ScopeExit ended([&] { running->runs = false; });
  const StatementTables::Run run(prepared_->tables, *database_);
  std::vector<TypedValue>& parameters = running->context->parameters;
  if (RunsProcedure()) {
    if (run.Outdated() || !procedure_) LoadStoredProc();
    // If the procedure leaves a transaction open, it is rolled back. Otherwise the client's next
    // changes would be part of it.
    ExplicitTransaction& transaction = database_->Explicit();
    const ScopeExit end_transaction([&transaction, before = transaction.IsOpen()] {
      if (!before) IgnoreFailure([&] { transaction.RollBack(ExplicitTransaction::Owner::kText); });
    });
    procedure_->ExecuteProcedure(*database_, nullptr, parameters, result);
  } else {
    CheckParameterCount(parameters.size(), running->ParameterCount());
    TnxSqlBlock& block = *running->block;
    if (run.Outdated()) block.ClearBinding();
    block.owner = this;
    block.Execute(*running->context, result);
  }
  if (run.Outdated()) running->fitting_types = TypesOf(parameters);
}

void TnxSqlStatement::WriteReply(const StatementAnswer& answer, TnxServerBaseCursor* rows,
                                 TnxStream& stream) {
  const int32_t version = asoSession()->ClientVersion();
  WriteNumber<uint32_t>(stream, rows ? rows->ID() : 0);
  if (rows != nullptr) WriteDescription(*rows, version, stream);
  const int64_t mark = stream.Position();
  if (rows == nullptr) {
    WriteNumber(stream, answer.rows_affected);
  } else {
    WriteNumber<uint8_t>(stream, answer.live ? 1 : 0);
    if (version >= 20000) WriteNumber<int32_t>(stream, rows->sbcGetIndexID());
  }
  WriteNumber(stream, answer.records_read);
  WriteCount(stream, std::ssize(answer.log));
  for (const std::string& line : answer.log) WriteText(stream, line);
  stream.Seek(mark, TnxStream::Origin::kStart);
}

void TnxSqlStatement::WriteDescription(const TnxServerBaseCursor& rows, int32_t version,
                                       TnxStream& stream) {
  auto dictionary = rows.SharedDictionary();
  if (dictionary != prepared_->described || version != prepared_->described_for) {
    prepared_->described = nullptr;
    prepared_->description.Clear();
    dictionary->WriteToStream(prepared_->description, version);
    prepared_->described = std::move(dictionary);
    prepared_->described_for = version;
  }
  stream.Write(prepared_->description.Memory());
}

ErrorCode TnxSqlStatement::ReportFailure(std::string& message) {
  const ErrorCode code = asoConvertException();
  message = GetLastConvertedException().message;
  if (prepared_ && prepared_->block && !prepared_->block->log.Lines().empty())
    message += nxMakeCustomInfo("SqlLog", BreakMarks(CommaText(prepared_->block->log.Lines())));
  engine_.LogFailure(RunsProcedure() ? "Store procedure" : "Query", text_, code);
  return nxSetMessage(code, message);
}

ErrorCode TnxSqlStatement::DoGetParams(TnxSqlParamList& params, TnxStream* stream) {
  try {
    NotifyBefore(eaStatementGetParams, &params, stream);
    if (!prepared_) return ErrorCode::kNotApplicable;
    prepared_->BringValuesOf(*this);
    for (size_t i = 0; i < params.size(); ++i) {
      if (!GivesValueBack(params[i])) continue;
      CheckMostParameters(i + 1, prepared_->context->parameters.size(), "get");
      SetParameterData(params[i], prepared_->context->parameters[i].value);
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
  procedure_.reset();
  prepared_.reset();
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
    values.AddVariant(
        procedure_ ? procedure_->parameters[i].name.Text() : fmt::format("Param[{}]", i),
        i < prepared_->context->parameters.size()
            ? BeginningOf(prepared_->context->parameters[i].value)
            : Variant());
  }
}

}  // namespace nx
