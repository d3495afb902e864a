#include "engine/base/service/component_classes.h"

#include <mutex>

namespace nx {
namespace {

ClassRegistry<ComponentClass>& Classes() {
  static ClassRegistry<ComponentClass> classes;
  return classes;
}

}  // namespace

void RegisterComponentClass(const ComponentClass& registered) {
  static std::mutex mutex;
  const std::lock_guard lock(mutex);
  Classes().Register(registered);
}

const ClassRegistry<ComponentClass>& ComponentClasses() { return Classes(); }

}  // namespace nx
