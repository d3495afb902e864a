#pragma once

#include <string_view>

#include "engine/base/error.h"

namespace nx {

// The DEFAULT of a column has another type.
[[noreturn]] void RaiseDefaultMismatch(std::string_view column);
// A value can't be stored in a column: the reason, and which column that is.
[[noreturn]] void RaiseUnfitValue(const EnxBaseException& reason, std::string_view column);

}  // namespace nx
