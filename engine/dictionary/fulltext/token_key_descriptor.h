#pragma once

#include <cstdint>

#include "engine/base/locale/locale.h"
#include "engine/dictionary/descriptor/key_descriptor.h"

namespace nx {

// Keys that hold one token each. A token index makes them, and gives them its settings whenever the
// table is checked.
class TokenKeyDescriptor : public TnxBaseKeyDescriptor {
 public:
  [[nodiscard]] bool CanContainNulls() const override { return false; }
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;

  int32_t MaxTokenSize = 20;  // in UTF-16 units; longer tokens are cut
  LocaleId Locale = 0;        // 0: tokens are ordered by their bytes
  uint32_t Flags = 0;         // CompareFlags

 protected:
  explicit TokenKeyDescriptor(TnxDictionaryItem& parent) : TnxBaseKeyDescriptor(parent) {}

  // The bytes of a token and its length in a key. Throws kKeyTooLong when the length doesn't fit
  // into 16 bits.
  [[nodiscard]] uint32_t TokenBytes() const;
  void SaveOrder(TnxWriter& writer) const;
  void LoadOrder(TnxReader& reader);
};

// The key of an index in the full-text storage, whose entries lead to bit arrays.
class TnxBitArrayTokenKeyDescriptor final : public TokenKeyDescriptor {
 public:
  static const Class kClass;

  explicit TnxBitArrayTokenKeyDescriptor(TnxDictionaryItem& parent) : TokenKeyDescriptor(parent) {}

  [[nodiscard]] const Class& GetClass() const override { return kClass; }
  [[nodiscard]] uint32_t GetKeyLen() const override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

  bool PerFieldIndex = false;
  bool Reverse = false;  // tokens are spelled from their end
};

// The key of one of the table's own indices, with an entry for each different token of a record.
class TnxMainIndexTokenKeyDescriptor final : public TokenKeyDescriptor {
 public:
  static const Class kClass;

  explicit TnxMainIndexTokenKeyDescriptor(TnxDictionaryItem& parent) : TokenKeyDescriptor(parent) {}

  [[nodiscard]] const Class& GetClass() const override { return kClass; }
  [[nodiscard]] uint32_t GetKeyLen() const override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

  bool IncludeLocation = false;
};

}  // namespace nx
