/*
 * Makes random GUIDs and writes GUIDs as text, going from stored order to text order through
 * kGuidTextOrder.
 */
#include "engine/base/guid.h"

#include <fmt/format.h>

#include <cstdint>

#include "engine/base/random.h"

namespace nx {

Guid nxNewGuid() {
  Guid guid;
  SecureRandom(guid.bytes);
  // Marked as a random GUID (version 4, variant 1).
  guid.bytes[7] = (guid.bytes[7] & std::byte{0x0F}) | std::byte{0x40};
  // Byte 7 comes first in the third group of the text, so that group begins with 4.
  guid.bytes[8] = (guid.bytes[8] & std::byte{0x3F}) | std::byte{0x80};
  return guid;
}

std::string nxGuidToStr(const Guid& guid) {
  constexpr std::string_view kForm = "{00000000-0000-0000-0000-000000000000}";
  std::string text = "{";
  for (const size_t place : internal::kGuidTextOrder) {
    // The length so far is the next position in the form; at 9, after "{" and eight digits, a
    // hyphen is due.
    if (kForm[text.size()] == '-') text += '-';
    text += fmt::format("{:02X}", std::to_integer<int>(guid.bytes[place]));
  }
  return text += '}';
}

}  // namespace nx
