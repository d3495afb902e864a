#include "engine/sql/routine/assembly.h"

#include <fmt/format.h>

#include <memory>
#include <utility>

#include "engine/base/service/component_classes.h"
#include "engine/sql/table/function_resolver.h"

namespace nx {
namespace {

FunctionStorage::Kind KindOf(const WrittenText& type) {
  using enum FunctionStorage::Kind;
  return type.Is("SCRIPT") ? kScriptAssembly : type.Is("NET") ? kNetAssembly : kInternal;
}

// Null when no host has registered the type.
std::shared_ptr<TnxMultiFunctionResolver> MakeResolver(const WrittenText& type) {
  const ComponentClass* const known = ComponentClasses().Find("TnxAssemblyResolver_" + type.Text());
  if (known == nullptr) return nullptr;
  return std::dynamic_pointer_cast<TnxMultiFunctionResolver>(
      std::shared_ptr<TnxComponent>(known->create()));
}

}  // namespace

void TnxsqlCREATEASSEMBLY::Execute(TnxSqlContext& /*context*/, StatementResult& /*result*/) {
  const auto refuse_second = [&] {
    throw EnxInternalSQLException(
        fmt::format("An ASSEMBLY with this name [{}] is already loaded.", name.Text()));
  };
  if (FindFunctionResolver(name.Text()) != nullptr) refuse_second();
  const std::shared_ptr<TnxMultiFunctionResolver> resolver = MakeResolver(type);
  if (resolver == nullptr) {
    throw EnxInternalSQLException(
        fmt::format("The ASSEMBLY type [{}] not supported.", type.Text()));
  }
  resolver->SetStorage({name.Text(), KindOf(type), location.Text(), /*unloadable=*/true});
  resolver->LoadFunctions();
  if (!LinkResolver(resolver)) refuse_second();  // another session was faster
}

void TnxsqlDROPASSEMBLY::Execute(TnxSqlContext& /*context*/, StatementResult& /*result*/) {
  const std::shared_ptr<TnxMultiFunctionResolver> resolver = FindFunctionResolver(name.Text());
  if (resolver != nullptr && resolver->Storage().unloadable && UnlinkResolver(resolver)) return;
  if (if_exists) return;
  throw EnxInternalSQLException(
      fmt::format("An ASSEMBLY with this name [{}] is not loaded.", name.Text()));
}

}  // namespace nx
