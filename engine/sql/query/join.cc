#include "engine/sql/query/join.h"

#include <fmt/format.h>

#include <array>
#include <utility>

#include "engine/sql/plan/row_builder.h"
#include "engine/sql/query/join_columns.h"
#include "engine/sql/query/select.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

using Kind = TnxSqlJoinTableExp::Kind;

std::string SideInMessage(const TnxSqlTableRef& side) {
  const TnxSqlTableProxy& table = side.Table();
  return fmt::format("{}({})", table.Name().empty() ? "[JoinResult]" : table.Name(), table.alias);
}

JoinType JoinTypeOf(Kind kind) {
  constexpr std::array kTypes = {JoinType::kInner, JoinType::kInner, JoinType::kLeftOuter,
                                 JoinType::kRightOuter, JoinType::kFullOuter};
  return kTypes[static_cast<size_t>(kind)];
}

// Refuses "side.column" for a column behind USING, which belongs to neither side.
void CheckNotQualified(const TnxSqlJoinTableExp& join, std::string_view clause,
                       const WrittenText& table, const WrittenText& column) {
  if (table.Empty() || (table != join.left->VisibleName() && table != join.right->VisibleName()) ||
      !join.using_list->ReferencesField({}, column.Text()))
    return;
  throw EnxInternalSQLException(
      fmt::format("Qualified {} reference of field used in using clause is not allowed ({}.{})!",
                  clause, table.Text(), column.Text()));
}

void CheckNotOnBothSides(const TnxSqlJoinTableExp& join, const TnxSqlSelection& item,
                         const TnxSqlFieldRef& name) {
  const std::string& column = name.name.Text();
  if (!name.table.Empty() || !name.IsPlainName() || !FindColumn(*join.left, {}, column) ||
      !FindColumn(*join.right, {}, column))
    return;
  throw EnxInternalSQLException(fmt::format(
      "Ambiguous column reference in selection list: Field \"{}\" in ({}) - TableRef1: {} - "
      "TableRef2: {} - at {}",
      column, item.GetSqlText(), join.left->Table().Name(), join.right->Table().Name(),
      name.name.PositionText()));
}

}  // namespace

TnxSqlJoinTableExp::TnxSqlJoinTableExp() = default;
TnxSqlJoinTableExp::~TnxSqlJoinTableExp() = default;

void TnxSqlJoinTableExp::Print(SqlText& sql) const {
  constexpr std::array kWords = {" CROSS JOIN ", " INNER JOIN", " LEFT OUTER JOIN",
                                 " RIGHT OUTER JOIN", " FULL OUTER JOIN"};
  sql << " " << left << (natural ? " NATURAL" : "") << kWords[static_cast<size_t>(kind)] << right;
  if (on) sql << " ON" << on;
  if (using_list) sql << " USING (" << using_list << ")";
}

TnxSqlFieldProxy* TnxSqlJoinTableExp::ResolveColumn(TnxSqlContext& context,
                                                    ColumnQuestion& question) {
  const bool inside_side =
      left->IsAncestorOf(*question.asker) || right->IsAncestorOf(*question.asker);
  if (!inside_side) {
    left->OpenTable(context);
    right->OpenTable(context);
    FromColumn* column = columns_ ? columns_->FindMerged(question) : nullptr;
    if (column != nullptr || (column = FindInSides(question)) != nullptr) {
      column->used = true;
      return column->field;
    }
  }
  if (IsAncestorOf(*question.asker)) return QueryNode::ResolveColumn(context, question);
  // The SELECT around the join has taken over the ON condition. But that condition still can't name
  // other tables of the SELECT.
  return FindParentOfType<TnxSqlSELECT>()->QueryNode::ResolveColumn(context, question);
}

FromColumn* TnxSqlJoinTableExp::FindInSides(const ColumnQuestion& question) const {
  FromColumn* found = nullptr;
  for (TnxSqlTableRef* side : {&*left, &*right}) {
    for (FromColumn& column : side->Columns()) {
      if (!column.Is(question.table, question.column)) continue;
      if (found == nullptr) {
        found = &column;
      } else if (question.table.empty()) {
        throw EnxInternalSQLException(
            fmt::format("Ambiguous column reference: Field \"{}\" - member of ({} / {})",
                        question.column, SideInMessage(*left), SideInMessage(*right)));
      }
    }
  }
  return found;
}

TnxSqlTableProxy& TnxSqlJoinTableExp::Bind(TnxSqlContext& context) {
  CheckClauses();
  const int32_t total =
      left->OpenTable(context).GetFieldCount() + right->OpenTable(context).GetFieldCount();
  columns_ = std::make_unique<JoinColumns>(*this);
  CheckNamesOfSelect();
  if (TnxSqlCondExp* equalities = columns_->MergeCondition()) equalities->BindTypes(context);
  if (on) BindAll(context, *on);
  if (on && on->GetType(context) != TnxFieldType::nxtBoolean) {
    throw EnxInternalSQLException(
        fmt::format("An ON condition of a JOIN must be an expression of Boolean type: \"{}\"",
                    Trim(on->GetSqlText())));
  }
  context.Log().LogVerbose("Total columncount: {}", total);
  context.Log().LogVerbose("Referenced columncount: {}", columns_->All().size());
  rows_ = context.Database().CreateResultTable(columns_->Define(context));
  rows_->is_join_result = true;
  return *rows_;
}

void TnxSqlJoinTableExp::CheckClauses() const {
  if (natural && on) RaiseStatementError("ON clause on natural joins not allowed");
  if (natural && using_list) RaiseStatementError("USING clause on natural joins not allowed");
  if (!natural && kind != Kind::kCross && !on && !using_list)
    RaiseStatementError("ON or USING clause expected");
  if (left->VisibleName() == right->VisibleName()) {
    const bool unnamed = right->VisibleName().Empty();
    RaiseStatementError(
        fmt::format("Ambiguous table reference:{}{}{}", right->VisibleName().Text(),
                    right->table.PositionText(),
                    unnamed ? " write one join as (SELECT ... FROM a JOIN b ON ...) c" : ""));
  }
}

// Without this check, the message would only say that a name is unknown or ambiguous.
void TnxSqlJoinTableExp::CheckNamesOfSelect() const {
  const auto* select = FindParentOfType<TnxSqlSELECT>();
  if (select == nullptr || natural) return;
  const auto is_this = [&](const auto& item) { return item->Join() == this; };
  if (std::ranges::none_of(select->from->items, is_this)) return;
  for (const auto& item : select->selection->items) {
    const auto check = [&](TnxSqlFieldRef& name) {
      using_list ? CheckNotQualified(*this, "selection", name.table, name.name)
                 : CheckNotOnBothSides(*this, *item, name);
    };
    item->ForEach<TnxSqlFieldRef>(check, /*enter_queries=*/false);
  }
  if (!using_list || !select->group_by) return;
  for (const auto& item : select->group_by->items)
    CheckNotQualified(*this, "grouping", item->table, item->column);
}

std::vector<FromColumn> TnxSqlJoinTableExp::Columns() const {
  std::vector<FromColumn> columns;
  for (const JoinColumns::Column& column : columns_->All()) {
    columns.push_back({column.either != nullptr ? "" : column.Source().table, column.Source().name,
                       &rows_->Fields()[columns.size()]});
  }
  return columns;
}

TnxSqlFieldProxy* TnxSqlJoinTableExp::SourceOf(size_t result_column) const {
  return columns_->All()[result_column].Source().field;
}

void TnxSqlJoinTableExp::FillOnly(std::span<const FromColumn> columns) {
  for (size_t i = 0; i < columns.size(); ++i) columns_->All()[i].used = columns[i].used;
}

bool TnxSqlJoinTableExp::ExpectCondition(TnxSqlContext& context, const LaterCondition& later) {
  later_condition_ = later.condition;
  source_of_ = [this, &context, in_result = later.in_result](const TnxSqlFieldProxy& named) {
    const TnxSqlFieldProxy* own = in_result(named);
    if (own == nullptr || &own->Table() != rows_.get())
      return static_cast<TnxSqlFieldProxy*>(nullptr);
    return columns_->SourceOf(context, columns_->All()[static_cast<size_t>(own->Number())]).field;
  };
  const LaterCondition of_side{later.condition, source_of_, later.unites_rows};
  // If the side that gets NULLs had fewer rows, the result would have more rows with NULLs.
  if (left->Query() != nullptr && kind != Kind::kRight && kind != Kind::kFull)
    left->Query()->ExpectCondition(context, of_side);
  if (right->Query() != nullptr && kind != Kind::kLeft && kind != Kind::kFull)
    right->Query()->ExpectCondition(context, of_side);
  return false;
}

void TnxSqlJoinTableExp::MakeBuilder(TnxSqlContext& context) {
  writer_ = std::make_unique<RowWriter>(*rows_, BlobCopyOf(context));
  int32_t number = 0;
  for (const JoinColumns::Column& column : columns_->All()) {
    if (column.used) {
      column.Source().used = true;
      writer_->Add(columns_->SourceOf(context, column), number);
    }
    ++number;
  }
  const auto* select = FindParentOfType<TnxSqlSELECT>();
  using enum TableExpression::Kind;
  builder_ = std::make_unique<TnxSqlRowBuilder>(
      TableExpression{.kind = natural      ? kNaturalJoin
                              : using_list ? kUsingJoin
                                           : kJoin,
                      .owner = this,
                      .tables = {&left->Table(), &right->Table()},
                      .condition = on ? &*on : columns_->MergeCondition(),
                      .join_type = JoinTypeOf(kind),
                      .subquery_operand = select != nullptr && select->IsSubqueryOperand(),
                      .correlated = IsCorrelated(context),
                      .later_condition = later_condition_,
                      .source_of = source_of_});
}

uint64_t TnxSqlJoinTableExp::Fill(TnxSqlContext& context) {
  if (!builder_) MakeBuilder(context);
  left->Refresh(context);
  right->Refresh(context);
  const auto write = [&](const RowBatch& batch, RowSet rows) {
    writer_->Write(context, batch, rows);
    return true;
  };
  return builder_->BuildRows(context, {}, write).rows_read;
}

void TnxSqlJoinTableExp::Unbind() {
  builder_.reset();
  writer_.reset();
  rows_.reset();
  columns_.reset();
  later_condition_ = nullptr;
  source_of_ = nullptr;
}

}  // namespace nx
