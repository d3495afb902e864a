#include "engine/sql/plan/choice/table_filters.h"

#include <algorithm>
#include <string>

#include "engine/sql/condition/comparison.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/condition/in_predicate.h"
#include "engine/sql/condition/is_predicate.h"
#include "engine/sql/condition/like_predicate.h"
#include "engine/sql/plan/access/costs.h"
#include "engine/sql/plan/access/row_range.h"
#include "engine/sql/table/active_index.h"
#include "engine/sql/tree/root_node.h"

namespace nx {
namespace {

// The operand that the factor tests, if everything else in the factor stays the same while rows are
// read; else null.
TnxSqlSimpleExpression* TestedOperand(TnxSqlContext& context, TnxSqlCondFactor& factor) {
  const auto steady = [&](TnxSqlNode& node) { return node.IsRowIndependent(context, false); };
  TnxSqlCP* const predicate = &*factor.predicate;
  if (auto* comparison = dynamic_cast<TnxSqlCPSimple*>(predicate)) {
    if (!comparison->right) return nullptr;
    if (steady(*comparison->right)) return &*comparison->left;
    return steady(*comparison->left) ? &*comparison->right : nullptr;
  }
  if (auto* in = dynamic_cast<TnxSqlCPIn*>(predicate)) {
    auto* values = dynamic_cast<TnxSqlInSimple*>(&*in->operand);
    return values != nullptr && steady(*values) ? &*in->tested : nullptr;
  }
  if (auto* like = dynamic_cast<TnxSqlCPLike*>(predicate))
    return like->IsExpensive(context) ? nullptr : &*like->tested;
  auto* is = dynamic_cast<TnxSqlCPIs*>(predicate);
  return is != nullptr ? &*is->tested : nullptr;
}

// The column of a factor that refuses NULLs and can be copied; else null.
TnxSqlFieldProxy* RestrictedColumn(TnxSqlContext& context, TnxSqlCondFactor& factor) {
  if (dynamic_cast<TnxSqlCPIs*>(&*factor.predicate) != nullptr) return nullptr;
  TnxSqlSimpleExpression* tested = TestedOperand(context, factor);
  return tested != nullptr && !HoldsQuery(factor) ? tested->GetFieldProxy(context) : nullptr;
}

template <typename Test>
std::optional<KeyFactor> FindKey(std::span<const KeyFactor> keys, int32_t field, Test test) {
  const auto found = std::ranges::find_if(
      keys, [&](const KeyFactor& key) { return key.column->Number() == field && test(key); });
  return found == keys.end() ? std::nullopt : std::optional(*found);
}

// Makes a relation of as many segments of the index as there are keys for.
TnxSqlKeyRelation CoverIndex(StatementLog& log, const IndexInfo& index,
                             std::span<const KeyFactor> keys) {
  TnxSqlKeyRelation relation(index);
  const auto add = [&](std::string_view kind, KeyFactor primary,
                       std::optional<KeyFactor> secondary) {
    if (log.Verbose()) {
      log.Log("  Found {} expression for field {} : {}", kind, primary.column->GetName(),
              primary.argument->GetSqlText());
    }
    relation.segments.push_back({primary, secondary});
  };
  for (const TnxSqlIndexSegmentInfo& segment : index.segments) {
    const auto equal = FindKey(keys, segment.field, [](const KeyFactor& key) {
      return key.operation == SqlOperator::kEqual;
    });
    if (equal) {
      add("equal", *equal, std::nullopt);
      continue;
    }
    const auto low = FindKey(keys, segment.field, std::mem_fn(&KeyFactor::IsLowBound));
    const auto high = FindKey(keys, segment.field, std::mem_fn(&KeyFactor::IsHighBound));
    if (segment.ascending && (low || high)) add("non-equal", low ? *low : *high, low ? high : low);
    break;
  }
  return relation;
}

// The range for IN or for the beginning of a text that has the fewest rows, if those are fewer than
// `rows`. Then `rows` becomes their number. May change the active index.
std::optional<TnxSqlKeyRelation> FindListedRange(PlanRun& run, TnxSqlTableProxy& table,
                                                 const Factors& filters, uint32_t& rows) {
  std::optional<TnxSqlKeyRelation> best;
  for (TnxSqlCondFactor* filter : filters) {
    const auto key = KeyFactor::Of(run.context, *filter, table);
    if (!key || (key->operation != SqlOperator::kIn && key->operation != SqlOperator::kStartsWith))
      continue;
    const std::vector<const IndexInfo*> indices =
        GetIndexNamesForColumn(*key->column, {.ignore_case = !key->same_case});
    if (indices.empty()) continue;
    TnxSqlKeyRelation relation(*indices.front());
    relation.segments.push_back({*key});
    const uint32_t found = TnxSqlRowRange(run.context, table, relation).Estimate(run);
    if (found >= rows) continue;
    rows = found;
    best = std::move(relation);
  }
  return best;
}

void LogCandidate(StatementLog& log, const TnxSqlTableProxy& table, const IndexInfo& index) {
  if (!log.Verbose()) return;
  std::string segments;
  for (const TnxSqlIndexSegmentInfo& segment : index.segments) {
    segments += fmt::format("{} [{}]", table.GetField(segment.field).GetName(),
                            NullBehaviourText(segment.null_behaviour));
  }
  log.Log("  possible candidate key:{} ( {})", index.name, segments);
}

void LogRange(StatementLog& log, const TnxSqlKeyRelation& relation) {
  const auto& [primary, secondary] = relation.segments.back();
  const size_t depth = relation.segments.size();
  const SqlOperator upper = secondary.value_or(primary).operation;
  log.LogVerbose("Best key:{} depth:{}", relation.index_name, depth);
  log.LogVerbose("Applying filter index range using index{}", relation.index_name);
  log.LogVerbose(" range - low depth:{} high depth:{} ilo:{} ihi:{}",
                 primary.IsHighBound() ? depth - 1 : depth,
                 primary.IsLowBound() && !secondary ? depth - 1 : depth,
                 primary.operation == SqlOperator::kGreater ? "No" : "Yes",
                 upper == SqlOperator::kLess ? "No" : "Yes");
  log.LogVerbose("");
}

}  // namespace

bool RestrictsTable(TnxSqlContext& context, TnxSqlCondFactor& factor,
                    const TnxSqlTableProxy& table) {
  TnxSqlSimpleExpression* tested = TestedOperand(context, factor);
  return tested != nullptr &&
         ColumnOf(context, *tested, table, /*follow_functions=*/true).column != nullptr;
}

bool DependsOnOuterRow(TnxSqlContext& context, TnxSqlCondFactor& factor,
                       const TnxSqlTableProxy& table) {
  using Meaning = TnxSqlFieldRef::Meaning;
  bool depends = factor.HasCorrelatedSubquery(context);
  factor.ForEach<TnxSqlFieldRef>(
      [&](TnxSqlFieldRef& name) {
        depends = depends || (name.Resolve(context, /*raise=*/false) == Meaning::kColumn &&
                              &name.Column(context)->Table() != &table);
      },
      /*enter_queries=*/false);
  return depends;
}

// Holds the copy of a factor. The only column in it is the one that the constructor got; all its
// other names are variables.
class TableFilters::MovedFactor final : public TnxSqlNode {
 public:
  MovedFactor(TnxSqlContext& context, TnxSqlCondFactor& written, TnxSqlFieldProxy& column)
      : column_(column) {
    factor = nx::Clone(written);
    factor->scope = nullptr;
    written.ForEach<TnxSqlFieldRef>([&](TnxSqlFieldRef& name) {
      if (name.Column(context) == nullptr) variables_.push_back(name.name.Text());
    });
  }

  [[nodiscard]] std::string_view ClassName() const override { return "MovedFactor"; }
  NodeMembers Members() override { return {factor}; }
  void Print(SqlText& sql) const override { sql << factor; }
  TnxSqlFieldProxy* ResolveColumn(TnxSqlContext&, ColumnQuestion& question) override {
    return std::ranges::count(variables_, question.column) == 0 ? &column_ : nullptr;
  }

  Child<TnxSqlCondFactor> factor{this};

 private:
  TnxSqlFieldProxy& column_;
  std::vector<std::string> variables_;
};

TableFilters::TableFilters(TnxSqlContext& context, const TableExpression& expression)
    : later_(expression.kind != TableExpression::Kind::kSelect) {
  TnxSqlCondExp* where = later_ ? expression.later_condition : expression.condition;
  if (where == nullptr || where->terms.Count() != 1 || expression.tables.size() == 1) return;
  for (const auto& factor : where->terms[0].factors) {
    TnxSqlFieldProxy* column = RestrictedColumn(context, *factor);
    if (column != nullptr && later_) column = expression.source_of(*column);
    if (column != nullptr)
      filters_.push_back({later_ ? Move(context, *factor, *column) : &*factor, column});
  }
}

TableFilters::~TableFilters() = default;

TnxSqlCondFactor* TableFilters::Move(TnxSqlContext& context, TnxSqlCondFactor& factor,
                                     TnxSqlFieldProxy& column) {
  moved_.push_back(std::make_unique<MovedFactor>(context, factor, column));
  return &*moved_.back()->factor;
}

Factors TableFilters::For(const TnxSqlTableProxy& table) const {
  Factors factors;
  for (const Filter& filter : filters_) {
    if (&filter.column->Table() == &table) factors.push_back(filter.factor);
  }
  return factors;
}

Factors TableFilters::OfLaterCondition() const {
  Factors factors;
  if (later_) std::ranges::transform(filters_, std::back_inserter(factors), &Filter::factor);
  return factors;
}

Factors TableFilters::TransferTo(TnxSqlContext& context, const TnxSqlTableProxy& table,
                                 std::span<const JoinRelation> relations) {
  Factors factors;
  for (const Filter& filter : filters_) {
    for (JoinRelation relation : relations) {
      if (&relation.own->Table() != &table) relation = relation.Swapped();
      // Two equal texts may differ in what LIKE or LENGTH say of them, so only numbers are
      // transferred.
      if (relation.other != filter.column || !relation.IsIntegral()) continue;
      TnxSqlCondFactor* copy = factors.emplace_back(Move(context, *filter.factor, *relation.own));
      TestedOperand(context, *copy)
          ->As<TnxSqlFieldRef>()
          ->RenameColumn(table.alias.empty() ? table.Name() : table.alias, relation.own->GetName());
      break;
    }
  }
  return factors;
}

std::optional<TnxSqlKeyRelation> FindFilterRange(TnxSqlContext& context, StatementLog& log,
                                                 const TnxSqlTableProxy& table,
                                                 const Factors& filters) {
  if (filters.empty()) return std::nullopt;
  log.LogVerbose("");
  if (log.Verbose()) log.Log("Applying join filter range for {}", TableDisplayName(table));
  std::vector<KeyFactor> keys;
  for (TnxSqlCondFactor* filter : filters) {
    if (const auto key = KeyFactor::Of(context, *filter, table)) keys.push_back(*key);
  }
  std::optional<TnxSqlKeyRelation> best;
  for (const IndexInfo& index : table.Indices()) {
    if (!HoldsAllRows(index)) continue;
    LogCandidate(log, table, index);
    TnxSqlKeyRelation relation = CoverIndex(log, index, keys);
    if (relation.segments.size() > (best ? best->segments.size() : 0)) best = std::move(relation);
  }
  if (best) {
    LogRange(log, *best);
  } else {
    log.LogVerbose("No suitable index found");
  }
  return best;
}

uint32_t EstimateRange(PlanRun& run, TnxSqlTableProxy& table, const Factors& filters) {
  if (filters.empty()) return table.GetRecordCount(/*estimate=*/true);
  const KeepsActiveIndex keeps(table);
  uint32_t rows =
      TnxSqlRowRange(run.context, table, FindFilterRange(run.context, run.log, table, filters))
          .Estimate(run);
  FindListedRange(run, table, filters, rows);
  return rows;
}

uint32_t EstimateRange(TnxSqlContext& context, TnxSqlTableProxy& table,
                       const std::vector<Factors>& terms) {
  StatementLog silent;
  PlanRun run{context, silent};
  uint64_t rows = 0;
  for (const Factors& filters : terms) rows += EstimateRange(run, table, filters);
  return static_cast<uint32_t>(std::min<uint64_t>(rows, table.GetRecordCount(/*estimate=*/true)));
}

TnxSqlRowRange FilteredRange(PlanRun& run, TnxSqlTableProxy& table, const Factors& filters) {
  std::optional<TnxSqlKeyRelation> relation = FindFilterRange(run.context, run.log, table, filters);
  if (!relation) {
    const KeepsActiveIndex keeps(table);
    auto rows = static_cast<uint32_t>(table.GetRecordCount(/*estimate=*/true) / kCostOfFoundRow);
    relation = FindListedRange(run, table, filters, rows);
  }
  return {run.context, table, std::move(relation)};
}

}  // namespace nx
