#include "engine/base/cipher/base_cipher.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <map>
#include <mutex>

#include "engine/base/cipher/blowfish_rc4.h"
#include "engine/base/error.h"
#include "engine/base/random.h"
#include "engine/base/text.h"

namespace nx {
namespace {

using BlockCipher = Blowfish<std::endian::little>;

constexpr size_t kBlockLength = TnxBlowFishRC4::kBlockLength;
constexpr auto LoadBlock = TnxBlowFishRC4::LoadBlock;
constexpr auto StoreBlock = TnxBlowFishRC4::StoreBlock;

void CheckSize(bool fits) {
  if (!fits) throw EnxBaseException(ErrorCode::kInvalidParameter);
}

// The hash from which keys are derived: each piece of the data is a key that enciphers the hash of
// the pieces before it. A byte of 0x80 ends the last piece.
std::array<std::byte, 2 * kBlockLength> HashToBlock(Bytes data) {
  constexpr size_t kPiece = 28;
  std::array<std::byte, 2 * kBlockLength> hash{};
  std::vector<std::byte> ended(data.begin(), data.end());
  ended.push_back(std::byte{0x80});
  for (size_t at = 0; at < ended.size(); at += kPiece) {
    const Bytes key = Bytes(ended).subspan(at, std::min(kPiece, ended.size() - at));
    const BlockCipher cipher(key);
    TnxRC4 stream(key);
    CipherBlock chain;
    for (size_t i = 0; i < hash.size(); i += kBlockLength) {
      chain = cipher.Encrypt(LoadBlock(&hash[i]) ^ chain) ^
              CipherBlock { stream.KeyStream(), stream.KeyStream() };
      StoreBlock(&hash[i], chain);
    }
  }
  return hash;
}

class BlowfishKeyWrap final : public TnxBaseCipher {
 public:
  explicit BlowfishKeyWrap(Bytes key) : cipher_(key) {}

  static std::unique_ptr<TnxBaseCipher> DeriveKey(Bytes password, Bytes salt, Bytes label) {
    std::vector<std::byte> key;
    for (const Bytes part : {salt, label, password}) {
      const auto hash = HashToBlock(part);
      key.insert(key.end(), hash.begin(), hash.end());
    }
    return std::make_unique<BlowfishKeyWrap>(key);
  }

  [[nodiscard]] Seal EncodeKey(MutableBytes data) const override {
    CheckSize(data.size() % kBlockLength == 0);
    const CipherBlock vector = TnxBlowFishRC4::RandomVector();
    return {BytesOf(vector), BytesOf(cipher_.Encode(vector, data, data))};
  }
  [[nodiscard]] bool DecodeKey(const Seal& seal, MutableBytes data) const override {
    CheckSize(data.size() % kBlockLength == 0 && seal.vector.size() == kBlockLength);
    return BytesOf(cipher_.Decode(LoadBlock(seal.vector.data()), data)) == seal.check;
  }

 private:
  static std::vector<std::byte> BytesOf(CipherBlock block) {
    std::vector<std::byte> bytes(kBlockLength);
    StoreBlock(bytes.data(), block);
    return bytes;
  }

  const TnxBlowFishRC4 cipher_;
};

// Hides a message in two steps. First its head, the first 256 bytes, is mixed with what the rest
// says and enciphered under the key of this process. Then the head is the key of the rest.
class AltBlowfish {
 public:
  static void Encode(MutableBytes data) {
    const auto [head, rest] = Parts(data);
    AddStream(Summary(rest), head);
    Wrap(head);
    AddStream(TnxRC4(head), rest);
    Wrap(head);
  }
  static void Decode(MutableBytes data) {
    const auto [head, rest] = Parts(data);
    Unwrap(head);
    AddStream(TnxRC4(head), rest);
    Unwrap(head);
    AddStream(Summary(rest), head);
  }

 private:
  static constexpr size_t kHead = 256;

  static std::pair<MutableBytes, MutableBytes> Parts(MutableBytes data) {
    CheckSize(data.size() >= kHead && data.size() % sizeof(uint32_t) == 0);
    return {data.first(kHead), data.subspan(kHead)};
  }
  static TnxRC4 Summary(Bytes rest) {
    TnxRC4 stream{{}};
    for (; rest.size() >= kHead; rest = rest.subspan(kHead)) stream.Stir(rest.first(kHead / 2));
    return stream;
  }
  static void AddStream(TnxRC4 stream, MutableBytes data) {
    for (size_t at = 0; at < data.size(); at += sizeof(uint32_t))
      Store<uint32_t>(&data[at], Load<uint32_t>(&data[at]) ^ stream.KeyStream());
  }

  // Chains all blocks, and then all but the last once more, so that each depends on every other.
  static void Wrap(MutableBytes head) {
    CipherBlock chain;
    for (size_t at = 0; at < 2 * kHead - kBlockLength; at += kBlockLength) {
      std::byte* const block = &head[at % kHead];
      chain = OwnCipher().Encrypt(LoadBlock(block) ^ chain);
      StoreBlock(block, chain);
    }
  }
  static void Unwrap(MutableBytes head) {
    for (size_t at = 2 * kHead - kBlockLength; at > 0;) {
      at -= kBlockLength;
      std::byte* const block = &head[at % kHead];
      const CipherBlock chain =
          at == 0 ? CipherBlock() : LoadBlock(&head[(at - kBlockLength) % kHead]);
      StoreBlock(block, OwnCipher().Decrypt(LoadBlock(block)) ^ chain);
    }
  }

  static const BlockCipher& OwnCipher() {
    static const BlockCipher cipher = [] {
      std::array<std::byte, 16> key;
      SecureRandom(key);
      return BlockCipher(key);
    }();
    return cipher;
  }
};

constexpr KeyWrapClass kBlowfishKeyWrap{"BlowfishRC4", 1, BlowfishKeyWrap::DeriveKey};
constexpr AltCipher kAltBlowfish{0, AltBlowfish::Encode, AltBlowfish::Decode};

struct Registries {
  std::mutex mutex;  // guards what follows

  std::map<std::string, std::map<uint32_t, const KeyWrapClass*>, LessIgnoringAsciiCase> wraps{
      {std::string(kBlowfishKeyWrap.name), {{kBlowfishKeyWrap.priority, &kBlowfishKeyWrap}}}};

  std::vector<const AltCipher*> alts{&kAltBlowfish};
  const AltCipher* alt = &kAltBlowfish;  // the current one
  size_t alt_locks = 0;

  [[nodiscard]] const AltCipher& CurrentAlt() const {
    if (alt == nullptr)
      throw EnxBaseException(ErrorCode::kNotSupported,
                             "No alternative mode cipher class registered");
    return *alt;
  }
};

Registries& TheRegistries() {
  static Registries registries;
  return registries;
}

const AltCipher& CurrentAlt() {
  const std::lock_guard lock(TheRegistries().mutex);
  return TheRegistries().CurrentAlt();
}

}  // namespace

void RegisterKeyWrapClass(const KeyWrapClass& wrap) {
  if (wrap.name.empty()) return;
  const std::lock_guard lock(TheRegistries().mutex);
  if (!TheRegistries().wraps[std::string(wrap.name)].emplace(wrap.priority, &wrap).second) {
    throw EnxBaseException(fmt::format(
        "Key wrap class \"{}\" with priority {} is registered already", wrap.name, wrap.priority));
  }
}

void UnregisterKeyWrapClass(const KeyWrapClass& wrap) {
  const std::lock_guard lock(TheRegistries().mutex);
  auto& wraps = TheRegistries().wraps;
  for (auto& [name, classes] : wraps)
    std::erase_if(classes, [&](const auto& one) { return one.second == &wrap; });
  std::erase_if(wraps, [](const auto& one) { return one.second.empty(); });
}

const KeyWrapClass* FindKeyWrapClass(std::string_view name) {
  const std::lock_guard lock(TheRegistries().mutex);
  const auto found = TheRegistries().wraps.find(name);
  return found == TheRegistries().wraps.end() ? nullptr : found->second.rbegin()->second;
}

const KeyWrapClass& MustFindKeyWrapClass(std::string_view name) {
  if (const KeyWrapClass* const found = FindKeyWrapClass(name)) return *found;
  throw EnxBaseException(
      fmt::format("Unable to find key wrap class with algorithm name \"{}\"", name));
}

const KeyWrapClass* PreferredKeyWrapClass() {
  const std::lock_guard lock(TheRegistries().mutex);
  const KeyWrapClass* preferred = nullptr;
  for (const auto& [name, classes] : TheRegistries().wraps) {
    const auto& [priority, wrap] = *classes.rbegin();
    if (priority > (preferred == nullptr ? 0 : preferred->priority)) preferred = wrap;
  }
  return preferred;
}

std::vector<std::pair<std::string, uint32_t>> GetRegisteredKeyWrapClasses() {
  const std::lock_guard lock(TheRegistries().mutex);
  std::vector<std::pair<std::string, uint32_t>> names;
  for (const auto& [name, classes] : TheRegistries().wraps)
    names.emplace_back(name, classes.rbegin()->first);
  return names;
}

void AltRegister(const AltCipher& cipher) {
  const std::lock_guard lock(TheRegistries().mutex);
  Registries& known = TheRegistries();
  known.alts.push_back(&cipher);
  if (known.alt == nullptr || (known.alt_locks == 0 && cipher.priority > known.alt->priority))
    known.alt = &cipher;
}

void AltUnregister(const AltCipher& cipher) {
  const std::lock_guard lock(TheRegistries().mutex);
  Registries& known = TheRegistries();
  if (known.alt == &cipher && known.alt_locks > 0)
    throw EnxBaseException(ErrorCode::kRecordLocked,
                           "The alternative mode cipher about to the unregistered is currently "
                           "locked as begin in use");
  std::erase(known.alts, &cipher);
  if (known.alt != &cipher) return;
  const auto highest = std::ranges::max_element(known.alts, {}, &AltCipher::priority);
  known.alt = highest == known.alts.end() ? nullptr : *highest;
}

void AltLock() {
  const std::lock_guard lock(TheRegistries().mutex);
  (void)TheRegistries().CurrentAlt();
  ++TheRegistries().alt_locks;
}

void AltUnLock() {
  const std::lock_guard lock(TheRegistries().mutex);
  if (TheRegistries().alt_locks > 0) --TheRegistries().alt_locks;
}

void EncodeAlt(MutableBytes data) { CurrentAlt().Encode(data); }
void DecodeAlt(MutableBytes data) { CurrentAlt().Decode(data); }

}  // namespace nx
