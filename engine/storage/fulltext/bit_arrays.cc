/*
 * Stores each set of numbers as a BLOB with a count in front of its bits. The methods read the
 * count and the one byte that matters, check both against what the caller expects, and then write
 * just these parts. A set comes into being with its first bit and its BLOB is deleted with the
 * last, so a count of 0 is treated as damage.
 */
#include "engine/storage/fulltext/bit_arrays.h"

#include <array>
#include <vector>

namespace nx {
namespace {

constexpr uint32_t kCountSize = sizeof(uint32_t);

// Bit 10 is in byte 4 + 10 / 8 = 5 of the BLOB, under the mask 1 << 2 = 4.
constexpr uint32_t OffsetOf(uint32_t bit) { return kCountSize + bit / 8; }
constexpr uint8_t MaskOf(uint32_t bit) { return static_cast<uint8_t>(1 << bit % 8); }

void Require(bool sound) {
  if (!sound) throw EnxServerException(ErrorCode::kKeyViolation);
}

// No bit array is a link.
class NoLinks final : public TnxBaseBlobLinkHandler {
  ErrorCode BlobLinkGetLength(std::string_view, RefNr, uint32_t&) override {
    return ErrorCode::kGeneralBlobError;
  }
  ErrorCode BlobLinkRead(std::string_view, RefNr, uint32_t, uint32_t, TnxStream&) override {
    return ErrorCode::kGeneralBlobError;
  }
};

}  // namespace

// What lies behind the end counts as zero.
template <typename Number>
Number BitArrays::Read(RefNr array, uint32_t offset) const {
  NoLinks links;
  TnxMemoryStream bytes;
  Require(blobs_.Read(&transaction_, array, offset, sizeof(Number), links, bytes) ==
          ErrorCode::kSuccess);
  return bytes.Memory().size() == sizeof(Number) ? Load<Number>(bytes.Memory().data()) : 0;
}

template <typename Number>
void BitArrays::Write(RefNr array, uint32_t offset, Number number) {
  std::array<std::byte, sizeof(Number)> bytes;
  Store<Number>(bytes.data(), number);
  blobs_.Write(transaction_, array, offset, bytes);
}

RefNr BitArrays::CreateNew(uint32_t bit) {
  // The array ends with the byte of its bit: for bit 10 it has 6 bytes, the count 1, a zero and a
  // 4.
  std::vector<std::byte> content(OffsetOf(bit) + 1);
  Store<uint32_t>(content.data(), 1);
  content.back() = std::byte{MaskOf(bit)};
  const RefNr array = blobs_.AddBlob(transaction_);
  blobs_.Write(transaction_, array, 0, content);
  return array;
}

void BitArrays::SetBit(RefNr array, uint32_t bit) {
  NoLinks links;
  uint32_t length = 0;
  Require(blobs_.GetBlobLength(&transaction_, array, links, length) == ErrorCode::kSuccess);
  const auto count = Read<uint32_t>(array, 0);
  const auto byte = Read<uint8_t>(array, OffsetOf(bit));
  Require(count > 0 && (byte & MaskOf(bit)) == 0);
  // Fills the gap up to the new byte with zeros. With a length of 5 and bit 30, whose byte is at
  // 7, it writes two bytes at 5; the bit's own byte then extends the BLOB.
  if (length < OffsetOf(bit))
    blobs_.Write(transaction_, array, length, std::vector<std::byte>(OffsetOf(bit) - length));
  Write<uint8_t>(array, OffsetOf(bit), byte | MaskOf(bit));
  Write<uint32_t>(array, 0, count + 1);
}

bool BitArrays::ClearBit(RefNr array, uint32_t bit) {
  const auto count = Read<uint32_t>(array, 0);
  const auto byte = Read<uint8_t>(array, OffsetOf(bit));
  Require(count > 0 && (byte & MaskOf(bit)) != 0);
  if (count == 1) {
    blobs_.DeleteBlob(transaction_, array);
    return true;
  }
  Write<uint32_t>(array, 0, count - 1);
  // The check above has found the bit set, so the exclusive or clears it.
  Write<uint8_t>(array, OffsetOf(bit), byte ^ MaskOf(bit));
  return false;
}

}  // namespace nx
