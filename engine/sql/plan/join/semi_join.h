#pragma once

#include <array>
#include <vector>

#include "engine/sql/plan/access/change_watch.h"
#include "engine/sql/plan/join/inner_loop.h"

namespace nx {

// Tells for a batch of rows which of them have a partner in the table of a subquery:
//
//   SELECT ... FROM pupils p WHERE NOT EXISTS
//     (SELECT * FROM marks m WHERE m.pupil = p.id AND m.grade < 3)
//
// The subquery isn't run for each pupil. Pupils and marks are joined instead, in one of the ways of
// InnerLoop, which may keep marks in memory until the statement ends.
class SemiJoin {
 public:
  using Tables = std::vector<TnxSqlTableProxy*>;

  // A partner passes the condition, which may be null, and also `equality`, if that is given.
  // `outer` are the tables around the subquery whose columns these two name. All arguments must
  // outlive the object.
  SemiJoin(TnxSqlContext& context, TnxSqlTableProxy& table, Tables outer, TnxSqlCondExp* condition,
           TnxSqlCondFactor* equality);

  // False once the table has gained or lost an index. Then a new object must be made.
  [[nodiscard]] bool IsValid() const { return descriptor_ == &table_.Descriptor(); }
  // The rows that have a partner; without `wanted`, the others. Outer tables that aren't in the
  // batch stand on a row.
  RowSet Select(TnxSqlContext& context, const RowBatch& batch, RowSet rows, bool wanted,
                RowList& room);
  // The same for the row on which all outer tables stand.
  bool HasPartner(TnxSqlContext& context) {
    RowList room;
    return !Select(context, {{}, 1}, FirstRows(1), /*wanted=*/true, room).empty();
  }

 private:
  // The row of a table that isn't in the batch, as if it were there.
  struct Standing {
    std::array<const std::byte*, kMostRows> records;
    std::array<RefNr, kMostRows> refs;
  };

  RowBatch WithOuterTables(const RowBatch& batch, RowSet rows);

  TnxSqlTableProxy& table_;
  const TnxBaseTableDescriptor* const descriptor_;
  const Tables outer_;
  const bool holds_query_;
  StatementLog no_log_;
  ChangeWatch watch_;
  // Tested once for each outer row, since the partner doesn't matter:
  //
  //   EXISTS (SELECT * FROM marks m WHERE m.pupil = p.id AND p.leaves < DATE '2024-09-01')
  RowFilter about_outer_;
  std::vector<const TnxSqlFieldProxy*> columns_;  // that the loop reads
  std::optional<InnerLoop> loop_;
  std::vector<Standing> standing_;
  std::vector<RowBatch::Source> sources_;
};

}  // namespace nx
