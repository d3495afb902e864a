#include "engine/base/service/registry.h"

namespace nx {

std::string nxEngineClassName(std::string_view descriptor_class, std::string_view ending) {
  constexpr std::string_view kDescriptor = "Descriptor";
  std::string result;
  while (!descriptor_class.empty()) {
    if (EqualIgnoringAsciiCase(descriptor_class.substr(0, kDescriptor.size()), kDescriptor)) {
      result += ending;
      descriptor_class.remove_prefix(kDescriptor.size());
    } else {
      result += descriptor_class.front();
      descriptor_class.remove_prefix(1);
    }
  }
  return result;
}

}  // namespace nx
