#include "engine/storage/file/blowfish_rc4_engine.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <optional>
#include <vector>

#include "engine/base/cipher/blowfish_rc4.h"
#include "engine/base/locale/code_page.h"
#include "engine/base/process_settings.h"
#include "engine/base/random.h"

namespace nx {
namespace {

using Cipher = TnxBlowFishRC4;
using FileKey = std::array<std::byte, 16>;

constexpr size_t kSaltSize = 16;
constexpr size_t kVectorAt = 16;
constexpr size_t kKeyAt = 24;
constexpr size_t kCheckAt = 40;
constexpr uint32_t kHeaderSpace = 48;
constexpr uint32_t kBlockSpace = 2 * Cipher::kBlockLength;

Cipher WrappingCipher(Bytes header, const AnsiText& secret) {
  std::vector<std::byte> key(header.begin(), header.begin() + kSaltSize);
  key.insert(key.end(), secret.Content().begin(), secret.Content().end());
  return Cipher(key);
}

std::optional<FileKey> OpenKeyBlock(Bytes header, const AnsiText& secret) {
  FileKey key;
  std::ranges::copy(header.subspan(kKeyAt, key.size()), key.begin());
  const CipherBlock check =
      WrappingCipher(header, secret).Decode(Cipher::LoadBlock(&header[kVectorAt]), key);
  return check == Cipher::LoadBlock(&header[kCheckAt]) ? std::optional(key) : std::nullopt;
}

class TnxBlowfishRC4EncryptionEngine final : public TnxBaseEncryptionEngine {
 public:
  TnxBlowfishRC4EncryptionEngine(Bytes key, std::string_view built_in_key,
                                 std::string_view password)
      : key_(key.begin(), key.end()),
        cipher_(key),
        built_in_key_(built_in_key),
        password_(password) {}

  void CodeBlock(Bytes block, MutableBytes coded, uint32_t /*randomizer*/) const override {
    const size_t size = block.size() - kBlockSpace;
    const CipherBlock vector = Cipher::RandomVector();
    const CipherBlock check = cipher_.Encode(vector, block.first(size), coded);
    Cipher::StoreBlock(&coded[size], vector);
    Cipher::StoreBlock(&coded[size + Cipher::kBlockLength], check);
  }

  void DecodeBlock(MutableBytes block, uint32_t /*randomizer*/) const override {
    const size_t size = block.size() - kBlockSpace;
    const CipherBlock check = cipher_.Decode(Cipher::LoadBlock(&block[size]), block.first(size));
    if (check != Cipher::LoadBlock(&block[size + Cipher::kBlockLength]))
      throw EnxBaseException(ErrorCode::kCorruptFile);
  }

  [[nodiscard]] ErrorCode AuthenticatePassword(Passwords passwords) const override {
    const AnsiText wanted = ToAnsi(ExtractPassword());
    const auto fits = [&](const std::string& password) { return ToAnsi(password) == wanted; };
    return wanted.Empty() || std::ranges::any_of(passwords, fits) ? ErrorCode::kSuccess
                                                                  : ErrorCode::kInvalidPassword;
  }

  [[nodiscard]] std::string ExtractPassword() const override {
    const std::lock_guard lock(mutex_);
    return password_;
  }

  void ChangePassword(MutableBytes header, std::string_view new_password) const override {
    // Letters that the code page lacks would all become the same one, so that a wrong password
    // could open the file.
    if (FromAnsi(ToAnsi(new_password)) != new_password) {
      throw EnxBaseException(ErrorCode::kInvalidPassword,
                             "The new password has characters that the code page lacks");
    }
    SecureRandom(header.first(kKeyAt));
    const Cipher wrapping =
        WrappingCipher(header, ToAnsi(new_password.empty() ? built_in_key_ : new_password));
    const CipherBlock check =
        wrapping.Encode(Cipher::LoadBlock(&header[kVectorAt]), key_, header.subspan(kKeyAt));
    Cipher::StoreBlock(&header[kCheckAt], check);
  }

  void PasswordCommitted(std::string password) noexcept override {
    const std::lock_guard lock(mutex_);
    password_ = std::move(password);
  }

 private:
  const std::vector<std::byte> key_;
  const Cipher cipher_;
  const std::string_view built_in_key_;
  mutable std::mutex mutex_;
  std::string password_;  // guarded by mutex_; empty with the built-in key
};

using Engine = std::unique_ptr<TnxBaseEncryptionEngine>;
using Passwords = TnxBaseEncryptionEngine::Passwords;

Engine EngineOfNewFile(Passwords passwords, MutableBytes header, std::string_view built_in_key) {
  if (passwords.size() > 1) {
    throw EnxBaseException(ErrorCode::kInvalidParameter,
                           "More than one key specified when creating new table");
  }
  FileKey key;
  SecureRandom(key);
  const std::string_view password = passwords.empty() ? std::string_view() : passwords[0];
  auto engine = std::make_unique<TnxBlowfishRC4EncryptionEngine>(key, built_in_key, password);
  engine->ChangePassword(header, password);
  return engine;
}

Engine EngineOfFile(Passwords passwords, Bytes header, std::string_view built_in_key) {
  for (const std::string& password : passwords) {
    const AnsiText stored = ToAnsi(password);
    if (const auto key = OpenKeyBlock(header, stored)) {
      return std::make_unique<TnxBlowfishRC4EncryptionEngine>(*key, built_in_key, FromAnsi(stored));
    }
  }
  if (const auto key = OpenKeyBlock(header, ToAnsi(built_in_key)))
    return std::make_unique<TnxBlowfishRC4EncryptionEngine>(*key, built_in_key, "");
  throw EnxBaseException(ErrorCode::kInvalidPassword);
}

template <std::string ProcessSettings::*kBuiltInKey>
Engine Create(Passwords passwords, MutableBytes header, bool creating) {
  const std::string& built_in_key = GetProcessSettings().*kBuiltInKey;
  if (header.empty()) {
    return std::make_unique<TnxBlowfishRC4EncryptionEngine>(ToAnsi(built_in_key).Content(),
                                                            built_in_key, "");
  }
  if (header.size() < kHeaderSpace) throw EnxBaseException(ErrorCode::kCorruptHeader);
  return creating ? EngineOfNewFile(passwords, header, built_in_key)
                  : EngineOfFile(passwords, header, built_in_key);
}

}  // namespace

constexpr TnxBaseEncryptionEngine::Class kUserBlowfishRC4Engine = {
    "nx1xDefault", false, 0, kBlockSpace, kHeaderSpace, Create<&ProcessSettings::user_table_key>};
constexpr TnxBaseEncryptionEngine::Class kServerBlowfishRC4Engine = {
    "nx1xDefault", true, 0, kBlockSpace, kHeaderSpace, Create<&ProcessSettings::server_table_key>};

}  // namespace nx
