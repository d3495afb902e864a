#pragma once

#include <cstdint>

#include "engine/storage/table/blob_engine.h"

namespace nx {

// Sets of numbers, each in a BLOB of its own, and never empty:
//
//   0  4  how many bits are set
//   4     the bits, the lowest of each byte first, up to the last byte that was ever needed
//
// Works in the caller's transaction and BlockScope. A bit that isn't what the caller believes is
// refused with kKeyViolation before anything is written.
class BitArrays {
 public:
  BitArrays(TnxBaseBlobEngine& blobs, TnxBaseTransaction& transaction)
      : blobs_(blobs), transaction_(transaction) {}

  [[nodiscard]] RefNr CreateNew(uint32_t bit);
  void SetBit(RefNr array, uint32_t bit);
  // True: it was the last one, and the array is gone.
  [[nodiscard]] bool ClearBit(RefNr array, uint32_t bit);

 private:
  template <typename Number>
  [[nodiscard]] Number Read(RefNr array, uint32_t offset) const;
  template <typename Number>
  void Write(RefNr array, uint32_t offset, Number number);

  TnxBaseBlobEngine& blobs_;
  TnxBaseTransaction& transaction_;
};

}  // namespace nx
