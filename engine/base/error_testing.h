#pragma once

#include "engine/base/error.h"
#include "engine/base/function_ref.h"

namespace nx {

// The code that an operation fails with, for expectations; kSuccess when it doesn't.
inline ErrorCode CodeOf(FunctionRef<void()> operation) {
  try {
    operation();
  } catch (const EnxBaseException& e) {
    return e.Code();
  }
  return ErrorCode::kSuccess;
}

}  // namespace nx
