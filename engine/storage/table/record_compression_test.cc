/*
 * Checks the compressed form of records byte by byte, in both directions, on one small layout. The
 * fixture turns strings into records and back, so that each case can spell out all bytes, gaps and
 * null flags included. Besides plain round trips, the cases cover texts without an end inside
 * their field and sources that stop early.
 */
#include "engine/storage/table/record_compression.h"

#include <gmock/gmock.h>

namespace nx {
namespace {

using std::string_literals::operator""s;

std::byte* Data(std::string& text) { return reinterpret_cast<std::byte*>(text.data()); }

// A record of four fields and its null flags, written as one string.
class RecordCompressionTest : public testing::Test {
 protected:
  // The fields lie at 0, 5, 7 and 11 and end at 17; the flags are in byte 20, with masks 1, 2, 4
  // and 8 in field order.
  RecordCompressionTest() {
    const struct {
      TnxFieldType type;
      uint32_t length;
    } fields[] = {{TnxFieldType::nxtShortString, 5},
                  {TnxFieldType::nxtWord16, 2},
                  {TnxFieldType::nxtNullString, 4},
                  {TnxFieldType::nxtWideString, 6}};
    uint32_t offset = 0;
    for (const auto& [type, length] : fields) {
      FieldSlot field;
      field.shape.type = type;
      field.shape.length = length;
      field.offset = offset;
      field.null_byte = 20;
      field.null_mask = static_cast<uint8_t>(1 << layout_.fields.size());
      layout_.fields.push_back(field);
      offset += length;
    }
    layout_.null_flags = 20;
    layout_.record_length = 24;
  }

  std::string Compress(std::string record) const {
    std::string target(layout_.record_length, '?');
    const uint32_t size = CompressRecord(layout_, Data(record), Data(target));
    EXPECT_LE(size, layout_.record_length);
    return target.substr(0, size);
  }

  std::string Decompress(const std::string& source, bool complete = true) const {
    // The filling shows up in the result if decompression leaves a byte unset, even one between
    // the fields.
    std::string record(layout_.record_length, '?');
    EXPECT_EQ(DecompressRecord(layout_, std::as_bytes(std::span(source)), Data(record)), complete);
    return record;
  }

  RecordLayout layout_;
};

// In the last case flags of 5 make the first and third fields null, so the number follows at once,
// and the empty wide text still takes its zero character.
TEST_F(RecordCompressionTest, KeepsOnlyWhatFieldsSay) {
  const struct {
    std::string record;
    std::string compressed;
  } cases[] = {
      {"\2ab\0\0\1\2x\0\0\0z\0\0\0\0\0\0\0\0\0\0\0\0"s, "\0\2ab\1\2x\0z\0\0\0"s},
      {"\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\xF\0\0\0"s, "\xF"s},
      {"\0\0\0\0\0\1\2\0\0\0\0\0\0\0\0\0\0\0\0\0\5\0\0\0"s, "\5\1\2\0\0"s},
  };
  for (const auto& [record, compressed] : cases) {
    EXPECT_EQ(Compress(record), compressed);
    EXPECT_EQ(Decompress(compressed), record);
  }
}

TEST_F(RecordCompressionTest, CutsTextsThatRunPastTheirField) {
  // The literal is split after \xFF because the letters a to d would count as further hex digits.
  const std::string compressed = Compress(
      "\xFF"
      "abcd\1\2wxyza\0b\0c\0\0\0\0\0\0\0\0"s);
  EXPECT_EQ(compressed, "\0\4abcd\1\2wxy\0a\0b\0\0\0"s);
}

// The first source has one byte of a two-byte number: that field and the two behind it become
// null, which gives flags of 2 + 4 + 8 = 0xE, while the text before them stays.
TEST_F(RecordCompressionTest, ReadsNoFurtherThanWhatIsStored) {
  const std::string whole = "\0\2ab\1\2x\0z\0\0\0"s;
  const std::string null_from_second = "\2ab" + std::string(17, '\0') + "\xE\0\0\0"s;
  EXPECT_EQ(Decompress("\0\2ab\1"s, false), null_from_second);
  for (size_t size = 0; size < whole.size(); ++size) Decompress(whole.substr(0, size), false);
  // A text longer than its field leaves the fields behind it where they are.
  EXPECT_EQ(Decompress("\xE\6abcdef"s), "\4abcd" + std::string(15, '\0') + "\xE\0\0\0"s);
}

}  // namespace
}  // namespace nx
