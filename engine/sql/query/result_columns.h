#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/sql/query/row_writer.h"
#include "engine/sql/query/select.h"
#include "engine/sql/query/unique_names.h"

namespace nx {

// The columns of a SELECT's result: one for each selected expression and for each column that a
// star stands for. Behind them stand the hidden ones that only ORDER BY needs.
class ResultColumns {
 public:
  struct Column {
    std::string name;  // unique in the result
    ColumnSource source;
    const TnxSqlSelection* item = nullptr;  // null for a hidden column
    const FromColumn* of_star = nullptr;
  };

  // The SELECT's tables must be open.
  ResultColumns(TnxSqlContext& context, TnxSqlSELECT& select);

  [[nodiscard]] std::span<const Column> All() const { return columns_; }
  [[nodiscard]] size_t VisibleCount() const { return visible_count_; }

  // The column with this name, else the one that shows the table's column of this name.
  std::optional<size_t> Find(TnxSqlContext& context, const ListedColumn& name);
  // Throws when the name is unknown.
  size_t AddHidden(TnxSqlContext& context, const ListedColumn& name);

 private:
  void Add(Column column);
  void ExpandStar(const TnxSqlSelection& item, std::string_view table);
  void LogExpansion(TnxSqlContext& context) const;

  TnxSqlSELECT& select_;
  std::vector<Column> columns_;
  UniqueNames names_;
  size_t visible_count_ = 0;
  Children<TnxSqlSimpleExpression> hidden_;
};

bool AllowsDistinct(TnxFieldType type);

// The column that the name stands for, among all tables in scope; null when there is none.
TnxSqlFieldProxy* ResolveListed(TnxSqlContext& context, TnxSqlSELECT& select,
                                const ListedColumn& name);

}  // namespace nx
