#pragma once

#include <cstdint>

#include "engine/base/value/variant.h"
#include "engine/sql/value/value_order.h"
#include "engine/storage/rows/scratch_hash_table.h"

namespace nx {

// A list of SQL values in scratch memory. They come back as equal ones: integers with 64 bits, and
// all texts in UTF-16. Used by one thread at a time.
class ScratchValues {
 public:
  explicit ScratchValues(BlockCache& cache) : cells_(cache), contents_(cache) {}

  [[nodiscard]] uint64_t Count() const { return cells_.Count(); }
  // None is NULL.
  void Append(const Variant& value);
  [[nodiscard]] Variant Get(uint64_t number);
  // True if the value with this number is a text with exactly these letters.
  [[nodiscard]] bool IsText(uint64_t number, std::u16string_view text);
  void Clear() noexcept;

 private:
  struct Cell {
    uint64_t bits;  // of a number, else the place of the content
    uint32_t kind;
    uint32_t size;  // of the content
  };
  void AppendContent(Variant::Kind kind, Bytes content);
  Variant ReadContent(const Cell& cell);

  ScratchArray<Cell> cells_;
  ScratchMemory contents_;
  uint64_t contents_end_ = 0;
};

// Tells new values from those that were seen before. Used by one thread at a time; after an
// exception it can only be cleared.
class TnxSqlUniqueVariantList {
 public:
  TnxSqlUniqueVariantList(BlockCache& cache, ValueOrder order)
      : order_(order), values_(cache), equals_(cache) {}

  // True when the group had no equal value yet. None is NULL.
  bool Add(const Variant& value, uint32_t group = 0);
  // The different values in the order in which they came. Of equal ones, the first.
  [[nodiscard]] ScratchValues& Seen() { return values_; }
  void Clear() noexcept;

 private:
  ValueOrder order_;
  ScratchValues values_;
  ScratchHashTable equals_;
};

}  // namespace nx
