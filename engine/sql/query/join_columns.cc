#include "engine/sql/query/join_columns.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "engine/base/identifiers.h"
#include "engine/sql/condition/comparison.h"
#include "engine/sql/expression/case_functions.h"
#include "engine/sql/expression/factors.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

using Kind = TnxSqlJoinTableExp::Kind;

std::string_view DisplayName(const TnxSqlTableRef& side) {
  return side.VisibleName().Empty() ? "UNNAMED" : std::string_view(side.VisibleName().Text());
}

FromColumn& UsedColumn(TnxSqlTableRef& side, const WrittenText& name) {
  FromColumn* column = FindColumn(side, {}, name.Text());
  if (column == nullptr) RaiseUnknownColumn(fmt::format("{}.{}", DisplayName(side), name.Text()));
  return *column;
}

}  // namespace

FromColumn* FindColumn(TnxSqlTableRef& side, std::string_view table, std::string_view column) {
  const auto found = std::ranges::find_if(
      side.Columns(), [&](const FromColumn& candidate) { return candidate.Is(table, column); });
  return found != side.Columns().end() ? &*found : nullptr;
}

JoinColumns::JoinColumns(TnxSqlJoinTableExp& join)
    : join_(join), merge_condition_(&join), coalesced_(&join) {
  if (join.natural) {
    for (FromColumn& left : join.left->Columns()) {
      if (FromColumn* right = FindColumn(*join.right, {}, left.name)) Merge(left, *right);
    }
  } else if (join.using_list) {
    for (const auto& item : join.using_list->items) {
      FromColumn& left = UsedColumn(*join.left, item->name);
      Merge(left, UsedColumn(*join.right, item->name));
    }
  }
  AddOthers(*join.left);
  AddOthers(*join.right);
}

void JoinColumns::Merge(FromColumn& left, FromColumn& right) {
  if (names_.Find(left.name)) return;
  const auto name_in = [&](const TnxSqlTableRef& side) {
    return ColumnExpression(DisplayName(side), left.name);
  };
  if (!merge_condition_) (merge_condition_ = std::make_unique<TnxSqlCondExp>())->terms.Add();
  merge_condition_->terms[0].factors.Add(TnxSqlCondFactor::Of(
      TnxSqlCPSimple::Of(name_in(*join_.left), SqlOperator::kEqual, name_in(*join_.right))));

  const bool right_first = IsWiderOperand(right.field->GetType(), left.field->GetType());
  auto either = std::make_unique<TnxSqlsfCoalesce>();
  either->arguments.Add(name_in(right_first ? *join_.right : *join_.left));
  either->arguments.Add(name_in(right_first ? *join_.left : *join_.right));
  columns_.push_back(
      {names_.Add(left.name), &left, &right,
       &coalesced_.Add(TnxSqlSimpleExpression::Of(MakeFactor<TnxSqlFacFunc>(std::move(either))))});
}

void JoinColumns::AddOthers(TnxSqlTableRef& side) {
  const bool is_left = &side == &*join_.left;
  for (FromColumn& source : side.Columns()) {
    const bool merged = std::ranges::any_of(columns_, [&](const Column& column) {
      return column.left == &source || column.right == &source;
    });
    if (merged) continue;
    std::string base(side.Join() != nullptr ? source.field->GetName() : source.name);
    if (names_.Find(base) && !join_.using_list && !side.Table().Name().empty())
      base = nxMakeValidIdentifier(side.Table().Name() + "." + base);
    columns_.push_back(
        {names_.Add(base), is_left ? &source : nullptr, is_left ? nullptr : &source});
  }
}

TnxSqlFieldDefList JoinColumns::Define(TnxSqlContext& context) const {
  TnxSqlFieldDefList definitions;
  for (const Column& column : columns_)
    definitions.AddField(SourceOf(context, column).Define(context, column.result_name));
  return definitions;
}

ColumnSource JoinColumns::SourceOf(TnxSqlContext& context, const Column& column) const {
  if (column.either == nullptr) return {column.Source().field};
  const bool alike = column.left->field->Slot().shape == column.right->field->Slot().shape;
  if (!alike || join_.kind == Kind::kFull) return ColumnSource::Of(context, *column.either);
  return {join_.kind == Kind::kRight ? column.right->field : column.left->field};
}

FromColumn* JoinColumns::FindMerged(const ColumnQuestion& question) const {
  const auto holds_asker = [&](TnxSqlNode& node) { return node.IsAncestorOf(*question.asker); };
  if (!merge_condition_.AnyChild(holds_asker) && !coalesced_.AnyChild(holds_asker)) return nullptr;
  return FindColumn(question.table == DisplayName(*join_.left) ? *join_.left : *join_.right, {},
                    question.column);
}

}  // namespace nx
