#pragma once

#include "engine/base/error.h"

// Whatever a damaged file says, engines refuse it in their own words or get along with it.
template <typename Operation>
void Try(Operation operation) {
  try {
    operation();
  } catch (const nx::EnxBaseException&) {
  }
}
