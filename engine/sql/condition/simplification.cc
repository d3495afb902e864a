// The steps by which conditions are simplified. Each call makes the first one that it finds.

#include <algorithm>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "engine/sql/condition/comparison.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/expression/factors.h"

namespace nx {
namespace {

// Distributing multiplies the terms.
constexpr size_t kMostTerms = 30;

// Gives nodes the same number when they are strictly equal: 'a' isn't 'A' here, as it is to Equals.
class Identities {
 public:
  template <typename T>
  std::vector<size_t> Of(const Children<T>& nodes) {
    std::vector<size_t> numbers;
    for (const auto& node : nodes) numbers.push_back(Of(*node));
    return numbers;
  }

 private:
  size_t Of(const TnxSqlNode& node) {
    std::string text = node.GetSqlText();
    for (auto [known, end] = known_.equal_range(text); known != end; ++known) {
      if (known->second.first->Equals(node)) return known->second.second;
    }
    const size_t number = known_.size();
    known_.emplace(std::move(text), std::pair(&node, number));
    return number;
  }

  std::unordered_multimap<std::string, std::pair<const TnxSqlNode*, size_t>> known_;
};

// Removes the last copy of the first node that has any.
template <typename T>
bool RemoveDuplicate(Children<T>& nodes) {
  if (nodes.Count() < 2) return false;
  const std::vector<size_t> numbers = Identities().Of(nodes);
  std::vector<size_t> last(numbers.size());
  for (size_t i = 0; i < numbers.size(); ++i) last[numbers[i]] = i;
  for (size_t i = 0; i < numbers.size(); ++i) {
    if (last[numbers[i]] != i) return nodes.Take(last[numbers[i]]) != nullptr;
  }
  return false;
}

TnxSqlCPSimple* PlainValue(const TnxSqlCondFactor& factor) {
  auto* value = dynamic_cast<TnxSqlCPSimple*>(&*factor.predicate);
  return value != nullptr && value->IsPlainValue() ? value : nullptr;
}

// The condition in the brackets that are the factor's whole predicate, or null.
TnxSqlCondExp* Bracketed(const TnxSqlCondFactor& factor) {
  const TnxSqlCPSimple* value = PlainValue(factor);
  TnxSqlExprNode* term = value ? value->left->OnlyOperand() : nullptr;
  const auto* brackets = dynamic_cast<TnxSqlFacCond*>(term ? term->OnlyOperand() : nullptr);
  return brackets ? dynamic_cast<TnxSqlCondExp*>(brackets->OnlyOperand()) : nullptr;
}

// a AND (b AND c) becomes a AND b AND c: the first one takes the place of the brackets.
bool Flatten(TnxSqlCondTerm& term, size_t place) {
  const TnxSqlCondExp* nested =
      term.factors[place].negated ? nullptr : Bracketed(term.factors[place]);
  if (nested == nullptr || nested->terms.Count() != 1) return false;
  auto& inner = nested->terms[0].factors;
  for (size_t i = 1; i < inner.Count(); ++i) term.factors.Add(inner.Place(i).Take());
  term.factors.Place(place) = inner.Place(0).Take();
  return true;
}

// x BETWEEN a AND b becomes x >= a AND x <= b.
bool SplitBetween(TnxSqlCondTerm& term, size_t place) {
  const TnxSqlCondFactor& factor = term.factors[place];
  auto* between = dynamic_cast<TnxSqlCPBetween*>(&*factor.predicate);
  if (between == nullptr || between->negated != factor.negated) return false;
  const auto bound = [&](SqlOperator operation, Child<TnxSqlSimpleExpression>& value) {
    auto half =
        TnxSqlCondFactor::Of(TnxSqlCPSimple::Of(Clone(*between->tested), operation, value.Take()));
    half->position = factor.position;
    return half;
  };
  term.factors.Insert(place, bound(SqlOperator::kGreaterEqual, between->low));
  term.factors.Place(place + 1) = bound(SqlOperator::kLessEqual, between->high);
  return true;
}

// a AND (b OR c) goes, and b AND a OR c AND a come behind the other terms.
bool Distribute(TnxSqlContext& context, Children<TnxSqlCondTerm>& terms, size_t place) {
  const TnxSqlCondTerm& term = terms[place];
  for (const auto& factor : term.factors) {
    TnxSqlCondExp* nested = factor->negated ? nullptr : Bracketed(*factor);
    if (nested == nullptr || nested->HasExpensiveFactor(context)) continue;
    for (const auto& alternative : nested->terms) {
      TnxSqlCondTerm& added = terms.Add(Clone(*alternative));
      for (const auto& other : term.factors) {
        if (&other != &factor) added.factors.Add(Clone(*other));
      }
    }
    terms.Take(place);
    return true;
  }
  return false;
}

// a OR (a AND b) is a.
bool Absorb(Children<TnxSqlCondTerm>& terms) {
  if (terms.Count() < 2) return false;
  Identities identities;
  std::vector<std::vector<size_t>> factors;
  for (const auto& term : terms)
    std::ranges::sort(factors.emplace_back(identities.Of(term->factors)));
  for (const auto& fewer : factors) {
    for (size_t i = 0; i < factors.size(); ++i) {
      if (fewer.size() < factors[i].size() && std::ranges::includes(factors[i], fewer))
        return terms.Take(i) != nullptr;
    }
  }
  return false;
}

}  // namespace

bool TnxSqlCondFactor::SimplifyStep(TnxSqlContext& context) {
  const TnxSqlCondExp* nested = Bracketed(*this);
  if (nested != nullptr && nested->terms.Count() == 1 && nested->terms[0].factors.Count() == 1) {
    TnxSqlCondFactor& inner = nested->terms[0].factors[0];
    negated = negated != inner.negated;
    predicate = inner.predicate.Take();
    return true;
  }
  auto* comparison = dynamic_cast<TnxSqlCPSimple*>(&*predicate);
  if (negated && comparison != nullptr && comparison->right) {
    comparison->operation = Negated(comparison->operation);
  } else if (predicate->Simplify(context)) {
    return true;
  } else if (negated && PlainValue(*this) != nullptr) {
    comparison->operation = SqlOperator::kEqual;
    comparison->right = LiteralExpression(std::make_unique<TnxSqlBooleanLiteral>(false));
  } else {
    return false;
  }
  negated = false;
  predicate->ClearBinding();
  return true;
}

bool TnxSqlCondTerm::SimplifyStep(TnxSqlContext& context) {
  if (RemoveDuplicate(factors)) return true;
  for (size_t i = 0; i < factors.Count(); ++i) {
    if (SplitBetween(*this, i) || Flatten(*this, i) || factors[i].Simplify(context)) return true;
  }
  return AddImpliedComparisons(*this);
}

bool TnxSqlCondExp::SimplifyStep(TnxSqlContext& context) {
  if (terms.Count() > kMostTerms) return false;
  if (RemoveDuplicate(terms)) return true;
  for (size_t i = 0; i < terms.Count(); ++i) {
    if (terms[i].factors.Count() == 1 && Flatten(terms[i], 0)) {
      terms[i].ClearBinding();
      return true;
    }
    if (Distribute(context, terms, i)) return true;
  }
  return TnxSqlExprNode::SimplifyStep(context) || Absorb(terms);
}

}  // namespace nx
