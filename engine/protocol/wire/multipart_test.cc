#include "engine/protocol/wire/multipart.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <string>

#include "engine/base/error_testing.h"
#include "engine/base/hex_testing.h"

namespace nx {
namespace {

// A record, and the bookmark that a client will ask for next.
const std::string kRecord =
    "21030000"
    "0e000000"
    "00000000"
    "aabb";
const std::string kBookmark =
    "11030000"
    "0c000000"
    "02220000";

Answer Multipart(const std::string& digits) {
  Answer answer{kMultipart};
  answer.body.Write(hex::Read(digits));
  return answer;
}

std::string Pieces(const std::string& digits) {
  std::string pieces;
  for (const Answer& piece : Split(Multipart(digits)))
    pieces += fmt::format("{}/{}/{} ", piece.number, static_cast<uint32_t>(piece.code),
                          hex::Of(piece.body.Memory()));
  return pieces;
}

TEST(Multipart, JoinsAndSplitsAnswers) {
  std::vector<Answer> answers(2);
  answers[0].number = 801;
  answers[0].body.Write(hex::Read("aabb"));
  answers[1] = {785, ErrorCode::kEndOfTable};
  const Answer joined = Join(answers);
  EXPECT_EQ(joined.number, kMultipart);
  EXPECT_EQ(hex::Of(joined.body.Memory()), kRecord + kBookmark);
  EXPECT_EQ(Pieces(kRecord + kBookmark), "801/0/aabb 785/8706/ ");
  // What follows a failure answers nothing.
  EXPECT_EQ(Pieces(kBookmark + kRecord), "785/8706/ ");

  Answer plain{801};
  plain.body.Write(hex::Read(kRecord));
  EXPECT_EQ(Split(std::move(plain)).at(0).number, 801u);
}

TEST(Multipart, RefusesPiecesThatAreNotWhole) {
  for (const std::string& digits : {
           std::string(),
           kRecord.substr(2),              // longer than the rest
           kRecord + kBookmark.substr(2),  // the same, for a later piece
           kRecord + "1103",               // shorter than its header
           std::string("11030000"
                       "0b000000"
                       "00000000"),  // says so itself
           std::string("11030000"
                       "00000000"
                       "00000000"),
           std::string("11030000"
                       "ffffffff"
                       "00000000"
                       "aabb"),
       })
    EXPECT_EQ(CodeOf([&] { (void)Split(Multipart(digits)); }), ErrorCode::kCommunicationLost)
        << digits;
}

}  // namespace
}  // namespace nx
