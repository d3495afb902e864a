#include "engine/protocol/tcp/udp_discovery.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/text.h"

namespace nx {
namespace {

constexpr std::string_view kRequest = "Vovev/nxWinsock/Client";
constexpr std::string_view kAnswerStart = "Vovev/nxWinsock/Server:";

uint16_t AnswerPort(uint16_t port) { return static_cast<uint16_t>(port + 1); }

// The addresses from which a request is answered. None if the sender isn't in a network that this
// machine reaches directly.
std::vector<Ipv4Address> AddressesFor(const Datagram& request,
                                      const std::vector<Ipv4Address>& listen_addresses) {
  bool near = request.destination == Ipv4Address::kBroadcast;
  std::vector<Ipv4Address> addresses;
  for (const LocalAddress& local : LocalAddresses()) {
    if (local.network_interface != request.network_interface) continue;
    near = near || local.Reaches(request.sender.address);
    if (std::ranges::count(listen_addresses, local.address) > 0) addresses.push_back(local.address);
  }
  if (!near) return {};
  if (std::ranges::count(listen_addresses, Ipv4Address::kAll) > 0) return {request.local_address};
  return addresses;
}

std::vector<std::byte> AnswerText(TnxBroadcastReply answer) {
  answer.server_name.insert(0, kAnswerStart);
  return WriteDiscoveryAnswer(answer);
}

void ReadAnswer(const Datagram& datagram, InxBroadcastReplyHandler& handler) {
  TnxBroadcastReply answer = ReadDiscoveryAnswer(datagram.content);
  const std::string_view text = answer.server_name;
  const std::string_view name = text.substr(std::min(text.size(), kAnswerStart.size()));
  if (name.empty() || !EqualIgnoringAsciiCase(text.substr(0, kAnswerStart.size()), kAnswerStart))
    return;
  answer.server_name = fmt::format("{}@{}", name, ToText(datagram.sender.address));
  handler.AddReply(answer);
}

}  // namespace

TnxWinsockServerBroadcastThread::TnxWinsockServerBroadcastThread(
    std::string thread_name, uint16_t port, std::vector<Ipv4Address> listen_addresses,
    const TnxBroadcastReply& answer)
    : thread_(std::move(thread_name), BindUdp(port, "TnxWinsockServerBroadcastThread"),
              [port, listen_addresses = std::move(listen_addresses), text = AnswerText(answer)](
                  const Socket& socket, const Datagram& request) {
                if (!EqualIgnoringAsciiCase(ReadDatagramText(request.content), kRequest)) return;
                const Endpoint to{request.sender.address, AnswerPort(port)};
                // Datagrams get lost, so each answer is sent twice.
                for (const Ipv4Address from : AddressesFor(request, listen_addresses))
                  for (int i = 0; i < 2; ++i) SendUdp(socket, to, from, text);
              }) {}

TnxWinsockActiveBroadcast::TnxWinsockActiveBroadcast(const std::string& thread_name, uint16_t port,
                                                     std::vector<Ipv4Address> local_addresses,
                                                     InxBroadcastReplyHandler& handler,
                                                     std::chrono::milliseconds interval)
    : DatagramDiscovery(
          thread_name, BindUdp(AnswerPort(port), "TnxWinsockActiveBroadcast"),
          [&handler](const Socket&, const Datagram& answer) { ReadAnswer(answer, handler); },
          [port, local_addresses = std::move(local_addresses),
           request = WriteDatagramText(kRequest)](const Socket& socket) {
            for (const Ipv4Address from : local_addresses)
              IgnoreFailure([&] {
                SendUdp(socket, {Ipv4Address::kBroadcast, port}, from, request);
              });
          },
          interval) {}

}  // namespace nx
