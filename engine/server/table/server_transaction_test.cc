/*
 * Checks how transactions nest, end and stand in each other's way on the tables of a server
 * engine. The tests drive the fixture's own database and others from Connect(), often wrapped in a
 * Client that starts a transaction and opens table "T", and compare error codes and the rows that
 * others can see. A ContentLock links a table to the transaction level that asks for it. Where
 * somebody has to wait, the wait runs in a second thread while the test ends what blocks it.
 */
#include "engine/server/table/server_transaction.h"

#include <gmock/gmock.h>

#include <future>

#include "engine/base/failing_memory_testing.h"
#include "engine/base/service/log_testing.h"
#include "engine/server/pairs_testing.h"
#include "engine/server/table/waiting_testing.h"
#include "engine/storage/cache/block_scope.h"

namespace nx {
namespace {

using enum ErrorCode;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Pair;

class TransactionTest : public ServerTest {
 protected:
  // Each test starts with an empty table "T" that has two indices.
  TransactionTest() { BuildPairs(*database, "T"); }

  // A database with a running transaction and a use of the table.
  struct Client {
    explicit Client(std::shared_ptr<TnxServerDatabase> on, bool snapshot = false)
        : database(std::move(on)), use(database->sdUseTable({.table = "T"})) {
      Start(snapshot);
    }
    // Called while a transaction runs, it begins a further level inside it.
    void Start(bool snapshot = false) const {
      nxCheckErrorCode(database->TransactionStart(false, snapshot));
    }
    // The lock lasts only for the call. What the tests look at afterwards is the link it leaves
    // with the transaction.
    [[nodiscard]] ErrorCode Take(ContentUse what) const {
      return database->InSession(
          [&] { const ContentLock lock(*use, database->Transaction(), what); });
    }
    [[nodiscard]] ErrorCode Read() const { return Take(ContentUse::kOneRow); }
    [[nodiscard]] ErrorCode Write() const { return Take(ContentUse::kChange); }
    // The long timeout leaves it to the other threads to end the wait. The client must outlive the
    // future, whose thread works through this.
    [[nodiscard]] std::future<ErrorCode> WaitToWrite() const {
      database->SetTimeout(60'000);
      return StartWaiting([this] { return Write(); });
    }

    // Declared before the use, because the constructor first moves its argument here and then
    // opens the table through the member. At the end the use goes before its database.
    std::shared_ptr<TnxServerDatabase> database;
    std::unique_ptr<TableUse> use;
  };

  // -1 outside transactions.
  int32_t Level() {
    int32_t level = -1;
    (void)database->TransactionGetLevel(level);
    return level;
  }
  // A unique index over field 1, the value of a pair: with the pairs (1, 7) and (2, 7) it is a key
  // violation. A dictionary made for the occasion supplies the descriptor, so the table itself
  // changes only through TableAddIndex.
  static void AddIndexByValue(TnxAbstractDatabase& on) {
    TnxDataDictionary dictionary;
    DescribePairs(dictionary);
    TnxIndexDescriptor& index =
        dictionary.IndicesDescriptor()->AddIndex("ByValue", 0, TnxIndexDups::idNone, "");
    dynamic_cast<TnxCompKeyDescriptor&>(index.KeyDescriptor()).Add(1);
    nxCheckErrorCode(on.TableAddIndex("T", "", index, false));
  }
  // A table whose last index was dropped has no indices descriptor at all, which counts as 0.
  static int32_t IndexCount(TnxServerDatabase& on) {
    TnxDataDictionary dictionary;
    on.sdTableGetDictionary("T", "", dictionary);
    return dictionary.IndicesDescriptor() ? dictionary.IndicesDescriptor()->IndexCount() : 0;
  }
};

// Each round lets a later allocation of the nested start fail, so that every place where it needs
// memory gets its turn.
TEST_F(TransactionTest, ALevelThatFindsNoMemoryDoesNotBegin) {
  for (size_t allocation = 0;; ++allocation) {
    ASSERT_EQ(database->TransactionStart(false, false), kSuccess);
    ErrorCode started;
    {
      const FailingMemory memory(allocation);
      started = database->TransactionStart(false, false);
    }
    // A failed start must leave level 0 running and usable: the level is 1 after success and 0
    // after failure, but not -1.
    EXPECT_EQ(Level(), started == kSuccess ? 1 : 0);
    while (Level() >= 0) ASSERT_EQ(database->TransactionRollback(), kSuccess);
    // The first round without a failure has let through all the allocations a start needs, so
    // later rounds would show nothing new.
    if (!FailingMemory::HasFailed()) break;
  }
}

// Level n puts the pair (n, n). The innermost level is rolled back and the other two are
// committed, so (2, 2) is lost and the other pairs stay.
TEST_F(TransactionTest, LevelsEndOneByOne) {
  Pairs pairs(*database, "T");
  Pairs others(*Connect(), "T");
  for (int32_t level = 0; level < 3; ++level) {
    ASSERT_EQ(database->TransactionStart(false, false), kSuccess);
    EXPECT_EQ(Level(), level);
    pairs.Put(level, level);
  }
  // Corrupts level 2 only. It can then neither commit nor start a level inside itself, but once it
  // is rolled back, level 1 commits as usual.
  ASSERT_EQ(database->TransactionCorrupted(), kSuccess);
  EXPECT_EQ(database->TransactionCommit(), kTransactionCorrupted);
  EXPECT_EQ(database->TransactionStart(false, false), kTransactionCorrupted);
  EXPECT_EQ(database->TransactionRollback(), kSuccess);
  EXPECT_EQ(database->TransactionCommit(), kSuccess);
  // The commit of level 1 only hands its changes to level 0. Others see them when level 0 commits.
  EXPECT_THAT(others.Walk(), IsEmpty());
  EXPECT_EQ(database->TransactionCommit(), kSuccess);
  EXPECT_THAT(others.Walk(), ElementsAre(Pair(0, 0), Pair(1, 1)));
  EXPECT_EQ(database->TransactionRollback(), kNoTransaction);
}

// After an error, programs roll back without asking whether it has ended the transaction.
TEST_F(TransactionTest, ARollbackWithoutATransactionIsNotLogged) {
  LogText log;
  engine.SetEventLog(&log);
  engine.SetEventLogEnabled(true);
  EXPECT_EQ(database->TransactionRollback(), kNoTransaction);
  EXPECT_EQ(log.text, "");
  // The same code comes back, but a commit that finds no transaction does leave a message.
  EXPECT_EQ(database->TransactionCommit(), kNoTransaction);
  EXPECT_THAT(log.text, HasSubstr("No user transaction is currently in progress."));
}

TEST_F(TransactionTest, TheLevelOfAnOperationCountsStartsAndIsNobodyElsesToEnd) {
  {
    // Opens level 0 on behalf of an operation. The session's own calls may nest inside it, but
    // can't end it.
    TransactionLevel level(database->Context());
    EXPECT_EQ(database->TransactionCommit(), kSystemReentered);
    ASSERT_EQ(database->TransactionStart(false, false), kSuccess);
    EXPECT_EQ(Level(), 1);
    EXPECT_EQ(database->TransactionRollback(), kSuccess);
    // A rollback inside the operation spoils the operation's level too, unlike the levels of
    // LevelsEndOneByOne, where the outer one could still commit.
    EXPECT_EQ(CodeOf([&] { level.Commit(); }), kTransactionCorrupted);
  }
  // Leaving the block has ended the level although its commit failed.
  EXPECT_EQ(database->Transaction(), nullptr);
}

TEST_F(TransactionTest, ACommitThatTheDiskRefusesMayBeRepeated) {
  Pairs pairs(*database, "T");
  ASSERT_EQ(database->TransactionStart(false, false), kSuccess);
  pairs.Put(1, 1);
  // Makes the very next step of the disk fail, which is one that the commit needs.
  disk.FailStep(disk.Steps());
  EXPECT_NE(database->TransactionCommit(), kSuccess);
  Pairs others(*Connect(), "T");
  // The refused commit has shown nothing to others, yet the transaction still has its change, so
  // the second commit can store it.
  EXPECT_EQ(others.Get(1), std::nullopt);
  EXPECT_EQ(database->TransactionCommit(), kSuccess);
  EXPECT_EQ(others.Get(1), 1);
}

TEST_F(TransactionTest, ARefusedLinkTellsWhomItMet) {
  const Client reader(database);
  const Client writer(Connect());
  const Client same_session(OpenDatabase(*session, "/db", 60'000));
  ASSERT_EQ(reader.Read(), kSuccess);
  // The reader's link could not go away while its own session waits for it, so this is a conflict
  // of its own kind and not a timeout.
  EXPECT_EQ(same_session.Write(), kLockConflictInSession);
  EXPECT_EQ(writer.Write(), kLockTimeout);
  // The exception is made only now, so the text must have been kept from the refusal before it.
  EXPECT_THAT(EnxBaseException(kLockTimeout).what(),
              AllOf(HasSubstr("The requested exclusive transaction lock for table \"T\" could not "
                              "be granted due to a conflicting shared transaction lock."),
                    HasSubstr("Username: tester")));
}

// First the inner level makes the link, and its rollback frees the table for the other client.
// Then the outer level reads first, and the link outlives the inner level.
TEST_F(TransactionTest, ALinkBelongsToTheLevelThatFirstRead) {
  const Client client(database);
  const Client other(Connect());
  client.Start();
  ASSERT_EQ(client.Write(), kSuccess);
  ASSERT_EQ(database->TransactionRollback(), kSuccess);
  EXPECT_EQ(other.Write(), kSuccess);
  // Now the other client has the exclusive link, which keeps out even a reader.
  EXPECT_EQ(client.Read(), kLockTimeout);
  ASSERT_EQ(other.database->TransactionRollback(), kSuccess);

  ASSERT_EQ(client.Read(), kSuccess);
  client.Start();
  // Turns the shared link of level 0 into an exclusive one. The rollback of level 1 does not turn
  // it back, which is why the other client can't even read at the end.
  ASSERT_EQ(client.Write(), kSuccess);
  ASSERT_EQ(database->TransactionRollback(), kSuccess);
  other.Start();
  EXPECT_EQ(other.Read(), kLockTimeout);
}

TEST_F(TransactionTest, ASnapshotReadsBesideAWriterAndKeepsTheTableOpen) {
  Client snapshot(Connect(), true);
  {
    // This cursor has to be closed before the table is deleted below, so that it can't be the
    // reason for the refusal.
    Pairs seen(*snapshot.database, "T");
    EXPECT_EQ(seen.Get(1), std::nullopt);
    Pairs(*database, "T").Put(1, 1);
    EXPECT_EQ(seen.Get(1), std::nullopt);
  }
  EXPECT_EQ(snapshot.Write(), kTableReadOnly);
  // Without the use, only the link of the snapshot's transaction is left to keep the table open.
  snapshot.use.reset();
  EXPECT_EQ(database->TableDelete("T", ""), kTableOpen);
}

TEST_F(TransactionTest, AStartWithTablesTakesAllOrStartsNothing) {
  BuildPairs(*database, "U");
  const Pairs t(*database, "T");
  const Pairs u(*database, "U");
  const Client reader(Connect());
  ASSERT_EQ(reader.Read(), kSuccess);
  // U is free and stands before T, which the reader holds. So a start that takes them in this
  // order has U already when it fails.
  const std::array cursors = {u.Cursor(), t.Cursor()};
  EXPECT_EQ(database->TransactionStartWith(false, false, cursors), kLockTimeout);
  // The cursors belong to the other database, so they are no valid handles here.
  EXPECT_EQ(reader.database->TransactionStartWith(false, false, cursors), kInvalidHandle);
  EXPECT_EQ(Level(), -1);
  // Would be refused if the failed start had kept its link to U.
  Pairs(*reader.database, "U").Put(1, 1);
}

TEST_F(TransactionTest, ThreadsThatReadPassAWaitingWriter) {
  const Client reader(database);
  const Client writer(Connect());
  const Client late(Connect());
  ASSERT_EQ(reader.Read(), kSuccess);
  auto written = writer.WaitToWrite();
  // Waiting alone keeps nobody out: a reader is measured against the links that are granted, and
  // those are shared.
  EXPECT_EQ(late.Read(), kSuccess);
  ASSERT_EQ(reader.database->TransactionCommit(), kSuccess);
  ASSERT_EQ(late.database->TransactionCommit(), kSuccess);
  EXPECT_EQ(written.get(), kSuccess);
}

// Both hold a shared link and want the exclusive one, so each would wait for the other forever.
// One of them has to give way.
TEST_F(TransactionTest, OfTwoThreadsThatWouldBecomeTheWriterTheSecondIsRolledBack) {
  BuildPairs(*database, "U");
  const Client first(Connect());
  const Client second(database);
  Pairs earlier(*database, "U");
  earlier.Put(1, 1);
  // Pair (1, 1) belongs to level 0 and (2, 2) to level 1, which also makes the link to "T". Level
  // 2 then asks for the upgrade.
  second.Start();
  earlier.Put(2, 2);
  ASSERT_EQ(first.Read(), kSuccess);
  ASSERT_EQ(second.Read(), kSuccess);
  second.Start();
  auto written = first.WaitToWrite();
  EXPECT_EQ(second.Write(), kDeadlock);
  // Succeeds before the second client has called a rollback, so the deadlock itself must have
  // taken away its link.
  EXPECT_EQ(written.get(), kSuccess);

  // Levels 2 and 1 are lost, but the program still has to end each of them. Level 0 is older than
  // the link and may commit, so (1, 1) survives and (2, 2) does not.
  for (int level = 2; level > 0; --level) {
    EXPECT_EQ(database->TransactionCommit(), kDeadlock);
    EXPECT_EQ(database->TransactionRollback(), kSuccess);
  }
  EXPECT_EQ(database->TransactionCommit(), kSuccess);
  EXPECT_THAT(earlier.Walk(), ElementsAre(Pair(1, 1)));
}

TEST_F(TransactionTest, ThreadsThatGiveUpServeThoseBehindThem) {
  const Client reader(database);
  const Client upgrading(Connect());
  const Client behind(Connect());
  ASSERT_EQ(reader.Read(), kSuccess);
  ASSERT_EQ(upgrading.Read(), kSuccess);
  auto upgraded = upgrading.WaitToWrite();
  auto written = behind.WaitToWrite();
  // Ends the wait for the upgrade from outside. The request must vanish from the queue with it, or
  // the releases below would try to serve a wait that is over.
  upgrading.database->Session().Failed(false);
  EXPECT_EQ(upgraded.get(), kTimeout);
  ASSERT_EQ(upgrading.database->TransactionRollback(), kSuccess);
  ASSERT_EQ(reader.database->TransactionRollback(), kSuccess);
  EXPECT_EQ(written.get(), kSuccess);
}

// A commit has to wait for a short read, but not for a long one, which goes on with the state it
// began with.
TEST_F(TransactionTest, ThreadsCommitOnlyWhenASingleRowIsRead) {
  const auto writer = Connect();
  Pairs written(*writer, "T");
  const auto use = database->sdUseTable({.table = "T"});
  const auto count = [&](const ContentLock& lock) {
    const BlockScope scope;
    return use->Table().RecordEngine().GetRecordCount(lock.Transaction());
  };
  std::future<void> commit;
  {
    const ContentLock lock(*use, nullptr, ContentUse::kOneRow);
    commit = std::async(std::launch::async, [&] { written.Put(1, 1); });
    while (!use->Root().Gate().Closed()) std::this_thread::yield();
    // The gate is closed, yet the commit can't go on while the lock is held. The row is not to be
    // seen until then.
    EXPECT_EQ(commit.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
    EXPECT_EQ(count(lock), 0u);
  }
  commit.get();

  // A long read holds nobody up, and sees nothing new.
  const ContentLock many(*use, nullptr, ContentUse::kManyRows);
  EXPECT_EQ(count(many), 1u);
  written.Put(2, 2);
  // Taken after the second row was committed, but it still counts 1: as long as the long read
  // lasts, a further lock on the same use sees the same state.
  EXPECT_EQ(count(ContentLock(*use, nullptr, ContentUse::kOneRow)), 1u);
}

TEST_F(TransactionTest, AChangedDescriptionIsItsTransactionsAlone) {
  const auto other = Connect();
  Pairs(*database, "T").Put(1, 7);
  ASSERT_EQ(database->TransactionStart(false, false), kSuccess);
  AddIndexByValue(*database);
  EXPECT_EQ(IndexCount(*database), 3);
  EXPECT_EQ(IndexCount(*other), 2);
  // While the new description is uncommitted, nobody else can open a cursor.
  EXPECT_EQ(CodeOf([&] { OpenCursor(*other, "T"); }), kExclusiveUseRefused);
  const uint32_t generation = other->GetStructureGeneration();
  ASSERT_EQ(database->TransactionCommit(), kSuccess);
  EXPECT_NE(other->GetStructureGeneration(), generation);
  // The value 7 is already stored under key 1, so the committed index now binds the other session
  // as well.
  EXPECT_EQ(CodeOf([&] { Pairs(*other, "T").Put(2, 7); }), kKeyViolation);
}

TEST_F(TransactionTest, ASnapshotIsRefusedOldBlocksUnderANewDescription) {
  BuildPairs(*database, "Seen");
  const auto reader = Connect();
  // The reader's snapshot begins with a look at "Seen". Then one transaction changes "Seen" and
  // "T" together, and the reader opens "T" for the first time. Returns the code of that attempt.
  const auto read_behind = [&](FunctionRef<void()> change) {
    nxCheckErrorCode(reader->TransactionStart(false, true));
    (void)Pairs(*reader, "Seen").Get(1);
    nxCheckErrorCode(database->TransactionStart(false, false));
    Pairs(*database, "Seen").Put(1, 1);
    change();
    nxCheckErrorCode(database->TransactionCommit());
    const ErrorCode result = CodeOf([&] { EXPECT_THAT(Pairs(*reader, "T").Walk(), IsEmpty()); });
    nxCheckErrorCode(reader->TransactionRollback());
    return result;
  };
  // With a new index the old blocks no longer fit the description. With only a new row they do,
  // and the snapshot finds "T" still empty.
  EXPECT_EQ(read_behind([&] { AddIndexByValue(*database); }), kExclusiveUseRefused);
  EXPECT_EQ(read_behind([&] { Pairs(*database, "T").Put(1, 1); }), kSuccess);
}

TEST_F(TransactionTest, ARollbackBringsTheIndicesBack) {
  Pairs(*database, "T").Put(1, 7);
  Pairs(*database, "T").Put(2, 7);
  // Fails on the two equal values and must leave the description as it was.
  EXPECT_EQ(CodeOf([&] { AddIndexByValue(*database); }), kKeyViolation);
  EXPECT_EQ(IndexCount(*database), 2);

  ASSERT_EQ(database->TransactionStart(false, false), kSuccess);
  // Makes the values differ, so that the unique index can be built this time. With it there are
  // three indices, and all three are dropped.
  Pairs(*database, "T").Put(2, 8);
  AddIndexByValue(*database);
  ASSERT_EQ(database->TableDropIndex("T", "", "ById", 0), kSuccess);
  for (int i = 0; i < 2; ++i) ASSERT_EQ(database->TableDropIndex("T", "", "", 0), kSuccess);
  EXPECT_EQ(IndexCount(*database), 0);
  ASSERT_EQ(database->TransactionRollback(), kSuccess);

  // A third row with the value 7 or a repeated one would be refused if "ByValue" had survived the
  // rollback. The restart shows that the file agrees with memory.
  Pairs(*database, "T").Put(3, 7);
  Restart();
  EXPECT_THAT(Pairs(*database, "T").Walk(), ElementsAre(Pair(1, 7), Pair(2, 7), Pair(3, 7)));
}

TEST_F(TransactionTest, AnUnnamedTableEndsWithItsLastUseEvenInATransaction) {
  TnxDataDictionary dictionary;
  DescribePairs(dictionary);
  ASSERT_EQ(database->TransactionStart(false, true), kSuccess);
  auto use = database->sdCreateUnnamedTable(dictionary);
  const auto cursor = DatabaseServices::Instance().make_cursor(*database, std::move(use), 0);
  auto record = cursor->RecordBufferAlloc();
  // The transaction is a snapshot and could not write to "T", but a table of its own it may fill.
  ASSERT_EQ(cursor->RecordInsert(TnxLockType::nxltNoLock, record), kSuccess);
  ASSERT_EQ(cursor->Close(), kSuccess);
  // Closing the cursor ended the last use, so the table is gone before the commit, which must cope
  // with that.
  EXPECT_EQ(engine.TableCount(), 0);
  EXPECT_EQ(database->TransactionCommit(), kSuccess);
}

TEST_F(TransactionTest, ARecordIsChangedOnlyByWhoKnowsItsRevision) {
  TnxDataDictionary dictionary;
  dictionary.FieldsDescriptor().AddField("Revision", "", {.type = TnxFieldType::nxtRecRev});
  const auto use = database->sdCreateUnnamedTable(dictionary);
  std::vector<std::byte> stored(dictionary.FieldsDescriptor().RecordLength());
  dictionary.FieldsDescriptor().InitRecord(stored.data());
  auto first = stored;
  auto second = stored;
  // The revisions agree, so the check passes and raises the one in the new record to 1. The second
  // copy still has the old revision and is refused.
  EXPECT_EQ(use->Table().sbtCheckRecRev(stored.data(), first.data()), kSuccess);
  EXPECT_EQ(Load<uint32_t>(first.data()), 1u);
  EXPECT_EQ(use->Table().sbtCheckRecRev(first.data(), second.data()), kRecordChangedByOther);
}

TEST_F(TransactionTest, ATableCountsAsChangedOnceItsCommitShows) {
  const Pairs watched(*database, "T");
  // A second use of the same table must not make it appear twice in the list.
  const Pairs twice(*database, "T");
  const auto changed = [&] {
    TnxStrings tables;
    nxCheckErrorCode(database->GetChangedTables(tables));
    return tables;
  };
  const Client writer(Connect());
  Pairs(*writer.database, "T").Put(1, 1);
  (void)changed();
  ASSERT_EQ(writer.database->TransactionCommit(), kSuccess);
  // The change counts from the commit, not from the Put before it. Asking also resets the list, so
  // the next call finds nothing.
  EXPECT_THAT(changed(), ElementsAre("T"));
  EXPECT_THAT(changed(), IsEmpty());
}

}  // namespace
}  // namespace nx
