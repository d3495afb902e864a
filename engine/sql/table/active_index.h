#pragma once

#include <string>

#include "engine/sql/table/table_indices.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {

// Lets a function use other indices of a table. Afterwards the one that was active is so again.
class KeepsActiveIndex {
 public:
  explicit KeepsActiveIndex(TnxSqlTableProxy& table) : table_(table) {
    if (const IndexInfo* active = table.ActiveIndex()) name_ = active->name;
  }
  ~KeepsActiveIndex() { table_.SetIndex(name_); }
  KeepsActiveIndex(const KeepsActiveIndex&) = delete;
  KeepsActiveIndex& operator=(const KeepsActiveIndex&) = delete;

 private:
  TnxSqlTableProxy& table_;
  std::string name_;
};

}  // namespace nx
