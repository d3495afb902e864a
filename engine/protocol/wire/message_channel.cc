#include "engine/protocol/wire/message_channel.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <new>
#include <utility>

#include "engine/base/error.h"

namespace nx {
namespace {

constexpr size_t kHeaderLength = TnxMessageHeader::kLength;
constexpr size_t kPartLength = 65504;  // of every part but the last

// The first size to which the memory grows beyond a block, so that a message of medium size is
// copied only once.
constexpr size_t kLargeLength = 1 << 20;

[[noreturn]] void RefuseMessage() { throw EnxBaseException(ErrorCode::kCommunicationLost); }

uint32_t PartCountOf(uint64_t length) {
  return static_cast<uint32_t>((length + kPartLength - 1) / kPartLength);
}

}  // namespace

void MessageChannel::FreeMemory::operator()(std::byte* memory) const { std::free(memory); }

MessageChannel::MessageChannel(Socket socket, Framing framing)
    : socket_(std::move(socket)), framing_(framing) {}

void MessageChannel::Shutdown() noexcept {
  shut_down_ = true;
  socket_.Shutdown();
}

void MessageChannel::Send(TnxMessageHeader header, Bytes body) {
  const bool in_parts = framing_ == Framing::kParts;
  const std::string text =
      TakeErrorText(header, in_parts ? kPartLength - kHeaderLength : kLongestMessage);
  const uint64_t length = uint64_t{kHeaderLength} + text.size() + body.size();
  if (length > kLongestMessage) throw EnxBaseException(ErrorCode::kOutOfMemory);
  header.TotalLength = static_cast<uint32_t>(length);
  header.PartCount = in_parts ? PartCountOf(length) : 0;

  const auto head = header.Store();
  const size_t first =
      in_parts ? std::min(body.size(), kPartLength - head.size() - text.size()) : body.size();
  try {
    socket_.Send(
        std::array{Bytes(unsent_), Bytes(head), std::as_bytes(std::span(text)), body.first(first)});
    unsent_.clear();
    for (Bytes rest = body.subspan(first); !rest.empty();) {
      const Bytes part = rest.first(std::min(rest.size(), kPartLength));
      socket_.Send(std::array{part});
      rest = rest.subspan(part.size());
    }
  } catch (const EnxBaseException&) {
    if (shut_down_) throw SilentAbort();
    Shutdown();
    throw;
  }
}

void MessageChannel::SendWithNext(TnxMessageHeader header, Bytes body) {
  if (framing_ == Framing::kParts) return Send(header, body);
  header.TotalLength = static_cast<uint32_t>(kHeaderLength + body.size());
  const auto head = header.Store();
  unsent_.insert(unsent_.end(), head.begin(), head.end());
  unsent_.insert(unsent_.end(), body.begin(), body.end());
}

bool MessageChannel::Receive(TnxMessageHeader& header, Bytes& rest) {
  return Receive(header, rest, [](const TnxMessageHeader&) { return true; });
}

bool MessageChannel::Receive(TnxMessageHeader& header, Bytes& rest, Admission admit) {
  Release();
  try {
    if (!(framing_ == Framing::kStream ? ReceiveStream(admit) : ReceiveParts(admit))) return false;
  } catch (const EnxBaseException&) {
    if (shut_down_) return false;
    throw;
  }
  const Bytes message(At(message_), message_length_);
  header = TnxMessageHeader::Load(message);
  rest = message.subspan(kHeaderLength);
  return true;
}

void MessageChannel::Release() {
  message_ += std::exchange(message_length_, 0);
  if (message_ < filled_) return;
  message_ = filled_ = 0;
  if (capacity_ <= kBlockLength) return;
  memory_.reset();
  capacity_ = 0;
}

bool MessageChannel::ReceiveStream(Admission admit) {
  if (!Fill(kHeaderLength)) {
    if (filled_ > message_) RefuseMessage();
    return false;
  }
  const TnxMessageHeader header = TnxMessageHeader::Load(Bytes(At(message_), kHeaderLength));
  const uint32_t length = header.TotalLength;
  if (length < kHeaderLength || length > longest_) RefuseMessage();
  if (length > kBlockLength && !admit(header)) {
    Drop(length - (filled_ - message_));
    return true;
  }
  if (!Fill(length)) RefuseMessage();
  message_length_ = length;
  return true;
}

void MessageChannel::Drop(size_t count) {
  std::memmove(At(0), At(message_), kHeaderLength);
  message_ = 0;
  message_length_ = filled_ = kHeaderLength;
  while (count > 0) {
    const MutableBytes room(At(kHeaderLength), std::min(count, capacity_ - kHeaderLength));
    const size_t received =
        framing_ == Framing::kStream ? socket_.Receive(room) : socket_.ReceivePacket(room);
    if (received == 0 || received > room.size()) RefuseMessage();
    count -= received;
  }
}

bool MessageChannel::Fill(size_t count) {
  while (filled_ - message_ < count) {
    if (message_ > 0 && message_ + count > capacity_) {
      std::memmove(At(0), At(message_), filled_ - message_);
      filled_ -= std::exchange(message_, 0);
    }
    Reserve(1, count);
    // Memory beyond a block is given back after its message. So no bytes of the next message are
    // read into it.
    const size_t end = capacity_ > kBlockLength ? std::min(capacity_, count) : capacity_;
    const size_t received = socket_.Receive({At(filled_), end - filled_});
    if (received == 0) return false;
    filled_ += received;
  }
  return true;
}

void MessageChannel::Reserve(size_t room, size_t length) {
  if (capacity_ - filled_ >= room) return;
  const size_t larger =
      capacity_ == 0
          ? kBlockLength
          : std::max(filled_ + room, std::min(length, std::max(2 * capacity_, kLargeLength)));
  void* const memory = std::realloc(memory_.get(), larger);
  if (memory == nullptr) throw std::bad_alloc();
  (void)memory_.release();
  memory_.reset(static_cast<std::byte*>(memory));
  capacity_ = larger;
}

bool MessageChannel::ReceiveParts(Admission admit) {
  Reserve(kPartLength, kPartLength);
  const size_t first = socket_.ReceivePacket({At(0), kPartLength});
  if (first == 0) return false;
  if (first < kHeaderLength) RefuseMessage();
  const TnxMessageHeader header = TnxMessageHeader::Load(Bytes(At(0), kHeaderLength));
  const size_t length = header.TotalLength;
  if (length < kHeaderLength || length > longest_ || header.PartCount != PartCountOf(length) ||
      first != std::min(length, kPartLength))
    RefuseMessage();
  if (length > kBlockLength && !admit(header)) {
    Drop(length - first);
    return true;
  }
  for (filled_ = first; filled_ < length;) {
    const size_t part = std::min(length - filled_, kPartLength);
    Reserve(part, length);
    if (socket_.ReceivePacket({At(filled_), part}) != part) RefuseMessage();
    filled_ += part;
  }
  message_length_ = length;
  return true;
}

}  // namespace nx
