#pragma once

#include <memory>

#include "engine/base/service/interface.h"
#include "engine/base/stream/value_stream.h"
#include "engine/protocol/transport/session_requests.h"

namespace nx {

// The other end of a remoted call.
struct RemotePeer {
  std::shared_ptr<InxSessionRequests> session{};  // null where no object can travel
  Guid process{};                                 // the null GUID while unknown
};

// Writes the values of remoted requests and replies, references to objects among them.
class TnxInterfaceWriter : public TnxWriter {
 public:
  explicit TnxInterfaceWriter(TnxStream& stream, RemotePeer peer = {})
      : TnxWriter(stream), peer_(std::move(peer)) {}

  // From now on the peer can call the object, until it lets go of it or the session ends. Throws
  // EnxStatusError where that can't be.
  void WriteInterface(const std::shared_ptr<InxInterface>& object);

  [[nodiscard]] const RemotePeer& Peer() const { return peer_; }
  void SetPeer(RemotePeer peer) { peer_ = std::move(peer); }

 private:
  RemotePeer peer_;
};

// Reads what TnxInterfaceWriter writes.
class TnxInterfaceReader : public TnxReader {
 public:
  explicit TnxInterfaceReader(TnxStream& stream, RemotePeer peer = {})
      : TnxReader(stream), peer_(std::move(peer)) {}

  // The object itself where it lives in this process, else one that stands for it. It has the
  // interface; else this throws EnxStatusError.
  std::shared_ptr<InxInterface> ReadInterface(const Guid& interface_id);

  [[nodiscard]] const RemotePeer& Peer() const { return peer_; }
  void SetPeer(RemotePeer peer) { peer_ = std::move(peer); }

  // For values inside values: throws EnxReadError where they lie deeper than kMaxNesting.
  class Nested {
   public:
    explicit Nested(TnxInterfaceReader& reader);
    ~Nested() { --reader_.depth_; }
    Nested(const Nested&) = delete;
    Nested& operator=(const Nested&) = delete;

   private:
    TnxInterfaceReader& reader_;
  };

 private:
  RemotePeer peer_;
  int depth_ = 0;
};

// An object that travels as a copy. Its class is registered as a class factory on the other side.
class InxMarshalByValue : public InxInterface {
 public:
  static constexpr Guid kInterfaceID = nxGuid("{850D8CEE-08CA-4F45-ADAF-D9E60F3C3AD0}");
  [[nodiscard]] virtual Guid GetClassID() const = 0;
  virtual void SaveToWriter(TnxInterfaceWriter& writer) = 0;
  virtual void LoadFromReader(TnxInterfaceReader& reader) = 0;
};

}  // namespace nx
