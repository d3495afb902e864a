#pragma once

#include <array>
#include <cstdint>

#include "engine/base/bytes.h"
#include "engine/base/error.h"
#include "engine/dictionary/descriptor/block_size.h"

namespace nx {

// A table file is an array of blocks of one size. docs/format/file_format.md draws every kind of
// block.

using TnxBlockNumber = uint32_t;
inline constexpr TnxBlockNumber kNoBlock = 0xFFFFFFFF;

// Numbers transactions in the order in which they begin.
using TnxLSN = int64_t;

// The first four bytes of a block, which name its kind, as the number they read as.
consteval uint32_t BlockSignature(const char (&text)[5]) {
  uint32_t signature = 0;
  for (int i = 3; i >= 0; --i) signature = signature << 8 | static_cast<uint8_t>(text[i]);
  return signature;
}

// What every block begins with:
//
//   0  4  signature
//   4  4  the block's own number
//   8  8  LSN of the transaction that last changed it
namespace block_header {
inline constexpr size_t kSignature = 0;
inline constexpr size_t kNumber = 4;
inline constexpr size_t kLsn = 8;
inline constexpr size_t kSize = 16;
}  // namespace block_header

inline bool HasSignature(Bytes block, uint32_t signature, TnxBlockNumber number) {
  return Load<uint32_t>(block, block_header::kSignature) == signature &&
         Load<uint32_t>(block, block_header::kNumber) == number;
}

// Names a stored record, heap segment or BLOB: block number in the high half, place in the block in
// the low one. 0 names nothing.
using RefNr = int64_t;
constexpr RefNr MakeRef(TnxBlockNumber block, uint32_t place) {
  return static_cast<RefNr>(uint64_t{block} << 32 | place);
}
constexpr TnxBlockNumber RefBlock(RefNr ref) {
  return static_cast<TnxBlockNumber>(static_cast<uint64_t>(ref) >> 32);
}
constexpr uint32_t RefPlace(RefNr ref) { return static_cast<uint32_t>(ref); }

class EnxServerException : public EnxBaseException {
 public:
  using EnxBaseException::EnxBaseException;
};

}  // namespace nx
