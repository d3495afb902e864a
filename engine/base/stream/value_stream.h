#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/bytes.h"
#include "engine/base/error.h"
#include "engine/base/guid.h"
#include "engine/base/stream/stream.h"
#include "engine/base/text.h"
#include "engine/base/value/variant.h"

namespace nx {

// The engine's tagged values. Dictionaries in table files, settings, exception data and the bodies
// of messages are made of them, so their bytes never change: docs/format/value_stream.md draws each
// form.
enum class ValueTag : uint8_t {
  vaNull = 0,
  vaList = 1,
  vaInt8 = 2,
  vaInt16 = 3,
  vaInt32 = 4,
  vaExtended = 5,
  vaString = 6,
  vaIdent = 7,
  vaFalse = 8,
  vaTrue = 9,
  vaBinary = 10,
  vaSet = 11,
  vaLString = 12,
  vaNil = 13,
  vaCollection = 14,
  vaSingle = 15,
  vaCurrency = 16,
  vaDate = 17,
  vaWString = 18,
  vaInt64 = 19,
  vaUTF8String = 20,
  vaDouble = 21,
};

// The bytes are not the value that was asked for, or end too early.
class EnxReadError : public PlatformError {
 public:
  using PlatformError::PlatformError;
};

// Writes tagged values into a stream.
//
// Used by one thread. The stream outlives the writer, which keeps up to 4096 bytes back until it is
// flushed or destroyed.
class TnxWriter {
 public:
  explicit TnxWriter(TnxStream& stream) : stream_(stream) {}
  TnxWriter(const TnxWriter&) = delete;
  TnxWriter& operator=(const TnxWriter&) = delete;
  // Flushes. A caller that must know about a failure calls FlushBuffer first.
  virtual ~TnxWriter();

  // In the smallest form that holds the number.
  void WriteInteger(int64_t value);
  void WriteBoolean(bool value);
  void WriteIdent(std::string_view name);
  // In the shorter of UTF-8 and UTF-16.
  void WriteString(std::string_view text);
  void WriteWideString(std::u16string_view text);
  void WriteAnsiString(const AnsiText& text);
  void WriteAnsiChar(char byte) { WriteAnsiString(AnsiText(std::as_bytes(std::span(&byte, 1)))); }
  void WriteFloat(double value);  // as an 80-bit number
  void WriteSingle(float value);
  void WriteDouble(double value);
  void WriteCurrency(Currency value);
  void WriteDate(VariantDate value);
  void WriteBytes(Bytes bytes);
  void WriteGuid(const Guid& guid);
  void WriteStrings(const std::vector<std::string>& lines);
  void WriteWideStrings(const std::vector<std::u16string>& lines);
  void WriteAnsiStrings(const std::vector<std::string>& lines);
  // Throws PlatformError "Stream write error" for an array.
  void WriteVariant(const Variant& value);
  void WriteListBegin() { WriteValue(ValueTag::vaList); }
  void WriteListEnd() { WriteValue(ValueTag::vaNull); }

  void WriteValue(ValueTag tag);
  // Bytes without a tag.
  void Write(Bytes bytes);

  void FlushBuffer();

 private:
  std::byte* Reserve(size_t count);
  template <typename T>
  void WriteNumber(ValueTag tag, T number);

  TnxStream& stream_;
  std::array<std::byte, 4096> buffer_;
  size_t used_ = 0;
};

// Reads the tagged values that a TnxWriter wrote.
//
// Used by one thread at a time. The stream outlives the reader and, once the reader is gone, stands
// right behind the last value that was read. Everything read may come from a client or a damaged
// file: lengths are checked against the bytes left before memory is taken, and whoever reads lists
// inside lists stops at kMaxNesting. A refused value throws EnxReadError and leaves the reader
// usable for nothing but destruction.
class TnxReader {
 public:
  static constexpr int kMaxNesting = 64;

  explicit TnxReader(TnxStream& stream);
  // Reads from memory, without a copy. The memory outlives the reader.
  explicit TnxReader(Bytes memory) : data_(memory.data()), filled_(memory.size()) {}
  TnxReader(const TnxReader&) = delete;
  TnxReader& operator=(const TnxReader&) = delete;
  virtual ~TnxReader();

  int32_t ReadInteger();
  int64_t ReadInt64();
  bool ReadBoolean();
  std::string ReadIdent();
  std::string ReadString();
  std::u16string ReadWideString();
  // A text of one byte in the ANSI code page. The empty one is a 0.
  char ReadAnsiChar();
  double ReadFloat();
  float ReadSingle();
  double ReadDouble();
  Currency ReadCurrency();
  VariantDate ReadDate();
  std::vector<std::byte> ReadBytes();    // none for a negative length
  void ReadBinary(MutableBytes buffer);  // of exactly the buffer's size
  Guid ReadGuid();
  std::vector<std::string> ReadStrings();
  Variant ReadVariant();

  void ReadListBegin() { CheckValue(ValueTag::vaList); }
  void ReadListEnd() { CheckValue(ValueTag::vaNull); }
  bool EndOfList() { return NextValue() == ValueTag::vaNull; }

  ValueTag ReadValue();
  // The next tag, left in place.
  ValueTag NextValue();
  void CheckValue(ValueTag tag);
  // Skips one value of any kind, a list with all that is in it.
  void SkipValue();

  // Bytes without a tag, exactly as many as the buffer takes.
  void Read(MutableBytes buffer);
  // How much the stream still holds behind the current position.
  [[nodiscard]] int64_t BytesLeft() const;

 private:
  Bytes Need(size_t count);
  void Fill(size_t count);
  void Skip(size_t count);
  size_t ReadCount(size_t unit);
  template <typename T>
  T ReadNumber();
  template <typename T>
  T ReadOwnOrInteger(ValueTag own);
  AnsiText ReadAnsi(size_t size);
  std::u16string ReadUtf16();
  std::string ReadUtf8();

  TnxStream* const stream_ = nullptr;  // null for memory
  std::array<std::byte, 4096> buffer_;
  const std::byte* data_ = nullptr;  // the buffer, or the memory
  size_t position_ = 0;              // in the data
  size_t filled_ = 0;
  int64_t unread_ = 0;  // what the stream holds behind the buffer
};

}  // namespace nx
