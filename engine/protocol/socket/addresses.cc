#include "engine/protocol/socket/addresses.h"

#include <arpa/inet.h>
#include <fmt/format.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <netdb.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <memory>

#include "engine/base/error.h"
#include "engine/protocol/socket/system_address.h"

namespace nx {
namespace {

Ipv4Address AddressOf(const sockaddr* address) {
  return FromSystem(reinterpret_cast<const sockaddr_in*>(address)->sin_addr);
}

}  // namespace

std::string ToText(Ipv4Address address) {
  const auto number = static_cast<uint32_t>(address);
  return fmt::format("{}.{}.{}.{}", number >> 24, number >> 16 & 0xFF, number >> 8 & 0xFF,
                     number & 0xFF);
}

std::string ToText(const Endpoint& endpoint) {
  return fmt::format("{}:{}", ToText(endpoint.address), endpoint.port);
}

std::optional<Ipv4Address> ParseAddress(std::string_view text) {
  in_addr address;
  const std::string numbers(text.substr(0, text.find(':')));
  if (inet_pton(AF_INET, numbers.c_str(), &address) != 1) return std::nullopt;
  return FromSystem(address);
}

Ipv4Address ResolveHostAddress(std::string_view host) {
  if (const auto address = ParseAddress(host)) return *address;
  addrinfo hints{};
  hints.ai_family = AF_INET;
  hints.ai_socktype = SOCK_STREAM;
  addrinfo* found = nullptr;
  const int error = getaddrinfo(std::string(host).c_str(), nullptr, &hints, &found);
  const std::unique_ptr<addrinfo, void (*)(addrinfo*)> owned(found, freeaddrinfo);
  if (error == 0 && found != nullptr) return AddressOf(found->ai_addr);
  throw EnxBaseException(ErrorCode::kOsError,
                         fmt::format("Host {} is unknown: {}", BreakMarks(host),
                                     error == 0 ? "no address" : gai_strerror(error)));
}

std::vector<LocalAddress> LocalAddresses() {
  ifaddrs* first = nullptr;
  if (getifaddrs(&first) != 0) nxRaiseLastOSError(errno, "getifaddrs");
  const std::unique_ptr<ifaddrs, void (*)(ifaddrs*)> owned(first, freeifaddrs);
  std::vector<LocalAddress> addresses;
  for (const ifaddrs* each = first; each != nullptr; each = each->ifa_next) {
    const bool up = (each->ifa_flags & IFF_UP) != 0;
    if (!up || each->ifa_addr == nullptr || each->ifa_addr->sa_family != AF_INET) continue;
    const Ipv4Address mask =
        each->ifa_netmask == nullptr ? Ipv4Address::kBroadcast : AddressOf(each->ifa_netmask);
    addresses.push_back(
        {AddressOf(each->ifa_addr), static_cast<uint32_t>(mask), if_nametoindex(each->ifa_name)});
  }
  return addresses;
}

std::vector<Ipv4Address> HostAddresses() {
  std::vector<Ipv4Address> addresses;
  for (const LocalAddress& local : LocalAddresses())
    if (static_cast<uint32_t>(local.address) >> 24 != 127) addresses.push_back(local.address);
  if (addresses.empty()) addresses.push_back(Ipv4Address::kLoopback);
  return addresses;
}

std::string GetComputerName() {
  std::array<char, 256> name{};
  return gethostname(name.data(), name.size() - 1) == 0 ? name.data() : "";
}

}  // namespace nx
