#pragma once

#include <utility>
#include <vector>

#include "engine/base/bytes.h"
#include "engine/storage/disk/temp_storage.h"

namespace nx {

// Entries of one length in their order, to be read once from the first to the last.
class SortedEntries {
 public:
  // Takes at least one entry.
  SortedEntries(std::vector<std::byte> entries, size_t entry_size);
  // Gives the storage back what is still in it.
  ~SortedEntries();
  SortedEntries(SortedEntries&& other) noexcept = default;
  SortedEntries& operator=(SortedEntries&& other) noexcept;

  // Leaves only the first entries in memory. The storage must have space for the others, and
  // outlive this object.
  void Store(TnxBaseTempStorage& storage);

  // Null behind the last entry.
  [[nodiscard]] const std::byte* Head() const {
    return position_ < memory_.size() ? memory_.data() + position_ : nullptr;
  }
  void Next() {
    position_ += entry_size_;
    if (position_ == memory_.size() && !stored_.empty()) Load();
  }
  [[nodiscard]] const std::byte* Last() const { return last_.data(); }

 private:
  void Load();

  size_t entry_size_;
  // Small where possible, since every piece of a sort has one such block in memory.
  TnxBlockSize block_size_;
  std::vector<std::byte> memory_;
  size_t position_ = 0;
  std::vector<std::byte> last_;
  TnxBaseTempStorage* storage_ = nullptr;
  std::vector<std::pair<TnxBlockTmpNum, size_t>> stored_;  // blocks and their sizes, the next last
};

}  // namespace nx
