/*
 * Writes the reply to a statement on one end and reads it on the other. WriteReply puts the cursor
 * and the dictionary before the mark and the answer behind it, then seeks back, and ReadAnswer
 * starts from the position it finds. ResultDictionary saves both ends from converting the same
 * dictionary again. Writer and reader must agree on order, sizes and the version check, since the
 * fields carry no tags.
 */
#include "engine/interface/statement_reply.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "engine/base/locale/code_page.h"

namespace nx {
namespace {

template <typename Number>
void WriteNumber(TnxStream& stream, Number number) {
  std::array<std::byte, sizeof(Number)> bytes;
  Store<Number>(bytes.data(), number);
  stream.Write(bytes);
}

}  // namespace

Bytes ResultDictionary::Write(std::shared_ptr<const TnxDataDictionary> dictionary,
                              int32_t version) {
  // Comparing pointers is enough: the kept reference stops another dictionary from getting the
  // same address.
  if (dictionary != dictionary_ || version != version_) {
    // Forgotten before the bytes change. If writing throws, the next call starts anew instead of
    // returning half a dictionary.
    dictionary_ = nullptr;
    bytes_.Clear();
    dictionary->WriteToStream(bytes_, version);
    dictionary_ = std::move(dictionary);
    version_ = version;
  }
  return std::as_const(bytes_).Memory();
}

std::shared_ptr<const TnxDataDictionary> ResultDictionary::Read(TnxMemoryStream& reply) {
  const auto start = static_cast<size_t>(reply.Position());
  const Bytes unread = std::as_const(reply).Memory().subspan(start);
  const Bytes known = std::as_const(bytes_).Memory();
  // Without the null check the empty bytes before the first result would match any reply, and null
  // would be returned.
  if (dictionary_ != nullptr && unread.size() >= known.size() &&
      std::memcmp(unread.data(), known.data(), known.size()) == 0) {
    reply.Seek(std::ssize(known), TnxStream::Origin::kCurrent);
    return dictionary_;
  }
  const auto read = std::make_shared<TnxDataDictionary>();
  read->ReadFromStream(reply, {});
  // Later results with the same bytes get this same object, so nobody may change it.
  read->MakeReadOnly();
  dictionary_ = nullptr;
  bytes_.Clear();
  // Keeps just what the dictionary took up: read from position 4 to 104, it leaves 100 bytes.
  bytes_.Write(unread.first(static_cast<size_t>(reply.Position()) - start));
  dictionary_ = read;
  return dictionary_;
}

void WriteReply(const StatementAnswer& answer, const ReplyRows& rows, TnxStream& reply) {
  WriteNumber(reply, rows.cursor);
  if (rows.cursor != 0) reply.Write(rows.dictionary);
  const int64_t mark = reply.Position();
  if (rows.cursor != 0) {
    WriteNumber<uint8_t>(reply, answer.live ? 1 : 0);
    if (rows.version >= kFirstWithIndexOfRows) WriteNumber(reply, rows.index);
  } else {
    WriteNumber(reply, answer.rows_affected);
  }
  WriteNumber(reply, answer.records_read);
  WriteNumber(reply, static_cast<int32_t>(answer.log.size()));
  for (const std::string& line : answer.log) WriteText(line, reply);
  reply.Seek(mark, TnxStream::Origin::kStart);
}

StatementAnswer ReadAnswer(std::shared_ptr<TnxAbstractCursor> rows, TnxMemoryStream& reply) {
  Opened<TnxAbstractCursor> unread = std::move(rows);
  Bytes rest = std::as_const(reply).Memory().subspan(static_cast<size_t>(reply.Position()));
  // Cuts bytes off the front of `rest`: with 10 left, take(4) returns the first 4 and leaves 6.
  // The position of the stream itself doesn't move.
  const auto take = [&](size_t size) {
    if (size > rest.size()) throw EnxBaseException(ErrorCode::kIncompatibleStream);
    return std::exchange(rest, rest.subspan(size)).first(size);
  };
  const auto number = [&] { return Load<int32_t>(take(sizeof(int32_t))); };
  StatementAnswer answer;
  if (unread) {
    answer.live = Load<uint8_t>(take(1)) != 0;
    // The index isn't used, but must be skipped, or the numbers behind it would be read from the
    // wrong place.
    if (unread->MinVersion() >= kFirstWithIndexOfRows) (void)number();
  } else {
    answer.rows_affected = number();
  }
  answer.records_read = number();
  // A negative count reads no lines. A negative length becomes a huge one, -1 for instance
  // 4294967295, which `take` refuses when fewer bytes are left.
  for (int32_t lines = number(); lines > 0; --lines)
    answer.log.push_back(FromAnsi(AnsiText(take(static_cast<uint32_t>(number())))));
  answer.rows = unread.Release();
  return answer;
}

void WriteText(std::string_view text, TnxStream& reply) {
  const AnsiText ansi = ToAnsi(text);
  // The length is that of the converted bytes, which may differ from that of `text`.
  WriteNumber(reply, static_cast<int32_t>(ansi.Size()));
  reply.Write(ansi.Content());
}

}  // namespace nx
