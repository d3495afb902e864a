#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/value/native_value.h"

namespace nx {

// The functions of texts take binary values too, such as TRIM(X'20FF20'). There each byte is a
// character, and the result is bytes again.

inline std::u16string CharactersOf(const Variant& value) {
  return value.GetKind() == Variant::Kind::kBytes ? nxVarByteArrayToStr(value) : value.ToText();
}

// What a function has made of the characters of `source`.
inline Variant LikeSource(const Variant& source, std::u16string_view characters) {
  if (source.GetKind() != Variant::Kind::kBytes) return Variant(characters);
  std::vector<std::byte> bytes(characters.size());
  std::ranges::transform(characters, bytes.begin(),
                         [](char16_t character) { return static_cast<std::byte>(character); });
  return Variant(Bytes(bytes));
}

}  // namespace nx
