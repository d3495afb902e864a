#include "engine/sql/plan/choice/index_rules.h"

#include <algorithm>
#include <ranges>
#include <string>
#include <utility>

#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/choice/better_table.h"
#include "engine/sql/plan/choice/planner_log.h"
#include "engine/sql/plan/choice/relation_search.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

using Key = JoinTerm::Key;

// Puts the tables of one term in order. Each round finds the best relation for every remaining
// table, and then places one of them: inside the placed tables if its relation depends on them,
// else around them.
class TermOrder {
 public:
  TermOrder(PlanRun& run, const TableExpression& expression, const TableFilters& filters,
            const AutomaticIndices& automatic, const JoinTerm& term)
      : run_(run),
        log_(run.log),
        runs_again_(expression.correlated),
        term_(term),
        automatic_(automatic),
        search_(run, automatic) {
    for (size_t place = 0; place < term.tables.size(); ++place) {
      TnxSqlTableProxy& table = *term.tables[place].proxy;
      candidates_.push_back({table, filters.For(table), IsPreserved(expression, place)});
    }
  }

  AccessPath Plan();

 private:
  struct Candidate {
    TnxSqlTableProxy& table;
    Factors filters;
    bool preserved;  // by an outer join
    RelationSearch::Found found = {};
    std::optional<uint32_t> estimate = std::nullopt;  // of its rows
    bool outdated = true;  // another relation may be the best since a table was placed
    bool placed = false;
    bool searched_for = false;  // the relation of a placed table depends on this one
  };

  bool PlaceOne(bool multiple_solutions);
  void FindRelation(size_t place);
  [[nodiscard]] bool MayBegin(const Candidate& candidate, const Key& key) const;
  [[nodiscard]] bool IsSourceOfPlaced(const Key& key) const {
    return std::ranges::count(sources_, key.factor) > 0;
  }
  [[nodiscard]] bool DependsOnPlaced(const Key& key) const {
    return std::ranges::any_of(key.source->tables,
                               [&](size_t place) { return candidates_[place].placed; });
  }
  void Place(size_t place);
  void LogDependency(const Candidate& candidate, const Key& key, bool depends) const;
  void LogOrder(std::string_view title) const {
    if (log_.Verbose()) LogOrderedList(log_, title, PathSoFar());
  }
  // The tables that have their places so far.
  [[nodiscard]] AccessPath PathSoFar() const;

  PlanRun& run_;
  StatementLog& log_;
  const bool runs_again_;  // for each row of a query around it
  const JoinTerm& term_;
  const AutomaticIndices& automatic_;
  RelationSearch search_;
  std::vector<Candidate> candidates_;             // by their places in the term
  std::vector<size_t> order_;                     // the innermost table comes first
  std::vector<const TnxSqlCondFactor*> sources_;  // of the placed tables' relations
};

AccessPath TermOrder::Plan() {
  for (const bool multiple : {false, true}) {
    log_.LogVerbose("Looking for relations with {} possible index solution",
                    multiple ? "more than one" : "exactly one");
    while (PlaceOne(multiple)) {
    }
    LogOrder(multiple ? "Ordered list (inner to outer) after multiple-solution relations:"
                      : "Ordered list (inner to outer) after single-solution relations:");
  }
  AccessPath path = PathSoFar();
  for (Candidate& candidate : candidates_ | std::views::reverse) {
    if (!candidate.placed) path.push_back({&candidate.table, std::nullopt, candidate.estimate});
  }
  LogAccessPath(log_, path);
  return path;
}

AccessPath TermOrder::PathSoFar() const {
  AccessPath path;
  for (const size_t place : order_) {
    const Candidate& candidate = candidates_[place];
    PlannedTable& planned =
        path.emplace_back(&candidate.table, candidate.found.relation, candidate.estimate);
    // Building an index for "kind = 3" costs more than reading the table once. It pays only if the
    // query runs again and again.
    if (planned.relation->automatic && !runs_again_ &&
        !term_.tables[place].DependsOnOther(*planned.relation))
      planned.relation.reset();
  }
  return path;
}

bool TermOrder::PlaceOne(bool multiple_solutions) {
  for (size_t place = 0; place < candidates_.size(); ++place) {
    const Candidate& candidate = candidates_[place];
    if (!candidate.placed && (candidate.outdated || log_.Verbose())) FindRelation(place);
  }
  log_.LogVerbose("{:-<32}", "");
  log_.LogVerbose("Comparing key relations (if any)");
  const auto contender = [](Candidate& one) {
    return Contender{one.table, one.filters, one.estimate, &*one.found.relation};
  };
  Candidate* best = nullptr;  // to be searched
  for (Candidate& next : candidates_) {
    if (next.placed || next.found.count == 0 || (next.found.count > 1 && !multiple_solutions))
      continue;
    if (log_.Verbose())
      log_.Log("{} number of relations:{}", TableDisplayName(next.table), next.found.count);
    if (best == nullptr) log_.LogVerbose("no previous relation");
    if (best == nullptr || ChooseBetterTable(run_, contender(next), contender(*best))) best = &next;
  }
  if (best == nullptr) return false;
  Place(static_cast<size_t>(best - candidates_.data()));
  LogOrder("Ordered list so far(inner to outer):");
  return true;
}

void TermOrder::Place(size_t place) {
  Candidate& placed = candidates_[place];
  order_.insert(DependsOnPlaced(*placed.found.first) ? order_.begin() : order_.end(), place);
  placed.placed = true;
  sources_.push_back(placed.found.first->factor);
  for (const JoinTerm::Factor& factor : term_.factors) {
    if (std::ranges::count(factor.tables, place) == 0) continue;
    const bool searches = placed.found.relation->Has(*factor.factor);
    for (const size_t other : factor.tables) {
      candidates_[other].outdated = true;
      candidates_[other].searched_for |= searches && other != place;
    }
  }
}

void TermOrder::FindRelation(size_t place) {
  Candidate& candidate = candidates_[place];
  candidate.outdated = false;
  if (log_.Verbose()) log_.Log("Looking for relations on {}", TableDisplayName(candidate.table));
  const StatementLog::Indent indent(log_);
  if (log_.Verbose() && automatic_.AllOf(candidate.table).empty()) log_.Log("table has no indices");
  // A table whose first key depends on a placed one goes inside all of them.
  candidate.found = search_.Find(
      term_.tables[place], [&](const Key& first) { return MayBegin(candidate, first); },
      [&](const Key& first, const Key& next) {
        return !IsSourceOfPlaced(next) && (!DependsOnPlaced(next) || DependsOnPlaced(first));
      });
}

bool TermOrder::MayBegin(const Candidate& candidate, const Key& key) const {
  if (IsSourceOfPlaced(key)) return false;
  const bool depends = DependsOnPlaced(key);
  if (log_.Verbose()) LogDependency(candidate, key, depends);
  return !candidate.preserved && !(depends && candidate.searched_for);
}

void TermOrder::LogDependency(const Candidate& candidate, const Key& key, bool depends) const {
  const std::string argument = key.argument->GetSqlText();
  const std::string relation =
      key.factor->GetSqlText() + " is a relation to " + TableDisplayName(candidate.table);
  if (candidate.preserved) {
    log_.Log("{}. Arg expression:{}", relation, argument);
    log_.Log("but using would violate the outer join, so we can't use it. Skipped.");
    return;
  }
  log_.Log("{}", relation);
  log_.Log("Arg expression:{}", argument);
  log_.Log("");
  log_.Log("Checking dependencies on deeper tables for :{}", argument);
  if (!depends) return log_.Log("No deeper dependency found on {}", argument);
  const auto outermost = std::ranges::find_if(order_ | std::views::reverse, [&](size_t place) {
    return std::ranges::count(key.source->tables, place) > 0;
  });
  const auto searched = std::ranges::find_if(order_, [&](size_t place) {
    return candidates_[place].found.relation->DependsOnTable(run_.context, candidate.table);
  });
  log_.Log("Deeper dependency found:{} : {} Position:{} Location of dependency in ordered list:{}",
           argument, TableDisplayName(candidates_[*outermost].table),
           outermost.base() - order_.begin() - 1,
           searched == order_.end() ? -1 : searched - order_.begin());
  if (searched != order_.end()) log_.Log("Can't use this - something else depends on it");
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
    paths.push_back(TermOrder(run, expression, filters, automatic, terms[i]).Plan());
  }
  return paths;
}

}  // namespace

bool IsPreserved(const TableExpression& expression, size_t place) {
  return place == 0 ? PreservesFirst(expression.join_type)
                    : expression.join_type == JoinType::kRightOuter;
}

std::vector<AccessPath> PlanByRules(PlanRun& run, const TableExpression& expression,
                                    const TableFilters& filters, std::span<const JoinTerm> terms) {
  AutomaticIndices automatic;
  std::vector<AccessPath> paths = PlanTerms(run, expression, filters, automatic, terms);
  if (IsFullyOptimized(paths)) return paths;
  if (IsOptimized(paths)) run.log.LogVerbose("Not fully optimized");
  if (expression.tables.size() > 1) {
    run.log.LogVerbose("");
    run.log.LogVerbose("Looking for possible index additions");
    bool added = false;
    for (size_t place = 0; place < expression.tables.size(); ++place) {
      if (!IsSearched(paths, *expression.tables[place]))
        added |= automatic.AddJoinIndexes(run, place, terms);
    }
    if (added) paths = PlanTerms(run, expression, filters, automatic, terms);
  }
  if (!IsOptimized(paths)) paths.clear();
  return paths;
}

}  // namespace nx
