#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "engine/sql/query/query_node.h"
#include "engine/sql/table/record_copier.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {

// Combines the rows of several queries in one result. Its columns have the names of the first
// query's columns, and can store the values of all.
class SetOperation {
 public:
  // EXCEPT keeps repeated rows even without ALL. UNION and INTERSECT without ALL order the rows by
  // all columns.
  enum class Kind : uint8_t { kUnion, kExcept, kIntersect };

  // The query must outlive this object. The first one counts as UNION ALL with an empty result.
  void Add(QueryNode& operand, Kind kind = Kind::kUnion, bool all = true) {
    steps_.push_back({&operand, kind, all, std::nullopt});
  }
  // `owner` is for messages.
  TnxSqlTableProxy& Bind(TnxSqlContext& context, const TnxSqlNode& owner);
  void Fill(TnxSqlContext& context);
  bool ExpectCondition(TnxSqlContext& context, const LaterCondition& later) const;
  void ExpectFirstRows(TnxSqlContext& context, const FirstRowsWanted& wanted) const;

 private:
  struct Step {
    QueryNode* operand;
    Kind kind;
    bool all;
    std::optional<TnxSqlRecordCopier> copier;  // of the operand's rows, made for the first run
  };

  // True if a UNION without ALL behind this step drops the same repetitions.
  [[nodiscard]] bool IsUnitedLater(size_t step) const;

  std::vector<Step> steps_;
  std::unique_ptr<TnxSqlTableProxy> result_;
  std::unique_ptr<TnxSqlTableProxy> others_;  // the rows behind EXCEPT or INTERSECT, stored alike
};

}  // namespace nx
