#include "engine/sql/plan/join/inner_plan.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/access/key_source.h"
#include "engine/sql/plan/choice/table_filters.h"

namespace nx {
namespace {

using Terms = std::vector<Factors>;

constexpr size_t kMostKeys = 16;

}  // namespace

InnerPlan InnerPlan::Make(TnxSqlContext& context, const TnxSqlRowRange& range, const Terms& terms,
                          const NamedTables& named, Use use) {
  if (use.repeated) {
    InnerPlan plan(context, range, terms, named, use);
    const bool meets_all = plan.way == Way::kKeepRepeated && plan.keys.empty();
    if (plan.way != Way::kReadEachTime && (!meets_all || plan.repeats_query_of_in)) return plan;
  }
  // What is read for one run of the query would be of no use to the next.
  return {context, range, terms, named, {use.kind, /*repeated=*/false}};
}

InnerPlan::InnerPlan(TnxSqlContext& context, const TnxSqlRowRange& range, const Terms& terms,
                     const NamedTables& named, Use use)
    : kind(use.kind), serves_next_run(use.repeated) {
  const TnxSqlTableProxy& table = range.Table();
  const auto names_outer = [&](const TnxSqlCondFactor& factor) {
    return std::ranges::any_of(named.By(factor),
                               [&](const TnxSqlTableProxy* one) { return one != &table; });
  };
  const auto varies = [&](TnxSqlCondFactor& factor) {
    return names_outer(factor) || (serves_next_run && DependsOnOuterRow(context, factor, table));
  };
  FindKeys(context, table, terms, named, names_outer, varies);

  // Where each outer row meets all rows that pass, even a subquery is best asked once for each:
  //
  //   SELECT ... FROM a, b WHERE b.x = (SELECT MAX(c.x) FROM c WHERE c.y = b.y)
  const bool multiplies =
      !range.Relation() && terms.size() == 1 &&
      std::ranges::none_of(terms.front(), [&](auto* one) { return names_outer(*one); });
  const auto is_own = [&](TnxSqlCondFactor& factor) {
    return !varies(factor) &&
           (IsPlain(context, factor) ||
            (IsSteady(context, factor) && (multiplies || !factor.HasCorrelatedSubquery(context))));
  };
  Terms own_terms = Having(terms, is_own);
  Terms without_queries = Having(own_terms, [&](TnxSqlCondFactor& factor) {
    return IsPlain(context, factor) || !HoldsQuery(factor);
  });
  has_own_queries = own_terms != without_queries;
  if (terms.size() == 1) own_factors = without_queries.front();
  own = RowFilter(std::move(own_terms));
  own_without_queries = RowFilter(std::move(without_queries));
  rest = RowFilter(Having(terms, [&](TnxSqlCondFactor& factor) {
    const bool decided = keys.size() == 1 && keys.front().Decides(factor);
    return !decided && (terms.size() > 1 || !is_own(factor));
  }));

  way = ChooseWay(range, is_own, varies);
  repeats_query_of_in =
      way == Way::kKeepRepeated && range.Relation() &&
      dynamic_cast<KeySourceQuery*>(range.Relation()->segments.front().primary.argument);
}

// Finds the equalities that a hash serves. In a subquery, these may also name the row around it:
//
//   EXISTS (SELECT * FROM b, c WHERE c.x = b.x AND c.y = a.y)
void InnerPlan::FindKeys(TnxSqlContext& context, const TnxSqlTableProxy& table, const Terms& terms,
                         const NamedTables& named, FactorTest names_outer, FactorTest varies) {
  const auto key_of = [&](const Factors& factors) {
    JoinKey key;
    for (TnxSqlCondFactor* factor : factors) {
      if (factor->Comparison() == nullptr || !varies(*factor)) continue;
      const auto columns =
          names_outer(*factor) ? GetJoinRelation(context, *factor, table) : std::nullopt;
      if (columns && columns->IsStrict()) {
        key.Add(*columns);
      } else if (const auto values = GetValueRelation(context, *factor, table)) {
        key.Add(context, *values);
      }
    }
    return key;
  };
  const Factors common = CommonFactors(terms);
  const JoinKey key = key_of(common);
  for (TnxSqlCondFactor* factor : common) {
    if (factor->Comparison() == nullptr || !varies(*factor)) continue;
    const auto equality = KeyFactor::Of(context, *factor, table);
    if (equality && equality->ServesAutomaticIndex() && (!indexable || key.Decides(*factor)))
      indexable = equality;
  }
  // Adds what the term asks of one side alone. True if that leaves few pairs.
  const auto add_filters = [&](const Factors& term, JoinKey& term_key) {
    bool narrows = false;
    for (TnxSqlCondFactor* factor : term) {
      const bool own_side = !varies(*factor);
      if (factor->MayFail() || HoldsQuery(*factor) || !IsSteady(context, *factor) ||
          (!own_side && factor->DependsOnTable(context, table)))
        continue;
      term_key.AddFilter(context, own_side ? JoinKey::Side::kOwn : JoinKey::Side::kOther, *factor);
      narrows = narrows || std::ranges::any_of(named.By(*factor), [&](const auto* one) {
                  const auto condition = KeyFactor::Of(context, *factor, *one);
                  return condition && condition->IsEquality();
                });
    }
    return narrows;
  };
  if (terms.size() > 1 && terms.size() <= kMostKeys) {
    bool finds_any = false;
    const bool finds_all = std::ranges::all_of(terms, [&](const Factors& term) {
      JoinKey& term_key = keys.emplace_back(key_of(term));
      const bool finds = term_key.Count() > key.Count();
      finds_any = finds_any || finds;
      return finds || (key.Empty() && add_filters(term, term_key));
    });
    if (finds_any && finds_all) return;
  }
  keys.clear();
  if (!key.Empty()) keys.push_back(key);
}

InnerPlan::Way InnerPlan::ChooseWay(const TnxSqlRowRange& range, FactorTest is_own,
                                    FactorTest varies) const {
  const auto depends_on_outer = [&](const auto* segment) {
    return varies(*segment->primary.factor) ||
           (segment->secondary && varies(*segment->secondary->factor));
  };
  const auto segments = range.RelationSegments();
  if (std::ranges::none_of(segments, depends_on_outer)) {
    const bool only_by_index = segments.empty() && keys.empty() && indexable;
    return only_by_index ? Way::kReadOrIndex : Way::kKeepRepeated;
  }
  // The hash must not find more rows than the index would, and must find them in the same order.
  const auto is_hashed = [&](const auto* segment) {
    const auto has_column = [&](const JoinKey& key) {
      return key.HasColumn(*segment->primary.column);
    };
    return (segment->primary.operation == SqlOperator::kEqual &&
            std::ranges::all_of(keys, has_column)) ||
           (segment->primary.operation != SqlOperator::kIn && is_own(*segment->primary.factor));
  };
  if (keys.empty()) return Way::kReadEachTime;
  if (!std::ranges::all_of(segments, is_hashed)) {
    const bool only_range = range.Relation() && !segments.front()->primary.IsEquality();
    return only_range ? Way::kCompare : Way::kReadEachTime;
  }
  return range.Relation() && range.Relation()->automatic ? Way::kKeepAtOnce : Way::kReadOrKeep;
}

}  // namespace nx
