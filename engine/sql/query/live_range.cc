#include "engine/sql/query/live_range.h"

#include "engine/sql/table/table_proxy.h"

namespace nx {

LiveRange::LiveRange(TnxSqlContext& context, const TnxSqlTableProxy& table, const IndexInfo& index,
                     const TnxSqlCondTerm& term)
    : context_(context), table_(table) {
  context.Log().LogVerbose("Trying to build range using index {}", index.name);
  for (const auto& factor : term.factors) {
    const std::optional<KeyFactor> key = KeyFactor::Of(context, *factor, table);
    if (key && !key->matches_null) relations_.push_back(*key);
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
  for (const KeyFactor& key : relations_) {
    const KeyInterval interval = IntervalOf(key, segment);
    if (interval.IsOpen() || key.IsLowBound() || key.IsHighBound()) continue;
    AddEnds(interval, segment.ascending);
    partial_length_ = interval.prefix_length;
    log.LogVerbose("  {}equal range found", key.IsEquality() ? "" : "partial key ");
    return interval.IsPoint();
  }
  if (segment.ascending) FindBounds(segment);
  return false;
}

void LiveRange::FindBounds(const TnxSqlIndexSegmentInfo& segment) {
  StatementLog& log = context_.Log();
  log.LogVerbose("Considering non-equality expressions (if any)");
  for (const KeyFactor& key : relations_) {
    const KeyInterval interval = IntervalOf(key, segment);
    if (interval.IsOpen() || interval.prefix_length > 0) continue;
    log.LogVerbose("  {} sub-range found", OperatorText(key.operation));
    AddEnds(interval, true);
    return FindClosure(segment, key.IsLowBound());
  }
}

void LiveRange::FindClosure(const TnxSqlIndexSegmentInfo& segment, bool upper) {
  StatementLog& log = context_.Log();
  log.LogVerbose("  Looking for closure expression");
  for (const KeyFactor& key : relations_) {
    const KeyInterval interval = IntervalOf(key, segment);
    if (interval.IsOpen() || interval.prefix_length > 0) continue;
    if (upper ? key.IsHighBound() : key.IsLowBound()) {
      AddEnds(interval, true);
      return log.LogVerbose("  Range closed!");
    }
    log.LogVerbose("  not the right operator");
  }
  log.LogVerbose("  none found");
}

void LiveRange::AddEnds(const KeyInterval& interval, bool ascending) {
  if (!interval.low.IsEmpty()) (ascending ? low_ : high_).push_back(interval.low);
  if (!interval.high.IsEmpty()) (ascending ? high_ : low_).push_back(interval.high);
}

KeyInterval LiveRange::IntervalOf(const KeyFactor& key, const TnxSqlIndexSegmentInfo& segment) {
  StatementLog& log = context_.Log();
  if (log.Verbose()) log.Log("  Found relation:\"{}\"", key.factor->GetSqlText());
  auto* argument = dynamic_cast<TnxSqlSimpleExpression*>(key.argument);
  const bool simple = argument != nullptr && argument->GetSteadiness(context_) != Steadiness::kRow;
  const bool case_fits =
      segment.ignore_case || (key.same_case && !segment.IsCaseSensitiveLocaleText());
  const TnxSqlFieldProxy& column = table_.GetField(segment.field);
  if (simple && case_fits && key.column == &column) {
    if (argument->IsNull(context_)) log.LogVerbose("  NULL value argument");
    const KeyInterval interval = KeyBounds(context_, key, segment).Evaluate(context_);
    return interval.nothing ? KeyInterval() : interval;
  }
  log.LogVerbose("  key does not match conditions:");
  if (!case_fits) log.LogVerbose("    case mismatch");
  if (!simple) log.LogVerbose("    argument is not a simple expression");
  if (key.column != &column) {
    log.LogVerbose("    not the right column name (\"{}\" vs \"{}\")", key.column->GetName(),
                   column.GetName());
  }
  return {};
}

}  // namespace nx
