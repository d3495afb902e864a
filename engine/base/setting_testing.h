#pragma once

#include <cstdint>
#include <cstdlib>

namespace nx {

// The number in a variable of the environment, by which a test is made to run longer or otherwise.
inline uint32_t TestSetting(const char* name, uint32_t usual) {
  const char* const text = std::getenv(name);
  return text == nullptr ? usual : static_cast<uint32_t>(std::strtoul(text, nullptr, 10));
}

}  // namespace nx
