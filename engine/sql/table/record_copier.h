#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "engine/sql/tree/row_batch.h"

namespace nx {

class TnxSqlFieldProxy;
class TnxSqlTableProxy;

// kLink: where a table's rows are copied into a result, the result gets links to the BLOBs instead
// of copies.
enum class BlobCopy : uint8_t { kLink, kByValue };

// Copies columns of any tables into the rows of one table.
//
// It chooses the cheapest way for each pair of columns once. Columns that are stored alike are
// copied as bytes, together with their neighbours. Others go through a field mapper or, where there
// is none, through their value. Throws for a value that doesn't fit. The proxies must outlive the
// copier, which notices when they get other cursors.
class TnxSqlRecordCopier {
 public:
  explicit TnxSqlRecordCopier(BlobCopy blobs = BlobCopy::kLink);
  ~TnxSqlRecordCopier();
  TnxSqlRecordCopier(TnxSqlRecordCopier&&) noexcept;
  TnxSqlRecordCopier& operator=(TnxSqlRecordCopier&&) noexcept;

  void AddField(const TnxSqlFieldProxy& source, const TnxSqlFieldProxy& target);

  // Copies into consecutive records of the target, one for each row, such as its NewRows. Tables
  // that aren't in the batch are read on their current rows.
  void CopyRows(const RowBatch& batch, RowSet rows, std::byte* to);
  // Copies into new rows and inserts them. Needs at least one pair of columns.
  void InsertRows(const RowBatch& batch, RowSet rows);

 private:
  struct Plan;
  std::unique_ptr<Plan> plan_;
};

}  // namespace nx
