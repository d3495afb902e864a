#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "engine/base/service/interface.h"
#include "engine/base/value/variant.h"

namespace nx {

// An array as peers send them in a variant, where it is more than a row of bytes or variants that
// begins at 0: those are plain kBytes and kArray.
struct VariantArray final : VariantObject {
  struct Bounds {
    int32_t low;
    int32_t high;
  };

  uint16_t element_type = 0;  // as peers number them; 12 for elements of any type
  std::vector<Bounds> dimensions;
  std::vector<Variant> elements;  // the last index changes first
};

// An object in a variant. Never null.
struct VariantInterface final : VariantObject {
  explicit VariantInterface(std::shared_ptr<InxInterface> held) : object(std::move(held)) {}
  const std::shared_ptr<InxInterface> object;
};

}  // namespace nx
