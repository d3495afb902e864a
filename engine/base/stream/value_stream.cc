/*
 * Turns values into tagged bytes and back, each through a 4096-byte buffer between the caller and
 * the stream. The writer puts a tag, then a number or a length with its content; lists carry no
 * count and end with vaNull. The reader looks at the tag first and accepts some neighbouring
 * forms, such as an integer where a float is wanted. Small pieces pass through Need, which refills
 * the buffer, while larger content goes straight into the caller's memory. Lengths of long content
 * are compared with BytesLeft before memory is taken for it.
 */
#include "engine/base/stream/value_stream.h"

#include <algorithm>
#include <cassert>

#include "engine/base/locale/code_page.h"
#include "engine/base/value/extended.h"

namespace nx {
namespace {

[[noreturn]] void RaiseInvalidValue() { throw EnxReadError("Invalid property value"); }
[[noreturn]] void RaiseEndOfStream() { throw EnxReadError("Stream read error"); }

std::string ToString(Bytes bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

}  // namespace

// An exception that left a destructor would end the program, so a failed flush is dropped here.
TnxWriter::~TnxWriter() {
  try {
    FlushBuffer();
  } catch (const std::exception&) {
    // Whoever must know calls FlushBuffer.
  }
}

void TnxWriter::Write(Bytes bytes) {
  // The flush comes first so that the bytes keep their order. With 4000 bytes used, a piece of 200
  // flushes and then starts the buffer anew, while one of 5000 flushes and goes directly to the
  // stream.
  if (bytes.size() > buffer_.size() - used_) {
    FlushBuffer();
    if (bytes.size() >= buffer_.size()) {
      if (stream_.Write(bytes) != bytes.size()) throw PlatformError("Stream write error");
      return;
    }
  }
  std::ranges::copy(bytes, buffer_.begin() + static_cast<ptrdiff_t>(used_));
  used_ += bytes.size();
}

void TnxWriter::FlushBuffer() {
  // Emptied before the write, so that after a failure the destructor doesn't send the same bytes
  // again.
  const size_t count = std::exchange(used_, 0);
  if (count != 0 && stream_.Write(Bytes(buffer_).first(count)) != count)
    throw PlatformError("Stream write error");
}

// Room for a few bytes, at most a buffer full.
std::byte* TnxWriter::Reserve(size_t count) {
  assert(count <= buffer_.size());
  if (count > buffer_.size() - used_) FlushBuffer();
  // Gives the old end of the used part and moves it on. The caller fills the room before the next
  // write or flush, since the bytes already count as used.
  return buffer_.data() + std::exchange(used_, used_ + count);
}

void TnxWriter::WriteValue(ValueTag tag) { *Reserve(1) = static_cast<std::byte>(tag); }

template <typename T>
void TnxWriter::WriteNumber(ValueTag tag, T number) {
  // Tag and number are reserved together, so they lie side by side in the buffer and no flush
  // falls between them.
  std::byte* const to = Reserve(1 + sizeof(T));
  *to = static_cast<std::byte>(tag);
  Store<T>(to + 1, number);
}

void TnxWriter::WriteInteger(int64_t value) {
  // A number fits if it survives the narrowing: 127 does and takes vaInt8, while 128 would become
  // -128 and so goes on to vaInt16. ReadInteger relies on this, as it refuses vaInt64.
  if (value == static_cast<int8_t>(value)) {
    WriteNumber(ValueTag::vaInt8, static_cast<int8_t>(value));
  } else if (value == static_cast<int16_t>(value)) {
    WriteNumber(ValueTag::vaInt16, static_cast<int16_t>(value));
  } else if (value == static_cast<int32_t>(value)) {
    WriteNumber(ValueTag::vaInt32, static_cast<int32_t>(value));
  } else {
    WriteNumber(ValueTag::vaInt64, value);
  }
}

void TnxWriter::WriteBoolean(bool value) {
  WriteValue(value ? ValueTag::vaTrue : ValueTag::vaFalse);
}

void TnxWriter::WriteIdent(std::string_view name) {
  // These names have tags of their own and lose their spelling: "TRUE" is read back by ReadIdent
  // as "True".
  if (EqualIgnoringAsciiCase(name, "False")) return WriteValue(ValueTag::vaFalse);
  if (EqualIgnoringAsciiCase(name, "True")) return WriteValue(ValueTag::vaTrue);
  if (EqualIgnoringAsciiCase(name, "Null")) return WriteValue(ValueTag::vaNull);
  if (EqualIgnoringAsciiCase(name, "nil")) return WriteValue(ValueTag::vaNil);
  // The length is stored in one byte, so a longer name is cut to 255 bytes.
  name = name.substr(0, UINT8_MAX);
  WriteNumber(ValueTag::vaIdent, static_cast<uint8_t>(name.size()));
  Write(std::as_bytes(std::span(name)));
}

void TnxWriter::WriteString(std::string_view text) {
  const Bytes bytes = std::as_bytes(std::span(text));
  // UTF-16 wins a tie: five Cyrillic letters take 10 bytes either way and are written wide. An
  // empty text also ends up here, as 0 >= 0. Plain ASCII falls through to the ANSI form, whose
  // short length field saves three bytes.
  if (text.size() >= 2 * Utf16Length(text)) {
    WriteWideString(ToUtf16(text));
  } else if (AsciiPrefix(text) < text.size()) {
    WriteNumber(ValueTag::vaUTF8String, static_cast<int32_t>(text.size()));
    Write(bytes);
  } else {
    WriteAnsiString(AnsiText(bytes));
  }
}

void TnxWriter::WriteWideString(std::u16string_view text) {
  // The length counts 16-bit units, not bytes; ReadUtf16 and SkipValue depend on that.
  WriteNumber(ValueTag::vaWString, static_cast<int32_t>(text.size()));
  Write(std::as_bytes(std::span(text)));
}

void TnxWriter::WriteAnsiString(const AnsiText& text) {
  // Up to 255 bytes the length takes one byte, from 256 on four.
  if (text.Size() <= UINT8_MAX) {
    WriteNumber(ValueTag::vaString, static_cast<uint8_t>(text.Size()));
  } else {
    WriteNumber(ValueTag::vaLString, static_cast<int32_t>(text.Size()));
  }
  Write(text.Content());
}

void TnxWriter::WriteFloat(double value) {
  WriteValue(ValueTag::vaExtended);
  StoreExtended(Reserve(kExtendedSize), value);
}

void TnxWriter::WriteSingle(float value) { WriteNumber(ValueTag::vaSingle, value); }
void TnxWriter::WriteDouble(double value) { WriteNumber(ValueTag::vaDouble, value); }
// The amount goes out as a whole number of ten-thousandths, so 1.5 is stored as 15000.
// ReadCurrency scales plain integers to match.
void TnxWriter::WriteCurrency(Currency value) { WriteNumber(ValueTag::vaCurrency, value.scaled); }
void TnxWriter::WriteDate(VariantDate value) { WriteNumber(ValueTag::vaDate, value.days); }

void TnxWriter::WriteBytes(Bytes bytes) {
  WriteNumber(ValueTag::vaBinary, static_cast<int32_t>(bytes.size()));
  Write(bytes);
}

// Has no tag of its own: it is a binary value, and ReadGuid checks that the length fits.
void TnxWriter::WriteGuid(const Guid& guid) { WriteBytes(guid.bytes); }

void TnxWriter::WriteStrings(const std::vector<std::string>& lines) {
  // No count is written. A reader goes on until it meets vaNull where the next line's tag would
  // be.
  WriteListBegin();
  for (const std::string& line : lines) WriteString(line);
  WriteListEnd();
}

void TnxWriter::WriteWideStrings(const std::vector<std::u16string>& lines) {
  WriteListBegin();
  for (const std::u16string& line : lines) WriteWideString(line);
  WriteListEnd();
}

void TnxWriter::WriteAnsiStrings(const std::vector<std::string>& lines) {
  WriteListBegin();
  for (const std::string& line : lines) WriteAnsiString(ToAnsi(line));
  WriteListEnd();
}

void TnxWriter::WriteVariant(const Variant& value) {
  using Kind = Variant::Kind;
  switch (value.GetKind()) {
    case Kind::kEmpty:
      return WriteValue(ValueTag::vaNil);
    case Kind::kNull:
      return WriteValue(ValueTag::vaNull);
    case Kind::kBoolean:
      return WriteBoolean(value.Get<bool>());
    case Kind::kInt8:
    case Kind::kInt16:
    case Kind::kInt32:
    case Kind::kInt64:
    case Kind::kUInt8:
    case Kind::kUInt16:
    case Kind::kUInt32:
      // The width of the kind isn't kept: a kInt32 of 5 is stored as vaInt8 and comes back from
      // ReadVariant as an 8-bit number.
      return WriteInteger(value.Get<int64_t>());
    case Kind::kSingle:
      return WriteSingle(value.Get<float>());
    case Kind::kDouble:
      return WriteFloat(value.Get<double>());
    case Kind::kCurrency:
      return WriteCurrency(value.Get<Currency>());
    case Kind::kDate:
      return WriteDate(value.Get<VariantDate>());
    // Refused before anything is written, so the stream holds no half value.
    case Kind::kArray:
      throw PlatformError("Stream write error");
    default:
      // Kinds without a form of their own are stored as their text and come back as strings.
      return WriteString(ToUtf8(value.ToText()));
  }
}

TnxReader::TnxReader(TnxStream& stream)
    : stream_(&stream), unread_(std::max<int64_t>(0, stream.Size() - stream.Position())) {
  // With a stream, the data is the reader's own buffer, which Fill refills; with memory it is the
  // caller's block, complete from the start.
  data_ = buffer_.data();
}

TnxReader::~TnxReader() {
  // Gives back what was read ahead: with 4096 bytes buffered and 10 of them used, the stream moves
  // back by 4086.
  if (stream_ != nullptr)
    stream_->Seek(-static_cast<int64_t>(filled_ - position_), TnxStream::Origin::kCurrent);
}

int64_t TnxReader::BytesLeft() const { return unread_ + static_cast<int64_t>(filled_ - position_); }

// The next bytes, at most a buffer full; they stay valid until the next read.
inline Bytes TnxReader::Need(size_t count) {
  if (filled_ - position_ < count) Fill(count);
  return {data_ + std::exchange(position_, position_ + count), count};
}

// Makes sure that so many bytes are in the buffer.
void TnxReader::Fill(size_t count) {
  // Without a stream the whole memory already counts as filled, so nothing more can come.
  if (stream_ == nullptr) RaiseEndOfStream();
  assert(count <= buffer_.size());
  // Moves the unread rest to the front to make room. If 8 bytes are needed with 6 left at position
  // 4090, these 6 go to the start and the stream is asked for up to 4090 more.
  std::copy(buffer_.begin() + static_cast<ptrdiff_t>(position_),
            buffer_.begin() + static_cast<ptrdiff_t>(filled_), buffer_.begin());
  filled_ -= std::exchange(position_, 0);
  // One read may bring less than was asked for, so this repeats until the count is reached.
  while (filled_ < count) {
    const size_t more = stream_->Read(MutableBytes(buffer_).subspan(filled_));
    if (more == 0) RaiseEndOfStream();
    filled_ += more;
    unread_ -= static_cast<int64_t>(more);
  }
}

void TnxReader::Read(MutableBytes buffer) {
  // Takes what is buffered first, since it comes before the stream's position. Need never has to
  // refill for it. The rest skips the buffer, so its size isn't limited by it.
  const size_t buffered = std::min(buffer.size(), filled_ - position_);
  std::ranges::copy(Need(buffered), buffer.begin());
  buffer = buffer.subspan(buffered);
  while (!buffer.empty()) {
    const size_t more = stream_ == nullptr ? 0 : stream_->Read(buffer);
    if (more == 0) RaiseEndOfStream();
    buffer = buffer.subspan(more);
    unread_ -= static_cast<int64_t>(more);
  }
}

template <typename T>
T TnxReader::ReadNumber() {
  return Load<T>(Need(sizeof(T)));
}

// A stored count of units, checked against what the stream still holds before anything is taken.
size_t TnxReader::ReadCount(size_t unit) {
  const auto count = ReadNumber<int32_t>();
  // Dividing the bytes left avoids a product that could overflow. With 11 bytes left and units of
  // 2, a count of 5 passes and 6 throws.
  if (count < 0 || count > BytesLeft() / static_cast<int64_t>(unit)) RaiseEndOfStream();
  return static_cast<size_t>(count);
}

ValueTag TnxReader::ReadValue() { return static_cast<ValueTag>(ReadNumber<uint8_t>()); }

ValueTag TnxReader::NextValue() {
  const ValueTag tag = ReadValue();
  // Stepping back is always possible: a refill happens before the byte is taken, so that byte
  // still lies just before the position. At the end of the data ReadValue throws, so a list
  // without its end is an error and not an endless loop.
  --position_;
  return tag;
}

void TnxReader::CheckValue(ValueTag tag) {
  if (NextValue() != tag) {
    // The whole value is passed over before the error is raised, not just its tag.
    SkipValue();
    RaiseInvalidValue();
  }
  ReadValue();
}

int64_t TnxReader::ReadInt64() {
  // Only the widest form is handled here; ReadInteger takes the three smaller ones and refuses any
  // other tag.
  if (NextValue() != ValueTag::vaInt64) return ReadInteger();
  ReadValue();
  return ReadNumber<int64_t>();
}

int32_t TnxReader::ReadInteger() {
  switch (ReadValue()) {
    case ValueTag::vaInt8:
      return ReadNumber<int8_t>();
    case ValueTag::vaInt16:
      return ReadNumber<int16_t>();
    case ValueTag::vaInt32:
      return ReadNumber<int32_t>();
    default:
      RaiseInvalidValue();
  }
}

bool TnxReader::ReadBoolean() {
  const ValueTag tag = ReadValue();
  if (tag != ValueTag::vaTrue && tag != ValueTag::vaFalse) RaiseInvalidValue();
  return tag == ValueTag::vaTrue;
}

std::string TnxReader::ReadIdent() {
  // The top bit of the tag is ignored, so 0x87 is taken as vaIdent just like 7.
  switch (static_cast<ValueTag>(ReadNumber<uint8_t>() & 0x7F)) {
    case ValueTag::vaIdent:
      // At most 255 bytes, which fit in the buffer. They are copied into the string because the
      // next read may overwrite them.
      return ToString(Need(ReadNumber<uint8_t>()));
    case ValueTag::vaFalse:
      return "False";
    case ValueTag::vaTrue:
      return "True";
    case ValueTag::vaNull:
      return "Null";
    case ValueTag::vaNil:
      return "nil";
    default:
      RaiseInvalidValue();
  }
}

AnsiText TnxReader::ReadAnsi(size_t size) {
  std::vector<std::byte> bytes(size);
  Read(bytes);
  return AnsiText(bytes);
}

std::u16string TnxReader::ReadUtf16() {
  std::u16string text(ReadCount(sizeof(char16_t)), u'\0');
  Read(std::as_writable_bytes(std::span(text)));
  return text;
}

// Whatever was sent, the result is well-formed.
std::string TnxReader::ReadUtf8() {
  std::string text(ReadCount(1), '\0');
  Read(std::as_writable_bytes(std::span(text)));
  // ASCII is well-formed as it stands and needs no conversion. Other text goes through UTF-16 and
  // back.
  if (AsciiPrefix(text) == text.size()) return text;
  return ToUtf8(ToUtf16(text));
}

std::string TnxReader::ReadString() {
  // The writer picks a form by content, so a reader has to accept all four. Each one comes out as
  // UTF-8; a vaIdent is refused.
  switch (ReadValue()) {
    case ValueTag::vaString:
      return FromAnsi(ReadAnsi(ReadNumber<uint8_t>()));
    case ValueTag::vaLString:
      return FromAnsi(ReadAnsi(ReadCount(1)));
    case ValueTag::vaUTF8String:
      return ReadUtf8();
    case ValueTag::vaWString:
      return ToUtf8(ReadUtf16());
    default:
      RaiseInvalidValue();
  }
}

std::u16string TnxReader::ReadWideString() {
  // A wide string is taken directly, without a detour through UTF-8; the other forms are read as
  // UTF-8 and then converted.
  if (NextValue() != ValueTag::vaWString) return ToUtf16(ReadString());
  ReadValue();
  return ReadUtf16();
}

char TnxReader::ReadAnsiChar() {
  const AnsiText text = ToAnsi(ReadString());
  // The size is checked after the conversion, so a character that took several bytes in the stream
  // counts by its ANSI length.
  if (text.Size() > 1) RaiseInvalidValue();
  return text.Empty() ? '\0' : Load<char>(text.Content());
}

double TnxReader::ReadFloat() {
  // Falls back step by step: vaDouble, then vaInt64, then the smaller integers. A vaSingle is
  // refused here.
  if (NextValue() != ValueTag::vaExtended) return ReadDouble();
  ReadValue();
  return LoadExtended(Need(kExtendedSize).data());
}

// Numbers with a tag of their own may also have been written as integers.
template <typename T>
T TnxReader::ReadOwnOrInteger(ValueTag own) {
  if (NextValue() != own) return static_cast<T>(ReadInt64());
  ReadValue();
  return ReadNumber<T>();
}

float TnxReader::ReadSingle() { return ReadOwnOrInteger<float>(ValueTag::vaSingle); }
double TnxReader::ReadDouble() { return ReadOwnOrInteger<double>(ValueTag::vaDouble); }
VariantDate TnxReader::ReadDate() { return {ReadOwnOrInteger<double>(ValueTag::vaDate)}; }

Currency TnxReader::ReadCurrency() {
  Currency value;
  if (NextValue() == ValueTag::vaCurrency) {
    ReadValue();
    value.scaled = ReadNumber<int64_t>();
  } else if (__builtin_mul_overflow(ReadInt64(), 10000, &value.scaled)) {
    // An integer 3 becomes 30000 in scaled form. One whose product doesn't fit in 64 bits is
    // refused rather than wrapped.
    RaiseInvalidValue();
  }
  return value;
}

std::vector<std::byte> TnxReader::ReadBytes() {
  if (ReadValue() != ValueTag::vaBinary) RaiseInvalidValue();
  const auto count = ReadNumber<int32_t>();
  // ReadCount isn't used because a negative length is allowed here and means no bytes. Too large a
  // length throws before the vector is made.
  if (count > BytesLeft()) RaiseEndOfStream();
  std::vector<std::byte> bytes(static_cast<size_t>(std::max(count, 0)));
  Read(bytes);
  return bytes;
}

void TnxReader::ReadBinary(MutableBytes buffer) {
  if (ReadValue() != ValueTag::vaBinary) RaiseInvalidValue();
  // Compares by value across signs, so a length of -1 can't match a large unsigned size.
  if (std::cmp_not_equal(ReadNumber<int32_t>(), buffer.size())) RaiseInvalidValue();
  Read(buffer);
}

Guid TnxReader::ReadGuid() {
  Guid guid;
  ReadBinary(guid.bytes);
  return guid;
}

std::vector<std::string> TnxReader::ReadStrings() {
  std::vector<std::string> lines;
  ReadListBegin();
  while (!EndOfList()) lines.push_back(ReadString());
  ReadListEnd();
  return lines;
}

Variant TnxReader::ReadVariant() {
  // Only looks at the tag, since the typed readers called below read it again themselves.
  switch (NextValue()) {
    case ValueTag::vaNil:
      ReadValue();
      return Variant();
    case ValueTag::vaNull:
      ReadValue();
      return Variant::Null();
    case ValueTag::vaTrue:
    case ValueTag::vaFalse:
      return Variant(ReadBoolean());
    case ValueTag::vaInt8:
      return Variant(static_cast<int8_t>(ReadInt64()));
    case ValueTag::vaInt16:
      return Variant(static_cast<int16_t>(ReadInt64()));
    case ValueTag::vaInt32:
      return Variant(static_cast<int32_t>(ReadInt64()));
    case ValueTag::vaInt64:
      return Variant(ReadInt64());
    case ValueTag::vaSingle:
      // Widened, so a single that was written comes back as a double.
      return Variant(static_cast<double>(ReadSingle()));
    case ValueTag::vaDouble:
    case ValueTag::vaExtended:
      return Variant(ReadFloat());
    case ValueTag::vaCurrency:
      return Variant(ReadCurrency());
    case ValueTag::vaDate:
      return Variant(ReadDate());
    case ValueTag::vaString:
    case ValueTag::vaLString:
    case ValueTag::vaUTF8String:
    case ValueTag::vaWString:
      return Variant(ReadWideString());
    default:
      // Lists, identifiers and binary values end here too, with the same error as data that stops
      // early.
      RaiseEndOfStream();
  }
}

void TnxReader::Skip(size_t count) {
  while (count > 0) {
    // Need can't deliver more than a buffer full from a stream, so 10000 bytes go in parts of
    // 4096, 4096 and 1808.
    const size_t part = std::min(count, buffer_.size());
    Need(part);
    count -= part;
  }
}

void TnxReader::SkipValue() {
  // Counting open lists instead of recursing keeps deep nesting off the stack. For a list that
  // holds an integer and an empty list, the depth runs 1, 1, 2, 1, 0 and the loop ends.
  int depth = 0;
  do {
    switch (ReadValue()) {
      case ValueTag::vaNull:
        // Inside a list this tag closes it; at depth 0 it is a null value by itself, and the loop
        // ends after it.
        if (depth > 0) --depth;
        break;
      case ValueTag::vaList:
        ++depth;
        break;
      case ValueTag::vaFalse:
      case ValueTag::vaTrue:
      case ValueTag::vaNil:
        break;
      case ValueTag::vaInt8:
        Skip(1);
        break;
      case ValueTag::vaInt16:
        Skip(2);
        break;
      case ValueTag::vaInt32:
      case ValueTag::vaSingle:
        Skip(4);
        break;
      case ValueTag::vaInt64:
      case ValueTag::vaDouble:
      case ValueTag::vaCurrency:
      case ValueTag::vaDate:
        Skip(8);
        break;
      case ValueTag::vaExtended:
        Skip(kExtendedSize);
        break;
      case ValueTag::vaString:
      case ValueTag::vaIdent:
        Skip(ReadNumber<uint8_t>());
        break;
      case ValueTag::vaBinary:
      case ValueTag::vaLString:
      case ValueTag::vaUTF8String:
        Skip(ReadCount(1));
        break;
      case ValueTag::vaWString:
        // ReadCount has already compared the units with the bytes left, so the product stays
        // within them.
        Skip(sizeof(char16_t) * ReadCount(sizeof(char16_t)));
        break;
      default:
        // Without a known layout, the length of such a value can't be told, so there is no way to
        // pass over it.
        RaiseInvalidValue();
    }
  } while (depth > 0);
}

}  // namespace nx
