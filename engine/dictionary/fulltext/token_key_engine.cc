/*
 * Lays out, builds, compares and reads the keys that hold one token. The base constructor picks
 * the order of tokens, by bytes or by a locale; then the derived constructor calls AddField for
 * each field from the start of the key, and each field is placed behind the one before. The key
 * builders zero the key and store values at fixed places, which must agree with that layout. A
 * token is stored as a 16-bit count and its units, and reading and comparing go through UnitsOf,
 * which limits the count.
 */
#include "engine/dictionary/fulltext/token_key_engine.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "engine/base/locale/character_category.h"
#include "engine/base/locale/text_buffer.h"
#include "engine/dictionary/descriptor/locale_descriptor.h"
#include "engine/dictionary/fulltext/token_key_descriptor.h"
#include "engine/dictionary/key/segment_comparison.h"

namespace nx {
namespace {

using enum TnxFieldType;

constexpr uint32_t kLengthSize = sizeof(uint16_t);

// The units of a stored token. A damaged length can't lead beyond `most` units.
Bytes UnitsOf(const std::byte* token, uint32_t most) {
  return {token + kLengthSize, 2 * size_t{std::min<uint32_t>(Load<uint16_t>(token), most)}};
}

// Compares the first units of both tokens, up to the smaller of capacity and length: with a length
// of 3, abcd and abcx are equal. If one token is the beginning of the other, the shorter comes
// first.
int CompareBytes(const SegmentOrder& order, const std::byte* a, const std::byte* b,
                 uint32_t length) {
  const Bytes x = UnitsOf(a, std::min(order.capacity, length));
  const Bytes y = UnitsOf(b, std::min(order.capacity, length));
  for (size_t i = 0; i < std::min(x.size(), y.size()); i += 2) {
    const auto unit_x = Load<uint16_t>(x.data() + i);
    const auto unit_y = Load<uint16_t>(y.data() + i);
    // Swapping the two bytes makes the low byte count first, as in a comparison of little-endian
    // text byte by byte. So U+0100 comes before U+0041: swapped they are 0x0001 and 0x4100.
    if (unit_x != unit_y) return CompareNumbers(std::rotl(unit_x, 8), std::rotl(unit_y, 8));
  }
  return CompareNumbers(x.size(), y.size());
}

int CompareByLocale(const SegmentOrder& order, const std::byte* a, const std::byte* b,
                    uint32_t length) {
  const Bytes x = UnitsOf(a, std::min(order.capacity, length));
  const Bytes y = UnitsOf(b, std::min(order.capacity, length));
  // An empty token comes before the others whatever the locale, and two empty ones are equal.
  if (x.empty() || y.empty()) return CompareNumbers(x.size(), y.size());
  // Identical units are equal in any locale, so the copies and the collator can be spared.
  if (x.size() == y.size() && std::memcmp(x.data(), y.data(), x.size()) == 0) return 0;
  TextBuffer text_x;
  TextBuffer text_y;
  return order.collator->Compare(text_x.CopyWide(x), text_y.CopyWide(y));
}

// Reverses a text, but not the two halves of a surrogate pair.
std::u16string Reversed(std::u16string_view text) {
  std::u16string reversed(text.rbegin(), text.rend());
  for (size_t i = 0; i + 1 < reversed.size(); ++i) {
    // Plain reversal puts the low half of a pair before the high one. The units 0041 D83D DE00
    // first become DE00 D83D 0041, and the swap makes them D83D DE00 0041. Half a pair standing
    // alone isn't touched.
    if ((reversed[i] & 0xFC00) != 0xDC00 || (reversed[i + 1] & 0xFC00) != 0xD800) continue;
    std::swap(reversed[i], reversed[i + 1]);
    // Together with the loop's own step this passes the whole pair, so its low half isn't matched
    // with a high half that follows.
    ++i;
  }
  return reversed;
}

// Makes the class record of an engine from its name, a factory and a check. The check calls
// GetKeyLen just for its exception, so a token size that is too large is found without building an
// engine.
template <typename Engine>
constexpr TnxBaseKeyEngine::Class ClassOf(std::string_view name) {
  return {name,
          [](const TnxBaseKeyDescriptor& descriptor) -> std::unique_ptr<TnxBaseKeyEngine> {
            return std::make_unique<Engine>(descriptor);
          },
          [](const TnxBaseKeyDescriptor& descriptor) { (void)descriptor.GetKeyLen(); }};
}

}  // namespace

// Shows a part of the key as a field with a name, a type and a place. It owns neither the name nor
// the locale: names are string literals, and the locale belongs to the engine.
class TokenKeyEngine::Field final : public InxFieldDescriptor {
 public:
  Field(std::string_view name, const FieldSlot& slot, const TnxLocaleDescriptor* locale)
      : name_(name), slot_(slot), locale_(locale) {}

  [[nodiscard]] const FieldSlot& Slot() const { return slot_; }
  [[nodiscard]] std::string_view Name() const override { return name_; }
  [[nodiscard]] TnxFieldType FieldType() const override { return slot_.shape.type; }
  [[nodiscard]] int32_t Units() const override { return slot_.shape.units; }
  [[nodiscard]] int32_t DecPl() const override { return 0; }
  [[nodiscard]] const TnxLocaleDescriptor* UsedLocaleDescriptor() const override { return locale_; }
  [[nodiscard]] uint16_t UsedStorageCodePage() const override { return 0; }

 private:
  std::string_view name_;
  FieldSlot slot_;
  const TnxLocaleDescriptor* locale_;
};

// The order of tokens must be complete before a derived constructor calls AddField, which copies
// it into the parts of the key. Comparison by bytes is set first and stays if the key has no
// locale.
TokenKeyEngine::TokenKeyEngine(const TokenKeyDescriptor& descriptor, uint32_t token_offset)
    : TnxBaseKeyEngine(descriptor, descriptor.GetKeyLen()), token_offset_(token_offset) {
  token_order_.capacity = static_cast<uint32_t>(descriptor.MaxTokenSize);
  UseComparison<CompareBytes>(token_order_);
  if (descriptor.Locale == 0) return;
  token_order_.collator = &Collator::For(descriptor.Locale, descriptor.Flags);
  UseComparison<CompareByLocale>(token_order_);
  locale_ = std::make_unique<TnxLocaleDescriptor>(nullptr);
  locale_->SetLocale(descriptor.Locale);
  locale_->SetFlags(descriptor.Flags);
  const auto* table = descriptor.FindParentOfType<TnxLocalizedDictionaryItem>();
  const TnxLocaleDescriptor* built = table == nullptr ? nullptr : table->UsedLocaleDescriptor();
  // Another version of the locale data may order the same tokens differently, so keys stored under
  // the old version may no longer be in order. Without a table or a locale of its own there is
  // nothing to compare, and the flag is false.
  nls_version_changed_ = built != nullptr && !built->CurrentLocaleVersionEqualToBuildVersion();
}

// Defined here because destroying the fields needs the complete type Field.
TokenKeyEngine::~TokenKeyEngine() = default;

// Places a field directly behind the last one. For a bit array key with 20 units, Segment lies at
// 0, the count of Token at 2 and its units from 4 to 43, and Field at 44, which ends at the 46
// bytes of GetKeyLen. Fields that aren't ordered take up room in the key but get no part in its
// comparison.
void TokenKeyEngine::AddField(std::string_view name, TnxFieldType type, bool ordered) {
  const FieldSlot last = fields_.empty() ? FieldSlot() : fields_.back().Slot();
  const bool is_token = type == nxtWideString;
  const uint32_t units = is_token ? MaxTokenSize() : type == nxtAutoInc ? 4 : 2;
  FieldSlot slot{{type, 0, static_cast<int32_t>(units), 0, is_token ? 2 * units : units},
                 last.offset + last.shape.length};
  if (ordered) {
    // The new part takes over as the last one. The pointer to the first part is set anew each
    // time, since a growing vector may move its elements.
    if (!parts_.empty()) parts_.back().last = false;
    parts_.emplace_back(is_token ? token_order_ : MakeSegmentOrder(slot.shape), slot, 0, true);
    first_part_ = parts_.data();
  }
  // The part above keeps the place of the count, which the token comparison reads itself. The slot
  // for reading values, and for placing the next field, begins at the units.
  if (is_token) slot.offset += kLengthSize;
  slot.counted = is_token;
  fields_.emplace_back(name, slot, locale_.get());
}

// Zeros behind a short token make keys with the same values the same byte for byte.
void TokenKeyEngine::ClearKey(std::byte* key) const { std::memset(key, 0, key_length_); }

// Writes the count and the units but not the rest of the token's room, so the key must have been
// cleared before. The token is cut first, so the count fits into 16 bits.
void TokenKeyEngine::StoreToken(std::u16string_view token, std::byte* key) const {
  token = Truncate(token, MaxTokenSize());
  Store<uint16_t>(key + token_offset_, static_cast<uint16_t>(token.size()));
  std::ranges::copy(std::as_bytes(std::span(token)), key + token_offset_ + kLengthSize);
}

std::u16string TokenKeyEngine::Token(const std::byte* key) const {
  // The string is built while the temporary buffer still exists, so it doesn't refer to freed
  // memory.
  return std::u16string(TextBuffer().CopyWide(UnitsOf(key + token_offset_, MaxTokenSize())));
}

Variant TokenKeyEngine::FieldAsVariant(const std::byte* key, int32_t field) const {
  if (field < 0 || field >= MaxFieldCount())
    throw EnxBaseException(ErrorCode::kInvalidDescriptorNumber);
  const FieldSlot slot = SlotAt(field);
  if (slot.shape.type != nxtWideString) return slot.AsVariant(key);
  const std::u16string token = Token(key);
  // An empty token is shown as null.
  return token.empty() ? Variant::Null() : Variant(token);
}

FieldSlot TokenKeyEngine::SlotAt(int32_t field) const {
  return fields_[static_cast<size_t>(field)].Slot();
}

const InxFieldDescriptor& TokenKeyEngine::FieldDescriptorAt(int32_t field) const {
  return fields_[static_cast<size_t>(field)];
}

int32_t TokenKeyEngine::MaxFieldCount() const { return static_cast<int32_t>(fields_.size()); }

int32_t TokenKeyEngine::GetFieldFromName(std::string_view name) const {
  for (int32_t field = 0; field < MaxFieldCount(); ++field)
    if (EqualIgnoringAsciiCase(FieldDescriptorAt(field).Name(), name)) return field;
  return -1;
}

// Keys that lead to bit arrays

constinit const TnxBaseKeyEngine::Class TnxBitArrayTokenKeyEngine::kClass =
    ClassOf<TnxBitArrayTokenKeyEngine>("TnxBitArrayTokenKeyEngine");

// Keys are ordered by segment, then token, then field, so the entries of one segment lie together.
// A descriptor of another class makes the casts throw std::bad_cast.
TnxBitArrayTokenKeyEngine::TnxBitArrayTokenKeyEngine(const TnxBaseKeyDescriptor& descriptor)
    : TokenKeyEngine(dynamic_cast<const TokenKeyDescriptor&>(descriptor), sizeof(uint16_t)) {
  const auto& key = dynamic_cast<const TnxBitArrayTokenKeyDescriptor&>(descriptor);
  per_field_ = key.PerFieldIndex;
  reverse_ = key.Reverse;
  AddField("Segment", nxtWord16, true);
  AddField("Token", nxtWideString, true);
  if (per_field_) AddField("Field", nxtInt16, true);
}

void TnxBitArrayTokenKeyEngine::InternalBuildKey(uint16_t segment, std::u16string_view token,
                                                 int16_t field, std::byte* key) const {
  ClearKey(key);
  Store<uint16_t>(key, segment);
  if (reverse_) {
    // The token is cut before it is reversed, so its beginning is kept: with 3 units, walked
    // becomes wal and is stored as law. Cutting afterwards would keep its end.
    StoreToken(Reversed(Truncate(token, MaxTokenSize())), key);
  } else {
    StoreToken(token, key);
  }
  // The field takes the last two bytes, where AddField has put it.
  if (per_field_) Store<int16_t>(key + key_length_ - sizeof(int16_t), field);
}

int16_t TnxBitArrayTokenKeyEngine::FieldOf(const std::byte* key) const {
  return per_field_ ? Load<int16_t>(key + key_length_ - sizeof(int16_t)) : int16_t{-1};
}

ErrorCode TnxBitArrayTokenKeyEngine::BuildKey(const std::byte* /*record*/, int64_t /*ref*/,
                                              std::byte* /*key*/, bool /*ignore_filters*/) const {
  // A record can have many tokens, so there is no one key for it. Keys are made by
  // InternalBuildKey instead.
  return nxSetMessage(ErrorCode::kNotSupported,
                      "BuildKey is not supported by TnxBitArrayTokenKeyEngine");
}

int TnxBitArrayTokenKeyEngine::CompareKey(const std::byte* a, const std::byte* b,
                                          uint32_t /*field_count*/,
                                          uint32_t /*partial_length*/) const {
  // The limits are ignored, and whole keys are compared.
  return CompareKey(a, b);
}

Variant TnxBitArrayTokenKeyEngine::KeyAsVariant(const std::byte* key, int32_t field) const {
  // Here -1 asks for the whole key, as an array of its fields in key order. Other numbers outside
  // the range throw in FieldAsVariant.
  if (field != -1) return FieldAsVariant(key, field);
  std::vector<Variant> all;
  for (int32_t i = 0; i < MaxFieldCount(); ++i) all.push_back(FieldAsVariant(key, i));
  return Variant(std::span<const Variant>(all));
}

// Keys of the table's own indices

constinit const TnxBaseKeyEngine::Class TnxMainIndexTokenKeyEngine::kClass =
    ClassOf<TnxMainIndexTokenKeyEngine>("TnxMainIndexTokenKeyEngine");

TnxMainIndexTokenKeyEngine::TnxMainIndexTokenKeyEngine(const TnxBaseKeyDescriptor& descriptor)
    : TokenKeyEngine(dynamic_cast<const TokenKeyDescriptor&>(descriptor), 0),
      include_location_(
          dynamic_cast<const TnxMainIndexTokenKeyDescriptor&>(descriptor).IncludeLocation) {
  AddField("Token", nxtWideString, true);
  // The location is stored but not ordered, so two keys with the same token are equal even if
  // their locations differ.
  if (include_location_) AddField("Location", nxtAutoInc, false);
}

void TnxMainIndexTokenKeyEngine::InternalBuildKey(std::u16string_view token, uint32_t location,
                                                  std::byte* key) const {
  // This has to come first, as it clears the key and would wipe out a token stored earlier.
  BuildKeyOfToken({}, location, key);
  StoreToken(token, key);
}

// Takes a token in its stored form, the count followed by the units, and copies it as it is. It
// isn't cut here, so the caller must keep it within 2 + 2 * MaxTokenSize bytes.
void TnxMainIndexTokenKeyEngine::BuildKeyOfToken(Bytes token, uint32_t location,
                                                 std::byte* key) const {
  ClearKey(key);
  std::ranges::copy(token, key);
  if (include_location_) Store<uint32_t>(key + key_length_ - sizeof(uint32_t), location);
}

ErrorCode TnxMainIndexTokenKeyEngine::BuildKey(const std::byte* /*record*/, int64_t /*ref*/,
                                               std::byte* /*key*/, bool /*ignore_filters*/) const {
  // Asking for the key of a whole record gives none; entries come from its tokens, one key for
  // each.
  return kNotIndexed;
}

int TnxMainIndexTokenKeyEngine::CompareKey(const std::byte* a, const std::byte* b,
                                           uint32_t /*field_count*/,
                                           uint32_t partial_length) const {
  // The token lies at the start of the key, so its order can be applied to the key itself. A
  // partial length counts units: with 3, walk and wall are equal, while 0 stands for the whole
  // token.
  return token_order_(a, b, partial_length == 0 ? SegmentOrder::kWhole : partial_length);
}

Variant TnxMainIndexTokenKeyEngine::KeyAsVariant(const std::byte* key, int32_t field) const {
  // Unlike in a bit array key, -1 gives the token alone and not an array. Field 1 exists only in a
  // key with a location.
  return FieldAsVariant(key, field == -1 ? 0 : field);
}

}  // namespace nx
