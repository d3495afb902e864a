#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "engine/sql/expression/aggregate.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/storage/rows/row_store.h"

namespace nx {

// Lets groups look like rows of their source tables, so that HAVING and the selection can be
// evaluated for many groups at once. The grouped columns have the values of the group, all other
// columns of these tables are NULL, and the aggregates have their results.
//
// All arguments must outlive the object. When it ends, the tables stand on their null rows.
class GroupBatch {
 public:
  // A row of `groups` consists of the values of the columns and the number of the group, by which
  // the aggregates know it.
  GroupBatch(const TnxSqlTableProxy& groups, std::span<TnxSqlFieldProxy* const> columns,
             std::span<TnxSqlAggregate* const> aggregates);
  ~GroupBatch();
  GroupBatch(const GroupBatch&) = delete;
  GroupBatch& operator=(const GroupBatch&) = delete;

  // Reads the groups from `first` on, at least one. The batch is valid until the next call.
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
