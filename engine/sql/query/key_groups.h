#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "engine/sql/plan/access/row_request.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {

// The different values that some columns of a table have in all its rows, and how often each
// occurs, read from the keys of an index that begins with these columns. No record is read.
class KeyGroups {
 public:
  // Null if the table has no suitable index. It must have all rows and the whole values of the
  // columns, and must tell texts apart as the columns do.
  static std::unique_ptr<KeyGroups> Find(TnxSqlTableProxy& table,
                                         const std::vector<TnxSqlFieldProxy*>& columns);

  KeyGroups(TnxSqlTableProxy& table, std::string_view index) : table_(table), index_(index) {}

  [[nodiscard]] const std::string& IndexName() const { return index_; }
  // The direction in which the index has this order; nothing if it hasn't.
  [[nodiscard]] std::optional<Direction> DirectionOf(std::span<const OrderKey> order) const;
  // Visits the groups until the visitor returns false. The columns then have the values of the
  // group. The visitor must not read tables. Unless the rows are counted, the walk passes over
  // large groups, and `rows` is too low.
  enum class Rows : uint8_t { kCounted, kPassedOver };
  void ForEach(Direction direction, Rows counting, FunctionRef<bool(uint64_t rows)> visit);

  // Whether the first column is NULL in the group that is visited.
  [[nodiscard]] bool HasNull() const { return parts_.front().column->IsNull(); }

 private:
  struct Part {
    FieldSlot key;
    const TnxSqlFieldProxy* column;
  };
  void StandOn(const std::byte* key);

  TnxSqlTableProxy& table_;
  std::string index_;
  std::vector<Part> parts_;
};

}  // namespace nx
