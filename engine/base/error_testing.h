#pragma once

#include "engine/base/error.h"

namespace nx {

// The code that an operation fails with, for expectations; kSuccess when it doesn't.
template <typename Operation>
ErrorCode CodeOf(Operation operation) {
  try {
    operation();
  } catch (const EnxBaseException& e) {
    return e.Code();
  }
  return ErrorCode::kSuccess;
}

}  // namespace nx
