#include "engine/base/service/configuration.h"

namespace nx {

std::string TnxBaseSetting::GetLabel() const {
  if (!label.empty()) return label;
  std::string words;
  for (const char c : name) {
    if (c >= 'A' && c <= 'Z' && !words.empty()) words += ' ';
    words += c;
  }
  return words;
}

}  // namespace nx
