#include "engine/sql/query/set_operation.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/sql/query/row_writer.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/distinct_rows.h"
#include "engine/sql/table/result_rows.h"

namespace nx {
namespace {

void CheckSortable(const TnxSqlTableProxy& result) {
  const auto blob = std::ranges::find_if(result.Fields(), &TnxSqlFieldProxy::IsBlob);
  if (blob == result.Fields().end()) return;
  throw EnxInternalSQLException(fmt::format(
      "All columns participating in an EXCEPT statement must be sortable ({})", blob->GetName()));
}

}  // namespace

TnxSqlTableProxy& SetOperation::Bind(TnxSqlContext& context, const TnxSqlNode& owner) {
  TnxSqlFieldDefList columns = VisibleColumns(steps_.front().operand->Describe(context));
  for (const Step& step : std::span(steps_).subspan(1)) {
    const TnxSqlFieldDefList others = VisibleColumns(step.operand->Describe(context));
    if (others.GetCount() != columns.GetCount()) {
      throw EnxInternalSQLException(fmt::format(
          "Column number mismatch in UNION/EXCEPT/INTERCEPT statement:\"{}\"", owner.GetSqlText()));
    }
    columns.CheckUnionCompatible(others);
  }
  result_ = context.Database().CreateResultTable(columns);
  for (const Step& step : steps_) {
    if (step.kind == Kind::kExcept) CheckSortable(*result_);
    if (step.kind != Kind::kUnion && !others_)
      others_ = context.Database().CreateResultTable(columns);
  }
  return *result_;
}

void SetOperation::Fill(TnxSqlContext& context) {
  for (const auto& [operand, kind, all] : steps_) {
    TnxSqlTableProxy& rows = operand->ExecuteForTable(context);
    if (kind == Kind::kUnion) AppendRows(rows, *result_, BlobCopyOf(context));
    if (kind != Kind::kExcept && !all) MakeDistinct(*result_);
    if (kind == Kind::kUnion) continue;

    others_->DeleteAllRecords();
    AppendRows(rows, *others_, BlobCopy::kLink);
    const std::vector<bool> has_partner = FindPartners(all);
    others_->DeleteAllRecords();
    size_t row = 0;
    const bool wanted = kind == Kind::kIntersect;
    RewriteRecords(*result_, [&](std::byte*) { return has_partner[row++] == wanted; });
  }
}

// Which rows of the result have an equal one among the others. These are counted in a hash table,
// as many at a time as its memory takes.
std::vector<bool> SetOperation::FindPartners(bool each_once) const {
  std::vector<bool> has_partner(RowStoreOf(*result_).Count());
  DistinctRows known(*others_, SIZE_MAX);
  std::vector<uint32_t> counts;
  const auto look_for_known = [&] {
    size_t row = 0;
    ForEachRecord(*result_, [&](const std::byte* record) {
      const auto number = has_partner[row] ? std::nullopt : known.NumberOf(*result_, record);
      if (number && counts[*number] > 0) {
        has_partner[row] = true;
        if (each_once) --counts[*number];
      }
      ++row;
      return true;
    });
    known.Clear();
    counts.clear();
  };
  const size_t most_bytes = MemoryForHashing(*result_);
  ForEachRecord(*others_, [&](const std::byte* record) {
    if (known.IsNew(record)) counts.push_back(0);
    ++counts[known.LastNumber()];
    if (known.Memory() > most_bytes) look_for_known();
    return true;
  });
  if (!counts.empty()) look_for_known();
  return has_partner;
}

}  // namespace nx
