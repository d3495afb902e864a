#include "engine/sql/plan/choice/planner.h"

#include <algorithm>
#include <iterator>
#include <ranges>
#include <utility>

#include "engine/base/scope_exit.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/access/row_range.h"
#include "engine/sql/plan/choice/join_order.h"
#include "engine/sql/plan/choice/join_term.h"
#include "engine/sql/plan/choice/plan_choices.h"
#include "engine/sql/plan/choice/planner_log.h"
#include "engine/sql/plan/choice/table_sample.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

// A relation that finds fewer rows is good enough. The others needn't be estimated.
constexpr double kFewRows = 20;
// Without ORDER BY, the order of the rows depends on the index. So another one must find so many
// times fewer rows to be chosen against the rules.
constexpr double kFarFewer = 3;

// Puts the tables of one term in order. Each round finds the best relation for every remaining
// table, and then places one of them.
class TermPlanner {
 public:
  TermPlanner(PlanRun& run, const TableExpression& expression, const TableFilters& filters,
              const AutomaticIndices& automatic, const JoinTerm& term);

  AccessPath Plan();
  // Plans the tables in this order, each with the index that finds its partners best.
  AccessPath PlanInOrder(const JoinOrder& order);
  // The relation of the first table, if it is innermost.
  std::optional<TnxSqlKeyRelation> InnermostRelation();

 private:
  struct Candidate : PlannedTable {
    bool preserved;  // by an outer join
    Factors filters;
    std::vector<KeyFactor> keys = {};
    NamedTables::Tables connected = {};  // those that its keys name, maybe repeatedly
    int relation_count = 0;
    // the first argument of the relation depends on a table that has its place
    bool depends_on_placed = false;
    bool outdated = true;  // another relation may be the best since a table was placed
  };

  bool PlaceOne(bool multiple_solutions);
  void FindRelation(Candidate& candidate);
  [[nodiscard]] bool IsBetter(const Candidate& candidate, const TnxSqlKeyRelation& fresh);
  // About how many rows the relation finds. It must not depend on another table.
  double RowsFoundBy(TnxSqlTableProxy& table, const TnxSqlKeyRelation& relation);
  void DropIndexForOneScan(PlannedTable& planned) const;
  // True if the factor is an equality with another table, whose partners are found by a hash
  // without an index.
  [[nodiscard]] bool IsWorseThanHashing(const Candidate& candidate, const KeyFactor& key) const;
  [[nodiscard]] bool MayUse(const Candidate& candidate, const KeyFactor& key) const;
  [[nodiscard]] TnxSqlKeyRelation BuildKeyRelation(const Candidate& candidate, const KeyFactor& key,
                                                   const IndexInfo& index) const;
  [[nodiscard]] std::optional<KeyFactor> FindSegmentFactor(const Candidate& candidate,
                                                           int32_t field,
                                                           const KeyFactor& other_than) const;
  [[nodiscard]] bool IsSourceOfPlaced(const KeyFactor& key) const;
  // The position in the path of the outermost table on which the argument depends; -1 for none.
  [[nodiscard]] int DependencyPosition(const KeyFactor& key) const;
  // True if the factor names another table. The argument of a key never names the key's own table.
  [[nodiscard]] bool NamesOther(const KeyFactor& key) const {
    return named_.By(*key.factor).size() > 1;
  }
  [[nodiscard]] bool NamesOther(const TnxSqlKeyRelation& relation) const {
    return std::ranges::any_of(relation.segments, [&](const auto& segment) {
      return NamesOther(segment.primary) || (segment.secondary && NamesOther(*segment.secondary));
    });
  }
  [[nodiscard]] bool AreConnected(const Candidate& candidate, const Candidate& other) const;
  [[nodiscard]] bool Needs(const PlannedTable& placed, const TnxSqlTableProxy& table) const;

  PlanRun& run_;
  StatementLog& log_;
  const AutomaticIndices& automatic_;
  const NamedTables& named_;
  const bool runs_again_;  // for each row of a query around it
  std::vector<Candidate> remaining_;
  AccessPath path_;
};

TermPlanner::TermPlanner(PlanRun& run, const TableExpression& expression,
                         const TableFilters& filters, const AutomaticIndices& automatic,
                         const JoinTerm& term)
    : run_(run),
      log_(run.log),
      automatic_(automatic),
      named_(term.named),
      runs_again_(expression.correlated) {
  for (TnxSqlTableProxy* table : expression.tables) {
    CheckThreadTimeout();
    const bool preserved = remaining_.empty() ? PreservesFirst(expression.join_type)
                                              : expression.join_type == JoinType::kRightOuter;
    Candidate& candidate =
        remaining_.emplace_back(Candidate{{table}, preserved, filters.For(*table)});
    std::ranges::copy_if(term.keys, std::back_inserter(candidate.keys),
                         [&](const KeyFactor& key) { return &key.column->Table() == table; });
    for (const KeyFactor& key : candidate.keys) {
      const NamedTables::Tables& named = named_.By(*key.factor);
      candidate.connected.insert(candidate.connected.end(), named.begin(), named.end());
    }
  }
}

AccessPath TermPlanner::Plan() {
  for (const bool multiple : {false, true}) {
    log_.LogVerbose("Looking for relations with {} possible index solution",
                    multiple ? "more than one" : "exactly one");
    while (PlaceOne(multiple)) {
    }
    LogOrderedList(log_,
                   multiple ? "Ordered list (inner to outer) after multiple-solution relations:"
                            : "Ordered list (inner to outer) after single-solution relations:",
                   path_);
  }
  path_.insert(path_.end(), remaining_.rbegin(), remaining_.rend());
  for (PlannedTable& planned : path_) DropIndexForOneScan(planned);
  LogAccessPath(log_, path_);
  return std::move(path_);
}

// Building an index for "kind = 3" costs more than reading the table, which is done only once.
void TermPlanner::DropIndexForOneScan(PlannedTable& planned) const {
  if (!runs_again_ && planned.relation && planned.relation->automatic &&
      !NamesOther(*planned.relation))
    planned.relation.reset();
}

AccessPath TermPlanner::PlanInOrder(const JoinOrder& order) {
  for (const size_t place : order | std::views::reverse) {
    Candidate& candidate = remaining_[place];
    std::erase_if(candidate.keys,
                  [&](const KeyFactor& key) { return DependencyPosition(key) >= 0; });
    FindRelation(candidate);
    path_.push_back(std::move(candidate));
  }
  LogAccessPath(log_, path_);
  return std::move(path_);
}

std::optional<TnxSqlKeyRelation> TermPlanner::InnermostRelation() {
  FindRelation(remaining_.front());
  path_.push_back(std::move(remaining_.front()));
  LogAccessPath(log_, path_);
  return std::move(path_.front().relation);
}

bool TermPlanner::PlaceOne(bool multiple_solutions) {
  for (Candidate& candidate : remaining_) {
    if (candidate.outdated || log_.Verbose()) FindRelation(candidate);
  }
  log_.LogVerbose("{:-<32}", "");
  log_.LogVerbose("Comparing key relations (if any)");
  const auto contender = [](Candidate& one) {
    return Contender{*one.table, one.filters, one.estimate, &*one.relation};
  };
  auto best = remaining_.end();
  for (auto next = remaining_.begin(); next != remaining_.end(); ++next) {
    if (next->relation_count == 0 || (next->relation_count > 1 && !multiple_solutions)) continue;
    if (log_.Verbose())
      log_.Log("{} number of relations:{}", TableDisplayName(*next->table), next->relation_count);
    if (best == remaining_.end()) log_.LogVerbose("no previous relation");
    if (best == remaining_.end() || ChooseBetterTable(run_, contender(*next), contender(*best)))
      best = next;
  }
  if (best == remaining_.end()) return false;
  for (Candidate& candidate : remaining_) candidate.outdated = AreConnected(candidate, *best);
  path_.insert(best->depends_on_placed ? path_.begin() : path_.end(), std::move(*best));
  remaining_.erase(best);
  LogOrderedList(log_, "Ordered list so far(inner to outer):", path_);
  return true;
}

void TermPlanner::FindRelation(Candidate& candidate) {
  CheckThreadTimeout();
  candidate.relation.reset();
  candidate.relation_count = 0;
  candidate.outdated = false;
  if (log_.Verbose()) log_.Log("Looking for relations on {}", TableDisplayName(*candidate.table));
  const StatementLog::Indent indent(log_);
  if (automatic_.AllOf(*candidate.table).empty()) return log_.LogVerbose("table has no indices");

  for (const KeyFactor& key : candidate.keys) {
    if (IsSourceOfPlaced(key) || IsWorseThanHashing(candidate, key) || !MayUse(candidate, key))
      continue;
    const std::vector<const IndexInfo*> indices = automatic_.Serving(key);
    LogKeyFactor(log_, key, indices);
    if (!indices.empty()) ++candidate.relation_count;
    for (const IndexInfo* index : indices) {
      TnxSqlKeyRelation fresh = BuildKeyRelation(candidate, key, *index);
      log_.LogVerbose("{}",
                      candidate.relation ? "Comparing key relations" : "Initial key relation");
      LogRelation(log_, fresh);
      if (candidate.relation) LogRelation(log_, *candidate.relation);
      if (candidate.relation && !IsBetter(candidate, fresh)) continue;
      candidate.relation = std::move(fresh);
      candidate.depends_on_placed = DependencyPosition(key) >= 0;
    }
  }
}

// The rules for relations don't know how many rows an index finds. Where no other table has to be
// read first, the rules are overruled if the other index finds far fewer rows:
//
//   SELECT ... FROM pupils WHERE town = 'Praha' AND born = DATE'2011-03-05'
bool TermPlanner::IsBetter(const Candidate& candidate, const TnxSqlKeyRelation& fresh) {
  const TnxSqlKeyRelation& current = *candidate.relation;
  const bool better = IsBetterKeyRelation(run_, fresh, current);
  const TnxSqlKeyRelation& chosen = better ? fresh : current;
  if (fresh.segments.front().primary.factor == current.segments.front().primary.factor ||
      (chosen.unique && chosen.FindsEqualKeys()) || fresh.automatic || current.automatic ||
      NamesOther(fresh) || NamesOther(current))
    return better;
  const double rows = RowsFoundBy(*candidate.table, chosen);
  if (rows < kFewRows || RowsFoundBy(*candidate.table, better ? current : fresh) * kFarFewer > rows)
    return better;
  log_.LogVerbose("{} finds far fewer rows", better ? "old" : "new");
  return !better;
}

double TermPlanner::RowsFoundBy(TnxSqlTableProxy& table, const TnxSqlKeyRelation& relation) {
  const auto is_steady = [&](const KeyFactor& key) {
    auto* argument = dynamic_cast<TnxSqlSimpleExpression*>(key.argument);
    return argument == nullptr || argument->GetSteadiness(run_.context) != Steadiness::kRow;
  };
  std::vector<const TnxSqlFieldProxy*> columns;
  bool steady = true;
  for (const auto& [primary, secondary] : relation.segments) {
    steady = steady && is_steady(primary) && (!secondary || is_steady(*secondary));
    if (primary.operation == SqlOperator::kEqual) columns.push_back(primary.column);
  }
  const IndexInfo* active = table.ActiveIndex();
  const ScopeExit restore(
      [&, index = std::string(active != nullptr ? active->name : "")] { table.SetIndex(index); });
  if (steady) return TnxSqlRowRange(run_.context, table, relation).Estimate(run_);
  // The present value of the outer row may be an unusual one.
  const TableSample sample(run_, table, {Factors()}, columns);
  double rows = table.GetRecordCount(/*estimate=*/true);
  for (const TnxSqlFieldProxy* column : columns) rows *= sample.EqualShare(*column);
  return rows;
}

bool TermPlanner::IsWorseThanHashing(const Candidate& candidate, const KeyFactor& key) const {
  return !key.IsEquality() && NamesOther(key) &&
         std::ranges::any_of(candidate.keys, [&](const KeyFactor& other) {
           return other.operation == SqlOperator::kEqual && NamesOther(other);
         });
}

bool TermPlanner::MayUse(const Candidate& candidate, const KeyFactor& key) const {
  const bool verbose = log_.Verbose();
  const std::string argument = verbose ? key.argument->GetSqlText() : "";
  const std::string relation =
      verbose ? key.factor->GetSqlText() + " is a relation to " + TableDisplayName(*candidate.table)
              : "";
  if (candidate.preserved) {
    log_.LogVerbose("{}. Arg expression:{}", relation, argument);
    log_.LogVerbose("but using would violate the outer join, so we can't use it. Skipped.");
    return false;
  }
  log_.LogVerbose("{}", relation);
  log_.LogVerbose("Arg expression:{}", argument);
  log_.LogVerbose("");
  log_.LogVerbose("Checking dependencies on deeper tables for :{}", argument);
  const int position = DependencyPosition(key);
  if (position < 0) {
    log_.LogVerbose("No deeper dependency found on {}", argument);
    return true;
  }
  const auto dependent = std::ranges::find_if(
      path_, [&](const PlannedTable& placed) { return Needs(placed, *candidate.table); });
  if (verbose) {
    log_.Log(
        "Deeper dependency found:{} : {} Position:{} Location of dependency in ordered list:{}",
        argument, TableDisplayName(*path_[static_cast<size_t>(position)].table), position,
        dependent == path_.end() ? -1 : dependent - path_.begin());
  }
  if (dependent == path_.end()) return true;
  log_.LogVerbose("Can't use this - something else depends on it");
  return false;
}

TnxSqlKeyRelation TermPlanner::BuildKeyRelation(const Candidate& candidate, const KeyFactor& key,
                                                const IndexInfo& index) const {
  TnxSqlKeyRelation relation(index);
  relation.segments.push_back({key});
  while (relation.segments.back().primary.operation == SqlOperator::kEqual) {
    if (relation.segments.size() == index.segments.size()) return relation;
    const TnxSqlIndexSegmentInfo& segment = index.segments[relation.segments.size()];
    const std::optional<KeyFactor> next = FindSegmentFactor(candidate, segment.field, key);
    if (!next || next->operation == SqlOperator::kIn || (!next->same_case && !segment.ignore_case))
      return relation;
    relation.segments.push_back({*next});
  }
  TnxSqlKeyRelationSegmentData& last = relation.segments.back();
  last.secondary = FindSegmentFactor(candidate, last.primary.column->Number(), last.primary);
  return relation;
}

std::optional<KeyFactor> TermPlanner::FindSegmentFactor(const Candidate& candidate, int32_t field,
                                                        const KeyFactor& other_than) const {
  for (const KeyFactor& key : candidate.keys) {
    if (key.column->Number() == field && key.factor != other_than.factor &&
        !IsSourceOfPlaced(key) && DependencyPosition(key) < 0)
      return key;
  }
  return std::nullopt;
}

bool TermPlanner::IsSourceOfPlaced(const KeyFactor& key) const {
  return std::ranges::any_of(path_, [&](const PlannedTable& placed) {
    return placed.relation && placed.relation->SourceFactor() == key.factor;
  });
}

int TermPlanner::DependencyPosition(const KeyFactor& key) const {
  const NamedTables::Tables& named = named_.By(*key.factor);
  const auto found = std::find_if(path_.rbegin(), path_.rend(), [&](const PlannedTable& placed) {
    return std::ranges::count(named, placed.table) > 0;
  });
  return static_cast<int>(path_.rend() - found) - 1;
}

bool TermPlanner::Needs(const PlannedTable& placed, const TnxSqlTableProxy& table) const {
  return std::ranges::any_of(placed.relation->segments, [&](const auto& segment) {
    return named_.Names(*segment.primary.factor, table) ||
           (segment.secondary && named_.Names(*segment.secondary->factor, table));
  });
}

bool TermPlanner::AreConnected(const Candidate& candidate, const Candidate& other) const {
  const auto names = [](const Candidate& one, const Candidate& another) {
    return std::ranges::find(one.connected, another.table) != one.connected.end();
  };
  return names(candidate, other) || names(other, candidate);
}

bool HasRelation(const PlannedTable& planned) { return planned.relation.has_value(); }

bool IsOptimized(const std::vector<AccessPath>& paths) {
  return std::ranges::any_of(
      paths, [](const AccessPath& path) { return std::ranges::any_of(path, HasRelation); });
}

bool IsFullyOptimized(const std::vector<AccessPath>& paths) {
  return std::ranges::all_of(
      paths, [](const AccessPath& path) { return std::ranges::all_of(path, HasRelation); });
}

// True if the table is searched for rows of outer tables in some term.
bool IsSearched(const std::vector<AccessPath>& paths, const TnxSqlTableProxy& table) {
  return std::ranges::any_of(paths, [&](const AccessPath& path) {
    return std::any_of(path.begin(), path.end() - 1, [&](const PlannedTable& planned) {
      return planned.table == &table && planned.relation;
    });
  });
}

std::vector<AccessPath> PlanTerms(PlanRun& run, const TableExpression& expression,
                                  const TableFilters& filters, const AutomaticIndices& automatic,
                                  std::span<const JoinTerm> terms) {
  StatementLog& log = run.log;
  log.Log("");
  if (log.Logging()) log.Log("Analyzing relation {};", expression.condition->GetSqlText());
  log.LogVerbose("");
  log.LogVerbose("Scanning for indexed relations");
  LogIndices(log, expression.tables, automatic);
  std::vector<AccessPath> paths;
  for (size_t i = 0; i < terms.size(); ++i) {
    if (log.Verbose()) {
      log.Log("{:-<60}", "");
      log.Log("Relation term {} of {} : {}", i + 1, terms.size(),
              expression.condition->terms[i].GetSqlText());
    }
    paths.push_back(TermPlanner(run, expression, filters, automatic, terms[i]).Plan());
  }
  return paths;
}

// Empty when no table of any term has a relation.
std::vector<AccessPath> PlanByIndices(PlanRun& run, const TableExpression& expression,
                                      const TableFilters& filters,
                                      std::span<const JoinTerm> terms) {
  AutomaticIndices automatic;
  std::vector<AccessPath> paths = PlanTerms(run, expression, filters, automatic, terms);
  if (IsFullyOptimized(paths)) return paths;
  if (IsOptimized(paths)) run.log.LogVerbose("Not fully optimized");
  // The table is read as a whole anyway. And only a single pass makes sure that a row which an
  // earlier term accepts never meets the errors of later ones.
  if (expression.tables.size() == 1 && LaterTermMayFail(*expression.condition)) return {};
  if (expression.tables.size() > 1) {
    run.log.LogVerbose("");
    run.log.LogVerbose("Looking for possible index additions");
    bool attempted = false;
    for (TnxSqlTableProxy* table : expression.tables) {
      if (!IsSearched(paths, *table)) attempted |= automatic.AddJoinIndexes(run, *table, terms);
    }
    if (attempted) paths = PlanTerms(run, expression, filters, automatic, terms);
  }
  if (!IsOptimized(paths)) paths.clear();
  return paths;
}

// Reading so few rows takes hardly any time.
constexpr double kLittle = 2000;
// Without ORDER BY, the order of the rows depends on the plan. So another plan must cost far less
// to be chosen.
constexpr double kLeastGain = 1.5;

// The path of a plain loop.
AccessPath PlainPath(const TableExpression& expression) {
  AccessPath path;
  for (TnxSqlTableProxy* table : expression.tables) path.push_back({table});
  return path;
}

JoinOrder OrderOf(const TableExpression& expression, const AccessPath& path) {
  JoinOrder order;
  for (const PlannedTable& planned : path | std::views::reverse) {
    const auto place = std::ranges::find(expression.tables, planned.table);
    order.push_back(static_cast<size_t>(place - expression.tables.begin()));
  }
  return order;
}

struct CostedPath {
  AccessPath path;
  double cost;
  bool changed;
};

// The planner's rules look at the indices of one table after the other. So they may put two tables
// next to each other that only a third one connects, or test a filter on a column without an index
// last. If another order costs far less, it is taken instead.
CostedPath TakeCheaperOrder(PlanRun& run, const TableExpression& expression,
                            const TableFilters& filters, const JoinTerm& term, AccessPath path) {
  JoinCosts costs(run.context, expression.tables, term);
  const double cost = CostOf(costs, OrderOf(expression, path));
  if (cost < kLittle) return {std::move(path), cost, false};
  const JoinOrder order = expression.join_type == JoinType::kInner       ? FindCheapestOrder(costs)
                          : expression.join_type == JoinType::kLeftOuter ? JoinOrder{0, 1}
                                                                         : JoinOrder{1, 0};
  const double least = CostOf(costs, order);
  if (least * kLeastGain > cost) return {std::move(path), cost, false};
  return {TermPlanner(run, expression, filters, AutomaticIndices(), term).PlanInOrder(order), least,
          true};
}

// Compares the paths of several terms, and what they cost together, with reading the tables only
// once for all terms. That is done by the equalities that all terms have in common, such as "i.id =
// l.item" in
//
//   (i.id = l.item AND i.kind = 1 AND l.amount < 5) OR (i.id = l.item AND i.kind = 2)
//
// Empty if the plain loop is best, which reads them once in the order in which they were written.
std::vector<AccessPath> ReadOnceForAllTerms(PlanRun& run, const TableExpression& expression,
                                            const TableFilters& filters,
                                            std::span<const JoinTerm> terms,
                                            std::vector<AccessPath> paths, double cost,
                                            bool plain) {
  const std::vector<Factors> all = TermsOf(expression.condition);
  const Factors common =
      Having({all.front()}, [&](TnxSqlCondFactor& factor) { return IsInAll(all, factor); }).front();
  const JoinTerm joined(run.context, expression.tables, common);
  JoinCosts costs(run.context, expression.tables, joined, terms);
  const JoinOrder order = FindCheapestOrder(costs);
  const double at_once = CostOf(costs, order);
  const double as_written = CostOf(costs, OrderOf(expression, PlainPath(expression)));
  if (plain && as_written < std::max(kLittle, kLeastGain * std::min(at_once, cost))) return {};
  if (at_once * kLeastGain > cost) return paths;
  return {TermPlanner(run, expression, filters, AutomaticIndices(), joined).PlanInOrder(order)};
}

}  // namespace

bool LaterTermMayFail(const TnxSqlCondExp& condition) {
  return std::any_of(condition.terms.begin() + 1, condition.terms.end(),
                     [](const auto& term) { return term->MayFail(); });
}

std::vector<TnxSqlKeyRelation> RelationsOfInnermost(PlanRun& run,
                                                    const std::vector<TnxSqlTableProxy*>& tables,
                                                    TnxSqlCondExp& condition) {
  const TableExpression expression{.tables = tables};
  const TableFilters filters(run.context, expression);
  std::vector<TnxSqlKeyRelation> relations;
  for (const Factors& term : TermsOf(&condition)) {
    const JoinTerm joined(run.context, tables, term);
    auto relation =
        TermPlanner(run, expression, filters, AutomaticIndices(), joined).InnermostRelation();
    if (!relation) return {};
    relations.push_back(*std::move(relation));
  }
  return relations;
}

AccessPath PathFrom(PlanRun& run, const TableExpression& expression, const TableFilters& filters,
                    size_t outermost) {
  constexpr uint32_t kSmall = 2000;
  const Factors term = TermsOf(expression.condition).front();
  // Whether an equality connects the table's column with a table that is already in the order.
  const auto is_reached = [&](size_t number, const JoinOrder& order) {
    TnxSqlTableProxy& table = *expression.tables[number];
    const bool small = table.GetRecordCount(/*estimate=*/true) < kSmall;
    return std::ranges::any_of(term, [&](TnxSqlCondFactor* factor) {
      const auto key = KeyFactor::Of(run.context, *factor, table);
      if (!key || key->operation != SqlOperator::kEqual ||
          !(small || !GetIndexNamesForColumn(*key->column, {}).empty()))
        return false;
      bool joins = false;
      for (size_t i = 0; i < expression.tables.size(); ++i) {
        if (i == number || !key->argument->DependsOnTable(run.context, *expression.tables[i]))
          continue;
        if (std::ranges::count(order, i) == 0) return false;
        joins = true;
      }
      return joins;
    });
  };
  JoinOrder order = {outermost};
  while (order.size() < expression.tables.size()) {
    size_t next = 0;
    while (next < expression.tables.size() &&
           (std::ranges::count(order, next) > 0 || !is_reached(next, order)))
      ++next;
    if (next == expression.tables.size()) return {};
    order.push_back(next);
  }
  const JoinTerm joined(run.context, expression.tables, term);
  return TermPlanner(run, expression, filters, AutomaticIndices(), joined).PlanInOrder(order);
}

std::vector<AccessPath> AnalyzeRelations(PlanRun& run, const TableExpression& expression,
                                         const TableFilters& filters) {
  std::vector<JoinTerm> terms;
  for (const Factors& factors : TermsOf(expression.condition))
    terms.emplace_back(run.context, expression.tables, factors);
  std::vector<AccessPath> paths = PlanByIndices(run, expression, filters, terms);
  if (expression.tables.size() == 1 || expression.tables.size() > JoinCosts::kMostTables ||
      expression.join_type == JoinType::kFullOuter)
    return paths;
  const bool plain = paths.empty();
  if (plain) paths.assign(terms.size(), PlainPath(expression));
  double cost = 0;
  bool changed = false;
  for (size_t i = 0; i < terms.size(); ++i) {
    CostedPath costed = TakeCheaperOrder(run, expression, filters, terms[i], std::move(paths[i]));
    paths[i] = std::move(costed.path);
    cost += costed.cost;
    changed |= costed.changed;
  }
  if (terms.size() > 1 && cost > kLittle && expression.join_type == JoinType::kInner)
    return ReadOnceForAllTerms(run, expression, filters, terms, std::move(paths), cost, plain);
  if (plain && (!changed || terms.size() > 1)) paths.clear();
  return paths;
}

}  // namespace nx
