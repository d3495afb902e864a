#pragma once

#include <bitset>
#include <cstddef>
#include <optional>
#include <span>
#include <vector>

#include "engine/sql/plan/choice/named_tables.h"
#include "engine/sql/plan/choice/table_sample.h"

namespace nx {

// Finds the order in which joining the tables of one term costs least. For a star of orders,
// customers and a few items, that begins with the items:
//
//   SELECT ... FROM customers c, orders o, items i
//     WHERE o.customer = c.id AND o.item = i.id AND i.name LIKE 'blue %'
//
// What an order costs follows from the sizes of the tables, their indices and a sample of their
// rows. The unit is the time in which a scan reads one row.
class JoinOrder {
 public:
  static constexpr size_t kMostTables = 256;

  // No more tables than that. All outlive it.
  JoinOrder(TnxSqlContext& context, std::span<TnxSqlTableProxy* const> tables, const Factors& term);

  // The places of the tables, the outermost first.
  using Order = std::vector<size_t>;
  double CostOf(const Order& order);
  Order FindCheapest();

 private:
  using Tables = std::bitset<kMostTables>;

  // A factor, as one of its tables sees it.
  struct Link {
    Tables others;
    const TnxSqlFieldProxy* column = nullptr;  // that equals something of the others, or a constant
    const TnxSqlFieldProxy* other = nullptr;   // the column that this is, if it is one
    double share = 0;  // of the pairs of rows that pass; 0 until it is needed
  };
  struct Table {
    TnxSqlTableProxy* proxy;
    double rows;
    Factors own = {};              // factors that name no other table
    std::vector<Link> links = {};  // those with constants first
    Tables neighbours = {};
    std::optional<double> range = std::nullopt;  // rows of the best range for the own factors
    std::optional<double> passing = std::nullopt;
    std::optional<TableSample> sample = std::nullopt;
  };
  // Some tables that are joined.
  struct Joined {
    Tables tables;
    double rows = 1;
    double cost = 0;
  };

  void AddFactor(TnxSqlCondFactor& factor, const NamedTables::Tables& proxies);
  [[nodiscard]] size_t NumberOf(const TnxSqlTableProxy& table) const;

  [[nodiscard]] Joined Add(const Joined& outer, size_t number);
  double RangeRows(Table& table);
  double PassingRows(Table& table);
  const TableSample& SampleOf(Table& table);
  double ShareOf(Link& link);
  double EqualShare(const TnxSqlFieldProxy& column);

  Order SearchAll();
  Order SearchGreedily();

  TnxSqlContext& context_;
  StatementLog no_log_;
  PlanRun run_;
  std::vector<Table> tables_;
};

}  // namespace nx
