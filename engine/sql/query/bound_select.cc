#include "engine/sql/query/bound_select.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "engine/base/scope_exit.h"
#include "engine/base/thread/thread_context.h"
#include "engine/sql/expression/keyword_functions.h"
#include "engine/sql/query/group_rules.h"
#include "engine/sql/query/join.h"
#include "engine/sql/query/rewriting.h"
#include "engine/sql/query/subqueries.h"
#include "engine/sql/result/distinct_rows.h"
#include "engine/sql/result/repetition_filter.h"
#include "engine/sql/result/result_operations.h"
#include "engine/sql/table/schema_changes.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

using Column = ResultColumns::Column;
using Kind = TnxSqlAggregate::Kind;

// The rows of an ORDER BY with TOP are sorted and cut whenever they have grown by this many.
constexpr uint64_t kSpareRows = 4096;

void CheckDistinctType(const Column& column, TnxFieldType type) {
  if (AllowsDistinct(type)) return;
  RaiseStatementError(fmt::format(
      "The column {}{} has a data type ({}), which is not supported in DISTINCT operations",
      column.name, column.item->name ? column.item->name->name.PositionText() : "",
      nxFieldTypeSqlName(type)));
}

// Floating sums are rounded on the way, and of texts that a locale calls equal the first one
// counts.
bool DependsOnOrder(TnxSqlContext& context, TnxSqlAggregate& aggregate) {
  if (aggregate.kind == Kind::kCount) return false;
  const TnxFieldType type = aggregate.argument->GetType(context);
  if (aggregate.kind == Kind::kMin || aggregate.kind == Kind::kMax)
    return IsCharacterOrBlobFieldType(type);
  return aggregate.kind == Kind::kList || aggregate.kind == Kind::kStd || IsFloatFieldType(type);
}

int64_t ValueOf(TnxSqlContext& context, const TnxSqlSELECT::TopValue& value) {
  return value.expression ? value.expression->GetValue(context).ToInt64() : value.number;
}

}  // namespace

// Binding

BoundSelect::BoundSelect(TnxSqlContext& context, TnxSqlSELECT& select)
    : select_(select),
      columns_(context, select),
      aggregates_(CollectAggregates(context, select)),
      grouped_(select.group_by || select.having || !aggregates_.empty()),
      ordering_(context, select, columns_, grouped_),
      result_(context.Database().CreateResultTable(DefineResult(context))),
      writer_(*result_, select.into.Empty() ? BlobCopyOf(context) : BlobCopy::kByValue),
      is_scalar_(dynamic_cast<TnxSqlFacSub*>(select.Parent()) != nullptr) {
  ordering_.UseResult(*result_);
  int32_t number = 0;
  for (const Column& column : columns_.All()) {
    writer_.Add(column.source, number++);
    TnxSqlExprNode* expression = column.source.expression;
    if (expression && expression->CallsStoredFunction(context))
      (grouped_ ? groups_call_functions_ : calls_functions_) = true;
  }
  TnxSqlExprNode* first = columns_.All().front().source.expression;
  numbers_rows_ = !grouped_ && first != nullptr && first->As<TnxSqlsfSystemRow>() != nullptr;
  has_repetitions_ = select.distinct && !HasUniqueRows();
  if (grouped_) {
    BindGroups(context);
  } else if (select.distinct) {
    std::vector<TnxSqlFieldProxy*> keys;
    for (const Column& column : columns_.All()) keys.push_back(column.source.field);
    iteration_.emplace(context, select, columns_, keys, aggregates_);
  }
}

void BoundSelect::BindGroups(TnxSqlContext& context) {
  std::vector<TnxSqlFieldProxy*> keys = FindGroupColumns(context, select_);
  CheckGroupedSelection(context, select_, columns_, keys, aggregates_);
  if (!keys.empty()) iteration_.emplace(context, select_, columns_, keys, aggregates_);
  // Hashing needs no order, but the log and a LIST show that an index was taken for it.
  if (select_.Sources().size() == 1 && (context.Log().Logging() || ShowsOrderOfReading(select_))) {
    for (const TnxSqlFieldProxy* key : keys)
      group_order_.push_back({.column = key, .locale = key->GetLocaleDescriptor()});
  }
  for (TnxSqlAggregate* aggregate : aggregates_)
    calls_functions_ |= aggregate->CallsStoredFunction(context);
  groups_call_functions_ |= select_.having && select_.having->CallsStoredFunction(context);
  const bool once =
      calls_functions_ || (select_.where && select_.where->CallsStoredFunction(context));
  grouping_ = std::make_unique<Grouping>(context, std::move(keys), aggregates_, once);
  shortcut_ = FindShortcut(context);
  any_order_ = !once && std::ranges::none_of(aggregates_, [&](TnxSqlAggregate* aggregate) {
    return DependsOnOrder(context, *aggregate);
  });
  if (shortcut_ == Shortcut::kFirstInOrder) BindExtreme(context);
}

TnxSqlFieldDefList BoundSelect::DefineResult(TnxSqlContext& context) const {
  const bool only_aggregates = std::ranges::all_of(columns_.All(), [](const Column& column) {
    return column.source.expression != nullptr && column.source.expression->IsAggregate(true);
  });
  TnxSqlFieldDefList definitions;
  for (const Column& column : columns_.All()) {
    TnxSqlColumnDef definition = column.source.Define(context, column.name);
    definition.no_client_access = column.item == nullptr;
    if (select_.distinct) CheckDistinctType(column, definition.type);
    if (grouped_ && !select_.group_by) {
      if (!only_aggregates && IsIntegerFieldType(definition.type))
        definition.type = TnxFieldType::nxtInt64;
      if (only_aggregates && definition.type == TnxFieldType::nxtBCD)
        definition.units = std::max(definition.units, kMostBcdDigits - definition.decimals);
    }
    definitions.AddField(std::move(definition));
  }
  return definitions;
}

bool BoundSelect::HasUniqueRows() const {
  if (grouped_) return !select_.group_by;
  // What DISTINCT makes of a join or a copy is sorted, also where that rewriting was spared.
  if (select_.Sources().size() > 1 || select_.flattening.MayJoin() ||
      select_.from->items[0].wrapped)
    return false;
  const TnxSqlTableProxy& table = select_.Sources().front()->Table();
  if (!table.IsStored()) return false;
  std::vector<int32_t> fields;
  for (const Column& column : columns_.All()) {
    if (column.source.field == nullptr || !select_.Owns(*column.source.field)) return false;
    fields.push_back(column.source.field->Number());
  }
  return HasIndexWithinFields(table, fields, select_.lists_keys);
}

BoundSelect::Shortcut BoundSelect::FindShortcut(TnxSqlContext& context) const {
  if (select_.group_by || aggregates_.size() != 1 || select_.Sources().size() > 1)
    return Shortcut::kNone;
  TnxSqlAggregate& aggregate = *aggregates_.front();
  if (!aggregate.argument)
    return SelectsOnly(aggregate) && select_.Condition() == nullptr ? Shortcut::kCountRows
                                                                    : Shortcut::kNone;
  const TnxSqlFieldProxy* column = aggregate.argument->GetFieldProxy(context);
  if (column == nullptr || !select_.Owns(*column)) return Shortcut::kNone;
  // An index orders 8-bit text without a locale by its bytes, and MIN by its characters.
  const bool by_bytes = IsCharacterFieldType(column->GetType()) && column->GetLocale() == 0 &&
                        column->GetType() != TnxFieldType::nxtWideString;
  return (aggregate.kind == Kind::kMin || aggregate.kind == Kind::kMax) && !by_bytes
             ? Shortcut::kFirstInOrder
             : Shortcut::kNone;
}

bool BoundSelect::SelectsOnly(const TnxSqlAggregate& aggregate) const {
  TnxSqlExprNode* first = columns_.All().front().source.expression;
  return columns_.All().size() == 1 && first && first->As<TnxSqlAggregate>() == &aggregate &&
         !select_.having;
}

void BoundSelect::BindExtreme(TnxSqlContext& context) {
  const TnxSqlAggregate& aggregate = *aggregates_.front();
  const TnxSqlFieldProxy& column = *aggregate.argument->GetFieldProxy(context);
  const bool ascending = aggregate.kind == Kind::kMin;
  extreme_key_ = {&column, ascending,
                  ascending ? TnxNullBehaviour::nbTop : TnxNullBehaviour::nbBottom, false,
                  IsCharacterFieldType(column.GetType()) ? column.GetLocaleDescriptor() : nullptr};
  only_extreme_ = any_order_ && SelectsOnly(aggregate) && !select_.top_count.IsWritten() &&
                  select_.into.Empty();
}

// Running

uint64_t BoundSelect::Fill(TnxSqlContext& context) {
  const Top top = EvaluateTop(context);
  RefreshTables(context);
  rows_read_ = 0;
  StatementLog& log = context.Log();
  if (select_.group_by) log.Log("Grouped query");
  if (select_.distinct && !grouped_) log.LogVerbose("*** Distinct query");
  if (iteration_) iteration_->Log(log);
  const bool in_order = WriteAll(context, top);
  if (grouped_ && has_repetitions_) MakeDistinct(*result_);
  SortAndCut(context, top, in_order);
  if (numbers_rows_) NumberRows();
  return rows_read_;
}

bool BoundSelect::WriteAll(TnxSqlContext& context, const Top& top) {
  const auto write = [&] {
    if (!grouped_ && !has_repetitions_) return WriteRows(context, top);
    shortcut_ == Shortcut::kCountRows ? WriteRowCount()
    : grouped_                        ? WriteGroups(context)
                                      : WriteDistinctRows(context);
    return false;
  };
  if (!iteration_ || !iteration_->Serves()) return write();
  if (iteration_->Groups() != nullptr) {
    WriteKeyGroups(context, top);
    return false;
  }
  StatementLog silent;
  const ScopeExit restore([&context, &log = context.Log()] { context.UseLog(log); });
  context.UseLog(silent);
  return write();
}

// Groups are sorted without a word, and so are keys that are ordered by their only column.
bool BoundSelect::WarnsOfSorting() const {
  if (!iteration_ || !iteration_->Serves()) return !grouped_;
  return group_order_.size() != 1 || ordering_.Keys().size() != 1 ||
         ordering_.Keys().front().column != group_order_.front().column;
}

void BoundSelect::SortAndCut(TnxSqlContext& context, const Top& top, bool in_order) {
  if (!in_order && !ordering_.Empty()) {
    if (WarnsOfSorting()) {
      context.Log().Log("*** WARNING - no fitting index for row ordering found! ***");
      context.Log().Log("Applying manual ordering");
    }
    ordering_.Sort();
  }
  if (top.percent) {
    const uint64_t rows = RowStoreOf(*result_).Count();
    KeepRowRange(*result_, top.skip, std::min<uint64_t>(*top.count, 100) * rows / 100);
  } else if (top.count && !in_order) {
    KeepRowRange(*result_, top.skip, *top.count);
  }
}

bool BoundSelect::FindsRow(TnxSqlContext& context) {
  RefreshTables(context);
  bool found = false;
  Build(context, {.limit = 1}, [&](const RowBatch&, RowSet) { return !(found = true); });
  return found;
}

std::optional<Variant> BoundSelect::FindExtreme(TnxSqlContext& context) {
  if (!only_extreme_ || context.Log().Logging()) return std::nullopt;
  RefreshTables(context);
  const TnxSqlFieldProxy& column = *extreme_key_.column;
  Variant value = Variant::Null();
  const auto read = [&](const RowBatch& batch, RowSet rows) {
    value = column.GetValueIn(batch.RecordsOf(column.Row())[rows.front()]);
    return false;
  };
  const RowsBuilt built =
      Build(context, {.order = {&extreme_key_, 1}, .limit = 1, .any_order = true}, read);
  only_extreme_ = built.in_order;
  if (built.rows_taken > 0 && (!built.in_order || value.IsEmptyOrNull())) return std::nullopt;
  return value;
}

BoundSelect::Top BoundSelect::EvaluateTop(TnxSqlContext& context) const {
  if (!select_.top_count.IsWritten()) return {};
  const int64_t count = ValueOf(context, select_.top_count);
  const int64_t start = ValueOf(context, select_.top_start);
  if (count < 0) throw EnxInternalSQLException("TOP must specify a value >= 0");
  if (start < 1 && start != -1)
    throw EnxInternalSQLException("The optional start value on TOP must be 1 or greater");
  // No result has more rows than 32 bits count.
  const auto bounded = [](int64_t rows) { return std::clamp<int64_t>(rows, 0, UINT32_MAX); };
  return {static_cast<uint64_t>(bounded(start - 1)), bounded(count), select_.top_percent};
}

void BoundSelect::MakeBuilder(TnxSqlContext& context) {
  TableExpression source{.kind = TableExpression::Kind::kSelect,
                         .owner = &select_,
                         .tables = {},
                         .condition = select_.Condition(),
                         .subquery_operand = select_.IsSubqueryOperand(),
                         .as_stored = select_.Sources().size() == 1 &&
                                      select_.from->items[0].wrapped &&
                                      ShowsOrderOfReading(select_)};
  for (TnxSqlTableRef* item : select_.Sources()) {
    source.tables.push_back(&item->Table());
    // The rows of a join may be kept while the rows around the SELECT change.
    if (item->Join() != nullptr && source.condition && !select_.IsCorrelated(context)) {
      item->Join()->ExpectCondition(*source.condition, [](const TnxSqlFieldProxy& column) {
        return &column.Table().GetField(column.Number());
      });
    }
  }
  if (source.tables.size() > 1 && source.condition && source.condition->GetContainsPredicate()) {
    throw EnxInternalSQLException(
        "CONTAINS search on multi-table queries is not currently supported");
  }
  source.columns = ColumnsInUse(context);
  builder_.emplace(std::move(source));
}

std::vector<const TnxSqlFieldProxy*> BoundSelect::ColumnsInUse(TnxSqlContext& context) const {
  std::vector<const TnxSqlFieldProxy*> columns;
  const bool makes_rows = !IsPlain() || dynamic_cast<TnxSqlCPExists*>(select_.Parent()) == nullptr;
  if (makes_rows) {
    for (const auto& item : select_.from->items) {
      for (const FromColumn& column : item->Columns()) {
        if (column.used) columns.push_back(column.field);
      }
    }
  }
  if (TnxSqlCondExp* condition = select_.Condition()) {
    condition->ForEach<TnxSqlFieldRef>([&](TnxSqlFieldRef& name) {
      if (name.Resolve(context, /*raise=*/false) == TnxSqlFieldRef::Meaning::kColumn)
        columns.push_back(name.Column(context));
    });
  }
  return columns;
}

void BoundSelect::RefreshTables(TnxSqlContext& context) {
  if (!builder_) MakeBuilder(context);
  for (TnxSqlTableRef* source : select_.Sources()) source->Refresh(context);
}

RowsBuilt BoundSelect::Build(TnxSqlContext& context, RowRequest request, RowSink sink) {
  TnxSqlCondExp* condition = select_.Condition();
  if (condition != nullptr && condition->IsConstant(context) &&
      condition->Test(context) != TnxSqlTriState::kTrue)
    return {};
  request.one_by_one = calls_functions_;
  const RowsBuilt built = builder_->BuildRows(context, request, sink);
  rows_read_ = built.rows_read;
  return built;
}

bool BoundSelect::WriteRows(TnxSqlContext& context, const Top& top) {
  const auto write = [&](const RowBatch& batch, RowSet rows) {
    writer_.Write(context, batch, rows);
    return true;
  };
  if (ordering_.DropsRows()) {
    Build(context, {}, write);
    return false;
  }
  RowRequest request{.order = ordering_.Keys()};
  if (!top.percent) {
    request.skip = top.skip;
    request.limit = is_scalar_ ? std::min<uint64_t>(top.count.value_or(2), 2) : top.count;
  }
  if (request.limit && !ordering_.Empty()) return WriteFirstRows(context, request);
  return Build(context, request, write).in_order;
}

// Where they come in no order, one that belongs behind the last that is needed so far never will
// be.
bool BoundSelect::WriteFirstRows(TnxSqlContext& context, const RowRequest& request) {
  const uint64_t needed = request.skip + *request.limit;
  std::vector<std::byte> last;
  const auto write = [&](const RowBatch& batch, RowSet rows) {
    writer_.Write(context, batch, rows, [&](const std::byte* record) {
      return last.empty() || ordering_.Order().Compare(record, last.data()) < 0;
    });
    if (needed > 0 && RowStoreOf(*result_).Count() >= 2 * needed + kSpareRows) {
      ordering_.Sort();
      KeepRowRange(*result_, 0, needed);
      RowStore::Reader reader(RowStoreOf(*result_));
      const std::byte* record = reader.Row(static_cast<uint32_t>(needed - 1));
      last.assign(record, record + result_->RecordLength());
    }
    return true;
  };
  return Build(context, request, write).in_order;
}

void BoundSelect::WriteDistinctRows(TnxSqlContext& context) {
  {
    std::vector<TnxSqlFieldProxy*> sources;
    for (const Column& column : columns_.All()) sources.push_back(column.source.field);
    RepetitionFilter filter(context.Database().Cache(), std::move(sources));
    DistinctRows seen(*result_);
    Build(context, {}, [&](const RowBatch& batch, RowSet rows) {
      Values::RowList room;
      rows = filter.Pass(batch, rows, room);
      if (rows.empty()) return true;
      writer_.Write(context, batch, rows,
                    [&](const std::byte* record) { return seen.IsNew(record); });
      return true;
    });
  }
  SortRecords(*result_, OrderByFirstColumns(*result_, result_->Fields().size()));
}

void BoundSelect::WriteGroups(TnxSqlContext& context) {
  StatementLog& log = context.Log();
  const bool logged = select_.group_by && log.Logging();
  Ticks start = logged ? NowTicks() : 0;
  if (logged) log.LogVerbose("Building sorted intermediate result");
  // When the rows are read again, it may be for a group that has several spellings.
  bool any_order = any_order_;
  grouping_->Collect(context, [&](RowSink sink) {
    if (shortcut_ == Shortcut::kFirstInOrder) return BuildFirstInOrder(context, sink);
    Build(context, {.order = group_order_, .any_order = std::exchange(any_order, false)}, sink);
  });
  if (logged) {
    const Ticks before = std::exchange(start, NowTicks());
    log.Log("Elapsed (intermediate result):{}", start - before);
    log.LogVerbose("Grouping result");
  }
  grouping_->ForEachGroup([&](const RowBatch& batch, RowSet groups) {
    if (!groups_call_functions_) return WriteAcceptedGroups(context, batch, groups);
    for (const RowNumber& group : groups) WriteAcceptedGroups(context, batch, {&group, 1});
  });
  if (logged) {
    log.Log("Groups written:{}", RowStoreOf(*result_).Count());
    log.Log("Elapsed (grouping):{}", NowTicks() - start);
  }
}

void BoundSelect::WriteAcceptedGroups(TnxSqlContext& context, const RowBatch& batch,
                                      RowSet groups) {
  Values::RowList room;
  if (select_.having) groups = select_.having->Select(context, batch, groups, room);
  if (!groups.empty()) writer_.Write(context, batch, groups);
}

// Ends early where the groups that TOP wants come first.
void BoundSelect::WriteKeyGroups(TnxSqlContext& context, const Top& top) {
  KeyGroups& groups = *iteration_->Groups();
  const std::optional<Direction> direction =
      ordering_.Empty() ? Direction::kForward : groups.DirectionOf(ordering_.Keys());
  const bool may_end = top.count && !top.percent && direction && !ordering_.DropsRows() &&
                       !(grouped_ && has_repetitions_);
  const uint64_t needed = may_end ? top.skip + *top.count : UINT64_MAX;
  const Values values;
  groups.ForEach(direction.value_or(Direction::kForward), [&](uint64_t rows) {
    for (TnxSqlAggregate* count : aggregates_) {
      count->Reset();
      if (count->argument && count->argument->IsNull(context)) continue;
      for (uint64_t done = 0; done < rows; done += kMostRows)
        count->Accumulate(values, FirstRows(std::min<uint64_t>(rows - done, kMostRows)));
    }
    writer_.WriteCurrent(context);
    return RowStoreOf(*result_).Count() < needed;
  });
}

void BoundSelect::WriteRowCount() {
  result_->InitRecord();
  result_->Fields().front().SetValue(Variant(select_.Sources().front()->Table().GetRecordCount()));
  result_->InsertRecord();
}

// For MIN and MAX: where an index gives the order, the first value that isn't NULL is enough.
void BoundSelect::BuildFirstInOrder(TnxSqlContext& context, RowSink sink) {
  const auto has_value = [&] { return !aggregates_.front()->IsNull(context); };
  RowRequest request{.order = {&extreme_key_, 1}, .limit = 1, .any_order = any_order_};
  const RowsBuilt first = Build(context, request, sink);
  if (!first.in_order || first.rows_taken == 0 || has_value()) return;
  request.limit.reset();
  Build(context, request,
        [&](const RowBatch& batch, RowSet rows) { return sink(batch, rows) && !has_value(); });
}

void BoundSelect::NumberRows() {
  uint32_t number = 0;
  RewriteRecords(*result_, [&](std::byte* record) {
    result_->Fields().front().SetValueIn(record, Variant(++number));
    return true;
  });
}

}  // namespace nx
