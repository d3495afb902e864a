// nx_server lets other machines use the tables of a folder, and shows how a program does that: an
// EmbeddedEngine, and a NetworkServer in front of it.

#include <fmt/format.h>
#include <sys/resource.h>

#include <charconv>
#include <csignal>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/process_settings.h"
#include "engine/base/service/exception_log.h"
#include "engine/base/text.h"
#include "engine/host/connection.h"
#include "engine/host/query.h"
#include "engine/host/result_printer.h"
#include "engine/protocol/server/network_server.h"
#include "engine/sql/host/embedded_engine.h"
#include "engine/storage/disk/file_fault.h"
#include "examples/command_line.h"
#include "examples/key_file.h"

namespace {

constexpr std::string_view kUsage =
    "Usage: nx_server [OPTIONS] FOLDER\n"
    "Serves the tables in FOLDER, which clients open under the alias KTData.\n"
    "  --listen ADDRESS  an IPv4 address of this machine, or 0.0.0.0 for all; usually 127.0.0.1\n"
    "  --port PORT       usually 22000\n"
    "  --name NAME       under which clients find the server; usually nx_server\n"
    "  --key-file FILE   what clients log in with; usually FOLDER/login.key, and made if missing\n"
    "  -Disable30900LocaleFixes  makes tables in the form of older servers\n";

constexpr std::string_view kAlias = "KTData";

struct Options {
  std::string folder;
  std::string key_file;
  nx::NetworkServer::Settings network{.needed_alias = std::string(kAlias)};
  bool disable_locale_fixes = false;
};

bool ReadPort(std::string_view text, uint16_t& port) {
  const auto [end, error] = std::from_chars(text.begin(), text.end(), port);
  return error == std::errc() && end == text.end();
}

Options Read(const CommandLine& arguments) {
  Options options;
  std::string port;
  const std::vector<std::string> folders =
      arguments.Read({{"--listen", &options.network.address},
                      {"--port", &port},
                      {"--name", &options.network.name},
                      {"--key-file", &options.key_file},
                      {"-Disable30900LocaleFixes", &options.disable_locale_fixes}});
  if (options.network.address.find(':') != std::string::npos)
    arguments.Refuse("--listen takes an address alone. Its port stands behind --port");
  if (!port.empty() && !ReadPort(port, options.network.port))
    arguments.Refuse(fmt::format("{} is no port: those are numbers up to 65535", port));
  if (folders.empty() || folders[0].empty())
    arguments.Refuse("The folder with the tables is missing");
  if (folders.size() > 1)
    arguments.Refuse(fmt::format("A server has one folder, not {}", fmt::join(folders, " and ")));
  options.folder = std::filesystem::absolute(folders[0]);
  if (options.key_file.empty()) options.key_file = options.folder + "/login.key";
  return options;
}

std::string InOneLine(std::string_view text) {
  std::string line;
  for (const char c : text) {
    const bool blank = std::string_view(" \t\r\n").find(c) != std::string_view::npos;
    if (!blank || (!line.empty() && line.back() != ' ')) line += blank ? ' ' : c;
  }
  return line.substr(0, line.find_last_not_of(' ') + 1);
}

// The text that an object has under the name, or else one of the objects that it belongs to.
std::string FindText(const nx::InxExceptionDataContainer& object, std::string_view name) {
  using Object = std::unique_ptr<nx::InxExceptionDataContainer>;
  for (const auto& value : object.Values()) {
    const auto* const text = std::get_if<std::string>(&value.content);
    if (text != nullptr && value.name == name) return *text;
    const auto* const owner = std::get_if<Object>(&value.content);
    if (owner == nullptr || (*owner)->Name() == "Options") continue;  // clients choose those names
    if (std::string found = FindText(**owner, name); !found.empty()) return found;
  }
  return {};
}

// Writes a line for each error: whose it is, what is wrong, and in which SQL.
class StandardError final : public nx::TnxExceptionLog {
  void WriteException(const std::exception& exception,
                      const nx::InxExceptionDataContainer& object) override {
    constexpr size_t kLongestSql = 200;
    std::string line = InOneLine(nx::PlainMessage(exception));
    if (const std::string client = FindText(object, "ConnectedFrom"); !client.empty())
      line = fmt::format("Client {}: {}", client, line);
    if (const std::string sql = InOneLine(FindText(object, "Source")); !sql.empty())
      line += "; SQL: " + nx::ToUtf8(nx::ToUtf16(sql).substr(0, kLongestSql));
    Print(line);
  }
  void Write(std::string_view text, nx::Bytes, const nx::TnxLogInfo& info) override {
    if (info.priority >= nx::TnxLogPriority::lpError) Print(InOneLine(text));
  }
  static void Print(std::string_view line) { fmt::print(stderr, "{}\n", nx::VisibleText(line)); }
};

// Every client takes a few descriptors, and every open table too.
void RaiseDescriptorLimit() {
  rlimit limit = {};
  if (getrlimit(RLIMIT_NOFILE, &limit) != 0) return;
  limit.rlim_cur = limit.rlim_max;
  setrlimit(RLIMIT_NOFILE, &limit);
}

// Opening a folder finishes what its journals hold after a crash. That mustn't wait for the first
// client: a table that is put back from a backup before would get old blocks. Clients hear of a
// folder that can't be opened, and may find it mended. But what another program has open can't be
// served. Returns false then.
bool FinishInterruptedWork(nx::EmbeddedEngine& engine) {
  try {
    const nx::Connection folder(engine.Server(), kAlias, nx::Connection::kTimeout,
                                nx::Connection::kAlias);
    return true;
  } catch (const nx::EnxBaseException& error) {  // the log tells it
    return nx::FaultOf(error) != nx::FileFault::kInUse;
  }
}

// Returns the program's status.
int Serve(const Options& options) {
  // Blocked in all threads, so that this one gets them.
  sigset_t end_signals;
  sigemptyset(&end_signals);
  for (const int signal : {SIGINT, SIGTERM}) sigaddset(&end_signals, signal);
  pthread_sigmask(SIG_BLOCK, &end_signals, nullptr);

  RaiseDescriptorLimit();
  std::filesystem::create_directories(options.folder);
  nx::SetProcessSettings({.disable_locale_fixes = options.disable_locale_fixes,
                          .login_key = ReadOrMakeKeyFile(options.key_file)});

  StandardError log;
  nx::EmbeddedEngine engine([&](nx::TnxServerEngine& server, nx::TnxSqlEngine&) {
    server.SetEventLog(&log);
    server.SetEventLogEnabled(true);
    nxCheckErrorCode(server.AliasHandler().Add(kAlias, options.folder, false));
  });
  if (!FinishInterruptedWork(engine)) return 1;
  const nx::NetworkServer network(engine.Server(), options.network);
  fmt::print("{} listens on {}:{}. Its key is in {}\n", options.network.name,
             options.network.address, network.Port(), options.key_file);
  std::fflush(stdout);

  int signal = 0;
  sigwait(&end_signals, &signal);
  return 0;
}

}  // namespace

int main(int argc, char** argv) {
  // A write beyond the limit of `ulimit -f` fails, in place of ending the program.
  std::signal(SIGXFSZ, SIG_IGN);
  // So does a line for a log that nobody reads any more.
  std::signal(SIGPIPE, SIG_IGN);
  const Options options = Read({argc, argv, kUsage});
  try {
    return Serve(options);
  } catch (const std::exception& error) {
    fmt::print(stderr, "{}\n", nx::PlainMessage(error));
    return 1;
  }
}
