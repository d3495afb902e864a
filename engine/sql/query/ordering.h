#pragma once

#include <memory>
#include <span>
#include <vector>

#include "engine/dictionary/descriptor/locale_descriptor.h"
#include "engine/sql/plan/access/row_request.h"
#include "engine/sql/query/result_columns.h"
#include "engine/storage/rows/row_order.h"

namespace nx {

// An ORDER BY: it asks the row builder for an order, and sorts the result if necessary.
class Ordering {
 public:
  // For a SELECT, which may have no ORDER BY, or one that orders a set operation (see
  // SetQuery::EndingIn).
  //
  // Finds the column of each item. A column that isn't selected is added as a hidden one, unless
  // the rows are distinct or groups.
  Ordering(TnxSqlContext& context, TnxSqlSELECT& select, ResultColumns& columns, bool grouped);
  // For a set operation. All items must be columns of its result.
  Ordering(TnxSqlContext& context, const TnxSqlOrderList& items, TnxSqlTableProxy& result);
  // Called before the first sort. Throws if an item is a BLOB.
  void UseResult(TnxSqlTableProxy& result);

  [[nodiscard]] bool Empty() const { return keys_.empty(); }
  [[nodiscard]] std::span<const OrderKey> Keys() const { return keys_; }
  // One for each item, also for those that the WHERE fixes.
  [[nodiscard]] std::span<const OrderKey> WrittenKeys() const {
    return written_.empty() ? keys_ : written_;
  }
  [[nodiscard]] const RowOrder& Order() const { return order_; }
  // The order by the first items alone.
  [[nodiscard]] RowOrder OrderByFirst(size_t items) const;
  // DISTINCT orders rows that are equal in all items by the selected columns.
  [[nodiscard]] RowOrder OrderOfDistinctRows() const;
  // True if an item has NO NULLS or NULLS ONLY.
  [[nodiscard]] bool DropsRows() const { return drops_rows_; }

  // Drops the rows that NO NULLS or NULLS ONLY excludes, and sorts. Equal rows stay as they came.
  void Sort() const;

 private:
  void Add(TnxSqlContext& context, const OrderOptions& options, size_t number,
           const ColumnSource& source, const TnxSqlFieldProxy* table_column);
  const TnxLocaleDescriptor* LocaleOf(TnxSqlContext& context, const SqlCollation& collation,
                                      const ColumnSource& source);
  const TnxLocaleDescriptor* Keep(const LocaleDef& locale);
  void FollowIndex();
  void DropFixed(TnxSqlContext& context, const TnxSqlSELECT& select);

  std::vector<OrderKey> keys_;
  std::vector<OrderKey> written_;        // empty if keys_ has them all
  std::vector<RowOrder::Field> fields_;  // of the result, one for each key
  std::vector<std::unique_ptr<TnxLocaleDescriptor>> locales_;
  const TnxLocaleDescriptor* databases_ = nullptr;  // for text that has none of its own
  bool drops_rows_ = false;
  TnxSqlTableProxy* result_ = nullptr;
  RowOrder order_;
};

}  // namespace nx
