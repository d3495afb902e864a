/*
 * Gives each C++ type that may be a parameter or result of a remote call its form on the wire,
 * through one specialization of RemoteType for a type or a family of types. Write and Read are
 * mirror images and carry a single value with its tags, while Pack and Unpack carry bare bytes of
 * fixed size for use inside arrays. The vector specialization ties the two together: it picks one
 * block of bytes or a list by looking for kPackedSize in its element type. Types that may hold
 * objects need the interface reader and writer, the others make do with the plain ones. kTypeInfo
 * wraps a specialization for callers that have only a pointer to the value.
 */
#pragma once

#include <algorithm>
#include <array>
#include <bitset>
#include <concepts>
#include <limits>
#include <memory>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "engine/base/locale/code_page.h"
#include "engine/base/value/extended.h"
#include "engine/base/value/variant.h"
#include "engine/protocol/remoting/interface_filer.h"

namespace nx {

// What decides how a method passes a value (see invoke.h).
enum class TypeKind : uint8_t {
  kOrdinal,  // integers up to 32 bits, enumerations, characters
  // Chosen by size alone, so an enumeration with a 64-bit underlying type belongs here too.
  kInt64,
  kFloat,  // amounts of money too
  kShortString,
  kSet,
  kVariant,
  kReference,  // texts, arrays and objects
};

// 8-bit text of limited length. One that is too long for its type is refused.
template <uint8_t kMaxLength>
struct ShortString {
  // May hold more than kMaxLength for a while, as nothing checks it on construction; RemoteType
  // does so when the value is written, read, packed or unpacked.
  AnsiText text;
  friend bool operator==(const ShortString&, const ShortString&) = default;
};

// How the values of a C++ type travel in remote calls. A type without one can't be used there.
//
//   kKind, kSize               as peers see them
//   Write, Read                one value; what can't be read throws
//   kPackedSize, Pack, Unpack  for types of which arrays hold the bare bytes
template <typename T>
struct RemoteType;

// Any type, for code that knows it only at run time.
struct TnxTypeInfo {
  TypeKind kind;
  // The size peers count with, not sizeof: 4 for a std::string, 16 for a Variant.
  uint32_t size;
  void (*write)(TnxInterfaceWriter& writer, const void* value);
  // Assigns to the value, so it must point to a constructed object of the right type. When reading
  // throws, the object keeps what it had.
  void (*read)(TnxInterfaceReader& reader, void* value);
};
// One constant per type for the whole program. The lambdas capture nothing, which lets them become
// plain function pointers, and they cast the pointer back without a check.
template <typename T>
inline constexpr TnxTypeInfo kTypeInfo = {RemoteType<T>::kKind, RemoteType<T>::kSize,
                                          [](TnxInterfaceWriter& writer, const void* value) {
                                            RemoteType<T>::Write(writer,
                                                                 *static_cast<const T*>(value));
                                          },
                                          [](TnxInterfaceReader& reader, void* value) {
                                            *static_cast<T*>(value) = RemoteType<T>::Read(reader);
                                          }};

// For bytes that don't make a value of the type.
[[noreturn]] void RefuseRemoteValue();

// Bodies of some of the types below.
void WriteVariantValue(TnxInterfaceWriter& writer, const Variant& value);
Variant ReadVariantValue(TnxInterfaceReader& reader);
void WriteObjectValue(TnxInterfaceWriter& writer, const std::shared_ptr<InxInterface>& object);
std::shared_ptr<InxInterface> ReadObjectValue(TnxInterfaceReader& reader, const Guid& interface_id);

// Leaves out char and char16_t, which travel as text. int8_t and uint8_t are distinct from char
// and travel as numbers.
template <typename T>
requires((std::integral<T> && !std::same_as<T, char> && !std::same_as<T, char16_t>) ||
         std::is_enum_v<T>) struct RemoteType<T> {
  static constexpr TypeKind kKind = sizeof(T) == 8 ? TypeKind::kInt64 : TypeKind::kOrdinal;
  static constexpr uint32_t kSize = sizeof(T);
  static constexpr size_t kPackedSize = sizeof(T);

  // A status has a sign for peers, whatever the enumeration here says.
  template <typename Type, bool kIsEnum>
  struct IntegerOf : std::underlying_type<Type> {};
  // Keeps std::underlying_type away from types that aren't enumerations, for which it has no type
  // to give.
  template <typename Type>
  struct IntegerOf<Type, false> : std::type_identity<Type> {};
  using Integer = std::conditional_t<std::same_as<T, HResult>, int32_t,
                                     typename IntegerOf<T, std::is_enum_v<T>>::type>;

  // An unsigned 64-bit value from 2^63 up goes out as a negative number: 2^64 - 1 travels as -1,
  // and the casts in Read restore it.
  static void Write(TnxWriter& writer, T value) {
    writer.WriteInteger(static_cast<int64_t>(static_cast<Integer>(value)));
  }
  static T Read(TnxReader& reader) {
    const int64_t value = reader.ReadInt64();
    // Kept apart because std::in_range doesn't accept bool. Any number but zero is true.
    if constexpr (std::same_as<Integer, bool>) {
      return value != 0;
    } else {
      // A narrower type refuses what it can't hold, such as 128 for int8_t. With 8 bytes there is
      // nothing to check, since every bit pattern is a value.
      if (sizeof(T) < 8 && !std::in_range<Integer>(value)) RefuseRemoteValue();
      return static_cast<T>(static_cast<Integer>(value));
    }
  }
  static void Pack(std::byte* to, T value) { Store<T>(to, value); }
  static T Unpack(const std::byte* from) {
    // Compares the byte instead of loading it, as a bool with a byte other than 0 or 1 would be
    // undefined behaviour.
    if constexpr (std::same_as<T, bool>) {
      return *from != std::byte{0};
    } else {
      return Load<T>(from);
    }
  }
};

template <>
struct RemoteType<char> {  // a byte of 8-bit text
  static constexpr TypeKind kKind = TypeKind::kOrdinal;
  static constexpr uint32_t kSize = 1;
  static constexpr size_t kPackedSize = 1;
  static void Write(TnxWriter& writer, char value) { writer.WriteAnsiChar(value); }
  static char Read(TnxReader& reader) { return reader.ReadAnsiChar(); }
  static void Pack(std::byte* to, char value) { Store<char>(to, value); }
  static char Unpack(const std::byte* from) { return Load<char>(from); }
};

template <>
struct RemoteType<char16_t> {
  static constexpr TypeKind kKind = TypeKind::kOrdinal;
  static constexpr uint32_t kSize = 2;
  static constexpr size_t kPackedSize = 2;
  // Goes out as a wide text of one unit, so Read has to make sure that exactly one comes back; an
  // empty text or a surrogate pair is refused.
  static void Write(TnxWriter& writer, char16_t value) { writer.WriteWideString({&value, 1}); }
  static char16_t Read(TnxReader& reader) {
    const std::u16string text = reader.ReadWideString();
    if (text.size() != 1) RefuseRemoteValue();
    return text[0];
  }
  static void Pack(std::byte* to, char16_t value) { Store<char16_t>(to, value); }
  static char16_t Unpack(const std::byte* from) { return Load<char16_t>(from); }
};

// Floating-point numbers of any size travel with 80 bits.
template <std::floating_point T>
struct RemoteType<T> {
  static constexpr TypeKind kKind = TypeKind::kFloat;
  // A long double is often padded in memory, so its size there can't serve as the size on the
  // wire.
  static constexpr size_t kPackedSize = std::same_as<T, long double> ? kExtendedSize : sizeof(T);
  static constexpr uint32_t kSize = kPackedSize;
  static void Write(TnxWriter& writer, T value) {
    std::array<std::byte, kExtendedSize> bytes;
    StoreWholeExtended(bytes.data(), value);
    writer.WriteValue(ValueTag::vaExtended);
    writer.Write(bytes);
  }
  static T Read(TnxReader& reader) {
    // NextValue only looks at the tag. Any other one is still in place for ReadFloat, so numbers
    // in other forms are left to it.
    if (reader.NextValue() != ValueTag::vaExtended) return static_cast<T>(reader.ReadFloat());
    reader.ReadValue();
    std::array<std::byte, kExtendedSize> bytes;
    reader.Read(bytes);
    return static_cast<T>(LoadWholeExtended(bytes.data()));
  }
  static void Pack(std::byte* to, T value) {
    if constexpr (std::same_as<T, long double>) {
      StoreWholeExtended(to, value);
    } else {
      Store<T>(to, value);
    }
  }
  static T Unpack(const std::byte* from) {
    if constexpr (std::same_as<T, long double>) {
      return LoadWholeExtended(from);
    } else {
      return Load<T>(from);
    }
  }
};

template <>
struct RemoteType<Currency> {
  static constexpr TypeKind kKind = TypeKind::kFloat;
  static constexpr uint32_t kSize = 8;
  static constexpr size_t kPackedSize = 8;
  // Travels as the scaled integer, not as 80 bits like other kFloat types, so no digit is rounded
  // away.
  static void Write(TnxWriter& writer, Currency value) { writer.WriteInteger(value.scaled); }
  static Currency Read(TnxReader& reader) { return {reader.ReadInt64()}; }
  static void Pack(std::byte* to, Currency value) { Store<int64_t>(to, value.scaled); }
  static Currency Unpack(const std::byte* from) { return {Load<int64_t>(from)}; }
};

template <uint8_t kMaxLength>
struct RemoteType<ShortString<kMaxLength>> {
  using Text = ShortString<kMaxLength>;
  static constexpr TypeKind kKind = TypeKind::kShortString;
  // One more for the length byte. The sum is an int, so a limit of 255 gives 256 and doesn't wrap.
  static constexpr uint32_t kSize = kMaxLength + 1;
  static constexpr size_t kPackedSize = kSize;
  static void Write(TnxWriter& writer, const Text& value) {
    writer.WriteString(FromAnsi(Checked(value.text)));
  }
  static Text Read(TnxReader& reader) { return {Checked(ToAnsi(reader.ReadString()))}; }
  // A byte with the length, then the text in as many bytes as the longest one takes.
  static void Pack(std::byte* to, const Text& value) {
    const Bytes content = Checked(value.text).Content();
    *to = static_cast<std::byte>(content.size());
    // Leaves the bytes after the text as they were, so the caller provides zeroed memory. With a
    // limit of 3, "a" becomes 01 61 00 00.
    std::ranges::copy(content, to + 1);
  }
  static Text Unpack(const std::byte* from) {
    const auto length = std::to_integer<size_t>(*from);
    // The length byte can say up to 255, but only kMaxLength bytes belong to this text; a larger
    // length would run into the next element.
    if (length > kMaxLength) RefuseRemoteValue();
    return {AnsiText(Bytes(from + 1, length))};
  }

 private:
  // Hands back its argument so that it can stand inside an expression. Callers use the result
  // before a temporary argument is gone.
  static const AnsiText& Checked(const AnsiText& text) {
    if (text.Size() > kMaxLength) RefuseRemoteValue();
    return text;
  }
};

// A set of the first kCount values of an enumeration, eight to a byte, the first in the lowest bit.
template <size_t kCount>
struct RemoteType<std::bitset<kCount>> {
  static_assert(kCount > 0 && kCount <= 256);
  using Set = std::bitset<kCount>;
  static constexpr TypeKind kKind = TypeKind::kSet;
  // Rounds up to whole bytes: 12 values take (12 + 7) / 8 = 2.
  static constexpr uint32_t kSize = (kCount + 7) / 8;
  static constexpr size_t kPackedSize = kSize;
  static void Write(TnxWriter& writer, const Set& value) {
    // Zeroed because Pack only turns bits on.
    std::array<std::byte, kSize> bytes{};
    Pack(bytes.data(), value);
    writer.WriteBytes(bytes);
  }
  static Set Read(TnxReader& reader) {
    std::array<std::byte, kSize> bytes;
    reader.ReadBinary(bytes);
    return Unpack(bytes.data());
  }
  static void Pack(std::byte* to, const Set& value) {
    // Value 11 goes to byte 11 / 8 = 1 and bit 11 % 8 = 3, which adds 0x08 there.
    for (size_t i = 0; i < kCount; ++i)
      if (value[i]) to[i / 8] |= std::byte{1} << (i % 8);
  }
  static Set Unpack(const std::byte* from) {
    Set value;
    // Bits beyond kCount in the last byte are ignored.
    for (size_t i = 0; i < kCount; ++i)
      value[i] = (from[i / 8] >> (i % 8) & std::byte{1}) != std::byte{0};
    return value;
  }
};

// Has no kPackedSize, so arrays of the types derived from it travel as lists.
struct ReferenceType {
  static constexpr TypeKind kKind = TypeKind::kReference;
  static constexpr uint32_t kSize = 4;
};

template <>
struct RemoteType<std::string> : ReferenceType {
  // Converts to UTF-16 first, so the text doesn't depend on an 8-bit code page as AnsiText does.
  static void Write(TnxWriter& writer, const std::string& value) {
    writer.WriteWideString(ToUtf16(value));
  }
  static std::string Read(TnxReader& reader) { return reader.ReadString(); }
};

template <>
struct RemoteType<std::u16string> : ReferenceType {
  static void Write(TnxWriter& writer, const std::u16string& value) {
    writer.WriteWideString(value);
  }
  static std::u16string Read(TnxReader& reader) { return reader.ReadWideString(); }
};

template <>
struct RemoteType<AnsiText> : ReferenceType {
  static void Write(TnxWriter& writer, const AnsiText& value) {
    writer.WriteString(FromAnsi(value));
  }
  static AnsiText Read(TnxReader& reader) { return ToAnsi(reader.ReadString()); }
};

template <>
struct RemoteType<Variant> {
  static constexpr TypeKind kKind = TypeKind::kVariant;
  static constexpr uint32_t kSize = 16;
  static void Write(TnxInterfaceWriter& writer, const Variant& value) {
    WriteVariantValue(writer, value);
  }
  static Variant Read(TnxInterfaceReader& reader) { return ReadVariantValue(reader); }
};

template <std::derived_from<InxInterface> T>
struct RemoteType<std::shared_ptr<T>> : ReferenceType {
  static void Write(TnxInterfaceWriter& writer, const std::shared_ptr<T>& value) {
    WriteObjectValue(writer, value);
  }
  static std::shared_ptr<T> Read(TnxInterfaceReader& reader) {
    // ReadObjectValue returns the common base, which the query turns into the interface the caller
    // declared.
    return nxQueryInterface<T>(ReadObjectValue(reader, T::kInterfaceID));
  }
};

//   empty         vaNil
//   packed types  count, vaBinary with all elements
//   others        count, vaList, each element, vaNull
template <typename T>
struct RemoteType<std::vector<T>> : ReferenceType {
  static void Write(TnxInterfaceWriter& writer, const std::vector<T>& value) {
    if (value.empty()) return writer.WriteValue(ValueTag::vaNil);
    writer.WriteInteger(static_cast<int64_t>(value.size()));
    if constexpr (kPacked) {
      // Starts out as zeros, which Pack of sets and short strings relies on.
      std::vector<std::byte> bytes(value.size() * RemoteType<T>::kPackedSize);
      std::byte* to = bytes.data();
      for (const T& element : value) {
        RemoteType<T>::Pack(to, element);
        to += RemoteType<T>::kPackedSize;
      }
      writer.WriteBytes(bytes);
    } else {
      writer.WriteListBegin();
      for (const T& element : value) RemoteType<T>::Write(writer, element);
      writer.WriteListEnd();
    }
  }

  static std::vector<T> Read(TnxInterfaceReader& reader) {
    std::vector<T> value;
    if (reader.NextValue() == ValueTag::vaNil) {
      reader.ReadValue();
      return value;
    }
    const int32_t count = reader.ReadInteger();
    // An element takes at least one byte in either form, so a count above what is left can't be
    // true. This comes before the count is used for any size.
    if (count < 0 || count > reader.BytesLeft()) RefuseRemoteValue();
    if constexpr (kPacked) {
      constexpr size_t kSize = RemoteType<T>::kPackedSize;
      const std::vector<std::byte> bytes = reader.ReadBytes();
      // An exact match keeps the loop below, which moves by whole elements, within the block.
      if (bytes.size() != static_cast<size_t>(count) * kSize) RefuseRemoteValue();
      // The elements' bytes have already arrived here, so the count is known to be real.
      value.reserve(static_cast<size_t>(count));
      for (size_t i = 0; i < bytes.size(); i += kSize)
        value.push_back(RemoteType<T>::Unpack(bytes.data() + i));
    } else {
      // Doesn't reserve memory for the count, which a peer may have made up.
      reader.ReadListBegin();
      for (int32_t i = 0; i < count; ++i) value.push_back(RemoteType<T>::Read(reader));
      reader.ReadListEnd();
    }
    return value;
  }

 private:
  // False when the element type has no kPackedSize, as with texts, variants, objects and nested
  // arrays.
  static constexpr bool kPacked = requires { RemoteType<T>::kPackedSize; };
};

}  // namespace nx
