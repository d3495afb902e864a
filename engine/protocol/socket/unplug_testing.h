#pragma once

#include <gtest/gtest.h>
#include <linux/filter.h>
#include <sys/socket.h>

#include "engine/protocol/socket/socket.h"

namespace nx {

// Drops all that comes to the socket, as a firewall does that has forgotten the connection.
inline void Unplug(const Socket& socket) {
  sock_filter drop{BPF_RET | BPF_K, 0, 0, 0};
  const sock_fprog program{1, &drop};
  EXPECT_EQ(setsockopt(socket.Descriptor(), SOL_SOCKET, SO_ATTACH_FILTER, &program, sizeof program),
            0);
}

inline void PlugInAgain(const Socket& socket) {
  const int unused = 0;
  EXPECT_EQ(setsockopt(socket.Descriptor(), SOL_SOCKET, SO_DETACH_FILTER, &unused, sizeof unused),
            0);
}

}  // namespace nx
