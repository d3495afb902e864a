#pragma once

namespace nx {

class TnxBaseTransactionLevel;

// Changes that a transaction puts off, because making many at once costs less than making each by
// itself. The tokens of new records for a full-text index are an example.
//
// The delay can't be noticed. The changes are made before the transaction reads what they concern
// and before its outermost commit, and a rollback of their level drops them. A backlog adds itself
// to its transaction's list and removes itself. Only the transaction's thread uses it.
class Backlog {
 public:
  // True if changes of this subject are still to be made.
  [[nodiscard]] virtual bool Concerns(const void* subject) const = 0;
  // Makes all changes in the innermost level, which is corrupted if that throws. When the caller
  // holds a BlockScope, all changed blocks stay in memory until that ends. In the outermost level
  // the backlog then leaves the transaction's list.
  virtual void CatchUp() = 0;

  // A level is about to begin. May catch up.
  virtual void BeforeLevel() = 0;
  // The level's changes have gone to the enclosing one, or were thrown away.
  virtual void LevelMovedOut(const TnxBaseTransactionLevel& level) noexcept = 0;
  virtual void LevelRolledBack(const TnxBaseTransactionLevel& level) noexcept = 0;

 protected:
  ~Backlog() = default;
};

}  // namespace nx
