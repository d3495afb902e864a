#include "engine/sql/query/set_operation.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "engine/sql/query/row_writer.h"
#include "engine/sql/result/distinct_rows.h"
#include "engine/sql/result/result_operations.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/value/type_rules.h"
#include "engine/sql/value/value_order.h"

namespace nx {
namespace {

void CheckSortable(const TnxSqlTableProxy& result) {
  const auto blob = std::ranges::find_if(result.Fields(), &TnxSqlFieldProxy::IsBlob);
  if (blob == result.Fields().end()) return;
  throw EnxInternalSQLException(fmt::format(
      "All columns participating in an EXCEPT statement must be sortable ({})", blob->GetName()));
}

// True if values compare in the same way after they were copied from one column to the other.
bool HoldAlike(const TnxSqlFieldProxy& a, const TnxSqlFieldProxy& b) {
  if (IsIntegerFieldType(a.GetType()) && IsIntegerFieldType(b.GetType())) return true;
  return a.GetType() == b.GetType() && a.GetDecimals() == b.GetDecimals() &&
         ValueOrder(a.GetLocaleDescriptor()).TextCollator() ==
             ValueOrder(b.GetLocaleDescriptor()).TextCollator();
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

// Queries behind EXCEPT and INTERSECT may leave out rows, too. Their rows are only compared with
// equal ones, which fail the same condition. This reads only the row 7 of both tables:
//
//   SELECT * FROM (SELECT id FROM a EXCEPT SELECT id FROM b) v WHERE id = 7
bool SetOperation::ExpectCondition(TnxSqlContext& context, const LaterCondition& later) const {
  const bool unites = std::ranges::any_of(
      steps_, [](const Step& step) { return !step.all || step.kind != Kind::kUnion; });
  bool all_tested = true;
  for (const Step& step : steps_) {
    const TnxSqlTableProxy& rows = step.operand->Describe(context);
    all_tested &= step.operand->ExpectCondition(
        context, {later.condition,
                  [this, &rows, in_result = later.in_result](const TnxSqlFieldProxy& named) {
                    const TnxSqlFieldProxy* own = in_result(named);
                    if (own == nullptr || &own->Table() != result_.get())
                      return static_cast<const TnxSqlFieldProxy*>(nullptr);
                    const TnxSqlFieldProxy& column = rows.GetField(own->Number());
                    return HoldAlike(column, *own) ? &column : nullptr;
                  },
                  later.unites_rows || unites});
  }
  return all_tested;
}

// Only for UNION ALL, whose first rows are among the first ones of its queries.
void SetOperation::ExpectFirstRows(TnxSqlContext& context, const FirstRowsWanted& wanted) const {
  if (!std::ranges::all_of(steps_,
                           [](const Step& step) { return step.all && step.kind == Kind::kUnion; }))
    return;
  for (const Step& step : steps_) {
    const TnxSqlTableProxy& rows = step.operand->Describe(context);
    FirstRowsWanted of_operand = wanted;
    const bool orders_alike = std::ranges::all_of(of_operand.order, [&](OrderKey& key) {
      const TnxSqlFieldProxy& own =
          *std::exchange(key.column, &rows.GetField(key.column->Number()));
      return HoldAlike(*key.column, own);
    });
    if (orders_alike) step.operand->ExpectFirstRows(context, of_operand);
  }
}

bool SetOperation::IsUnitedLater(size_t step) const {
  const auto behind = std::span(steps_).subspan(step + 1);
  const auto end =
      std::ranges::find_if(behind, [](const Step& one) { return one.kind != Kind::kUnion; });
  return std::any_of(behind.begin(), end, [](const Step& one) { return !one.all; });
}

void SetOperation::Fill(TnxSqlContext& context) {
  uint32_t different = 0;  // rows that were left when repetitions were last dropped
  for (size_t step = 0; step < steps_.size(); ++step) {
    auto& [operand, kind, all, copier] = steps_[step];
    TnxSqlTableProxy& rows = operand->ExecuteForTable(context);
    if (!copier) {
      copier = kind == Kind::kUnion ? RowCopier(rows, *result_, BlobCopyOf(context))
                                    : RowCopier(rows, *others_, BlobCopy::kLink);
    }
    if (kind == Kind::kUnion) AppendRows(rows, *copier);
    // The last of several UNIONs does it for all. The others only keep the repetitions from
    // outnumbering the rows.
    const uint32_t count = RowStoreOf(*result_).Count();
    if (kind != Kind::kExcept && !all && (!IsUnitedLater(step) || count / 2 > different)) {
      MakeDistinct(*result_);
      different = RowStoreOf(*result_).Count();
    }
    if (kind == Kind::kUnion) continue;

    others_->DeleteAllRecords();
    AppendRows(rows, *copier);
    DistinctRows partners(*others_);
    ForEachRecord(*others_, [&](const std::byte* record) {
      partners.Count(record);
      return true;
    });
    others_->DeleteAllRecords();
    RewriteRecords(*result_, [&, wanted = kind == Kind::kIntersect, once = all](std::byte* record) {
      return partners.IsCounted(*result_, record, once) == wanted;
    });
  }
}

}  // namespace nx
