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

// Facts about a table that one scan has gathered, because no index tells them. They are kept in
// scratch memory for the many searches of a run. Each object is for one table. Don't call it while
// that is being scanned.

// Numbers that are found by a hash. They are dropped when the run ends, or when ChangeWatch notices
// a change.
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
  // Returns what the bounds return. But for a text that the column can't hold, it looks for the key
  // of an equal text in the rows of the active index; there may be none. Always call it with the
  // same bounds. May take the table's range away.
  KeyInterval Evaluate(TnxSqlContext& context, KeyBounds& bounds);

 private:
  // The column's own spelling of the text. Null when the column has none, empty when that isn't
  // known.
  Variant Find(TnxSqlContext& context, const TnxSqlFieldProxy& column,
               const TnxLocaleDescriptor* locale, const Variant& text);

  Survey refs_;          // of a row for each text
  uint32_t misses_ = 0;  // calls without a valid survey since the last one was made
};

}  // namespace nx
