#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace nx {

// An IPv4 address as a number: 127.0.0.1 is 0x7F000001.
enum class Ipv4Address : uint32_t {
  kAll = 0,  // to listen on: every address of this machine
  kLoopback = 0x7F000001,
  kBroadcast = 0xFFFFFFFF,
};

struct Endpoint {
  Ipv4Address address = Ipv4Address::kAll;
  uint16_t port = 0;
  friend auto operator<=>(const Endpoint&, const Endpoint&) = default;
};

std::string ToText(Ipv4Address address);       // "127.0.0.1"
std::string ToText(const Endpoint& endpoint);  // "127.0.0.1:16000"

// Four decimal numbers with points between them. A port behind them is ignored.
std::optional<Ipv4Address> ParseAddress(std::string_view text);
// The address that the text is, or that the system knows for a host of that name. Throws kOsError
// when there is none.
Ipv4Address ResolveHostAddress(std::string_view host);

// An address of this machine, and the network that it reaches directly.
struct LocalAddress {
  [[nodiscard]] bool Reaches(Ipv4Address other) const {
    return ((static_cast<uint32_t>(address) ^ static_cast<uint32_t>(other)) & mask) == 0;
  }

  Ipv4Address address;
  uint32_t mask;
  uint32_t network_interface;  // its number
};
// The addresses of all network interfaces that are up.
std::vector<LocalAddress> LocalAddresses();
// The addresses by which other machines reach this one; 127.0.0.1 if it has no network.
std::vector<Ipv4Address> HostAddresses();

// The name of this machine in its network.
std::string GetComputerName();

}  // namespace nx
