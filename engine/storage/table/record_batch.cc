/*
 * Runs a walk as a series of growing batches: `fill` puts records in, an active filter thins them
 * out, and the taker gets what is left, if anything. One RecordBatch serves the whole walk, but
 * each round opens a new scope, so no record pointer may be kept for the next round.
 */
#include "engine/storage/table/record_batch.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "engine/base/thread/thread_context.h"
#include "engine/dictionary/filter/filter_engine.h"

namespace nx {
namespace {

constexpr uint32_t kGrowth = 4;
// Long records come in smaller batches.
constexpr uint32_t kMostBytes = 1 << 20;

}  // namespace

bool RecordBatch::Walk(uint32_t record_length, FunctionRef<bool(RecordBatch&)> fill,
                       const TnxBaseFilterEngine* filter, RecordBatchTaker take) {
  RecordBatch batch(record_length);
  for (;;) {
    batch.scope_.emplace();
    batch.count_ = 0;
    batch.wanted_ = batch.capacity_ * kGrowth;
    batch.last_ = !fill(batch);
    if (filter != nullptr && filter->GetActive()) batch.KeepMatching(*filter);
    if (batch.count_ != 0 && !take(batch)) return true;
    if (batch.last_) return false;
    CheckThreadTimeout();
    // Records of 5000 bytes come in batches of up to 1, 4, 16, 64 and then 209, since 1048576 /
    // 5000 is 209. The lower bound of 1 keeps the walk going when the taker expects 0.
    batch.capacity_ =
        std::max(std::min({batch.wanted_, kMostRecords, kMostBytes / record_length}), 1U);
  }
}

void RecordBatch::KeepMatching(const TnxBaseFilterEngine& filter) {
  const uint32_t all = std::exchange(count_, 0);
  // Add() writes at or before i, so no entry is lost before its turn.
  for (uint32_t i = 0; i < all; ++i)
    if (filter.MatchesBuffer(records_[i])) Add(refs_[i], records_[i]);
}

std::byte* RecordBatch::Buffer(uint32_t index) {
  // Room for the whole capacity at once: no later call within the batch moves what is already
  // decoded.
  if (buffer_count_ < capacity_) {
    const size_t size = size_t{capacity_} * record_length_;
    const bool small = size <= small_buffers_.size();
    if (!small) large_buffers_ = std::make_unique_for_overwrite<std::byte[]>(size);
    buffers_ = small ? small_buffers_.data() : large_buffers_.get();
    buffer_count_ = capacity_;
  }
  return buffers_ + size_t{index} * record_length_;
}

// A decoded record is in its own buffer or, where the filter took others out, in a later one.
void RecordBatch::Detach() {
  for (uint32_t i = 0; i < count_; ++i) {
    std::byte* const buffer = Buffer(i);
    if (records_[i] != buffer) std::memcpy(buffer, records_[i], record_length_);
    records_[i] = buffer;
  }
  scope_.reset();
}

}  // namespace nx
