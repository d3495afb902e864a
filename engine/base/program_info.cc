#include "engine/base/program_info.h"

#include <fmt/chrono.h>
#include <fmt/format.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <filesystem>

namespace nx {
namespace {

std::string UserName() {
  passwd entry;
  passwd* found = nullptr;
  std::array<char, 4096> texts;
  const bool known =
      getpwuid_r(geteuid(), &entry, texts.data(), texts.size(), &found) == 0 && found != nullptr;
  return known ? found->pw_name : std::string();
}

}  // namespace

std::string DescribeProgram() {
  constexpr const char* kProgram = "/proc/self/exe";
  std::error_code ignored;
  std::string text = std::filesystem::read_symlink(kProgram, ignored).string();
  if (struct stat file = {}; stat(kProgram, &file) == 0) {
    tm date = {};
    localtime_r(&file.st_mtime, &date);
    text += fmt::format(";Size:{};Date:{:%Y-%m-%d %H:%M:%S}", file.st_size, date);
  }
  if (std::array<char, 256> host = {}; gethostname(host.data(), host.size() - 1) == 0)
    text += fmt::format(";Computer:{}", host.data());
  if (const std::string user = UserName(); !user.empty()) text += fmt::format(";User:{}", user);
  return text;
}

}  // namespace nx
