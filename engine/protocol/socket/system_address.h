#pragma once

#include <netinet/in.h>

#include "engine/protocol/socket/addresses.h"

namespace nx {

// Conversions between endpoints and the structures of the operating system.

inline Ipv4Address FromSystem(in_addr address) { return Ipv4Address{ntohl(address.s_addr)}; }

inline Endpoint FromSystem(const sockaddr_in& address) {
  return {FromSystem(address.sin_addr), ntohs(address.sin_port)};
}

inline in_addr ToSystem(Ipv4Address address) { return {htonl(static_cast<uint32_t>(address))}; }

inline sockaddr_in ToSystem(const Endpoint& endpoint) {
  return {AF_INET, htons(endpoint.port), ToSystem(endpoint.address), {}};
}

}  // namespace nx
