#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "engine/sql/table/table_proxy.h"

namespace nx {

// The different values that some columns of a table have in all its rows, and how often each
// occurs, read from the keys of an index that begins with these columns. No record is read.
class KeyGroups {
 public:
  // Null when the table has no such index that holds all its rows and the whole values.
  static std::unique_ptr<KeyGroups> Find(TnxSqlTableProxy& table,
                                         const std::vector<TnxSqlFieldProxy*>& columns);

  KeyGroups(TnxSqlTableProxy& table, std::string_view index) : table_(table), index_(index) {}

  [[nodiscard]] const std::string& IndexName() const { return index_; }
  // In the order of the index. Meanwhile the columns have the values; the visitor reads no table.
  void ForEach(FunctionRef<void(uint64_t rows)> visit);

 private:
  struct Part {
    FieldSlot key;
    FieldSlot record;
  };

  TnxSqlTableProxy& table_;
  std::string index_;
  std::vector<Part> parts_;
};

}  // namespace nx
