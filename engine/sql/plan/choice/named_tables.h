#pragma once

#include <span>
#include <unordered_map>
#include <vector>

#include "engine/sql/plan/access/row_filter.h"

namespace nx {

// Knows which tables of a join each factor names. Asking the factors again and again would take
// longer than joining 64 small tables.
class NamedTables {
 public:
  using Tables = std::vector<const TnxSqlTableProxy*>;

  NamedTables(TnxSqlContext& context, std::span<TnxSqlTableProxy* const> tables,
              std::span<const Factors> terms);

  // Lists no table twice. The factor must be one of the terms that were given.
  [[nodiscard]] const Tables& By(const TnxSqlCondFactor& factor) const {
    return named_.at(&factor);
  }
  [[nodiscard]] bool Names(const TnxSqlCondFactor& factor, const TnxSqlTableProxy& table) const;
  // True if any of the factors holds a subquery.
  [[nodiscard]] bool HaveQueries() const { return have_queries_; }

 private:
  std::unordered_map<const TnxSqlCondFactor*, Tables> named_;
  bool have_queries_ = false;
};

}  // namespace nx
