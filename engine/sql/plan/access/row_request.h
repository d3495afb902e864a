#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "engine/base/function_ref.h"
#include "engine/dictionary/descriptor/index_descriptor.h"
#include "engine/sql/tree/row_batch.h"

namespace nx {

class TnxSqlCondExp;
class TnxSqlContext;
class TnxSqlFieldProxy;
class TnxSqlNode;
class TnxSqlTableProxy;

// What statements tell a row builder, and what they get from it.

// Left and right are the first and the second of two tables.
enum class JoinType : uint8_t { kInner, kLeftOuter, kRightOuter, kFullOuter };

// Where rows come from. All that it points to outlives the builder and stays bound.
struct TableExpression {
  enum class Kind : uint8_t {
    kChange,  // of UPDATE or DELETE
    kSelect,  // a FROM list and its WHERE
    kJoin,    // the two sides of a JOIN; with ON or without a condition
    kUsingJoin,
    kNaturalJoin,
  };

  Kind kind = Kind::kChange;
  const TnxSqlNode* owner = nullptr;      // the SELECT or JOIN, whose text the log shows
  std::vector<TnxSqlTableProxy*> tables;  // at least one, as they were written; none twice
  TnxSqlCondExp* condition = nullptr;     // may be null; CONTAINS only with one table
  JoinType join_type = JoinType::kInner;
  // What the sink evaluates for the rows or for groups of them, such as the selection of a SELECT.
  std::vector<TnxSqlNode*> computed = {};
  // The query is part of an expression, as in "x = (SELECT ...)" or "EXISTS (SELECT ...)". Only its
  // first run is logged, and it gets neither a hash join nor a merge join.
  bool subquery_operand = false;
  // The query names columns of a query around it, and so runs again for each row of that one.
  bool correlated = false;
  // The rows must come in the order in which they are stored, whatever index finds them. Only with
  // one table and one term.
  bool as_stored = false;
  // If given, no other columns of the tables are read, neither by the condition nor by a sink.
  std::optional<std::vector<const TnxSqlFieldProxy*>> columns = std::nullopt;

  // One "LEFT JOIN (tables) ON condition". If there are several tables, the condition also joins
  // them with each other, and has one term.
  struct OuterTables {
    std::vector<TnxSqlTableProxy*> tables;
    TnxSqlCondExp* on;
    bool inner = false;  // an inner JOIN, which needs columns of those before it
  };
  // These are joined one after the other to the combinations of `tables`. Then `condition` names
  // only `tables`, and the result must pass `last_condition`, which may be null.
  std::vector<OuterTables> outer_tables = {};
  TnxSqlCondExp* last_condition = nullptr;
  // If given, views among `outer_tables` have their rows only after this call. The builder makes it
  // when the first row comes to them, which may be never.
  std::function<void(TnxSqlContext&)> fill_outer = nullptr;

  // For a join, and optional: the WHERE that its rows will have to pass later, maybe after further
  // joins. Rows that are certain to fail there may be left out.
  TnxSqlCondExp* later_condition = nullptr;
  // For a column that `later_condition` names: the column of one of the two tables from which its
  // values come unchanged, or null.
  std::function<TnxSqlFieldProxy*(const TnxSqlFieldProxy&)> source_of = nullptr;
};

// One item of an ORDER BY.
struct OrderKey {
  const TnxSqlFieldProxy* column = nullptr;  // of one of the tables; null for an expression
  bool ascending = true;
  TnxNullBehaviour null_behaviour = TnxNullBehaviour::nbTop;
  bool ignore_case = false;
  const TnxLocaleDescriptor* locale = nullptr;  // by which the caller would sort the texts

  friend bool operator==(const OrderKey&, const OrderKey&) = default;
};

// What is wanted of one run.
struct RowRequest {
  // The builder reads an index in this order if one fits. Otherwise the caller must sort.
  std::span<const OrderKey> order = {};
  // The first `skip` rows are passed over, and then `limit` rows are taken at most. If there is an
  // order, both apply only when the rows come in it.
  uint64_t skip = 0;
  std::optional<uint64_t> limit = std::nullopt;
  // For DISTINCT: rows may repeat, but count only once for the limit. Needs `sorted_keys`.
  bool only_different = false;
  // If given, the rows may come in the order of the first keys only. Then the builder writes here
  // by how many, before the first row comes. The sink says when it has enough, and the caller
  // sorts.
  size_t* sorted_keys = nullptr;
  // Apart from `order`, the result doesn't depend on the order of the rows.
  bool any_order = false;
  // The sink calls stored functions, which may change tables. So it gets each row alone, before the
  // next one is tested.
  bool one_by_one = false;
  // Beside these rows, only subqueries and stored functions of the SELECT read any tables.
  bool only_read = false;
};

// Takes at least one row of a batch; returns false when it has enough. Tables that aren't in the
// batch stand on their rows. The side of an outer join that has no partner has its null record. The
// records are valid until the sink returns. It may read with any table proxy except those of the
// builder.
using RowSink = FunctionRef<bool(const RowBatch& batch, RowSet rows)>;

struct RowsBuilt {
  uint64_t rows_read = 0;
  uint64_t rows_taken = 0;  // by the sink
  // True if no order was asked for, or the rows came in it. If false, skip and limit weren't
  // applied.
  bool in_order = true;
  // Reading in the order of an index took too long. The caller drops the rows and asks again.
  bool gave_up = false;
};

}  // namespace nx
