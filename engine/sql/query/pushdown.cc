#include "engine/sql/query/pushdown.h"

#include <algorithm>
#include <utility>

#include "engine/sql/condition/comparison.h"
#include "engine/sql/condition/in_predicate.h"
#include "engine/sql/plan/access/row_filter.h"
#include "engine/sql/query/group_rules.h"
#include "engine/sql/query/select.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

// True if the factor may tell texts apart that are equal by the column's locale, as LIKE may do
// with 'a' and 'A'.
bool LooksAtText(const TnxSqlCondFactor& factor) {
  if (const TnxSqlCPSimple* comparison = factor.Comparison())
    return comparison->operation == SqlOperator::kStartsWith ||
           comparison->operation == SqlOperator::kNotStartsWith;
  return dynamic_cast<TnxSqlCPIn*>(&*factor.predicate) == nullptr;
}

}  // namespace

// Resolves the names in the copy of a factor: as at the place where the factor was written, and
// from there to the tables.
class Pushdown::Names final : public TnxSqlNode {
 public:
  Names(TnxSqlCondFactor& written, const TnxSqlSELECT& select, const LaterCondition& later)
      : written_(written), select_(select), later_(later) {}

  [[nodiscard]] std::string_view ClassName() const override { return "Names"; }
  NodeMembers Members() override { return {}; }
  void Print(SqlText& /*sql*/) const override {}
  TnxSqlFieldProxy* ResolveColumn(TnxSqlContext& context, ColumnQuestion& question) override {
    ColumnQuestion above = question;
    above.asker = &written_;
    const TnxSqlFieldProxy* named = written_.ResolveColumn(context, above);
    return named != nullptr ? select_.SourceOf(later_.in_result(*named)->Number()).field : nullptr;
  }
  [[nodiscard]] TnxSqlDatabaseProxy* HomeOfView() const override { return written_.HomeOfView(); }

 private:
  TnxSqlCondFactor& written_;
  const TnxSqlSELECT& select_;
  const LaterCondition& later_;
};

Pushdown::Pushdown(TnxSqlContext& context, TnxSqlSELECT& select, const LaterCondition& later)
    : context_(context), select_(select), later_(later) {
  if (select.IsGrouped()) group_columns_ = FindGroupColumns(context, select);
  auto part = std::make_unique<TnxSqlCondExp>();
  bool restricts = true;
  for (const auto& term : later.condition->terms) {
    TnxSqlCondTerm& kept = part->terms.Add();
    for (const auto& factor : term->factors) {
      if (NamesOnlyConstants(*factor)) {
        knows_values_ = true;
        whole_ = whole_ && later.condition->terms.Count() == 1;
        continue;
      }
      if (!CanTest(*factor)) {
        whole_ = false;
        continue;
      }
      Names& names = *names_.emplace_back(std::make_unique<Names>(*factor, select_, later_));
      kept.factors.Add(Clone(*factor)).scope = &names;
    }
    restricts = restricts && !kept.factors.Empty();
  }
  if (restricts) part_ = std::move(part);
}

Pushdown::~Pushdown() = default;

bool Pushdown::MayPass() {
  const auto fails = [&](const auto& factor) {
    if (!NamesOnlyConstants(*factor)) return false;
    std::vector<TnxSqlFieldProxy*> columns;
    factor->template ForEach<TnxSqlFieldRef>([&](TnxSqlFieldRef& name) {
      if (TnxSqlFieldProxy* column = name.Column(context_)) columns.push_back(column);
    });
    for (const TnxSqlFieldProxy* column : columns) column->Table().InitRecord();
    for (const TnxSqlFieldProxy* column : columns)
      column->SetValue(ConstantIn(*column)->GetValue(context_));
    const bool passes = factor->Test(context_) == TnxSqlTriState::kTrue;
    for (const TnxSqlFieldProxy* column : columns) column->Table().SetNullRow();
    return !passes;
  };
  return std::ranges::any_of(later_.condition->terms, [&](const auto& term) {
    return std::ranges::none_of(term->factors, fails);
  });
}

ColumnSource Pushdown::SourceOf(const TnxSqlFieldProxy& named) const {
  const TnxSqlFieldProxy* shown = later_.in_result(named);
  if (shown == nullptr || &shown->Table() != &select_.Describe(context_)) return {};
  return select_.SourceOf(static_cast<size_t>(shown->Number()));
}

TnxSqlExprNode* Pushdown::ConstantIn(const TnxSqlFieldProxy& named) const {
  TnxSqlExprNode* expression = SourceOf(named).expression;
  return expression != nullptr && expression->IsConstant(context_) ? expression : nullptr;
}

bool Pushdown::NamesOnlyConstants(TnxSqlCondFactor& factor) const {
  if (factor.MayFail() || HoldsQuery(factor)) return false;
  bool only = true;
  bool names_column = false;
  factor.ForEach<TnxSqlFieldRef>([&](TnxSqlFieldRef& name) {
    const TnxSqlFieldProxy* column = only ? name.Column(context_) : nullptr;
    if (column == nullptr) return;
    names_column = true;
    only = ConstantIn(*column) != nullptr && TreatsEqualsAlike(*column, LooksAtText(factor));
  });
  return only && names_column;
}

bool Pushdown::CanTest(TnxSqlCondFactor& factor) const {
  if (factor.MayFail()) return false;
  const bool as_text = LooksAtText(factor);
  bool can = true;
  factor.ForEach<QueryNode>([&](QueryNode& query) { can = can && !query.IsCorrelated(context_); });
  bool names_column = false;
  const auto test = [&](TnxSqlFieldRef& name) {
    if (!can) return;
    const TnxSqlFieldProxy* column = name.Column(context_);
    can = column != nullptr ? CanTest(*column, as_text)
                            : name.IsRowIndependent(context_, /*columns=*/true);
    names_column |= column != nullptr;
  };
  factor.ForEach<TnxSqlFieldRef>(test, /*enter_queries=*/false);
  return can && names_column;
}

bool Pushdown::CanTest(const TnxSqlFieldProxy& named, bool as_text) const {
  const TnxSqlFieldProxy* source = SourceOf(named).field;
  if (!HasTable(select_.Sources().Tables(), source)) return false;
  if (select_.IsGrouped() && std::ranges::find(group_columns_, source) == group_columns_.end())
    return false;
  return TreatsEqualsAlike(*source, as_text);
}

bool Pushdown::TreatsEqualsAlike(const TnxSqlFieldProxy& column, bool as_text) const {
  const bool unites = later_.unites_rows || select_.distinct || select_.IsGrouped();
  return !unites || !as_text || !IsCharacterFieldType(column.GetType());
}

}  // namespace nx
