#include "engine/sql/plan/choice/table_filters.h"

#include <algorithm>
#include <string>

#include "engine/sql/condition/comparison.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/condition/in_predicate.h"
#include "engine/sql/condition/is_predicate.h"
#include "engine/sql/condition/like_predicate.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/tree/root_node.h"

namespace nx {
namespace {

// The operand that the factor tests, if everything else in the factor is steady; else null.
TnxSqlSimpleExpression* TestedOperand(TnxSqlContext& context, TnxSqlCondFactor& factor,
                                      FunctionRef<bool(TnxSqlNode&)> is_steady) {
  TnxSqlCP* const predicate = &*factor.predicate;
  if (auto* comparison = FastCast<TnxSqlCPSimple>(predicate)) {
    if (!comparison->right) return nullptr;
    if (is_steady(*comparison->right)) return &*comparison->left;
    return is_steady(*comparison->left) ? &*comparison->right : nullptr;
  }
  if (auto* in = dynamic_cast<TnxSqlCPIn*>(predicate)) {
    auto* values = dynamic_cast<TnxSqlInSimple*>(&*in->operand);
    return values != nullptr && is_steady(*values) ? &*in->tested : nullptr;
  }
  if (auto* like = dynamic_cast<TnxSqlCPLike*>(predicate))
    return like->IsExpensive(context) ? nullptr : &*like->tested;
  auto* is = dynamic_cast<TnxSqlCPIs*>(predicate);
  return is != nullptr ? &*is->tested : nullptr;
}

// True if the node, whose names are bound, stays the same while rows are read.
auto SteadyIn(TnxSqlContext& context) {
  return [&context](TnxSqlNode& node) { return node.IsRowIndependent(context, /*columns=*/false); };
}

}  // namespace

TnxSqlSimpleExpression* OperandOfFilter(TnxSqlContext& context, TnxSqlCondFactor& factor,
                                        FunctionRef<bool(TnxSqlNode&)> is_steady) {
  const bool refuses_null = FastCast<TnxSqlCPIs>(&*factor.predicate) == nullptr;
  TnxSqlSimpleExpression* const operand =
      refuses_null ? TestedOperand(context, factor, is_steady) : nullptr;
  return operand != nullptr && !HoldsQuery(factor) ? operand : nullptr;
}

bool RestrictsTable(TnxSqlContext& context, TnxSqlCondFactor& factor,
                    const TnxSqlTableProxy& table) {
  TnxSqlSimpleExpression* tested = TestedOperand(context, factor, SteadyIn(context));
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
class TableFilters::FactorCopy final : public TnxSqlNode {
 public:
  FactorCopy(TnxSqlContext& context, TnxSqlCondFactor& written, TnxSqlFieldProxy& column)
      : column_(column), home_(written.HomeOfView()) {
    factor = nx::Clone(written);
    factor->scope = nullptr;
    written.ForEach<TnxSqlFieldRef>([&](TnxSqlFieldRef& name) {
      if (name.Column(context) == nullptr) variables_.push_back(name.name.Text());
    });
  }

  [[nodiscard]] std::string_view ClassName() const override { return "FactorCopy"; }
  NodeMembers Members() override { return {factor}; }
  void Print(SqlText& sql) const override { sql << factor; }
  TnxSqlFieldProxy* ResolveColumn(TnxSqlContext&, ColumnQuestion& question) override {
    return std::ranges::count(variables_, question.column) == 0 ? &column_ : nullptr;
  }
  [[nodiscard]] TnxSqlDatabaseProxy* HomeOfView() const override { return home_; }

  Child<TnxSqlCondFactor> factor{this};

 private:
  TnxSqlFieldProxy& column_;
  TnxSqlDatabaseProxy* home_;
  std::vector<std::string> variables_;
};

TableFilters::TableFilters(TnxSqlContext& context, const TableExpression& expression)
    : later_(expression.kind != TableExpression::Kind::kSelect) {
  TnxSqlCondExp* where = later_ ? expression.later_condition : expression.condition;
  if (where == nullptr || where->terms.Empty() || expression.tables.size() == 1) return;
  if (!later_ && where->terms.Count() > 1) return;
  const auto is_in_other_terms = [&](const TnxSqlCondFactor& factor) {
    return std::all_of(where->terms.begin() + 1, where->terms.end(), [&](const auto& term) {
      return std::ranges::any_of(term->factors,
                                 [&](const auto& other) { return other->Equals(factor); });
    });
  };
  for (const auto& factor : where->terms[0].factors) {
    if (!is_in_other_terms(*factor)) continue;
    TnxSqlSimpleExpression* operand = OperandOfFilter(context, *factor, SteadyIn(context));
    TnxSqlFieldProxy* column = operand != nullptr ? operand->GetFieldProxy(context) : nullptr;
    if (column != nullptr && later_) column = expression.source_of(*column);
    if (column != nullptr)
      filters_.push_back({later_ ? CopyFor(context, *factor, *column) : &*factor, column});
  }
}

TableFilters::~TableFilters() = default;

TnxSqlCondFactor* TableFilters::CopyFor(TnxSqlContext& context, TnxSqlCondFactor& factor,
                                        TnxSqlFieldProxy& column) {
  copies_.push_back(std::make_unique<FactorCopy>(context, factor, column));
  return &*copies_.back()->factor;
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
      TnxSqlCondFactor* copy =
          factors.emplace_back(CopyFor(context, *filter.factor, *relation.own));
      TestedOperand(context, *copy, SteadyIn(context))
          ->As<TnxSqlFieldRef>()
          ->RenameColumn(table.alias.empty() ? table.Name() : table.alias, relation.own->GetName());
      break;
    }
  }
  return factors;
}

}  // namespace nx
