#include "examples/key_file.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <fstream>
#include <stdexcept>
#include <system_error>

#include "engine/base/random.h"

namespace {

constexpr size_t kKeyLength = 64;

std::runtime_error Failure(const std::string& path) {
  return std::runtime_error(fmt::format("{}: {}", path, std::generic_category().message(errno)));
}

void MakeKeyFile(const std::string& path) {
  std::array<std::byte, kKeyLength / 2> random;
  nx::SecureRandom(random);
  const std::string line = fmt::format("{:02x}\n", fmt::join(random, ""));
  // Whole or not at all: a server that starts at the same moment must not read half a key.
  const std::string draft = fmt::format("{}.{}", path, getpid());
  const int file = open(draft.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
  if (file < 0) throw Failure(path);
  const bool written =
      write(file, line.data(), line.size()) == std::ssize(line) && fsync(file) == 0;
  close(file);
  const bool linked = written && (link(draft.c_str(), path.c_str()) == 0 || errno == EEXIST);
  const std::runtime_error failure = Failure(path);
  unlink(draft.c_str());
  if (!linked) throw failure;
}

}  // namespace

std::string ReadKeyFile(const std::string& path) {
  std::ifstream file(path);
  std::string key;
  if (!file) throw Failure(path);
  std::getline(file, key);
  if (key.size() != kKeyLength)
    throw std::runtime_error(fmt::format("{} has no key of {} characters", path, kKeyLength));
  return key;
}

std::string ReadOrMakeKeyFile(const std::string& path) {
  if (access(path.c_str(), F_OK) != 0) MakeKeyFile(path);
  return ReadKeyFile(path);
}
