#include "engine/protocol/remoting/channel.h"

#include <unordered_map>
#include <utility>

#include "engine/base/service/error_conversion.h"
#include "engine/protocol/remoting/keep_alive.h"
#include "engine/protocol/transport/base_transport.h"
#include "engine/protocol/transport/message_streams.h"

namespace nx {
namespace {

constexpr uint32_t kUncalledLife = 30000;  // milliseconds

constexpr int32_t kStatusToCome = 0x7FFFFFFF;
constexpr size_t kStatusOffset = 1;
constexpr size_t kStatusEnd = 5;

struct HashRandom {
  size_t operator()(const Guid& random) const { return Load<size_t>(random.bytes); }
};

// All channel exits of this process.
class ExitTable {
 public:
  static ExitTable& Instance() {
    static ExitTable table;
    return table;
  }

  void Add(std::shared_ptr<TnxChannelExit> exit) {
    const std::lock_guard lock(mutex_);
    exits_.emplace(exit->GetIdentity(), std::move(exit));
  }
  void Remove(const Guid& identity) {
    decltype(exits_)::node_type removed;  // destroyed after the lock is released
    const std::lock_guard lock(mutex_);
    removed = exits_.extract(identity);
  }
  std::shared_ptr<TnxChannelExit> Find(const Guid& identity) {
    const std::lock_guard lock(mutex_);
    const auto found = exits_.find(identity);
    return found == exits_.end() ? nullptr : found->second;
  }
  size_t Count() {
    const std::lock_guard lock(mutex_);
    return exits_.size();
  }

 private:
  std::mutex mutex_;  // guards what follows
  std::unordered_map<Guid, std::shared_ptr<TnxChannelExit>, HashRandom> exits_;
};

TnxKeepAliveQueue& UncalledExits() {
  static TnxKeepAliveQueue queue(kUncalledLife);
  return queue;
}

}  // namespace

TnxInterfacedReplyReader::TnxInterfacedReplyReader(std::unique_ptr<TnxMemoryStream> reply,
                                                   RemotePeer peer)
    : OwnedRemoteStream{std::move(reply)},
      TnxInterfaceReader(*stream, std::move(peer)),
      status_(static_cast<HResult>(ReadInteger())) {
  nxCheckStatus(status_);
}

TnxInterfacedRequestWriter::TnxInterfacedRequestWriter(RemotePeer peer)
    : TnxInterfaceWriter(*stream, std::move(peer)), context_(TnxCallContext::Current()) {
  context_->WriteTo(*this);
}

std::unique_ptr<TnxInterfacedReplyReader> TnxInterfacedRequestWriter::Send(uint32_t message) {
  FlushBuffer();
  auto reply = std::make_unique<TnxMemoryStream>();
  nxCheckErrorCode(Peer().session->RequestDirect(message, stream->Memory(), *reply));
  return std::make_unique<TnxInterfacedReplyReader>(std::move(reply), Peer());
}

ErrorCode ServeRemotedRequest(
    TnxStream& request, TnxMemoryStream& reply,
    FunctionRef<HResult(TnxInterfaceReader& request, TnxInterfaceWriter& reply)> serve) {
  try {
    TnxInterfaceReader reader(request);
    const auto context = TnxCallContext::ReadFrom(reader);
    TnxInterfaceWriter writer(reply);
    writer.WriteInteger(kStatusToCome);
    HResult status = HResult::S_OK;
    try {
      status = serve(reader, writer);
      writer.FlushBuffer();
    } catch (const EnxStatusError& error) {
      status = error.Status();
      writer.FlushBuffer();
      reply.SetSize(kStatusEnd);
    }
    Store<uint32_t>(reply.Memory(), kStatusOffset, static_cast<uint32_t>(status));
    return ErrorCode::kSuccess;
  } catch (...) {
    const ErrorCode code = nxConvertException();
    reply.Clear();
    return code;
  }
}

TnxChannelEntrance::TnxChannelEntrance(RemotePeer peer, const Guid& exit)
    : peer_(std::move(peer)), exit_(exit) {
  if (peer_.session == nullptr) throw EnxStatusError(HResult::E_INVALIDARG);
  registration_ = peer_.session->SessionNotifications().Register(
      [connected = connected_] { *connected = false; });
}

TnxChannelEntrance::~TnxChannelEntrance() {
  peer_.session->SessionNotifications().Unregister(registration_);
  if (!IsConnected()) return;
  IgnoreFailure([this] {
    const UninterruptedWork work;
    // Keeps the thread's error message, which the caller may still need.
    const ConvertedException last = GetLastConvertedException();
    IgnoreFailure([this] { Begin(Command::kRelease)->Send(TnxBaseTransport::kRemotingMessage); });
    (void)nxSetMessage(last.code, last.message);
  });
}

std::unique_ptr<TnxInterfacedRequestWriter> TnxChannelEntrance::Begin(Command command) const {
  auto request = std::make_unique<TnxInterfacedRequestWriter>(peer_);
  request->WriteGuid(peer_.process);
  request->WriteGuid(exit_);
  request->WriteInteger(static_cast<int64_t>(command));
  return request;
}

std::unique_ptr<TnxInterfacedRequestWriter> TnxChannelEntrance::BeginCall() {
  if (!IsConnected()) throw EnxStatusError(HResult::RPC_E_DISCONNECTED);
  return Begin(Command::kCall);
}

std::unique_ptr<TnxInterfacedReplyReader> TnxChannelEntrance::Call(
    TnxInterfacedRequestWriter& request) {
  if (!IsConnected()) throw EnxStatusError(HResult::RPC_E_DISCONNECTED);
  return request.Send(TnxBaseTransport::kRemotingMessage);
}

TnxChannelExit::TnxChannelExit(RemotePeer peer, std::shared_ptr<InxClassStub> stub)
    : peer_(std::move(peer)), stub_(std::move(stub)) {}

std::shared_ptr<TnxChannelExit> TnxChannelExit::Create(RemotePeer peer,
                                                       std::shared_ptr<InxClassStub> stub) {
  const auto exit = std::make_shared<TnxChannelExit>(std::move(peer), std::move(stub));
  ExitTable::Instance().Add(exit);
  const std::weak_ptr<TnxChannelExit> weak = exit;
  exit->uncalled_ = UncalledExits().Add([weak] {
    if (const auto found = weak.lock()) found->Disconnect(true);
  });
  // For a session that has ended already, Register calls the function at once.
  const auto registration = exit->peer_.session->SessionNotifications().Register([weak] {
    if (const auto found = weak.lock()) found->Disconnect();
  });
  const std::lock_guard lock(exit->mutex_);
  exit->registration_ = registration;
  return exit;
}

std::shared_ptr<TnxChannelExit> TnxChannelExit::Find(const Guid& identity,
                                                     const SessionAddress& session) {
  auto exit = ExitTable::Instance().Find(identity);
  return exit != nullptr && exit->peer_.session->Address() == session ? exit : nullptr;
}

size_t TnxChannelExit::Count() { return ExitTable::Instance().Count(); }

std::shared_ptr<InxClassStub> TnxChannelExit::StubForCall() {
  const std::lock_guard lock(mutex_);
  if (!std::exchange(called_, true)) UncalledExits().Cancel(uncalled_);
  return stub_;
}

void TnxChannelExit::Disconnect(bool only_if_uncalled) {
  const auto hold = shared_from_this();
  // Destroyed after the lock is released, maybe with its object.
  std::shared_ptr<InxClassStub> stub;
  std::unique_lock lock(mutex_);
  if (only_if_uncalled && called_) return;
  stub.swap(stub_);
  if (stub == nullptr) return;
  const auto registration = registration_;
  lock.unlock();
  UncalledExits().Cancel(uncalled_);
  peer_.session->SessionNotifications().Unregister(registration);
  ExitTable::Instance().Remove(identity_);
}

HResult TnxChannelExit::Dispatch(TnxInterfaceReader& request, TnxInterfaceWriter& reply) {
  request.SetPeer(peer_);
  reply.SetPeer(peer_);
  switch (request.ReadInteger()) {
    case 0:
      Disconnect();
      return HResult::S_OK;
    case 1: {
      const auto stub = StubForCall();
      return stub == nullptr ? HResult::RPC_E_DISCONNECTED : stub->Invoke(request, reply);
    }
    default:
      return HResult::RPC_E_INVALID_DATAPACKET;
  }
}

ErrorCode ServeChannelRequest(const SessionAddress& session, TnxStream& request,
                              TnxMemoryStream& reply) {
  const auto serve = [&](TnxInterfaceReader& reader, TnxInterfaceWriter& writer) {
    const Guid process = reader.ReadGuid();
    const Guid identity = reader.ReadGuid();
    if (process != ProcessIdentity()) return HResult::RPC_E_INVALID_DATAPACKET;
    if (!HasCheckWord(identity)) return HResult::RPC_E_INVALID_HEADER;
    const auto exit = TnxChannelExit::Find(identity, session);
    return exit == nullptr ? HResult::RPC_E_DISCONNECTED : exit->Dispatch(reader, writer);
  };
  const ErrorCode code = ServeRemotedRequest(request, reply, serve);
  const auto status = static_cast<HResult>(code);
  if (!Failed(status)) return code;
  // The status goes into the body, since the header has room for only 16 of its bits.
  TnxWriter(reply).WriteInteger(static_cast<int32_t>(status));
  return ErrorCode::kSuccess;
}

Answer HandleChannelRequest(const TnxDataMessage& message) {
  TnxDataMessageStream request(message.data);
  Answer answer{message.msg_id};
  answer.code = ServeChannelRequest(RequestContext::Current()->Address(), request, answer.body);
  return answer;
}

}  // namespace nx
