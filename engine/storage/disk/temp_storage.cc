#include "engine/storage/disk/temp_storage.h"

#include <fmt/format.h>

#include "engine/base/cipher/aes_stream.h"
#include "engine/base/random.h"

namespace nx {
namespace {

constexpr uint32_t kPlaceLength = 4096;
constexpr uint32_t kPlaces = 1024;
constexpr uint64_t kChunkLength = uint64_t{kPlaces} * kPlaceLength;
constexpr size_t kMostChunks = (size_t{1} << 32) / kPlaces;
// Giving back the disk space of this many chunks takes a few milliseconds.
constexpr size_t kFewChunks = 16;

std::string Kilobytes(uint64_t bytes) { return fmt::format("{} kbyte", bytes / 1024); }

std::string GroupedKilobytes(uint64_t bytes) {
  std::string text = Kilobytes(bytes);
  for (size_t digits = text.find(' '); digits > 3;) text.insert(digits -= 3, 1, ',');
  return text;
}

[[noreturn]] void RaiseFailed(uint32_t os_error) {
  throw nxCreateOSErrorException<EnxServerException>(static_cast<int>(os_error),
                                                     "Temporary Storage Manager");
}

// Runs a step on the storage's file. The message of a failure says "temporary storage", since the
// file's own name means nothing to a user.
template <typename Step>
auto OnDisk(Step step) {
  try {
    return step();
  } catch (const EnxBaseFileException& error) {
    RaiseFailed(error.OSError());
  }
}

[[noreturn]] void RaiseNotSupported(std::string_view operation) {
  throw EnxServerException(ErrorCode::kNotSupported,
                           fmt::format("{} is not supported by TnxNullTempStorage", operation));
}

}  // namespace

void TnxBaseTempStorage::AddStatistics(Statistics& lines) const {
  lines.emplace_back("Temporary Storage Total Size", Kilobytes(Size()));
  lines.emplace_back("Temporary Storage Used Size", Kilobytes(InUse()));
}

TnxBlockTmpNum TnxNullTempStorage::WriteBlock(Bytes) { RaiseNotSupported("WriteBlock"); }
void TnxNullTempStorage::PeekBlock(TnxBlockTmpNum, MutableBytes) { RaiseNotSupported("PeekBlock"); }
void TnxNullTempStorage::ReleaseBlock(TnxBlockTmpNum, TnxBlockSize) {
  RaiseNotSupported("ReleaseBlock");
}

TnxChunkedTempStorage::TnxChunkedTempStorage(std::string_view folder)
    : file_(OnDisk([&] {
        return FileSystem::Instance().Open(
            JoinPath(folder, fmt::format("VuzovIZ_TemporaryStorage_{}.tmp", SecureRandom32())),
            {.create = true, .temporary = true});
      })) {}

TnxChunkedTempStorage::~TnxChunkedTempStorage() = default;

const AesStream& TnxChunkedTempStorage::Cipher() {
  std::call_once(keyed_, [this] {
    AesStream::Key key;
    SecureRandom(key);
    cipher_ = std::make_unique<AesStream>(key);
  });
  return *cipher_;
}

TnxBlockTmpNum TnxChunkedTempStorage::WriteBlock(Bytes block) {
  const uint64_t vector = Encrypts() ? ++last_vector_ : 0;
  std::vector<std::byte> coded(vector == 0 ? 0 : block.size());
  if (vector != 0) {
    Cipher().Code(vector, block, coded);
    block = coded;
  }
  const TnxBlockTmpNum number = TakePlace(block.size(), vector);
  try {
    OnDisk([&] { file_->WriteAt(uint64_t{number} * kPlaceLength, block); });
  } catch (...) {
    FreePlace(number, block.size());
    throw;
  }
  total_written_ += block.size();
  return number;
}

void TnxChunkedTempStorage::PeekBlock(TnxBlockTmpNum number, MutableBytes block) {
  uint64_t vector = 0;
  {
    const std::lock_guard lock(mutex_);
    vector = CheckBlockNumber(number, block.size()).vectors[number % kPlaces];
  }
  if (OnDisk([&] { return file_->ReadAt(uint64_t{number} * kPlaceLength, block); }) != block.size())
    RaiseFailed(0);
  if (vector != 0) Cipher().Code(vector, block, block);
  total_read_ += block.size();
}

void TnxChunkedTempStorage::ReleaseBlock(TnxBlockTmpNum number, TnxBlockSize size) {
  FreePlace(number, BlockSizeBytes(size));
}

uint64_t TnxChunkedTempStorage::Size() const {
  const std::lock_guard lock(mutex_);
  return chunks_.size() * kChunkLength;
}

void TnxChunkedTempStorage::AddStatistics(Statistics& lines) const {
  TnxBaseTempStorage::AddStatistics(lines);
  lines.emplace_back("Temporary Storage Total Written", GroupedKilobytes(total_written_));
  lines.emplace_back("Temporary Storage Total Read", GroupedKilobytes(total_read_));
}

uint32_t TnxChunkedTempStorage::NextChunk() const {
  return empty_chunks_.empty() ? static_cast<uint32_t>(chunks_.size()) : *empty_chunks_.begin();
}

void TnxChunkedTempStorage::TakeChunk(size_t block_length) {
  const uint32_t number = NextChunk();
  if (number == chunks_.size()) {
    if (chunks_.size() == kMostChunks) throw EnxServerException(ErrorCode::kTempStorageFull);
    chunks_.emplace_back();
    empty_chunks_.insert(number);
  }
  Chunk& chunk = chunks_[number];
  chunk.block_length = block_length;
  chunk.vectors.resize(kPlaces);
  chunk.free.clear();
  const auto step = static_cast<uint32_t>(block_length / kPlaceLength);
  for (uint32_t place = kPlaces; place > 0;) chunk.free.push_back(place -= step);
  partial_chunks_[block_length].insert(empty_chunks_.extract(number));
  unreleased_.erase(number);
}

// Finds a place for a block: in a chunk with blocks of this length, in an empty chunk, or in a new
// chunk at the end.
TnxBlockTmpNum TnxChunkedTempStorage::TakePlace(size_t block_length, uint64_t vector) {
  std::unique_lock lock(mutex_);
  std::set<uint32_t>& partial = partial_chunks_[block_length];
  released_.wait(lock, [&] { return !partial.empty() || NextChunk() != releasing_; });
  if (partial.empty()) TakeChunk(block_length);
  const uint32_t number = *partial.begin();
  Chunk& chunk = chunks_[number];
  const uint32_t place = chunk.free.back();
  chunk.vectors[place] = vector;
  chunk.free.pop_back();
  chunk.used.set(place);
  if (chunk.free.empty()) chunk.entry = partial.extract(number);
  in_use_ += block_length;
  return number * kPlaces + place;
}

void TnxChunkedTempStorage::FreePlace(TnxBlockTmpNum number, size_t block_length) {
  std::unique_lock lock(mutex_);
  Chunk& chunk = CheckBlockNumber(number, block_length);
  chunk.used.reset(number % kPlaces);
  chunk.free.push_back(number % kPlaces);
  partial_chunks_[block_length].insert(std::move(chunk.entry));
  in_use_ -= block_length;
  if (chunk.used.none()) ChunkEmptied(number / kPlaces, lock);
}

TnxChunkedTempStorage::Chunk& TnxChunkedTempStorage::CheckBlockNumber(TnxBlockTmpNum number,
                                                                      size_t block_length) {
  const uint32_t chunk = number / kPlaces;
  if (chunk >= chunks_.size() || chunks_[chunk].block_length != block_length ||
      !chunks_[chunk].used.test(number % kPlaces))
    throw EnxServerException(ErrorCode::kTempStorageInvalidBlock);
  return chunks_[chunk];
}

void TnxChunkedTempStorage::ChunkEmptied(uint32_t number, std::unique_lock<std::mutex>& lock) {
  const bool large = chunks_.size() > kFewChunks;
  empty_chunks_.insert(partial_chunks_[chunks_[number].block_length].extract(number));
  IgnoreFailure([&] { unreleased_.insert(number); });  // else it keeps its disk space for now
  while (!chunks_.empty() && chunks_.back().used.none()) {
    chunks_.pop_back();
    empty_chunks_.erase(static_cast<uint32_t>(chunks_.size()));
    too_long_ = true;
  }
  if (std::exchange(giving_back_, true)) return;
  if (!large) return GiveSpaceBack(lock);
  try {
    helper_ = std::async(std::launch::async, [this] {
      std::unique_lock own_lock(mutex_);
      GiveSpaceBack(own_lock);
    });
  } catch (const std::exception&) {  // no thread, or no memory for one
    GiveSpaceBack(lock);
  }
}

// From the end, since the chunks at the beginning are taken first.
void TnxChunkedTempStorage::GiveSpaceBack(std::unique_lock<std::mutex>& lock) {
  while (!unreleased_.empty()) {
    const uint32_t number = unreleased_.extract(std::prev(unreleased_.end())).value();
    releasing_ = number;
    lock.unlock();
    file_->ReleaseSpace(number * kChunkLength, kChunkLength);
    lock.lock();
    releasing_.reset();
    released_.notify_all();
  }
  giving_back_ = false;
  if (!std::exchange(too_long_, false)) return;
  // After a failure the file stays longer than necessary.
  IgnoreFailure([this] { file_->SetSize(chunks_.size() * kChunkLength); });
}

}  // namespace nx
