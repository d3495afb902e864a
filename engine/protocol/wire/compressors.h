#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "engine/protocol/wire/message_header.h"

namespace nx {

// A way to make the bodies of messages shorter. Immutable: any thread may call.
class Compressor {
 public:
  virtual ~Compressor() = default;

  // How many bytes the packed form has, or nothing when it doesn't fit.
  [[nodiscard]] virtual std::optional<size_t> Compress(Bytes plain, MutableBytes packed) const = 0;
  // Fills the whole buffer, or returns false.
  [[nodiscard]] virtual bool Decompress(Bytes packed, MutableBytes plain) const = 0;
};

// Both sides of a connection must know it under the same number from 1 to 255. Any thread may call,
// but only before a transport uses the number. The compressor stays for the rest of the process.
void RegisterCompressor(uint8_t number, const Compressor& compressor);

// What travels of a body: its packed form where that is shorter, else the body itself, which must
// live as long as this.
class PackedBody {
 public:
  // Bodies up to the limit aren't packed, nor is any where nobody has registered the type.
  PackedBody(Bytes body, uint8_t compress_type, uint32_t compress_limit);

  [[nodiscard]] Bytes Content() const { return content_; }
  [[nodiscard]] uint32_t UncompressedLength() const { return uncompressed_length_; }

 private:
  std::unique_ptr<std::byte[]> memory_;
  Bytes content_;
  uint32_t uncompressed_length_ = 0;  // 0 when the body travels as it is
};

// The body as its sender had it. Throws when nobody has registered the header's type, when the body
// would be longer than allowed, and when it is damaged.
class UnpackedBody {
 public:
  UnpackedBody(const TnxMessageHeader& header, Bytes body, uint32_t longest);

  [[nodiscard]] Bytes Content() const { return content_; }

 private:
  std::unique_ptr<std::byte[]> memory_;
  Bytes content_;
};

}  // namespace nx
