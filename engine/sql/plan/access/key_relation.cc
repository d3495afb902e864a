#include "engine/sql/plan/access/key_relation.h"

#include <algorithm>

#include "engine/base/locale/collator.h"
#include "engine/dictionary/descriptor/locale_descriptor.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/table/field_proxy.h"
#include "engine/sql/value/type_rules.h"

namespace nx {

std::optional<KeyFactor> KeyFactor::Of(TnxSqlContext& context, TnxSqlCondFactor& factor,
                                       const TnxSqlTableProxy& table) {
  const std::optional<KeyCondition> condition =
      factor.GetKeyRelation(context, table, /*follow_functions=*/true);
  if (!condition) return std::nullopt;
  const KeyFactor key{*condition, &factor};
  if (!key.IsEquality() && !key.IsLowBound() && !key.IsHighBound() &&
      key.operation != SqlOperator::kStartsWith)
    return std::nullopt;
  factor.predicate->BindTypes(context);
  return key;
}

TnxSqlSimpleExpression* KeyFactor::SteadyValue(TnxSqlContext& context) const {
  auto* value = dynamic_cast<TnxSqlSimpleExpression*>(argument);
  return value != nullptr && value->GetSteadiness(context) != Steadiness::kRow ? value : nullptr;
}

TnxSqlKeyRelation::TnxSqlKeyRelation(const IndexInfo& index)
    : index_name(index.name),
      key(index.segments),
      unique(index.dups != TnxIndexDups::idAll),
      automatic(index.descriptor == nullptr) {}

size_t TnxSqlKeyRelation::EqualKeyDepth() const {
  return segments.size() - (LastSegmentIsEquality() ? 0 : 1);
}

bool TnxSqlKeyRelation::FindsEqualKeys() const {
  return segments.size() == key.size() && std::ranges::all_of(segments, [](const auto& segment) {
           return segment.primary.operation == SqlOperator::kEqual;
         });
}

bool TnxSqlKeyRelation::DependsOnTable(TnxSqlContext& context,
                                       const TnxSqlTableProxy& table) const {
  return std::ranges::any_of(segments, [&](const TnxSqlKeyRelationSegmentData& segment) {
    return segment.primary.argument->DependsOnTable(context, table) ||
           (segment.secondary && segment.secondary->argument->DependsOnTable(context, table));
  });
}

bool TnxSqlKeyRelation::Has(const TnxSqlCondFactor& factor) const {
  return std::ranges::any_of(segments, [&](const TnxSqlKeyRelationSegmentData& segment) {
    return segment.primary.factor == &factor ||
           (segment.secondary && segment.secondary->factor == &factor);
  });
}

IndexInfo DescribeAutomaticIndex(std::string_view name,
                                 std::span<const TnxSqlFieldProxy* const> columns) {
  IndexInfo index;
  index.name = name;
  for (const TnxSqlFieldProxy* column : columns) {
    index.segments.push_back({.field = column->Number(),
                              .text_key = IsCharacterFieldType(column->GetType()),
                              .locale = column->GetLocaleDescriptor()});
  }
  return index;
}

bool HoldsAllRows(const IndexInfo& index) {
  return !index.has_filter && !index.segments.empty() &&
         std::ranges::all_of(index.segments, [](const TnxSqlIndexSegmentInfo& segment) {
           return segment.null_behaviour <= TnxNullBehaviour::nbAsAscend;
         });
}

bool SortsAsColumn(const TnxSqlIndexSegmentInfo& segment, const TnxSqlFieldProxy& column) {
  if (!segment.whole || segment.ignore_case) return false;
  return !IsCharacterFieldType(column.GetType()) ||
         CollatorOf(segment.locale) == CollatorOf(column.GetLocaleDescriptor());
}

const Collator* CollatorOf(const TnxLocaleDescriptor* locale) {
  if (locale == nullptr || locale->Locale() == 0) return nullptr;
  return &Collator::For(locale->Locale(), locale->Flags());
}

}  // namespace nx
