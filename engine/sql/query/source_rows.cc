#include "engine/sql/query/source_rows.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>
#include <unordered_set>
#include <utility>

#include "engine/sql/condition/listed_values.h"
#include "engine/sql/expression/aggregate.h"
#include "engine/sql/plan/access/row_filter.h"
#include "engine/sql/plan/choice/named_tables.h"
#include "engine/sql/query/merging.h"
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

// True if the result is the same however often the SELECT meets a row, and so is what its functions
// do.
bool IgnoresRepetitions(TnxSqlContext& context, TnxSqlSELECT& select) {
  bool ignores = select.IsGrouped() || select.distinct;
  if (select.IsGrouped()) {
    select.ForEach<TnxSqlAggregate>([&](TnxSqlAggregate& one) {
      using enum TnxSqlAggregate::Kind;
      ignores = ignores && (one.distinct || one.kind == kMin || one.kind == kMax);
    });
  }
  return ignores && !CallsUnsteadyFunction(context, select);
}

// True if somebody may notice whether or when the item is read, since it calls a stored function.
bool CallsUnsteadyFunction(TnxSqlContext& context, const TnxSqlTableRef& item) {
  QueryNode* query = item.Query();
  if (query == nullptr) return !item.routine.Empty();
  bool found = CallsUnsteadyFunction(context, *query);
  query->ForEach<TnxSqlNonJoinTablePrimary>(
      [&](TnxSqlNonJoinTablePrimary& primary) { found = found || primary.routine_call; });
  query->ForEach<TnxSqlTableRef>([&](TnxSqlTableRef& inner) {
    found = found || (!inner.query && CallsUnsteadyFunction(context, inner));
  });
  return found;
}

// Which tables of a join are connected with each other, by factors that name several of them. With
// an OR, each term has such a factor.
class ConnectedTables {
 public:
  ConnectedTables(TnxSqlContext& context, const FromParts& parts, TnxSqlCondExp& condition)
      : left_(parts.tables), terms_(TermsOf(&condition)), named_(context, Proxies(parts), terms_) {
    const auto is_movable = [&](TnxSqlCondFactor& factor) {
      return !factor.MayFail() && (terms_.size() == 1 || !HoldsQuery(factor));
    };
    movable_ = Having(terms_, is_movable);
  }

  // Those of the first tables that aren't joined yet.
  [[nodiscard]] const std::vector<TnxSqlTableRef*>& Left() const { return left_; }
  void Join(TnxSqlTableRef& table) {
    joined_.insert(&table.Table());
    std::erase(left_, &table);
  }
  // Joins a table that each term connects with those joined before, and returns it. Null if there
  // is none.
  TnxSqlTableRef* JoinNext() { return JoinNext(movable_, terms_.size()); }
  // The same for tables that any factor connects.
  TnxSqlTableRef* JoinNextByAny() { return JoinNext(terms_, 1); }
  // What can be tested with the table, and not without it. True if there is nothing.
  [[nodiscard]] std::unique_ptr<TnxSqlCondExp> ConditionOf(const TnxSqlTableRef& table) const {
    auto condition = std::make_unique<TnxSqlCondExp>();
    for (const Factors& term : movable_) {
      Children<TnxSqlCondFactor>& factors = condition->terms.Add().factors;
      for (const TnxSqlCondFactor* factor : term) {
        if (CanTest(*factor, table.Table())) factors.Add(Clone(*factor));
      }
      if (!factors.Empty()) continue;
      condition->terms.Clear();
      condition->terms.Add();
      break;
    }
    return condition;
  }

 private:
  static std::vector<TnxSqlTableProxy*> Proxies(const FromParts& parts) {
    std::vector<TnxSqlTableProxy*> all;
    for (const TnxSqlTableRef* table : parts.tables) all.push_back(&table->Table());
    for (const FromParts::Outer& outer : parts.outer) {
      for (const TnxSqlTableRef* table : outer.tables) all.push_back(&table->Table());
    }
    return all;
  }
  TnxSqlTableRef* JoinNext(const std::vector<Factors>& terms, size_t least) {
    const auto next = std::ranges::find_if(left_, [&](const TnxSqlTableRef* table) {
      const auto connects = [&](const TnxSqlCondFactor* factor) {
        return named_.By(*factor).size() > 1 && CanTest(*factor, table->Table());
      };
      return static_cast<size_t>(std::ranges::count_if(terms, [&](const Factors& term) {
               return std::ranges::any_of(term, connects);
             })) >= least;
    });
    if (next == left_.end()) return nullptr;
    TnxSqlTableRef* const table = *next;
    Join(*table);
    return table;
  }
  [[nodiscard]] bool CanTest(const TnxSqlCondFactor& factor, const TnxSqlTableProxy& table) const {
    return named_.Names(factor, table) &&
           std::ranges::all_of(named_.By(factor), [&](const TnxSqlTableProxy* one) {
             return one == &table || joined_.contains(one);
           });
  }

  std::vector<TnxSqlTableRef*> left_;
  const std::vector<Factors> terms_;
  const NamedTables named_;
  // Those that can be tested before others. One that may fail must stay behind them. With an OR,
  // all factors are tested again at the end, which would cost too much for a subquery.
  std::vector<Factors> movable_;
  std::unordered_set<const TnxSqlTableProxy*> joined_;
};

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
  auto* const where = static_cast<TnxSqlCondExp*>(select_.where.Get());
  whole_condition_ = Restrict(context, where, parts_.conditions);
  for (FromParts::Outer& outer : parts_.outer)
    outer.condition = Restrict(context, nullptr, outer.on);
  MakeJoinsInner(context);
  SplitCondition(context);
  if (last_condition_ != nullptr && JoinBehindOuterJoins(context)) SplitCondition(context);
}

void SourceRows::RestrictBy(TnxSqlContext& context, std::unique_ptr<Pushdown> from_above) {
  if (from_above->Part() != nullptr)
    condition_ = Restrict(context, condition_, {{from_above->Part(), nullptr}});
  from_above_.push_back(std::move(from_above));
}

TnxSqlCondExp* SourceRows::Restrict(TnxSqlContext& context, TnxSqlCondExp* condition,
                                    const FromParts::Restrictions& by) {
  if (by.empty()) return condition;
  TnxSqlCondExp& both = made_conditions_.Add(
      condition != nullptr ? Clone(*condition) : std::make_unique<TnxSqlCondExp>());
  if (condition == nullptr) {
    both.terms.Add();
  } else {
    ListValues(context, both);
  }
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
    if (!outer.inner && !NeedsRow(*whole_condition_, is_null)) continue;
    parts_.outer[i].inner = true;
    if (outer.condition->terms.Count() > 1) continue;
    // Where "b" can't become an inner join, "a LEFT JOIN b ON … LEFT JOIN c ON c.x = b.x" would
    // combine all rows of "a" and "c" first.
    const auto waits_for = [&](const FromParts::Outer& earlier) {
      return earlier.condition->terms.Count() > 1 &&
             std::ranges::any_of(earlier.tables, [&](const TnxSqlTableRef* table) {
               return outer.condition->DependsOnTable(context, table->Table());
             });
    };
    if (std::any_of(parts_.outer.begin(), parts_.outer.begin() + static_cast<ptrdiff_t>(i),
                    waits_for))
      continue;
    // Nothing tells whether the ON or what is merged already keeps rows away from the other.
    if (outer.condition->MayFail() && whole_condition_->MayFail()) continue;
    if (whole_condition_ == select_.where.Get())
      whole_condition_ = &made_conditions_.Add(Clone(*whole_condition_));
    whole_condition_->RestrictBy(*outer.condition, nullptr);
    parts_.tables.insert(parts_.tables.end(), outer.tables.begin(), outer.tables.end());
    parts_.outer.erase(parts_.outer.begin() + static_cast<ptrdiff_t>(i));
  }
}

// Joins a table behind the outer joins if nothing else connects it with the others. Here all
// teachers would otherwise be combined with all lessons:
//
//   SELECT ... FROM lessons l LEFT JOIN changes c ON c.lesson = l.id
//                             JOIN teachers t ON t.id = COALESCE(c.teacher, l.teacher)
bool SourceRows::JoinBehindOuterJoins(TnxSqlContext& context) {
  if (parts_.tables.size() == 1) return false;
  ConnectedTables tables(context, parts_, *whole_condition_);
  const FromParts::Outer& first = parts_.outer.front();
  for (TnxSqlTableRef* table : parts_.tables) {
    if (first.condition->DependsOnTable(context, table->Table())) tables.Join(*table);
  }
  while (tables.JoinNextByAny() != nullptr) continue;
  if (tables.Left().empty() || tables.Left().size() == parts_.tables.size()) return false;
  // A single table is better joined behind the outer joins even if they don't connect it. Of
  // several, the planner knows the best order.
  const bool is_single = tables.Left().size() == 1;

  std::vector<FromParts::Outer> steps;
  std::vector<std::vector<Factors>> tested;
  const auto add_step = [&](TnxSqlTableRef& table) {
    TnxSqlCondExp& on = made_conditions_.Add(tables.ConditionOf(table));
    steps.push_back({.tables = {&table}, .on = {}, .condition = &on, .inner = true});
    tested.push_back(TermsOf(&on));
  };
  const auto add_connected = [&] {
    while (TnxSqlTableRef* table = tables.JoinNext()) add_step(*table);
  };
  const auto add = [&](TnxSqlTableRef& table) {
    tables.Join(table);
    add_step(table);
    add_connected();
  };
  for (const FromParts::Outer& outer : parts_.outer) {
    for (TnxSqlTableRef* table : parts_.tables) {
      if (std::ranges::count(tables.Left(), table) == 0 ||
          !outer.condition->DependsOnTable(context, table->Table()))
        continue;
      if (!is_single) return false;
      add(*table);
    }
    steps.push_back(outer);
    for (TnxSqlTableRef* table : outer.tables) tables.Join(*table);
    add_connected();
  }
  if (!tables.Left().empty()) {
    if (!is_single) return false;
    add(*tables.Left().front());
  }
  parts_.outer = std::move(steps);
  std::erase_if(parts_.tables, [&](TnxSqlTableRef* table) {
    return std::ranges::any_of(parts_.outer,
                               [&](const auto& step) { return step.tables.front() == table; });
  });
  // A factor that may fail stays behind those that may keep rows away from it.
  if (whole_condition_->MayFail()) return true;
  std::unique_ptr<TnxSqlCondExp> rest =
      PartOf(*whole_condition_, [&](const TnxSqlCondFactor& factor) {
        return std::ranges::none_of(tested,
                                    [&](const auto& terms) { return IsInAll(terms, factor); });
      });
  whole_condition_ = rest != nullptr ? &made_conditions_.Add(std::move(rest)) : nullptr;
  return true;
}

// Divides the condition into what can be tested before the outer joins, and what their rows are
// left to pass:
//
//   SELECT ... FROM a LEFT JOIN b ON b.x = a.x WHERE EXISTS (... a.y ...) AND b.z IS NULL
//
// asks the EXISTS once for each row of "a". A factor that may fail stays behind the factors that
// may keep rows away from it.
void SourceRows::SplitCondition(TnxSqlContext& context) {
  condition_ = whole_condition_;
  last_condition_ = nullptr;
  if (whole_condition_ == nullptr || parts_.outer.empty()) return;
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
  rows_read_ = 0;
  late_views_filled_ = false;
  has_no_row_ = false;
  const bool may_end = ends_early_ && !context.Log().Logging();
  for (TnxSqlTableRef* table : joined_) {
    table->Refresh(context);
    if (may_end && !table->Table().IsSystemTable() && table->Table().IsEmpty()) {
      has_no_row_ = true;
      return;
    }
  }
  for (TnxSqlTableRef* table : outer_joined_) table->Refresh(context);
}

// If one of the joined tables is empty, the queries among the others needn't run:
//
//   SELECT ... FROM large_view v, clubs c WHERE c.teacher = v.teacher
void SourceRows::PlanRefresh(TnxSqlContext& context) {
  joined_ = parts_.tables;
  for (const FromParts::Outer& outer : parts_.outer) {
    for (TnxSqlTableRef* table : outer.tables) {
      if (std::ranges::count(late_views_, table) == 0)
        (outer.inner ? joined_ : outer_joined_).push_back(table);
    }
  }
  std::ranges::stable_partition(
      joined_, [](const TnxSqlTableRef* table) { return table->Query() == nullptr; });
  const auto is_steady = [&](const TnxSqlTableRef* table) {
    return !CallsUnsteadyFunction(context, *table);
  };
  ends_early_ = context.optimize && joined_.size() + outer_joined_.size() > 1 &&
                std::ranges::all_of(joined_, is_steady) &&
                std::ranges::all_of(outer_joined_, is_steady);
}

// Leaves out outer joins that would only repeat the rows before them:
//
//   SELECT DISTINCT t.region FROM towns t LEFT JOIN pupils p ON p.town = t.id
//                                         LEFT JOIN guardians g ON g.town = t.id
void SourceRows::DropUnnamedJoins(TnxSqlContext& context) {
  for (size_t i = parts_.outer.size(); i-- > 0;) {
    if (parts_.outer[i].inner || parts_.outer[i].condition->MayFail()) continue;
    FromParts::Outer outer = std::move(parts_.outer[i]);
    const auto place = parts_.outer.erase(parts_.outer.begin() + static_cast<ptrdiff_t>(i));
    const bool is_named = std::ranges::any_of(
        ColumnsInUse(context),
        [&](const TnxSqlFieldProxy* column) { return HasTable(outer.tables, column); });
    if (is_named) parts_.outer.insert(place, std::move(outer));
  }
}

void SourceRows::MakeBuilder(TnxSqlContext& context) {
  if (!parts_.outer.empty() && context.optimize && IgnoresRepetitions(context, select_))
    DropUnnamedJoins(context);
  TableExpression rows{.kind = TableExpression::Kind::kSelect,
                       .owner = &select_,
                       .tables = {},
                       .condition = condition_,
                       .subquery_operand = select_.IsSubqueryOperand(),
                       .correlated = select_.IsCorrelated(context),
                       .as_stored = parts_.tables.size() == 1 && select_.from->items[0].wrapped &&
                                    ShowsOrderOfReading(select_)};
  for (TnxSqlNode* part :
       std::initializer_list<TnxSqlNode*>{select_.selection.Get(), select_.group_by.Get(),
                                          select_.having.Get(), select_.order_by.Get()}) {
    if (part != nullptr) rows.computed.push_back(part);
  }
  for (TnxSqlTableRef* table : parts_.tables) {
    rows.tables.push_back(&table->Table());
    const bool only_needed = ExpectRows(context, *table, rows.condition);
    if (only_needed && OnlyTable() != nullptr) rows.condition = nullptr;
  }
  for (const FromParts::Outer& outer : parts_.outer) {
    TableExpression::OuterTables& tables = rows.outer_tables.emplace_back();
    tables.on = outer.condition;
    tables.inner = outer.inner;
    for (TnxSqlTableRef* table : outer.tables) {
      tables.tables.push_back(&table->Table());
      ExpectRows(context, *table, outer.condition);
      if (table->Query() != nullptr && context.optimize && !WorksAsLogged(context) &&
          !CallsUnsteadyFunction(context, *table))
        late_views_.push_back(table);
    }
  }
  rows.last_condition = last_condition_;
  if (!late_views_.empty()) {
    rows.fill_outer = [this](TnxSqlContext& running) {
      if (std::exchange(late_views_filled_, true)) return;
      for (TnxSqlTableRef* view : late_views_) view->Refresh(running);
    };
  }
  rows.columns = ColumnsInUse(context);
  PlanRefresh(context);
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
      std::ranges::any_of(from_above_, wants_none) || has_no_row_)
    return {};
  request.one_by_one = one_by_one_;
  const RowsBuilt built = builder_->BuildRows(context, request, sink);
  rows_read_ = built.rows_read;
  return built;
}

}  // namespace nx
