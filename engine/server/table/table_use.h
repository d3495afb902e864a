#pragma once

#include <atomic>
#include <cassert>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <thread>

#include "engine/server/table/server_root_table.h"
#include "engine/server/table/server_transaction.h"

namespace nx {

class TnxAbstractDatabase;

// What a cursor has of an open table: its place among the table's users, which keeps the table
// open, and its identity for locks.
//
// Given out by the database; destroyed when the cursor ends, which gives up its locks. Used by the
// cursor's thread.
class TableUse : public LockHolder {
 public:
  struct Mode {
    TnxOpenMode open = TnxOpenMode::omReadWrite;  // never omWriteOnly
    TnxShareMode share = TnxShareMode::smShared;
    bool ignore_exclusive = false;  // joins whatever cursors there are
  };

  // Null where the modes conflict with those of other cursors, or another transaction has changed
  // the description. The caller sees to it that nobody closes the table meanwhile.
  static std::unique_ptr<TableUse> TryJoin(TnxServerBaseTable& table, TnxAbstractDatabase& database,
                                           const Mode& mode);
  TableUse(TnxServerBaseTable& table, TnxAbstractDatabase& database, const Mode& mode);
  TableUse(const TableUse&) = delete;
  TableUse& operator=(const TableUse&) = delete;
  // An unnamed table ends with its last use.
  ~TableUse();

  [[nodiscard]] TnxServerBaseTable& Table() const { return table_; }
  [[nodiscard]] TnxServerRootTable& Root() const { return *root_; }
  [[nodiscard]] TnxAbstractDatabase& Database() const { return database_; }
  [[nodiscard]] TnxOpenMode OpenMode() const { return mode_.open; }
  [[nodiscard]] TnxShareMode ShareMode() const { return mode_.share; }

  // True if the cursor knows that the transaction has the right to change the table already. False
  // tells nothing.
  [[nodiscard]] bool MayChange(const TnxServerTransaction& running) const {
    return linked_exclusive_ && linked_ == running.Epoch();
  }

  // Called when somebody wants the table closed or for itself: on that one's thread, maybe when the
  // cursor has just ended. It may end the cursor if nobody uses it. See KeptCursor.
  void SetOnRequestClose(std::function<void()> request);

 private:
  friend class ContentLock;
  friend class TableUsers;

  TnxServerBaseTable& table_;
  const std::shared_ptr<TnxServerRootTable> root_;
  TnxAbstractDatabase& database_;
  const Mode mode_;
  bool joined_ = false;
  std::function<void()> on_request_close_;  // guarded by the mutex of the table's users

  // The link that was seen last, so that rows needn't look for it.
  TnxServerTransaction::LinkEpoch linked_;
  bool linked_exclusive_ = false;
  const TnxServerTransaction* snapshot_ = nullptr;  // of a ContentLock that is open
};

enum class ContentUse {
  kOneRow,    // of this table: no filter, no linked BLOB, no extender, no waiting, no commit
  kManyRows,  // anything that reads
  kChange,
};

// How one call of a cursor gets at the content of its table.
//
// In a transaction it takes the table's link, which stays; see TnxServerTransaction::Link for what
// that throws, beside the state of a transaction that is good for nothing. Outside, it reads what
// is committed: one row inside the table's gate, more as a snapshot of its own; a change is refused
// with kNoTransaction. Locks of one use may be nested, and see the same then. It opens no
// BlockScope, and is best taken outside one, since it may wait.
class ContentLock {
 public:
  // With the transaction that runs in the cursor's database, or null.
  ContentLock(TableUse& use, TnxServerTransaction* running, ContentUse what)
      : use_(use), transaction_(running) {
    if (running != nullptr) {
      const bool change = what == ContentUse::kChange;
      if (use.linked_ != running->Epoch() || (change && !use.linked_exclusive_) ||
          running->CheckState() != ErrorCode::kSuccess)
        Link(*running, change);
    } else if (what == ContentUse::kOneRow && use.snapshot_ == nullptr &&
               ContentGate::Entered() == nullptr) {
      use.root_->Gate().Enter();
      in_gate_ = true;
    } else {
      ReadCommitted(what);
    }
  }
  ~ContentLock() {
    if (in_gate_) ContentGate::Leave();
    if (snapshot_ != nullptr) use_.snapshot_ = nullptr;
  }
  ContentLock(const ContentLock&) = delete;
  ContentLock& operator=(const ContentLock&) = delete;

  // What the storage engines are to read with; may be null.
  [[nodiscard]] const TnxBaseTransaction* Transaction() const { return transaction_; }

 private:
  void Link(TnxServerTransaction& running, bool exclusive);
  void ReadCommitted(ContentUse what);

  TableUse& use_;
  const TnxServerTransaction* transaction_;
  bool in_gate_ = false;
  std::unique_ptr<TnxServerTransaction> snapshot_;
};

// A cursor that the engine keeps for itself between two uses, until somebody wants its table.
//
// Cursor is a server object. Used by the cursor's session; the cursor may end on any thread while
// it is kept, and ends with this at the latest.
template <typename Cursor>
class KeptCursor {
 public:
  // Empty where none is kept.
  [[nodiscard]] Owned<Cursor> Take() { return slot_->Take(State::kEmpty); }
  // With the cursor's own use of its table. One that was kept so far ends.
  void Keep(Owned<Cursor> cursor, TableUse& use) {
    use.SetOnRequestClose([weak = std::weak_ptr(slot_)] {
      const auto slot = weak.lock();
      if (slot == nullptr) return;
      const Owned<Cursor> unwanted = slot->Take(State::kClosing);
      if (unwanted) slot->state.store(State::kEmpty, std::memory_order_release);
    });
    const Owned<Cursor> former = Take();
    KeepAgain(std::move(cursor));
  }
  // Takes back the cursor that was taken from here.
  void KeepAgain(Owned<Cursor> cursor) {
    assert(cursor);
    // Another thread has taken the former one out, and needs a moment to say so.
    while (slot_->state.load(std::memory_order_acquire) != State::kEmpty) std::this_thread::yield();
    slot_->cursor = std::move(cursor);
    slot_->state.store(State::kKept, std::memory_order_release);
  }

 private:
  // Every statement takes and keeps a cursor of each of its tables, so this does without a mutex.
  // Whoever changes the state from kKept has the cursor; only the owner changes it back.
  enum class State : uint8_t { kEmpty, kKept, kClosing };
  struct Slot {
    Owned<Cursor> Take(State next) {
      State expected = State::kKept;
      if (!state.compare_exchange_strong(expected, next, std::memory_order_acq_rel)) return {};
      return std::move(cursor);
    }

    std::atomic<State> state = State::kEmpty;
    Owned<Cursor> cursor;
  };

  std::shared_ptr<Slot> slot_ = std::make_shared<Slot>();
};

}  // namespace nx
