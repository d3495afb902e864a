#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "engine/sql/tree/row_batch.h"

namespace nx {

class TnxSqlFieldProxy;
class TnxSqlTableProxy;

// kLink: a result gets links to the BLOBs of stored tables in its database, instead of copies.
enum class BlobCopy : uint8_t { kLink, kByValue };

// Copies columns of any tables into the rows of one.
//
// For each pair it chooses the cheapest way once: columns that are stored alike move as bytes,
// neighbours together; others go through a field mapper or, where there is none, through their
// value. A value that doesn't fit throws. The proxies outlive the copier, which notices when they
// take over other cursors.
class TnxSqlRecordCopier {
 public:
  explicit TnxSqlRecordCopier(BlobCopy blobs = BlobCopy::kLink);
  ~TnxSqlRecordCopier();
  TnxSqlRecordCopier(TnxSqlRecordCopier&&) noexcept;
  TnxSqlRecordCopier& operator=(TnxSqlRecordCopier&&) noexcept;

  void AddField(const TnxSqlFieldProxy& source, const TnxSqlFieldProxy& target);

  // Into as many records of the target, one behind the other, such as its NewRows. Tables that
  // aren't in the batch give their current rows.
  void CopyRows(const RowBatch& batch, RowSet rows, std::byte* to);
  // Copies into new rows and inserts them. The copier has at least one pair.
  void InsertRows(const RowBatch& batch, RowSet rows);

 private:
  struct Plan;
  std::unique_ptr<Plan> plan_;
};

}  // namespace nx
