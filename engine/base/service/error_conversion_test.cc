#include "engine/base/service/error_conversion.h"

#include <gtest/gtest.h>

#include <stdexcept>

#include "engine/base/error_testing.h"
#include "engine/base/service/log.h"
#include "engine/base/stream/base64.h"
#include "engine/base/stream/exception_data.h"

namespace nx {
namespace {

using std::string_literals::operator""s;

template <typename Exception>
ErrorCode Convert(const Exception& exception, const InxExceptionData* source = nullptr,
                  TnxBaseLog* log = nullptr) {
  try {
    throw exception;
  } catch (...) {
    return nxConvertException(source, log);
  }
}

struct Table final : InxExceptionData {
  void FillExceptionData(InxExceptionDataContainer& data) const override {
    data.AddString("Name", "Žáci");
    data.AddInteger("Records", 5);
    InxExceptionDataContainer& key = data.AddContainer("Key");
    key.AddVariant("Surname", Variant(u"O'Neil"));
    key.AddVariant("Missing", Variant::Null());
    key.AddBoolean("Valid", true);
    key.AddFloat("Weight", 0.5);
    data.AddObject("Lines", std::vector<std::string>{"x=1", "y", "=z"});
    data.AddString("Text", "two\r\nlines");
  }
};

constexpr std::string_view kDump =
    "ExceptionData:\r\n"
    "  Name: Žáci\r\n"
    "  Records: 5\r\n"
    "  Key:\r\n"
    "    Surname: 'O''Neil'\r\n"
    "    Missing: NULL\r\n"
    "    Valid: True\r\n"
    "    Weight: 0.5\r\n"
    "  Lines:\r\n"
    "    x: 1\r\n"
    "    [1]: y\r\n"
    "    [2]: z\r\n"
    "  Text:\r\n"
    "    two\r\n"
    "    lines\r\n";

TEST(ErrorConversionTest, EveryExceptionHasACode) {
  EXPECT_EQ(Convert(std::bad_alloc()), ErrorCode::kOutOfMemory);
  EXPECT_EQ(GetLastConvertedException().message, "");
  EXPECT_EQ(Convert(EnxBaseException("no code")), ErrorCode::kNoErrorCode);
  EXPECT_EQ(Convert(EnxBaseException(ErrorCode::kTableFull)), ErrorCode::kTableFull);
  EXPECT_EQ(GetLastConvertedException().message, "");  // the receiver has the standard one

  EXPECT_EQ(Convert(std::system_error(EACCES, std::generic_category())), ErrorCode::kOsError);
  EXPECT_EQ(EnxBaseException(ErrorCode::kOsError).OSError(), static_cast<uint32_t>(EACCES));
  EXPECT_EQ(Convert(std::runtime_error("oops")), ErrorCode::kUnexpectedException);
  const EnxBaseException unexpected(ErrorCode::kUnexpectedException);
  EXPECT_EQ(unexpected.ErrorString(),
            "Unexpected exception object raised: [std::runtime_error] oops");
  EXPECT_EQ(unexpected.Infos()[1], std::pair("Exception.Message"s, "oops"s));
  EXPECT_EQ(Convert(5), ErrorCode::kUnexpectedException);
  EXPECT_EQ(Convert(EConvertError("no date")), ErrorCode::kUnexpectedException);
  EXPECT_EQ(EnxBaseException(ErrorCode::kUnexpectedException).ErrorString(),
            "Unexpected exception object raised: [EConvertError] no date");
}

TEST(ErrorConversionTest, TextAndDataReachTheOtherSide) {
  struct : TnxBaseLog {
    void Write(std::string_view text, Bytes, const TnxLogInfo& info) override {
      lines = text;
      last = info.number;
    }
    std::string lines;
    uint32_t last = 0;
  } log;
  const Table table;
  const EnxBaseException raised(ErrorCode::kKeyViolation,
                                "Sorry" + nxMakeCustomInfo("Index", "Main"));
  const ErrorCode code = Convert(raised, &table, &log);
  EXPECT_EQ(log.last, 9729u);
  EXPECT_EQ(log.lines, "Exception Cvt: VuzovIZ: Sorry [$2601/9729]\r\n" + std::string(kDump));

  const std::string sent = GetLastConvertedException().message;
  const EnxBaseException received(code, sent);
  EXPECT_STREQ(received.what(), raised.what());
  EXPECT_EQ(received.Infos(), raised.Infos());
  ASSERT_NE(nxExceptionData(received), nullptr);
  EXPECT_EQ(nxExceptionData(received)->ToString(), kDump);

  (void)Convert(EnxBaseException(ErrorCode::kKeyViolation), &table);
  EXPECT_STREQ(EnxBaseException(code).what(), "VuzovIZ: Key violation. [$2601/9729]");
}

TEST(ErrorConversionTest, TheLogTellsOnceForWhichWorkSomethingFailed) {
  struct : TnxBaseLog {
    void Write(std::string_view text, Bytes, const TnxLogInfo&) override { lines += text; }
    std::string lines;
  } log;
  struct Statement final : InxExceptionData {
    void FillExceptionData(InxExceptionDataContainer& data) const override {
      data.AddString("Source", "INSERT");
    }
  } statement;
  const Table table;
  const EnxBaseException refused(ErrorCode::kKeyViolation, "Sorry");
  {
    const LoggedWork logged(statement);
    (void)Convert(refused, &table, &log);
    (void)Convert(refused, &statement, &log);
  }
  (void)Convert(refused, nullptr, &log);
  const std::string line = "Exception Cvt: VuzovIZ: Sorry [$2601/9729]";
  EXPECT_EQ(log.lines,
            line + "\r\n" + std::string(kDump) + "  Work:\r\n    Source: INSERT\r\n" + line);
}

TEST(ErrorConversionTest, FailingDataOrLogDontHideTheError) {
  const EnxBaseException damaged(ErrorCode::kTableFull,
                                 "Full" + nxMakeCustomInfo("$ExceptionData$", "%%%"));
  EXPECT_EQ(damaged.ErrorString(), "Full");
  EXPECT_EQ(nxExceptionData(damaged), nullptr);

  struct Failing final : InxExceptionData {
    void FillExceptionData(InxExceptionDataContainer&) const override {
      throw std::runtime_error("gone");
    }
  } source;
  struct : TnxBaseLog {
    void Write(std::string_view, Bytes, const TnxLogInfo&) override {
      throw EnxBaseException("disk full");
    }
  } log;
  EXPECT_EQ(Convert(EnxBaseException(ErrorCode::kTableFull, "Full"), &source, &log),
            ErrorCode::kTableFull);
  EXPECT_EQ(GetLastConvertedException().message, "Full");
}

TEST(ExceptionDataTest, HasGivenBytes) {
  InxExceptionDataContainer data("D");
  data.AddString("A", "x");
  data.AddInteger("B", 5);
  const std::string text = data.SaveToString(31100);
  const std::string bytes =
      "\x07\x03"
      "EDV\x03\x7C\x79\x02\x05\x06\x01"
      "D\x01\x02\x00\x06\x01"
      "A\x06\x01x\x02\x01"
      "\x06\x01"
      "B\x02\x05\x00"s;
  EXPECT_EQ(text, StrToBase64(std::as_bytes(std::span(bytes))));
  EXPECT_EQ(nxExceptionDataFromString(text)->ToString(), "D:\r\n  A: x\r\n  B: 5\r\n");
}

TEST(ExceptionDataTest, RefusesWhatIsNone) {
  const auto read = [](const std::string& bytes) {
    return CodeOf(
        [&] { (void)nxExceptionDataFromString(StrToBase64(std::as_bytes(std::span(bytes)))); });
  };
  EXPECT_EQ(read("\x07\x03"
                 "XXX\x02\x01\x02\x05"s),
            ErrorCode::kIncompatibleStream);
  EXPECT_EQ(read("\x07\x03"
                 "EDV\x02\x01\x02\x00\x06\x01\x61\x06\x01\x61"s),
            ErrorCode::kIncompatibleStream);
  EXPECT_EQ(read("\x07\x03"
                 "EDV\x02\x01\x02\x05\x06\x01\x61\x01\x02\x06\x06\x00"s),
            ErrorCode::kIncompatibleStream);
  std::string deep =
      "\x07\x03"
      "EDV\x02\x01"s;
  for (int i = 0; i < 100'000; ++i) deep += "\x02\x05\x06\x01\x61\x01"s;
  EXPECT_EQ(read(deep), ErrorCode::kIncompatibleStream);
  EXPECT_THROW(nxExceptionDataFromString("abc"), EnxBaseException);
}

}  // namespace
}  // namespace nx
