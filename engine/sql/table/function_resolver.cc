#include "engine/sql/table/function_resolver.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <mutex>
#include <shared_mutex>

#include "engine/sql/text/syntax_error.h"
#include "engine/sql/tree/sql_error.h"

namespace nx {
namespace {

class TnxInternalSqlFunctionResolver final : public TnxMultiFunctionResolver {
 public:
  TnxInternalSqlFunctionResolver() {
    SetStorage({"InternalStorage", FunctionStorage::Kind::kInternal, "VuzovIZ Core",
                /*unloadable=*/false});
  }
  [[nodiscard]] std::string_view ClassName() const override {
    return "TnxInternalSqlFunctionResolver";
  }
};

std::atomic<uint64_t> generation = 0;

// Guards the list of resolvers, and the functions of each. Nothing of a host is called meanwhile.
std::shared_mutex resolvers_mutex;

using Resolvers = std::vector<std::shared_ptr<TnxMultiFunctionResolver>>;

Resolvers& LinkedResolvers() {
  static Resolvers resolvers = {std::make_shared<TnxInternalSqlFunctionResolver>()};
  return resolvers;
}

std::shared_ptr<TnxMultiFunctionResolver> FindLinked(std::string_view module_name) {
  for (const auto& resolver : LinkedResolvers())
    if (EqualIgnoringAsciiCase(resolver->Storage().module_name, module_name)) return resolver;
  return nullptr;
}

}  // namespace

TnxAbstractDatabase& HostCall::Database() const {
  if (database_ == nullptr) RaiseStatementError("No database is available in this context");
  return *database_;
}

std::string_view FunctionStorage::KindName() const {
  constexpr std::array kNames = {"Internal", ".NET Assembly", "STORED PROCEDURES",
                                 "SCRIPT Assembly"};
  return kNames[static_cast<size_t>(kind)];
}

bool TnxMultiFunctionResolver::Add(TnxBaseSqlFunction function, bool enabled) {
  const auto added = std::make_shared<const TnxBaseSqlFunction>(std::move(function));
  const std::lock_guard lock(resolvers_mutex);
  ++generation;
  return functions_.try_emplace(added->name, added, enabled).second;
}

void TnxMultiFunctionResolver::DropFunction(std::string_view name) {
  decltype(functions_)::node_type dropped;  // ends after the lock, as it may call the host
  const std::lock_guard lock(resolvers_mutex);
  const auto found = functions_.find(name);
  if (found == functions_.end())
    throw EnxInternalSQLException(fmt::format("Function {} does not exist", name));
  dropped = functions_.extract(found);
  ++generation;
}

void TnxMultiFunctionResolver::Switch(FunctionRef<bool(std::string_view name)> is_enabled) {
  const std::lock_guard lock(resolvers_mutex);
  ++generation;
  for (auto& [name, entry] : functions_) entry.enabled = is_enabled(name);
}

TnxMultiFunctionResolver::States TnxMultiFunctionResolver::FunctionStates() const {
  const std::shared_lock lock(resolvers_mutex);
  States states;
  for (const auto& [name, entry] : functions_) states.emplace(name, entry.enabled);
  return states;
}

std::vector<std::string> TnxMultiFunctionResolver::SaveEnabledState() const {
  std::vector<std::string> lines;
  for (const auto& [name, enabled] : FunctionStates())
    lines.push_back(name + (enabled ? "=1" : "=0"));
  return lines;
}

void TnxMultiFunctionResolver::LoadEnabledState(std::span<const std::string> lines) {
  Switch([&](std::string_view name) {
    return std::ranges::any_of(lines, [&](std::string_view line) {
      return line.ends_with("=1") && EqualIgnoringAsciiCase(line.substr(0, line.size() - 2), name);
    });
  });
}

bool RegisterInternalFunction(TnxBaseSqlFunction function) {
  return FunctionResolvers().front()->Add(std::move(function), /*enabled=*/true);
}

void DropInternalFunction(std::string_view name) {
  FunctionResolvers().front()->DropFunction(name);
}

Resolvers FunctionResolvers() {
  const std::shared_lock lock(resolvers_mutex);
  return LinkedResolvers();
}

std::shared_ptr<TnxMultiFunctionResolver> FindFunctionResolver(std::string_view module_name) {
  const std::shared_lock lock(resolvers_mutex);
  return FindLinked(module_name);
}

bool LinkResolver(std::shared_ptr<TnxMultiFunctionResolver> resolver) {
  const std::lock_guard lock(resolvers_mutex);
  if (FindLinked(resolver->Storage().module_name) != nullptr) return false;
  LinkedResolvers().push_back(std::move(resolver));
  ++generation;
  return true;
}

bool UnlinkResolver(const std::shared_ptr<TnxMultiFunctionResolver>& resolver) {
  const std::lock_guard lock(resolvers_mutex);
  ++generation;
  return std::erase(LinkedResolvers(), resolver) > 0;
}

std::shared_ptr<const TnxBaseSqlFunction> FindHostFunction(std::string_view name) {
  if (generation == 0) return nullptr;
  const std::shared_lock lock(resolvers_mutex);
  for (const auto& resolver : LinkedResolvers()) {
    const auto found = resolver->functions_.find(name);
    if (found == resolver->functions_.end() || !found->second.enabled) continue;
    struct Held {
      std::shared_ptr<const TnxMultiFunctionResolver> resolver;
      std::shared_ptr<const TnxBaseSqlFunction> function;
    };
    const auto held = std::make_shared<const Held>(Held{resolver, found->second.function});
    return {held, held->function.get()};
  }
  return nullptr;
}

uint64_t HostFunctionsGeneration() { return generation; }

}  // namespace nx
