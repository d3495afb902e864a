#include "engine/protocol/client/remote_statement.h"

#include <array>
#include <optional>

#include "engine/base/scope_exit.h"
#include "engine/interface/statement_parameters.h"
#include "engine/protocol/client/remote_cursor.h"
#include "engine/protocol/client/remote_database.h"
#include "engine/protocol/message/statement_messages.h"

namespace nx {
namespace {

using enum ErrorCode;
using enum TnxEngineAction;
using message::Parameters;

void Empty(TnxStream* stream) {
  if (auto* const memory = dynamic_cast<TnxMemoryStream*>(stream)) memory->Clear();
}

// Copies the output into the caller's stream. Afterwards that stands at the same position of the
// output as `output` did.
void Deliver(TnxMemoryStream& output, TnxStream* stream) {
  if (stream == nullptr) return;
  const int64_t start = stream->Position();
  stream->Write(output.Memory());
  stream->Seek(start + output.Position(), TnxStream::Origin::kStart);
}

// An execution's output begins with the ID of a cursor and, unless that is 0, its dictionary.
// Leaves the output behind them.
std::shared_ptr<TnxAbstractCursor> RowsOf(
    TnxMemoryStream& output, FunctionRef<std::shared_ptr<TnxAbstractCursor>(Handle)> make) {
  std::array<std::byte, sizeof(Handle)> id;
  if (output.Read(id) != id.size()) throw EnxBaseException(kIncompatibleStream);
  return Load<Handle>(id.data()) == 0 ? nullptr : make(Load<Handle>(id.data()));
}

// The server sends nothing for parameters that only it reads.
void TakeValues(TnxSqlParamList& from, TnxSqlParamList& to) {
  for (size_t i = 0; i < to.size(); ++i)
    if (GivesValueBack(to[i])) to[i].piData = std::move(from[i].piData);
}

// Reads the new values of the parameters from the reply to a direct statement.
void ReadBack(const TnxMemoryStream& output, TnxSqlParamList& params) {
  message::GetParams values{params};
  message::BodyReader reader({message::GetParams::kForms[0], message::kTagged, nxEngineVersion},
                             output.Memory());
  values.Reply(reader);
  TakeValues(values.params, params);
}

}  // namespace

ErrorCode TnxRemoteStatement::Prepare(TnxStatementType type, std::string_view text,
                                      TnxStream* stream) {
  message::Prepare reply{type, text};
  const ErrorCode code = Ask(reply, eaStatementPrepare, type, text, stream);
  const bool known = code == kSuccess && type == TnxStatementType::stQuery && StaysKnown(text);
  known_text_ = known ? text : std::string_view();
  Empty(stream);
  Deliver(reply.output, stream);
  return code;
}

ErrorCode TnxRemoteStatement::SetParams(const TnxSqlParamList& params, TnxStream* stream) {
  message::SetParams reply{{params, Parameters::kWithKinds}};
  const ErrorCode code = Ask(reply, eaStatementSetParams, &params, stream);
  Empty(stream);
  Deliver(reply.output, stream);
  return code;
}

ErrorCode TnxRemoteStatement::Exec(std::shared_ptr<TnxAbstractCursor>& cursor,
                                   TnxOpenMode open_mode, TnxStream* stream) {
  cursor = nullptr;
  Empty(stream);
  return InSessionUntimed([&] {
    const auto run = [&] {
      message::Exec reply{open_mode};
      const ErrorCode code = Send(reply);
      return Finish(code, reply.output, cursor, stream);
    };
    return Announced(run, eaStatementExec, &cursor, open_mode, stream);
  });
}

ErrorCode TnxRemoteStatement::Run(std::span<const ParameterValue> values, TnxOpenMode open_mode,
                                  StatementAnswer& answer) {
  if (values.empty() || known_text_.empty() || has_settings_ ||
      ExtendersWant(eaStatementSetParams) || ExtendersWant(eaStatementExec))
    return RemoteTimed::Run(values, open_mode, answer);
  message::StatementExecDirect reply{Timeout(),
                                     TnxStatementType::stQuery,
                                     known_text_,
                                     {DescribeAll(values), Parameters::kWithKinds},
                                     open_mode};
  std::shared_ptr<TnxAbstractCursor> rows;
  const ErrorCode code = InSessionUntimed([&] {
    const Handle database = static_cast<const TnxRemoteDatabase&>(Database()).RemoteID();
    return Finish(link_->Ask({ObjectKind::kDatabase, database, RemoteThreadPriority()}, reply),
                  reply.executed, rows, nullptr);
  });
  if (code == kSuccess) answer = ReadAnswer(std::move(rows), reply.executed);
  return code;
}

ErrorCode TnxRemoteStatement::Finish(ErrorCode code, TnxMemoryStream& output,
                                     std::shared_ptr<TnxAbstractCursor>& cursor,
                                     TnxStream* stream) {
  const ScopeExit deliver([&] { IgnoreFailure([&] { Deliver(output, stream); }); });
  if (code != kSuccess) return code;
  cursor = RowsOf(output, [&](Handle id) {
    return Make<TnxRemoteCursor>(Made(id), Database(), Timeout(), last_dictionary_, output);
  });
  return code;
}

ErrorCode TnxRemoteStatement::esoOptionSet(std::string_view name, std::string_view value) {
  has_settings_ = true;
  return RemoteTimed::esoOptionSet(name, value);
}

HResult TnxRemoteStatement::CreateInstanceFor(std::string_view path, const InstanceRequest& request,
                                              std::shared_ptr<InxInterface>& instance) {
  has_settings_ = true;
  return RemoteTimed::CreateInstanceFor(path, request, instance);
}

ErrorCode TnxRemoteStatement::GetParams(TnxSqlParamList& params, TnxStream* stream) {
  if (params.empty()) return kSuccess;
  Empty(stream);
  return InSessionUntimed([&] {
    const auto get = [&] {
      message::GetParams reply{params};
      const ErrorCode code = Send(reply);
      if (code != kSuccess) {
        Deliver(reply.output, stream);
        return code;
      }
      TakeValues(reply.params, params);
      if (stream != nullptr) WriteParameters(params, *stream);
      return code;
    };
    return Announced(get, eaStatementGetParams, &params, stream);
  });
}

ErrorCode TnxRemoteDatabase::StatementExecDirect(const DirectStatement& statement,
                                                 std::shared_ptr<TnxAbstractCursor>& cursor,
                                                 TnxStatementExecDirectPhase& phase) {
  cursor = nullptr;
  phase = TnxStatementExecDirectPhase::sedAlloc;
  return InSessionUntimed([&] {
    message::StatementExecDirect reply{
        statement.timeout, statement.type, statement.text, {}, statement.open_mode};
    const bool read_back = statement.get_params_stream != nullptr;
    if (statement.params != nullptr)
      reply.parameters = {*statement.params,
                          read_back ? Parameters::kReadBack : Parameters::kWithKinds};
    const ErrorCode code = Send(reply);
    if (code == kSuccess && !reply.begun) return kNoErrorCode;
    phase = reply.phase;
    Deliver(reply.prepared, statement.prepare_stream);
    Deliver(reply.set, statement.set_params_stream);
    Deliver(reply.got, statement.get_params_stream);
    const ScopeExit deliver(
        [&] { IgnoreFailure([&] { Deliver(reply.executed, statement.exec_stream); }); });
    if (code != kSuccess) return code;
    Owned<TnxAbstractCursor> rows = RowsOf(reply.executed, [&](Handle id) {
      return Make<TnxRemoteCursor>(Made(id), *this, Timeout(), last_dictionary_, reply.executed);
    });
    if (reply.parameters.ReadBack()) {
      try {
        ReadBack(reply.got, *statement.params);
      } catch (...) {
        Empty(statement.get_params_stream);
        throw;
      }
    }
    cursor = rows.Release();
    return code;
  });
}

}  // namespace nx
