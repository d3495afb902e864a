#include "engine/base/service/request_writer.h"

#include <utility>

namespace nx {
namespace {

std::unique_ptr<TnxMemoryStream> AtStart(std::unique_ptr<TnxMemoryStream> stream) {
  stream->Seek(0, TnxStream::Origin::kStart);
  return stream;
}

}  // namespace

TnxReplyReader::TnxReplyReader(std::unique_ptr<TnxMemoryStream> reply)
    : OwnedStream{AtStart(std::move(reply))}, TnxReader(*stream) {}

TnxRequestWriter::TnxRequestWriter(Process process)
    : OwnedStream{std::make_unique<TnxMemoryStream>()},
      TnxWriter(*stream),
      process_(std::move(process)) {}

std::unique_ptr<TnxReplyReader> TnxRequestWriter::Request(uint32_t message, ErrorCode& result) {
  auto reply = std::make_unique<TnxMemoryStream>();
  result = RequestIntoStream(message, *reply);
  return std::make_unique<TnxReplyReader>(std::move(reply));
}

ErrorCode TnxRequestWriter::RequestNoReply(uint32_t message) { return Send(message, nullptr); }

ErrorCode TnxRequestWriter::RequestIntoStream(uint32_t message, TnxMemoryStream& reply) {
  return Send(message, &reply);
}

ErrorCode TnxRequestWriter::Send(uint32_t message, TnxMemoryStream* reply) {
  FlushBuffer();
  stream->Seek(0, TnxStream::Origin::kStart);
  return process_(message, *stream, reply);
}

}  // namespace nx
