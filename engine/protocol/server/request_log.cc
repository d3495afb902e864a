#include "engine/protocol/server/request_log.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "engine/base/service/error_conversion.h"
#include "engine/dictionary/descriptor/table_descriptor.h"
#include "engine/dictionary/key/bookmark.h"
#include "engine/interface/abstract_cursor.h"
#include "engine/protocol/message/enumerations.h"
#include "engine/sql/text/passwords.h"

namespace nx::message {
namespace {

std::string_view TextOf(bool flag) { return flag ? "True" : "False"; }

// Lines of sixteen bytes.
std::string HexDump(std::string_view title, Bytes bytes) {
  std::string text(title);
  for (; !bytes.empty(); bytes = bytes.subspan(std::min<size_t>(bytes.size(), 16)))
    text += fmt::format("\n    {:02X}",
                        fmt::join(bytes.first(std::min<size_t>(bytes.size(), 16)), " "));
  return text;
}

// The values of a key, or one value.
std::string TextOf(const Variant& value) {
  if (value.GetKind() != Variant::Kind::kArray)
    return value.IsEmptyOrNull() ? std::string() : ToUtf8(value.ToText());
  std::string text;
  for (const Variant& element : value.Elements())
    text += (text.empty() ? "" : ", ") + TextOf(element);
  return text;
}

std::string TextOfField(const TnxFieldsDescriptor& fields, int32_t field, const std::byte* record) {
  const TnxFieldType type = fields.FieldDescriptor(field).FieldType();
  if (fields.IsRecordFieldNull(field, record)) return "*** NULL ***";
  if (IsBlobType(type)) return "*** BLOB ***";
  if (type == TnxFieldType::nxtByteArray) return "*** BYTES ***";
  try {
    return TextOf(fields.FieldByIndexAsVariant(record, field));
  } catch (const EnxBaseException&) {
    return "*** EXCEPT ***";
  }
}

std::string TextOfFields(const TnxFieldsDescriptor& fields, Bytes record) {
  std::string text;
  if (record.size() < fields.RecordLength()) return text;
  for (int32_t i = 0; i < fields.FieldCount(); ++i) {
    const TnxFieldDescriptor& field = fields.FieldDescriptor(i);
    text += fmt::format("\n    Field #{} \"{}\" {} [{}]", i, field.Name(),
                        nxFieldTypeName(field.FieldType()), TextOfField(fields, i, record.data()));
  }
  return text;
}

// The layout of bookmarks is drawn in engine/dictionary/key/bookmark.h.
std::string TextOfBookmark(Bytes bookmark) {
  if (bookmark.size() < kBookmarkHeader) return {};
  const auto ref = Load<int64_t>(bookmark, 12);
  const auto position = Load<uint8_t>(bookmark, 8);
  std::string text = fmt::format(
      "\n    bmHash    [{}]\n    bmIndexID [{}]\n    bmPos     [{}]\n    bmKeyValid[{}]"
      "\n    bmDeleted [{}]\n    bmFill1   [{}]\n    bmRefNr   [{} -> {}:{}]\n    bmKeyLen  [{}]",
      Load<int32_t>(bookmark, 0), Load<int32_t>(bookmark, 4),
      position < std::size(kPathPositions) ? kPathPositions[position] : "?",
      TextOf(Load<uint8_t>(bookmark, 9) != 0), TextOf(Load<uint8_t>(bookmark, 10) != 0),
      Load<uint8_t>(bookmark, 11), ref, static_cast<uint32_t>(ref),
      static_cast<uint32_t>(ref >> 32), Load<int32_t>(bookmark, 20));
  // Clients may give more room than the bookmark needs.
  const Bytes room = bookmark.subspan(kBookmarkHeader);
  const Bytes key = room.first(std::min<size_t>(room.size(), Load<uint32_t>(bookmark, 20)));
  if (Load<uint8_t>(bookmark, 9) != 0 && !key.empty()) text += HexDump("\n    bmKey", key);
  return text;
}

// The fields of a body as lines, each behind a line break.
class LogLines final : public Fields {
 public:
  LogLines(const Context& context, TnxExtendableServerObject* target)
      : Fields(context), cursor_(dynamic_cast<TnxAbstractCursor*>(target)) {}

  [[nodiscard]] std::string Lines() const {
    return fmt::format("{}{}", fmt::join(lines_, ""), dumps_);
  }

 private:
  void Add(Label label, std::string_view value) {
    if (!label.empty()) lines_.push_back('\n' + RequestLog::Line(label, value));
  }

  void Integer(Label label, int64_t& value, const NumberKind& kind) override {
    if (!kind.names.empty()) return Add(label, kind.names[static_cast<size_t>(value)]);
    Add(label, kind.is_id ? fmt::format("{:X}", value) : std::to_string(value));
  }
  void Flag(Label label, bool& flag, uint8_t) override { Add(label, TextOf(flag)); }
  void Text(Label label, std::string_view& text) override { Add(label, text); }
  void WideText(Label label, std::string_view& text) override { Add(label, text); }
  void SqlText(Label label, std::string_view& text) override { Add(label, HidePasswords(text)); }
  size_t Length(Label label, size_t length, size_t) override {
    Add(label, std::to_string(length));
    return length;
  }
  void Raw(Bytes&, size_t) override {}
  void Block(Bytes&, size_t) override {}
  void Rest(Bytes&) override {}
  void Nested(FunctionRef<void(TnxStream&)>, FunctionRef<void(TnxStream&)>) override {}

  void Note(Label label, int64_t figure) override { Add(label, std::to_string(figure)); }
  void Note(Label label, std::string_view text) override { Add(label, text); }
  void ShowRecord(Bytes record) override {
    dumps_ += HexDump("\n  Record", record);
    AskCursor([&] {
      dumps_ += TextOfFields(cursor_->Description()->FieldsDescriptor(), record);
      return ErrorCode::kSuccess;
    });
  }
  void ShowBookmark(Bytes bookmark) override {
    dumps_ += HexDump("\n  Bookmark", bookmark) + TextOfBookmark(bookmark);
    AskCursor([&] {
      Variant value;
      const ErrorCode code = cursor_->BookmarkAsVariant(bookmark, value);
      if (code == ErrorCode::kSuccess) dumps_ += fmt::format("\n      Decoded:[{}]", TextOf(value));
      return code;
    });
  }
  // The first line names the request's target, and stays where it is.
  void ShowFirst() override { std::rotate(lines_.begin() + 1, lines_.end() - 1, lines_.end()); }

  void AskCursor(FunctionRef<ErrorCode()> ask) {
    if (cursor_ == nullptr) return;
    (void)SparingCancels(*cursor_->asoSession(),
                         [&] { return cursor_->InSession([&] { return ask(); }); });
  }

  TnxAbstractCursor* const cursor_;
  std::vector<std::string> lines_;
  std::string dumps_;
};

}  // namespace

ErrorCode SparingCancels(TnxAbstractSession& session, FunctionRef<ErrorCode()> work) {
  ErrorCode code = ErrorCode::kUnexpectedException;
  try {
    code = work();
  } catch (...) {
    code = nxConvertException();
  }
  if (code == ErrorCode::kTimeout) session.Failed(/*permanent=*/false);
  return code;
}

std::string RequestLog::Line(std::string_view label, std::string_view value) {
  return fmt::format("  {:<10}[{}]", label, value);
}

std::string RequestLog::ResultLine(ErrorCode code) {
  if (code == ErrorCode::kSuccess) return "-OK-";
  // Keeps the thread's error message, which making an exception would clear.
  const ConvertedException kept = GetLastConvertedException();
  const std::string text = EnxBaseException(code).ProcessedErrorString();
  (void)nxSetMessage(kept.code, kept.message);
  return fmt::format("*ERROR* ${:X} [{}]", static_cast<uint32_t>(code), text);
}

void RequestLog::Write(std::string_view text) const {
  IgnoreFailure([&] { log_->WriteString(text); });
}

void RequestLog::Request(TnxSessionID session, const MessageRef& message,
                         const Fields::Context& context) const {
  if (log_ == nullptr) return;
  LogLines lines(context, target_);
  message.Request(lines);
  std::string text(context.form.name);
  if (context.form.unlogged != Unlogged::kSession)
    text += '\n' + Line("SessionID", fmt::format("{:X}", session));
  Write(text + lines.Lines());
}

void RequestLog::InAdvance(std::string_view name) const {
  if (log_ != nullptr) Write(fmt::format("{} (multipart)", name));
}

void RequestLog::Result(ErrorCode code, const MessageRef& message,
                        const Fields::Context& context) const {
  if (log_ == nullptr || context.form.unlogged == Unlogged::kResult) return;
  std::string text = ResultLine(code);
  if (code == ErrorCode::kSuccess) {
    LogLines lines(context, target_);
    message.Reply(lines);
    text += lines.Lines();
  }
  Write(text);
}

}  // namespace nx::message
