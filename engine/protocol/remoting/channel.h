#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#include "engine/base/function_ref.h"
#include "engine/protocol/remoting/call_context.h"
#include "engine/protocol/remoting/interface_filer.h"
#include "engine/protocol/remoting/registries.h"
#include "engine/protocol/transport/request_context.h"
#include "engine/protocol/wire/multipart.h"

namespace nx {

// What a request or reply is written to and read from.
struct OwnedRemoteStream {
  std::unique_ptr<TnxMemoryStream> stream = std::make_unique<TnxMemoryStream>();
};

// The reply of a remoted request: a status, whose place is fixed, then the values.
//
//   byte 0     vaInt32
//   bytes 1-4  the status
class TnxInterfacedReplyReader : private OwnedRemoteStream, public TnxInterfaceReader {
 public:
  TnxInterfacedReplyReader(std::unique_ptr<TnxMemoryStream> reply, RemotePeer peer);
  // Never a failure: those are thrown.
  [[nodiscard]] HResult Status() const { return status_; }

 private:
  HResult status_;
};

// A remoted request, which begins with the thread's call context.
class TnxInterfacedRequestWriter : private OwnedRemoteStream, public TnxInterfaceWriter {
 public:
  explicit TnxInterfacedRequestWriter(RemotePeer peer);
  // Waits for the reply. A failure of the transport or the other side is thrown with its code; one
  // that the reply tells as its status is an EnxStatusError.
  std::unique_ptr<TnxInterfacedReplyReader> Send(uint32_t message);

 private:
  const std::shared_ptr<TnxCallContext> context_;
};

// Serves a request that such a writer has sent, whatever its message. `serve` gets the values
// behind the call context, and answers with a status and values; an EnxStatusError is a status too.
// What else it throws becomes the returned code, as does the status of a context that can't be
// read.
ErrorCode ServeRemotedRequest(
    TnxStream& request, TnxMemoryStream& reply,
    FunctionRef<HResult(TnxInterfaceReader& request, TnxInterfaceWriter& reply)> serve);

// The way of a proxy to its object. Any thread may call.
class TnxChannelEntrance {
 public:
  // E_INVALIDARG without a session.
  TnxChannelEntrance(RemotePeer peer, const Guid& exit);
  TnxChannelEntrance(const TnxChannelEntrance&) = delete;
  TnxChannelEntrance& operator=(const TnxChannelEntrance&) = delete;
  // Tells the other side that nobody will call any more.
  ~TnxChannelEntrance();

  [[nodiscard]] const RemotePeer& Peer() const { return peer_; }
  [[nodiscard]] bool IsConnected() const { return *connected_; }

  // Both throw RPC_E_DISCONNECTED once the session has ended.
  std::unique_ptr<TnxInterfacedRequestWriter> BeginCall();
  std::unique_ptr<TnxInterfacedReplyReader> Call(TnxInterfacedRequestWriter& request);

 private:
  enum class Command : uint8_t { kRelease, kCall };
  std::unique_ptr<TnxInterfacedRequestWriter> Begin(Command command) const;

  const RemotePeer peer_;
  const Guid exit_;
  const std::shared_ptr<std::atomic<bool>> connected_ = std::make_shared<std::atomic<bool>>(true);
  TnxSessionNotifications::Registration registration_;
};

// Where the calls of one peer reach an object of this process.
//
// It serves only the session that the object was sent over, until the peer lets go of it or the
// session ends. One that is never called is gone after half a minute: its peer has never got it.
class TnxChannelExit : public std::enable_shared_from_this<TnxChannelExit> {
 public:
  static std::shared_ptr<TnxChannelExit> Create(RemotePeer peer,
                                                std::shared_ptr<InxClassStub> stub);
  // Null if there is no such exit, or if it serves another session.
  static std::shared_ptr<TnxChannelExit> Find(const Guid& identity, const SessionAddress& session);
  [[nodiscard]] static size_t Count();

  explicit TnxChannelExit(RemotePeer peer, std::shared_ptr<InxClassStub> stub);

  [[nodiscard]] const Guid& GetIdentity() const { return identity_; }
  HResult Dispatch(TnxInterfaceReader& request, TnxInterfaceWriter& reply);
  void Disconnect() { Disconnect(false); }

 private:
  void Disconnect(bool only_if_uncalled);
  // Null once the exit is disconnected.
  std::shared_ptr<InxClassStub> StubForCall();

  const Guid identity_ = MakeInstanceIdentity(CheckWord::kLast);
  const RemotePeer peer_;
  uint64_t uncalled_ = 0;  // its place among those that wait for their first call
  std::mutex mutex_;       // guards what follows
  std::shared_ptr<InxClassStub> stub_;
  bool called_ = false;
  TnxSessionNotifications::Registration registration_ = 0;
};

// Serves a call from the other end of the session.
ErrorCode ServeChannelRequest(const SessionAddress& session, TnxStream& request,
                              TnxMemoryStream& reply);
// The same for transports.
Answer HandleChannelRequest(const TnxDataMessage& message);

}  // namespace nx
