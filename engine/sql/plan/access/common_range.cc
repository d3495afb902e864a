#include "engine/sql/plan/access/common_range.h"

#include <algorithm>
#include <utility>

#include "engine/sql/condition/condition.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/value/value_order.h"

namespace nx {
namespace {

// One end of the range for all terms so far.
class CommonEnd {
 public:
  explicit CommonEnd(bool is_low) : is_low_(is_low) {}

  // Takes the end of another term; an empty value is an open end. Texts may stand in another order
  // in the index than here, so two different ones leave the end open.
  void Add(Variant value) {
    open_ |= value.IsEmptyOrNull();
    if (open_ || value == value_) return;
    const bool is_first = value_.IsEmpty();
    const bool is_text = value.GetKind() >= Variant::Kind::kText;
    if (!is_first && is_text) {
      open_ = true;
    } else if (is_first || (ValueOrder().CompareVariantValues(value, value_) < 0) == is_low_) {
      value_ = std::move(value);
    }
  }
  [[nodiscard]] Variant Value() const { return open_ ? Variant() : value_; }

 private:
  bool is_low_;
  bool open_ = false;
  Variant value_;
};

}  // namespace

std::optional<CommonRange> CommonRange::Find(TnxSqlContext& context, const TnxSqlTableProxy& table,
                                             const IndexInfo& index,
                                             const std::vector<Factors>& terms) {
  const TnxSqlIndexSegmentInfo& segment = index.segments.front();
  CommonRange range;
  for (const Factors& term : terms) {
    std::vector<KeyBounds>& bounds = range.bounds_.emplace_back();
    for (TnxSqlCondFactor* factor : term) {
      const auto key = KeyFactor::Of(context, *factor, table);
      if (!key || key->column->Number() != segment.field || key->operation == SqlOperator::kIn)
        continue;
      TnxSqlSimpleExpression* const value = key->SteadyValue(context);
      if (value == nullptr || value->MayFail()) continue;
      bounds.emplace_back(context, *key, segment);
    }
    if (bounds.empty()) return std::nullopt;
  }
  return range;
}

void CommonRange::Set(TnxSqlContext& context, TnxSqlTableProxy& table) {
  CommonEnd least(/*is_low=*/true);
  CommonEnd greatest(/*is_low=*/false);
  for (std::vector<KeyBounds>& term : bounds_) {
    KeyInterval of_term;
    for (KeyBounds& bounds : term) {
      KeyInterval interval = bounds.Evaluate(context).interval;
      if (interval.prefix_length != 0) continue;
      if (!interval.low.IsEmpty()) of_term.low = std::move(interval.low);
      if (!interval.high.IsEmpty()) of_term.high = std::move(interval.high);
    }
    least.Add(std::move(of_term.low));
    greatest.Add(std::move(of_term.high));
  }
  table.SetRange({}, {.low = least.Value(), .high = greatest.Value()});
}

}  // namespace nx
