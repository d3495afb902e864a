#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include "engine/base/guid.h"
#include "engine/protocol/socket/datagrams.h"
#include "engine/protocol/transport/discovery.h"

namespace nx {

// The text of a datagram up to its first zero byte, in the ANSI code page.
std::string ReadDatagramText(Bytes datagram);
// The same text with its zero byte.
std::vector<std::byte> WriteDatagramText(std::string_view text);

// What a server answers: its name, its GUID and its version as texts, each with a zero byte.
std::vector<std::byte> WriteDiscoveryAnswer(const TnxBroadcastReply& answer);
// A missing GUID is null, and a version that is no number is 0. Throws for a GUID that is none.
TnxBroadcastReply ReadDiscoveryAnswer(Bytes datagram);

// A discovery whose requests and answers are datagrams: asks at once, and then after each interval.
class DatagramDiscovery : public InxActiveBroadcast {
 public:
  void Pause() override;
  void Resume() override;
  void Stop() override;

 protected:
  using Ask = std::function<void(const Socket&)>;

  // Answers come in on the socket. What the functions throw is ignored.
  DatagramDiscovery(const std::string& thread_name, Socket socket, DatagramThread::Handle answered,
                    Ask ask, std::chrono::milliseconds interval);

 private:
  void AskUntil(const std::stop_token& stop, const Socket& socket, const Ask& ask,
                std::chrono::milliseconds interval);

  std::mutex mutex_;
  std::condition_variable_any changed_;
  int pauses_ = 0;  // guarded by mutex_
  std::optional<DatagramThread> listener_;
  std::optional<TnxInitThread> sender_;
};

}  // namespace nx
