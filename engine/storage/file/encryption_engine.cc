#include "engine/storage/file/encryption_engine.h"

#include <fmt/format.h>

#include <array>
#include <map>

#include "engine/base/text.h"

namespace nx {
namespace {

using Class = TnxBaseEncryptionEngine::Class;
using Names = std::map<std::string_view, const Class*, LessIgnoringAsciiCase>;

// Filled at the start of the process, then only read.
Names& EnginesFor(bool for_server) {
  static std::array<Names, 2> engines;
  return engines[for_server ? 1 : 0];
}

const Class& Find(std::string_view name, bool for_server) {
  const Names& engines = EnginesFor(for_server);
  const auto found = engines.find(name);
  if (found != engines.end()) return *found->second;
  throw EnxBaseException(ErrorCode::kSubEngineNotSupported,
                         fmt::format("Unknown encryption engine: \"{}\"", name));
}

}  // namespace

void TnxBaseEncryptionEngine::Register(const Class& registered) {
  const Class*& place = EnginesFor(registered.for_server)[registered.name];
  const auto rank = [](const Class& c) { return static_cast<uint32_t>(c.priority); };
  if (place == nullptr || rank(registered) > rank(*place)) place = &registered;
}

std::vector<std::string> TnxBaseEncryptionEngine::GetRegisteredEngines(bool for_server) {
  std::vector<std::string> names = {""};
  for (const auto& [name, registered] : EnginesFor(for_server)) names.emplace_back(name);
  return names;
}

std::unique_ptr<TnxBaseEncryptionEngine> TnxBaseEncryptionEngine::CreateEngine(
    std::string_view name, Passwords passwords, MutableBytes header, bool creating,
    bool for_server) {
  return Find(name, for_server).create(passwords, header, creating);
}

uint32_t TnxBaseEncryptionEngine::ReservedSpacePerBlock(std::string_view name, bool for_server) {
  return name.empty() ? 0 : Find(name, for_server).reserved_space_per_block;
}

uint32_t TnxBaseEncryptionEngine::ReservedHeaderSpace(std::string_view name, bool for_server) {
  return name.empty() ? 0 : Find(name, for_server).reserved_header_space;
}

}  // namespace nx
