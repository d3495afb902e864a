#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "engine/base/function_ref.h"
#include "engine/sql/plan/access/change_watch.h"
#include "engine/sql/plan/access/key_bounds.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {

class ScratchHashTable;

// These classes scan a table once and remember what no index tells, for the many searches of one
// run. Each object is for one table, and mustn't be called while that table is being scanned.

// The memory of a scan: a hash table with one number for each hash. It is dropped when the run
// ends, or when ChangeWatch notices a change of the table.
class Survey {
 public:
  // True if there are numbers and they are still valid.
  [[nodiscard]] bool IsCurrent(const TnxSqlContext& context, const TnxSqlTableProxy& table);
  // Replaces the numbers. When `fill` throws, there are none.
  void Make(TnxSqlContext& context, const TnxSqlTableProxy& table,
            FunctionRef<void(ScratchHashTable&)> fill);
  // Only after IsCurrent has returned true.
  [[nodiscard]] std::optional<uint64_t> Find(uint64_t hash) const;

 private:
  ChangeWatch watch_;
  bool current_ = false;
  std::weak_ptr<ScratchHashTable> numbers_;  // the context has them until the run ends
};

// The order in which a table's rows are stored. Within a block it is that of the reference numbers.
// But the blocks of a file can be chained in any order, once freed ones are used again.
class StoredOrder {
 public:
  // True if a scan has shown that the rows are stored in the order of their reference numbers.
  [[nodiscard]] bool IsKnownToAscend(const TnxSqlContext& context, const TnxSqlTableProxy& table) {
    return ranks_.IsCurrent(context, table) && ascends_;
  }
  // Scans the table if the order isn't known yet. Leaves it without an index then.
  void Learn(TnxSqlContext& context, TnxSqlTableProxy& table);
  // Sorts the rows as they are stored. Scans the table only if they are in several blocks.
  void Sort(TnxSqlContext& context, TnxSqlTableProxy& table, std::span<RefNr> refs);

 private:
  Survey ranks_;  // by the numbers of the blocks
  bool ascends_ = false;
};

// Finds the key for a text that a column can't hold. By a locale, such a text may still equal one
// that the column has: "e" with a combining accent equals "é".
class EquivalentTexts {
 public:
  // Returns the keys of the bounds for the present value of their argument. If the column can't
  // hold that text, the interval has the equal text that the column does hold, and stays open as
  // long as none is known. May scan the table, which then has no range any more. Needs the same
  // bounds in each call.
  AcceptedKeys Evaluate(TnxSqlContext& context, KeyBounds& bounds);

 private:
  // The column's own spelling of the text. Null when the column has none, empty when that isn't
  // known.
  Variant Find(TnxSqlContext& context, const TnxSqlFieldProxy& column,
               const TnxLocaleDescriptor* locale, const Variant& text);

  Survey refs_;          // by the hash of each text in the column: a row that has the text
  uint32_t misses_ = 0;  // calls without a valid survey since the last one was made
};

}  // namespace nx
