#pragma once

#include <cstdint>

namespace nx {

class FileSnapshots;
class TnxBaseTransactionLevel;
struct TnxModifiedBlock;

// What a transaction asks of a file that it has changed. Called on the transaction's thread.
class ChangedFile {
 public:
  // The ends of a version: everybody reads it, nobody does, or it goes to the enclosing level.
  // There a version of the same block may take its bytes over, which returns false.
  virtual void Publish(TnxModifiedBlock& version, uint64_t commit) = 0;
  virtual void Rollback(TnxModifiedBlock& version) = 0;
  virtual bool MoveOut(TnxModifiedBlock& version) = 0;
  // What follows when all versions of a level have gone that way.
  virtual void LevelPublished() = 0;
  virtual void LevelRolledBack(const TnxBaseTransactionLevel& level) = 0;
  virtual void LevelMovedOut(const TnxBaseTransactionLevel& level) = 0;

  // Frees the memory of a version that no scope of its thread has for change.
  virtual void PutAside(TnxModifiedBlock& version) = 0;

  // Results are read by nobody but their owner, so no snapshot keeps them.
  [[nodiscard]] virtual bool HasSnapshots() const = 0;
  [[nodiscard]] virtual FileSnapshots& Snapshots() = 0;

 protected:
  ~ChangedFile() = default;
};

}  // namespace nx
