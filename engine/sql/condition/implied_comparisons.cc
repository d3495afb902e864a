#include <algorithm>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "engine/sql/condition/comparison.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/expression/builtin_functions.h"
#include "engine/sql/expression/cast.h"

namespace nx {
namespace {

// Whether a part of a value may mean something else when it is compared with a second column:
// blanks at the end count for some columns only, a call may give another result each time, and most
// functions with a syntax of their own go with columns of one type only.
bool StaysWithItsColumn(const TnxSqlNode& part) {
  if (const auto* literal = dynamic_cast<const CharacterLiteral*>(&part))
    return literal->text.Text().ends_with(' ');
  if (const auto* name = dynamic_cast<const TnxSqlFieldRef*>(&part)) {
    if (name->IsPlainName()) return false;
    const TnxSqlBuiltinFunc* builtin = FindBuiltinFunction(name->name.Text());
    return builtin == nullptr || builtin->Is(TnxSqlBuiltinFunc::kVolatile);
  }
  return dynamic_cast<const TnxSqlSimpleFunc*>(&part) != nullptr &&
         dynamic_cast<const TnxSqlsfCast*>(&part) == nullptr;
}

bool MayBeHandedOn(TnxSqlSimpleExpression& value) {
  bool may = true;
  value.ForEachNode([&](TnxSqlNode& part) { may = may && !StaysWithItsColumn(part); },
                    /*enter_queries=*/true);
  return may;
}

// The columns that a term compares, and with what.
class ComparedColumns {
 public:
  explicit ComparedColumns(const TnxSqlCondTerm& term) {
    for (const auto& factor : term.factors) {
      const TnxSqlCPSimple* comparison = factor->Comparison();
      if (comparison != nullptr && comparison->operation <= SqlOperator::kGreaterEqual)
        Add(*comparison);
    }
  }

  // Lets each column take over what is said of those that equal it; returns the new comparisons.
  std::vector<std::unique_ptr<TnxSqlCPSimple>> Derive() {
    std::vector<std::unique_ptr<TnxSqlCPSimple>> derived;
    for (size_t column = 0; column < columns_.size(); ++column) {
      std::vector<Link>& links = columns_[column].links;
      for (size_t i = links.size(); i-- > 0;) {
        const Link equality = links[i];
        if (equality.operation != SqlOperator::kEqual || !equality.column ||
            equality.column == column)
          continue;
        for (const Link& link : columns_[*equality.column].links) {
          if (link.column == column || std::ranges::find(links, link) != links.end()) continue;
          links.push_back(link);
          derived.push_back(
              TnxSqlCPSimple::Of(NameOf(column), link.operation,
                                 link.column ? NameOf(*link.column) : Clone(*link.value)));
        }
      }
    }
    return derived;
  }

 private:
  // "operation column" or "operation value"
  struct Link {
    bool operator==(const Link& other) const {
      return operation == other.operation && column == other.column &&
             (column || value->Equals(*other.value));
    }

    SqlOperator operation;
    std::optional<size_t> column;
    const TnxSqlSimpleExpression* value;
  };
  struct Column {
    const TnxSqlFieldRef* name;
    std::vector<Link> links;
  };

  void Add(const TnxSqlCPSimple& comparison) {
    if (!MayBeHandedOn(*comparison.left) || !MayBeHandedOn(*comparison.right)) return;
    const std::optional<size_t> left = Find(*comparison.left);
    const std::optional<size_t> right = Find(*comparison.right);
    if (left) columns_[*left].links.push_back({comparison.operation, right, &*comparison.right});
    if (right)
      columns_[*right].links.push_back({Mirrored(comparison.operation), left, &*comparison.left});
  }

  // Nothing for all but a column with its table's name.
  std::optional<size_t> Find(TnxSqlSimpleExpression& expression) {
    const TnxSqlFieldRef* name = PlainName(expression);
    if (name == nullptr || name->table.Empty()) return std::nullopt;
    for (size_t i = 0; i < columns_.size(); ++i) {
      if (columns_[i].name->table == name->table && columns_[i].name->name == name->name) return i;
    }
    columns_.push_back({name, {}});
    return columns_.size() - 1;
  }

  [[nodiscard]] std::unique_ptr<TnxSqlSimpleExpression> NameOf(size_t column) const {
    return ColumnExpression(columns_[column].name->table.Text(),
                            columns_[column].name->name.Text());
  }

  std::vector<Column> columns_;
};

}  // namespace

bool AddImpliedComparisons(TnxSqlCondTerm& term) {
  if (term.factors.Count() < 2) return false;
  std::vector<std::unique_ptr<TnxSqlCPSimple>> derived = ComparedColumns(term).Derive();
  for (auto& comparison : derived) term.factors.Add(TnxSqlCondFactor::Of(std::move(comparison)));
  return !derived.empty();
}

}  // namespace nx
