#include "engine/sql/query/pushdown.h"

#include <algorithm>
#include <utility>

#include "engine/sql/condition/comparison.h"
#include "engine/sql/condition/in_predicate.h"
#include "engine/sql/query/group_rules.h"
#include "engine/sql/query/select.h"
#include "engine/sql/value/type_rules.h"

namespace nx {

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
    return named != nullptr ? select_.SourceOf(later_.in_result(*named)->Number()) : nullptr;
  }

 private:
  TnxSqlCondFactor& written_;
  const TnxSqlSELECT& select_;
  const LaterCondition& later_;
};

Pushdown::Pushdown(TnxSqlContext& context, TnxSqlSELECT& select, const LaterCondition& later)
    : context_(context), select_(select), later_(later) {
  if (select.IsGrouped()) group_columns_ = FindGroupColumns(context, select);
  auto part = std::make_unique<TnxSqlCondExp>();
  for (const auto& term : later.condition->terms) {
    TnxSqlCondTerm& kept = part->terms.Add();
    for (const auto& factor : term->factors) {
      if (!CanTest(*factor)) {
        whole_ = false;
        continue;
      }
      Names& names = *names_.emplace_back(std::make_unique<Names>(*factor, select_, later_));
      kept.factors.Add(Clone(*factor)).scope = &names;
    }
    if (kept.factors.Empty()) return;
  }
  part_ = std::move(part);
}

Pushdown::~Pushdown() = default;

bool Pushdown::CanTest(TnxSqlCondFactor& factor) const {
  if (factor.MayFail()) return false;
  // Only "=" and IN treat texts alike that are equal by the column's locale.
  const bool as_text =
      factor.Comparison() == nullptr && dynamic_cast<TnxSqlCPIn*>(&*factor.predicate) == nullptr;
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
  const TnxSqlFieldProxy* shown = later_.in_result(named);
  if (shown == nullptr || !select_.IsResult(shown->Table())) return false;
  TnxSqlFieldProxy* source = select_.SourceOf(static_cast<size_t>(shown->Number()));
  const auto has_column = [&](const TnxSqlTableRef* one) {
    return source != nullptr && &one->Table() == &source->Table();
  };
  if (std::ranges::none_of(select_.Sources(), has_column)) return false;
  if (select_.IsGrouped() && std::ranges::find(group_columns_, source) == group_columns_.end())
    return false;
  const bool unites = later_.unites_rows || select_.distinct || select_.IsGrouped();
  return !unites || !as_text || !IsCharacterFieldType(source->GetType());
}

}  // namespace nx
