#pragma once

#include <span>
#include <vector>

#include "engine/sql/plan/access/row_filter.h"

namespace nx {

// Knows which tables of a join each factor names. Asking the factors again and again would take
// longer than joining 64 small tables.
class NamedTables {
 public:
  using Tables = std::span<const TnxSqlTableProxy* const>;

  NamedTables(TnxSqlContext& context, std::span<TnxSqlTableProxy* const> tables,
              std::span<const Factors> terms);

  // Lists no table twice. The factor must be one of the terms that were given.
  [[nodiscard]] Tables By(const TnxSqlCondFactor& factor) const;
  [[nodiscard]] bool Names(const TnxSqlCondFactor& factor, const TnxSqlTableProxy& table) const;
  // True if any of the factors holds a subquery.
  [[nodiscard]] bool HaveQueries() const { return have_queries_; }

 private:
  struct Named {
    const TnxSqlCondFactor* factor;
    size_t first;  // of its tables
    size_t count;
  };

  // Adds the tables that the factor names to `tables_`.
  void AddTablesIn(TnxSqlContext& context, TnxSqlCondFactor& factor,
                   std::span<TnxSqlTableProxy* const> joined);

  std::vector<Named> factors_;  // sorted
  std::vector<const TnxSqlTableProxy*> tables_;
  bool have_queries_ = false;
};

}  // namespace nx
