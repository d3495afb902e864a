#include "engine/storage/block_scope.h"

#include <algorithm>
#include <atomic>
#include <cassert>
#include <limits>

namespace nx {
namespace {

// One for each thread that ever opened a scope; used again after the thread's end, never freed.
struct alignas(64) Reader {
  std::atomic<uint64_t> since = 0;  // the clock when the outermost scope began, 0 without one
  std::atomic<bool> taken = true;
  Reader* next = nullptr;
  uint32_t depth = 0;
  uint64_t serial = 0;
};

std::atomic<uint64_t> scope_clock = 1;
std::atomic<Reader*> readers = nullptr;
thread_local Reader* this_reader = nullptr;

Reader* NewReader() {
  for (Reader* reader = readers; reader != nullptr; reader = reader->next)
    if (!reader->taken.exchange(true)) return reader;
  auto* reader = new Reader;
  reader->next = readers;
  while (!readers.compare_exchange_weak(reader->next, reader)) {
  }
  return reader;
}

Reader& ThisReader() {
  if (this_reader != nullptr) return *this_reader;
  struct Registration {
    ~Registration() { this_reader->taken = false; }
  };
  this_reader = NewReader();
  thread_local Registration registration;
  return *this_reader;
}

// The clock is read and the beginning shown before any pointer to a block is followed, and memory
// is made unreachable before the readers are asked. Both are sequentially consistent, so one of the
// two sides sees the other.
void Begin(Reader& reader) {
  reader.since = scope_clock.load();
  ++reader.serial;
}

}  // namespace

BlockScope::BlockScope() {
  Reader& reader = ThisReader();
  if (reader.depth++ == 0) Begin(reader);
}

BlockScope::~BlockScope() {
  Reader& reader = *this_reader;
  if (--reader.depth == 0) reader.since.store(0, std::memory_order_release);
}

void BlockScope::Renew() {
  Reader& reader = *this_reader;
  if (reader.depth == 1) Begin(reader);
}

uint64_t BlockScope::Current() {
  const Reader* reader = this_reader;
  return reader == nullptr || reader->depth == 0 ? 0 : reader->serial;
}

uint64_t StampForScopes() { return scope_clock++; }

uint64_t OldestScope() {
  uint64_t oldest = std::numeric_limits<uint64_t>::max();
  for (const Reader* reader = readers; reader != nullptr; reader = reader->next) {
    const uint64_t since = reader->since;
    if (since != 0) oldest = std::min(oldest, since);
  }
  return oldest;
}

}  // namespace nx
