#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/sql/condition/predicate.h"
#include "engine/sql/table/table_indices.h"

namespace nx {

class Collator;
class TnxSqlCondFactor;
class TnxSqlSimpleExpression;

// What a factor says about one column, in a form that an index can use: "class = 7" or "7 < class".
struct KeyFactor : KeyCondition {
  TnxSqlCondFactor* factor;

  // Returns nothing for factors without such a form, among them "<>".
  static std::optional<KeyFactor> Of(TnxSqlContext& context, TnxSqlCondFactor& factor,
                                     const TnxSqlTableProxy& table);

  // The argument, if it is a single value that is the same for all rows; else null.
  [[nodiscard]] TnxSqlSimpleExpression* SteadyValue(TnxSqlContext& context) const;

  [[nodiscard]] bool IsEquality() const {
    return operation == SqlOperator::kEqual || operation == SqlOperator::kIn;
  }
  // True if an index of just the column finds the rows. For UPPER(b.code) = a.code, only one that
  // ignores case does.
  [[nodiscard]] bool ServesAutomaticIndex() const {
    return operation == SqlOperator::kEqual && same_case && !matches_null;
  }
  [[nodiscard]] bool IsLowBound() const {
    return operation == SqlOperator::kGreater || operation == SqlOperator::kGreaterEqual;
  }
  [[nodiscard]] bool IsHighBound() const {
    return operation == SqlOperator::kLess || operation == SqlOperator::kLessEqual;
  }
};

struct TnxSqlKeyRelationSegmentData {
  KeyFactor primary;
  std::optional<KeyFactor> secondary = std::nullopt;  // on the same column
};

// How some factors of a term narrow an index. They give "=" for its first segments, or IN for one
// of these; the last segment used may have any operator. On an index of (class, birthday), "class =
// 7 AND birthday > ?" uses two. Stays valid when other indices of the table change.
struct TnxSqlKeyRelation {
  // Makes a relation without segments.
  explicit TnxSqlKeyRelation(const IndexInfo& index);

  [[nodiscard]] TnxSqlCondFactor* SourceFactor() const { return segments.front().primary.factor; }
  [[nodiscard]] size_t EqualKeyDepth() const;
  // True if there is a "=" for every field of the index.
  [[nodiscard]] bool FindsEqualKeys() const;
  [[nodiscard]] bool LastSegmentIsEquality() const { return segments.back().primary.IsEquality(); }
  [[nodiscard]] bool LastSegmentIsClosed() const {
    return LastSegmentIsEquality() || segments.back().secondary.has_value();
  }
  [[nodiscard]] bool Has(const TnxSqlCondFactor& factor) const;
  // True if one of the arguments depends on this table.
  [[nodiscard]] bool DependsOnTable(TnxSqlContext& context, const TnxSqlTableProxy& table) const;

  std::string index_name;
  std::vector<TnxSqlIndexSegmentInfo> key;  // all segments of the index
  bool unique;
  bool automatic;  // the index is built when it is first read
  std::vector<TnxSqlKeyRelationSegmentData> segments;
};

// Describes an index that doesn't exist yet, and so has no descriptor.
IndexInfo DescribeAutomaticIndex(std::string_view name,
                                 std::span<const TnxSqlFieldProxy* const> columns);

// True if the index is made of fields and has every row of its table.
bool HoldsAllRows(const IndexInfo& index);
// True if the segment holds the whole values of the column, and sorts texts by the column's own
// locale and case.
bool SortsAsColumn(const TnxSqlIndexSegmentInfo& segment, const TnxSqlFieldProxy& column);

constexpr bool NullsComeFirst(TnxNullBehaviour behaviour, bool ascending) {
  return behaviour == TnxNullBehaviour::nbAsAscend ? ascending
                                                   : behaviour == TnxNullBehaviour::nbTop;
}

// What orders the texts of a segment; null for their codes.
const Collator* CollatorOf(const TnxLocaleDescriptor* locale);

}  // namespace nx
