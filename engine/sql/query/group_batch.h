#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "engine/sql/expression/aggregate.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/storage/rows/row_store.h"

namespace nx {

// Makes groups look like rows of the tables that they were made from, so that HAVING and the
// selection work on many at once. The grouped columns have the values of a group, the other columns
// of their tables are NULL, and the aggregates have their results.
//
// All that it is given outlives it. Afterwards the tables stand on their null rows.
class GroupBatch {
 public:
  // A row of `groups` has the values of the columns, and then the number by which the aggregates
  // know the group.
  GroupBatch(const TnxSqlTableProxy& groups, std::span<TnxSqlFieldProxy* const> columns,
             std::span<TnxSqlAggregate* const> aggregates);
  ~GroupBatch();
  GroupBatch(const GroupBatch&) = delete;
  GroupBatch& operator=(const GroupBatch&) = delete;

  // The groups from the given one on, at least one. Good until the next call.
  RowBatch Read(uint32_t first);

 private:
  struct Table {
    TnxSqlTableProxy* proxy;
    std::vector<std::byte> room = {};
    std::vector<const std::byte*> records = {};
  };

  const TnxSqlTableProxy& groups_;
  std::span<TnxSqlFieldProxy* const> columns_;
  RowStore::Reader reader_;
  std::vector<Table> tables_;
  std::vector<RowBatch::Source> sources_;
  std::vector<const std::byte*> keys_;  // rows of `groups_`, as many as a batch may have
  std::vector<RefNr> numbers_;
};

}  // namespace nx
