#include "engine/sql/condition/implied_comparisons.h"

#include <algorithm>
#include <map>
#include <memory>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/base/text.h"
#include "engine/dictionary/descriptor/locale_descriptor.h"
#include "engine/sql/condition/comparison.h"
#include "engine/sql/condition/distribution.h"
#include "engine/sql/expression/builtin_functions.h"
#include "engine/sql/expression/cast.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

// What follows grows with the square of the equalities.
constexpr size_t kMostFactors = 256;

// Whether a part of a value may mean something else when it is compared with a second column: a
// call may give another result each time, and most functions with a syntax of their own go with
// columns of one type only.
bool StaysWithItsColumn(const TnxSqlNode& part) {
  if (const auto* name = FastCast<const TnxSqlFieldRef>(&part)) {
    if (name->IsPlainName()) return false;
    const TnxSqlBuiltinFunc* builtin = name->CalledBuiltin();
    return builtin == nullptr || builtin->Is(TnxSqlBuiltinFunc::kVolatile);
  }
  return FastCast<const TnxSqlSimpleFunc>(&part) != nullptr &&
         FastCast<const TnxSqlsfCast>(&part) == nullptr;
}

bool MayBeHandedOn(TnxSqlSimpleExpression& value) {
  const auto stays = [](TnxSqlNode& part) { return StaysWithItsColumn(part); };
  return PlainName(value) != nullptr || !value.AnyNode(stays, /*enter_queries=*/true);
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

  // Lets each column take over what is said of those that equal it; returns the new comparisons, or
  // none if they are too many.
  std::vector<std::unique_ptr<TnxSqlCPSimple>> Derive(size_t most) {
    std::vector<std::unique_ptr<TnxSqlCPSimple>> derived;
    for (size_t column = 0; column < columns_.size(); ++column) {
      std::vector<Link>& links = columns_[column].links;
      for (size_t i = links.size(); i-- > 0;) {
        const Link equality = links[i];
        if (equality.operation != SqlOperator::kEqual || !equality.column ||
            equality.column == column)
          continue;
        for (const Link& link : columns_[*equality.column].links) {
          if (link.column == column || std::ranges::find(links, link) != links.end() ||
              (link.column && Says(*link.column, {Mirrored(link.operation), column, nullptr})))
            continue;
          if (derived.size() == most) return {};
          if (link.value != nullptr && !link.column && !CountCopy(*link.value)) continue;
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
    TnxSqlSimpleExpression* value;
  };
  struct Column {
    const TnxSqlFieldRef* name;
    std::vector<Link> links;
  };

  [[nodiscard]] bool Says(size_t column, const Link& link) const {
    const std::vector<Link>& links = columns_[column].links;
    return std::ranges::find(links, link) != links.end();
  }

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
    std::vector<size_t>& of_table = by_table_[name->table.Text()];
    for (const size_t column : of_table)
      if (columns_[column].name->name == name->name) return column;
    of_table.push_back(columns_.size());
    columns_.push_back({name, {}});
    return of_table.back();
  }

  [[nodiscard]] std::unique_ptr<TnxSqlSimpleExpression> NameOf(size_t column) const {
    return ColumnExpression(columns_[column].name->table.Text(),
                            columns_[column].name->name.Text());
  }

  std::vector<Column> columns_;
  std::map<std::string_view, std::vector<size_t>, LessIgnoringAsciiCase> by_table_;
};

// Whether two values that are equal compare alike with every third one.
bool CompareAlike(TnxSqlContext& context, TnxSqlSimpleExpression& a, TnxSqlSimpleExpression& b) {
  const TnxFieldType type = a.GetType(context);
  const TnxFieldType other = b.GetType(context);
  if (IsFloatFieldType(type) || IsFloatFieldType(other)) return false;
  if (IsNumericFieldType(type)) return IsNumericFieldType(other);
  if (!IsCharacterFieldType(type) || !IsCharacterFieldType(other)) return type == other;
  const TnxLocaleDescriptor* locale = a.GetLocale(context);
  const TnxLocaleDescriptor* second = b.GetLocale(context);
  return IsPadded(context, a) == IsPadded(context, b) &&
         (locale && second ? locale->IsEqual(*second) : locale == second);
}

}  // namespace

bool AddImpliedComparisons(TnxSqlCondTerm& term) {
  const size_t count = term.factors.Count();
  if (count < 2 || count >= kMostFactors) return false;
  auto derived = ComparedColumns(term).Derive(kMostFactors - count);
  for (auto& comparison : derived)
    term.factors.Add(TnxSqlCondFactor::Of(std::move(comparison))).implied = true;
  return !derived.empty();
}

// "a.x = b.y AND b.y < 5" implies a.x < 5 only if a.x and b.y compare alike. The column that gained
// a comparison stands on its left. So the comparison goes if that column is in an equality of two
// columns that don't compare alike.
void DropUnsoundImplications(TnxSqlContext& context, TnxSqlCondTerm& term) {
  if (std::ranges::none_of(term.factors, [](const auto& factor) { return factor->implied; }))
    return;
  std::vector<const TnxSqlFieldProxy*> doubtful;
  for (const auto& factor : term.factors) {
    const TnxSqlCPSimple* equality = factor->Comparison();
    if (equality == nullptr || equality->operation != SqlOperator::kEqual) continue;
    const TnxSqlFieldProxy* left = equality->left->GetFieldProxy(context);
    const TnxSqlFieldProxy* right = equality->right->GetFieldProxy(context);
    if (left && right && !CompareAlike(context, *equality->left, *equality->right))
      doubtful.insert(doubtful.end(), {left, right});
  }
  term.factors.RemoveIf([&](const TnxSqlCondFactor& factor) {
    return factor.implied &&
           std::ranges::count(doubtful, factor.Comparison()->left->GetFieldProxy(context)) != 0;
  });
}

void DropImpliedComparisons(TnxSqlNode& tree) {
  tree.ForEach<TnxSqlCondTerm>([](TnxSqlCondTerm& term) {
    term.factors.RemoveIf([](const TnxSqlCondFactor& factor) { return factor.implied; });
  });
}

}  // namespace nx
