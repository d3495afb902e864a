#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "engine/storage/disk/block_types.h"

namespace nx {

// The row on which a table stands: where its columns read their values. The record may lie
// anywhere, in a block of the cache as well as in a hash table, and whoever points to it keeps it
// there for as long as the table stands on it.
struct CurrentRow {
  const std::byte* record = nullptr;
  RefNr ref = 0;
};

inline constexpr uint32_t kMostRows = 512;

// The place of a row in its batch.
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

// Up to kMostRows combinations of records, one of each of some tables, on which a node works in
// one call. The tables that aren't in it stand still meanwhile, on their current rows: those of
// outer loops and of enclosing queries. Only points to what its maker holds.
struct RowBatch {
  struct Source {
    CurrentRow* table;
    const std::byte* const* records;  // by the row's number
    const RefNr* refs;                // likewise
  };

  // Null for a table that stands still.
  [[nodiscard]] const std::byte* const* RecordsOf(const CurrentRow& table) const {
    for (const Source& source : sources) {
      if (source.table == &table) return source.records;
    }
    return nullptr;
  }

  // For whatever is evaluated row by row.
  void StandOn(RowNumber row) const {
    for (const Source& source : sources) *source.table = {source.records[row], source.refs[row]};
  }

  [[nodiscard]] RowSet Rows() const { return FirstRows(count); }

  std::span<const Source> sources;
  uint32_t count = 0;
};

// What a condition says of a row.
enum class TnxSqlTriState : uint8_t { kUnknown, kFalse, kTrue };

}  // namespace nx
