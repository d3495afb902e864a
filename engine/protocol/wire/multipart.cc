#include "engine/protocol/wire/multipart.h"

#include <array>
#include <utility>

#include "engine/base/error.h"

namespace nx {
namespace {

constexpr size_t kPieceHeader = 12;  // number, length of the whole piece, error code

}  // namespace

void Answer::SetBody(Bytes bytes) {
  body.Clear();
  body.Write(bytes);
  body.Seek(0, TnxStream::Origin::kStart);
}

ErrorCode TakeAnswer(Answer answer, uint32_t request, TnxMemoryStream& body) {
  if (answer.number != request) return ErrorCode::kUnknownMessage;
  body = std::move(answer.body);
  return answer.code;
}

Answer Join(std::span<const Answer> answers) {
  Answer joined{kMultipart};
  for (const Answer& answer : answers) {
    const Bytes body = answer.body.Memory();
    std::array<std::byte, kPieceHeader> header;
    Store<uint32_t>(header, 0, answer.number);
    Store<uint32_t>(header, 4, static_cast<uint32_t>(kPieceHeader + body.size()));
    Store<ErrorCode>(header, 8, answer.code);
    joined.body.Write(header);
    joined.body.Write(body);
  }
  return joined;
}

std::vector<Answer> Split(Answer answer) {
  std::vector<Answer> pieces;
  if (answer.number != kMultipart) {
    pieces.push_back(std::move(answer));
    return pieces;
  }
  Bytes rest = std::as_const(answer.body).Memory();
  do {
    const size_t length = rest.size() < kPieceHeader ? 0 : Load<uint32_t>(rest, 4);
    if (length < kPieceHeader || length > rest.size())
      throw EnxBaseException(ErrorCode::kCommunicationLost);
    pieces.push_back({Load<uint32_t>(rest, 0), Load<ErrorCode>(rest, 8)});
    pieces.back().SetBody(rest.subspan(kPieceHeader, length - kPieceHeader));
    rest = rest.subspan(length);
  } while (!rest.empty() && pieces[0].code == ErrorCode::kSuccess);
  return pieces;
}

}  // namespace nx
