#pragma once

#include <array>
#include <cstring>
#include <memory>
#include <span>
#include <string_view>

#include "engine/base/bytes.h"
#include "engine/base/locale/code_page.h"

namespace nx {

// The characters of one stored text while they are looked at. Only a long text takes memory from
// the heap. Stored text stands anywhere, so even UTF-16 has to be copied before it can be read.
class TextBuffer {
 public:
  TextBuffer() = default;
  TextBuffer(const TextBuffer&) = delete;
  TextBuffer& operator=(const TextBuffer&) = delete;

  // Each replaces what was there before; the result lives as long.
  std::u16string_view Decode(const CodePage& page, Bytes text) {
    const std::span<char16_t> room = Room(text.size());
    return {room.data(), page.Decode(text, room)};
  }
  std::u16string_view CopyWide(Bytes text) {
    const std::span<char16_t> room = Room(text.size() / sizeof(char16_t));
    if (!room.empty()) std::memcpy(room.data(), text.data(), room.size_bytes());
    return {room.data(), room.size()};
  }

 private:
  std::span<char16_t> Room(size_t size) {
    if (size <= short_.size()) return std::span(short_).first(size);
    long_ = std::make_unique_for_overwrite<char16_t[]>(size);
    return {long_.get(), size};
  }

  std::array<char16_t, 256> short_;
  std::unique_ptr<char16_t[]> long_;
};

}  // namespace nx
