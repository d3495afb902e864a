/*
 * Tests the locks of one table through three cursors: a_ belongs to the fixture's database, b_ and
 * c_ each to a connection of their own, so that they conflict as different sessions. Lock asks in
 * the calling thread, while Wait asks in another one with a long timeout and hands back a future.
 * The tests take locks with some cursors, start requests that conflict, then release locks and
 * check who gets them, who is refused, and that nobody stays in the line who has left.
 */
#include "engine/server/table/table_lock_container.h"

#include <gmock/gmock.h>

#include "engine/base/failing_memory_testing.h"
#include "engine/server/server_testing.h"
#include "engine/server/table/waiting_testing.h"

namespace nx {
namespace {

using enum TnxLockResult;
using testing::HasSubstr;

class TableLockTest : public ServerTest {
 protected:
  TableLockTest() {
    BuildPairs(*database, "T");
    a_ = database->sdUseTable({.table = "T"});
    b_ = Connect()->sdUseTable({.table = "T"});
    c_ = Connect()->sdUseTable({.table = "T"});
  }

  [[nodiscard]] TnxTableLockContainer& Locks() const { return a_->Table().Locks(); }
  // 'R' and 'W' lock the table, a digit that record.
  TnxLockResult Lock(const TableUse& use, char what, TnxLockFailureReason& reason,
                     const TnxServerTransaction* transaction = nullptr) const {
    if (what == 'R') return Locks().GetReadLock(transaction, use, reason);
    if (what == 'W') return Locks().GetWriteLock(transaction, use, reason);
    // The character itself serves as the record's number, so '1' means record 49. Releases and
    // queries must pass the character too.
    return Locks().GetRecordLock(transaction, use, what, reason);
  }
  TnxLockResult Lock(const TableUse& use, char what) { return Lock(use, what, reason_); }
  // `use` is captured by reference and must live until the future is done. The reason is local, so
  // that the thread doesn't share reason_ with the test.
  std::future<TnxLockResult> Wait(const TableUse& use, char what) const {
    return StartWaiting([this, &use, what] {
      TnxLockFailureReason reason;
      TnxLockResult result{};
      use.Database().SetTimeout(60'000);
      (void)use.Database().InSession([&] { result = Lock(use, what, reason); });
      return result;
    });
  }

  std::unique_ptr<TableUse> a_, b_, c_;
  TnxLockFailureReason reason_;
};

TEST_F(TableLockTest, LocksConflictByTheirKinds) {
  // Each row takes the locks of both cursors and then lets a_ ask. With "1" and "2" a read lock
  // meets both records, a multiple conflict; for a write lock a_'s own record doesn't count, and 2
  // - 1 = 1 makes it single.
  const struct {
    std::string_view of_a, of_b;
    char a_wants;
    TnxLockResult result;
  } kCases[] = {{"", "R", 'R', lrGrantedNew},
                {"W", "", 'R', lrGrantedNew},
                {"", "W", 'R', lrConflictCursorWriteLock},
                {"1", "", 'R', lrConflictCursorRecordLockSingle},
                {"1", "2", 'R', lrConflictCursorRecordLockMultiple},
                {"R", "", 'W', lrGrantedNew},
                {"12", "", 'W', lrGrantedNew},
                {"W", "", 'W', lrGrantedExisting},
                {"R", "R", 'W', lrConflictCursorReadLockSingle},
                {"1", "2", 'W', lrConflictCursorRecordLockSingle},
                {"", "13", '2', lrGrantedNew},
                {"21", "", '1', lrGrantedExisting},
                {"", "312", '2', lrConflictCursorRecordLockSingle},
                {"", "W", '1', lrConflictCursorWriteLock},
                {"R", "R", '1', lrConflictCursorReadLockMultiple}};
  for (const auto& wish : kCases) {
    for (const char what : wish.of_a) ASSERT_EQ(Lock(*a_, what), lrGrantedNew);
    for (const char what : wish.of_b) ASSERT_EQ(Lock(*b_, what), lrGrantedNew);
    EXPECT_EQ(Lock(*a_, wish.a_wants), wish.result) << &wish - kCases;
    // The rows share their cursors, so nothing may stay locked for the next one.
    Locks().ClearAllLocks(*a_);
    Locks().ClearAllLocks(*b_);
  }
}

TEST_F(TableLockTest, LocksOfTheTableAreCountedAndExplained) {
  for (const TableUse* const use : {a_.get(), a_.get(), b_.get()})
    ASSERT_TRUE(IsGranted(Lock(*use, 'R')));
  // a_ has locked twice, so one release brings its count from 2 to 1 and it still reads.
  EXPECT_TRUE(Locks().ReleaseReadLock(*a_));
  EXPECT_EQ(Locks().IsReadLocked(*a_), TnxLockPresent::lpYesByUs);
  // Two readers are in the way, a_ and b_, hence the plural in the message.
  EXPECT_EQ(Lock(*c_, 'W'), lrConflictCursorReadLockMultiple);
  EXPECT_THAT(EnxBaseException(reason_.Error(ErrorCode::kFileLocked)).what(),
              HasSubstr("The requested content write lock could not be granted due to multiple "
                        "read lock conflicts."));
  // Leaves a_ as the only reader, which has the same session as the cursor opened next.
  b_.reset();

  // Nobody waits for the own session.
  const auto same_session = database->sdUseTable({.table = "T"});
  EXPECT_EQ(Wait(*same_session, 'W').get(), lrConflictCursorReadLockSingle);
  EXPECT_EQ(Lock(*same_session, 'W'), lrConflictCursorReadLockSingle);
  EXPECT_EQ(reason_.Error(ErrorCode::kFileLocked), ErrorCode::kLockConflictInSession);
}

TEST_F(TableLockTest, AChangeKeepsOtherThreadsOutUntilItsTransactionEnds) {
  ASSERT_EQ(database->TransactionStart(false, false), ErrorCode::kSuccess);
  TnxServerTransaction& transaction = *database->Transaction();
  // The release below makes the transaction the keeper only if it has a link to the table.
  transaction.Link(a_->Root(), true);
  ASSERT_EQ(Lock(*a_, '1', reason_, &transaction), lrGrantedNew);
  EXPECT_TRUE(Locks().ReleaseRecordLock(*a_, '1', &transaction));
  EXPECT_EQ(Lock(*a_, '3', reason_, &transaction), lrGrantedNew);
  // The record itself is free; it is the keeper that refuses b_ all three wishes. For 'R' and 'W'
  // the keeper is checked before a_'s lock on '3', so the transaction is what they report.
  EXPECT_EQ(Locks().IsRecordLocked(*b_, '1'), TnxLockPresent::lpNotAtAll);
  for (const char what : {'R', 'W', '2'}) EXPECT_EQ(Lock(*b_, what), lrConflictTransaction);

  auto waiting = Wait(*b_, '2');
  ASSERT_EQ(database->TransactionRollback(), ErrorCode::kSuccess);
  // Granted although a_ still holds '3', as locks on different records don't conflict.
  EXPECT_EQ(waiting.get(), lrGrantedNew);
}

TEST_F(TableLockTest, AThreadThatFindsNoMemoryToWaitLeavesTheLine) {
  b_->Database().SetTimeout(20);
  // Moves the failing allocation one further in each round, until a round gets through without a
  // failure.
  for (size_t allocation = 0;; ++allocation) {
    ASSERT_EQ(Lock(*a_, '1'), lrGrantedNew);
    (void)b_->Database().InSession([&] {
      const FailingMemory memory(allocation);
      Lock(*b_, '1');
    });
    EXPECT_TRUE(Locks().ReleaseRecordLock(*a_, '1'));
    // Had b_ stayed in the line, the release would have given it the record and c_ would be
    // refused.
    EXPECT_EQ(Lock(*c_, '1'), lrGrantedNew);
    EXPECT_TRUE(Locks().ReleaseRecordLock(*c_, '1'));
    if (!FailingMemory::HasFailed()) break;
  }
}

TEST_F(TableLockTest, AFreedRecordGoesToItsThreadPastOneThatWantsTheTable) {
  ASSERT_EQ(Lock(*a_, '1'), lrGrantedNew);
  ASSERT_EQ(Lock(*a_, '2'), lrGrantedNew);
  auto for_the_table = Wait(*b_, 'W');
  auto for_a_record = Wait(*c_, '2');
  // a_'s lock on '1' still keeps b_ from the table, so Serve leaves it in the line and gives '2'
  // to c_.
  Locks().ReleaseRecordLock(*a_, '2');
  EXPECT_EQ(for_a_record.get(), lrGrantedNew);
  Locks().ClearAllLocks(*c_);
  Locks().ClearAllLocks(*a_);
  EXPECT_EQ(for_the_table.get(), lrGrantedNew);
}

TEST_F(TableLockTest, ACancelledThreadLeavesTheLine) {
  ASSERT_EQ(Lock(*a_, '1'), lrGrantedNew);
  auto* const other = dynamic_cast<TnxServerDatabase*>(&b_->Database());
  other->SetTimeout(60'000);
  auto waiting = StartWaiting([&] {
    return other->InSession([&] {
      EXPECT_FALSE(IsGranted(Lock(*b_, '1')));
      return reason_.Error(ErrorCode::kRecordLocked);
    });
  });
  // Ends the wait of b_ long before its timeout.
  other->Session().Failed(false);
  EXPECT_EQ(waiting.get(), ErrorCode::kTimeout);
  Locks().ClearAllLocks(*a_);
  EXPECT_EQ(Lock(*c_, '1'), lrGrantedNew);
}

TEST_F(TableLockTest, OfThreadsThatWaitInACircleTheLastOneIsRefusedAtOnce) {
  ASSERT_EQ(Lock(*a_, '1'), lrGrantedNew);
  ASSERT_EQ(Lock(*b_, '2'), lrGrantedNew);
  ASSERT_EQ(Lock(*c_, '3'), lrGrantedNew);
  auto a = Wait(*a_, '2');
  auto b = Wait(*b_, '3');
  // a_ waits for b_ and b_ for c_, so c_'s wish for the record of a_ closes the circle.
  EXPECT_EQ(Wait(*c_, '1').get(), lrConflictCursorRecordLockSingle);
  Locks().ClearAllLocks(*c_);
  EXPECT_EQ(b.get(), lrGrantedNew);
  Locks().ClearAllLocks(*b_);
  EXPECT_EQ(a.get(), lrGrantedNew);
}

// As when one cursor changes a record that another one has locked in order to change it.
TEST_F(TableLockTest, ThreadsMayWaitInACircleOfARecordAndATable) {
  ASSERT_EQ(database->TransactionStart(false, false), ErrorCode::kSuccess);
  database->Transaction()->Link(a_->Root(), true);
  ASSERT_EQ(Lock(*b_, '1'), lrGrantedNew);
  auto* const other = dynamic_cast<TnxServerDatabase*>(&b_->Database());
  ASSERT_EQ(other->TransactionStart(false, false), ErrorCode::kSuccess);
  // Has to wait, as the first transaction holds the exclusive link to the same root table.
  auto linked = StartWaiting([&] {
    other->SetTimeout(60'000);
    return other->InSession([&] { other->Transaction()->Link(b_->Root(), true); });
  });
  // a_ wants the record of b_, whose transaction waits for the link of this one. The circle thus
  // runs through two lines, that of TableLinks and that of the record locks.
  EXPECT_EQ(Wait(*a_, '1').get(), lrConflictCursorRecordLockSingle);
  ASSERT_EQ(database->TransactionRollback(), ErrorCode::kSuccess);
  EXPECT_EQ(linked.get(), ErrorCode::kSuccess);
}

}  // namespace
}  // namespace nx
