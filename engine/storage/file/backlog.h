#pragma once

namespace nx {

class TnxBaseTransactionLevel;

// Changes that a transaction puts off, since many of them together cost less than one after the
// other. Nobody can tell: they are made before the transaction reads what they concern, and before
// its outermost commit, and each goes with the level that asked for it.
//
// Enters and leaves its transaction's list by itself, and is used by that one's thread.
class Backlog {
 public:
  // Changes of this wait to be made.
  [[nodiscard]] virtual bool Concerns(const void* subject) const = 0;
  // Makes all changes, in the innermost level, which is corrupted when that throws. Within a
  // BlockScope, all that it changes stays in memory. In the outermost level it leaves the list.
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
