/*
 * Asks Linux for huge pages on the aligned, whole 2 MB stretches of a region, leaving out its
 * ends.
 */
#include "engine/storage/cache/large_pages.h"

#include <sys/mman.h>

#include <memory>

namespace nx {

void PreferLargePages(void* memory, size_t size) {
  constexpr size_t kLargePage = size_t{2} << 20;
  if (std::align(kLargePage, kLargePage, memory, size) != nullptr)
    madvise(memory, size / kLargePage * kLargePage, MADV_HUGEPAGE);
}

}  // namespace nx
