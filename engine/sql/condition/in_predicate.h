#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "engine/base/thread/free_later.h"
#include "engine/sql/condition/comparer.h"

namespace nx {

// The values behind IN: a list or a query. Each is compared as "=" would do it. NULLs among them
// are ignored, also for NOT IN.
class TnxSqlIn : public TnxSqlNode {
 public:
  virtual TnxFieldType GetValueType(TnxSqlContext& context) = 0;
  // Must be called once for each binding, before Contains and Select.
  virtual void Prepare(TnxSqlContext& context, TnxSqlSimpleExpression& tested) = 0;
  // True if the list or query has this value, which isn't NULL. The caller applies a NOT before IN.
  virtual bool Contains(TnxSqlContext& context, const Variant& value) = 0;
  // Returns the rows for whose value Contains answers `wanted`. This version calls Contains for
  // each row.
  virtual RowSet Select(TnxSqlContext& context, const RowBatch& batch, const Values& values,
                        RowSet rows, bool wanted, RowList& room);

  // The list or the query, if an index can be searched for its values; else null.
  virtual TnxSqlNode* GetKeySource(TnxSqlContext& context) = 0;
  // Needs Prepare. The comparer of all values, or null where they don't share one.
  [[nodiscard]] virtual const Comparer* GetComparer() const = 0;
  virtual bool IsExpensive() { return false; }
  virtual bool IsCorrelated(TnxSqlContext& /*context*/) { return false; }
  virtual bool IsValidCondition(TnxSqlContext& /*context*/) { return true; }

  bool negated = false;
};

// The values of an IN, which may be millions. Another thread frees them, since that can take longer
// than a cancelled statement may.
struct ManyValues {
  ManyValues() = default;
  ManyValues(ManyValues&&) noexcept = default;
  ManyValues& operator=(ManyValues other) noexcept {
    items.swap(other.items);
    return *this;
  }
  ~ManyValues() { FreeWithoutWaiting(items); }

  std::vector<Variant> items;
};

// Values that are sorted once, to find others among them quickly.
class ValueSet {
 public:
  // None of the values is NULL. The comparer gets them on its right side.
  void Assign(ManyValues values, const Comparer& comparer);

  [[nodiscard]] bool Contains(const Variant& value) const;
  RowSet Select(const Values& values, RowSet rows, bool wanted, RowList& room) const;

 private:
  using HashedText = std::pair<uint64_t, const Variant*>;

  void HashTexts();
  // Needs `texts_`.
  [[nodiscard]] bool HasText(std::u16string_view text) const;

  Comparer comparer_;
  ManyValues values_;
  bool ordered_ = false;           // false for texts mixed with numbers
  std::vector<int64_t> integers_;  // the values, if all are integers
  std::vector<HashedText> texts_;  // the values by their hashes, if all are texts
};

class TnxSqlInSimple final : public TnxSqlIn {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlInSimple"; }
  NodeMembers Members() override { return {negated, list, OnlyCopied(of_equalities)}; }
  void Stream(RoutineStream& stream) override;
  void Print(SqlText& sql) const override {
    sql << (negated ? " NOT" : "") << " IN (" << list << ")";
  }

  TnxFieldType GetValueType(TnxSqlContext& context) override {
    return list->items[0].GetType(context);
  }
  void Prepare(TnxSqlContext& context, TnxSqlSimpleExpression& tested) override;
  bool Contains(TnxSqlContext& context, const Variant& value) override;
  RowSet Select(TnxSqlContext& context, const RowBatch& batch, const Values& values, RowSet rows,
                bool wanted, RowList& room) override;
  TnxSqlNode* GetKeySource(TnxSqlContext& /*context*/) override { return &*list; }
  [[nodiscard]] const Comparer* GetComparer() const override {
    return comparers_.size() == 1 ? &comparers_[0] : nullptr;
  }

  Child<TnxSqlSimpleExpressionList> list{this};
  // It stands for "x = 1 OR x = 2", and "=" refuses more literals than IN does.
  bool of_equalities = false;

 private:
  const ValueSet& SteadyValues(TnxSqlContext& context);

  std::vector<Comparer> comparers_;           // one for each item, or one for all
  Steadiness steadiness_ = Steadiness::kRow;  // how long the set stays valid; kRow: there is no set
  ValueSet set_;
  uint64_t set_run_ = 0;  // the run in which the set was filled
};

// tested [NOT] IN (...)
class TnxSqlCPIn final : public TnxSqlCP {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlCPIn"; }
  NodeMembers Members() override { return {operand, tested}; }
  void Print(SqlText& sql) const override { sql << tested << operand; }

  std::optional<KeyCondition> GetKeyRelation(TnxSqlContext& context, const TnxSqlTableProxy& table,
                                             bool follow_functions) override;
  bool IsExpensive(TnxSqlContext& /*context*/) override { return operand->IsExpensive(); }
  bool IsCorrelated(TnxSqlContext& context) override { return operand->IsCorrelated(context); }
  bool IsValidCondition(TnxSqlContext& context) override {
    return operand->IsValidCondition(context);
  }

  Child<TnxSqlIn> operand{this};
  Child<TnxSqlSimpleExpression> tested{this};

 private:
  void Prepare(TnxSqlContext& context) override;
  TnxSqlTriState Decide(TnxSqlContext& context) override;
  RowSet SelectRows(TnxSqlContext& context, const RowBatch& batch, RowSet rows, bool wanted,
                    RowList& room) override;
};

}  // namespace nx
