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
  // Of a subquery that is an operand: only its first run is logged and may add indices, and it gets
  // neither a hash join nor a merge join.
  bool subquery_operand = false;
  // It names columns of a query around it, and so runs again for each of that one's rows.
  bool correlated = false;
  // Of one table and one term: whatever index finds the rows, they come as they are stored.
  bool as_stored = false;
  // Optional: no other columns of the tables are read, by the condition or by any sink.
  std::optional<std::vector<const TnxSqlFieldProxy*>> columns = std::nullopt;

  // LEFT JOIN table ON condition
  struct OuterTable {
    TnxSqlTableProxy* table;
    TnxSqlCondExp* on;
  };
  // Joined one after the other to the combinations of `tables`, which are all that `condition`
  // names then. What comes of that must pass the last condition; it may be null.
  std::vector<OuterTable> outer_tables = {};
  TnxSqlCondExp* last_condition = nullptr;

  // Of a join, and optional: the WHERE that its rows will have to pass, also through further joins.
  // Rows that are bound to fail there may be left out.
  TnxSqlCondExp* later_condition = nullptr;
  // For a column that `later_condition` names: the column of one of the two tables whose unchanged
  // copy it is, or null.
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
  // The builder reads an index in this order where one fits; else the caller must sort.
  std::span<const OrderKey> order = {};
  // So many rows are passed over, and at most so many taken then. With an order, both count only
  // when the rows come in it.
  uint64_t skip = 0;
  std::optional<uint64_t> limit = std::nullopt;
  // Beyond `order`, what the sink makes of the rows doesn't depend on how they follow each other.
  bool any_order = false;
  // The sink calls stored functions: each row comes alone, before the next one is tested, and the
  // sink may change tables.
  bool one_by_one = false;
};

// Takes rows of a batch, at least one; false means "enough". The tables that aren't in the batch
// stand on their rows, and the side of an outer join that has no partner has its null record. The
// records last until it returns. It may read any proxy but the builder's own.
using RowSink = FunctionRef<bool(const RowBatch& batch, RowSet rows)>;

struct RowsBuilt {
  uint64_t rows_read = 0;
  uint64_t rows_taken = 0;  // by the sink
  // No order was asked for, or the rows came in it. If not, skip and limit weren't applied either.
  bool in_order = true;
  // The rows were of no use: the caller forgets them and asks once more in the same run.
  bool gave_up = false;
};

}  // namespace nx
