#include "engine/sql/query/source_rows.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>
#include <unordered_set>
#include <utility>

#include "engine/sql/expression/aggregate.h"
#include "engine/sql/plan/access/row_filter.h"
#include "engine/sql/query/pushdown.h"
#include "engine/sql/query/rewriting.h"
#include "engine/sql/query/select.h"
#include "engine/sql/query/wanted_partners.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

void CheckName(const TnxSqlTableRefList& from, const TnxSqlTableRef& item) {
  for (size_t i = 0; &from.items[i] != &item; ++i) {
    const TnxSqlTableRef& other = from.items[i];
    if (!item.alias.Empty() && item.alias == other.alias) {
      RaiseStatementError(fmt::format("Ambiguous table reference:{}{}", item.alias.Text(),
                                      item.alias.PositionText()));
    }
    if (item.alias.Empty() && other.alias.Empty() && !item.table.Empty() &&
        item.table == other.table)
      throw EnxInternalSQLException("Ambiguous table reference: " + item.table.Text());
  }
  if (!item.query || !item.alias.Empty() || item.query->IsInRoutineOrLoop()) return;
  if (const auto* select = dynamic_cast<TnxSqlSELECT*>(&item.query->Innermost()))
    throw EnxInternalSQLException("Correlation name for subquery expected:\r" +
                                  select->GetSqlText());
}

// A copy with only the wanted factors. Null if a term has none, since all rows pass then.
std::unique_ptr<TnxSqlCondExp> PartOf(const TnxSqlCondExp& condition,
                                      FunctionRef<bool(const TnxSqlCondFactor&)> is_wanted) {
  auto part = std::make_unique<TnxSqlCondExp>();
  for (const auto& term : condition.terms) {
    Children<TnxSqlCondFactor>& factors = part->terms.Add().factors;
    for (const auto& factor : term->factors) {
      if (is_wanted(*factor)) factors.Add(Clone(*factor));
    }
    if (factors.Empty()) return nullptr;
  }
  return part;
}

// True if the result is the same however often the SELECT meets a row.
bool IgnoresRepetitions(const TnxSqlSELECT& select) {
  if (!select.IsGrouped()) return select.distinct;
  bool ignores = true;
  const_cast<TnxSqlSELECT&>(select).ForEach<TnxSqlAggregate>([&](TnxSqlAggregate& one) {
    using enum TnxSqlAggregate::Kind;
    ignores = ignores && (one.distinct || one.kind == kMin || one.kind == kMax);
  });
  return ignores;
}

}  // namespace

SourceRows::SourceRows(TnxSqlSELECT& select) : select_(select), made_conditions_(&select) {}
SourceRows::~SourceRows() = default;

void SourceRows::OpenTables(TnxSqlContext& context) {
  const TnxSqlTableRefList& from = *select_.from;
  for (; open_items_ < from.items.Count(); ++open_items_) {
    TnxSqlTableRef& item = from.items[open_items_];
    CheckName(from, item);
    item.OpenTable(context);
    TakeApart(context, select_, item, parts_);
  }
}

TnxSqlTableProxy* SourceRows::OnlyTable() const {
  return parts_.tables.size() == 1 && parts_.outer.empty() ? &parts_.tables.front()->Table()
                                                           : nullptr;
}

bool SourceRows::Owns(const TnxSqlFieldProxy& column) const {
  return HasTable(parts_.tables, &column) ||
         std::ranges::any_of(parts_.outer, [&](const FromParts::Outer& outer) {
           return HasTable(outer.tables, &column);
         });
}

void SourceRows::CombineConditions(TnxSqlContext& context) {
  whole_condition_ = Restrict(static_cast<TnxSqlCondExp*>(select_.where.Get()), parts_.conditions);
  for (FromParts::Outer& outer : parts_.outer) outer.condition = Restrict(nullptr, outer.on);
  MakeJoinsInner(context);
  condition_ = whole_condition_;
  if (condition_ != nullptr && !parts_.outer.empty()) SplitCondition(context);
}

void SourceRows::RestrictBy(std::unique_ptr<Pushdown> from_above) {
  if (from_above->Part() != nullptr)
    condition_ = Restrict(condition_, {{from_above->Part(), nullptr}});
  from_above_.push_back(std::move(from_above));
}

TnxSqlCondExp* SourceRows::Restrict(TnxSqlCondExp* condition, const FromParts::Restrictions& by) {
  if (by.empty()) return condition;
  TnxSqlCondExp& both = made_conditions_.Add(
      condition != nullptr ? Clone(*condition) : std::make_unique<TnxSqlCondExp>());
  if (condition == nullptr) both.terms.Add();
  for (const auto& [added, scope] : by | std::views::reverse) both.RestrictBy(*added, scope);
  return &both;
}

// Turns an outer join into an inner one if the condition refuses its missing rows. Otherwise "c"
// and the first table of this view would be multiplied, since nothing else connects them:
//
//   CREATE VIEW v AS SELECT a.id, b.c FROM a LEFT JOIN b ON b.a = a.id
//   SELECT TOP 10 ... FROM c, v WHERE v.c = c.id
void SourceRows::MakeJoinsInner(TnxSqlContext& context) {
  // An ON that becomes part of the condition may need the rows of an earlier table.
  for (size_t i = parts_.outer.size(); whole_condition_ != nullptr && i-- > 0;) {
    const FromParts::Outer outer = parts_.outer[i];
    const auto is_column = [&](TnxSqlFieldRef& name) {
      return HasTable(outer.tables, name.Column(context));
    };
    const auto is_null = [&](TnxSqlExprNode& side) { return IsNullWith(side, is_column); };
    if (outer.condition->terms.Count() > 1 || !NeedsRow(*whole_condition_, is_null)) continue;
    // Nothing tells whether the ON or what is merged already keeps rows away from the other.
    if (outer.condition->MayFail() && whole_condition_->MayFail()) continue;
    whole_condition_ = Restrict(whole_condition_, {{outer.condition, nullptr}});
    parts_.tables.insert(parts_.tables.end(), outer.tables.begin(), outer.tables.end());
    parts_.outer.erase(parts_.outer.begin() + static_cast<ptrdiff_t>(i));
  }
}

// Divides the condition into what can be tested before the outer joins, and what their rows are
// left to pass:
//
//   SELECT ... FROM a LEFT JOIN b ON b.x = a.x WHERE EXISTS (... a.y ...) AND b.z IS NULL
//
// asks the EXISTS once for each row of "a". A factor that may fail stays behind the factors that
// may keep rows away from it.
void SourceRows::SplitCondition(TnxSqlContext& context) {
  const auto is_outer = [&](TnxSqlCondFactor& factor) {
    return std::ranges::any_of(parts_.outer, [&](const FromParts::Outer& outer) {
      return std::ranges::any_of(outer.tables, [&](const TnxSqlTableRef* table) {
        return factor.DependsOnTable(context, table->Table());
      });
    });
  };
  std::unordered_set<const TnxSqlCondFactor*> waiting;
  for (const auto& term : whole_condition_->terms) {
    bool one_waits = false;
    for (const auto& factor : term->factors) {
      if (!is_outer(*factor) && !(one_waits && factor->MayFail())) continue;
      one_waits = true;
      waiting.insert(&*factor);
    }
  }
  if (waiting.empty()) return;
  const auto keep = [&](std::unique_ptr<TnxSqlCondExp> part) {
    return part != nullptr ? &made_conditions_.Add(std::move(part)) : nullptr;
  };
  condition_ = keep(PartOf(*whole_condition_, [&](const TnxSqlCondFactor& factor) {
    return !waiting.contains(&factor);
  }));
  // With an OR, a row may have passed any of its terms, and so only what all of them ask for.
  const std::vector<Factors> tested = TermsOf(condition_);
  last_condition_ = keep(PartOf(
      *whole_condition_, [&](const TnxSqlCondFactor& factor) { return !IsInAll(tested, factor); }));
}

bool SourceRows::Tests(const TnxSqlCondExp& from_above) const {
  return std::ranges::any_of(from_above_, [&](const auto& one) { return one->Covers(from_above); });
}

void SourceRows::Refresh(TnxSqlContext& context, const std::optional<FirstRowsWanted>& first) {
  if (!builder_) MakeBuilder(context);
  if (first && OnlyTable() != nullptr) {
    QueryNode* query = parts_.tables.front()->Query();
    if (query != nullptr && context.optimize) query->ExpectFirstRows(context, *first);
  }
  for (TnxSqlTableRef* table : parts_.tables) table->Refresh(context);
  for (const FromParts::Outer& outer : parts_.outer) {
    for (TnxSqlTableRef* table : outer.tables) table->Refresh(context);
  }
  rows_read_ = 0;
}

// Leaves out outer joins that would only repeat the rows before them:
//
//   SELECT DISTINCT t.region FROM towns t LEFT JOIN pupils p ON p.town = t.id
//                                         LEFT JOIN guardians g ON g.town = t.id
void SourceRows::DropUnnamedJoins(TnxSqlContext& context) {
  for (size_t i = parts_.outer.size(); i-- > 0;) {
    if (parts_.outer[i].condition->MayFail()) continue;
    FromParts::Outer outer = std::move(parts_.outer[i]);
    const auto place = parts_.outer.erase(parts_.outer.begin() + static_cast<ptrdiff_t>(i));
    const bool is_named = std::ranges::any_of(
        ColumnsInUse(context),
        [&](const TnxSqlFieldProxy* column) { return HasTable(outer.tables, column); });
    if (is_named) parts_.outer.insert(place, std::move(outer));
  }
}

void SourceRows::MakeBuilder(TnxSqlContext& context) {
  if (!parts_.outer.empty() && context.optimize && IgnoresRepetitions(select_))
    DropUnnamedJoins(context);
  TableExpression rows{.kind = TableExpression::Kind::kSelect,
                       .owner = &select_,
                       .tables = {},
                       .condition = condition_,
                       .subquery_operand = select_.IsSubqueryOperand(),
                       .correlated = select_.IsCorrelated(context),
                       .as_stored = parts_.tables.size() == 1 && select_.from->items[0].wrapped &&
                                    ShowsOrderOfReading(select_)};
  for (TnxSqlTableRef* table : parts_.tables) {
    rows.tables.push_back(&table->Table());
    const bool only_needed = ExpectRows(context, *table, rows.condition);
    if (only_needed && OnlyTable() != nullptr) rows.condition = nullptr;
  }
  for (const FromParts::Outer& outer : parts_.outer) {
    TableExpression::OuterTables& tables = rows.outer_tables.emplace_back();
    tables.on = outer.condition;
    for (TnxSqlTableRef* table : outer.tables) {
      tables.tables.push_back(&table->Table());
      ExpectRows(context, *table, outer.condition);
    }
  }
  rows.last_condition = last_condition_;
  rows.columns = ColumnsInUse(context);
  builder_.emplace(std::move(rows));
}

bool SourceRows::ExpectRows(TnxSqlContext& context, const TnxSqlTableRef& table,
                            TnxSqlCondExp* condition) {
  if (table.Query() == nullptr || condition == nullptr || !context.optimize) return false;
  const auto itself = [](const TnxSqlFieldProxy& named) { return &named; };
  const bool only_needed = table.Query()->ExpectCondition(context, {condition, itself});
  if (auto wanted = FindWantedPartners(context, select_, table, *condition))
    table.Query()->ExpectCondition(context, {&made_conditions_.Add(std::move(wanted)), itself});
  return only_needed;
}

std::vector<const TnxSqlFieldProxy*> SourceRows::ColumnsInUse(TnxSqlContext& context) const {
  std::vector<const TnxSqlFieldProxy*> columns;
  for (const auto& item : select_.from->items) {
    for (const FromColumn& column : item->Columns()) {
      if (read_ && column.used) columns.push_back(column.field);
    }
  }
  const auto add_names = [&](TnxSqlCondExp* condition) {
    if (condition == nullptr) return;
    condition->ForEach<TnxSqlFieldRef>([&](TnxSqlFieldRef& name) {
      if (name.Resolve(context, /*raise=*/false) == TnxSqlFieldRef::Meaning::kColumn)
        columns.push_back(name.Column(context));
    });
  };
  add_names(condition_);
  add_names(last_condition_);
  for (const FromParts::Outer& outer : parts_.outer) add_names(outer.condition);
  return columns;
}

RowsBuilt SourceRows::Build(TnxSqlContext& context, RowRequest request, RowSink sink) {
  const auto wants_none = [](const auto& pushdown) {
    return pushdown->KnowsValues() && !pushdown->MayPass();
  };
  if ((condition_ != nullptr && condition_->IsConstant(context) &&
       condition_->Test(context) != TnxSqlTriState::kTrue) ||
      std::ranges::any_of(from_above_, wants_none))
    return {};
  request.one_by_one = one_by_one_;
  const RowsBuilt built = builder_->BuildRows(context, request, sink);
  rows_read_ = built.rows_read;
  return built;
}

}  // namespace nx
