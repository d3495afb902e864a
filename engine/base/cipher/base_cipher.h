#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/base/bytes.h"

namespace nx {

// Ciphers for a host's own keys and messages, which it chooses by name or by priority. Nothing that
// the engine stores or sends goes through them. Any thread may call.
//
// They are no way to keep passwords: DeriveKey is so fast that whoever has a wrapped key can try
// millions of passwords. For that take a slow function, such as scrypt.

// Wraps keys under a key of its own. Immutable.
class TnxBaseCipher {
 public:
  virtual ~TnxBaseCipher() = default;

  // What DecodeKey needs beside the wrapped key. Neither is secret.
  struct Seal {
    std::vector<std::byte> vector;
    std::vector<std::byte> check;
  };
  // In place. Throws kInvalidParameter if the cipher can't take data of this size.
  [[nodiscard]] virtual Seal EncodeKey(MutableBytes data) const = 0;
  // In place. False if the data, the seal or the cipher's key is another one; `data` is changed all
  // the same.
  [[nodiscard]] virtual bool DecodeKey(const Seal& seal, MutableBytes data) const = 0;
};

// An algorithm that wraps keys.
struct KeyWrapClass {
  std::string_view name;
  uint32_t priority;
  // The key follows from all three.
  std::unique_ptr<TnxBaseCipher> (*DeriveKey)(Bytes password, Bytes salt, Bytes label);
};

// The engine brings "BlowfishRC4" with the priority 1, for data whose size is a multiple of 8.
//
// A class that a host registers stays its own, and must live until it is unregistered and its last
// caller is done. A class without a name isn't taken. Throws if there is one with the same name and
// priority.
void RegisterKeyWrapClass(const KeyWrapClass& wrap);
void UnregisterKeyWrapClass(const KeyWrapClass& wrap);
// The one with the highest priority under the name, whose case doesn't count; null if there is
// none.
const KeyWrapClass* FindKeyWrapClass(std::string_view name);
// Throws instead.
const KeyWrapClass& MustFindKeyWrapClass(std::string_view name);
// The one with the highest priority of all. Null if none has a priority above 0.
const KeyWrapClass* PreferredKeyWrapClass();
// Each name with its highest priority.
std::vector<std::pair<std::string, uint32_t>> GetRegisteredKeyWrapClasses();

// A cipher that hides messages from all but this process, such as secrets in its memory. Both
// functions work in place.
struct AltCipher {
  int32_t priority;
  void (*Encode)(MutableBytes data);
  void (*Decode)(MutableBytes data);
};

// The cipher with the highest priority is current. The engine brings one with the priority 0, for
// messages of at least 256 bytes whose size is a multiple of 4.
//
// What holds for the classes above holds for these. Unregistering the current cipher throws
// kRecordLocked while somebody has locked it.
void AltRegister(const AltCipher& cipher);
void AltUnregister(const AltCipher& cipher);
// Between these two the current cipher stays, so that what it has enciphered can be read.
void AltLock();
void AltUnLock();
// These throw kNotSupported without a current cipher, as AltLock does.
void EncodeAlt(MutableBytes data);
void DecodeAlt(MutableBytes data);

}  // namespace nx
