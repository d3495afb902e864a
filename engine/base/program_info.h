#pragma once

#include <string>

namespace nx {

// Which program this is and who runs it, for the people who look after a server:
//
//   /opt/kantora/client;Size:48128;Date:2026-03-15 12:30:00;Computer:room-12;User:jana
//
// What the system doesn't tell is left out.
std::string DescribeProgram();

}  // namespace nx
