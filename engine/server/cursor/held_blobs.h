#pragma once

#include <map>
#include <memory>
#include <optional>

#include "engine/server/cursor/result_rows.h"
#include "engine/server/table/held_level.h"

namespace nx {

class TnxServerTableCursor;

// Keeps the BLOBs of a record that a query works on. The query may call a function before it uses
// them, and a new BLOB may get the number of one that the function deletes:
//
//   INSERT INTO left_school SELECT id, note FROM pupils WHERE take_out(id)
//
// While it exists, the cursor reads these BLOBs as they were when it was made. Only those are
// copied that somebody is about to change.
class HeldBlobs final : public BlobWatcher {
 public:
  // The cursor has read the record from a table that only its own transaction can change, and holds
  // no other record. Until this ends, nobody can end the transaction.
  HeldBlobs(TnxServerTableCursor& cursor, const std::byte* record);
  ~HeldBlobs();
  HeldBlobs(const HeldBlobs&) = delete;
  HeldBlobs& operator=(const HeldBlobs&) = delete;

  // The number of the BLOB's copy; 0 while the table still has the content.
  [[nodiscard]] RefNr Find(RefNr blob) const;
  [[nodiscard]] ResultBlobs& Copies() { return *copies_; }

  void BlobAdded(TnxBaseTransaction& /*transaction*/, RefNr /*blob*/) override {}
  void BeforeChange(const TnxBaseTransaction& /*transaction*/, RefNr blob) override { Copy(blob); }

 private:
  void Copy(RefNr blob);

  TnxServerTableCursor& cursor_;
  const HeldLevel level_;
  std::shared_ptr<FormerBlobs> changes_;  // tells of them; null for a "#" table
  std::map<RefNr, RefNr> blobs_;          // with the numbers of their copies
  std::optional<ResultBlobs> copies_;
};

}  // namespace nx
