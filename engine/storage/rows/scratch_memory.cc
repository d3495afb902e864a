#include "engine/storage/rows/scratch_memory.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <span>

#include "engine/base/thread/free_later.h"
#include "engine/base/thread/thread_context.h"
#include "engine/storage/cache/block_cache.h"
#include "engine/storage/cache/spare_memory.h"

namespace nx {
namespace {

constexpr TnxBlockSize kSizeOfPage = TnxBlockSize::nxbs4k;
static_assert(BlockSizeBytes(kSizeOfPage) == ScratchMemory::kPageSize);
// This many pages may always be in memory, even if the share refuses more.
constexpr size_t kLeastPages = 2;

// The first touch of fresh memory costs more than all that a query does with a page. So the process
// keeps some that were given back, for those who need more than a few. Any thread may call.
class SparePages {
 public:
  using Page = std::unique_ptr<std::byte[]>;
  static constexpr size_t kFew = 8;

  // All zeros.
  Page Take() {
    std::unique_lock lock(mutex_);
    Page page = count_ > 0 ? std::move(pages_[--count_]) : nullptr;
    lock.unlock();
    if (page == nullptr) return std::make_unique<std::byte[]>(ScratchMemory::kPageSize);
    std::memset(page.get(), 0, ScratchMemory::kPageSize);
    return page;
  }

  // False, and the page stays the caller's, when there are enough.
  bool Keep(Page& page, Ticks now) {
    const std::lock_guard lock(mutex_);
    last_ = now;
    if (count_ == pages_.size()) return false;
    pages_[count_++] = std::move(page);
    return true;
  }

  bool FreeUnlessKeptSince(Ticks moment) {
    const std::lock_guard lock(mutex_);
    if (count_ == 0 || last_ >= moment) return false;
    while (count_ > 0) pages_[--count_].reset();
    return true;
  }

 private:
  std::mutex mutex_;  // guards what follows
  std::array<Page, (32 << 20) / ScratchMemory::kPageSize> pages_;
  size_t count_ = 0;
  Ticks last_ = 0;  // when a page came
};

constinit SparePages spare_pages;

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
  FreePages();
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
                        !storage.HasSpaceFor(kSizeOfPage);
  if (!has_room || page.stored) CheckThreadTimeout();
  auto bytes = has_room && in_memory_.size() >= SparePages::kFew
                   ? spare_pages.Take()
                   : std::make_unique<std::byte[]>(kPageSize);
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
    if (page.stored) storage.ReleaseBlock(page.block, kSizeOfPage);
    page = {.bytes = nullptr, .block = block, .stored = true};
  }
  page.bytes.reset();
}

// Frees them in memory and in the temporary storage.
void ScratchMemory::FreePages() noexcept {
  for (const Page& page : pages_) {
    if (page.stored) Cache().TempStorage().ReleaseBlock(page.block, kSizeOfPage);
  }
  if (in_memory_.size() > SparePages::kFew) {
    const Ticks now = NowTicks();
    for (const uint32_t number : std::span(in_memory_).subspan(SparePages::kFew)) {
      if (!spare_pages.Keep(pages_[number].bytes, now)) break;
    }
  }
  FreeWithoutWaiting(pages_);
}

bool FreeSparePages(Ticks unused_since) { return spare_pages.FreeUnlessKeptSince(unused_since); }

}  // namespace nx
