#include "engine/base/error.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <optional>

#include "engine/base/function_ref.h"
#include "engine/base/text.h"

namespace nx {
namespace {

constexpr std::string_view kInfoOpen = "<[--!ţ";
constexpr std::string_view kInfoClose = "ţ!--]>";

constexpr std::string_view kExceptionData = "$ExceptionData$";

thread_local ConvertedException last_message;

// The most named values that are read from one text. The text may come from anybody, and each name
// is compared with all before it.
constexpr size_t kMostInfos = 64;

// Takes the named values out of a text and hands them to `found`. An opening mark without its
// closing one swallows the rest.
std::string ExtractCustomInfos(
    std::string_view text, FunctionRef<void(std::string_view name, std::string_view value)> found) {
  std::string rest;
  for (size_t open; (open = text.find(kInfoOpen)) != text.npos;) {
    rest += text.substr(0, open);
    text.remove_prefix(open + kInfoOpen.size());
    const size_t close = text.find(kInfoClose);
    const std::string_view info = text.substr(0, close);
    const size_t equals = info.find('=');
    if (equals != info.npos && equals > 0 && equals + 1 < info.size())
      found(info.substr(0, equals), info.substr(equals + 1));
    text.remove_prefix(close == text.npos ? text.size() : close + kInfoClose.size());
  }
  return rest.append(text);
}

// 0 for a text that isn't a number.
uint32_t ToNumber(std::string_view text) {
  uint32_t number = 0;
  const char* const end = text.data() + text.size();
  const auto [stop, error] = std::from_chars(text.data(), end, number);
  return error == std::errc() && stop == end ? number : 0;
}

std::string Process(std::string_view error_string, ErrorCode code) {
  const std::string_view text = Trim(error_string);
  const size_t mark = text.find(kStandardMessageMark);
  if (!text.empty() && mark == text.npos) return std::string(text);
  std::string result(text.substr(0, text.empty() ? 0 : mark));
  result += nxErrorCodeToMessage(code);
  if (mark != text.npos) {
    if (result.size() > 1 && result.back() != '.') result += '.';
    result += text.substr(mark + kStandardMessageMark.size());
  }
  return result;
}

// A single line stays as it is. Several lines each end with CR LF, and an empty line follows.
std::string TrimMessageLines(std::string_view text) {
  std::vector<std::string_view> lines;
  while (!text.empty()) {
    const size_t end = text.find_first_of("\r\n");
    lines.push_back(text.substr(0, end));
    if (end == text.npos) break;
    text.remove_prefix(text.substr(end).starts_with("\r\n") ? end + 2 : end + 1);
  }
  while (!lines.empty() && Trim(lines.back()).empty()) lines.pop_back();
  if (lines.empty()) return {};
  if (lines.size() == 1) {
    const size_t last = lines[0].find_last_not_of(" \t");
    return std::string(lines[0].substr(0, last + 1));
  }
  std::string result;
  for (const std::string_view line : lines) result.append(line).append("\r\n");
  return result.append("\r\n");
}

std::string CodeText(std::optional<ErrorCode> code) {
  return code ? fmt::format("${0:X}/{0}", static_cast<uint32_t>(*code)) : "no error code";
}

std::optional<std::string_view> TextLeftFor(ErrorCode code) {
  if (last_message.code != code || last_message.message.empty()) return std::nullopt;
  return last_message.message;
}

}  // namespace

struct EnxBaseException::Details {
  // Each new exception clears the thread's error message. `text` may be a part of that message, so
  // it is copied first.
  Details(std::string_view origin, std::optional<ErrorCode> given_code,
          std::optional<std::string_view> text)
      : code(given_code.value_or(ErrorCode::kSuccess)), extended(text.has_value()) {
    error_string = ExtractCustomInfos(
        text.value_or(""),
        [this](std::string_view name, std::string_view value) { SetInfo(name, value); });
    what = fmt::format("VuzovIZ: {}{}{} [{}]", origin, origin.empty() ? "" : ": ",
                       TrimMessageLines(Process(error_string, code)), CodeText(given_code));
    last_message.message.clear();
  }
  explicit Details(Bare message) : extended(true), error_string(message.text), what(message.text) {}

  void SetInfo(std::string_view name, std::string_view value);

  ErrorCode code = ErrorCode::kSuccess;
  bool extended;
  uint32_t os_error = 0;
  std::string error_string;
  CustomInfos infos;
  std::string data;
  std::string what;
};

void EnxBaseException::Details::SetInfo(std::string_view name, std::string_view value) {
  if (EqualIgnoringAsciiCase(name, kExceptionData)) {
    data = value;
    return;
  }
  if (EqualIgnoringAsciiCase(name, "OSError")) os_error = ToNumber(value);
  const auto known = std::ranges::find_if(
      infos, [&](const auto& info) { return EqualIgnoringAsciiCase(info.first, name); });
  if (known != infos.end()) {
    known->second = value;
  } else if (infos.size() < kMostInfos) {
    infos.emplace_back(name, value);
  }
}

EnxBaseException::EnxBaseException(ErrorCode code) : EnxBaseException(Origin(), code) {}
EnxBaseException::EnxBaseException(ErrorCode code, std::string_view message)
    : EnxBaseException(Origin(), code, message) {}
EnxBaseException::EnxBaseException(std::string_view message)
    : EnxBaseException(Origin(), message) {}

EnxBaseException::EnxBaseException(const Origin& origin, ErrorCode code)
    : details_(std::make_shared<Details>(origin.text, code, TextLeftFor(code))) {}
EnxBaseException::EnxBaseException(const Origin& origin, ErrorCode code, std::string_view message)
    : details_(std::make_shared<Details>(origin.text, code, message)) {}
EnxBaseException::EnxBaseException(const Origin& origin, std::string_view message)
    : details_(std::make_shared<Details>(origin.text, std::nullopt, message)) {}
EnxBaseException::EnxBaseException(Bare message) : details_(std::make_shared<Details>(message)) {}

const char* EnxBaseException::what() const noexcept { return details_->what.c_str(); }
ErrorCode EnxBaseException::Code() const noexcept { return details_->code; }
const std::string& EnxBaseException::ErrorString() const noexcept { return details_->error_string; }
std::string EnxBaseException::ProcessedErrorString() const {
  return Process(details_->error_string, details_->code);
}
bool EnxBaseException::ExtendedMsg() const noexcept { return details_->extended; }
uint32_t EnxBaseException::OSError() const noexcept { return details_->os_error; }
const EnxBaseException::CustomInfos& EnxBaseException::Infos() const noexcept {
  return details_->infos;
}
const std::string& EnxBaseException::EncodedData() const noexcept { return details_->data; }

std::string nxMakeCustomInfo(std::string_view name, std::string_view value) {
  return fmt::format("{}{}={}{}", kInfoOpen, name, value, kInfoClose);
}

std::string BreakMarks(std::string_view text) {
  std::string plain;
  for (; !text.empty(); text.remove_prefix(1)) {
    plain += text.front();
    if (text.starts_with(kInfoOpen) || text.starts_with(kStandardMessageMark)) plain += ' ';
  }
  return plain;
}

ErrorCode nxSetMessage(ErrorCode code, std::string message) {
  last_message = {code, std::move(message)};
  return code;
}

const ConvertedException& GetLastConvertedException() { return last_message; }

void nxCheckErrorCode(ErrorCode code) {
  if (code != ErrorCode::kSuccess) throw EnxBaseException(code);
}

void nxCheckOSResult(bool disconnecting, int error, std::string_view action, ErrorCode code) {
  if (!disconnecting) nxRaiseLastOSError(error, action, code);
  if (error != 0) throw SilentAbort();
}

void nxRaiseLastOSError(int error, std::string_view action, ErrorCode code) {
  throw nxCreateOSErrorException(error, action, code);
}

std::string internal::OsErrorText(int error, std::string_view action) {
  const std::string plain_action =
      ExtractCustomInfos(action, [](std::string_view, std::string_view) {});
  std::string text;
  if (error != 0) {
    text = plain_action.empty() ? "Operating system error" : "Operating system error in ";
    text += fmt::format("{}: {} (${:X}/{})", plain_action, std::generic_category().message(error),
                        error, error);
  } else {
    text = plain_action.empty()
               ? "A call to an OS function failed."
               : fmt::format("A call to an OS function failed in {}", plain_action);
  }
  text += nxMakeCustomInfo("OSError", std::to_string(error));
  if (!plain_action.empty()) text += nxMakeCustomInfo("Action", plain_action);
  return text;
}

}  // namespace nx
