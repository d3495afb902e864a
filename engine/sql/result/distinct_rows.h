#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engine/sql/value/value_order.h"
#include "engine/storage/rows/scratch_hash_table.h"

namespace nx {

class TnxSqlTableProxy;

// The different rows of a table, in scratch memory. Texts are compared by the locales of its
// columns, and null equals null. The table outlives it.
class DistinctRows {
 public:
  explicit DistinctRows(const TnxSqlTableProxy& table);

  // True if no equal row was seen before. Remembers the row, but with a count of 0.
  bool IsNew(const std::byte* record);

  // Counts the row once more.
  void Count(const std::byte* record);
  // True if an equal row has a count above 0. With `use_up`, also lowers that count by one. The
  // record belongs to another table whose columns are stored in the same form.
  bool IsCounted(const TnxSqlTableProxy& table, const std::byte* record, bool use_up);

 private:
  struct OrderedText {
    size_t column;
    ValueOrder order;
  };

  // Sets `current_` to the row's values as bytes, none of which is the beginning of another's. The
  // texts with a collator come first, each as OrderedText says in UTF-16. Equal rows get the same
  // `hash_`.
  void Read(const TnxSqlTableProxy& table, const std::byte* record);
  // Whether the entry at this place is equal to `current_`.
  [[nodiscard]] bool IsAt(uint64_t place);
  // Both return the place of the entry for `current_`.
  [[nodiscard]] std::optional<uint64_t> Find();
  uint64_t FindOrAdd();
  [[nodiscard]] uint32_t CountAt(uint64_t place);
  void SetCountAt(uint64_t place, uint32_t count);

  const TnxSqlTableProxy& table_;
  std::vector<OrderedText> texts_;  // the columns whose texts have a collator
  std::string current_;
  uint64_t hash_ = 0;
  std::string last_;   // the row that IsNew was asked for last
  std::string other_;  // an entry with the same hash
  ScratchHashTable hashes_;
  // Each has a count and the number of its bytes, 4 bytes for both, and then the bytes of a row,
  // filled up to a multiple of 4.
  ScratchMemory entries_;
  uint64_t end_ = 0;
};

}  // namespace nx
