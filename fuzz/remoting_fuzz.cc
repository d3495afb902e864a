// What clients may send to call objects of the server, and to have some made. The first byte says
// how much of a good request stands before the others.

#include <cstdint>
#include <cstdlib>
#include <memory>
#include <optional>
#include <vector>

#include "engine/interface/abstract_database.h"
#include "engine/protocol/remoting/channel.h"
#include "engine/protocol/remoting/invoke_registry.h"
#include "engine/protocol/remoting/register_remoting.h"
#include "engine/protocol/remoting/remote_instance.h"
#include "engine/protocol/remoting/sampler_testing.h"
#include "engine/protocol/server/command_handler.h"
#include "engine/protocol/server/direct_transport_testing.h"
#include "engine/protocol/server/handlers.h"
#include "engine/protocol/server/silent_client_testing.h"
#include "engine/server/register_classes.h"
#include "engine/server/session/server_engine.h"
#include "engine/server/session/server_session.h"

namespace {

using namespace nx;

// An engine with a session and a database in memory.
class Server {
 public:
  // The order counts: the handler gets its engine and is opened before transport_ is made from it,
  // and the session must exist before a database can be opened through it. The emplace comes last,
  // which is why transport_ is an optional.
  Server() {
    RegisterServerClasses();
    RegisterRemoting();
    InvokeRegistry().RegisterInterface<InxListener>();
    InvokeRegistry().RegisterInterface<InxSafeSampler>();
    engine_.Open();
    nxCheckErrorCode(engine_.SessionOpen(session_, "", "", "", 0));
    nxCheckErrorCode(session_->DatabaseOpen(database_, "Path", "", nullptr,
                                            TnxOpenMode::omReadWrite, TnxShareMode::smShared, 0));
    handler_.SetServerEngine(&engine_);
    handler_.Open();
    message::AddInstanceHandlers(dispatcher_);
    transport_.emplace(handler_);
  }

  // The request is a good beginning followed by the input's bytes, which may be none. Beginnings
  // up to kMethod go as a stream through the channel; the later ones go to the dispatcher as
  // messages of session_. The client lives until the return, so both ways run while it is there.
  void Play(uint8_t beginning, Bytes rest) {
    const ServingSilentClient client(*transport_);
    TnxMemoryStream request;
    {
      TnxWriter writer(request);
      Begin(writer, beginning, client);
      writer.Write(rest);
    }
    // Writing left the position at the end, and ServeChannelRequest is given the stream itself, so
    // it has to start from the first byte again.
    request.Seek(0, TnxStream::Origin::kStart);
    if (beginning <= kMethod) {
      TnxMemoryStream reply;
      (void)ServeChannelRequest(client.Address(), request, reply);
    } else {
      (void)dispatcher_.Process({session_->ID(), MessageOf(beginning), request.Memory()});
    }
  }

 private:
  // The order is part of the logic: comparisons with kMethod part channel requests from messages,
  // and kAtOthers must stay last because the values above it count as further kinds.
  enum Beginning : uint8_t { kNothing, kObject, kMethod, kAtSession, kAtDatabase, kAtOthers };

  static uint32_t MessageOf(uint8_t beginning) {
    switch (beginning) {
      case kAtSession:
        return CreateInstanceMessage(ObjectKind::kSession);
      case kAtDatabase:
        return CreateInstanceMessage(ObjectKind::kDatabase);
      default:
        // With beginnings from 5 to 10 the difference runs from 0 to 5, so each of the six values
        // comes up.
        return CreateInstanceMessage(static_cast<ObjectKind>((beginning - kAtOthers) % 6));
    }
  }

  // A later channel beginning extends the earlier one: kObject ends behind the object's identity,
  // kMethod adds the interface and the call. The messages get the call context only, and
  // kAtDatabase the database's ID behind it.
  void Begin(TnxWriter& writer, uint8_t beginning, const ServingSilentClient& client) {
    if (beginning == kNothing) return;
    TnxCallContext::Current()->WriteTo(writer);
    if (beginning == kAtDatabase) writer.WriteInteger(static_cast<int32_t>(database_->ID()));
    if (beginning > kMethod) return;

    // A fresh sampler, stub and exit are made for each channel request, so the identities written
    // below belong to objects of this very run and could not come from a stored input.
    const auto sampler = MakeSampler();
    const auto stub = ClassStubFactoryRegistry().All().front()->CreateStub({}, sampler);
    const auto exit = TnxChannelExit::Create(
        {const_cast<ServingSilentClient&>(client).SessionCallback(), nxNewGuid()}, stub);
    writer.WriteGuid(ProcessIdentity());
    writer.WriteGuid(exit->GetIdentity());
    writer.WriteInteger(1);
    writer.WriteInteger(1);
    WriteObjectIdentity(writer, stub->RoutingPath().back());
    if (beginning == kObject) return;
    AskForSampler(*stub);
    writer.WriteInteger(1);
    writer.WriteGuid(InxSafeSampler::kInterfaceID);
    writer.WriteGuid(Invokable());
    writer.WriteInteger(1);
    writer.WriteInteger(0);
  }

  static Guid Invokable() {
    // Both the query and the request take their Guid from here, so they name the same factory.
    // With no factory registered, at(0) throws.
    return FactoriesFor(InterfaceStubFactoryRegistry(), {{}, InxSafeSampler::kInterfaceID}).at(0);
  }

  // Methods can be called once the interface was asked for.
  static void AskForSampler(InxClassStub& stub) {
    // The query goes straight to the stub and not through the channel. It names the object by the
    // same last element of the routing path that Begin writes into the request. Of the answer only
    // the status is checked.
    TnxMemoryStream query;
    {
      TnxWriter writer(query);
      writer.WriteInteger(1);
      WriteObjectIdentity(writer, stub.RoutingPath().back());
      writer.WriteInteger(0);
      writer.WriteGuid(InxSafeSampler::kInterfaceID);
      WriteIdentities(writer, std::vector{Invokable()});
    }
    query.Seek(0, TnxStream::Origin::kStart);
    TnxInterfaceReader reader(query);
    TnxMemoryStream reply;
    TnxInterfaceWriter writer(reply);
    nxCheckStatus(stub.Invoke(reader, writer));
  }

  // Should the constructor throw, members go in reverse order: database and session first, the
  // engine they came from last.
  TnxServerEngine engine_;
  TnxServerCommandHandler handler_;
  std::optional<DirectTransport> transport_;
  message::Dispatcher dispatcher_;
  std::shared_ptr<TnxAbstractSession> session_;
  std::shared_ptr<TnxAbstractDatabase> database_;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  // Never ended: at the end of the process its thread has lost what the engine needs.
  static Server& server = *std::make_unique<Server>().release();
  if (size == 0) return 0;
  // The remainder gives 0 to 10, enough for each named beginning and the kinds behind kAtOthers. A
  // first byte of 15 gives 4, kAtDatabase: call context, database ID, then the input from its
  // second byte on. The server stays, so what one input changed in it is there for the next.
  server.Play(data[0] % 11, std::as_bytes(std::span(data + 1, size - 1)));
  if (TnxChannelExit::Count() != 0) std::abort();  // the client is gone
  return 0;
}
