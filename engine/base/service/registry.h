#pragma once

#include <fmt/format.h>

#include <map>
#include <string>
#include <string_view>

#include "engine/base/error.h"
#include "engine/base/text.h"

namespace nx {

// One family of classes that are made by name: descriptors read from a stream, engines made for
// descriptors, storage engines named in a dictionary.
//
// Class describes a class before an instance exists: its `name`, a way to make an instance, and the
// facts that are asked earlier. It is a constant that outlives the registry. Filled by the start
// function of its layer on one thread, then only read, by any number of threads.
template <typename Class>
class ClassRegistry {
 public:
  using Names = std::map<std::string, const Class*, LessIgnoringAsciiCase>;

  // Under its own name, or under another one besides. A name that is taken is refused.
  void Register(const Class& registered) { Register(registered, registered.name); }
  void Register(const Class& registered, std::string_view name) {
    if (!names_.emplace(name, &registered).second)
      throw EnxBaseException(fmt::format("The class \"{}\" is already registered", name));
  }

  // Nothing when the name is unknown.
  [[nodiscard]] const Class* Find(std::string_view name) const {
    const auto found = names_.find(name);
    return found == names_.end() ? nullptr : found->second;
  }

  // Every name in order, aliases among them.
  [[nodiscard]] const Names& All() const { return names_; }

 private:
  Names names_;
};

// The engine that serves a descriptor is named after it: "TnxRefKeyDescriptor" has the engine
// "TnxRefKeyEngine". Families with their own ending give it in place of "Engine".
std::string nxEngineClassName(std::string_view descriptor_class,
                              std::string_view ending = "Engine");

}  // namespace nx
