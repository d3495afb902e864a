#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "engine/base/locale/locale.h"

namespace nx {

// Two texts between which all texts with a certain beginning are sorted. An empty one leaves its
// end open.
struct PrefixRange {
  std::u16string low;
  std::u16string high;
};

// For the order of a locale with these flags, whatever it makes of case and accents. Other texts
// may lie there too: in Czech those that begin with "c" reach as far as "ch", behind "h".
//
// The ends have at most `longest` characters, which are those of the prefix, digits and the letters
// a to z, so that a field which can hold the prefix can hold them.
PrefixRange RangeOfPrefix(LocaleId locale, uint32_t flags, std::u16string_view prefix,
                          size_t longest);

}  // namespace nx
