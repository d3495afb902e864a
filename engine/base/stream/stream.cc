/*
 * Two byte streams over memory, one that grows and one over a fixed block, share the helpers for
 * seeking and reading. Seek stores whatever position results, even a negative one or one behind
 * the end; Read and Write test it before they touch memory. The growing stream keeps its size
 * limit in SetSize and in the append path of Write, and can be loaded from or saved to another
 * stream or a file.
 */
#include "engine/base/stream/stream.h"

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "engine/base/error.h"

namespace nx {
namespace {

constexpr int64_t kMostMemory = INT32_MAX;

// The most memory that a stream keeps when it is cleared and used again.
constexpr size_t kKeptMemory = 64 << 10;

// Any offset is taken; a sum past the largest number ends there.
int64_t Target(int64_t offset, TnxStream::Origin origin, int64_t position, size_t size) {
  const int64_t base = origin == TnxStream::Origin::kStart     ? 0
                       : origin == TnxStream::Origin::kCurrent ? position
                                                               : static_cast<int64_t>(size);
  int64_t target;
  if (__builtin_add_overflow(base, offset, &target)) return offset < 0 ? INT64_MIN : INT64_MAX;
  return target;
}

// Reading and writing stay inside the memory wherever a seek went.
size_t ReadAt(Bytes memory, int64_t& position, MutableBytes buffer) {
  // Tested before the cast below, which would turn a negative position into a huge index. The
  // position stays as it was.
  if (position < 0 || position >= static_cast<int64_t>(memory.size())) return 0;
  const Bytes rest = memory.subspan(static_cast<size_t>(position));
  const size_t count = std::min(rest.size(), buffer.size());
  std::copy_n(rest.begin(), count, buffer.begin());
  position += static_cast<int64_t>(count);
  return count;
}

}  // namespace

int64_t TnxStream::Size() {
  // The size is found by moving to the end and back. A negative position survives this too, as it
  // is restored as an offset from the start.
  const int64_t position = Position();
  const int64_t size = Seek(0, Origin::kEnd);
  Seek(position, Origin::kStart);
  return size;
}

size_t TnxMemoryStream::Read(MutableBytes buffer) { return ReadAt(memory_, position_, buffer); }

size_t TnxMemoryStream::Write(Bytes bytes) {
  if (position_ < 0 || bytes.empty()) return 0;
  // Comes before the sum, so that a position near INT64_MAX can't overflow it.
  if (position_ > kMostMemory) throw EnxBaseException(ErrorCode::kOutOfMemory);
  const int64_t end = position_ + static_cast<int64_t>(bytes.size());
  // Appending needs no zeroing of the new bytes first. An append past the limit takes the other
  // branch, where SetSize throws before anything has changed.
  if (position_ == static_cast<int64_t>(memory_.size()) && end <= kMostMemory) {
    memory_.insert(memory_.end(), bytes.begin(), bytes.end());
  } else {
    // Five bytes at position 10 of an empty stream give an end of 15; the resize fills bytes 0 to
    // 9 with zeros.
    if (end > static_cast<int64_t>(memory_.size())) SetSize(end);
    std::ranges::copy(bytes, memory_.begin() + position_);
  }
  position_ = end;
  return bytes.size();
}

int64_t TnxMemoryStream::Seek(int64_t offset, Origin origin) {
  return position_ = Target(offset, origin, position_, memory_.size());
}

void TnxMemoryStream::SetSize(int64_t size) {
  if (size < 0 || size > kMostMemory) throw EnxBaseException(ErrorCode::kOutOfMemory);
  const auto count = static_cast<size_t>(size);
  // Doubling keeps many small writes linear.
  if (count > memory_.capacity()) memory_.reserve(std::max(count, 2 * memory_.capacity()));
  memory_.resize(count);
  // A position behind the new end is pulled back to it.
  position_ = std::min(position_, size);
}

void TnxMemoryStream::LoadFromStream(TnxStream& source) {
  source.Seek(0, Origin::kStart);
  SetSize(source.Size());
  size_t filled = 0;
  // A source may give less than was asked for, so this goes on until the whole size has arrived.
  // The old content is already gone if it throws.
  while (filled < memory_.size()) {
    const size_t count = source.Read(MutableBytes(memory_).subspan(filled));
    if (count == 0) throw PlatformError("Stream read error");
    filled += count;
  }
  position_ = 0;
}

void TnxMemoryStream::SaveToStream(TnxStream& target) const {
  if (target.Write(memory_) != memory_.size()) throw PlatformError("Stream write error");
}

void TnxMemoryStream::LoadFromFile(const std::string& name) {
  std::ifstream file(name, std::ios::binary);
  if (!file) nxRaiseLastOSError(errno, name, ErrorCode::kCannotOpenFile);
  SetSize(static_cast<int64_t>(std::filesystem::file_size(name)));
  file.read(reinterpret_cast<char*>(memory_.data()), static_cast<std::streamsize>(memory_.size()));
  // A short read sets the fail state too, for instance when the file shrank after its size was
  // taken.
  if (!file) nxRaiseLastOSError(errno, name, ErrorCode::kReadFailure);
  position_ = 0;
}

void TnxMemoryStream::SaveToFile(const std::string& name) const {
  std::ofstream file(name, std::ios::binary | std::ios::trunc);
  file.write(reinterpret_cast<const char*>(memory_.data()),
             static_cast<std::streamsize>(memory_.size()));
  // Closing writes out what is still buffered, so the check below sees that failure as well as one
  // from opening or writing.
  file.close();
  if (!file) nxRaiseLastOSError(errno, name, ErrorCode::kWriteFailure);
}

void TnxMemoryStream::Clear() {
  memory_.clear();
  if (memory_.capacity() > kKeptMemory) memory_.shrink_to_fit();
  position_ = 0;
}

size_t TnxStaticMemoryStream::Read(MutableBytes buffer) {
  return ReadAt(memory_, position_, buffer);
}

size_t TnxStaticMemoryStream::Write(Bytes bytes) {
  if (position_ < 0 || position_ >= static_cast<int64_t>(memory_.size())) return 0;
  const MutableBytes rest = memory_.subspan(static_cast<size_t>(position_));
  const size_t count = std::min(rest.size(), bytes.size());
  std::copy_n(bytes.begin(), count, rest.begin());
  position_ += static_cast<int64_t>(count);
  return count;
}

int64_t TnxStaticMemoryStream::Seek(int64_t offset, Origin origin) {
  return position_ = Target(offset, origin, position_, memory_.size());
}

}  // namespace nx
