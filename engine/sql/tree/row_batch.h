#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "engine/storage/disk/block_types.h"

namespace nx {

// The row on which a table stands, from which its columns read their values. The record may lie
// anywhere, in a block of the cache as well as in a hash table. Whoever sets the pointer keeps the
// record there as long as the table stands on it.
struct CurrentRow {
  const std::byte* record = nullptr;
  RefNr ref = 0;
};

inline constexpr uint32_t kMostRows = 512;

// The number of a row within its batch.
using RowNumber = uint16_t;
// Some rows of a batch, in their order.
using RowSet = std::span<const RowNumber>;

// The first `count` rows of a batch.
inline RowSet FirstRows(size_t count) {
  static constexpr auto kAll = [] {
    std::array<RowNumber, kMostRows> numbers{};
    for (RowNumber row = 0; row < kMostRows; ++row) numbers[row] = row;
    return numbers;
  }();
  return RowSet(kAll).first(count);
}

// Up to kMostRows combinations of rows, with one row of each of its tables, which a node handles in
// one call. Tables that aren't in the batch don't move meanwhile: those of outer loops and of
// enclosing queries stay on their current rows. The batch doesn't own what it points to.
struct RowBatch {
  struct Source {
    CurrentRow* table;
    const std::byte* const* records;  // indexed by the number of the row
    const RefNr* refs;                // likewise
  };

  // Null for a table that isn't in the batch.
  [[nodiscard]] const std::byte* const* RecordsOf(const CurrentRow& table) const {
    for (const Source& source : sources) {
      if (source.table == &table) return source.records;
    }
    return nullptr;
  }

  // Moves the tables to the row, for nodes that are evaluated row by row.
  void StandOn(RowNumber row) const {
    for (const Source& source : sources) *source.table = {source.records[row], source.refs[row]};
  }

  [[nodiscard]] RowSet Rows() const { return FirstRows(count); }

  std::span<const Source> sources;
  uint32_t count = 0;
};

// The answer of a condition for a row.
enum class TnxSqlTriState : uint8_t { kUnknown, kFalse, kTrue };

}  // namespace nx
