#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "engine/server/table/table_links.h"
#include "engine/server/table/turns.h"
#include "engine/storage/file/transaction.h"

namespace nx {

class TnxExtendableServerObject;
class TnxServerRootTable;

// A transaction of the server engine: beside its blocks it has a link to each table that it reads
// or changes, and steps that undo what it changed in memory.
//
// Used by one thread at a time. A link and a step belong to the level that made them, and go to the
// enclosing one with its commit. A link that becomes exclusive stays in its level.
class TnxServerTransaction final : public TnxBaseTransaction {
 public:
  // The owner's session and lock, if there are any, outlive it, and so do the turns.
  TnxServerTransaction(TnxBufferManager& manager, Kind kind, const LockHolder& owner = {},
                       Turns* turns = nullptr);
  // Rolls back what is still open.
  ~TnxServerTransaction() override;

  // The outermost commit shows all its tables changed at one moment, then frees them.
  void Commit() override;
  // If the level has starts that were only counted, this ends one of them, and the level can't be
  // committed any more.
  void Rollback() override;
  // The outermost level has ended.
  [[nodiscard]] bool Finished() const { return Depth() == 0; }

  // For a snapshot that has only read tables: EndReading gives them up, and after ReadAgain the
  // object is a new snapshot. Returns false, and does nothing, if it has done more.
  [[nodiscard]] bool EndReading();
  void ReadAgain() { BeginSnapshotAgain(); }

  [[nodiscard]] const LockHolder& Owner() const { return owner_; }
  [[nodiscard]] const TnxAbstractSession* OwningSession() const { return owner_.session; }
  // Other threads may ask while this transaction waits.
  [[nodiscard]] Rank TurnRank() const { return rank_; }
  // Called after a lock was refused because of a deadlock, with no mutex held.
  void NoteLoss() const;

  // Gives the transaction the right to read or to change the table. Call it outside every gate.
  // Throws the error of a refusal, and kTableReadOnly to a snapshot that would write. If it throws
  // kDeadlock to a transaction with a shared link to the table, all from the level of this link on
  // is already rolled back, and these levels can only be ended by a rollback.
  void Link(TnxServerRootTable& table, bool exclusive);
  // Changes whenever the transaction loses a link, and is never that of another transaction.
  struct LinkEpoch {
    TnxLSN transaction = 0;
    uint32_t losses = 0;
    friend bool operator==(const LinkEpoch&, const LinkEpoch&) = default;
  };
  [[nodiscard]] LinkEpoch Epoch() const { return {LSN(), losses_}; }
  // True if it has the right to change a table that others can see.
  [[nodiscard]] bool MayChangeSharedTables() const;
  // Whether it has a link to a table of the folder.
  [[nodiscard]] bool HasUsed(const TnxExtendableServerObject& folder) const;
  // Called before an unnamed table ends, with everything that the transaction did to it.
  void DropLink(TnxServerRootTable& table);

  // Runs when the innermost level's changes have been taken back, the last step first. It throws
  // nothing, waits for nobody, and holds what it touches.
  void OnRollback(std::function<void()> undo_step);
  // Like OnRollback, for a step that also runs after the outermost commit.
  void OnEitherEnd(std::function<void()> step);
  // For a step that runs only after the outermost commit, before the tables are given up. A
  // rollback of the level drops it.
  void OnCommit(std::function<void()> step);

 private:
  struct TableLink {
    std::shared_ptr<TnxServerRootTable> table;
    TableLinks::Mode mode;
    int32_t depth;         // of its level, from 1
    bool changed = false;  // known only during the outermost commit
  };
  enum class When { kRollback, kEitherEnd, kCommit };
  struct UndoStep {
    std::function<void()> run;
    int32_t depth;
    When when;
  };

  void CommitOutermost();
  // Undoes what the levels from this depth on have done, except for their blocks.
  void UndoFrom(int32_t depth);
  void ReleaseLinksFrom(int32_t depth);
  void RollBackAsDeadlocked(int32_t depth);

  // Called before the first link to a stored table.
  void AwaitTurn(const TnxServerRootTable& table);
  void EndTurn(Turns::Outcome outcome);

  const LockHolder owner_;
  Turns* const turns_;
  Rank rank_ = kNoRank;  // has one during its turn
  uint32_t losses_ = 0;
  std::vector<TableLink> links_;  // both in the order of their depths
  std::vector<UndoStep> undo_steps_;
};

}  // namespace nx
