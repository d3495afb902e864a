/*
 * Packs the bodies of messages and unpacks them, with compressors looked up by number in a table
 * of the whole process. Both body classes start with a view of the caller's bytes and turn it to
 * memory of their own only when a compressor is used.
 */
#include "engine/protocol/wire/compressors.h"

#include <fmt/format.h>

#include <array>
#include <atomic>

#include "engine/base/error.h"

namespace nx {
namespace {

// The index is the CompressType, and null means that nobody has registered it. Entry 0 stays null,
// so type 0 never packs.
std::array<std::atomic<const Compressor*>, 256> compressors;

}  // namespace

void RegisterCompressor(uint8_t number, const Compressor& compressor) {
  if (number == 0) throw EnxBaseException(ErrorCode::kInvalidParameter);
  compressors[number] = &compressor;
}

PackedBody::PackedBody(Bytes body, uint8_t compress_type, uint32_t compress_limit)
    : content_(body) {
  const Compressor* const compressor = compressors[compress_type];
  if (compressor == nullptr || body.size() <= compress_limit || body.empty()) return;
  // One byte less than the body, so that whatever fits is shorter: 513 bytes get room for 512.
  const size_t room = body.size() - 1;
  memory_ = std::make_unique_for_overwrite<std::byte[]>(room);
  const std::optional<size_t> length = compressor->Compress(body, {memory_.get(), room});
  if (!length) return;
  content_ = {memory_.get(), *length};
  uncompressed_length_ = static_cast<uint32_t>(body.size());
}

UnpackedBody::UnpackedBody(const TnxMessageHeader& header, Bytes body, uint32_t longest)
    : content_(body) {
  const size_t length = header.UncompressedLength;
  if (length == 0 || header.CompressType == 0) return;
  const Compressor* const compressor = compressors[header.CompressType];
  if (compressor == nullptr)
    throw EnxBaseException(fmt::format("Unknown CompressType \"{}\"", header.CompressType));
  // The length comes from the header, so it is checked before memory of that size is taken.
  if (length > longest) throw EnxBaseException(ErrorCode::kCommunicationLost);
  memory_ = std::make_unique_for_overwrite<std::byte[]>(length);
  content_ = {memory_.get(), length};
  if (!compressor->Decompress(body, {memory_.get(), length}))
    throw EnxBaseException(ErrorCode::kCommunicationLost);
}

}  // namespace nx
