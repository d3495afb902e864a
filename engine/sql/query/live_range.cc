#include "engine/sql/query/live_range.h"

#include <utility>

#include "engine/sql/table/result_rows.h"

namespace nx {
namespace {

using enum SqlOperator;

bool IsUpperBound(SqlOperator operation) { return operation == kLess || operation == kLessEqual; }
bool IsLowerBound(SqlOperator operation) { return IsUpperBound(Mirrored(operation)); }

}  // namespace

LiveRange::LiveRange(TnxSqlContext& context, const TnxSqlTableProxy& table, const IndexInfo& index,
                     const TnxSqlCondTerm& term)
    : context_(context), table_(table) {
  context.Log().LogVerbose("Trying to build range using index {}", index.name);
  for (const auto& factor : term.factors) {
    const std::optional<KeyCondition> key = factor->GetKeyRelation(context, table, true);
    if (key && !key->matches_null) relations_.push_back({&*factor, *key});
  }
  const auto narrow = [&](const TnxSqlIndexSegmentInfo& segment) { return Narrow(segment); };
  if (std::ranges::all_of(index.segments, narrow))
    context.Log().LogVerbose("Not enough columns in index key");
  if (Depth() > 0) context.Log().LogVerbose("Found range. Depth:{}", Depth());
}

void LiveRange::SetOn(TnxSqlTableProxy& table) const {
  if (Depth() > 0) table.SetRange({low_}, {high_}, partial_length_);
}

bool LiveRange::Narrow(const TnxSqlIndexSegmentInfo& segment) {
  StatementLog& log = context_.Log();
  log.LogVerbose("Considering equality expressions (if any)");
  for (const Relation& relation : relations_) {
    const std::optional<Variant> value = ValueFor(relation, segment);
    const SqlOperator operation = relation.key.operation;
    if (!value || (operation != kEqual && operation != kStartsWith)) continue;
    if (operation == kStartsWith && !segment.text_key) continue;
    low_.push_back(*value);
    high_.push_back(*value);
    if (operation == kEqual) {
      log.LogVerbose("  equal range found");
      return true;
    }
    partial_length_ = static_cast<uint32_t>(value->ToText().size());
    if (partial_length_ == 0) {  // every text begins so
      low_.pop_back();
      high_.pop_back();
    }
    log.LogVerbose("  partial key equal range found");
    return false;
  }
  if (segment.ascending) FindBounds(segment);
  return false;
}

void LiveRange::FindBounds(const TnxSqlIndexSegmentInfo& segment) {
  StatementLog& log = context_.Log();
  // Without a locale, letters of both cases stand among each other only in the index.
  if (segment.ignore_case && segment.locale == nullptr) return;
  log.LogVerbose("Considering non-equality expressions (if any)");
  for (const Relation& relation : relations_) {
    std::optional<Variant> value = ValueFor(relation, segment);
    if (!value) continue;
    const SqlOperator operation = relation.key.operation;
    if (!IsUpperBound(operation) && !IsLowerBound(operation)) {
      log.LogVerbose("  unsupported operator");
      continue;
    }
    log.LogVerbose("  {} sub-range found", OperatorText(operation));
    (IsUpperBound(operation) ? high_ : low_).push_back(std::move(*value));
    return FindClosure(segment, IsLowerBound(operation));
  }
}

void LiveRange::FindClosure(const TnxSqlIndexSegmentInfo& segment, bool upper) {
  StatementLog& log = context_.Log();
  log.LogVerbose("  Looking for closure expression");
  for (const Relation& relation : relations_) {
    std::optional<Variant> value = ValueFor(relation, segment);
    if (!value) continue;
    if (upper ? IsUpperBound(relation.key.operation) : IsLowerBound(relation.key.operation)) {
      (upper ? high_ : low_).push_back(std::move(*value));
      return log.LogVerbose("  Range closed!");
    }
    log.LogVerbose("  not the right operator");
  }
  log.LogVerbose("  none found");
}

std::optional<Variant> LiveRange::ValueFor(const Relation& relation,
                                           const TnxSqlIndexSegmentInfo& segment) {
  StatementLog& log = context_.Log();
  const KeyCondition& key = relation.key;
  if (log.Verbose()) log.Log("  Found relation:\"{}\"", relation.factor->GetSqlText());
  auto* argument = dynamic_cast<TnxSqlSimpleExpression*>(key.argument);
  const bool simple = argument != nullptr && argument->GetSteadiness(context_) != Steadiness::kRow;
  const bool case_fits =
      segment.ignore_case || (key.same_case && !segment.IsCaseSensitiveLocaleText());
  const TnxSqlFieldProxy& column = table_.GetField(segment.field);
  if (simple && case_fits && key.column == &column) {
    Variant value = argument->GetValue(context_);
    if (value.IsEmptyOrNull()) log.LogVerbose("  NULL value argument");
    if (value.IsEmptyOrNull() || !TrySetValue(column, table_.Buffer(), value)) return std::nullopt;
    return value;
  }
  log.LogVerbose("  key does not match conditions:");
  if (!case_fits) log.LogVerbose("    case mismatch");
  if (!simple) log.LogVerbose("    argument is not a simple expression");
  if (key.column != &column) {
    log.LogVerbose("    not the right column name (\"{}\" vs \"{}\")", key.column->GetName(),
                   column.GetName());
  }
  return std::nullopt;
}

}  // namespace nx
