// How conditions are simplified. Each call sweeps once over the tree, so that the number of calls
// grows with the depth of the brackets and not with the length of the text.

#include <algorithm>
#include <iterator>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "engine/sql/condition/comparison.h"
#include "engine/sql/condition/distribution.h"
#include "engine/sql/condition/implied_comparisons.h"
#include "engine/sql/expression/factors.h"

namespace nx {
namespace {

using Factors = std::vector<std::unique_ptr<TnxSqlCondFactor>>;

// Gives equal nodes the same number. The numbers count from 0.
class Identities {
 public:
  explicit Identities(TnxSqlContext& context) : context_(context) {}

  size_t Of(const TnxSqlNode& node) {
    constexpr size_t kStepsOfCharacter = 16;
    std::string text = node.GetSqlText();
    context_.CountSteps(text.size() * kStepsOfCharacter);
    for (auto [known, end] = known_.equal_range(text); known != end; ++known) {
      if (known->second.first->Equals(node)) return known->second.second;
    }
    const size_t number = known_.size();
    known_.emplace(std::move(text), std::pair(&node, number));
    return number;
  }

 private:
  TnxSqlContext& context_;
  std::unordered_multimap<std::string, std::pair<const TnxSqlNode*, size_t>> known_;
};

// Keeps the first of several equal nodes: a = 1 AND b = 2 AND a = 1 becomes a = 1 AND b = 2. A
// function that changes tables is called as often as it is written.
template <typename T>
bool RemoveDuplicates(TnxSqlContext& context, Children<T>& nodes) {
  if (nodes.Count() < 2) return false;
  Identities identities(context);
  size_t different = 0;
  return nodes.RemoveIf([&](T& node) {
    const bool known = identities.Of(node) < different;
    different += known ? 0 : 1;
    return known && MayRepeat(context, node);
  });
}

// Null unless the factor says that a value lies between two others.
TnxSqlCPBetween* PositiveBetween(const TnxSqlCondFactor& factor) {
  auto* between = FastCast<TnxSqlCPBetween>(&*factor.predicate);
  return between != nullptr && between->negated == factor.negated ? between : nullptr;
}

// Null unless the factor's predicate is brackets around one factor.
TnxSqlCondFactor* BracketedFactor(const TnxSqlCondFactor& factor) {
  const TnxSqlCondExp* nested = Bracketed(factor);
  const bool one = nested && nested->terms.Count() == 1 && nested->terms[0].factors.Count() == 1;
  return one ? &nested->terms[0].factors[0] : nullptr;
}

// x BETWEEN a AND b becomes x >= a AND x <= b. The caller has counted the copy of x.
void Split(TnxSqlCPBetween& between, TextPosition position, Factors& to) {
  const auto add = [&](SqlOperator operation, Child<TnxSqlSimpleExpression>& bound) {
    auto half = TnxSqlCPSimple::Of(Clone(*between.tested), operation, bound.Take());
    to.emplace_back(TnxSqlCondFactor::Of(std::move(half)))->position = position;
  };
  add(SqlOperator::kGreaterEqual, between.low);
  add(SqlOperator::kLessEqual, between.high);
}

// Splits each BETWEEN, and makes a AND b AND d AND c of a AND (b AND c) AND d: the first factor
// takes the place of the brackets and the others go to the end, unless one may guard another.
bool Flatten(TnxSqlContext& context, TnxSqlCondTerm& term) {
  std::vector<TnxSqlCPBetween*> split;
  bool has_brackets = false;
  for (const auto& factor : term.factors) {
    has_brackets |= BracketedTerm(*factor) != nullptr;
    TnxSqlCPBetween* between = PositiveBetween(*factor);
    if (between != nullptr && MayRepeat(context, *between->tested) && CountCopy(*between->tested))
      split.push_back(between);
  }
  if (split.empty() && !has_brackets) return false;
  auto next_split = split.begin();
  Factors flat;
  Factors last;
  Factors& others = term.MayFail() ? flat : last;
  for (Child<TnxSqlCondFactor>& factor : term.factors) {
    if (next_split != split.end() && *next_split == &*factor->predicate) {
      Split(**next_split++, factor->position, flat);
    } else if (TnxSqlCondTerm* inner = BracketedTerm(*factor)) {
      for (size_t i = 0; i < inner->factors.Count(); ++i)
        (i == 0 ? flat : others).push_back(inner->factors.Place(i).Take());
    } else {
      flat.push_back(factor.Take());
    }
  }
  std::ranges::move(last, std::back_inserter(flat));
  term.factors.Clear();
  for (auto& factor : flat) term.factors.Add(std::move(factor));
  return true;
}

// a OR (a AND b) is a. In a condition that may fail only a later term goes, since an earlier one
// may keep rows away from those between them.
bool Absorb(TnxSqlContext& context, TnxSqlCondExp& condition) {
  if (condition.terms.Count() < 2) return false;
  Identities identities(context);
  std::vector<std::vector<size_t>> terms;
  for (const auto& term : condition.terms) {
    std::vector<size_t>& factors = terms.emplace_back();
    for (const auto& factor : term->factors) {
      if (!factor->implied) factors.push_back(identities.Of(*factor));
    }
    std::ranges::sort(factors);
  }
  size_t place = 0;
  return condition.terms.RemoveIf([&](TnxSqlCondTerm& term) {
    const std::vector<size_t>& more = terms[place++];
    const auto absorber = std::ranges::find_if(terms, [&](const std::vector<size_t>& fewer) {
      return fewer.size() < more.size() && std::ranges::includes(more, fewer);
    });
    return absorber != terms.end() && (&*absorber < &more || !condition.MayFail()) &&
           MayRepeat(context, term);
  });
}

}  // namespace

bool TnxSqlCondFactor::SimplifyStep(TnxSqlContext& context) {
  if (TnxSqlCondFactor* inner = BracketedFactor(*this)) {
    negated = negated != inner->negated;
    predicate = inner->predicate.Take();
    return true;
  }
  const bool changed = predicate->Simplify(context);
  auto* comparison = negated ? dynamic_cast<TnxSqlCPSimple*>(&*predicate) : nullptr;
  if (comparison == nullptr || comparison->quantifier || BracketedFactor(*this) != nullptr)
    return changed;
  if (comparison->IsPlainValue()) {
    comparison->operation = SqlOperator::kEqual;
    comparison->right = LiteralExpression(std::make_unique<TnxSqlBooleanLiteral>(false));
  } else {
    comparison->operation = Negated(comparison->operation);
  }
  negated = false;
  predicate->ClearBinding();
  return true;
}

bool TnxSqlCondTerm::SimplifyStep(TnxSqlContext& context) {
  const bool shorter = RemoveDuplicates(context, factors);
  if (Flatten(context, *this) || TnxSqlExprNode::SimplifyStep(context) || shorter) return true;
  bool longer = false;
  while (AddImpliedComparisons(*this)) longer = true;
  return longer;
}

bool TnxSqlCondExp::SimplifyStep(TnxSqlContext& context) {
  if (terms.Count() > kMostSimplifiedTerms) return false;
  bool changed = RemoveDuplicates(context, terms);
  changed |= Distribute(context, *this);
  if (terms.Count() > kMostSimplifiedTerms) return true;
  return TnxSqlExprNode::SimplifyStep(context) || changed || Absorb(context, *this);
}

}  // namespace nx
