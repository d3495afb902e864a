#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "engine/sql/plan/row_builder.h"
#include "engine/sql/query/select.h"

namespace nx {

// The rows of a SELECT's tables for which its condition is true. Everything that a SELECT does
// begins with them. The SELECT is bound and outlives it.
class SourceRows {
 public:
  explicit SourceRows(TnxSqlSELECT& select) : select_(select), wanted_partners_(&select) {}

  // Nobody looks at the columns, as under EXISTS.
  void ExpectNoReader() { read_ = false; }
  // Whoever takes a row calls stored functions for it, so that it must come alone.
  void ExpectFunctionCalls() { one_by_one_ = true; }

  // Before the first Build of a run.
  void Refresh(TnxSqlContext& context);
  RowsBuilt Build(TnxSqlContext& context, RowRequest request, RowSink sink);
  // By the last Build of this run.
  [[nodiscard]] uint64_t RowsRead() const { return rows_read_; }

 private:
  void MakeBuilder(TnxSqlContext& context);
  // Tells a view or another query which of its rows will be of use.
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
