#include "engine/base/cipher/aes_stream.h"

#include <openssl/evp.h>

#include "engine/base/error.h"

namespace nx {
namespace {

void Require(bool done) {
  if (!done) throw EnxBaseException(ErrorCode::kNotSupported, "The AES cipher is not available");
}

const unsigned char* Raw(const std::byte* bytes) {
  return reinterpret_cast<const unsigned char*>(bytes);
}

}  // namespace

AesStream::AesStream(const Key& key)
    : key_(key), cipher_(EVP_CIPHER_fetch(nullptr, "AES-256-CTR", nullptr), EVP_CIPHER_free) {
  Require(cipher_ != nullptr);
}

void AesStream::Code(uint64_t number, Bytes from, MutableBytes to) const {
  std::array<std::byte, 16> counter{};  // its second half counts within the message
  Store<uint64_t>(counter.data(), number);
  const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(
      EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
  Require(context != nullptr);
  Require(EVP_EncryptInit_ex2(context.get(), cipher_.get(), Raw(key_.data()), Raw(counter.data()),
                              nullptr) == 1);
  int coded = 0;
  Require(EVP_EncryptUpdate(context.get(), reinterpret_cast<unsigned char*>(to.data()), &coded,
                            Raw(from.data()), static_cast<int>(from.size())) == 1);
}

}  // namespace nx
