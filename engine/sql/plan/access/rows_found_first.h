#pragma once

#include <optional>

#include "engine/server/table/new_records.h"
#include "engine/sql/plan/access/plan_run.h"
#include "engine/sql/plan/access/ref_nr_set.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {

// True if the query uses BLOBs of the table, and a function may change them after their rows were
// read.
bool MayLoseBlobs(const PlanRun& run, const TnxSqlTableProxy& table);

// Hands out rows of a table that a query has found already, one after the other. A function that
// the query calls for one row may change or delete the next ones, and add others:
//
//   INSERT INTO left_school SELECT id, note FROM pupils WHERE take_out(id)
//
// Made once the rows are found, before the first one is handed out.
class RowsFoundFirst {
 public:
  RowsFoundFirst(const PlanRun& run, TnxSqlTableProxy& table);

  // Reads the row as it is now, and keeps the BLOBs that the query uses until `take` returns.
  // Passes over a row that is gone, even if a new one has its number. Returns false when `take` has
  // enough.
  bool HandOut(RefNr row, FunctionRef<bool(const RowBatch&)> take);

 private:
  void NoteNewcomers();

  TnxSqlTableProxy& table_;
  bool may_lose_blobs_ = false;
  const NewRecords* arrivals_ = nullptr;  // null for a table that doesn't change
  NewRecords::Moment noted_ = 0;
  uint64_t vacancies_ = 0;
  uint64_t rollbacks_ = 0;
  std::optional<TnxSqlRefNrSet> newcomers_;  // that may have the places of rows
};

}  // namespace nx
