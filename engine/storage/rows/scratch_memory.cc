#include "engine/storage/rows/scratch_memory.h"

#include <algorithm>

#include "engine/base/thread/free_later.h"
#include "engine/base/thread/thread_context.h"
#include "engine/storage/cache/block_cache.h"

namespace nx {
namespace {

constexpr TnxBlockSize kBlockSize = TnxBlockSize::nxbs4k;
static_assert(BlockSizeBytes(kBlockSize) == ScratchMemory::kPageSize);
// Whatever the share says.
constexpr size_t kLeastPages = 2;

// Calls step(place, offset, size) for each piece that lies in one page, until it says false.
template <typename Step>
bool ForEachPiece(uint64_t place, size_t size, Step step) {
  for (size_t done = 0; done < size;) {
    const size_t rest_of_page =
        ScratchMemory::kPageSize - (place + done) % ScratchMemory::kPageSize;
    const size_t piece = std::min(size - done, rest_of_page);
    if (!step(place + done, done, piece)) return false;
    done += piece;
  }
  return true;
}

}  // namespace

void ScratchMemory::Read(uint64_t place, MutableBytes to) {
  ForEachPiece(place, to.size(), [&](uint64_t at, size_t offset, size_t size) {
    std::memcpy(&to[offset], ForReading(at), size);
    return true;
  });
}

void ScratchMemory::Write(uint64_t place, Bytes bytes) {
  ForEachPiece(place, bytes.size(), [&](uint64_t at, size_t offset, size_t size) {
    std::memcpy(ForWriting(at), &bytes[offset], size);
    return true;
  });
}

bool ScratchMemory::Holds(uint64_t place, Bytes bytes) {
  return ForEachPiece(place, bytes.size(), [&](uint64_t at, size_t offset, size_t size) {
    return std::memcmp(ForReading(at), &bytes[offset], size) == 0;
  });
}

void ScratchMemory::Clear() noexcept {
  if (pages_.size() == 1 && pages_.front().bytes != nullptr) {
    if (std::exchange(pages_.front().changed, false))
      std::memset(pages_.front().At(0), 0, kPageSize);
    return;
  }
  ReleaseStored();
  in_memory_ = std::vector<uint32_t>();
  next_to_go_ = 0;
  share_.Release();
}

void ScratchMemory::Fetch(size_t number) {
  if (number >= pages_.size()) pages_.resize(number + 1);
  Page& page = pages_[number];
  TnxBaseTempStorage& storage = Cache().TempStorage();
  const bool has_room = in_memory_.size() < kLeastPages ||
                        share_.Reserve((in_memory_.size() + 1) * kPageSize) ||
                        !storage.HasSpaceFor(kBlockSize);
  if (!has_room || page.stored) CheckThreadTimeout();
  auto bytes = std::make_unique<std::byte[]>(kPageSize);
  if (page.stored) storage.PeekBlock(page.block, {bytes.get(), kPageSize});
  if (has_room) {
    in_memory_.push_back(static_cast<uint32_t>(number));
  } else {
    Store(pages_[in_memory_[next_to_go_]]);
    in_memory_[next_to_go_] = static_cast<uint32_t>(number);
    next_to_go_ = (next_to_go_ + 1) % in_memory_.size();
  }
  page.bytes = std::move(bytes);
}

void ScratchMemory::Store(Page& page) {
  if (page.changed) {
    TnxBaseTempStorage& storage = Cache().TempStorage();
    const TnxBlockTmpNum block = storage.WriteBlock({page.At(0), kPageSize});
    if (page.stored) storage.ReleaseBlock(page.block, kBlockSize);
    page = {.bytes = nullptr, .block = block, .stored = true};
  }
  page.bytes.reset();
}

// All pages go, wherever they are stored.
void ScratchMemory::ReleaseStored() noexcept {
  for (const Page& page : pages_) {
    if (page.stored) Cache().TempStorage().ReleaseBlock(page.block, kBlockSize);
  }
  FreeWithoutWaiting(pages_);
}

}  // namespace nx
