#pragma once

#include <cstdint>

namespace nx {

// A table file is an array of blocks of one size. The codes are stored in dictionaries, in the
// file's first block and in journals. nxbs4M is for memory and temporary storage only.
enum class TnxBlockSize : uint8_t { nxbs4k, nxbs8k, nxbs16k, nxbs32k, nxbs64k, nxbs4M };
inline constexpr uint8_t kFileBlockSizes = 5;

constexpr uint32_t BlockSizeShift(TnxBlockSize size) {
  return size == TnxBlockSize::nxbs4M ? 22 : 12 + static_cast<uint32_t>(size);
}
constexpr uint32_t BlockSizeBytes(TnxBlockSize size) { return uint32_t{1} << BlockSizeShift(size); }

}  // namespace nx
