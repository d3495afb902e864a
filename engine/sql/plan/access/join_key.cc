/*
 * Turns the equalities of a join into hashes, so that rows find their partners without a test of
 * every pair. GetJoinRelation and GetValueRelation pick the factors that suit this and turn them
 * so that the given table is on the left; a JoinKey collects them. Its Hash narrows a batch to the
 * rows that can have a partner and folds their values into one number per row. Both sides must
 * fold the same relations in the same order, or equal keys would get different hashes. Equal then
 * compares the columns of two candidates.
 */
#include "engine/sql/plan/access/join_key.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "engine/sql/condition/comparison.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/access/row_filter.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

using enum TnxFieldType;

bool IsScaled(TnxFieldType type) { return type == nxtCurrency || type == nxtBCD; }
bool IsDayOrTime(TnxFieldType type) { return type == nxtDate || type == nxtTime; }

// The factor is odd, so that different numbers stay different.
uint64_t Folded(uint64_t so_far, uint64_t next) {
  // A product carries changes only towards the higher bits. The rotation brings the high bits of
  // the earlier hash down, where they affect the whole result again.
  return (std::rotl(so_far, 29) ^ next) * 0x9E3779B97F4A7C15;
}

// Adds the hash of each value to that of its row. `hash_of` gets the values that aren't texts, and
// says nothing about those that have no hash.
template <typename HashOf>
void FoldValues(const Values& values, RowSet rows, const Comparer& comparer,
                JoinKey::Hashes& hashes, HashOf hash_of) {
  // If either side ignores trailing blanks, the texts of both are trimmed, as "a" and "a " may
  // then be equal and need the same hash. Unequal texts that share a hash are told apart later.
  const bool trim = comparer.trim_left || comparer.trim_right;
  const auto hash_text = [&](std::u16string_view text) {
    return comparer.order.HashText(trim ? TrimTrailingBlanks(text) : text);
  };
  const auto add = [&](RowNumber row, std::optional<uint64_t> hash) {
    // Once a row has kAnyKey it keeps it, whatever values follow.
    hashes[row] =
        hash && hashes[row] != JoinKey::kAnyKey ? Folded(hashes[row], *hash) : JoinKey::kAnyKey;
  };
  // Must give the same hashes as the loop below, since one side of a join may come this way and
  // the other side not.
  if (StoredTexts::CanRead(values)) {
    StoredTexts texts(values);
    for (const RowNumber row : rows) add(row, hash_text(texts.At(row)));
    return;
  }
  for (const RowNumber row : rows) {
    const Variant value = values.At(row);
    add(row, value.GetKind() == Variant::Kind::kText ? hash_text(value.Text()) : hash_of(value));
  }
}

// True if equal values of these types have equal hashes, apart from the tolerance between floats.
bool CanHash(TnxFieldType a, TnxFieldType b) {
  const auto has_value = [](TnxFieldType type) { return !IsBlobType(type) && type != nxtInterval; };
  return has_value(a) && has_value(b) &&
         (a == b || (IsNumericFieldType(a) && IsNumericFieldType(b)) ||
          (IsCharacterFieldType(a) && IsCharacterFieldType(b)));
}

// A column of the table that the expression names; null if it also names others, or has a query.
const TnxSqlFieldProxy* OwnColumn(TnxSqlContext& context, TnxSqlSimpleExpression& expression,
                                  const TnxSqlTableProxy& table) {
  const TnxSqlFieldProxy* own = nullptr;
  // The search below doesn't enter queries, so a query alone rules the expression out: it could
  // name columns of other tables unnoticed.
  bool others = HoldsQuery(expression);
  expression.ForEach<TnxSqlFieldRef>(
      [&](TnxSqlFieldRef& name) {
        if (name.Resolve(context, /*raise=*/false) != TnxSqlFieldRef::Meaning::kColumn) return;
        // With several columns of the table, as in "a + b", the last one is returned.
        own = name.Column(context);
        others = others || &own->Table() != &table;
      },
      /*enter_queries=*/false);
  return others ? nullptr : own;
}

}  // namespace

bool JoinRelation::IsStrict() const {
  const TnxFieldType a = own->GetType();
  const TnxFieldType b = other->GetType();
  return CanHash(a, b) && !IsFloatFieldType(a) && !IsFloatFieldType(b);
}

// Hash folds the bare integers of such columns, so equal values must be equal integers on both
// sides. An integer beside a currency doesn't qualify and is hashed by the comparer's order
// instead.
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
  // Equal flags mean that both columns are of this table, as in "own.a = own.b", or that neither
  // is. Such a factor joins nothing to it.
  if (own_left == (&right->Table() == &table)) return std::nullopt;
  comparison->BindTypes(context);
  // Swapping turns the comparer along with the columns, since trimming is set for each side
  // separately. Whether the relation is strict isn't tested here, though JoinKey::Add needs it.
  const JoinRelation relation{&factor, left, right, comparison->GetComparer()};
  return own_left ? relation : relation.Swapped();
}

std::optional<ValueRelation> GetValueRelation(TnxSqlContext& context, TnxSqlCondFactor& factor,
                                              const TnxSqlTableProxy& table) {
  TnxSqlCPSimple* comparison = factor.Comparison();
  if (comparison == nullptr || comparison->operation != SqlOperator::kEqual || !comparison->right)
    return std::nullopt;
  TnxSqlSimpleExpression* own = &*comparison->left;
  TnxSqlSimpleExpression* other = &*comparison->right;
  const TnxSqlFieldProxy* column = OwnColumn(context, *own, table);
  const bool swapped = column == nullptr;
  // The table's expression may stand on the right, as in "other.day + 1 = own.day * 2". Then the
  // roles change, and so does the comparer at the end.
  if (swapped) {
    std::swap(own, other);
    column = OwnColumn(context, *own, table);
  }
  // "own.a = own.b + other.c" is refused, as its right side has no value without a row of this
  // table. An unsteady factor could give another result when tested than when hashed.
  if (column == nullptr || other->DependsOnTable(context, table) || !IsSteady(context, factor))
    return std::nullopt;
  comparison->BindTypes(context);
  if (!CanHash(own->GetType(context), other->GetType(context))) return std::nullopt;
  const Comparer& comparer = comparison->GetComparer();
  return ValueRelation{&factor, own, other, column, swapped ? comparer.Swapped() : comparer};
}

bool IsSteady(TnxSqlContext& context, TnxSqlNode& factor) {
  using Meaning = TnxSqlFieldRef::Meaning;
  return !factor.AnyOf<TnxSqlFieldRef>([&](TnxSqlFieldRef& name) {
    const Meaning meaning = name.Resolve(context, /*raise=*/false);
    return meaning == Meaning::kStored ||
           (meaning == Meaning::kBuiltin && !name.IsRowIndependent(context, true));
  });
}

bool JoinKey::HasColumn(const TnxSqlFieldProxy& column) const {
  const auto is_same = [&](const TnxSqlFieldProxy* own) {
    // Only the numbers are compared, so the column must be one of the table that the key was made
    // for.
    return own->Number() == column.Number();
  };
  return std::ranges::any_of(relations_, is_same, &JoinRelation::own) ||
         std::ranges::any_of(values_, is_same, &ValueRelation::column);
}

RowSet JoinKey::Hash(Side side, const RowBatch& batch, RowSet rows, Hashes& hashes,
                     RowList& room) const {
  std::fill_n(hashes.begin(), batch.count, 0);
  // Filters come first, so that no values are read or calculated for rows that they drop.
  for (TnxSqlCondFactor* filter : filters_[static_cast<size_t>(side)])
    rows = filter->Select(*context_, batch, rows, room);
  Values values;
  for (const JoinRelation& relation : relations_) {
    const TnxSqlFieldProxy& column = side == Side::kOwn ? *relation.own : *relation.other;
    const bool integral = relation.IsIntegral();
    FieldSlot slot = column.Slot();
    // Makes Read deliver days and times as integers, which the loop below folds. The slot is a
    // copy, so the column keeps its type.
    if (integral && IsDayOrTime(slot.shape.type)) slot.shape.type = nxtInt32;
    values.Read(rows, slot, batch.RecordsOf(column.Row()));
    // NULL equals nothing, so such a row can't have a partner.
    rows = values.NotNull(rows, room);
    if (!integral) {
      const ValueOrder order = relation.comparer.order;
      FoldValues(values, rows, relation.comparer, hashes,
                 [&](const Variant& value) { return std::optional(order.Hash(value)); });
      continue;
    }
    for (const RowNumber row : rows)
      hashes[row] = Folded(hashes[row], static_cast<uint64_t>(values.cells[row].integer));
  }
  // These come last because only they can set kAnyKey, which the folding of integers above would
  // overwrite.
  for (const ValueRelation& relation : values_)
    rows = HashValues(relation, side, batch, rows, hashes, room);
  return rows;
}

RowSet JoinKey::HashValues(const ValueRelation& relation, Side side, const RowBatch& batch,
                           RowSet rows, Hashes& hashes, RowList& room) const {
  TnxSqlSimpleExpression& expression = side == Side::kOwn ? *relation.own : *relation.other;
  const ValueOrder order = relation.comparer.order;
  Values values;
  // False if the value of some row can't be calculated. Another factor may keep that row away.
  const auto evaluate = [&](RowSet some) {
    try {
      expression.Evaluate(*context_, batch, some, values);
      return true;
    } catch (const EnxBaseException& error) {
      // Errors that stop the whole operation must not be taken for a value that can't be
      // calculated.
      if (StopsOperation(error)) throw;
      return false;
    }
  };
  const auto fold = [&](RowSet some) {
    FoldValues(values, some, relation.comparer, hashes,
               [&](const Variant& value) { return order.HashForEqual(value); });
  };
  // All rows are tried at once first. If one fails, nothing has been folded yet, and each row is
  // calculated alone: for "10 / x" with x = 2, 0 and 5, only the second row gets kAnyKey.
  if (evaluate(rows)) {
    rows = values.NotNull(rows, room);
    fold(rows);
    return rows;
  }
  return KeepRows(rows, room, [&](const RowNumber row) {
    if (!evaluate({&row, 1})) {
      // The row stays, since only a test of the factor itself can tell whether it has a partner.
      hashes[row] = kAnyKey;
      return true;
    }
    if (!values.null[row]) fold({&row, 1});
    return !values.null[row];
  });
}

bool JoinKey::Equal(const std::byte* own_record, const RowBatch& others, RowNumber row) const {
  return std::ranges::all_of(relations_, [&](const JoinRelation& relation) {
    const std::byte* other_record = others.RecordsOf(relation.other->Row())[row];
    const FieldSlot& own = relation.own->Slot();
    const FieldSlot& other = relation.other->Slot();
    // Equal bytes of the same shape settle it without making Variants. Different bytes don't:
    // texts may differ in case or trailing blanks and still be equal to the comparer.
    if (own.shape == other.shape &&
        std::ranges::equal(own.Value(own_record), other.Value(other_record)))
      return true;
    return relation.comparer.Holds(SqlOperator::kEqual, own.AsVariant(own_record),
                                   other.AsVariant(other_record));
  });
}

}  // namespace nx
