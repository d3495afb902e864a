/*
 * Checks the bytes in which filter descriptors travel, against literals spelled out by hand.
 * Written takes a descriptor through WriteToStream into memory, and Read takes bytes back through
 * CreateFromStream, so an error made alike in both directions still shows. The suite registers the
 * dictionary classes first, because reading finds a class by the name at the head of the stream.
 */
#include "engine/dictionary/filter/filter_descriptor.h"

#include <gtest/gtest.h>

#include "engine/dictionary/register_classes.h"

namespace nx {
namespace {

using std::string_literals::operator""s;

class FilterDescriptorTest : public testing::Test {
 protected:
  static void SetUpTestSuite() { RegisterDictionaryClasses(); }

  static std::string Written(const TnxBaseFilterDescriptor& filter, int32_t client_version) {
    TnxMemoryStream stream;
    filter.WriteToStream(stream, client_version);
    return {reinterpret_cast<const char*>(stream.Memory().data()), stream.Memory().size()};
  }

  static std::unique_ptr<TnxBaseFilterDescriptor> Read(const std::string& bytes) {
    TnxMemoryStream stream;
    stream.Write(std::as_bytes(std::span(bytes)));
    stream.Seek(0, TnxStream::Origin::kStart);
    return TnxBaseFilterDescriptor::CreateFromStream(stream);
  }

  // Bytes that are accepted count as kSuccess, so a missing refusal shows up as a wrong code in
  // the comparison.
  static ErrorCode ReadError(const std::string& bytes) {
    try {
      Read(bytes);
      return ErrorCode::kSuccess;
    } catch (const EnxBaseException& e) {
      return e.Code();
    }
  }
};

// One byte with the length leads the name: 0x23 is 35 characters, and 0x16 below is 22.
const std::string kExpression = "\x23TnxSimpleExpressionFilterDescriptor";
const std::string kSql = "\x16TnxSqlFilterDescriptor";

// The name is followed by a form byte, a 16-bit length and the expression. Form 3 adds the text
// with its count of UTF-16 units, form 4 also the code page: \xE2\4\0\0 is 0x04E2, or 1250.
TEST_F(FilterDescriptorTest, ExpressionsAreWrittenAsTheirReaderKnowsThem) {
  const std::vector<std::byte> image = {std::byte{7}, std::byte{8}};
  const struct {
    int32_t code_page;
    std::string text;
    int32_t client;
    std::string payload;
  } cases[] = {
      {-1, "", 31100, "\1\2\0\7\x8"s},
      {1250, "", 30001, "\1\2\0\7\x8"s},
      {-1, "až", 31100, "\3\2\0\7\x8\2\0a\0\x7E\1"s},
      {1250, "a", 30002, "\4\2\0\7\x8\1\0a\0\xE2\4\0\0"s},
  };
  for (const auto& c : cases) {
    const TnxSimpleExpressionFilterDescriptor filter(image, c.code_page, c.text);
    EXPECT_EQ(Written(filter, c.client), kExpression + c.payload);
    const auto copy = Read(kExpression + c.payload);
    const auto& read = dynamic_cast<const TnxSimpleExpressionFilterDescriptor&>(*copy);
    EXPECT_TRUE(std::ranges::equal(read.Expression(), image));
    EXPECT_EQ(read.FilterText(), c.text);
    // Client 30001 gets form 1, which has no place for the code page, so 1250 comes back as -1.
    EXPECT_EQ(read.CodePage(), c.client > 30001 ? c.code_page : -1);
  }
}

TEST_F(FilterDescriptorTest, SqlIsReadInBothForms) {
  EXPECT_EQ(Written(TnxSqlFilterDescriptor("a=1"), 31100), kSql + "\2\3\0\0\0a\0=\0\x31\0"s);
  // Form 1 has one byte for a character, form 2 two, but both count 3 here. The digit is spelled
  // \x31 because \0 and 1 together would be one octal escape.
  for (const std::string& payload : {"\1\3\0\0\0a=1"s, "\2\3\0\0\0a\0=\0\x31\0"s}) {
    const auto filter = Read(kSql + payload);
    EXPECT_EQ(dynamic_cast<const TnxSqlFilterDescriptor&>(*filter).Expression(), "a=1");
  }
  EXPECT_NE(Read("\xCTnxSqlFilter\1\0\0\0\0"s), nullptr);  // the name may lack its ending
}

// Several lengths promise more than follows, such as 22 characters where 3 stand, or a count of
// 0x7FFFFFFF. A name cut short gives another error than a content cut short.
TEST_F(FilterDescriptorTest, DamagedStreamsAreRefused) {
  const struct {
    std::string bytes;
    ErrorCode error;
  } cases[] = {
      {"", ErrorCode::kInvalidParameter},
      {"\x16Tnx", ErrorCode::kInvalidParameter},
      {"\x9TnxFilter", ErrorCode::kNotSupported},
      {"\x16TnxFilterDescriptorHub", ErrorCode::kNotSupported},
      {kExpression, ErrorCode::kIncompatibleStream},
      {kExpression + "\0\0\0"s, ErrorCode::kIncompatibleStream},
      {kExpression + "\5\0\0\0\0\0\0\0\0"s, ErrorCode::kIncompatibleStream},
      {kExpression + "\1\2\0\7"s, ErrorCode::kIncompatibleStream},
      {kExpression + "\3\0\0\1\0a"s, ErrorCode::kIncompatibleStream},
      {kSql + "\3\0\0\0\0"s, ErrorCode::kIncompatibleStream},
      {kSql + "\2\xFF\xFF\xFF\x7F"s, ErrorCode::kIncompatibleStream},
      {kSql + "\2\xFF\xFF\xFF\xFF"s, ErrorCode::kIncompatibleStream},
  };
  for (const auto& c : cases) EXPECT_EQ(ReadError(c.bytes), c.error) << c.bytes;
}

TEST_F(FilterDescriptorTest, SomeFiltersDoNotTravel) {
  EXPECT_THROW(Written(TnxFilterDescriptorHub(), 31100), EnxBaseException);
}

}  // namespace
}  // namespace nx
