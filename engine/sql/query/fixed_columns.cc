#include "engine/sql/query/fixed_columns.h"

#include <algorithm>

#include "engine/dictionary/descriptor/field_descriptor.h"
#include "engine/sql/condition/comparison.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/query/table_ref.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

// Equal values of other types may be sorted apart, and a DOUBLE may be equal to several of BIGINT.
bool IsExact(TnxFieldType type) {
  return IsIntegerFieldType(type) || type == TnxFieldType::nxtDate;
}
bool IsExact(const TnxSqlFieldProxy& column) { return IsExact(column.GetType()); }

}  // namespace

FixedColumns::FixedColumns(TnxSqlContext& context, const Factors& where,
                           const std::vector<TnxSqlTableRef*>& tables) {
  for (const TnxSqlTableRef* table : tables) tables_.push_back(&table->Table());
  std::vector<const TnxSqlFieldProxy*> constant;
  const auto is_constant = [&](TnxSqlSimpleExpression& value) {
    return value.GetSteadiness(context) != Steadiness::kRow && IsExact(value.GetType(context));
  };
  for (const TnxSqlCondFactor* factor : where) {
    const TnxSqlCPSimple* comparison = factor->Comparison();
    if (comparison == nullptr || comparison->operation != SqlOperator::kEqual || !comparison->right)
      continue;
    const TnxSqlFieldProxy* left = comparison->left->GetFieldProxy(context);
    const TnxSqlFieldProxy* right = comparison->right->GetFieldProxy(context);
    if (left != nullptr && right != nullptr) {
      if (IsExact(*left) && IsExact(*right)) equal_.emplace_back(left, right);
    } else if (left != nullptr && is_constant(*comparison->right)) {
      constant.push_back(left);
    } else if (right != nullptr && is_constant(*comparison->left)) {
      constant.push_back(right);
    }
  }
  for (const TnxSqlFieldProxy* column : constant) Add(*column);
}

void FixedColumns::Fix(const TnxSqlFieldProxy& column) {
  // Many rows may have a NULL in a unique key.
  if (column.Descriptor().Required()) Add(column);
}

void FixedColumns::Add(const TnxSqlFieldProxy& column) {
  if (!IsExact(column) || std::ranges::count(columns_, &column) > 0) return;
  columns_.push_back(&column);
  for (const auto& [one, other] : equal_) {
    if (one == &column) Add(*other);
    if (other == &column) Add(*one);
  }
  FixRow(column.Table());
}

void FixedColumns::FixRow(const TnxSqlTableProxy& table) {
  if (std::ranges::count(tables_, &table) == 0 || std::ranges::count(rows_, &table) > 0) return;
  std::vector<int32_t> fields;
  for (const TnxSqlFieldProxy* column : columns_) {
    if (&column->Table() == &table) fields.push_back(column->Number());
  }
  if (!HasIndexWithinFields(table, fields, /*also_unique_but_for_nulls=*/true)) return;
  rows_.push_back(&table);
  for (const auto& [one, other] : equal_) {
    if (&one->Table() == &table) Add(*one);
    if (&other->Table() == &table) Add(*other);
  }
}

bool FixedColumns::Has(const TnxSqlFieldProxy& column) const {
  return std::ranges::count(columns_, &column) > 0 ||
         std::ranges::count(rows_, &column.Table()) > 0;
}

}  // namespace nx
