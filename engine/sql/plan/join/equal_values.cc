/*
 * Turns equalities with calculated values into a lookup among kept rows. Add accepts the
 * equalities that suit a hash, and Evaluate writes their present values into `wanted_`, a record
 * laid out like the table's own, which Probe then looks up.
 */
#include "engine/sql/plan/join/equal_values.h"

#include "engine/sql/plan/choice/automatic_indices.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/value/type_rules.h"

namespace nx {

EqualValues::EqualValues(TnxSqlTableProxy& table) : table_(table), wanted_(table.RecordLength()) {}

void EqualValues::Add(TnxSqlContext& context, const KeyFactor& key) {
  TnxSqlFieldProxy& column = table_.GetField(key.column->Number());
  // Both sides are the same column, because a kept row is compared with a record of the same
  // table.
  JoinRelation relation{key.factor, &column, &column, {}};
  if (IsCharacterFieldType(column.GetType())) {
    relation.comparer.order = ValueOrder(column.GetLocaleDescriptor());
    relation.comparer.trim_left = relation.comparer.trim_right = column.GetDecimals() != 0;
  }
  const KeyBounds bounds(context, key, AutomaticRelation(key).key.front());
  if (!relation.IsStrict() || !bounds.AcceptsOneKey(context)) return;
  // The key, the bounds and the texts grow and are cleared together, as Evaluate pairs the latter
  // two by index.
  key_.Add(relation);
  bounds_.push_back(bounds);
  equivalent_texts_.emplace_back();
}

void EqualValues::Clear() {
  key_ = {};
  bounds_.clear();
  equivalent_texts_.clear();
}

EqualValues::Wanted EqualValues::Evaluate(TnxSqlContext& context) try {
  for (size_t i = 0; i < bounds_.size(); ++i) {
    KeyBounds& bounds = bounds_[i];
    const AcceptedKeys keys = equivalent_texts_[i].Evaluate(context, bounds);
    if (keys.nothing) return Wanted::kNothing;
    // More than one value may fit, so Probe has to offer all kept rows instead.
    if (!keys.interval.IsPoint()) return Wanted::kUnknown;
    bounds.Key().column->SetValueIn(wanted_.data(), keys.interval.low, {.non_strict = true});
  }
  return Wanted::kOneKey;
} catch (const EnxBaseException& error) {
  // The value can't be calculated for this row. Another factor may keep the row away.
  if (StopsOperation(error)) throw;
  return Wanted::kUnknown;
}

}  // namespace nx
