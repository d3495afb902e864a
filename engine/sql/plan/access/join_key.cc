#include "engine/sql/plan/access/join_key.h"

#include <algorithm>
#include <bit>
#include <functional>

#include "engine/sql/condition/comparison.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

using enum TnxFieldType;

bool IsScaled(TnxFieldType type) { return type == nxtCurrency || type == nxtBCD; }
bool IsDayOrTime(TnxFieldType type) { return type == nxtDate || type == nxtTime; }

// The factor is odd, so that different numbers stay different.
uint64_t Folded(uint64_t so_far, uint64_t next) {
  return (std::rotl(so_far, 29) ^ next) * 0x9E3779B97F4A7C15;
}

void FoldValues(const Values& values, RowSet rows, ValueOrder order, bool trim,
                JoinKey::Hashes& hashes) {
  const auto hash_text = [&](std::u16string_view text) {
    return order.HashText(trim ? TrimTrailingBlanks(text) : text);
  };
  if (StoredTexts::CanRead(values)) {
    StoredTexts texts(values);
    for (const RowNumber row : rows) hashes[row] = Folded(hashes[row], hash_text(texts.At(row)));
    return;
  }
  for (const RowNumber row : rows) {
    const Variant value = values.At(row);
    hashes[row] =
        Folded(hashes[row], value.GetKind() == Variant::Kind::kText ? hash_text(value.Text())
                                                                    : order.Hash(value));
  }
}

}  // namespace

bool JoinRelation::IsStrict() const {
  const auto strict = [](TnxFieldType type) {
    return !IsFloatFieldType(type) && !IsBlobType(type) && type != nxtInterval;
  };
  const TnxFieldType a = own->GetType();
  const TnxFieldType b = other->GetType();
  return strict(a) && strict(b) &&
         (a == b || (IsNumericFieldType(a) && IsNumericFieldType(b)) ||
          (IsCharacterFieldType(a) && IsCharacterFieldType(b)));
}

bool JoinRelation::IsIntegral() const {
  const TnxFieldType a = own->GetType();
  const TnxFieldType b = other->GetType();
  return (IsIntegerFieldType(a) && IsIntegerFieldType(b)) || (IsScaled(a) && IsScaled(b)) ||
         (a == b && IsDayOrTime(a));
}

std::optional<JoinRelation> GetJoinRelation(TnxSqlContext& context, TnxSqlCondFactor& factor,
                                            const TnxSqlTableProxy& table) {
  TnxSqlCPSimple* comparison = factor.Comparison();
  if (comparison == nullptr || comparison->operation != SqlOperator::kEqual) return std::nullopt;
  TnxSqlFieldProxy* left = comparison->left->GetFieldProxy(context);
  TnxSqlFieldProxy* right = comparison->right->GetFieldProxy(context);
  if (left == nullptr || right == nullptr) return std::nullopt;
  const bool own_left = &left->Table() == &table;
  if (own_left == (&right->Table() == &table)) return std::nullopt;
  comparison->BindTypes(context);
  const JoinRelation relation{&factor, left, right, comparison->GetComparer()};
  return own_left ? relation : relation.Swapped();
}

RowSet JoinKey::Hash(Side side, const RowBatch& batch, RowSet rows, Hashes& hashes,
                     RowList& room) const {
  std::fill_n(hashes.begin(), batch.count, 0);
  Values values;
  for (const JoinRelation& relation : relations_) {
    const TnxSqlFieldProxy& column = *(relation.*side);
    const bool integral = relation.IsIntegral();
    FieldSlot slot = column.Slot();
    if (integral && IsDayOrTime(slot.shape.type)) slot.shape.type = nxtInt32;
    values.Read(rows, slot, batch.RecordsOf(column.Row()));
    rows = values.NotNull(rows, room);
    if (!integral) {
      const Comparer& comparer = relation.comparer;
      FoldValues(values, rows, comparer.order, comparer.trim_left || comparer.trim_right, hashes);
      continue;
    }
    for (const RowNumber row : rows)
      hashes[row] = Folded(hashes[row], static_cast<uint64_t>(values.cells[row].integer));
  }
  return rows;
}

bool JoinKey::Equal(const std::byte* own_record, const RowBatch& others, RowNumber row) const {
  return std::ranges::all_of(relations_, [&](const JoinRelation& relation) {
    const std::byte* other_record = others.RecordsOf(relation.other->Row())[row];
    const FieldSlot& own = relation.own->Slot();
    const FieldSlot& other = relation.other->Slot();
    if (own.shape == other.shape &&
        std::ranges::equal(own.Value(own_record), other.Value(other_record)))
      return true;
    return relation.comparer.Holds(SqlOperator::kEqual, own.AsVariant(own_record),
                                   other.AsVariant(other_record));
  });
}

}  // namespace nx
