#include "engine/protocol/transport/datagram_discovery.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/locale/code_page.h"

namespace nx {
namespace {

// Removes one text and its zero byte from the front, and returns the text.
std::string TakeText(Bytes& datagram) {
  const auto end = std::ranges::find(datagram, std::byte{0});
  const auto length = static_cast<size_t>(end - datagram.begin());
  const AnsiText text(datagram.first(length));
  datagram = datagram.subspan(std::min(length + 1, datagram.size()));
  return FromAnsi(text);
}

}  // namespace

std::string ReadDatagramText(Bytes datagram) { return TakeText(datagram); }

std::vector<std::byte> WriteDatagramText(std::string_view text) {
  const AnsiText ansi = ToAnsi(text);
  std::vector<std::byte> datagram(ansi.Size() + 1);
  std::ranges::copy(ansi.Content(), datagram.begin());
  return datagram;
}

std::vector<std::byte> WriteDiscoveryAnswer(const TnxBroadcastReply& answer) {
  std::string texts = answer.server_name;
  texts.append(1, '\0').append(nxGuidToStr(answer.server_guid)).append(1, '\0');
  return WriteDatagramText(texts + std::to_string(answer.version));
}

TnxBroadcastReply ReadDiscoveryAnswer(Bytes datagram) {
  TnxBroadcastReply answer{.server_name = TakeText(datagram)};
  if (const std::string guid = TakeText(datagram); !guid.empty()) {
    const std::optional<Guid> read = nxStrToGuid(guid);
    if (!read) throw EConvertError("The answer of a server has no valid GUID");
    answer.server_guid = *read;
  }
  const std::string version = TakeText(datagram);
  const char* const end = version.data() + version.size();
  int32_t number = 0;
  if (const auto [stop, error] = std::from_chars(version.data(), end, number);
      error == std::errc() && stop == end)
    answer.version = number;
  return answer;
}

DatagramDiscovery::DatagramDiscovery(const std::string& thread_name, Socket socket,
                                     DatagramThread::Handle answered, Ask ask,
                                     std::chrono::milliseconds interval) {
  listener_.emplace(thread_name, std::move(socket), std::move(answered));
  sender_.emplace(thread_name, nullptr,
                  [this, ask = std::move(ask), interval](const std::stop_token& stop) {
                    AskUntil(stop, listener_->GetSocket(), ask, interval);
                  });
}

void DatagramDiscovery::AskUntil(const std::stop_token& stop, const Socket& socket, const Ask& ask,
                                 std::chrono::milliseconds interval) {
  std::unique_lock lock(mutex_);
  while (!stop.stop_requested()) {
    lock.unlock();
    IgnoreFailure([&] { ask(socket); });
    lock.lock();
    changed_.wait(lock, stop, [this] { return pauses_ <= 0; });
    changed_.wait_for(lock, stop, std::max(interval, std::chrono::milliseconds(1)),
                      [] { return false; });
  }
}

void DatagramDiscovery::Pause() {
  const std::lock_guard lock(mutex_);
  ++pauses_;
}

void DatagramDiscovery::Resume() {
  const std::lock_guard lock(mutex_);
  --pauses_;
  changed_.notify_all();
}

void DatagramDiscovery::Stop() {
  sender_.reset();
  listener_.reset();
}

}  // namespace nx
