#include "engine/sql/plan/access/rows_found_first.h"

#include <algorithm>
#include <utility>

#include "engine/server/cursor/held_blobs.h"
#include "engine/server/cursor/table_cursor.h"
#include "engine/sql/table/database_proxy.h"

namespace nx {

bool MayLoseBlobs(const PlanRun& run, const TnxSqlTableProxy& table) {
  if (!MayChangeMeanwhile(run, table)) return false;
  return std::ranges::any_of(table.Fields(), [&](const TnxSqlFieldProxy& column) {
    return column.IsBlob() && (run.columns == nullptr ||
                               std::ranges::find(*run.columns, &column) != run.columns->end());
  });
}

RowsFoundFirst::RowsFoundFirst(const PlanRun& run, TnxSqlTableProxy& table) : table_(table) {
  const TableUse* const use = MayChangeMeanwhile(run, table) ? table.Cursor().UsedTable() : nullptr;
  if (use == nullptr) return;
  may_lose_blobs_ = MayLoseBlobs(run, table);
  arrivals_ = &use->Root().Arrivals();
  noted_ = arrivals_->Now();
  vacancies_ = arrivals_->Vacancies();
  rollbacks_ = arrivals_->Rollbacks();
}

bool RowsFoundFirst::HandOut(RefNr row, FunctionRef<bool(const RowBatch&)> take) {
  if (arrivals_ != nullptr) NoteNewcomers();
  if ((newcomers_ && newcomers_->Contains(row)) || !table_.ReadRecordByRefNr(row)) return true;
  const std::byte* const record = table_.Buffer();
  const RowBatch::Source source{&table_, &record, &row};
  std::optional<HeldBlobs> held;
  if (may_lose_blobs_) held.emplace(table_.Cursor(), record);
  return take({{&source, 1}, 1});
}

// After a rollback it isn't known which of the new rows have stayed, and an old one may be back.
void RowsFoundFirst::NoteNewcomers() {
  const uint64_t rollbacks = arrivals_->Rollbacks();
  const bool rolled_back = std::exchange(rollbacks_, rollbacks) != rollbacks;
  const NewRecords::Moment since = std::exchange(noted_, arrivals_->Now());
  if (rolled_back || since == noted_ || arrivals_->Vacancies() == vacancies_) return;
  if (!newcomers_) newcomers_.emplace(table_.Database().Cache());
  arrivals_->ForEachSince(since, [this](RefNr row) { newcomers_->Add(row); });
}

}  // namespace nx
