#include "engine/base/stream/exception_data.h"

#include <fmt/format.h>

#include <type_traits>

#include "engine/base/error.h"
#include "engine/base/locale/format_settings.h"
#include "engine/base/stream/base64.h"
#include "engine/base/stream/value_stream.h"
#include "engine/base/value/value_text.h"

namespace nx {
namespace {

using Container = InxExceptionDataContainer;

constexpr std::string_view kSignature = "EDV";
constexpr int32_t kKindMask = 0x7F;
enum Kind : int32_t { kString, kInteger, kBoolean, kFloat, kVariant, kContainer };
static_assert(kContainer + 1 == std::variant_size_v<decltype(Container::Value::content)>);

void Write(TnxWriter& writer, const Container& container);

void Write(TnxWriter& writer, const Container::Value& value) {
  if (const auto* nested = std::get_if<kContainer>(&value.content)) return Write(writer, **nested);
  writer.WriteInteger(static_cast<int64_t>(value.content.index()));
  writer.WriteString(value.name);
  switch (value.content.index()) {
    case kString:
      return writer.WriteString(std::get<kString>(value.content));
    case kInteger:
      return writer.WriteInteger(std::get<kInteger>(value.content));
    case kBoolean:
      return writer.WriteBoolean(std::get<kBoolean>(value.content));
    case kFloat:
      return writer.WriteFloat(std::get<kFloat>(value.content));
    case kVariant:
      return writer.WriteVariant(std::get<kVariant>(value.content));
  }
}

void Write(TnxWriter& writer, const Container& container) {
  writer.WriteInteger(kContainer);
  writer.WriteString(container.Name());
  writer.WriteListBegin();
  for (const Container::Value& value : container.Values()) Write(writer, value);
  writer.WriteListEnd();
}

[[noreturn]] void RaiseIncompatible() { throw EnxBaseException(ErrorCode::kIncompatibleStream); }

void ReadValues(TnxReader& reader, Container& container, int depth) {
  if (depth > TnxReader::kMaxNesting) RaiseIncompatible();
  reader.ReadListBegin();
  while (!reader.EndOfList()) {
    const int32_t kind = reader.ReadInteger() & kKindMask;
    const std::string name = reader.ReadString();
    switch (kind) {
      case kString:
        container.AddString(name, reader.ReadString());
        break;
      case kInteger:
        container.AddInteger(name, reader.ReadInt64());
        break;
      case kBoolean:
        container.AddBoolean(name, reader.ReadBoolean());
        break;
      case kFloat:
        container.AddFloat(name, reader.ReadFloat());
        break;
      case kVariant:
        container.AddVariant(name, reader.ReadVariant());
        break;
      case kContainer:
        ReadValues(reader, container.AddContainer(name), depth + 1);
        break;
      default:
        RaiseIncompatible();
    }
  }
  reader.ReadListEnd();
}

std::string ToText(const Variant& value) { return nxVariantToMessage(value); }
std::string ToText(const std::string& value) { return value; }
std::string ToText(int64_t value) { return std::to_string(value); }
std::string ToText(bool value) { return value ? "True" : "False"; }
std::string ToText(double value) { return ToUtf8(nxFloatToStr(value, nxLocaleFormatSettings(0))); }

class Dump {
 public:
  void Add(const Container& container) {
    Line(container.Name() + ":");
    indent_ += 2;
    for (const Container::Value& value : container.Values())
      std::visit([&](const auto& content) { Add(value.name, content); }, value.content);
    indent_ -= 2;
  }

  std::string Take() { return std::move(text_); }

 private:
  void Add(const std::string&, const std::unique_ptr<Container>& nested) { Add(*nested); }

  template <typename Content>
  void Add(const std::string& name, const Content& content) {
    const std::string text = ToText(content);
    if (text.find('\n') == text.npos) return Line(name + ": " + text);
    Line(name + ":");
    indent_ += 2;
    for (size_t start = 0; start < text.size();) {
      const size_t end = std::min(text.find('\n', start), text.size());
      Line(text.substr(start, end - start - (end > start && text[end - 1] == '\r' ? 1 : 0)));
      start = end + 1;
    }
    indent_ -= 2;
  }

  void Line(const std::string& line) { text_.append(indent_, ' ').append(line).append("\r\n"); }

  std::string text_;
  size_t indent_ = 0;
};

}  // namespace

void Container::AddString(std::string_view name, std::string_view value) {
  values_.push_back({std::string(name), std::string(value)});
}
void Container::AddInteger(std::string_view name, int64_t value) {
  values_.push_back({std::string(name), value});
}
void Container::AddBoolean(std::string_view name, bool value) {
  values_.push_back({std::string(name), value});
}
void Container::AddFloat(std::string_view name, double value) {
  values_.push_back({std::string(name), value});
}
void Container::AddVariant(std::string_view name, const Variant& value) {
  values_.push_back({std::string(name), value});
}

Container& Container::AddContainer(std::string_view name) {
  values_.push_back({std::string(name), std::make_unique<Container>(name)});
  return *std::get<kContainer>(values_.back().content);
}

void Container::AddObject(std::string_view name, const InxExceptionData& object) {
  object.FillExceptionData(AddContainer(name));
}

void Container::AddObject(std::string_view name, const std::vector<std::string>& lines) {
  if (lines.empty()) return;
  Container& container = AddContainer(name);
  for (size_t i = 0; i < lines.size(); ++i) {
    const size_t equals = lines[i].find('=');
    const bool named = equals != std::string::npos && equals > 0;
    container.AddString(named ? lines[i].substr(0, equals) : fmt::format("[{}]", i),
                        equals == std::string::npos ? lines[i] : lines[i].substr(equals + 1));
  }
}

std::string Container::ToString() const {
  Dump dump;
  dump.Add(*this);
  return dump.Take();
}

std::string Container::SaveToString(int32_t version) const {
  TnxMemoryStream stream;
  TnxWriter writer(stream);
  writer.WriteIdent(kSignature);
  writer.WriteInteger(version);
  Write(writer, *this);
  writer.FlushBuffer();
  return StrToBase64(stream.Memory());
}

std::shared_ptr<const InxExceptionDataContainer> nxExceptionDataFromString(std::string_view text) {
  std::vector<std::byte> bytes = Base64ToStr(text);
  TnxStaticMemoryStream stream(bytes);
  TnxReader reader(stream);
  if (!EqualIgnoringAsciiCase(reader.ReadIdent(), kSignature)) RaiseIncompatible();
  reader.ReadInteger();  // the version that it was written for; all read alike
  if ((reader.ReadInteger() & kKindMask) != kContainer) RaiseIncompatible();
  const auto container = std::make_shared<Container>(reader.ReadString());
  ReadValues(reader, *container, 1);
  return container;
}

std::shared_ptr<const InxExceptionDataContainer> nxExceptionData(const EnxBaseException& error) {
  if (error.EncodedData().empty()) return nullptr;
  try {
    return nxExceptionDataFromString(error.EncodedData());
  } catch (const EnxBaseException&) {
    return nullptr;
  }
}

}  // namespace nx
