#include "engine/protocol/message/body.h"

#include <algorithm>
#include <array>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/locale/code_page.h"

namespace nx::message {
namespace {

constexpr size_t kLongestShortText = 255;

void Require(bool condition) {
  if (!condition) throw EnxBaseException(ErrorCode::kInvalidParameter);
}

class BodyWriter final : public Fields {
 public:
  BodyWriter(const Context& context, TnxMemoryStream& body)
      : Fields(context), body_(body), writer_(body) {}

  void Flush() { writer_.FlushBuffer(); }

 private:
  void Integer(Label, int64_t& value, const NumberKind& kind) override {
    Require(value >= kind.least && value <= kind.most);
    if (!Tagged()) return Packed(value, kind.width);
    writer_.WriteInteger(kind.width == 8 || kind.may_be_wide ? value : static_cast<int32_t>(value));
  }
  void Flag(Label, bool& flag, uint8_t yes) override {
    Tagged() ? writer_.WriteBoolean(flag) : Packed(flag ? yes : 0, 1);
  }
  void Text(Label, std::string_view& text) override {
    if (Tagged()) return writer_.WriteString(text);
    const AnsiText ansi = ToAnsi(text);
    const Bytes cut = ansi.Content().first(std::min(ansi.Size(), kLongestShortText));
    std::array<std::byte, 1 + kLongestShortText> room{static_cast<std::byte>(cut.size())};
    std::ranges::copy(cut, room.begin() + 1);
    writer_.Write(room);
  }
  void WideText(Label, std::string_view& text) override { writer_.WriteWideString(ToUtf16(text)); }
  size_t Length(Label label, size_t length, size_t most) override {
    Require(length <= most);
    auto narrow = static_cast<uint32_t>(length);
    Number(label, narrow);
    return length;
  }
  void Raw(Bytes& bytes, size_t) override { writer_.Write(bytes); }
  void Block(Bytes& bytes, size_t) override {
    writer_.WriteListBegin();
    writer_.Write(bytes);
    writer_.WriteListEnd();
  }
  void Rest(Bytes& bytes) override { writer_.Write(bytes); }
  bool BecomesBody(TnxMemoryStream& content) override {
    Flush();
    if (!body_.Memory().empty()) return false;
    std::swap(body_, content);
    body_.Seek(0, TnxStream::Origin::kEnd);
    return true;
  }
  void Nested(FunctionRef<void(TnxStream&)> write, FunctionRef<void(TnxStream&)>) override {
    Flush();
    write(body_);
  }

  void Packed(int64_t value, size_t width) {
    std::array<std::byte, 8> bytes;
    Store<int64_t>(bytes.data(), value);
    writer_.Write(Bytes(bytes).first(width));
  }

  TnxMemoryStream& body_;
  TnxWriter writer_;
};

TnxMemoryStream Write(const Fields::Context& context, FunctionRef<void(Fields&)> walk) {
  TnxMemoryStream body;
  BodyWriter writer(context, body);
  walk(writer);
  writer.Flush();
  return body;
}

}  // namespace

TnxMemoryStream WriteRequest(const MessageRef& message, const Fields::Context& context) {
  return Write(context, [&](Fields& fields) { message.Request(fields); });
}

TnxMemoryStream WriteReply(const MessageRef& message, const Fields::Context& context) {
  return Write(context, [&](Fields& fields) { message.Reply(fields); });
}

Bytes BodyReader::Take(size_t count) {
  Require(count <= rest_.size());
  return std::exchange(rest_, rest_.subspan(count)).first(count);
}

void BodyReader::TakeStream(FunctionRef<void(TnxStream&)> read) {
  TnxStaticMemoryStream stream({const_cast<std::byte*>(rest_.data()), rest_.size()});
  read(stream);
  Take(static_cast<size_t>(stream.Position()));
}

void BodyReader::TakeValue(FunctionRef<void(TnxReader&)> read) {
  TnxReader reader(rest_);
  read(reader);
  Take(rest_.size() - static_cast<size_t>(reader.BytesLeft()));
}

void BodyReader::Integer(Label, int64_t& value, const NumberKind& kind) {
  if (!Tagged()) {
    std::array<std::byte, 8> bytes{};
    std::ranges::copy(Take(kind.width), bytes.begin());
    const size_t unused = 64 - 8 * kind.width;
    value = Load<int64_t>(bytes.data());
    if (kind.least < 0)
      value = value << unused >> unused;  // copies the sign bit into the upper bytes
  } else if (kind.width == 8 || kind.may_be_wide) {
    TakeValue([&](TnxReader& reader) { value = reader.ReadInt64(); });
  } else {
    TakeValue([&](TnxReader& reader) { value = reader.ReadInteger(); });
    if (kind.least == 0) value = static_cast<uint32_t>(value);
  }
  Require(value >= kind.least && value <= kind.most);
}

void BodyReader::Flag(Label, bool& flag, uint8_t) {
  if (Tagged()) return TakeValue([&](TnxReader& reader) { flag = reader.ReadBoolean(); });
  flag = Load<uint8_t>(Take(1)) != 0;
}

void BodyReader::Text(Label, std::string_view& text) {
  if (Tagged())
    return TakeValue([&](TnxReader& reader) { text = texts_.emplace_front(reader.ReadString()); });
  const size_t length = Load<uint8_t>(Take(1));
  text = texts_.emplace_front(FromAnsi(AnsiText(Take(length))));
  Take(std::min(kLongestShortText - length, rest_.size()));
}

size_t BodyReader::Length(Label label, size_t, size_t most) {
  uint32_t length = 0;
  Number(label, length, static_cast<int64_t>(std::min(most, rest_.size())));
  return length;
}

void BodyReader::Block(Bytes& bytes, size_t length) {
  TakeValue([](TnxReader& reader) { reader.ReadListBegin(); });
  bytes = Take(length);
  TakeValue([](TnxReader& reader) { reader.ReadListEnd(); });
}

void BodyReader::Nested(FunctionRef<void(TnxStream&)>, FunctionRef<void(TnxStream&)> read) {
  TakeStream(read);
}

bool BodyReader::Has(Next next, bool) {
  using enum ValueTag;
  if (rest_.empty() || next == Next::kAnything) return !rest_.empty();
  const auto tag = Load<ValueTag>(rest_);
  return next == Next::kNumber
             ? tag == vaInt8 || tag == vaInt16 || tag == vaInt32 || tag == vaInt64
             : tag == vaString || tag == vaLString || tag == vaWString || tag == vaUTF8String;
}

}  // namespace nx::message
