#include "engine/protocol/message/fields.h"

#include <algorithm>
#include <cstring>

#include "engine/base/locale/code_page.h"
#include "engine/base/stream/value_stream.h"

namespace nx::message {
namespace {

void Assign(TnxMemoryStream& stream, Bytes bytes) {
  stream.Clear();
  stream.Write(bytes);
  stream.Seek(0, TnxStream::Origin::kStart);
}

}  // namespace

void Fields::Target() {
  // In the order of ObjectKind.
  static constexpr Label kLabels[] = {"TaskID", "StmtID", "CursorID", "DBaseID", "TransCtx"};
  if (context_.form.target != ObjectKind::kSession)
    Id(kLabels[static_cast<size_t>(context_.form.target)], context_.target);
}

void Fields::Text(Label label, std::string& text) {
  std::string_view view = text;
  Text(label, view);
  if (Reading()) text = view;
}

void Fields::Strings(std::vector<std::string>& list) {
  Nested([&](TnxStream& to) { TnxWriter(to).WriteStrings(list); },
         [&](TnxStream& from) { list = TnxReader(from).ReadStrings(); });
}

void Fields::AnsiStrings(std::vector<std::string>& list) {
  Nested([&](TnxStream& to) { TnxWriter(to).WriteAnsiStrings(list); },
         [&](TnxStream& from) { list = TnxReader(from).ReadStrings(); });
}

void Fields::Rest(TnxMemoryStream& bytes) {
  if (BecomesBody(bytes)) return;
  Bytes view = bytes.Memory();
  Rest(view);
  if (Reading()) Assign(bytes, view);
}

void Fields::RestAsText(std::string& text, bool wide) {
  const std::u16string utf16 = wide ? ToUtf16(text) : std::u16string();
  const AnsiText ansi = wide ? AnsiText() : ToAnsi(text);
  Bytes bytes = wide ? std::as_bytes(std::span(utf16)) : ansi.Content();
  Rest(bytes);
  if (!Reading()) return;
  if (!wide) {
    text = FromAnsi(AnsiText(bytes));
    return;
  }
  std::u16string received(bytes.size() / sizeof(char16_t), u'\0');
  std::memcpy(received.data(), bytes.data(), received.size() * sizeof(char16_t));
  text = ToUtf8(received);
}

void Fields::LengthAndBytes(TnxMemoryStream& bytes) {
  Bytes view = bytes.Memory();
  Raw(view, Length("", view.size()));
  if (Reading()) Assign(bytes, view);
}

const Form* MessageRef::FormFor(ObjectKind target, int32_t version) const {
  const auto form = std::ranges::find_if(
      forms_, [&](const Form& f) { return f.target == target && f.since <= version; });
  return form == forms_.end() ? nullptr : &*form;
}

}  // namespace nx::message
