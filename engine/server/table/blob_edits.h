#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "engine/storage/disk/block_types.h"

namespace nx {

class TnxServerBaseTable;
class TnxServerRootTable;

// What a cursor has done to BLOBs whose records aren't posted yet.
//
// Shared by the cursor and the undo steps of its transaction. For the thread in the cursor's
// session. Once the cursor has ended, for whoever has the exclusive link to the table.
class BlobEdits {
 public:
  // kCreated: the BLOB is in the table, and no record has it. kCopied: the client works on a copy.
  // kFreed only lasts for one modify, which has freed the BLOB since it is empty.
  enum class State { kUntouched, kCreated, kDeleted, kCopied, kFreed };
  struct Edit {
    State state = State::kUntouched;
    RefNr copy = 0;
    uint32_t read = 0;  // of a deletion: how many records the client had read by then
    // Of a copy: true once the number belongs to another BLOB. The edit counts no more then.
    std::shared_ptr<const std::atomic<bool>> used_again = nullptr;
    friend bool operator==(const Edit&, const Edit&) = default;
  };
  using Map = std::map<RefNr, Edit>;

  [[nodiscard]] Edit Find(RefNr blob) const;
  [[nodiscard]] const Map& All() const { return edits_; }
  // kUntouched ends the edit.
  void Set(RefNr blob, const Edit& edit);
  // Ends an edit for good: an undo step that was made before brings back only a BLOB that is
  // kCreated, which must have an owner. `undo_steps` tells whether there are any.
  void GiveUp(RefNr blob, bool undo_steps);
  // Replaces the edit of a BLOB by an earlier one, or by none, for an undo step that was made at
  // that moment. Can't fail.
  [[nodiscard]] uint64_t Now() const { return given_up_count_; }
  void Restore(RefNr blob, Map& earlier, uint64_t moment) noexcept;

  // True if a rollback has undone what the client had written into the BLOB. The client's record
  // would be stored without that, or with the BLOB of another record.
  [[nodiscard]] bool IsLost(RefNr blob) const { return lost_.contains(blob); }
  // Called when the client reads a record that has the BLOB.
  void ForgetLost(RefNr blob) { lost_.erase(blob); }

  // How many BLOBs are kCreated. Any thread may ask.
  [[nodiscard]] uint32_t CreatedCount() const { return created_; }

 private:
  // Returns the old edit.
  Map::node_type Replace(RefNr blob, Map& next) noexcept;

  Map edits_;
  Map lost_;
  std::map<RefNr, uint64_t> given_up_;  // when, since there have been undo steps
  uint64_t given_up_count_ = 0;
  std::atomic<uint32_t> created_ = 0;
};

// The BLOBs that ended cursors have made for records which were never inserted.
//
// Owned by the root table. Any thread may call.
class LeftBlobs {
 public:
  // With the edits of a cursor that ends. While its transaction runs, a rollback may still make
  // BLOBs of deleted records out of them.
  void Add(const TnxServerBaseTable& table, std::shared_ptr<const BlobEdits> edits);
  // Deletes the BLOBs in a transaction of its own. Waits for nobody: as long as others have the
  // table in a transaction, the BLOBs stay. Called at the end of each cursor and of each such
  // transaction. After any other failure the BLOBs keep their room until the table is packed.
  void Delete(TnxServerRootTable& table) noexcept;

 private:
  struct Left {
    const TnxServerBaseTable* table;  // the root or one inside it
    std::shared_ptr<const BlobEdits> edits;
  };

  std::atomic<bool> any_ = false;
  std::mutex mutex_;
  std::vector<Left> left_;  // guarded by mutex_
};

}  // namespace nx
