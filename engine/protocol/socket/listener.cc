#include "engine/protocol/socket/listener.h"

#include <condition_variable>
#include <mutex>
#include <stop_token>
#include <utility>

namespace nx {
namespace {

constexpr std::chrono::milliseconds kPauseAfterFailure(100);

void AcceptUntil(const std::stop_token& stop, Socket& socket, const char* owner,
                 const Listener::Serve& serve) {
  // For the pause after a failure. Made in advance, since the pause must also work when there is no
  // memory.
  std::condition_variable_any never;
  std::mutex mutex;
  std::unique_lock lock(mutex);
  const std::stop_callback wake(stop, [&] { socket.Shutdown(); });
  while (!stop.stop_requested()) {
    try {
      if (std::optional<Socket> connection = socket.Accept(owner)) serve(std::move(*connection));
    } catch (...) {
      never.wait_for(lock, stop, kPauseAfterFailure, [] { return false; });
    }
  }
}

}  // namespace

Listener::Listener(std::string thread_name, Socket socket, const char* owner, Serve serve)
    : socket_(std::move(socket)),
      thread_(std::move(thread_name), nullptr,
              [this, owner, serve = std::move(serve)](const std::stop_token& stop) {
                AcceptUntil(stop, socket_, owner, serve);
              }) {}

}  // namespace nx
