#pragma once

#include <cstdint>

namespace nx {

class FileSnapshots;
class TnxBaseTransactionLevel;
struct TnxModifiedBlock;

// What a transaction asks of a file that it has changed. Called on the transaction's thread.
class ChangedFile {
 public:
  // How a version of a block ends. Publish: everybody reads it now. Rollback: nobody does. MoveOut:
  // it goes to the enclosing level, or returns false if that has a version of the block already,
  // which then takes over the bytes.
  virtual void Publish(TnxModifiedBlock& version, uint64_t commit) = 0;
  virtual void Rollback(TnxModifiedBlock& version) = 0;
  virtual bool MoveOut(TnxModifiedBlock& version) = 0;
  // Called after Publish, Rollback or MoveOut was called for all versions of a level.
  virtual void LevelPublished() = 0;
  virtual void LevelRolledBack(const TnxBaseTransactionLevel& level) = 0;
  virtual void LevelMovedOut(const TnxBaseTransactionLevel& level) = 0;

  // Moves a version out of memory, unless an open scope of the thread may still change its bytes.
  virtual void PutAside(TnxModifiedBlock& version) = 0;

  // False for results: nobody but their owner reads them, so no snapshot keeps their old blocks.
  [[nodiscard]] virtual bool HasSnapshots() const = 0;
  [[nodiscard]] virtual FileSnapshots& Snapshots() = 0;

 protected:
  ~ChangedFile() = default;
};

}  // namespace nx
