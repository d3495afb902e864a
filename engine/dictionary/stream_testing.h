#pragma once

#include <string>
#include <string_view>

#include "engine/base/function_ref.h"
#include "engine/base/stream/value_stream.h"

// Lets tests write streams of tagged values down token by token, with encodings of their own.
namespace nx::tokens {

using Stream = std::string;

inline Stream Int(int value) {
  if (value >= -128 && value < 128) return Stream{'\x02', static_cast<char>(value)};
  return Stream{'\x03', static_cast<char>(value), static_cast<char>(value >> 8)};
}
inline Stream Text(char tag, std::string_view text) {
  return Stream{tag, static_cast<char>(text.size())}.append(text);
}
inline Stream Ident(std::string_view name) { return Text('\x07', name); }
inline Stream Str(std::string_view text) {
  return text.empty() ? Stream("\x12\0\0\0\0", 5) : Text('\x06', text);
}
inline Stream List(const Stream& elements) { return '\x01' + elements + '\0'; }
inline const Stream kTrue = "\x09";
inline const Stream kFalse = "\x08";
inline const Stream kNoStrings = List("");

inline Stream Written(FunctionRef<void(TnxWriter&)> write) {
  TnxMemoryStream stream;
  TnxWriter writer(stream);
  write(writer);
  writer.FlushBuffer();
  return {reinterpret_cast<const char*>(stream.Memory().data()), stream.Memory().size()};
}

inline void ReadFrom(const Stream& bytes, FunctionRef<void(TnxReader&)> read) {
  TnxMemoryStream stream;
  stream.Write(std::as_bytes(std::span(bytes)));
  stream.Seek(0, TnxStream::Origin::kStart);
  TnxReader reader(stream);
  read(reader);
}

inline Stream Replaced(Stream bytes, const Stream& part, const Stream& by) {
  return bytes.replace(bytes.find(part), part.size(), by);
}

}  // namespace nx::tokens
