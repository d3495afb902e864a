/*
 * Lets clients find servers by datagrams in mailslots whose names contain the port. A discovery
 * opens a mailslot of its own and writes that mailslot's full name, host included, to the server's
 * mailslot. The listener there checks the name, strips the host and writes its prepared answer to
 * it. The discovery passes answers that carry a server name to its handler, which has to outlive
 * it. Both sides build names with the same helpers, so a change to a format affects the asking and
 * the checking together.
 */
#include "engine/protocol/pipe/mailslot_discovery.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <utility>

#include "engine/base/text.h"
#include "engine/protocol/socket/local_sockets.h"

namespace nx {
namespace {

std::string ServersMailslot(uint16_t port) {
  return fmt::format("\\mailslot\\VuzovIZ\\1.0\\{}\\Server", port);
}

// The beginning of a client's mailslot name. Two numbers with "_" between them follow.
std::string ClientsMailslotStart(uint16_t port) {
  return fmt::format("\\mailslot\\VuzovIZ\\1.0\\{}\\Client\\", port);
}

// Puts two backslashes and the computer name in front; for an empty mailslot the result is just
// that prefix, whose length ClientsMailslot needs.
std::string WithHost(std::string_view mailslot) {
  return fmt::format("\\\\{}{}", GetComputerName(), mailslot);
}

// Digits alone count, so a sign, a space or an empty text is refused.
bool IsNumber(std::string_view text) {
  return !text.empty() && std::ranges::all_of(text, [](char c) { return c >= '0' && c <= '9'; });
}

// The mailslot to which the request wants its answer. Empty unless the name is one that clients
// use.
std::string_view ClientsMailslot(std::string_view request, uint16_t port) {
  const std::string start = WithHost(ClientsMailslotStart(port));
  // A request shorter than start yields a shorter piece, which can't be equal, so the substr below
  // stays in range.
  if (!EqualIgnoringAsciiCase(request.substr(0, start.size()), start)) return {};
  const std::string_view numbers = request.substr(start.size());
  const size_t between = numbers.find('_');
  // The split is at the first "_": "12_3" gives "12" and "3", while "1_2_3" leaves "2_3", which
  // isn't a number.
  if (between == numbers.npos || !IsNumber(numbers.substr(0, between)) ||
      !IsNumber(numbers.substr(between + 1)))
    return {};
  // The result is a view into the request, without the host, and is valid only as long as the
  // request's text.
  return request.substr(WithHost("").size());
}

std::vector<std::byte> AnswerText(TnxBroadcastReply answer) {
  // The name becomes "name@host", the form that OpenConnection of the pipe transport takes apart
  // again.
  if (const std::string host = GetComputerName(); !host.empty()) answer.server_name += "@" + host;
  return WriteDiscoveryAnswer(answer);
}

// A new name for the mailslot in which a discovery reads its answers.
std::string NewClientsMailslot(uint16_t port) {
  // The process id keeps processes apart, and the counter keeps apart the discoveries of one
  // process, even when several threads start them.
  static std::atomic<uint32_t> count = 0;
  return fmt::format("{}{}_{}", ClientsMailslotStart(port), getpid(), ++count);
}

}  // namespace

TnxNamedPipeBroadcastListener::TnxNamedPipeBroadcastListener(std::string thread_name, uint16_t port,
                                                             TnxBroadcastReply answer)
    : thread_(
          std::move(thread_name),
          CreateMailslot(ServersMailslot(port), "TnxNamedPipeBroadcastListener"),
          [port, text = AnswerText(std::move(answer))](const Socket&, const Datagram& datagram) {
            // Has to be a named local, because mailslot points into it until the answer is
            // written.
            const std::string request = ReadDatagramText(datagram.content);
            const std::string_view mailslot = ClientsMailslot(request, port);
            if (!mailslot.empty()) WriteMailslot(mailslot, text);
          }) {}

// Makes the name once and hands it on, since the mailslot that is opened and the one named in the
// request must be the same.
TnxNamedPipeActiveBroadcast::TnxNamedPipeActiveBroadcast(const std::string& thread_name,
                                                         uint16_t port,
                                                         InxBroadcastReplyHandler& handler,
                                                         std::chrono::milliseconds interval)
    : TnxNamedPipeActiveBroadcast(thread_name, port, NewClientsMailslot(port), handler, interval) {}

TnxNamedPipeActiveBroadcast::TnxNamedPipeActiveBroadcast(const std::string& thread_name,
                                                         uint16_t port, const std::string& mailslot,
                                                         InxBroadcastReplyHandler& handler,
                                                         std::chrono::milliseconds interval)
    : DatagramDiscovery(
          thread_name, CreateMailslot(mailslot, "TnxNamedPipeActiveBroadcast"),
          [&handler](const Socket&, const Datagram& datagram) {
            const TnxBroadcastReply answer = ReadDiscoveryAnswer(datagram.content);
            if (!answer.server_name.empty()) handler.AddReply(answer);
          },
          [servers = ServersMailslot(port), request = WriteDatagramText(WithHost(mailslot))](
              const Socket&) { WriteMailslot(servers, request); },
          interval) {}

}  // namespace nx
