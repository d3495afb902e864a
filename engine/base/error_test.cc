/*
 * Checks how error codes turn into text and how an EnxBaseException composes, stores and hands out
 * its message. Whole strings are compared, so a change in wording, brackets or line ends shows up
 * here. A message set with nxSetMessage waits for the next exception that is constructed, so the
 * order of statements matters in the test that sets them.
 */
#include "engine/base/error.h"

#include <gtest/gtest.h>

namespace nx {
namespace {

using std::string_literals::operator""s;

TEST(ErrorCodeTest, KnownCodesHaveTheirTextAndOthersTheFallback) {
  EXPECT_EQ(nxErrorCodeToMessage(ErrorCode::kTableDoesNotExist), "Table does not exist.");
  EXPECT_EQ(nxErrorCodeToMessage(ErrorCode::kSystemReentered),
            "System has been illegally re-entered.");
  EXPECT_EQ(nxErrorCodeToMessage(ErrorCode::kUnknownMessage), "Message is unrecognized.");
  // 8704 and 8707 are unused values among the navigation codes, and 70000 is past the last code. 0
  // and 15520 do have names, kSuccess and kNoErrorCode, yet they get the fallback too.
  for (const uint32_t unknown : {0u, 8704u, 8707u, 15520u, 70000u}) {
    EXPECT_EQ(nxErrorCodeToMessage(ErrorCode{unknown}),
              "Unknown (server exception object has unknown error code)");
  }
}

TEST(ExceptionTest, MessageIsComposedFromTextAndCode) {
  // The bracket at the end gives the code in hexadecimal and decimal: 10024 is 0x2728, hence
  // [$2728/10024]. Percent signs and braces in a text are no placeholders. A lone \n becomes \r\n,
  // and a line that holds one space is emptied.
  const struct {
    EnxBaseException exception;
    std::string what;
  } cases[] = {
      {EnxBaseException(ErrorCode::kTableDoesNotExist),
       "VuzovIZ: Table does not exist. [$2728/10024]"},
      {EnxBaseException("no code"), "VuzovIZ: no code [no error code]"},
      // The standard message takes the mark's place and gets the period that it lacks.
      {EnxBaseException(ErrorCode::kCannotOpenFile, "Sorry: <[!ţOrgţ!> Really."),
       "VuzovIZ: Sorry: Cannot open file. Really. [$2708/9992]"},
      {EnxBaseException(ErrorCode::kInvalidFilter, "<[!ţOrgţ!>"),
       "VuzovIZ: Invalid Filter. [$2743/10051]"},
      {EnxBaseException(ErrorCode{1}, "A\nB\r\n \r\n"), "VuzovIZ: A\r\nB\r\n\r\n [$1/1]"},
      {EnxBaseException(ErrorCode{1}, "%s {} stay"), "VuzovIZ: %s {} stay [$1/1]"},
  };
  for (const auto& c : cases) EXPECT_EQ(c.exception.what(), c.what);
}

TEST(ExceptionTest, StoredMessageServesTheNextExceptionOfItsCodeOnce) {
  EXPECT_EQ(nxSetMessage(ErrorCode::kTableDoesNotExist, "gone"), ErrorCode::kTableDoesNotExist);
  // The first exception takes the stored text away, so the second one of the same code finds
  // nothing.
  EXPECT_EQ(EnxBaseException(ErrorCode::kTableDoesNotExist).ErrorString(), "gone");
  EXPECT_EQ(EnxBaseException(ErrorCode::kTableDoesNotExist).ErrorString(), "");

  (void)nxSetMessage(ErrorCode::kTableFull, "handed on");
  // GetLastConvertedException hands out the waiting message, so an exception of a different code
  // can carry it.
  EXPECT_EQ(
      EnxBaseException(ErrorCode::kTableOpen, GetLastConvertedException().message).ErrorString(),
      "handed on");

  (void)nxSetMessage(ErrorCode::kTableDoesNotExist, "dropped by an exception of another code");
  // An exception of another code discards the waiting message, and afterwards even the matching
  // code gets an empty one.
  EXPECT_EQ(EnxBaseException(ErrorCode::kTableExists).ErrorString(), "");
  EXPECT_EQ(EnxBaseException(ErrorCode::kTableDoesNotExist).ErrorString(), "");
}

TEST(ExceptionTest, CustomInfosTravelInTheText) {
  // The second OSError replaces the first. The last info has no closing mark, so all that follows
  // its "=" becomes its value.
  const EnxBaseException e(ErrorCode::kReadFailure, "T" + nxMakeCustomInfo("OSError", "4") + "U" +
                                                        nxMakeCustomInfo("OSError", "5") +
                                                        "<[--!ţNoEnd=rest");
  EXPECT_EQ(e.ErrorString(), "TU");
  EXPECT_EQ(e.OSError(), 5u);
  EXPECT_EQ(e.Infos(), (EnxBaseException::CustomInfos{{"OSError", "5"}, {"NoEnd", "rest"}}));
}

TEST(ExceptionTest, KeepsOnlySoManyCustomInfos) {
  std::string text;
  for (int i = 0; i < 1000; ++i) text += nxMakeCustomInfo(std::to_string(i), "1");
  // The encoded data comes after 1000 other infos, of which 64 are kept, and it must still be
  // found.
  const EnxBaseException e(text + nxMakeCustomInfo("$ExceptionData$", "data"));
  EXPECT_EQ(e.Infos().size(), 64u);
  EXPECT_EQ(e.EncodedData(), "data");
}

TEST(ExceptionTest, OsErrorsNameTheirActionAndNumber) {
  const auto e = nxCreateOSErrorException(ENOSPC, "writing", ErrorCode::kWriteFailure);
  EXPECT_EQ(e.Code(), ErrorCode::kWriteFailure);
  EXPECT_EQ(e.OSError(), static_cast<uint32_t>(ENOSPC));
  EXPECT_EQ(e.ErrorString(),
            "Operating system error in writing: No space left on device ($1C/28)"s);
  // An exception can't report success, so kOsError takes the place of kSuccess.
  EXPECT_EQ(nxCreateOSErrorException(EIO, "sending", ErrorCode::kSuccess).Code(),
            ErrorCode::kOsError);
}

}  // namespace
}  // namespace nx
