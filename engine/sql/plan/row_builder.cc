#include "engine/sql/plan/row_builder.h"

#include <algorithm>
#include <array>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "engine/base/locale/letter_case.h"
#include "engine/base/scope_exit.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/access/change_watch.h"
#include "engine/sql/plan/access/contradictions.h"
#include "engine/sql/plan/access/full_text.h"
#include "engine/sql/plan/access/rows_found_first.h"
#include "engine/sql/plan/choice/join_costs.h"
#include "engine/sql/plan/join/hash_join.h"
#include "engine/sql/plan/join/merge_join.h"
#include "engine/sql/plan/join/ordered_rows.h"
#include "engine/sql/plan/join/outer_steps.h"
#include "engine/sql/plan/join/standard_join.h"
#include "engine/sql/table/page_scan.h"
#include "engine/sql/tree/root_node.h"

namespace nx {
namespace {

// Stands between a plan and the caller's sink. Applies skip and limit.
class RowAcceptor {
 public:
  RowAcceptor(const RowRequest& request, RowSink sink) : request_(request), sink_(sink) {}

  // Called before the first row. Returns false when no row is wanted.
  bool Begin(bool in_order) {
    in_order_ = in_order;
    page_ = in_order ? RowPage{request_.skip, request_.limit.value_or(UINT64_MAX)} : RowPage();
    return page_.limit > 0;
  }

  bool operator()(const RowBatch& batch, RowSet rows) {
    const uint64_t skipped = std::min<uint64_t>(rows.size(), page_.skip);
    page_.skip -= skipped;
    rows = rows.subspan(skipped, std::min(rows.size() - skipped, page_.limit));
    if (rows.empty()) return true;
    taken_ += rows.size();
    page_.limit -= rows.size();
    if (sink_(batch, rows) && page_.limit > 0) return true;
    if (batch.sources.size() == 1) unneeded_ = batch.count - 1 - rows.back();
    return false;
  }

  // What it still wants.
  [[nodiscard]] RowPage& Page() { return page_; }
  [[nodiscard]] uint64_t Accepted() const {
    return (in_order_ ? request_.skip - page_.skip : 0) + taken_;
  }
  [[nodiscard]] RowsBuilt Outcome(uint64_t rows_read) const {
    return {rows_read - std::min(rows_read, unneeded_), taken_, in_order_, gave_up_};
  }
  void GiveUp() { gave_up_ = true; }

 private:
  const RowRequest& request_;
  RowSink sink_;
  bool in_order_ = true;
  bool gave_up_ = false;
  RowPage page_;
  uint64_t taken_ = 0;
  uint64_t unneeded_ = 0;  // rows of the last batch behind the last one taken
};

// The only table name that the factors accept in the column TABLE_NAME, in upper or lower case.
std::optional<std::string> WantedTableName(TnxSqlContext& context, const TnxSqlTableProxy& table,
                                           const Factors& factors) {
  std::optional<std::u16string> wanted;
  for (TnxSqlCondFactor* factor : factors) {
    const auto key = factor->Comparison() ? KeyFactor::Of(context, *factor, table) : std::nullopt;
    if (!key || key->operation != SqlOperator::kEqual ||
        !EqualIgnoringAsciiCase(key->column->GetName(), "TABLE_NAME"))
      continue;
    auto& argument = dynamic_cast<TnxSqlSimpleExpression&>(*key->argument);
    if (!argument.IsConstant(context) || argument.IsNull(context)) continue;
    std::u16string name = UpperCase(argument.GetValue(context).ToText());
    if (wanted && *wanted != name) return std::nullopt;
    wanted = std::move(name);
  }
  return wanted ? std::optional(ToUtf8(*wanted)) : std::nullopt;
}

// What a statement does for the rows beside reading the tables of its plan.
struct OtherWork {
  void AddCondition(TnxSqlContext& context, TnxSqlCondExp* condition) {
    if (condition == nullptr) return;
    for (const auto& term : condition->terms) {
      for (const auto& factor : term->factors) {
        if (IsPlain(context, *factor)) continue;
        calls_functions = calls_functions || factor->CallsStoredFunction(context);
        Add(context, *factor);
      }
    }
  }
  void Add(TnxSqlContext& context, TnxSqlNode& top) {
    const auto look = [&](TnxSqlNode& node) {
      if (auto* name = FastCast<TnxSqlFieldRef>(&node)) {
        may_change_tables = may_change_tables || name->MayChangeTables(context);
      } else {
        runs_queries = runs_queries || FastCast<TnxSqlRootNode>(&node) != nullptr;
      }
    };
    top.ForEachNode(look, /*enter_queries=*/true);
  }

  bool calls_functions = false;  // in a condition, but not in a subquery
  bool runs_queries = false;
  bool may_change_tables = false;  // by a function, also inside a subquery
};

}  // namespace

// What a builder keeps between its runs.
class TnxSqlRowBuilder::Plan {
 public:
  // The expression must outlive the plan.
  Plan(TnxSqlContext& context, const TableExpression& expression);

  // False once a table has gained or lost an index, or if the run has other switches.
  [[nodiscard]] bool IsValid(const TnxSqlContext& context) const;
  // One run of the builder, which is silent unless it `logs`.
  RowsBuilt BuildRows(TnxSqlContext& context, const RowRequest& request, RowSink sink, bool logs);

 private:
  // TOP with ORDER BY has two ways: to read in the order of an index until there are enough rows,
  // or to find all rows, which the caller sorts. Estimates tell which one to try first, but may be
  // wrong by far. So a way gives up after some rows. Then the other one may read four times as
  // many.
  struct Turn {
    uint64_t run = 0;  // of the context
    bool in_order = true;
    uint64_t most_rows = 0;  // 0 as long as nothing was estimated
  };
  // A table as it was when the plan was made.
  struct Table {
    TnxSqlTableProxy* proxy;
    const TnxBaseTableDescriptor* descriptor;
    std::string index;  // that was active
    ChangeWatch watch = {};
  };

  void DropStaleIndices(TnxSqlContext& context);
  void NarrowSystemTables(TnxSqlContext& context) const;
  void RestoreIndices() const;
  void LogStart(StatementLog& log) const;
  // Joins two tables by a hash join or a merge join. Returns false, without any row, if neither is
  // possible and pays. The log calls both unsuitable then, even if there is only one table.
  bool RunBinaryJoin(PlanRun& run, const RowRequest& request, RowSink sink);
  [[nodiscard]] bool FindsFewPartnersByIndex(TnxSqlContext& context,
                                             const RowRequest& request) const;
  // Reads the first rows of an ORDER BY by OrderedRows. Returns false, without any row, if that
  // isn't possible or doesn't pay.
  bool RunInOrder(PlanRun& run, const RowRequest& request, RowAcceptor& acceptor, RowSink sink);
  // Decides whether to read in order now.
  bool TakesTurnInOrder(PlanRun& run, const RowRequest& request);
  // If the way has given up, it's the other one's turn.
  void EndTurn(const PlanRun& run, RowAcceptor& acceptor);
  bool OrderPays(PlanRun& run, const RowRequest& request);
  // Makes the plan of the standard join, unless there is one. Returns false if that needs samples
  // of the tables, and `may_sample` says no.
  bool PlanStandardJoin(PlanRun& run, FunctionRef<bool()> may_sample);
  void RunStandardJoin(PlanRun& run, const RowRequest& request, RowAcceptor& acceptor,
                       RowSink sink);

  const TableExpression& expression_;
  const bool optimize_;
  TnxSqlCPContains* full_text_ = nullptr;
  bool calls_function_ = false;
  bool runs_queries_ = false;
  bool may_change_tables_ = false;
  bool has_query_ = false;  // in the condition, also one that isn't correlated and so has one value
  std::vector<Table> tables_;
  std::optional<Contradictions> contradictions_;  // unless an outer join keeps rows all the same
  TableFilters filters_;
  std::optional<JoinCondition> binary_;
  // Searches in an index were found to cost less than a hash join. That holds for later runs too:
  // to plan again would cost more than a few searches. Should there be many, the loops of the
  // standard join keep the inner table in memory.
  bool searches_partners_ = false;
  std::optional<OrderedRows> ordered_;  // for the last request
  std::optional<StandardJoin> standard_;
  // Whether the standard join finds all rows soon, since it was planned without samples. Not known
  // before the first TOP with ORDER BY.
  std::optional<bool> finds_soon_;
  std::optional<OuterSteps> outer_;
  Turn turn_;

  StatementLog no_log_;
};

TnxSqlRowBuilder::Plan::Plan(TnxSqlContext& context, const TableExpression& expression)
    : expression_(expression), optimize_(context.optimize), filters_(context, expression) {
  TnxSqlCondExp* const condition = expression.condition;
  if (condition != nullptr) full_text_ = condition->GetContainsPredicate();
  if (full_text_ != nullptr && expression.tables.size() > 1)
    throw EnxInternalSQLException(
        "CONTAINS search on multi-table queries is not currently supported");
  OtherWork other_work;
  other_work.AddCondition(context, condition);
  calls_function_ = other_work.calls_functions;
  other_work.AddCondition(context, expression.last_condition);
  for (const TableExpression::OuterTables& outer : expression.outer_tables)
    other_work.AddCondition(context, outer.on);
  for (TnxSqlNode* part : expression.computed) other_work.Add(context, *part);
  runs_queries_ = other_work.runs_queries;
  may_change_tables_ = other_work.may_change_tables;
  has_query_ = condition != nullptr && HoldsQuery(*condition);
  if (condition != nullptr && expression.join_type == JoinType::kInner && optimize_)
    contradictions_.emplace(context, TermsOf(condition));
  NarrowSystemTables(context);
  if (condition != nullptr && expression.tables.size() == 2 && !expression.subquery_operand)
    binary_ = JoinCondition::SplitJoinCondition(context, expression, filters_);

  std::vector<TnxSqlTableProxy*> all = expression.tables;
  for (const TableExpression::OuterTables& outer : expression.outer_tables)
    all.insert(all.end(), outer.tables.begin(), outer.tables.end());
  for (TnxSqlTableProxy* table : all) {
    if (table->HasTemporaryIndexes()) table->DropTemporaryIndexes();
    const IndexInfo* index = table->ActiveIndex();
    const bool complete =
        index != nullptr && (index->name == kSequentialAccessIndex || HoldsAllRows(*index));
    tables_.push_back({table, &table->Descriptor(), std::string(complete ? index->name : "")});
    table->SetIndex(tables_.back().index);
  }
}

bool TnxSqlRowBuilder::Plan::IsValid(const TnxSqlContext& context) const {
  return optimize_ == context.optimize && std::ranges::all_of(tables_, [](const Table& table) {
           return table.descriptor == &table.proxy->Descriptor();
         });
}

RowsBuilt TnxSqlRowBuilder::Plan::BuildRows(TnxSqlContext& context, const RowRequest& request,
                                            RowSink sink, bool logs) {
  DropStaleIndices(context);
  const bool one_by_one = request.one_by_one || calls_function_;
  const bool has_outer = !expression_.outer_tables.empty();
  PlanRun run{context, logs ? context.Log() : no_log_, one_by_one,
              one_by_one || runs_queries_ || has_outer};
  run.finds_rows_first = may_change_tables_;
  run.wants_few = request.limit.has_value();
  if (expression_.columns) run.columns = &*expression_.columns;
  if (run.log.Logging()) LogStart(run.log);
  RowAcceptor acceptor(request, sink);
  if (contradictions_ && contradictions_->RefuseAllRows(context)) return acceptor.Outcome(0);
  // Often no row comes to the outer joins. So they are planned for the first one.
  bool outer_runs = false;
  const ScopeExit end([&] {
    if (outer_runs) outer_->End();
  });
  const auto join_outer = [&](const RowBatch& batch, RowSet rows) {
    if (!outer_runs) {
      if (expression_.fill_outer) {
        expression_.fill_outer(context);
        DropStaleIndices(context);
      }
      if (!outer_) outer_.emplace(run, expression_);
      outer_->Begin(run);
      outer_runs = true;
    }
    return outer_->Join(run, batch, rows, acceptor);
  };
  const RowSink take = has_outer ? RowSink(join_outer) : RowSink(acceptor);

  // The first way that doesn't refuse is taken. RunStandardJoin never refuses. For a single table,
  // it tries RunInOrder itself, once no index gives the whole order.
  if (expression_.tables.size() > 1 && RunInOrder(run, request, acceptor, take))
    return acceptor.Outcome(run.rows_read);
  if (expression_.condition != nullptr && acceptor.Begin(request.order.empty()) &&
      RunBinaryJoin(run, request, take))
    return acceptor.Outcome(run.rows_read);

  const Ticks start = run.log.Logging() ? NowTicks() : 0;
  RunStandardJoin(run, request, acceptor, take);
  if (run.log.Logging()) {
    run.log.Log("Rows written: {}", CountText(acceptor.Accepted()));
    run.log.Log("Elapsed in rowbuilder:{}", NowTicks() - start);
    run.log.Log("");
  }
  if (expression_.subquery_operand && run.log.Verbose()) {
    run.log.Log("Rowset used as column sub-query - only this first pass is logged");
    run.log.Log("");
  }
  return acceptor.Outcome(run.rows_read);
}

// Temporary indices hold the rows as they were when the index was built.
void TnxSqlRowBuilder::Plan::DropStaleIndices(TnxSqlContext& context) {
  for (Table& table : tables_) {
    if (table.watch.NoticesChange(context, *table.proxy) && table.proxy->HasTemporaryIndexes())
      table.proxy->DropTemporaryIndexes();
  }
}

// When the WHERE asks a system table about one table, the others needn't be opened for it.
void TnxSqlRowBuilder::Plan::NarrowSystemTables(TnxSqlContext& context) const {
  const std::vector<Factors> terms = TermsOf(expression_.condition);
  const bool own_where = expression_.kind == TableExpression::Kind::kSelect && terms.size() == 1;
  for (TnxSqlTableProxy* table : expression_.tables) {
    if (!table->IsSystemTable()) continue;
    table->PrepareForCondition(
        WantedTableName(context, *table, own_where ? terms.front() : filters_.For(*table)));
  }
}

// Called after a way of joining that may have changed the active indices.
void TnxSqlRowBuilder::Plan::RestoreIndices() const {
  for (const Table& table : tables_) table.proxy->SetIndex(table.index);
}

void TnxSqlRowBuilder::Plan::LogStart(StatementLog& log) const {
  log.Log("");
  log.Log("Processing row build on behalf of");
  const StatementLog::Indent indent(log);
  if (expression_.owner != nullptr) log.Log("{}", expression_.owner->GetSqlText());
  log.Log("");
  log.Log("Participating tables:");
  std::string names;
  for (TnxSqlTableProxy* table : expression_.tables) {
    const std::string name = TableDisplayName(*table);
    if (log.Verbose()) log.Log("{} - Rows in table:{}", name, CountText(table->GetRecordCount()));
    names += name + ", ";
  }
  log.Log("{}", names);
  log.Log("");
}

bool TnxSqlRowBuilder::Plan::RunBinaryJoin(PlanRun& run, const RowRequest& request, RowSink sink) {
  searches_partners_ =
      searches_partners_ || (binary_ && FindsFewPartnersByIndex(run.context, request));
  // Both ways keep rows for later.
  const bool joins = binary_ && !searches_partners_ &&
                     std::ranges::none_of(expression_.tables, [&](const TnxSqlTableProxy* table) {
                       return MayLoseBlobs(run, *table);
                     });
  if (joins) {
    RestoreIndices();
    if (ConsiderHashJoin(run, expression_, *binary_, sink)) return true;
  }
  run.log.Log("Hash join deemed unsuitable");
  if (joins) {
    if (ConsiderMergeJoin(run, expression_, *binary_, sink)) return true;
    RestoreIndices();
  }
  run.log.Log("Merge join deemed unsuitable");
  run.log.Log("Using standard join");
  return false;
}

// True if an index finds the few partners that are wanted. Then the loops of a standard join cost
// far less than reading both tables:
//
//   SELECT ... FROM lines l, items i WHERE i.id = l.item AND l.ordered = 7
//   SELECT TOP 10 ... FROM lines l, items i WHERE i.id = l.item
bool TnxSqlRowBuilder::Plan::FindsFewPartnersByIndex(TnxSqlContext& context,
                                                     const RowRequest& request) const {
  if (!optimize_ || binary_->failing != nullptr || binary_->HasSystemTable()) return false;
  std::optional<uint64_t> wanted;
  if (request.limit && request.order.empty()) wanted = request.skip + *request.limit;
  const JoinTerm term(context, expression_.tables, binary_->AllFactors());
  SampledTables samples;
  JoinCosts costs(context, samples, term);
  return std::ranges::any_of(std::array{0U, 1U}, [&](size_t outer) {
    return !binary_->sides[1 - outer].preserved && costs.SearchesBeatHashing(outer, wanted);
  });
}

bool TnxSqlRowBuilder::Plan::PlanStandardJoin(PlanRun& run, FunctionRef<bool()> may_sample) {
  if (standard_ && !standard_->SuitsValues(run)) standard_.reset();
  if (standard_) return true;
  std::optional<std::vector<AccessPath>> paths(std::in_place);
  if (expression_.condition != nullptr && optimize_)
    paths = AnalyzeRelations(run, expression_, filters_, may_sample);
  if (paths) standard_.emplace(run, expression_, filters_, *std::move(paths));
  return standard_.has_value();
}

bool TnxSqlRowBuilder::Plan::TakesTurnInOrder(PlanRun& run, const RowRequest& request) {
  if (turn_.run != run.context.Run()) turn_ = {run.context.Run()};
  if (!turn_.in_order) return false;
  // A join that finds its few rows soon needs no second plan. One of two tables has little to plan.
  const bool may_find_soon = turn_.most_rows == 0 && expression_.tables.size() > 2 &&
                             expression_.condition != nullptr && optimize_ && !run.one_by_one &&
                             !run.log.Logging();
  if (may_find_soon && !finds_soon_ && !standard_) {
    finds_soon_ = true;
    const auto may_sample = [&] {
      finds_soon_ = false;
      return !OrderPays(run, request);
    };
    return turn_.in_order = !PlanStandardJoin(run, may_sample);
  }
  finds_soon_ = finds_soon_.value_or(false) && standard_ && standard_->SuitsValues(run);
  return turn_.in_order = !(may_find_soon && *finds_soon_) && OrderPays(run, request);
}

bool TnxSqlRowBuilder::Plan::OrderPays(PlanRun& run, const RowRequest& request) {
  if (!ordered_ || !ordered_->Serves(request) || run.log.Logging())
    ordered_.emplace(run, expression_, request);
  if (!ordered_->CanRun(run)) {
    turn_.most_rows = UINT64_MAX;
    return turn_.in_order = false;
  }
  if (turn_.most_rows > 0) return true;
  turn_.in_order = ordered_->IsWorthwhile(run);
  turn_.most_rows = ordered_->RowsOfFirstTurn();
  return turn_.in_order;
}

void TnxSqlRowBuilder::Plan::EndTurn(const PlanRun& run, RowAcceptor& acceptor) {
  if (!run.gave_up) return;
  acceptor.GiveUp();
  turn_.in_order = !turn_.in_order;
  turn_.most_rows *= kFarMoreRows;
}

bool TnxSqlRowBuilder::Plan::RunInOrder(PlanRun& run, const RowRequest& request,
                                        RowAcceptor& acceptor, RowSink sink) {
  if (request.sorted_keys == nullptr || full_text_ != nullptr || !TakesTurnInOrder(run, request))
    return false;
  const bool in_order = ordered_->SortedKeys() == request.order.size() && !request.only_different;
  if (!in_order) *request.sorted_keys = ordered_->SortedKeys();
  if (!acceptor.Begin(in_order)) return true;
  run.most_rows = turn_.most_rows;
  ordered_->Run(run, sink);
  EndTurn(run, acceptor);
  RestoreIndices();
  return true;
}

void TnxSqlRowBuilder::Plan::RunStandardJoin(PlanRun& run, const RowRequest& request,
                                             RowAcceptor& acceptor, RowSink sink) {
  PlanStandardJoin(run, [] { return true; });
  bool in_order = standard_->ChooseOrder(run, full_text_ ? RowRequest() : request);
  if (!in_order && expression_.tables.size() == 1 && RunInOrder(run, request, acceptor, sink))
    return;
  const bool takes_turns = !in_order && request.sorted_keys != nullptr && full_text_ == nullptr;
  // A correlated subquery keeps what it has read for its next run.
  if (takes_turns && !expression_.correlated) {
    // Fewer rows cost less than another plan.
    constexpr uint64_t kFewRows = 5000;
    turn_.most_rows = std::max(turn_.most_rows, kFewRows * expression_.tables.size());
    run.most_rows = turn_.most_rows;
  }
  // The limit counts different rows. Only the sink can tell them apart, so the sink ends the
  // reading.
  if (in_order && request.only_different) {
    *request.sorted_keys = request.order.size();
    in_order = false;
  }
  const bool has_outer = !expression_.outer_tables.empty();
  run.any_order = request.any_order && optimize_ && request.order.empty() && !request.limit;
  run.first_only = in_order && request.skip == 0 && request.limit == 1 && !has_outer;
  const bool wants_page = in_order && request.limit && !run.first_only && !has_outer;
  const TnxSqlRowRange* const range = standard_->OnlyRange();
  if (wants_page && range && range->GivesRowsAsRead()) run.page = &acceptor.Page();
  run.only_read =
      request.only_read && !run.reads_elsewhere && !has_query_ && range && range->ReadsOneRange();
  if (full_text_ == nullptr) {
    if (!acceptor.Begin(in_order)) return;
    standard_->Run(run, sink);
    EndTurn(run, acceptor);
  } else if (acceptor.Begin(request.order.empty())) {
    IterateFullText(run, *expression_.tables.front(), *full_text_, acceptor);
  }
}

TnxSqlRowBuilder::TnxSqlRowBuilder(TableExpression expression)
    : expression_(std::move(expression)) {}

TnxSqlRowBuilder::~TnxSqlRowBuilder() = default;

RowsBuilt TnxSqlRowBuilder::BuildRows(TnxSqlContext& context, const RowRequest& request,
                                      RowSink sink) {
  const bool new_run = std::exchange(last_run_, context.Run()) != context.Run();
  if (plan_ && !plan_->IsValid(context)) plan_.reset();
  if (!plan_) plan_ = std::make_unique<Plan>(context, expression_);
  return plan_->BuildRows(context, request, sink,
                          /*logs=*/new_run || !expression_.subquery_operand);
}

}  // namespace nx
