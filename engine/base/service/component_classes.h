#pragma once

#include <memory>
#include <string_view>

#include "engine/base/service/component.h"
#include "engine/base/service/registry.h"

namespace nx {

// A class of components that hosts can make by its name, as their settings give it.
struct ComponentClass {
  std::string_view name;
  std::unique_ptr<TnxComponent> (*create)();
};
// For the start functions of layers, any of which may run at the same time.
void RegisterComponentClass(const ComponentClass& registered);
// For everybody else, once these have run.
const ClassRegistry<ComponentClass>& ComponentClasses();

// Of a class whose constructor needs nothing.
template <typename Component>
constexpr ComponentClass ComponentClassOf(std::string_view name) {
  return {name, []() -> std::unique_ptr<TnxComponent> { return std::make_unique<Component>(); }};
}

}  // namespace nx
