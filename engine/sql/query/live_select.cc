#include "engine/sql/query/live_select.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>
#include <string>
#include <utility>

#include "engine/sql/expression/factors.h"
#include "engine/sql/plan/access/output_order.h"
#include "engine/sql/query/bound_select.h"
#include "engine/sql/query/live_range.h"
#include "engine/sql/query/live_result.h"
#include "engine/sql/query/subqueries.h"

namespace nx {
namespace {

using Column = ResultColumns::Column;
using Cursor = std::shared_ptr<TnxServerBaseCursor>;

bool HasSubquery(const TnxSqlSELECT& select) {
  // The condition of a live result is evaluated again and again while the client changes rows.
  return (select.where && select.where->Holds<TnxSqlRootNode>()) ||
         std::ranges::any_of(select.selection->items, [](const auto& item) {
           return item->expression->terms[0].factors[0].template As<TnxSqlFacSub>() != nullptr;
         });
}

// A stored function may read any table, also the one that the client is changing.
bool MayChangeBetweenCalls(TnxSqlContext& context, TnxSqlExprNode& expression) {
  bool found = expression.CallsStoredFunction(context);
  expression.ForEach<TnxSqlFieldRef>([&](TnxSqlFieldRef& name) {
    found |= !name.IsPlainName() && (name.name.Is("RAND") || name.name.Is("NEWGUID"));
  });
  return found;
}

bool HasChangingValue(TnxSqlContext& context, const TnxSqlSELECT& select) {
  return std::ranges::any_of(
             select.selection->items,
             [&](const auto& item) { return MayChangeBetweenCalls(context, *item->expression); }) ||
         (select.where && MayChangeBetweenCalls(context, *select.where));
}

// Why the clauses don't allow a live result; empty if they do.
std::string_view ObjectionToClauses(TnxSqlContext& context, const TnxSqlSELECT& select,
                                    const BoundSelect& bound) {
  const TnxSqlTableRef& item = select.from->items[0];
  const TnxSqlTableProxy& table = item.Table();
  if (HasSubquery(select)) return "Query has sub query";
  if (HasChangingValue(context, select)) return "Query calls a function that may change its value";
  if (!select.into.Empty()) return "Query has INTO clause";
  if (table.IsSystemTable()) return "Request is for a system table";
  if (select.from->items.Count() > 1) return "Request is for multi-table query";
  if (!table.IsStored() || item.column_names) return "Outermost table is an intermediate result";
  if (bound.IsGrouped()) return "Query is grouped";
  if (select.top_count.IsWritten()) return "Request is limited";
  if (select.distinct) return "Request is for distinct values";
  if (&table.Database() != &context.Database())
    return "Table is not part of the current default database";
  return {};
}

// Why a calculated column doesn't allow a live result; empty if it does.
std::string_view ObjectionToExpression(TnxSqlContext& context, TnxSqlSimpleExpression& expression) {
  const auto* name = expression.As<TnxSqlFieldRef>();
  if ((name != nullptr && !name->IsPlainName()) || expression.As<TnxSqlFacFunc>() != nullptr)
    return "is a function expression";
  if (expression.HasBlobTerm(context)) return "is a BLOB expression";
  if (expression.HasCorrelatedSubquery(context)) return "contains a correlated subquery";
  return {};
}

bool ShowsAllRows(const IndexInfo& index) {
  return index.name == kSequentialAccessIndex || HoldsAllRows(index);
}

class LiveSelect {
 public:
  LiveSelect(TnxSqlContext& context, TnxSqlSELECT& select, const BoundSelect& bound)
      : context_(context),
        log_(context.Log()),
        select_(select),
        bound_(bound),
        table_(select.from->items[0].Table()) {}

  Cursor Make() {
    log_.Log("Live result requested");
    const std::string_view objection = ObjectionToClauses(context_, select_, bound_);
    if (!objection.empty()) return Refuse(objection);
    if (!ListColumns()) return nullptr;
    if (select_.order_by && !FindOrderIndex())
      return Refuse("Query is ordered in a way that does not match an existing index");

    std::unique_ptr<TnxSqlExprNode> condition;
    if (select_.where && (!select_.where->IsConstant(context_) ||
                          select_.where->Test(context_) != TnxSqlTriState::kTrue)) {
      condition = Clone(*select_.where);
      FindRange(*select_.where);
    }
    std::unique_ptr<TnxSqlTableProxy> rows = OpenRows(condition != nullptr);
    const Children<TnxSqlSelection>& items = select_.selection->items;
    if (condition == nullptr && items.Count() == 1 && items[0].Star() != nullptr)
      return rows->HandOverCursor();
    try {
      return CreateLiveMapping(context_, std::move(rows), std::move(condition),
                               std::move(columns_));
    } catch (const EnxBaseException& error) {
      if (StopsOperation(error)) throw;
      return Refuse("Not able to build valid SQL filter");
    }
  }

 private:
  Cursor Refuse(std::string_view reason) const {
    log_.Log("{}, live request cannot be satisfied", reason);
    return nullptr;
  }

  // Changes of a calculated column aren't stored. So of the columns that show "name", one takes the
  // changes: "name" itself, else the first. "name AS pupil" is calculated only beside that one.
  bool ListColumns() {
    const auto columns = bound_.Columns().All().first(bound_.Columns().VisibleCount());
    for (const Column& column : columns) {
      const TnxSqlFieldProxy* field = column.source.field;
      const auto shows_field = [&](const Column& any) { return any.source.field == field; };
      const auto has_its_name = [&](const Column& any) {
        return shows_field(any) && EqualIgnoringAsciiCase(field->GetName(), any.name);
      };
      if (field != nullptr && has_its_name(column)) {
        columns_.push_back({{std::string(field->GetName())}, nullptr, field->Number()});
        continue;
      }
      if (field != nullptr && !field->IsBlob() && std::ranges::none_of(columns, has_its_name) &&
          &column == &*std::ranges::find_if(columns, shows_field)) {
        columns_.push_back({{column.name}, nullptr, field->Number()});
        continue;
      }
      std::unique_ptr<TnxSqlSimpleExpression> expression =
          column.of_star ? ColumnExpression({}, field->GetName()) : Clone(*column.item->expression);
      const std::string_view objection =
          !column.of_star   ? ObjectionToExpression(context_, *column.item->expression)
          : field->IsBlob() ? "is a BLOB expression"
                            : "";
      if (!objection.empty()) {
        Refuse(fmt::format("Column expression \"{}\" {}", expression->GetSqlText(), objection));
        return false;
      }
      columns_.push_back({column.source.Define(context_, column.name), std::move(expression)});
    }
    return true;
  }

  bool FindOrderIndex() {
    log_.LogVerbose("Query is ordered - look for matching index");
    log_.LogVerbose("  Columns:");
    for (const LiveColumn& column : columns_) log_.LogVerbose("  {}", column.definition.name);
    for (const IndexInfo& index : table_.Indices()) {
      log_.LogVerbose("Considering index: {}", index.name);
      if (!GivesOrder(index)) continue;
      log_.Log("Found matching index:{}", index.name);
      index_ = &index;
      return true;
    }
    return false;
  }

  [[nodiscard]] bool GivesOrder(const IndexInfo& index) const {
    const std::span<const OrderKey> keys = bound_.Order().WrittenKeys();
    if (index.segments.size() < keys.size()) {
      log_.LogVerbose("  not all requested columns present in key");
      return false;
    }
    for (size_t i = 0; i < keys.size(); ++i) {
      const TnxSqlOrderItem& item = select_.order_by->items[i];
      if (item.IsNumber()) return false;
      if (keys[i].column != &table_.GetField(index.segments[i].field)) {
        log_.LogVerbose("  Column \"{}\" not present in key", item.column->column.Text());
        return false;
      }
      if (const std::string_view why = Mismatch(keys[i], index.segments[i]); !why.empty()) {
        log_.LogVerbose("  Column #{} {}", i, why);
        return false;
      }
    }
    // An equality and an index with NO NULLS leave out the same rows.
    IndexInfo rest = index;
    rest.segments.erase(rest.segments.begin(), rest.segments.begin() + std::ssize(keys));
    return rest.segments.empty() ? !rest.has_filter : HoldsAllRows(rest);
  }

  static std::string_view Mismatch(const OrderKey& wanted, const TnxSqlIndexSegmentInfo& segment) {
    if (wanted.ascending != segment.ascending) return "is sorted in the wrong direction";
    if (wanted.ignore_case != segment.ignore_case) return "has different casing semantics";
    if (!SortsValuesAs(segment, wanted)) return "has different locale semantics";
    if (wanted.null_behaviour != segment.null_behaviour) return "has different null behaviour";
    return {};
  }

  void FindRange(const TnxSqlCondExp& where) {
    log_.LogVerbose("Query has a WHERE clause");
    log_.LogVerbose("{}",
                    index_ != nullptr
                        ? "Index previously selected. Looking for possible ranges on that index"
                        : "No index previously selected. Looking for possible ranges on any index");
    if (where.terms.Count() > 1) return;
    if (index_ != nullptr) {
      if (range_.emplace(context_, table_, *index_, where.terms[0]).Depth() == 0)
        log_.LogVerbose("Did not find range");
      return;
    }
    for (const IndexInfo& index : table_.Indices()) {
      if (!HoldsAllRows(index)) continue;
      LiveRange range(context_, table_, index, where.terms[0]);
      if (range.Depth() < (range_ ? range_->Depth() : 1)) continue;
      log_.LogVerbose("Best so far");
      range_.emplace(std::move(range));
      index_ = &index;
    }
  }

  [[nodiscard]] std::unique_ptr<TnxSqlTableProxy> OpenRows(bool filtered) const {
    std::unique_ptr<TnxSqlTableProxy> rows = table_.Duplicate();
    const IndexInfo* index = index_ != nullptr ? index_ : AnyIndex(filtered);
    rows->SetIndex(index != nullptr ? index->name : "");
    if (range_) range_->SetOn(*rows);
    return rows;
  }

  // The first index that has all rows. With a filter, the default index is preferred.
  [[nodiscard]] const IndexInfo* AnyIndex(bool filtered) const {
    const IndexInfo* chosen =
        filtered ? GetIndexInfo(table_, GetDefaultIndexName(table_)) : nullptr;
    if (chosen != nullptr && ShowsAllRows(*chosen)) return chosen;
    const auto first = std::ranges::find_if(table_.Indices(), ShowsAllRows);
    return first != table_.Indices().end() ? &*first : nullptr;
  }

  TnxSqlContext& context_;
  StatementLog& log_;
  TnxSqlSELECT& select_;
  const BoundSelect& bound_;
  TnxSqlTableProxy& table_;
  std::vector<LiveColumn> columns_;
  const IndexInfo* index_ = nullptr;
  std::optional<LiveRange> range_;
};

}  // namespace

Cursor TryLiveResult(TnxSqlContext& context, TnxSqlSELECT& select, const BoundSelect& bound) {
  Cursor cursor = LiveSelect(context, select, bound).Make();
  if (cursor) context.Log().Log("Result is live");
  return cursor;
}

}  // namespace nx
