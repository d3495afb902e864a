#pragma once

#include <utility>
#include <vector>

#include "engine/sql/plan/access/row_filter.h"

namespace nx {

class TnxSqlFieldProxy;
class TnxSqlTableProxy;
class TnxSqlTableRef;

// The columns that have one value in all rows of a WHERE. Here they are those of the class:
//
//   SELECT ... FROM classes c, pupils p WHERE c.id = 7 AND p.class = c.id ORDER BY c.name, p.name
//
// Only integers and dates are followed from one table to another.
class FixedColumns {
 public:
  // The factors hold for all rows of these tables.
  FixedColumns(TnxSqlContext& context, const Factors& where,
               const std::vector<TnxSqlTableRef*>& tables);

  // From now on, only rows are looked at that have one value in this column too.
  void Fix(const TnxSqlFieldProxy& column);
  [[nodiscard]] bool Has(const TnxSqlFieldProxy& column) const;

 private:
  // The column has no NULLs in these rows.
  void Add(const TnxSqlFieldProxy& column);
  // Adds the table if a unique key leaves one row of it.
  void FixRow(const TnxSqlTableProxy& table);

  std::vector<const TnxSqlTableProxy*> tables_;
  std::vector<std::pair<const TnxSqlFieldProxy*, const TnxSqlFieldProxy*>> equal_;
  std::vector<const TnxSqlFieldProxy*> columns_;
  std::vector<const TnxSqlTableProxy*> rows_;  // the tables of which one row is left
};

}  // namespace nx
