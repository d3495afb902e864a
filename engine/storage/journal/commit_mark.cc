#include "engine/storage/journal/commit_mark.h"

#include <array>

namespace nx {

std::optional<TnxLSN> LastCommitIn(File& file) {
  std::array<std::byte, block_header::kSize> header;
  if (file.ReadAt(0, header) != header.size()) return std::nullopt;
  if (!HasSignature(header, BlockSignature("NX!2"), 0) &&
      !HasSignature(header, BlockSignature("NX!1"), 0))
    return std::nullopt;
  return Load<TnxLSN>(header, block_header::kLsn);
}

}  // namespace nx
