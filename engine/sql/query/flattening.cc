#include "engine/sql/query/flattening.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "engine/base/thread/thread_context.h"
#include "engine/sql/expression/factors.h"
#include "engine/sql/plan/access/costs.h"
#include "engine/sql/plan/access/key_relation.h"
#include "engine/sql/plan/access/plan_run.h"
#include "engine/sql/query/few_rows.h"
#include "engine/sql/query/result_columns.h"
#include "engine/sql/query/rewriting.h"
#include "engine/sql/query/subqueries.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/tree/sql_error.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

constexpr std::string_view kAddedAlias = "flattened_in_table_1";

// A factor that asks whether some row of the table has the tested value in this column.
struct Question {
  size_t factor;  // its place in the term
  TnxSqlFieldRef& tested;
  TnxSqlTableRef& table;
  TnxSqlFieldRef& column;
};
using Suits = FunctionRef<bool(const Question&)>;

// Finding the questions, by names

// The only table of a subquery that returns one row for each of the table's rows that pass; else
// null.
TnxSqlTableRef* TableOfPlainSubquery(const TnxSqlSELECT& select) {
  TnxSqlTableRef& item = select.from->items[0];
  const bool plain = select.from->items.Count() == 1 && !item.table.Empty() && !item.wrapped &&
                     !item.column_names && !select.top_count.IsWritten() && !select.IsGrouped() &&
                     !select.order_by && select.into.Empty();
  return plain ? &item : nullptr;
}

// The question that a subquery asks if its whole WHERE is an equality between its table and the
// outer one.
std::optional<Question> QuestionOfWhere(size_t factor, const TnxSqlSELECT& subquery,
                                        TnxSqlTableRef& table, const WrittenText& outer) {
  const auto* only = subquery.where ? subquery.where->As<TnxSqlCondFactor>() : nullptr;
  const TnxSqlCPSimple* equality = only != nullptr ? only->Comparison() : nullptr;
  if (equality == nullptr || equality->operation != SqlOperator::kEqual ||
      table.VisibleName() == outer)
    return std::nullopt;
  const bool outer_first = ColumnOfTable(*equality->left, outer) != nullptr;
  TnxSqlFieldRef* tested = ColumnOfTable(*(outer_first ? equality->left : equality->right), outer);
  TnxSqlFieldRef* column =
      ColumnOfTable(*(outer_first ? equality->right : equality->left), table.VisibleName());
  if (tested == nullptr || column == nullptr) return std::nullopt;
  return Question{factor, *tested, table, *column};
}

Children<TnxSqlCondFactor>& FactorsOf(const TnxSqlSELECT& select) {
  return select.where->terms[0].factors;
}

std::optional<Question> QuestionOfExists(const TnxSqlSELECT& select, size_t factor) {
  const auto* exists = FastCast<TnxSqlCPExists>(&*FactorsOf(select)[factor].predicate);
  TnxSqlTableRef* table = exists != nullptr ? TableOfPlainSubquery(*exists->select) : nullptr;
  if (table == nullptr || !table->database.Empty()) return std::nullopt;
  return QuestionOfWhere(factor, *exists->select, *table, select.from->items[0].VisibleName());
}

// The column, if the whole expression is a column and names no other table.
TnxSqlFieldRef* ColumnThatMayBeOf(TnxSqlSimpleExpression& expression, const WrittenText& table) {
  TnxSqlFieldRef* name = PlainName(expression);
  const bool fits =
      name != nullptr && !name->IsAllColumns() && (name->table.Empty() || name->table == table);
  return fits ? name : nullptr;
}

std::optional<Question> QuestionOfIn(const TnxSqlSELECT& select, size_t factor) {
  const auto* in = FastCast<TnxSqlCPIn>(&*FactorsOf(select)[factor].predicate);
  const auto* values = in != nullptr ? dynamic_cast<TnxSqlInSub*>(&*in->operand) : nullptr;
  if (values == nullptr || values->negated) return std::nullopt;
  const TnxSqlSELECT& subquery = *values->select;
  TnxSqlTableRef* table = TableOfPlainSubquery(subquery);
  if (table == nullptr || subquery.selection->items.Count() != 1) return std::nullopt;
  const WrittenText& outer = select.from->items[0].alias;
  TnxSqlFieldRef* tested = ColumnThatMayBeOf(*in->tested, outer);
  TnxSqlFieldRef* column =
      ColumnThatMayBeOf(*subquery.selection->items[0].expression, table->VisibleName());
  if (tested == nullptr || column == nullptr) return std::nullopt;
  if (subquery.where) {
    // A WHERE is allowed only if it asks the same question again.
    const std::optional<Question> again = QuestionOfWhere(factor, subquery, *table, outer);
    if (!again || again->tested.name != tested->name || again->column.name != column->name)
      return std::nullopt;
  }
  return Question{factor, *tested, *table, *column};
}

std::optional<Question> FirstQuestion(const TnxSqlSELECT& select,
                                      decltype(QuestionOfIn)* question_of, Suits suits) {
  for (size_t i = 0; i < FactorsOf(select).Count(); ++i) {
    if (FactorsOf(select)[i].negated) continue;
    if (const auto question = question_of(select, i); question && suits(*question)) return question;
  }
  return std::nullopt;
}

bool BeginsWithTable(const TnxSqlSelection& item, const WrittenText& table) {
  const std::string start = table.Text() + ".";
  return EqualIgnoringAsciiCase(Trim(item.GetSqlText()).substr(0, start.size()), start);
}

// True if a second FROM item can't change the meaning of a selected name.
bool MayGetSecondItem(const TnxSqlSELECT& select) {
  const WrittenText& alias = select.from->items[0].alias;
  return select.from->items.Count() == 1 && !alias.Empty() && !alias.Is(kAddedAlias) &&
         std::ranges::all_of(select.selection->items,
                             [&](const auto& item) { return BeginsWithTable(*item, alias); });
}

// The steps

std::unique_ptr<TnxSqlSELECT> SelectValues(const Question& question) {
  auto table = std::make_unique<TnxSqlTableRef>();
  table->table = question.table.table;
  table->database = question.table.database;
  std::unique_ptr<TnxSqlSELECT> values = SelectAllFrom(std::move(table));
  values->selection->items[0].expression = ColumnExpression({}, question.column.name.Text());
  values->distinct = values->lists_keys = true;
  return values;
}

std::unique_ptr<TnxSqlSimpleExpression> TestedColumn(const TnxSqlSELECT& select,
                                                     const Question& question) {
  return ColumnExpression(select.from->items[0].VisibleName().Text(), question.tested.name.Text());
}

void QualifySelection(const TnxSqlSELECT& select, FunctionRef<bool(TnxSqlFieldRef&)> is_column) {
  const WrittenText& table = select.from->items[0].VisibleName();
  const auto qualify = [&](TnxSqlFieldRef& name) {
    if (name.table.Empty() && name.IsPlainName() && (name.IsAllColumns() || is_column(name)))
      name.table = table;
  };
  for (const auto& item : select.selection->items) {
    if (select.from->items.Count() == 1 && !BeginsWithTable(*item, table))
      item->ForEach<TnxSqlFieldRef>(qualify, /*enter_queries=*/false);
  }
}

// True if the factor may be there to keep away values for which a later factor fails.
bool MayGuard(const TnxSqlSELECT& select, const Question& question) {
  Children<TnxSqlCondFactor>& factors = FactorsOf(select);
  return std::any_of(factors.begin() + static_cast<ptrdiff_t>(question.factor) + 1, factors.end(),
                     [](const auto& later) { return later->MayFail(); });
}

void TurnExistsIntoIn(const TnxSqlSELECT& select, const Question& question) {
  auto values = std::make_unique<TnxSqlInSub>();
  values->select = SelectValues(question);
  auto in = std::make_unique<TnxSqlCPIn>();
  in->tested = TestedColumn(select, question);
  in->operand = std::move(values);
  const size_t place = MayGuard(select, question) ? question.factor : FactorsOf(select).Count() - 1;
  FactorsOf(select).Take(question.factor);
  FactorsOf(select).Insert(place, TnxSqlCondFactor::Of(std::move(in)));
}

void TurnInIntoJoin(const TnxSqlSELECT& select, const Question& question) {
  TnxSqlTableRef& item = select.from->items.Add();
  item.query = TnxSqlTableExp::Of(SelectValues(question));
  item.alias.Set(kAddedAlias);
  FactorsOf(select).Place(question.factor) = TnxSqlCondFactor::Of(
      TnxSqlCPSimple::Of(ColumnExpression(kAddedAlias, question.column.name.Text()),
                         SqlOperator::kEqual, TestedColumn(select, question)));
}

// Returns whether the second step was taken.
bool TakeSteps(TnxSqlContext& context, const TnxSqlSELECT& select,
               FunctionRef<bool(TnxSqlFieldRef&)> is_column, Suits suits_in, Suits suits_join) {
  while (const auto exists = FirstQuestion(select, QuestionOfExists, suits_in)) {
    QualifySelection(select, is_column);
    TurnExistsIntoIn(select, *exists);
  }
  if (!MayGetSecondItem(select)) return false;
  const auto in = FirstQuestion(select, QuestionOfIn, [&](const Question& question) {
    return !MayGuard(select, question) && suits_join(question);
  });
  if (!in) return false;
  TurnInIntoJoin(select, *in);
  while (select.where->Simplify(context)) CheckThreadTimeout();
  return true;
}

// Removes the selection of an EXISTS that could become IN, whether or not the step is taken. Nobody
// needs that selection. Otherwise an error in it would depend on the step.
void DropSelectionsOfExists(const TnxSqlSELECT& select) {
  FirstQuestion(select, QuestionOfExists, [](const Question& question) {
    auto& items = question.table.FindParentOfType<TnxSqlSELECT>()->selection->items;
    items.Clear();
    items.Add().expression = ColumnExpression({}, {});
    return false;
  });
}

// What the types allow

// Null if the name turns out not to be a column of that item.
const TnxSqlFieldProxy* ColumnIn(TnxSqlContext& context, TnxSqlTableRef& item,
                                 TnxSqlFieldRef& name) {
  const TnxSqlTableProxy& table = item.OpenTable(context);
  const TnxSqlFieldProxy* column = name.Column(context);
  return column != nullptr && &column->Table() == &table ? column : nullptr;
}

// Each step exchanges the two sides of the comparison, and changes when a mismatch is reported. So
// both sides must be comparable with each other without an error.
bool AreComparableBothWays(TnxSqlContext& context, TnxFieldType a, TnxFieldType b) try {
  const auto no_text = [] { return std::string(); };
  CheckComparable(context, a, b, no_text);
  CheckComparable(context, b, a, no_text);
  return true;
} catch (const EnxInternalSQLException&) {
  return false;
}

// False in two cases: IN accepts two different locales, which "=" refuses, and DISTINCT refuses
// more types.
bool InComparesAsEquality(TnxSqlContext& context, const TnxSqlFieldProxy& tested,
                          const TnxSqlFieldProxy& column) {
  if (!AllowsDistinct(column.GetType()) || !AllowsDistinct(tested.GetType())) return false;
  if (!AreComparableBothWays(context, tested.GetType(), column.GetType())) return false;
  return !IsCharacterFieldType(tested.GetType()) ||
         LocalesCompatible(tested.GetLocaleDescriptor(), column.GetLocaleDescriptor());
}

// A tested value must not equal two different values of the column, or its row would come twice.
// And either side may have to be searched by an index, which only knows the order of its own texts.
bool CanBeJoined(const TnxSqlFieldProxy& tested, const TnxSqlFieldProxy& column) {
  const auto has_tolerance = [](const auto& field) {
    return IsFloatFieldType(field.GetType()) || field.GetType() == TnxFieldType::nxtDateTime;
  };
  if (has_tolerance(tested) || has_tolerance(column)) return false;
  return !IsCharacterFieldType(column.GetType()) ||
         ValueOrder(tested.GetLocaleDescriptor()).TextCollator() ==
             ValueOrder(column.GetLocaleDescriptor()).TextCollator();
}

// True if the WHERE gives a value for all columns of a unique key of the only table.
bool FindsOneRowAtMost(TnxSqlContext& context, const TnxSqlSELECT& select) {
  if (select.from->items.Count() > 1) return false;
  const TnxSqlTableProxy& table = select.from->items[0].OpenTable(context);
  std::vector<int32_t> fields;
  for (const auto& factor : FactorsOf(select)) {
    const auto key = factor->Comparison() ? KeyFactor::Of(context, *factor, table) : std::nullopt;
    if (key && key->operation == SqlOperator::kEqual) fields.push_back(key->column->Number());
  }
  return HasIndexWithinFields(table, fields, /*also_unique_but_for_nulls=*/true);
}

// True if it costs far less to search an index for each row of the SELECT than to read the column's
// values, as here with 20 regions and a million orders:
//
//   SELECT r.name FROM regions r WHERE EXISTS (SELECT * FROM orders o WHERE o.region = r.id)
bool AreSearchesFarCheaper(TnxSqlContext& context, const TnxSqlSELECT& select,
                           const TnxSqlFieldProxy& tested, const TnxSqlFieldProxy& column) {
  // A limit, not a cost: with fewer values, the rows come as the text in the log gives them.
  constexpr uint32_t kManyValues = 2000;
  const uint32_t values = column.Table().GetRecordCount(/*estimate=*/true);
  if (values < kManyValues || GetIndexNamesForColumn(column, {}).empty()) return false;
  const auto own_column = [&](TnxSqlSimpleExpression& side) -> TnxSqlFieldProxy* {
    TnxSqlFieldProxy* field = side.GetFieldProxy(context);
    return field != nullptr && &field->Table() == &tested.Table() ? field : nullptr;
  };
  const double searches = tested.Table().GetRecordCount(/*estimate=*/true) * kCostOfSearch;
  return IsFarCheaper(searches, CostOfKeeping(values)) ||
         WantsFewRows(context, *select.where, own_column);
}

}  // namespace

bool Flattening::Forecast(TnxSqlContext& context, const TnxSqlSELECT& select) {
  const auto any = [](const auto&) { return true; };
  if (forecast_ || (!FirstQuestion(select, QuestionOfExists, any) &&
                    !(FirstQuestion(select, QuestionOfIn, any) && MayGetSecondItem(select))))
    return false;
  const std::unique_ptr<TnxSqlSELECT> copy = Clone(select);
  const bool joined = TakeSteps(context, *copy, any, any, any);
  forecast_ = {copy->selection->GetSqlText(),
               joined ? ", " + copy->from->items[1].GetSqlText() : "", copy->where->GetSqlText()};
  return true;
}

void Flattening::Settle(TnxSqlContext& context, TnxSqlSELECT& select) {
  if (!forecast_) return;
  if (!before_) before_ = Clone(select);
  // An earlier binding may have added one, even if it has failed then.
  if (select.from->items.Count() > before_->from->items.Count()) select.from->items.Take(1);
  joined_ = false;
  select.selection = before_->selection;
  select.where = before_->where;
  DropSelectionsOfExists(select);

  TnxSqlTableRef& outer = select.from->items[0];
  const bool logs = WorksAsLogged(context);
  const bool order_shows =
      !logs && ShowsOrderOfReading(select) && !FindsOneRowAtMost(context, select);
  const auto suits = [&](const Question& question, bool join) {
    const TnxSqlFieldProxy* tested = ColumnIn(context, outer, question.tested);
    const TnxSqlFieldProxy* column = ColumnIn(context, question.table, question.column);
    if (tested == nullptr || column == nullptr || !InComparesAsEquality(context, *tested, *column))
      return false;
    // A semi-join costs less than a join with the distinct values.
    return (logs || (order_shows && !AreSearchesFarCheaper(context, select, *tested, *column))) &&
           (!join || CanBeJoined(*tested, *column));
  };
  joined_ = TakeSteps(
      context, select,
      [&](TnxSqlFieldRef& name) { return ColumnIn(context, outer, name) != nullptr; },
      [&](const Question& question) { return suits(question, /*join=*/false); },
      [&](const Question& question) { return suits(question, /*join=*/true); });
}

bool Flattening::HasAdded(const TnxSqlSELECT& select, const TnxSqlTableRef& item) const {
  return joined_ && &item == &select.from->items[1];
}

}  // namespace nx
