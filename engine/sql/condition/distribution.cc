#include "engine/sql/condition/distribution.h"

#include <algorithm>
#include <iterator>
#include <list>
#include <optional>
#include <unordered_map>
#include <utility>
#include <vector>

#include "engine/sql/condition/listed_values.h"
#include "engine/sql/expression/factors.h"
#include "engine/sql/expression/function_call.h"

namespace nx {
namespace {

// Brackets stay if opening them would give a condition more nodes. A comparison has about a dozen.
constexpr size_t kMostNodes = 50'000;

size_t CountNodes(TnxSqlNode& top) {
  size_t count = 0;
  top.ForEachNode([&](TnxSqlNode&) { ++count; }, /*enter_queries=*/true);
  return count;
}

bool IsBrackets(const TnxSqlCondFactor& factor) {
  return !factor.negated && Bracketed(factor) != nullptr;
}

// A term to come, as a list of factors that are still in the tree.
class Draft {
 public:
  using Factors = std::list<TnxSqlCondFactor*>;

  explicit Draft(TnxSqlCondTerm& term) { Prepend(term); }
  Draft(const Draft& other) : nodes_(other.nodes_) {
    std::for_each(other.factors_.rbegin(), other.factors_.rend(),
                  [&](TnxSqlCondFactor* factor) { Prepend(*factor); });
  }

  [[nodiscard]] const Factors& GetFactors() const { return factors_; }
  // Counts when it is first called, since most brackets hold no OR and may always be opened.
  [[nodiscard]] size_t Nodes() {
    if (!nodes_) {
      nodes_ = 0;
      for (TnxSqlCondFactor* factor : factors_) *nodes_ += CountNodes(*factor);
    }
    return *nodes_;
  }

  // The first brackets that were neither passed nor removed yet, or null.
  [[nodiscard]] TnxSqlCondFactor* NextBrackets() const {
    return brackets_.empty() ? nullptr : *brackets_.back();
  }
  void PassBrackets() { brackets_.pop_back(); }
  void RemoveBrackets() {
    if (nodes_) *nodes_ -= CountNodes(*NextBrackets());
    factors_.erase(brackets_.back());
    brackets_.pop_back();
  }

  void Prepend(TnxSqlCondTerm& term) {
    for (size_t i = term.factors.Count(); i-- > 0;) Prepend(term.factors[i]);
    if (nodes_) *nodes_ += CountNodes(term);
  }

 private:
  void Prepend(TnxSqlCondFactor& factor) {
    factors_.push_front(&factor);
    if (IsBrackets(factor)) brackets_.push_back(factors_.begin());
  }

  Factors factors_;
  std::vector<Factors::iterator> brackets_;  // from the last to the first
  std::optional<size_t> nodes_;
};

// Opens brackets in drafts, so that a step costs no more than what they hold, and copies the
// factors once at the end.
class Distribution {
 public:
  Distribution(TnxSqlContext& context, TnxSqlCondExp& condition)
      : context_(context), condition_(condition), keeps_order_(condition.MayFail()) {
    for (const auto& term : condition.terms) drafts_.emplace_back(*term);
  }

  bool OpenAll() {
    bool opened = false;
    for (auto draft = drafts_.begin();
         draft != drafts_.end() && drafts_.size() <= kMostSimplifiedTerms;) {
      context_.CountSteps(kStepsOfFactor);
      if (draft->NextBrackets() == nullptr) {
        ++draft;
      } else if (MayOpenNext(*draft)) {
        draft = OpenNext(draft);
        opened = true;
      } else {
        draft->PassBrackets();
      }
    }
    return opened;
  }

  void ReplaceTerms() {
    // With several drafts, a factor may also stand in brackets that another one has kept.
    const bool may_take = drafts_.size() == 1;
    std::unordered_map<const TnxSqlCondFactor*, int32_t> uses;
    for (const Draft& draft : drafts_) {
      for (const TnxSqlCondFactor* factor : draft.GetFactors()) ++uses[factor];
    }
    std::vector<std::unique_ptr<TnxSqlCondTerm>> terms;
    for (const Draft& draft : drafts_) {
      TnxSqlCondTerm& term = *terms.emplace_back(std::make_unique<TnxSqlCondTerm>());
      for (TnxSqlCondFactor* factor : draft.GetFactors())
        term.factors.Add(may_take ? Take(*factor) : Copy(*factor, uses[factor]));
    }
    condition_.terms.Clear();
    for (auto& term : terms) condition_.terms.Add(std::move(term));
  }

 private:
  using Drafts = std::list<Draft>;
  static constexpr size_t kStepsOfFactor = 1024;

  bool MayOpenNext(Draft& draft) {
    TnxSqlCondExp& nested = *Bracketed(*draft.NextBrackets());
    const bool alone = draft.GetFactors().size() == 1;
    if (!alone) ListValues(context_, nested);
    const size_t more = nested.terms.Count() - 1;
    if (alone && more == 0) return true;
    if (nested.HasExpensiveFactor(context_) || (!alone && nested.MayFail())) return false;
    if (alone || more == 0) return true;
    if (!may_repeat_) may_repeat_ = MayRepeat(context_, condition_);
    if (!*may_repeat_) return false;

    size_t nodes = more * (draft.Nodes() - CountNodes(*draft.NextBrackets()));
    for (Draft& one : drafts_) nodes += one.Nodes();
    return nodes <= kMostNodes && drafts_.size() * condition_.copies <= kMostSimplifiedTerms;
  }

  // Returns the first draft that isn't finished.
  Drafts::iterator OpenNext(Drafts::iterator draft) {
    Children<TnxSqlCondTerm>& choices = Bracketed(*draft->NextBrackets())->terms;
    const bool in_place = keeps_order_ || (draft->GetFactors().size() == 1 && choices.Count() == 1);
    const auto next = std::next(draft);
    draft->RemoveBrackets();

    Drafts opened(choices.Count() - 1, *draft);
    opened.splice(opened.end(), drafts_, draft);
    size_t choice = 0;
    for (Draft& one : opened) one.Prepend(choices[choice++]);

    const auto first = opened.begin();
    const bool comes_next = in_place || next == drafts_.end();
    drafts_.splice(in_place ? next : drafts_.end(), opened);
    return comes_next ? first : next;
  }

  // Leaves an empty factor in the old term.
  static std::unique_ptr<TnxSqlCondFactor> Take(TnxSqlCondFactor& factor) {
    auto taken = TnxSqlCondFactor::Of(factor.predicate.Take());
    taken->negated = factor.negated;
    taken->implied = factor.implied;
    taken->scope = factor.scope;
    taken->position = factor.position;
    return taken;
  }

  std::unique_ptr<TnxSqlCondFactor> Copy(const TnxSqlCondFactor& factor, int32_t uses) {
    constexpr auto kManyCopies = static_cast<int32_t>(kMostSimplifiedTerms) + 1;
    context_.CountSteps(kStepsOfFactor);
    std::unique_ptr<TnxSqlCondFactor> copy = Clone(factor);
    if (uses == 1) return copy;
    copy->ForEach<TnxSqlCondExp>([&](TnxSqlCondExp& nested) {
      nested.copies = std::min(nested.copies * uses, kManyCopies);
    });
    return copy;
  }

  TnxSqlContext& context_;
  TnxSqlCondExp& condition_;
  bool keeps_order_;
  std::optional<bool> may_repeat_;  // once it was asked
  Drafts drafts_;
};

}  // namespace

bool CountCopy(TnxSqlNode& node) {
  std::vector<TnxSqlCondExp*> nested;
  node.ForEach<TnxSqlCondExp>([&](TnxSqlCondExp& condition) { nested.push_back(&condition); });
  const auto too_many = [](const TnxSqlCondExp* condition) {
    return size_t{2} * condition->copies > kMostSimplifiedTerms;
  };
  if (std::ranges::any_of(nested, too_many)) return false;
  for (TnxSqlCondExp* condition : nested) condition->copies *= 2;
  return true;
}

bool MayRepeat(TnxSqlContext& context, TnxSqlNode& node) {
  return !node.AnyOf<TnxSqlFieldRef>([&](TnxSqlFieldRef& name) {
    if (!name.table.Empty() || name.name.Quoted()) return false;
    const TnxSqlBuiltinFunc* builtin = name.CalledBuiltin();
    return builtin != nullptr ? builtin->Is(TnxSqlBuiltinFunc::kVolatile)
                              : FunctionCall::IsChanging(context, name);
  });
}

TnxSqlCondExp* Bracketed(const TnxSqlCondFactor& factor) {
  TnxSqlExprNode* value = factor.predicate->OnlyOperand();
  TnxSqlExprNode* term = value ? value->OnlyOperand() : nullptr;
  const auto* brackets = dynamic_cast<TnxSqlFacCond*>(term ? term->OnlyOperand() : nullptr);
  return brackets ? dynamic_cast<TnxSqlCondExp*>(brackets->OnlyOperand()) : nullptr;
}

TnxSqlCondTerm* BracketedTerm(const TnxSqlCondFactor& factor) {
  const TnxSqlCondExp* nested = factor.negated ? nullptr : Bracketed(factor);
  return nested != nullptr && nested->terms.Count() == 1 ? &nested->terms[0] : nullptr;
}

bool Distribute(TnxSqlContext& context, TnxSqlCondExp& condition) {
  const auto has_brackets = [](const auto& term) {
    return std::ranges::any_of(term->factors, [](const auto& one) { return IsBrackets(*one); });
  };
  if (std::ranges::none_of(condition.terms, has_brackets)) return false;
  Distribution distribution(context, condition);
  if (!distribution.OpenAll()) return false;
  distribution.ReplaceTerms();
  return true;
}

}  // namespace nx
