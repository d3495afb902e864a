#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "engine/base/function_ref.h"
#include "engine/storage/cache/block_scope.h"
#include "engine/storage/disk/block_types.h"

namespace nx {

class RecordBatch;
class TnxBaseFilterEngine;

// Gets the batches of a walk, none of them empty. Returns false when it has enough.
using RecordBatchTaker = FunctionRef<bool(RecordBatch&)>;

// What the taker of a walk can do without, which may make the walk cheaper.
struct WalkNeeds {
  bool first_only = false;  // it needs no more than the first record, or there is only one
  bool keys_only = false;   // it reads no field but those that the keys of the index hold
  bool only_read = false;   // nothing else is read while the innermost ReadView exists
};

// Records that a walk hands out together: where they are stored, or decoded into the batch.
//
// Belongs to one walk and is good until its taker returns. The first batch has one record and each
// further one up to four times as many, so that whoever needs few doesn't pay for many.
class RecordBatch {
 public:
  static constexpr uint32_t kMostRecords = 512;

  [[nodiscard]] uint32_t Count() const { return count_; }
  [[nodiscard]] std::span<const RefNr> Refs() const { return {refs_.data(), count_}; }
  [[nodiscard]] std::span<const std::byte* const> Records() const {
    return {records_.data(), count_};
  }

  // The walk knows that nothing follows.
  [[nodiscard]] bool IsLast() const { return last_; }
  // For a taker that knows how many more it wants: the next batch looks at no more than so many,
  // and at all of them if it can.
  void Expect(uint32_t count) { wanted_ = count; }

  // Copies the records out of their blocks, lets Records() lead to the copies and ends the walk's
  // BlockScope. A taker calls it first of all when it is going to change this table, which may move
  // the records, or to read much else, all of which the scope would keep in memory.
  void Detach();

  // For the engines.

  // A whole walk. `fill` gets an empty batch within a new scope and returns whether more may
  // follow. Returns true when the taker stopped the walk.
  static bool Walk(uint32_t record_length, FunctionRef<bool(RecordBatch&)> fill,
                   const TnxBaseFilterEngine* filter, RecordBatchTaker take);

  [[nodiscard]] uint32_t Room() const { return capacity_ - count_; }
  void Add(RefNr ref, const std::byte* record = nullptr) {
    refs_[count_] = ref;
    records_[count_++] = record;
  }
  void SetRecord(uint32_t index, const std::byte* record) { records_[index] = record; }
  // Where a record that isn't stored as it is can be decoded.
  [[nodiscard]] std::byte* Buffer(uint32_t index);
  // May be renewed as long as no record has been read.
  [[nodiscard]] BlockScope& Scope() { return *scope_; }

 private:
  explicit RecordBatch(uint32_t record_length) : record_length_(record_length) {}
  void KeepMatching(const TnxBaseFilterEngine& filter);

  const uint32_t record_length_;
  uint32_t capacity_ = 1;
  uint32_t wanted_ = 0;  // of the next batch
  uint32_t count_ = 0;
  bool last_ = false;
  std::optional<BlockScope> scope_;
  std::byte* buffers_ = nullptr;
  uint32_t buffer_count_ = 0;
  std::array<std::byte, 1024> small_buffers_;  // for the first rows of a walk, unless they are long
  std::unique_ptr<std::byte[]> large_buffers_;
  std::array<RefNr, kMostRecords> refs_;  // both are set only as far as they count
  std::array<const std::byte*, kMostRecords> records_;
};

}  // namespace nx
