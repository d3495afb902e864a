#pragma once

#include <cstdint>
#include <exception>
#include <memory>
#include <string>
#include <string_view>
#include <system_error>
#include <utility>
#include <vector>

#include "engine/base/error_code.h"

namespace nx {

// The engine's exception: an error code with a message, and whatever describes the failure closer.
//
// Thrown inside the engine; at its interface nxConvertException turns it back into a code and a
// text (error_conversion.h). A text may carry two kinds of markers, so that it survives the way to
// a client and back: kStandardMessageMark stands for the standard message of the code, and
// nxMakeCustomInfo wraps a named value. Text that a user wrote may be an argument of a message,
// never its format: messages are composed with fmt::format before they come here.
//
// Copying is cheap and never throws. Descendants add no state, only their type.
class EnxBaseException : public std::exception {
 public:
  using CustomInfos = std::vector<std::pair<std::string, std::string>>;

  // The standard message of the code, unless this thread has just left another text for the same
  // code with nxSetMessage.
  explicit EnxBaseException(ErrorCode code);
  EnxBaseException(ErrorCode code, std::string_view message);
  // An error without a code.
  explicit EnxBaseException(std::string_view message);

  // The whole message in UTF-8, such as "VuzovIZ: Table does not exist. [$2728/10024]".
  const char* what() const noexcept override;

  [[nodiscard]] ErrorCode Code() const noexcept;
  // The text that was given, without its markers; empty when the standard message is used.
  [[nodiscard]] const std::string& ErrorString() const noexcept;
  // The text with the standard message in its place.
  [[nodiscard]] std::string ProcessedErrorString() const;
  // A text was given, even if it was empty.
  [[nodiscard]] bool ExtendedMsg() const noexcept;
  // The operating system's error number, 0 when none was involved.
  [[nodiscard]] uint32_t OSError() const noexcept;
  // Named values that travelled in the text, in the order of their first appearance, and no more
  // than 64 of them. The data aren't among them.
  [[nodiscard]] const CustomInfos& Infos() const noexcept;
  // What nxExceptionData reads; empty when there is none.
  [[nodiscard]] const std::string& EncodedData() const noexcept;

 protected:
  // For descendants whose messages begin with more than the engine's name: the message becomes
  // "VuzovIZ: " + origin + ": " + text.
  struct Origin {
    std::string text;
  };
  EnxBaseException(const Origin& origin, ErrorCode code, std::string_view message);
  EnxBaseException(const Origin& origin, ErrorCode code);
  EnxBaseException(const Origin& origin, std::string_view message);

  // For PlatformError: the message is this text and nothing else.
  struct Bare {
    std::string_view text;
  };
  explicit EnxBaseException(Bare message);

 private:
  struct Details;
  std::shared_ptr<const Details> details_;
};

// A failure of the plain tools below the engine, which know no codes: a malformed message, a text
// that is no number or no date. Clients get kUnexpectedException with the name of its class, and
// what() is the bare message.
class PlatformError : public EnxBaseException {
 public:
  explicit PlatformError(std::string_view message) : EnxBaseException(Bare{message}) {}
};

// A value or a text can't become what was asked for.
class EConvertError : public PlatformError {
 public:
  using PlatformError::PlatformError;
};

// The thread's operation was called off, has run out of time or of memory. Whoever takes errors for
// an answer passes such a one on.
inline bool StopsOperation(const EnxBaseException& error) {
  return error.Code() == ErrorCode::kTimeout || error.Code() == ErrorCode::kOutOfMemory;
}

// Ends an operation quietly: handlers pass it on and report nothing.
class SilentAbort : public std::exception {
 public:
  const char* what() const noexcept override { return "Operation aborted"; }
};

// Runs a step and ignores its exceptions. For steps whose failure can't be handled, such as logging
// another failure.
template <typename Step>
void IgnoreFailure(Step step) noexcept {
  try {
    step();
  } catch (...) {
  }
}

inline constexpr std::string_view kStandardMessageMark = "<[!ţOrgţ!>";

// A named value to be carried inside a message text.
std::string nxMakeCustomInfo(std::string_view name, std::string_view value);

// For quoting what a user wrote in a message: a blank inside what would open a marker makes it
// plain text.
std::string BreakMarks(std::string_view text);

// Leaves a text for the next exception that this thread raises for the code; returns the code, so
// that an operation that reports by code can write: return nxSetMessage(code, text).
ErrorCode nxSetMessage(ErrorCode code, std::string message);
// The code and the message that this thread has set last, with nxSetMessage or nxConvertException.
// The message is empty if an exception was made in the meantime.
struct ConvertedException {
  ErrorCode code = ErrorCode::kSuccess;
  std::string message;
};
const ConvertedException& GetLastConvertedException();

// Throws EnxBaseException for every code but success.
void nxCheckErrorCode(ErrorCode code);

// The exception for a failed call of the operating system. `error` is the errno that the caller
// read right after the call; `action` says what was being done. Without a code it is kOsError.
template <typename Exception = EnxBaseException>
Exception nxCreateOSErrorException(int error, std::string_view action,
                                   ErrorCode code = ErrorCode::kOsError);
[[noreturn]] void nxRaiseLastOSError(int error, std::string_view action,
                                     ErrorCode code = ErrorCode::kOsError);
// For calls on a connection. An error ends the operation as above, or quietly, with SilentAbort,
// while the connection is being cut by this side.
void nxCheckOSResult(bool disconnecting, int error, std::string_view action,
                     ErrorCode code = ErrorCode::kOsError);

namespace internal {
std::string OsErrorText(int error, std::string_view action);
}

template <typename Exception>
Exception nxCreateOSErrorException(int error, std::string_view action, ErrorCode code) {
  return Exception(code == ErrorCode::kSuccess ? ErrorCode::kOsError : code,
                   internal::OsErrorText(error, action));
}

}  // namespace nx
