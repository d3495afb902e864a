#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "engine/sql/expression/simple_expression.h"

namespace nx {

class TAggCounter;
class TnxSqlUniqueVariantList;

// COUNT(*), SUM([ALL | DISTINCT] argument) and their like. A query drives it:
//
//   aggregate.Bind(context);
//   for each batch:  aggregate.EvaluateArgument(context, batch, rows, values);
//                    aggregate.SetGroupCount(groups so far);
//                    aggregate.Accumulate(values, rows, group of each row);
//   for each group:  aggregate.ShownGroup().ref = group; then what holds it is evaluated
//
// Groups are numbered from 0. One takes 8 to 32 bytes; MED and LIST keep the values, too, and so
// does DISTINCT, in scratch memory.
class TnxSqlAggregate final : public TnxSqlExprNode {
 public:
  enum class Kind { kCount, kMin, kMax, kSum, kAvg, kMed, kStd, kList, kLast = kList };

  TnxSqlAggregate();
  ~TnxSqlAggregate() override;

  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlAggregate"; }
  NodeMembers Members() override { return {kind, distinct, argument}; }
  void Print(SqlText& sql) const override;
  void Stream(RoutineStream& stream) override;
  [[nodiscard]] std::string_view KindName() const;

  int32_t GetSize(TnxSqlContext& context) override;
  int32_t GetDecimals(TnxSqlContext& context) override;
  const TnxLocaleDescriptor* GetLocale(TnxSqlContext& context) override;
  void CheckResultType(TnxSqlContext& context, TnxFieldType expected) override;
  [[nodiscard]] std::string GetDefaultColumnName(bool with_table) const override;
  [[nodiscard]] bool IsAggregate(bool /*strict*/) const override { return true; }
  bool IsRowIndependent(TnxSqlContext& /*context*/, bool /*columns*/) override { return false; }
  void ClearBinding() override;

  // Begins anew, with one group that has no rows. Throws for an argument that the kind, or
  // DISTINCT, can't take; the message speaks of a column where one is named.
  void Bind(TnxSqlContext& context, std::string_view column = {});
  // Forgets the groups. Until the next Bind, asking for the value throws. So an aggregate in a
  // WHERE is an error.
  void Unbind();
  // Goes back to one group without rows, so that the next group can be counted.
  void Reset();
  // Adds groups, which have no rows yet.
  void SetGroupCount(size_t count);
  // How many bytes the groups take. A caller with several groups must get a share of memory for
  // them.
  [[nodiscard]] uint64_t Memory() const;

  // Separate from Accumulate: if the argument of one aggregate fails, no aggregate counts the
  // batch.
  void EvaluateArgument(TnxSqlContext& context, const RowBatch& batch, RowSet rows, Values& values);
  // `groups` is found by the row's number; null puts all rows into group 0.
  void Accumulate(const Values& values, RowSet rows, const uint32_t* groups = nullptr);
  // The reference number of this row is the group whose result GetValue returns. So the row can be
  // the source of a batch that has one row for each group.
  [[nodiscard]] CurrentRow& ShownGroup() { return shown_; }

  Kind kind = Kind::kCount;
  bool distinct = false;
  OptionalChild<TnxSqlSimpleExpression> argument{this};  // none in COUNT(*)

 private:
  TnxFieldType DetermineType(TnxSqlContext& context) override;
  Variant ComputeValue(TnxSqlContext& context) override;
  Steadiness DetermineSteadiness(TnxSqlContext& /*context*/) override { return Steadiness::kRow; }
  void CheckArgument(TnxFieldType type, std::string_view column) const;

  std::unique_ptr<TAggCounter> counter_;
  std::unique_ptr<TnxSqlUniqueVariantList> seen_;  // for DISTINCT
  bool trims_ = false;  // for that too: equal texts of a locale may be padded differently
  CurrentRow shown_;
};

}  // namespace nx
