/*
 * Writes a Variant as the code of its type followed by its value, and builds one from the same
 * form. WriteVariantValue and ReadVariantValue are the ways in; both look first in kPlain for
 * kinds that are bare bytes, then handle texts, objects and arrays one by one. An array starts
 * with its bounds, and its elements follow either as one block of bytes or as whole variants, for
 * which the two functions call themselves again. Input that makes no sense ends in
 * RefuseRemoteValue, which doesn't return.
 */
#include "engine/protocol/remoting/variant_value.h"

#include <algorithm>
#include <optional>

#include "engine/protocol/remoting/typed_value.h"

namespace nx {
namespace {

using Kind = Variant::Kind;

// The numbers by which peers name the type of a variant's value.
enum VariantCode : uint16_t {
  kCodeEmpty = 0,
  kCodeNull = 1,
  kCodeInt16 = 2,
  kCodeInt32 = 3,
  kCodeSingle = 4,
  kCodeDouble = 5,
  kCodeCurrency = 6,
  kCodeDate = 7,
  kCodeText = 8,
  kCodeDispatch = 9,
  kCodeBoolean = 11,
  kCodeVariant = 12,
  kCodeUnknown = 13,
  kCodeInt8 = 16,
  kCodeUInt8 = 17,
  kCodeUInt16 = 18,
  kCodeUInt32 = 19,
  kCodeInt64 = 20,
  kCodeUInt64 = 21,
  kCodeAnsiText = 0x100,
  kCodeUnicodeText = 0x102,
  // Added to the code of the elements: an array of uint8_t has 0x2000 | 17 = 0x2011.
  kArrayFlag = 0x2000,
  // Only read, never written here. The value behind it is taken as if it were sent directly.
  kReferenceFlag = 0x4000,
};

// The interface under which objects in variants travel.
constexpr Guid kDispatchID = nxGuid("{00020400-0000-0000-C000-000000000046}");

// Limits the memory for bounds, which is set aside before they are read.
constexpr size_t kMaxDimensions = 64;

// A value with its code and its bytes, for the types whose values are bare bytes.
struct Plain {
  uint16_t code;
  Kind kind;
  // The size on the wire, which for a boolean is 2 and not sizeof(bool).
  size_t size;
};
// A new entry also needs a case in LoadPlain, whose default takes what is left for uint64_t, and
// one in StorePlain unless it is an integer that fits int64_t. Sizes can't exceed 8, the length of
// the buffers for single values.
constexpr Plain kPlain[] = {
    {kCodeInt16, Kind::kInt16, 2},       {kCodeInt32, Kind::kInt32, 4},
    {kCodeSingle, Kind::kSingle, 4},     {kCodeDouble, Kind::kDouble, 8},
    {kCodeCurrency, Kind::kCurrency, 8}, {kCodeDate, Kind::kDate, 8},
    {kCodeBoolean, Kind::kBoolean, 2},   {kCodeInt8, Kind::kInt8, 1},
    {kCodeUInt8, Kind::kUInt8, 1},       {kCodeUInt16, Kind::kUInt16, 2},
    {kCodeUInt32, Kind::kUInt32, 4},     {kCodeInt64, Kind::kInt64, 8},
    {kCodeUInt64, Kind::kUInt64, 8},
};

// Used for writing, where the kind is known; the overload below starts from the code. Null means
// that the value isn't bare bytes, and callers choose another form.
const Plain* FindPlain(Kind kind) {
  const auto* const found = std::ranges::find(kPlain, kind, &Plain::kind);
  return found == std::end(kPlain) ? nullptr : found;
}
const Plain* FindPlain(uint16_t code) {
  const auto* const found = std::ranges::find(kPlain, code, &Plain::code);
  return found == std::end(kPlain) ? nullptr : found;
}

// The value's kind must be in kPlain, since the default case takes the size from there without
// looking for null.
void StorePlain(std::byte* to, const Variant& value) {
  switch (value.GetKind()) {
    case Kind::kSingle:
      return Store<float>(to, value.Get<float>());
    case Kind::kDouble:
      return Store<double>(to, value.Get<double>());
    case Kind::kCurrency:
      return Store<int64_t>(to, value.Get<Currency>().scaled);
    case Kind::kDate:
      return Store<double>(to, value.Get<VariantDate>().days);
    case Kind::kBoolean:
      // True has all 16 bits set, while LoadPlain takes anything but zero for true.
      return Store<int16_t>(to, static_cast<int16_t>(value.Get<bool>() ? -1 : 0));
    // Kept out of the default case, because values from 2^63 up don't fit its int64_t.
    case Kind::kUInt64:
      return Store<uint64_t>(to, value.Get<uint64_t>());
    default: {  // an integer, whose low bytes come first
      const int64_t bits = value.Get<int64_t>();
      // Copies just the low bytes: -2 as an int16_t becomes fe ff.
      std::memcpy(to, &bits, FindPlain(value.GetKind())->size);
    }
  }
}

// Expects a code that FindPlain has found, and as many bytes as its entry says.
Variant LoadPlain(uint16_t code, const std::byte* from) {
  switch (code) {
    case kCodeInt16:
      return Variant(Load<int16_t>(from));
    case kCodeInt32:
      return Variant(Load<int32_t>(from));
    case kCodeSingle:
      return Variant(Load<float>(from));
    case kCodeDouble:
      return Variant(Load<double>(from));
    case kCodeCurrency:
      return Variant(Currency{Load<int64_t>(from)});
    case kCodeDate:
      return Variant(VariantDate{Load<double>(from)});
    case kCodeBoolean:
      return Variant(Load<int16_t>(from) != 0);
    case kCodeInt8:
      return Variant(Load<int8_t>(from));
    case kCodeUInt8:
      return Variant(Load<uint8_t>(from));
    case kCodeUInt16:
      return Variant(Load<uint16_t>(from));
    case kCodeUInt32:
      return Variant(Load<uint32_t>(from));
    case kCodeInt64:
      return Variant(Load<int64_t>(from));
    default:
      return Variant(Load<uint64_t>(from));
  }
}

void WriteArrayHead(TnxWriter& writer, uint16_t element_type,
                    const std::vector<VariantArray::Bounds>& dimensions) {
  writer.WriteInteger(element_type | kArrayFlag);
  writer.WriteInteger(static_cast<int64_t>(dimensions.size()));
  // All low bounds go first, then all high ones, each group in its own block. Bounds of 1 to 2 and
  // 0 to 1 are sent as 1, 0 and then 2, 1.
  for (int32_t VariantArray::Bounds::*const bound :
       {&VariantArray::Bounds::low, &VariantArray::Bounds::high}) {
    std::vector<std::byte> bytes(4 * dimensions.size());
    for (size_t i = 0; i < dimensions.size(); ++i)
      Store<int32_t>(bytes.data() + 4 * i, dimensions[i].*bound);
    writer.WriteBytes(bytes);
  }
}

// No elements give the bounds 0 and -1, from which the reader computes a length of 0.
VariantArray::Bounds FromZero(size_t count) { return {0, static_cast<int32_t>(count) - 1}; }

// In an array that travels as bare bytes, the first index changes fastest, while in
// VariantArray::elements the last one does. Visits the elements in the order of VariantArray, and
// gives the place of each among the bytes.
template <typename Call>
void ForEachPlace(const std::vector<VariantArray::Bounds>& dimensions, size_t count, Call call) {
  // Counts from zero in each dimension, whatever its low bound is.
  std::vector<size_t> index(dimensions.size());
  // The count has to be the product of all lengths, or the places would not match the block.
  for (size_t i = 0; i < count; ++i) {
    size_t place = 0;
    size_t step = 1;
    for (size_t d = 0; d < dimensions.size(); ++d) {
      // In an array of two by two, the indices (0, 1) give 0 + 1 * 2 = 2 and (1, 0) give 1, so the
      // elements go to places 0, 2, 1, 3.
      place += index[d] * step;
      // Computed in 64 bits, since the distance between two 32-bit bounds may not fit in 32.
      step *= static_cast<size_t>(dimensions[d].high - int64_t{dimensions[d].low} + 1);
    }
    call(place);
    // Advances like an odometer: the last index moves first, and one that passes its end returns
    // to zero and carries to the one before it.
    for (size_t d = dimensions.size(); d-- > 0;) {
      if (++index[d] <= static_cast<size_t>(dimensions[d].high - int64_t{dimensions[d].low})) break;
      index[d] = 0;
    }
  }
}

void WriteArray(TnxInterfaceWriter& writer, const VariantArray& array) {
  WriteArrayHead(writer, array.element_type, array.dimensions);
  const Plain* const plain = FindPlain(array.element_type);
  // Elements without a bare form travel as whole variants, each with its own code, in the order of
  // VariantArray.
  if (plain == nullptr) {
    for (const Variant& element : array.elements) WriteVariantValue(writer, element);
    return;
  }
  std::vector<std::byte> bytes(plain->size * array.elements.size());
  const Variant* element = array.elements.data();
  ForEachPlace(array.dimensions, array.elements.size(), [&](size_t place) {
    // The bytes carry no type of their own, so an element of another kind would be misread by the
    // peer.
    if (element->GetKind() != plain->kind) RefuseRemoteValue();
    // The element moves on one by one while the place jumps about.
    StorePlain(bytes.data() + place * plain->size, *element++);
  });
  // The size is sent on its own ahead of the block, and ReadArray compares the two.
  writer.WriteInteger(static_cast<int64_t>(bytes.size()));
  writer.WriteBytes(bytes);
}

// Checks the bounds against each other, and how many elements they make against what is left.
size_t ReadDimensions(TnxReader& reader, std::vector<VariantArray::Bounds>& dimensions) {
  const int32_t count = reader.ReadInteger();
  // Checked before the resize, so the count can't ask for much memory.
  if (count < 1 || static_cast<size_t>(count) > kMaxDimensions) RefuseRemoteValue();
  dimensions.resize(static_cast<size_t>(count));
  std::vector<std::byte> low(4 * dimensions.size());
  std::vector<std::byte> high(low.size());
  reader.ReadBinary(low);
  reader.ReadBinary(high);
  uint64_t elements = 1;
  for (size_t i = 0; i < dimensions.size(); ++i) {
    dimensions[i] = {Load<int32_t>(low.data() + 4 * i), Load<int32_t>(high.data() + 4 * i)};
    // In 64 bits, so extreme bounds don't overflow. Zero is allowed and makes an empty array; a
    // negative length is refused.
    const int64_t length = int64_t{dimensions[i].high} - dimensions[i].low + 1;
    if (length < 0 || __builtin_mul_overflow(elements, static_cast<uint64_t>(length), &elements))
      RefuseRemoteValue();
  }
  // Each element takes at least one byte, so more of them than bytes can't be there. This also
  // bounds what ReadArray reserves.
  if (elements > static_cast<uint64_t>(reader.BytesLeft())) RefuseRemoteValue();
  return static_cast<size_t>(elements);
}

Variant ReadArray(TnxInterfaceReader& reader, uint16_t element_type) {
  std::vector<VariantArray::Bounds> dimensions;
  const size_t count = ReadDimensions(reader, dimensions);
  // Rows of bytes and of variants that start at zero have kinds of their own in Variant. Other
  // arrays become a VariantArray, which keeps the bounds.
  const bool is_row = dimensions.size() == 1 && dimensions[0].low == 0;
  std::vector<Variant> elements;
  if (const Plain* const plain = FindPlain(element_type)) {
    const int32_t size = reader.ReadInteger();
    const std::vector<std::byte> bytes = reader.ReadBytes();
    if (size < 0 || bytes.size() != static_cast<size_t>(size) ||
        bytes.size() != count * plain->size)
      RefuseRemoteValue();
    if (is_row && element_type == kCodeUInt8) return Variant(Bytes(bytes));
    elements.reserve(count);
    // The elements are appended in the order of VariantArray, each fetched from its place among
    // the bytes.
    ForEachPlace(dimensions, count, [&](size_t place) {
      elements.push_back(LoadPlain(element_type, bytes.data() + place * plain->size));
    });
  } else {
    while (elements.size() < count) elements.push_back(ReadVariantValue(reader));
    if (is_row && element_type == kCodeVariant) return Variant(std::span<const Variant>(elements));
  }
  auto array = std::make_unique<VariantArray>();
  array->element_type = element_type;
  array->dimensions = std::move(dimensions);
  array->elements = std::move(elements);
  return Variant(*array.release());  // Variant counts the references to the array
}

}  // namespace

void WriteVariantValue(TnxInterfaceWriter& writer, const Variant& value) {
  if (const Plain* const plain = FindPlain(value.GetKind())) {
    // Room for the largest plain value; only the part that the kind uses is sent.
    std::array<std::byte, 8> bytes;
    StorePlain(bytes.data(), value);
    writer.WriteInteger(plain->code);
    return writer.WriteBytes(Bytes(bytes).first(plain->size));
  }
  switch (value.GetKind()) {
    case Kind::kEmpty:
      return writer.WriteInteger(kCodeEmpty);
    case Kind::kNull:
      return writer.WriteInteger(kCodeNull);
    case Kind::kText:
      writer.WriteInteger(kCodeText);
      return writer.WriteWideString(value.Text());
    case Kind::kAnsiText:
      writer.WriteInteger(kCodeAnsiText);
      return writer.WriteString(FromAnsi(value.Ansi()));
    case Kind::kBytes: {
      const Bytes bytes = value.ByteArray();
      WriteArrayHead(writer, kCodeUInt8, {FromZero(bytes.size())});
      writer.WriteInteger(static_cast<int64_t>(bytes.size()));
      return writer.WriteBytes(bytes);
    }
    case Kind::kArray:
      // Each element is a whole variant, so a row may mix kinds and contain further arrays.
      WriteArrayHead(writer, kCodeVariant, {FromZero(value.Elements().size())});
      for (const Variant& element : value.Elements()) WriteVariantValue(writer, element);
      return;
    case Kind::kObject:
      // The class of the object decides: an array with its own bounds or a held interface. Other
      // objects drop through to the refusal.
      if (const auto* const array = dynamic_cast<const VariantArray*>(&value.Object()))
        return WriteArray(writer, *array);
      if (const auto* const held = dynamic_cast<const VariantInterface*>(&value.Object())) {
        writer.WriteInteger(kCodeUnknown);
        return writer.WriteInterface(held->object);
      }
      [[fallthrough]];
    default:  // a decimal would arrive without its digits
      RefuseRemoteValue();
  }
}

Variant ReadVariantValue(TnxInterfaceReader& reader) {
  // Counts the depth for as long as this call lasts. Elements of arrays come through here too, so
  // nested arrays are limited along with references.
  const TnxInterfaceReader::Nested nested(reader);
  const int32_t sent = reader.ReadInteger();
  // Ensures that the cast to 16 bits below loses nothing.
  if (sent < 0 || sent > UINT16_MAX) RefuseRemoteValue();
  // What follows is a complete variant with its own code, so that one is the result.
  if (sent == (kCodeVariant | kReferenceFlag)) return ReadVariantValue(reader);
  // For other types the flag is simply dropped: 0x4002 is read like 2.
  const auto code = static_cast<uint16_t>(sent & ~kReferenceFlag);
  if ((code & kArrayFlag) != 0) return ReadArray(reader, code & ~kArrayFlag);
  if (const Plain* const plain = FindPlain(code)) {
    std::array<std::byte, 8> bytes;
    reader.ReadBinary(MutableBytes(bytes).first(plain->size));
    return LoadPlain(code, bytes.data());
  }
  switch (code) {
    case kCodeEmpty:
      return Variant();
    case kCodeNull:
      return Variant::Null();
    case kCodeText:
    // Both codes are read the same way, though only the first is ever written here.
    case kCodeUnicodeText:
      return Variant(reader.ReadWideString());
    case kCodeAnsiText:
      return Variant(ToAnsi(reader.ReadString()));
    case kCodeDispatch:
    case kCodeUnknown: {
      // A missing object becomes an empty variant. Its nil has to be consumed, or the next value
      // would start with it.
      if (reader.NextValue() == ValueTag::vaNil) {
        reader.ReadValue();
        return Variant();
      }
      auto object =
          reader.ReadInterface(code == kCodeDispatch ? kDispatchID : InxInterface::kInterfaceID);
      return Variant(*std::make_unique<VariantInterface>(std::move(object)).release());
    }
    // Codes without a form here, such as those of decimals, are refused, because the length of
    // their value is unknown and reading couldn't go on.
    default:
      RefuseRemoteValue();
  }
}

}  // namespace nx
