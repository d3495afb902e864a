#include "engine/sql/plan/access/row_filter.h"

#include <algorithm>
#include <iterator>
#include <optional>

#include "engine/sql/condition/comparison.h"
#include "engine/sql/condition/distribution.h"
#include "engine/sql/tree/root_node.h"

namespace nx {
namespace {

RowSet SelectByAll(TnxSqlContext& context, const Factors& factors, const RowBatch& batch,
                   RowSet rows, RowList& room) {
  for (TnxSqlCondFactor* factor : factors) rows = factor->Select(context, batch, rows, room);
  return rows;
}

// A condition of many terms isn't simplified, and may say "(a = 1 AND b = 2) OR (...) OR ...".
void AddWithoutBrackets(const TnxSqlCondTerm& term, Factors& factors) {
  for (const auto& factor : term.factors) {
    if (const TnxSqlCondTerm* inner = BracketedTerm(*factor)) {
      AddWithoutBrackets(*inner, factors);
    } else {
      factors.push_back(&*factor);
    }
  }
}

}  // namespace

bool HoldsQuery(const TnxSqlNode& node) {
  return const_cast<TnxSqlNode&>(node).AnyOf<TnxSqlRootNode>(
      [&](TnxSqlRootNode& query) { return &query != &node; });
}

bool IsPlain(TnxSqlContext& context, const TnxSqlCondFactor& factor) {
  const auto is_plain = [&](TnxSqlSimpleExpression& side) {
    return side.GetFieldProxy(context) != nullptr ||
           side.GetSteadiness(context) != Steadiness::kRow;
  };
  const TnxSqlCPSimple* comparison = factor.Comparison();
  return comparison != nullptr && is_plain(*comparison->left) && is_plain(*comparison->right);
}

std::vector<Factors> TermsOf(TnxSqlCondExp* condition) {
  if (condition == nullptr) return {Factors()};
  std::vector<Factors> terms;
  for (const auto& term : condition->terms) AddWithoutBrackets(*term, terms.emplace_back());
  return terms;
}

std::vector<Factors> TestedTermsOf(const PlanRun& run, TnxSqlCondExp* condition) {
  std::vector<Factors> terms = TermsOf(condition);
  if (!run.reads_elsewhere || run.one_by_one) return terms;
  for (Factors& term : terms) {
    Factors ordered;
    Factors queries;
    for (TnxSqlCondFactor* factor : term) {
      if (!IsPlain(run.context, *factor) && HoldsQuery(*factor)) {
        queries.push_back(factor);
        continue;
      }
      if (!queries.empty() && factor->MayFail()) {
        ordered.insert(ordered.end(), queries.begin(), queries.end());
        queries.clear();
      }
      ordered.push_back(factor);
    }
    ordered.insert(ordered.end(), queries.begin(), queries.end());
    term = std::move(ordered);
  }
  return terms;
}

std::vector<Factors> Having(const std::vector<Factors>& terms,
                            FunctionRef<bool(TnxSqlCondFactor&)> wanted) {
  std::vector<Factors> having(terms.size());
  for (size_t i = 0; i < terms.size(); ++i) {
    std::ranges::copy_if(terms[i], std::back_inserter(having[i]),
                         [&](TnxSqlCondFactor* factor) { return wanted(*factor); });
  }
  return having;
}

bool IsInAll(const std::vector<Factors>& terms, const TnxSqlCondFactor& factor) {
  const auto is_same = [&](const TnxSqlCondFactor* other) {
    return other == &factor || other->Equals(factor);
  };
  // Terms that come from "f AND g AND (h OR i)" have f and g at the same places.
  const auto place =
      static_cast<size_t>(std::ranges::find(terms.front(), &factor) - terms.front().begin());
  return std::ranges::all_of(terms, [&](const Factors& term) {
    return (place < term.size() && is_same(term[place])) || std::ranges::any_of(term, is_same);
  });
}

Factors CommonFactors(const std::vector<Factors>& terms) {
  if (terms.size() == 1) return terms.front();
  return Having({terms.front()}, [&](TnxSqlCondFactor& factor) { return IsInAll(terms, factor); })
      .front();
}

RowFilter::RowFilter(std::vector<Factors> terms) {
  if (std::ranges::none_of(terms, &Factors::empty)) terms_ = std::move(terms);
}

bool RowFilter::Pass(const PlanRun& run, const RowBatch& batch, RowSet rows, RowSink next) const {
  if (terms_.empty() && !run.one_by_one) return rows.empty() || next(batch, rows);
  // Each test may run subqueries, and the first row that passes may be enough.
  if (run.wants_few && run.reads_elsewhere && !run.one_by_one) {
    for (size_t portion = 1; rows.size() > portion; portion *= 2) {
      if (!PassAtOnce(run, batch, rows.first(portion), next)) return false;
      rows = rows.subspan(portion);
    }
  }
  return PassAtOnce(run, batch, rows, next);
}

bool RowFilter::PassAtOnce(const PlanRun& run, const RowBatch& batch, RowSet rows,
                           RowSink next) const {
  RowList room;
  if (rows.size() > 1 && !run.one_by_one) {
    std::optional<RowSet> passed;
    try {
      passed = Select(run.context, batch, rows, room);
    } catch (const EnxBaseException& error) {
      if (StopsOperation(error)) throw;
    }
    if (passed) return passed->empty() || next(batch, *passed);
  }
  return std::ranges::all_of(rows, [&](const RowNumber& row) {
    return Select(run.context, batch, {&row, 1}, room).empty() || next(batch, {&row, 1});
  });
}

RowSet RowFilter::Select(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                         RowList& room) const {
  if (terms_.empty()) return rows;
  if (terms_.size() == 1) return SelectByAll(context, terms_.front(), batch, rows, room);
  std::array<bool, kMostRows> passed;
  std::fill_n(passed.begin(), batch.count, false);
  RowList open_room;
  RowSet open = rows;
  for (const Factors& term : terms_) {
    for (const RowNumber row : SelectByAll(context, term, batch, open, room)) passed[row] = true;
    if (&term != &terms_.back())
      open = KeepRows(open, open_room, [&](RowNumber row) { return !passed[row]; });
  }
  return KeepRows(rows, room, [&](RowNumber row) { return passed[row]; });
}

}  // namespace nx
