#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "engine/sql/plan/row_builder.h"
#include "engine/sql/query/select.h"

namespace nx {

// The rows of a SELECT's tables for which its condition is true. All other steps of the SELECT
// begin with these rows. The SELECT must be bound and outlive this object.
class SourceRows {
 public:
  explicit SourceRows(TnxSqlSELECT& select) : select_(select), wanted_partners_(&select) {}

  // Tells that the columns won't be read, as under EXISTS.
  void ExpectNoReader() { read_ = false; }
  // Tells that stored functions will be called for each row, so that rows must come one by one.
  void ExpectFunctionCalls() { one_by_one_ = true; }

  // Called before the first Build of a run. `first` tells which rows are enough; a source that must
  // be copied may then leave out the others.
  void Refresh(TnxSqlContext& context, const std::optional<FirstRowsWanted>& first = std::nullopt);
  RowsBuilt Build(TnxSqlContext& context, RowRequest request, RowSink sink);
  // The number of rows that the last Build of this run has read.
  [[nodiscard]] uint64_t RowsRead() const { return rows_read_; }

 private:
  void MakeBuilder(TnxSqlContext& context);
  // Tells a view or another query which of its rows are needed.
  void ExpectRows(TnxSqlContext& context, const TnxSqlTableRef& source, TnxSqlCondExp* condition);
  [[nodiscard]] std::vector<const TnxSqlFieldProxy*> ColumnsInUse(TnxSqlContext& context) const;

  TnxSqlSELECT& select_;
  Children<TnxSqlCondExp> wanted_partners_;
  bool read_ = true;
  bool one_by_one_ = false;
  std::optional<TnxSqlRowBuilder> builder_;  // made for the first run
  uint64_t rows_read_ = 0;
};

}  // namespace nx
