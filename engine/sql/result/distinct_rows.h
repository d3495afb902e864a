#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "engine/storage/rows/scratch_hash_table.h"

namespace nx {

class Collator;
class TnxSqlFieldProxy;
class TnxSqlTableProxy;

// The different rows of a table, in scratch memory. Texts are compared by the locales of its
// columns, and null equals null. The table outlives it.
class DistinctRows {
 public:
  explicit DistinctRows(const TnxSqlTableProxy& table);

  // Whether it meets the row for the first time. Doesn't count it.
  bool IsNew(const std::byte* record);

  // Counts the row once more.
  void Count(const std::byte* record);
  // Whether a row like this one, of a table whose columns are stored alike, has a count left. With
  // `use_up` that is one less afterwards.
  bool IsCounted(const TnxSqlTableProxy& table, const std::byte* record, bool use_up);

 private:
  // The sort keys of a column's texts. Those of the last few thousand spellings are remembered.
  struct SortKeys {
    Bytes Of(const TnxSqlFieldProxy& field, const std::byte* record);

    const Collator* collator = nullptr;  // null for a column without one
    std::unordered_map<std::string, std::vector<std::byte>> known;
    std::string spelling;
  };

  // Sets `current_` to bytes that are the same for two records exactly when all their values are
  // equal, and none of which is the beginning of another's.
  void MakeIdentity(const TnxSqlTableProxy& table, const std::byte* record);
  // Both are about `current_`, and give the place of its entry.
  [[nodiscard]] std::optional<uint64_t> Find();
  uint64_t FindOrAdd();
  [[nodiscard]] uint32_t CountAt(uint64_t place);
  void SetCountAt(uint64_t place, uint32_t count);

  const TnxSqlTableProxy& table_;
  std::vector<SortKeys> sort_keys_;  // by column
  std::string current_;
  std::string last_;  // that IsNew saw
  ScratchHashTable hashes_;
  // Each is a count of 4 bytes and the identity of a row, filled up to a multiple of 4.
  ScratchMemory entries_;
  uint64_t end_ = 0;
};

}  // namespace nx
