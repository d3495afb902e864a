#include "engine/sql/condition/condition.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "engine/sql/condition/comparison.h"
#include "engine/sql/condition/contains_predicate.h"
#include "engine/sql/condition/implied_comparisons.h"
#include "engine/sql/condition/is_predicate.h"
#include "engine/sql/expression/wrong_type.h"

namespace nx {

using enum TnxSqlTriState;

namespace {

// True for brackets around several parts, as in NOT (a AND b).
bool HoldsSeveralParts(const TnxSqlCP& predicate) {
  const TnxSqlExprNode* node = &predicate;
  while (const TnxSqlExprNode* operand = node->OnlyOperand()) node = operand;
  return dynamic_cast<const TnxSqlCondExp*>(node) != nullptr ||
         dynamic_cast<const TnxSqlCondTerm*>(node) != nullptr;
}

}  // namespace

int32_t ConditionNode::GetSize(TnxSqlContext& context) {
  return OnlyOperand() ? OnlyOperand()->GetSize(context) : 1;
}

std::string ConditionNode::GetDefaultColumnName(bool with_table) const {
  return OnlyOperand() ? OnlyOperand()->GetDefaultColumnName(with_table) : "COND";
}

Variant ConditionNode::ComputeValue(TnxSqlContext& context) {
  return Variant(Test(context) == kTrue);
}

std::unique_ptr<TnxSqlCondFactor> TnxSqlCondFactor::Of(std::unique_ptr<TnxSqlCP> predicate) {
  auto factor = std::make_unique<TnxSqlCondFactor>();
  factor->predicate = std::move(predicate);
  return factor;
}

void TnxSqlCondFactor::Stream(RoutineStream& stream) {
  int32_t flag = negated ? 1 : 0;
  stream(flag, predicate);
  negated = flag == 1;
}

// The same text means different columns in different queries.
bool TnxSqlCondFactor::Equals(const TnxSqlNode& other) const {
  return ConditionNode::Equals(other) && scope == static_cast<const TnxSqlCondFactor&>(other).scope;
}

TnxSqlTriState TnxSqlCondFactor::Test(TnxSqlContext& context) {
  const TnxSqlTriState truth = predicate->Test(context);
  if (!negated || (truth == kUnknown && !HoldsSeveralParts(*predicate))) return truth;
  return Truth(truth != kTrue);
}

RowSet TnxSqlCondFactor::Select(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                                RowList& room) {
  if (!negated || !HoldsSeveralParts(*predicate))
    return predicate->SelectAs(context, batch, rows, !negated, room);
  RowList true_room;
  return WithoutRows(rows, predicate->SelectAs(context, batch, rows, true, true_room), room);
}

TnxSqlCPSimple* TnxSqlCondFactor::Comparison() const {
  auto* comparison = FastCast<TnxSqlCPSimple>(&*predicate);
  return comparison != nullptr && comparison->right && !negated ? comparison : nullptr;
}

std::optional<KeyCondition> TnxSqlCondFactor::GetKeyRelation(TnxSqlContext& context,
                                                             const TnxSqlTableProxy& table,
                                                             bool follow_functions) {
  std::optional<KeyCondition> key = predicate->GetKeyRelation(context, table, follow_functions);
  if (!key || key->argument->DependsOnTable(context, table)) return std::nullopt;
  if (!negated) return key;
  // The operator can be negated only if the key says all that the predicate says. And not for IS
  // TRUE and IS FALSE: behind NOT they are true for NULL too, which no comparison is.
  const bool takes_null = dynamic_cast<TnxSqlCPIs*>(&*predicate) != nullptr && !key->matches_null;
  if (!key->complete || takes_null) return std::nullopt;
  key->operation = Negated(key->operation);
  return key;
}

TnxFieldType TnxSqlCondFactor::DetermineType(TnxSqlContext& context) {
  return negated ? TnxFieldType::nxtBoolean : predicate->GetType(context);
}

void TnxSqlCondTerm::CheckResultType(TnxSqlContext& context, TnxFieldType expected) {
  if (factors.Count() == 1) return factors[0].CheckResultType(context, expected);
  if (expected != TnxFieldType::nxtBoolean) RaiseWrongType(*this, expected);
  DropUnsoundImplications(context, *this);
  const TnxFieldType type = factors[0].GetType(context);
  for (size_t i = 1; i < factors.Count(); ++i) factors[i].CheckResultType(context, type);
}

// Implied factors are there for the planner. They decide nothing, and may not be checked yet.
TnxSqlTriState TnxSqlCondTerm::Test(TnxSqlContext& context) {
  for (const auto& factor : factors) {
    if (factor->implied) continue;
    if (const TnxSqlTriState truth = factor->Test(context); truth != kTrue) return truth;
  }
  return kTrue;
}

RowSet TnxSqlCondTerm::Select(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                              RowList& room) {
  for (const auto& factor : factors) {
    if (!factor->implied) rows = factor->Select(context, batch, rows, room);
  }
  return rows;
}

TnxFieldType TnxSqlCondTerm::DetermineType(TnxSqlContext& context) {
  DropUnsoundImplications(context, *this);
  for (const auto& factor : factors) factor->GetType(context);
  return factors.Count() == 1 ? factors[0].GetType(context) : TnxFieldType::nxtBoolean;
}

std::unique_ptr<TnxSqlCondExp> TnxSqlCondExp::Of(std::unique_ptr<TnxSqlCP> predicate) {
  auto condition = std::make_unique<TnxSqlCondExp>();
  condition->terms.Add().factors.Add(TnxSqlCondFactor::Of(std::move(predicate)));
  return condition;
}

TnxSqlTriState TnxSqlCondExp::Test(TnxSqlContext& context) {
  TnxSqlTriState truth = kUnknown;
  for (const auto& term : terms) {
    truth = term->Test(context);
    if (truth == kTrue) break;
  }
  return truth;
}

RowSet TnxSqlCondExp::Select(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                             RowList& room) {
  if (terms.Count() == 1) return terms[0].Select(context, batch, rows, room);
  RowList open_room;
  RowList term_room;
  RowSet open = rows;
  for (size_t i = 0; i < terms.Count() && !open.empty(); ++i)
    open = WithoutRows(open, terms[i].Select(context, batch, open, term_room), open_room);
  return WithoutRows(rows, open, room);
}

void TnxSqlCondExp::BindTypes(TnxSqlContext& context) {
  for (const auto& term : terms) {
    for (const auto& factor : term->factors) factor->predicate->BindTypes(context);
  }
}

bool TnxSqlCondExp::AllTermsValid(TnxSqlContext& context) {
  return !AnyPredicate([&](TnxSqlCP& predicate) { return !predicate.IsValidCondition(context); });
}

bool TnxSqlCondExp::HasExpensiveFactor(TnxSqlContext& context) {
  return AnyPredicate([&](TnxSqlCP& predicate) { return predicate.IsExpensive(context); });
}

TnxSqlCPContains* TnxSqlCondExp::GetContainsPredicate() {
  TnxSqlCPContains* found = nullptr;
  AnyPredicate([&](TnxSqlCP& predicate) {
    found = FastCast<TnxSqlCPContains>(&predicate);
    return found != nullptr;
  });
  if (found != nullptr && (terms.Count() > 1 || terms[0].factors.Count() > 1)) {
    throw EnxInternalSQLException(
        "Combining separate CONTAINS phrases with OR in a single table expression is not currently "
        "supported");
  }
  // CONTAINS behind NOT can't be answered by the index. It is left in the condition, which refuses
  // it.
  return terms[0].factors[0].negated ? nullptr : found;
}

// a OR b and c OR d give a AND c OR a AND d OR b AND c OR b AND d.
void TnxSqlCondExp::RestrictBy(const TnxSqlCondExp& other, TnxSqlNode* other_scope) {
  std::vector<std::unique_ptr<TnxSqlCondTerm>> product;
  for (Child<TnxSqlCondTerm>& term : terms) {
    for (const auto& added : other.terms) {
      const bool last = &added == &*std::prev(other.terms.end());
      TnxSqlCondTerm& both = *product.emplace_back(last ? term.Take() : nx::Clone(*term));
      // The new factors may keep away rows for which an old factor would fail. So they go before
      // it.
      size_t place = 0;
      while (place < both.factors.Count() && !both.factors[place].MayFail()) ++place;
      for (const auto& factor : added->factors) {
        TnxSqlCondFactor& copy = both.factors.Insert(place++, nx::Clone(*factor));
        if (copy.scope == nullptr) copy.scope = other_scope;
      }
    }
  }
  terms.Clear();
  for (auto& term : product) terms.Add(std::move(term));
}

bool TnxSqlCondExp::AnyPredicate(FunctionRef<bool(TnxSqlCP&)> question) {
  for (const auto& term : terms) {
    for (const auto& factor : term->factors) {
      if (question(*factor->predicate)) return true;
    }
  }
  return false;
}

TnxFieldType TnxSqlCondExp::DetermineType(TnxSqlContext& context) {
  if (terms.Count() == 1) return terms[0].GetType(context);
  for (const auto& term : terms) {
    if (term->GetType(context) != TnxFieldType::nxtBoolean)
      RaiseWrongType(*this, TnxFieldType::nxtBoolean);
  }
  return TnxFieldType::nxtBoolean;
}

}  // namespace nx
