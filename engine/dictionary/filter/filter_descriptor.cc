/*
 * Turns filter descriptors into bytes and back. A filter in a stream is a class name with a length
 * byte, then a version byte, then a payload that depends on both. CreateFromStream reads the name,
 * finds the class in the registry and hands the stream to that class's reader, which starts at the
 * version byte. The WriteToStream methods produce the same layout, so a change to one side needs
 * the matching change on the other. Numbers and UTF-16 text are copied in the byte order of the
 * machine.
 */
#include "engine/dictionary/filter/filter_descriptor.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/locale/code_page.h"

namespace nx {
namespace {

// Payload versions of an expression. The filter text came with 2 and became UTF-16 with 3.
enum ExpressionVersion : uint8_t { kBare = 1, kAnsiFilterText, kFilterText, kCodePage };
constexpr int32_t kLastClientWithoutCodePage = 30001;

enum SqlVersion : uint8_t { kAnsiSql = 1, kSql };

[[noreturn]] void RaiseIncompatible() { throw EnxBaseException(ErrorCode::kIncompatibleStream); }

template <typename T>
T ReadNumber(TnxStream& stream) {
  T number;
  const MutableBytes bytes = std::as_writable_bytes(std::span(&number, 1));
  if (stream.Read(bytes) != bytes.size()) RaiseIncompatible();
  return number;
}

// The count is compared with what is left in the stream before memory is reserved, so a false
// length can't cause a huge allocation. Negative lengths, possible in SQL filters, end here too.
std::vector<std::byte> ReadBytes(TnxStream& stream, int64_t count) {
  if (count < 0 || count > stream.Size() - stream.Position()) RaiseIncompatible();
  std::vector<std::byte> bytes(static_cast<size_t>(count));
  if (stream.Read(bytes) != bytes.size()) RaiseIncompatible();
  return bytes;
}

std::string ReadAnsi(TnxStream& stream, int64_t size) {
  return FromAnsi(AnsiText(ReadBytes(stream, size)));
}

// Here `count` means UTF-16 units, so 5 reads 10 bytes. The product is taken in 64 bits, since
// doubling a large 32-bit length would overflow.
std::string ReadWide(TnxStream& stream, int64_t count) {
  const std::vector<std::byte> bytes = ReadBytes(stream, count * int64_t{sizeof(char16_t)});
  std::u16string text(bytes.size() / sizeof(char16_t), u'\0');
  std::ranges::copy(bytes, std::as_writable_bytes(std::span(text)).begin());
  return ToUtf8(text);
}

void Write(TnxStream& stream, Bytes bytes) {
  if (stream.Write(bytes) != bytes.size()) throw EnxBaseException("Stream write error");
}

template <typename T>
void WriteNumber(TnxStream& stream, T number) {
  Write(stream, std::as_bytes(std::span(&number, 1)));
}

// The length has a single byte, so a class name may have at most 255 characters.
void WriteClassName(TnxStream& stream, std::string_view name) {
  WriteNumber(stream, static_cast<uint8_t>(name.size()));
  Write(stream, std::as_bytes(std::span(name)));
}

std::unique_ptr<TnxBaseFilterDescriptor> ReadExpression(TnxStream& stream) {
  const auto version = ReadNumber<uint8_t>(stream);
  if (version < kBare || version > kCodePage) RaiseIncompatible();
  std::vector<std::byte> expression = ReadBytes(stream, ReadNumber<uint16_t>(stream));
  std::string filter_text;
  // Later versions add to earlier ones: 1 has just the expression, 2 and 3 add the text, 4 adds
  // the code page behind it. The text length counts bytes in version 2 and UTF-16 units from 3 on.
  // A missing code page becomes -1.
  if (version >= kAnsiFilterText) {
    const auto length = ReadNumber<uint16_t>(stream);
    filter_text = version == kAnsiFilterText ? ReadAnsi(stream, length) : ReadWide(stream, length);
  }
  const int32_t code_page = version >= kCodePage ? ReadNumber<int32_t>(stream) : -1;
  return std::make_unique<TnxSimpleExpressionFilterDescriptor>(std::move(expression), code_page,
                                                               std::move(filter_text));
}

std::unique_ptr<TnxBaseFilterDescriptor> ReadSql(TnxStream& stream) {
  const auto version = ReadNumber<uint8_t>(stream);
  if (version != kAnsiSql && version != kSql) RaiseIncompatible();
  const auto length = ReadNumber<int32_t>(stream);
  return std::make_unique<TnxSqlFilterDescriptor>(version == kAnsiSql ? ReadAnsi(stream, length)
                                                                      : ReadWide(stream, length));
}

}  // namespace

constexpr TnxBaseFilterDescriptor::Class TnxCallbackFilterDescriptor::kClass = {
    "TnxCallbackFilterDescriptor", nullptr};
constexpr TnxBaseFilterDescriptor::Class TnxSimpleExpressionFilterDescriptor::kClass = {
    "TnxSimpleExpressionFilterDescriptor", ReadExpression};
constexpr TnxBaseFilterDescriptor::Class TnxSqlFilterDescriptor::kClass = {"TnxSqlFilterDescriptor",
                                                                           ReadSql};
constexpr TnxBaseFilterDescriptor::Class TnxFilterDescriptorHub::kClass = {"TnxFilterDescriptorHub",
                                                                           nullptr};

ClassRegistry<TnxBaseFilterDescriptor::Class>& TnxBaseFilterDescriptor::Classes() {
  static ClassRegistry<Class> classes;
  return classes;
}

std::unique_ptr<TnxBaseFilterDescriptor> TnxBaseFilterDescriptor::CreateFromStream(
    TnxStream& stream) {
  // Room for the length byte and the longest name it can announce, so no length can overrun the
  // array.
  std::array<std::byte, 1 + UINT8_MAX> prefix;
  const MutableBytes length = MutableBytes(prefix).first(1);
  const auto read = [&](MutableBytes bytes) { return stream.Read(bytes) == bytes.size(); };
  if (!read(length) || !read(MutableBytes(prefix).subspan(1, Load<uint8_t>(length))))
    throw EnxBaseException(ErrorCode::kInvalidParameter);
  const std::string name = FromAnsi(AnsiText(Bytes(prefix).subspan(1, Load<uint8_t>(length))));

  const Class* found = Classes().Find(name);
  // Names without the ending are accepted as well: "TnxSqlFilter" leads to
  // "TnxSqlFilterDescriptor".
  if (found == nullptr) found = Classes().Find(name + "Descriptor");
  if (found == nullptr)
    throw EnxBaseException(ErrorCode::kNotSupported,
                           fmt::format("Filter descriptor not supported: {}", name));
  // A class may be registered without a reader, as with callback filters, whose record holds a
  // null pointer. This gives them a message of their own.
  if (found->read == nullptr)
    throw EnxBaseException(ErrorCode::kNotSupported,
                           fmt::format("{} can not be created from a stream", found->name));
  return found->read(stream);
}

void TnxBaseFilterDescriptor::WriteToStream(TnxStream& /*stream*/, int32_t /*client*/) const {
  throw EnxBaseException(ErrorCode::kNotSupported,
                         fmt::format("WriteToStream is not supported by {}", ClassName()));
}

void TnxSimpleExpressionFilterDescriptor::WriteToStream(TnxStream& stream,
                                                        int32_t client_version) const {
  // The text only explains the expression to people, so it may be cut.
  const std::u16string text = ToUtf16(filter_text_).substr(0, UINT16_MAX);
  uint8_t version = text.empty() ? kBare : kFilterText;
  // With code page 1252 and no text, client 30002 gets version 4, while client 30001 gets version
  // 1 and no code page.
  if (client_version > kLastClientWithoutCodePage && code_page_ >= 0) version = kCodePage;
  // Unlike the text, the expression can't be cut without changing the filter. The test stands
  // before the first write, so a refusal leaves nothing in the stream.
  if (expression_.size() > UINT16_MAX) throw EnxBaseException(ErrorCode::kInvalidFilter);

  WriteClassName(stream, kClass.name);
  WriteNumber(stream, version);
  WriteNumber(stream, static_cast<uint16_t>(expression_.size()));
  Write(stream, expression_);
  // Version 4 writes the text length even when it is 0, because the reader expects that field in
  // front of the code page.
  if (version >= kFilterText) {
    WriteNumber(stream, static_cast<uint16_t>(text.size()));
    Write(stream, std::as_bytes(std::span(text)));
  }
  if (version >= kCodePage) WriteNumber(stream, code_page_);
}

void TnxSqlFilterDescriptor::WriteToStream(TnxStream& stream, int32_t /*client_version*/) const {
  const std::u16string text = ToUtf16(expression_);
  WriteClassName(stream, kClass.name);
  WriteNumber(stream, uint8_t{kSql});
  // The length is in UTF-16 units, as ReadWide expects, and has 32 bits, so SQL text isn't cut at
  // 65535 units like the text of an expression.
  WriteNumber(stream, static_cast<int32_t>(text.size()));
  Write(stream, std::as_bytes(std::span(text)));
}

}  // namespace nx
