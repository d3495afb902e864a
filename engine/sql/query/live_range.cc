#include "engine/sql/query/live_range.h"

#include "engine/sql/table/table_proxy.h"

namespace nx {

LiveRange::LiveRange(TnxSqlContext& context, const TnxSqlTableProxy& table, const IndexInfo& index,
                     const TnxSqlCondTerm& term)
    : context_(context), table_(table) {
  context.Log().LogVerbose("Trying to build range using index {}", index.name);
  for (const auto& factor : term.factors) {
    const auto key = factor->GetKeyRelation(context, table, /*follow_functions=*/true);
    relations_.emplace_back();
    if (!key || key->matches_null) continue;
    factor->predicate->BindTypes(context);
    relations_.back() = KeyFactor{*key, &*factor};
  }
  const auto narrow = [&](const TnxSqlIndexSegmentInfo& segment) { return Narrow(segment); };
  if (std::ranges::all_of(index.segments, narrow))
    context.Log().LogVerbose("Not enough columns in index key");
  if (Depth() > 0) context.Log().LogVerbose("Found range. Depth:{}", Depth());
}

void LiveRange::SetOn(TnxSqlTableProxy& table) const {
  if (Depth() > 0) table.SetRange(first_, next_);
}

bool LiveRange::Narrow(const TnxSqlIndexSegmentInfo& segment) {
  StatementLog& log = context_.Log();
  log.LogVerbose("Considering equality expressions (if any)");
  for (const std::optional<KeyFactor>& key : relations_) {
    if (!key || !Fits(*key, segment) ||
        (key->operation != SqlOperator::kEqual && key->operation != SqlOperator::kStartsWith))
      continue;
    KeyInterval interval = IntervalOf(*key, segment);
    if (interval.IsOpen()) continue;
    log.LogVerbose("  {}equal range found", key->IsEquality() ? "" : "partial key ");
    const bool one_value = interval.IsPoint();
    if (one_value) {
      first_.push_back(std::move(interval.low));
    } else {
      next_ = std::move(interval);
    }
    return one_value;
  }
  FindBounds(segment);
  return false;
}

void LiveRange::FindBounds(const TnxSqlIndexSegmentInfo& segment) {
  StatementLog& log = context_.Log();
  for (const std::optional<KeyFactor>& key : relations_) {
    log.LogVerbose("Considering non-equality expressions (if any)");
    if (!key || !Fits(*key, segment) || !segment.ascending || key->IsEquality()) continue;
    if (!key->IsLowBound() && !key->IsHighBound()) {
      log.LogVerbose("  unsupported operator");
    } else if (const KeyInterval interval = IntervalOf(*key, segment); !interval.IsOpen()) {
      log.LogVerbose("  {} sub-range found", OperatorText(key->operation));
      next_ = {.low = interval.low, .high = interval.high};
      return FindClosure(segment, key->IsLowBound());
    }
  }
}

void LiveRange::FindClosure(const TnxSqlIndexSegmentInfo& segment, bool upper) {
  StatementLog& log = context_.Log();
  log.LogVerbose("  Looking for closure expression");
  for (const std::optional<KeyFactor>& key : relations_) {
    if (!key) continue;
    LogRelation(*key);
    if (key->SteadyValue(context_) == nullptr || key->column->Number() != segment.field) {
      log.LogVerbose("  key does not match conditions");
    } else if (!(upper ? key->IsHighBound() : key->IsLowBound())) {
      log.LogVerbose("  not the right operator");
    } else if (const KeyInterval interval = IntervalOf(*key, segment); !interval.IsOpen()) {
      (upper ? next_.high : next_.low) = upper ? interval.high : interval.low;
      return log.LogVerbose("  Range closed!");
    }
  }
  log.LogVerbose("  none found");
}

void LiveRange::LogRelation(const KeyFactor& key) const {
  StatementLog& log = context_.Log();
  if (log.Verbose()) log.Log("  Found relation:\"{}\"", key.factor->GetSqlText());
}

KeyInterval LiveRange::IntervalOf(const KeyFactor& key, const TnxSqlIndexSegmentInfo& segment) {
  if (static_cast<TnxSqlSimpleExpression*>(key.argument)->IsNull(context_))
    context_.Log().LogVerbose("  NULL value argument");
  const AcceptedKeys keys = KeyBounds(context_, key, segment).Evaluate(context_);
  return keys.nothing ? KeyInterval() : keys.interval;
}

bool LiveRange::Fits(const KeyFactor& key, const TnxSqlIndexSegmentInfo& segment) {
  LogRelation(key);
  const bool simple = key.SteadyValue(context_) != nullptr;
  const bool case_fits =
      segment.ignore_case || (key.same_case && !segment.IsCaseSensitiveLocaleText());
  const TnxSqlFieldProxy& column = table_.GetField(segment.field);
  if (simple && case_fits && key.column == &column) return true;
  StatementLog& log = context_.Log();
  log.LogVerbose("  key does not match conditions:");
  if (!case_fits) log.LogVerbose("    case mismatch");
  if (!simple) log.LogVerbose("    argument is not a simple expression");
  if (key.column != &column) {
    log.LogVerbose("    not the right column name (\"{}\" vs \"{}\")", key.column->GetName(),
                   column.GetName());
  }
  return false;
}

}  // namespace nx
