#include "engine/sql/query/wanted_partners.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>
#include <utility>
#include <vector>

#include "engine/sql/condition/comparison.h"
#include "engine/sql/expression/factors.h"
#include "engine/sql/plan/access/join_key.h"
#include "engine/sql/plan/access/row_filter.h"
#include "engine/sql/query/few_rows.h"
#include "engine/sql/query/subqueries.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

using Items = std::vector<const TnxSqlTableRef*>;

// Finds tables of a SELECT that are joined with each other, from a given one to one of which an
// index finds few rows.
class SearchedTables {
 public:
  SearchedTables(TnxSqlContext& context, const SourceRows& sources, const TnxSqlCondFactor& reader)
      : context_(context), sources_(sources), reader_(reader) {}

  // Empty if there are none.
  [[nodiscard]] Items From(const TnxSqlTableProxy& table) {
    Items path;
    return Extend(path, table) ? path : Items();
  }
  // The factors that name nothing but these tables, and restrict their rows.
  [[nodiscard]] Factors About(const Items& items) const;

 private:
  bool Extend(Items& path, const TnxSqlTableProxy& table);
  // The factors of the WHERE, and of the ON of each item that comes from a LEFT JOIN.
  [[nodiscard]] Factors FactorsFor(const Items& items) const;
  [[nodiscard]] const TnxSqlTableRef* ItemOf(const TnxSqlTableProxy& table) const;
  [[nodiscard]] bool IsAbout(TnxSqlCondFactor& factor, const Items& items) const;

  TnxSqlContext& context_;
  const SourceRows& sources_;
  const TnxSqlCondFactor& reader_;
  std::vector<const TnxSqlTableProxy*> seen_;
};

bool SearchedTables::Extend(Items& path, const TnxSqlTableProxy& table) {
  const TnxSqlTableRef* item = ItemOf(table);
  if (item == nullptr || std::ranges::count(seen_, &table) > 0) return false;
  seen_.push_back(&table);
  path.push_back(item);
  const Factors own = About({item});
  if (std::ranges::any_of(own, [&](auto* one) { return FindsByIndex(context_, *one, table); }))
    return true;
  for (TnxSqlCondFactor* factor : FactorsFor({item})) {
    const auto relation = GetJoinRelation(context_, *factor, table);
    if (relation && !GetIndexNamesForColumn(*relation->own, {}).empty() &&
        Extend(path, relation->other->Table()))
      return true;
  }
  path.pop_back();
  return false;
}

// The item of the SELECT that is the table itself, if its name means the same in the reader.
const TnxSqlTableRef* SearchedTables::ItemOf(const TnxSqlTableProxy& table) const {
  Items items(sources_.Tables().begin(), sources_.Tables().end());
  for (const FromParts::Outer& outer : sources_.OuterJoins())
    items.insert(items.end(), outer.tables.begin(), outer.tables.end());
  const auto found = std::ranges::find(
      items, &table, [](const auto* item) { return &std::as_const(item->Table()); });
  if (found == items.end() || (*found)->table.Empty() || (*found)->Query() != nullptr)
    return nullptr;
  const TnxSqlDatabaseProxy& home = DatabaseFor(context_, reader_, (*found)->database.Text());
  return &home == &(*found)->FindDatabase(context_) ? *found : nullptr;
}

Factors SearchedTables::FactorsFor(const Items& items) const {
  Factors factors;
  const auto add = [&](const TnxSqlCondExp* condition) {
    if (condition == nullptr || condition->terms.Count() > 1) return;
    for (const auto& factor : condition->terms[0].factors) {
      if (!factor->MayFail()) factors.push_back(&*factor);
    }
  };
  add(sources_.Condition());
  for (const FromParts::Outer& outer : sources_.OuterJoins()) {
    if (std::ranges::find_first_of(items, outer.tables) != items.end()) add(outer.condition);
  }
  return factors;
}

Factors SearchedTables::About(const Items& items) const {
  Factors factors = FactorsFor(items);
  std::erase_if(factors, [&](TnxSqlCondFactor* factor) { return !IsAbout(*factor, items); });
  return factors;
}

bool SearchedTables::IsAbout(TnxSqlCondFactor& factor, const Items& items) const {
  bool about = !HoldsQuery(factor);
  bool names_column = false;
  const auto test = [&](TnxSqlFieldRef& name) {
    if (!about) return;
    const TnxSqlFieldProxy* column = name.Column(context_);
    names_column |= column != nullptr;
    about = column == nullptr ? name.IsRowIndependent(context_, /*columns=*/true)
                              : std::ranges::any_of(items, [&](const TnxSqlTableRef* item) {
                                  return &item->Table() == &column->Table();
                                });
  };
  factor.ForEach<TnxSqlFieldRef>(test);
  return about && names_column;
}

std::string NameOf(size_t item) { return fmt::format("wanted_{}", item + 1); }

// A copy of the factor for a query in which the items have new names.
std::unique_ptr<TnxSqlCondFactor> CopyFor(TnxSqlContext& context, TnxSqlCondFactor& factor,
                                          const Items& items) {
  std::vector<const TnxSqlFieldProxy*> columns;
  factor.ForEach<TnxSqlFieldRef>(
      [&](TnxSqlFieldRef& name) { columns.push_back(name.Column(context)); });
  std::unique_ptr<TnxSqlCondFactor> copy = Clone(factor);
  copy->scope = nullptr;
  copy->ForEach<TnxSqlFieldRef>([&, next = columns.begin()](TnxSqlFieldRef& name) mutable {
    const TnxSqlFieldProxy* column = *next++;
    if (column == nullptr) return;
    const auto item = std::ranges::find(
        items, &column->Table(), [](const auto* one) { return &std::as_const(one->Table()); });
    name.RenameColumn(NameOf(static_cast<size_t>(item - items.begin())), column->GetName());
  });
  return copy;
}

// SELECT column FROM items WHERE factors. The column is one of the first item.
std::unique_ptr<TnxSqlSELECT> SelectColumn(TnxSqlContext& context, const TnxSqlFieldProxy& column,
                                           const Items& items, const Factors& factors) {
  std::unique_ptr<TnxSqlSELECT> select;
  for (size_t i = 0; i < items.size(); ++i) {
    auto table = std::make_unique<TnxSqlTableRef>();
    table->table = items[i]->table;
    table->database = items[i]->database;
    table->alias.Set(NameOf(i));
    if (select == nullptr) {
      select = SelectAllFrom(std::move(table));
    } else {
      select->from->items.Add(std::move(table));
    }
  }
  select->selection->items[0].expression = ColumnExpression(NameOf(0), column.GetName());
  select->where = std::make_unique<TnxSqlCondExp>();
  TnxSqlCondTerm& term = select->where->terms.Add();
  for (TnxSqlCondFactor* factor : factors) term.factors.Add(CopyFor(context, *factor, items));
  return select;
}

}  // namespace

std::unique_ptr<TnxSqlCondExp> FindWantedPartners(TnxSqlContext& context,
                                                  const TnxSqlSELECT& select,
                                                  const TnxSqlTableRef& view,
                                                  const TnxSqlCondExp& joining) {
  if (joining.terms.Count() > 1) return nullptr;
  for (const auto& factor : joining.terms[0].factors) {
    const auto relation = GetJoinRelation(context, *factor, view.Table());
    if (!relation || !relation->IsIntegral()) continue;
    for (const TnxSqlSELECT* around = &select; around != nullptr;
         around = around->FindParentOfType<TnxSqlSELECT>()) {
      SearchedTables tables(context, around->Sources(), *factor);
      const Items items = tables.From(relation->other->Table());
      if (items.empty()) continue;
      const TnxSqlCPSimple& equality = *factor->Comparison();
      const bool view_first = equality.left->GetFieldProxy(context) == relation->own;
      auto values = std::make_unique<TnxSqlInSub>();
      values->select = SelectColumn(context, *relation->other, items, tables.About(items));
      auto in = std::make_unique<TnxSqlCPIn>();
      in->tested = Clone(view_first ? *equality.left : *equality.right);
      in->operand = std::move(values);
      std::unique_ptr<TnxSqlCondExp> wanted = TnxSqlCondExp::Of(std::move(in));
      wanted->terms[0].factors[0].scope = factor->scope;
      return wanted;
    }
  }
  return nullptr;
}

}  // namespace nx
