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

// What one scan tells about a table and no index does, kept in scratch memory for the many searches
// of a run. Each object is for one table, which is not being scanned when it is called.

// Numbers that are found by a hash. They go when the run ends or ChangeWatch says so.
class Survey {
 public:
  // Whether there are numbers that still hold.
  [[nodiscard]] bool IsCurrent(const TnxSqlContext& context, const TnxSqlTableProxy& table);
  // In place of the old ones. When `fill` throws there are none.
  void Make(TnxSqlContext& context, const TnxSqlTableProxy& table,
            FunctionRef<void(ScratchHashTable&)> fill);
  // Only while they are current.
  [[nodiscard]] std::optional<uint64_t> Find(uint64_t hash) const;

 private:
  ChangeWatch watch_;
  bool current_ = false;
  std::weak_ptr<ScratchHashTable> numbers_;  // the context has them until the run ends
};

// The order in which a table's rows are stored. Within a block it is that of their reference
// numbers, but a file that uses freed blocks again chains them in any order.
class StoredOrder {
 public:
  // Whether it has turned out to be that of the reference numbers throughout.
  [[nodiscard]] bool IsKnownToAscend(const TnxSqlContext& context, const TnxSqlTableProxy& table) {
    return ranks_.IsCurrent(context, table) && ascends_;
  }
  // Scans the table unless the order is known, and leaves it without an index then.
  void Learn(TnxSqlContext& context, TnxSqlTableProxy& table);
  // Learns the order only for rows of several blocks.
  void Sort(TnxSqlContext& context, TnxSqlTableProxy& table, std::span<RefNr> refs);

 private:
  Survey ranks_;  // by the numbers of the blocks
  bool ascends_ = false;
};

// Finds the key for a text that a column can't hold. By a locale it may still equal one that the
// column has, as "e" with a combining accent equals "é".
class EquivalentTexts {
 public:
  // What the bounds give, which are always the same ones; but for such a text its key among the
  // rows of the active index, or nothing. May take the table's range away.
  KeyInterval Evaluate(TnxSqlContext& context, KeyBounds& bounds);

 private:
  // The column's own spelling of the text; null when it has none, and empty when that isn't known.
  Variant Find(TnxSqlContext& context, const TnxSqlFieldProxy& column,
               const TnxLocaleDescriptor* locale, const Variant& text);

  Survey refs_;          // of a row for each text
  uint32_t misses_ = 0;  // calls that have gone without the survey since it was last made
};

}  // namespace nx
