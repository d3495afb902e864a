#include "engine/sql/plan/choice/planner.h"

#include <algorithm>
#include <limits>
#include <numeric>
#include <ranges>
#include <utility>

#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/access/costs.h"
#include "engine/sql/plan/choice/index_rules.h"
#include "engine/sql/plan/choice/join_order.h"
#include "engine/sql/plan/choice/join_sample.h"
#include "engine/sql/plan/choice/planner_log.h"
#include "engine/sql/plan/choice/relation_search.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

// Ways to read the tables of a condition, whose terms are joined by OR.
enum class Strategy : uint8_t {
  kPlainLoop,       // all terms at once, in the order in which the tables were written
  kIndexRules,      // one term after the other, by the rules that look at the indices
  kCheapestOrders,  // one term after the other, each in the order that costs least
  // In the order that costs least, by the equalities that all terms have, such as "i.id = l.item":
  //
  //   (i.id = l.item AND i.kind = 1 AND l.amount < 5) OR (i.id = l.item AND i.kind = 2)
  kAllTermsAtOnce,
};

// What the strategies cost, and the orders for the last two.
struct StrategyCosts {
  double usual = 0;  // of the plain loop or the rules
  double by_terms = 0;
  std::vector<JoinOrder> orders = {};             // for each term
  std::optional<JoinTerm> common = std::nullopt;  // what the terms have in common
  CostedOrder at_once = {{}, std::numeric_limits<double>::infinity()};
};

JoinOrder OrderOf(const JoinTerm& term, const AccessPath& path) {
  JoinOrder order;
  for (const PlannedTable& planned : path | std::views::reverse) {
    const auto table = std::ranges::find(term.tables, planned.table, &JoinTerm::Table::proxy);
    order.push_back(static_cast<size_t>(table - term.tables.begin()));
  }
  return order;
}

// The last table is outermost.
JoinOrder OrderOfPlainLoop(const TableExpression& expression) {
  JoinOrder order(expression.tables.size());
  std::iota(order.rbegin(), order.rend(), 0);
  return order;
}

// The cheapest order in which an outer join finds all of its rows.
CostedOrder FindAllowedOrder(JoinType type, JoinCosts& costs, const JoinOrder& usual) {
  if (type == JoinType::kInner) return TryOrders(costs, FindCheapestOrder(costs), usual);
  const JoinOrder order = PreservesFirst(type) ? JoinOrder{0, 1} : JoinOrder{1, 0};
  return {order, CostOf(costs, order)};
}

// What the usual order costs beside the best one. For "t.id = 7", nothing else should be read if
// that row is missing.
double CostOfUsual(JoinCosts& costs, const JoinOrder& usual, const JoinOrder& best) {
  return !costs.HasOneRow(usual.front(), {}) && costs.HasOneRow(best.front(), {})
             ? std::numeric_limits<double>::infinity()
             : CostOf(costs, usual);
}

// Compares the strategies for a join.
class Comparison {
 public:
  Comparison(PlanRun& run, const TableExpression& expression, std::span<const JoinTerm> terms,
             const std::vector<AccessPath>& by_rules)
      : run_(run), expression_(expression), terms_(terms), by_rules_(by_rules) {}

  // Returns nothing if `may_sample` is asked and refuses.
  std::optional<StrategyCosts> Compare(FunctionRef<bool()> may_sample);

 private:
  using Care = JoinCosts::Care;

  [[nodiscard]] JoinOrder UsualOrder(size_t term) const {
    return by_rules_.empty() ? OrderOfPlainLoop(expression_)
                             : OrderOf(terms_[term], by_rules_[term]);
  }
  [[nodiscard]] bool IsWorthPlanning(double cost) const {
    return IsFarCheaper(kCostOfSample, expression_.correlated ? kRunsOfSubquery * cost : cost);
  }
  // True if a join of this cost takes far longer than reading samples of its tables.
  [[nodiscard]] bool IsWorthSamples(double cost) const {
    return IsWorthPlanning(cost / static_cast<double>(expression_.tables.size()));
  }
  // Asks nothing but indices and a few rows. Returns nothing if the join costs so much that samples
  // of its tables pay.
  std::optional<CostedOrder> FindOrderQuickly(JoinCosts& costs, const JoinOrder& usual) const;
  CostedOrder FindOrder(JoinCosts& costs, const JoinOrder& usual) const;
  void CompareAllTermsAtOnce(StrategyCosts& found);

  PlanRun& run_;
  const TableExpression& expression_;
  const std::span<const JoinTerm> terms_;
  const std::vector<AccessPath>& by_rules_;
  SampledTables samples_;
};

std::optional<StrategyCosts> Comparison::Compare(FunctionRef<bool()> may_sample) {
  StrategyCosts found;
  bool samples = false;
  for (size_t i = 0; i < terms_.size(); ++i) {
    JoinCosts costs(run_.context, samples_, terms_[i], Care::kIndices);
    const JoinOrder usual = UsualOrder(i);
    std::optional<CostedOrder> cheapest = FindOrderQuickly(costs, usual);
    if (!cheapest) {
      samples = samples || may_sample();
      if (!samples) return std::nullopt;
      cheapest = FindOrder(costs, usual);
    }
    found.usual += CostOfUsual(costs, usual, cheapest->order);
    found.by_terms += cheapest->cost;
    found.orders.push_back(std::move(cheapest->order));
  }
  if (terms_.size() > 1 && IsWorthSamples(std::min(found.usual, found.by_terms)))
    CompareAllTermsAtOnce(found);
  return found;
}

std::optional<CostedOrder> Comparison::FindOrderQuickly(JoinCosts& costs,
                                                        const JoinOrder& usual) const {
  // A plain loop tests several terms at once, which no estimate for one term tells.
  const bool by_terms = terms_.size() == 1 || !by_rules_.empty();
  if (!by_terms || expression_.join_type != JoinType::kInner || expression_.correlated)
    return std::nullopt;
  const double cost = CostOf(costs, usual);
  if (!IsWorthPlanning(cost)) return CostedOrder{usual, cost};
  return TryGoodOrder(costs, usual, kCostOfSample * static_cast<double>(usual.size()));
}

CostedOrder Comparison::FindOrder(JoinCosts& costs, const JoinOrder& usual) const {
  costs.BeMoreCareful(Care::kSamples);
  const double cost = CostOf(costs, usual);
  return IsWorthPlanning(cost) ? FindAllowedOrder(expression_.join_type, costs, usual)
                               : CostedOrder{usual, cost};
}

void Comparison::CompareAllTermsAtOnce(StrategyCosts& found) {
  found.common.emplace(run_.context, expression_.tables,
                       CommonFactors(TermsOf(expression_.condition)), expression_.correlated);
  JoinCosts costs(run_.context, samples_, *found.common, terms_);
  CostedOrder cheapest = FindCheapestOrder(costs);
  const JoinOrder usual = by_rules_.empty() ? OrderOfPlainLoop(expression_) : cheapest.order;
  found.at_once = TryOrders(costs, std::move(cheapest), usual);
  if (by_rules_.empty()) found.usual = CostOf(costs, usual);
}

// True if each row must be tested for all terms at once.
bool NeedsPlainLoop(const TableExpression& expression, const std::vector<AccessPath>& by_rules) {
  const TnxSqlCondExp& condition = *expression.condition;
  // An outer row has no partner only if it has none in any term.
  if (expression.join_type != JoinType::kInner)
    return condition.terms.Count() > 1 || expression.join_type == JoinType::kFullOuter;
  // One table is read as a whole unless every term has an index. And only a single pass makes sure
  // that a row which an earlier term accepts never meets the errors of later ones.
  return expression.tables.size() == 1 && LaterTermMayFail(condition) &&
         !std::ranges::all_of(
             by_rules, [](const AccessPath& path) { return path.front().relation.has_value(); });
}

// Leaves the orders of the last two strategies in `costs`.
std::optional<Strategy> Choose(PlanRun& run, const TableExpression& expression,
                               std::span<const JoinTerm> terms,
                               const std::vector<AccessPath>& by_rules,
                               FunctionRef<bool()> may_sample, StrategyCosts& costs) {
  if (NeedsPlainLoop(expression, by_rules)) return Strategy::kPlainLoop;
  const Strategy usual = by_rules.empty() ? Strategy::kPlainLoop : Strategy::kIndexRules;
  if (expression.tables.size() == 1 || expression.tables.size() > JoinCosts::kMostTables)
    return usual;
  std::optional<StrategyCosts> found =
      Comparison(run, expression, terms, by_rules).Compare(may_sample);
  if (!found) return std::nullopt;
  costs = *std::move(found);
  if (!IsFarCheaper(std::min(costs.by_terms, costs.at_once.cost), costs.usual)) return usual;
  return costs.by_terms <= costs.at_once.cost ? Strategy::kCheapestOrders
                                              : Strategy::kAllTermsAtOnce;
}

// Searches each table by the index that finds the partners of the outer rows best.
AccessPath PathInOrder(PlanRun& run, const TableExpression& expression, const JoinTerm& term,
                       const JoinOrder& order) {
  const AutomaticIndices none;
  RelationSearch search(run, none);
  std::vector<bool> placed(order.size());
  AccessPath path;
  for (const size_t place : order | std::views::reverse) {
    JoinTerm::Table table = term.tables[place];
    // The tables placed so far are further in, and have no row yet when this one is searched.
    const auto has_no_row = [&](const auto& key) {
      return std::ranges::any_of(key.source->tables, [&](size_t other) { return placed[other]; });
    };
    std::erase_if(table.keys, has_no_row);
    std::erase_if(table.hashed, has_no_row);
    placed[place] = true;
    PlannedTable& planned = path.emplace_back(table.proxy);
    if (!IsPreserved(expression, place)) planned.relation = search.Find(table).relation;
  }
  LogAccessPath(run.log, path);
  return path;
}

// True if both relations find the same rows, by equal factors.
bool SearchAlike(const TnxSqlKeyRelation& a, const TnxSqlKeyRelation& b) {
  const auto is_same = [](const TnxSqlKeyRelationSegmentData& x,
                          const TnxSqlKeyRelationSegmentData& y) {
    return x.primary.factor->Equals(*y.primary.factor) &&
           x.secondary.has_value() == y.secondary.has_value() &&
           (!x.secondary || x.secondary->factor->Equals(*y.secondary->factor));
  };
  return a.index_name == b.index_name && std::ranges::equal(a.segments, b.segments, is_same);
}

}  // namespace

std::optional<std::vector<AccessPath>> AnalyzeRelations(PlanRun& run,
                                                        const TableExpression& expression,
                                                        const TableFilters& filters,
                                                        FunctionRef<bool()> may_sample) {
  std::vector<JoinTerm> terms;
  for (const Factors& factors : TermsOf(expression.condition))
    terms.emplace_back(run.context, expression.tables, factors, expression.correlated);
  std::vector<AccessPath> by_rules = PlanByRules(run, expression, filters, terms);
  StrategyCosts costs;
  const std::optional<Strategy> chosen =
      Choose(run, expression, terms, by_rules, may_sample, costs);
  if (!chosen) return std::nullopt;
  std::vector<AccessPath> paths;
  switch (*chosen) {
    case Strategy::kPlainLoop:
      break;
    case Strategy::kIndexRules:
      return by_rules;
    case Strategy::kCheapestOrders:
      for (size_t i = 0; i < terms.size(); ++i)
        paths.push_back(PathInOrder(run, expression, terms[i], costs.orders[i]));
      break;
    case Strategy::kAllTermsAtOnce:
      paths.push_back(PathInOrder(run, expression, *costs.common, costs.at_once.order));
      break;
  }
  return paths;
}

bool LaterTermMayFail(const TnxSqlCondExp& condition) {
  return std::any_of(condition.terms.begin() + 1, condition.terms.end(),
                     [](const auto& term) { return term->MayFail(); });
}

std::vector<TnxSqlKeyRelation> RelationsOfInnermost(PlanRun& run,
                                                    const std::vector<TnxSqlTableProxy*>& tables,
                                                    const std::vector<Factors>& terms) {
  const AutomaticIndices none;
  std::vector<TnxSqlKeyRelation> relations;
  for (const Factors& term : terms) {
    const JoinTerm joined(run.context, tables, term);
    auto relation = RelationSearch(run, none).Find(joined.tables.front()).relation;
    LogAccessPath(run.log, {{tables.front(), relation}});
    if (!relation) return {};
    relations.push_back(*std::move(relation));
  }
  // In "b.x = a.x AND (b.y = 1 OR b.y = 2)", one search finds the rows for both terms.
  const auto is_as_first = [&](const auto& one) { return SearchAlike(one, relations.front()); };
  if (std::ranges::all_of(relations, is_as_first))
    relations.erase(relations.begin() + 1, relations.end());
  return relations;
}

std::optional<size_t> FindReachedTable(const JoinTerm& term, const JoinOrder& placed) {
  const auto is_placed = [&](size_t place) { return std::ranges::count(placed, place) > 0; };
  std::optional<size_t> best;
  double least = std::numeric_limits<double>::infinity();
  for (size_t place = 0; place < term.tables.size(); ++place) {
    if (is_placed(place)) continue;
    const auto is_known = [&](size_t one) { return one == place || is_placed(one); };
    for (const JoinTerm::Key& key : term.tables[place].keys) {
      if (!key.EqualsOther() || !std::ranges::all_of(key.source->tables, is_known)) continue;
      const double cost =
          GetIndexNamesForColumn(*key.column, {}).empty()
              ? CostOfKeeping(term.tables[place].proxy->GetRecordCount(/*estimate=*/true))
              : kCostOfSearch;
      if (cost >= least) continue;
      least = cost;
      best = place;
    }
  }
  return best;
}

AccessPath PathFrom(PlanRun& run, const TableExpression& expression, const JoinTerm& term,
                    size_t outermost) {
  JoinOrder order = {outermost};
  while (order.size() < term.tables.size()) {
    std::optional<size_t> next = FindReachedTable(term, order);
    for (size_t place = 0; !next && place < term.tables.size(); ++place) {
      if (std::ranges::count(order, place) == 0 &&
          std::ranges::none_of(term.tables[place].keys, &JoinTerm::Key::EqualsOther))
        next = place;
    }
    if (!next) return {};
    order.push_back(*next);
  }
  // Tables with few partners come first: they may leave no row for those with many.
  if (order.size() > 2 && order.size() <= JoinCosts::kMostTables) {
    SampledTables samples;
    JoinCosts costs(run.context, samples, term, JoinCosts::Care::kIndices);
    order = FindGoodOrderFrom(costs, outermost).order;
  }
  return PathInOrder(run, expression, term, order);
}

}  // namespace nx
