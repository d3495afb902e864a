#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/dictionary/key/key_engine.h"

namespace nx {

class TokenKeyDescriptor;

// Orders keys that hold a token. No record has such a key by itself: the full-text engine makes
// them, one for each token.
//
//   token   0  2    n, the number of UTF-16 units
//           2  2 M  room for M of them, of which the first n count
//
// Empty tokens come first. The others follow the locale or, without one, their bytes as they are
// stored, the low one of each unit first.
class TokenKeyEngine : public TnxBaseKeyEngine {
 public:
  ~TokenKeyEngine() override;

  [[nodiscard]] uint32_t MaxTokenSize() const { return token_order_.capacity; }
  [[nodiscard]] bool HasLocale() const { return token_order_.collator != nullptr; }
  // The token that the key contains.
  [[nodiscard]] std::u16string Token(const std::byte* key) const;

  // Compares two tokens in the form that keys have. The unused room behind a token may be missing.
  [[nodiscard]] int CompareTokens(const std::byte* a, const std::byte* b) const {
    return token_order_(a, b, SegmentOrder::kWhole);
  }

  // A record has a key for each of its tokens, and may have none.
  [[nodiscard]] bool HasAllRecords() const override { return false; }
  void ClearKey(std::byte* key) const override;

  [[nodiscard]] FieldSlot SlotAt(int32_t field) const override;
  [[nodiscard]] const InxFieldDescriptor& FieldDescriptorAt(int32_t field) const override;
  [[nodiscard]] int32_t MaxFieldCount() const override;
  [[nodiscard]] int32_t GetFieldFromName(std::string_view name) const override;

 protected:
  TokenKeyEngine(const TokenKeyDescriptor& descriptor, uint32_t token_offset);

  // Adds a field to the key. With `ordered`, keys that are equal so far are ordered by this field.
  void AddField(std::string_view name, TnxFieldType type, bool ordered);
  // Stores a token in a cleared key. Cuts a token that is too long, but not within a surrogate
  // pair.
  void StoreToken(std::u16string_view token, std::byte* key) const;
  // Throws kInvalidDescriptorNumber.
  [[nodiscard]] Variant FieldAsVariant(const std::byte* key, int32_t field) const;

  SegmentOrder token_order_;

 private:
  class Field;

  const uint32_t token_offset_;
  std::unique_ptr<TnxLocaleDescriptor> locale_;
  std::vector<Field> fields_;
  std::vector<KeyPart> parts_;
};

// Keys that lead to bit arrays, ordered by all their fields:
//
//   "Segment"  2  unsigned
//   "Token"       spelled from its end in a reverse index
//   "Field"    2  signed; only in an index per field
class TnxBitArrayTokenKeyEngine final : public TokenKeyEngine {
 public:
  static const Class kClass;

  explicit TnxBitArrayTokenKeyEngine(const TnxBaseKeyDescriptor& descriptor);

  void InternalBuildKey(uint16_t segment, std::u16string_view token, int16_t field,
                        std::byte* key) const;
  // -1 unless the index is one per field.
  [[nodiscard]] int16_t FieldOf(const std::byte* key) const;

  // Returns kNotSupported.
  ErrorCode BuildKey(const std::byte* record, int64_t ref, std::byte* key,
                     bool ignore_filters) const override;
  using TnxBaseKeyEngine::CompareKey;
  [[nodiscard]] int CompareKey(const std::byte* a, const std::byte* b, uint32_t field_count,
                               uint32_t partial_length) const override;
  [[nodiscard]] Variant KeyAsVariant(const std::byte* key, int32_t field) const override;

 private:
  bool per_field_;
  bool reverse_;
};

// Keys of one of the table's own indices, ordered by the token alone:
//
//   "Token"
//   "Location"  4  unsigned; only where the descriptor includes it
class TnxMainIndexTokenKeyEngine final : public TokenKeyEngine {
 public:
  static const Class kClass;

  explicit TnxMainIndexTokenKeyEngine(const TnxBaseKeyDescriptor& descriptor);

  [[nodiscard]] bool IncludeLocation() const { return include_location_; }
  void InternalBuildKey(std::u16string_view token, uint32_t location, std::byte* key) const;
  // Like InternalBuildKey, for a token that is given as its length and its units, and that fits.
  void BuildKeyOfToken(Bytes token, uint32_t location, std::byte* key) const;
  using TnxBaseKeyEngine::FilteredOut;

  [[nodiscard]] bool SupportsReindex() const override { return false; }
  // Returns kNotIndexed.
  ErrorCode BuildKey(const std::byte* record, int64_t ref, std::byte* key,
                     bool ignore_filters) const override;
  using TnxBaseKeyEngine::CompareKey;
  [[nodiscard]] int CompareKey(const std::byte* a, const std::byte* b, uint32_t field_count,
                               uint32_t partial_length) const override;
  // -1 gives the token.
  [[nodiscard]] Variant KeyAsVariant(const std::byte* key, int32_t field) const override;

 private:
  bool include_location_;
};

}  // namespace nx
