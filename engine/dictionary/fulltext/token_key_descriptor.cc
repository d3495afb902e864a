/*
 * Works out the length and the stream form of the two kinds of token key. Both take the token part
 * from TokenBytes, and store locale and flags through SaveOrder and LoadOrder. The lengths must
 * match the fields that the token key engines lay out, since the engines take GetKeyLen as the
 * size of a key.
 */
#include "engine/dictionary/fulltext/token_key_descriptor.h"

#include "engine/dictionary/descriptor/item_stream.h"

namespace nx {
namespace {

using BitArrayKey = TnxBitArrayTokenKeyDescriptor;
using MainKey = TnxMainIndexTokenKeyDescriptor;

constexpr int32_t kPeerWithTokenLocations = 20700;

template <typename T>
std::unique_ptr<TnxBaseKeyDescriptor> Make(TnxDictionaryItem& parent) {
  return std::make_unique<T>(parent);
}

}  // namespace

constinit const TnxBaseKeyDescriptor::Class BitArrayKey::kClass = {"TnxBitArrayTokenKeyDescriptor",
                                                                   Make<BitArrayKey>};
constinit const TnxBaseKeyDescriptor::Class MainKey::kClass = {"TnxMainIndexTokenKeyDescriptor",
                                                               Make<MainKey>};

bool TokenKeyDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  if (!TnxBaseKeyDescriptor::IsEqual(other)) return false;
  const auto& key = static_cast<const TokenKeyDescriptor&>(other);
  return MaxTokenSize == key.MaxTokenSize && Locale == key.Locale && Flags == key.Flags;
}

// A token takes its 16-bit count and two bytes for each unit, so 20 units need 42 bytes. The range
// is tested before the cast, which would turn a negative size into a huge one; the largest, 65535,
// gives 131072.
uint32_t TokenKeyDescriptor::TokenBytes() const {
  if (MaxTokenSize < 0 || MaxTokenSize > UINT16_MAX) throw EnxBaseException(ErrorCode::kKeyTooLong);
  return 2 + 2 * static_cast<uint32_t>(MaxTokenSize);
}

void TokenKeyDescriptor::SaveOrder(TnxWriter& writer) const {
  writer.WriteInteger(static_cast<int32_t>(Locale));
  writer.WriteInteger(static_cast<int32_t>(Flags));
}

void TokenKeyDescriptor::LoadOrder(TnxReader& reader) {
  Locale = static_cast<LocaleId>(reader.ReadInteger());
  Flags = static_cast<uint32_t>(reader.ReadInteger());
}

// The segment comes first with 2 bytes. With 20 units that makes 2 + 42 = 44 bytes, or 46 with a
// field.
uint32_t BitArrayKey::GetKeyLen() const { return 2 + TokenBytes() + (PerFieldIndex ? 2 : 0); }

bool BitArrayKey::IsEqual(const TnxDictionaryItem& other) const {
  if (!TokenKeyDescriptor::IsEqual(other)) return false;
  const auto& key = static_cast<const BitArrayKey&>(other);
  return PerFieldIndex == key.PerFieldIndex && Reverse == key.Reverse;
}

// Base key part, Int 1, Int size, Bool per field, Bool reverse, Int locale, Int flags.
void BitArrayKey::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxBaseKeyDescriptor::SaveToWriter(writer, client_version);
  writer.WriteInteger(1);
  writer.WriteInteger(MaxTokenSize);
  writer.WriteBoolean(PerFieldIndex);
  writer.WriteBoolean(Reverse);
  SaveOrder(writer);
}

void BitArrayKey::LoadFromReader(TnxReader& reader) {
  TnxBaseKeyDescriptor::LoadFromReader(reader);
  ReadPartVersion(reader);
  // The size is taken as it is; one out of range shows up when GetKeyLen is asked for.
  MaxTokenSize = reader.ReadInteger();
  PerFieldIndex = reader.ReadBoolean();
  Reverse = reader.ReadBoolean();
  LoadOrder(reader);
}

// With 20 units the key has 42 bytes, or 46 with the 32-bit location.
uint32_t MainKey::GetKeyLen() const { return TokenBytes() + (IncludeLocation ? 4 : 0); }

bool MainKey::IsEqual(const TnxDictionaryItem& other) const {
  return TokenKeyDescriptor::IsEqual(other) &&
         IncludeLocation == static_cast<const MainKey&>(other).IncludeLocation;
}

// Base key part, Int 1 or 2, Int size, Int locale, Int flags; in 2 Bool with location.
void MainKey::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxBaseKeyDescriptor::SaveToWriter(writer, client_version);
  // Version 1 has no place for the location, so a key that has one can't be put into a form that
  // older clients know.
  RefuseOldPeer(IncludeLocation && client_version < kPeerWithTokenLocations);
  // Keys without a location keep to version 1, which older clients can read as well. In version 2
  // the Bool is therefore written as true.
  writer.WriteInteger(IncludeLocation ? 2 : 1);
  writer.WriteInteger(MaxTokenSize);
  SaveOrder(writer);
  if (IncludeLocation) writer.WriteBoolean(true);
}

void MainKey::LoadFromReader(TnxReader& reader) {
  TnxBaseKeyDescriptor::LoadFromReader(reader);
  const int32_t version = ReadPartVersion(reader, 2);
  MaxTokenSize = reader.ReadInteger();
  LoadOrder(reader);
  // The order of the operands matters: version 1 has no Bool, and reading one would take a byte
  // from the next part.
  IncludeLocation = version == 2 && reader.ReadBoolean();
}

}  // namespace nx
