// Several sessions keep one ledger. Each has entries of its own, which a plain model follows, and
// adds what they are worth to accounts that all share, in the same transaction. So whoever sees the
// table at one moment finds the accounts worth as much as all entries, unless an update was lost.

#include <cstdlib>
#include <deque>
#include <map>
#include <random>
#include <thread>

#include "engine/server/cursor/cursor_testing.h"

namespace nx {
namespace {

using enum ErrorCode;
using Entries = std::map<int32_t, int32_t>;  // values by id

constexpr int32_t kAccounts = 3;  // the ids below it
constexpr int32_t kClerks = 4;
constexpr int32_t kIdsOfClerk = 30;
// Clerk 0 has the ids 100 to 129 and clerk 3 those from 400 to 429, so clerks never share an
// entry, nor does an entry's id meet an account's.
constexpr int32_t FirstIdOf(int32_t clerk) { return (clerk + 1) * 100; }

// In one call.
Entries ReadAll(Client& ledger) {
  TnxMemoryStream batch;
  nxCheckErrorCode(ledger->SetToBegin());
  nxCheckErrorCode(ledger->RecordGetBatch(INT32_MAX, {}, batch, 0, true));
  const Bytes bytes = batch.Memory();
  // So many records are asked for that the batch has to end with the end of the table. Any other
  // code in it means an incomplete read.
  if (Load<ErrorCode>(bytes) != kEndOfTable) throw EnxBaseException(Load<ErrorCode>(bytes));
  Entries entries;
  // The error code is at 0, the number of records at 4 and the first record at 12. From one record
  // to the next it is the record's length and 4 bytes more.
  for (size_t i = 0, at = 12; i < Load<uint32_t>(bytes, 4); ++i, at += 4 + ledger.record.size())
    entries[Load<int32_t>(bytes, at)] = Load<int32_t>(bytes, at + 4);
  return entries;
}

int32_t Imbalance(const Entries& all) {
  int32_t sum = 0;
  // Accounts count positively, entries negatively: accounts of 3, 0 and 0 with entries of 2 and 1
  // give 0.
  for (const auto& [id, value] : all) sum += id < kAccounts ? value : -value;
  return sum;
}

Entries Between(const Entries& all, int32_t from, int32_t below) {
  return {all.lower_bound(from), all.lower_bound(below)};
}

// One thread's work on the ledger, with the model of its own entries. Work opens sessions and
// plays rounds in them; each transaction adds to the commits, which Settle checks against the
// table at the start of a session and the test compares with the disks after power cuts.
class Clerk {
 public:
  // What the clerk's entries were, or may have been, from one step of the disk on.
  struct Commit {
    Entries entries;
    size_t begun;
    // Stays at the maximum while it isn't known whether the commit succeeded.
    size_t done = SIZE_MAX;
  };

  Clerk(TestServer& server, int32_t number, uint32_t seed)
      : server_(server), first_id_(FirstIdOf(number)), random_(seed) {}

  // Waits that run out, deadlocks, cancels and kicks end the session; the next one finds the last
  // commit whole or not at all.
  void Work(int rounds, std::span<Clerk* const> others) {
    // A round is counted before it is played, so one that fails isn't repeated and the next
    // session goes on with the rest.
    while (rounds > 0) {
      const auto session = server_.OpenSession();
      {
        // Other clerks fetch this pointer in order to kick the session.
        const std::lock_guard lock(mutex_);
        session_ = session;
      }
      try {
        database_ = TestServer::OpenDatabase(*session, "/db/", 100);
        ledger_.emplace(*database_, "Ledger");
        Settle();
        while (rounds-- > 0) Round(*others[static_cast<size_t>(Below(kClerks))]);
      } catch (const EnxBaseException& error) {
        EXPECT_TRUE(IsExpected(error.Code())) << error.what();
      }
      session->Lock().Failed(true, true);
      // The cursor has to go before its session is closed.
      ledger_.reset();
      EXPECT_EQ(session->Close(), kSuccess);
    }
  }

  // Starts with an empty ledger that was done at step 0, so there is a last commit to compare with
  // from the beginning.
  std::vector<Commit> commits = {{{}, 0, 0}};

 private:
  static bool IsExpected(ErrorCode code) {
    return code == kLockTimeout || code == kDeadlock || code == kTimeout ||
           code == kInvalidHandle || code == kRecordLocked || code == kRecordLockFailed ||
           code == kFileLocked || code == kTransactionCorrupted;
  }
  int32_t Below(int32_t limit) {
    return static_cast<int32_t>(random_() % static_cast<uint32_t>(limit));
  }

  void Settle() {
    const Entries found = Between(ReadAll(*ledger_), first_id_, first_id_ + kIdsOfClerk);
    // The last session may have ended in the middle of a commit. If the table doesn't show that
    // commit, it is dropped, and the one before it must be what is found.
    if (commits.back().done == SIZE_MAX && found != commits.back().entries) commits.pop_back();
    EXPECT_EQ(found, commits.back().entries);
    // A commit whose outcome was open counts as done from now on; one that was done keeps its
    // earlier step.
    commits.back().done = std::min(commits.back().done, server_.disk.Steps());
  }

  void Round(Clerk& other) {
    // Of 40 cases 1 kicks a session, 7 check the balance, 4 read twice in one transaction, 8
    // browse and 20 change something.
    const int32_t choice = Below(40);
    if (choice == 0) {
      // Held only to copy the pointer, which keeps the session alive even if its clerk drops it
      // meanwhile. The other clerk may be this one.
      std::unique_lock lock(other.mutex_);
      const auto session = other.session_;
      lock.unlock();
      if (session != nullptr) session->Lock().Failed(Below(2) == 0, false);
    } else if (choice < 8) {
      EXPECT_EQ(Imbalance(ReadAll(*ledger_)), 0);
    } else if (choice < 12) {
      nxCheckErrorCode(database_->TransactionStart(false, true));
      const Entries first = ReadAll(*ledger_);
      EXPECT_EQ(Imbalance(first), 0);
      // Both reads are in one transaction, so going record by record must give what the batch
      // gave, whatever other clerks commit in between.
      EXPECT_EQ(Step(0, INT32_MAX), first);
      nxCheckErrorCode(database_->TransactionCommit());
    } else if (choice < 20) {
      // Needs no transaction, since nobody else changes this clerk's entries.
      Browse(commits.back().entries);
    } else {
      Transaction();
    }
  }

  // Record by record, in either direction.
  Entries Step(int32_t from, int32_t below) {
    Client& ledger = *ledger_;
    const bool forward = Below(2) == 0;
    nxCheckErrorCode(ledger.Range(from, below));
    if (!forward) nxCheckErrorCode(ledger->SetToEnd());
    Entries seen;
    // Only the end that belongs to the direction finishes the loop. The other end is an error here
    // like any other code.
    for (ErrorCode error;
         (error = forward ? ledger.Next() : ledger.Prior()) != EndOfTable(forward);) {
      nxCheckErrorCode(error);
      // Fails if the cursor meets the same id twice.
      EXPECT_TRUE(seen.emplace(ledger.Get(), ledger.Get(kValue)).second);
    }
    nxCheckErrorCode(ledger->RangeReset());
    return seen;
  }

  void Browse(const Entries& own) {
    const int32_t from = first_id_ + Below(kIdsOfClerk);
    // May reach past the clerk's last id, as from 129 to 138, but no ids are used there.
    Entries expected = Between(own, from, from + 10);
    if (Below(2) == 0) {
      ledger_->OnlyValue(1);
      std::erase_if(expected, [](const auto& entry) { return entry.second != 1; });
    }
    EXPECT_EQ(Step(from, from + 10), expected);
    nxCheckErrorCode((*ledger_)->FilterRemove(0));
  }

  void Transaction() {
    Entries own = commits.back().entries;
    nxCheckErrorCode(database_->TransactionStart(false, false));
    if (!Level(own, 0)) return nxCheckErrorCode(database_->TransactionRollback());
    // Noted before the commit starts. If the commit throws, the entry stays without a step at
    // which it was done, and Settle decides about it.
    commits.push_back({own, server_.disk.Steps()});
    nxCheckErrorCode(database_->TransactionCommit());
    commits.back().done = server_.disk.Steps();
  }

  // Says whether the level is to be committed.
  bool Level(Entries& own, int depth) {
    for (int32_t changes = 1 + Below(3); changes > 0; --changes) {
      if (depth < 2 && Below(4) == 0) {
        // The nested level works on a copy, which replaces the outer entries only if it is
        // committed. A rollback thus drops its changes from the model as well.
        Entries inner = own;
        nxCheckErrorCode(database_->TransactionStart(false, false));
        const bool keep = Level(inner, depth + 1);
        nxCheckErrorCode(keep ? database_->TransactionCommit() : database_->TransactionRollback());
        if (keep) own = inner;
      } else {
        Change(own);
      }
    }
    // The transaction has to see its own changes before they are committed, and none of a nested
    // level that was rolled back.
    Browse(own);
    return Below(5) != 0;
  }

  void Change(Entries& own) {
    Client& ledger = *ledger_;
    const int32_t id = first_id_ + Below(kIdsOfClerk);
    const int32_t value = Below(3);
    // A missing entry is worth 0, so the account below changes by the same difference in all
    // cases: from 2 to deleted is -2, from missing to 1 is +1.
    const int32_t before = own.contains(id) ? own[id] : 0;
    if (own.contains(id)) {
      nxCheckErrorCode(ledger.Find(id));
      nxCheckErrorCode(value == 0 ? ledger->RecordDelete({}) : ledger.Set(kValue, value).Modify());
    } else if (value != 0) {
      nxCheckErrorCode(ledger.New(id, value).Insert());
    }
    own.erase(id);
    if (value != 0) own[id] = value;
    // The account follows from the id, as 101 % 3 gives account 2. All clerks thus change the same
    // three records and get in each other's way.
    nxCheckErrorCode(ledger.Find(id % kAccounts));
    nxCheckErrorCode(ledger.Set(kValue, ledger.Get(kValue) + value - before).Modify());
  }

  TestServer& server_;
  const int32_t first_id_;
  std::mt19937 random_;
  std::shared_ptr<TnxServerDatabase> database_;
  std::optional<Client> ledger_;
  std::mutex mutex_;  // guards the next one
  std::shared_ptr<TnxServerSession> session_;
};

using History = std::vector<Clerk::Commit>;

// What was reported as done before the cut is there, or what was being committed then.
void ExpectOneOf(const History& history, size_t cut, const Entries& found) {
  bool possible = false;
  for (const Clerk::Commit& commit : history) {
    if (commit.begun > cut) break;
    // A commit that was done by the cut rules out all earlier ones; one still under way adds a
    // possibility. If A was done at 10 and B ran from 20 to 30, a cut at 25 allows both, and one
    // at 35 only B.
    possible = (possible && commit.done > cut) || commit.entries == found;
  }
  EXPECT_TRUE(possible) << "cut at step " << cut;
}

// NX_LONG_RUN=N tries so many seeds.
TEST(CursorModel, ThreadsKeepALedgerThroughKicksAndPowerCuts) {
  const char* const long_run = std::getenv("NX_LONG_RUN");
  for (uint32_t seed = 0; seed < (long_run == nullptr ? 2 : std::stoul(long_run)); ++seed) {
    SCOPED_TRACE(seed);
    std::vector<History> histories;
    std::map<size_t, Disk> cuts;
    {
      TestServer server;
      BuildNotes(*server.Connect(), "Ledger");
      for (int32_t id = 0; id < kAccounts; ++id)
        nxCheckErrorCode(Client(*server.Connect(), "Ledger").New(id).Insert());
      // Taken after the accounts are stored, so that every cut finds them on the disk.
      const size_t first_step = server.disk.Steps();

      // A deque leaves its elements where they are as it grows, which the pointers in `all` rely
      // on.
      std::deque<Clerk> clerks;
      std::vector<Clerk*> all;
      for (int32_t i = 0; i < kClerks; ++i)
        all.push_back(&clerks.emplace_back(server, i, seed * kClerks + static_cast<uint32_t>(i)));
      {
        // The threads are joined at the end of this block, so the commits can be read below
        // without a lock.
        std::vector<std::jthread> threads;
        for (Clerk* clerk : all) threads.emplace_back([&, clerk] { clerk->Work(100, all); });
      }
      for (const Clerk& clerk : clerks) histories.push_back(clerk.commits);
      EXPECT_EQ(server.engine.CursorCount(), 0);
      const size_t steps = server.disk.Steps() - first_step;
      EXPECT_GT(steps, 100U);
      for (size_t i = 1; i <= 8; ++i) {
        // Spreads eight cuts evenly over the run: with 800 steps they come 100, 200 and so on up
        // to 800 steps after the first.
        const size_t cut = first_step + steps * i / 8;
        cuts[cut] =
            server.disk.CutPower(cut, static_cast<RecordingFileSystem::Unsynced>(i % 3), seed);
      }
    }
    for (auto& [cut, disk] : cuts) {
      // Starts a new server on what the cut left. The ledger must balance there, and each clerk's
      // entries must match a commit that was possible at that step.
      TestServer server(std::move(disk));
      Client ledger(*server.Connect(), "Ledger");
      const Entries all = ReadAll(ledger);
      EXPECT_EQ(Imbalance(all), 0);
      for (int32_t i = 0; i < kClerks; ++i)
        ExpectOneOf(histories[static_cast<size_t>(i)], cut,
                    Between(all, FirstIdOf(i), FirstIdOf(i) + kIdsOfClerk));
    }
  }
}

}  // namespace
}  // namespace nx
