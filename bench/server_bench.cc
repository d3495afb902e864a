/*
 * Runs the same row work through this engine's sessions and through SQLite, and reports the two
 * times under one name. Ours and Theirs share their method names, so each workload is one generic
 * lambda that Clients::Compare runs over either side. A Host holds the folder and the engine that
 * the clients work in, so it has to outlive them. The first client of a table gets an index count
 * above 0 and builds it, and later clients pass 0 and just open it. The large-table and
 * small-table groups each get a Host of their own.
 */
#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>
#include <deque>
#include <numeric>
#include <random>
#include <thread>
#include <vector>

#include "bench/bench.h"
#include "bench/peer.h"
#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/server/cursor/table_cursor.h"
#include "engine/server/register_classes.h"
#include "engine/server/session/server_engine.h"
#include "engine/storage/journal/journal.h"

// Sessions and cursors beside SQLite's prepared statements in WAL mode. Both have all rows in
// memory, hand each row out as a copy, and have a commit on the disk before it returns.

namespace {

using namespace nx;
using namespace nx::peer;

constexpr int64_t kRows = 1'000'000;
constexpr size_t kChanges = 100'000;
constexpr size_t kThreads = 8;

// A key, two numbers and a value, in a record of ours.
constexpr size_t kFirst = 8;
constexpr size_t kSecond = 16;
// The key is at byte 0, the numbers at 8 and 16 and the value at 24 to 103, so with the last four
// bytes a Row has 108. The offsets have to agree with the fields that Describe adds, in their
// order.
constexpr size_t kValue = 24;
constexpr size_t kValueLength = 80;
using Row = std::array<std::byte, kValue + kValueLength + 4>;

// Everything follows from the key, so both sides store equal rows: key 100 gives 791,900 % 100,003
// = 91,879 in the first number and 100 in the second. The value bytes stay zero.
Row MakeRow(int64_t key) {
  Row row{};
  Store<int64_t>(row, 0, key);
  Store<int64_t>(row, kFirst, key * 7919 % 100'003);
  Store<int64_t>(row, kSecond, key % 1000);
  return row;
}

using Keys = std::vector<int64_t>;
// Counts from 1, as RandomKeys does; there is no row with key 0.
Keys KeysUpTo(int64_t count) {
  Keys keys(static_cast<size_t>(count));
  std::iota(keys.begin(), keys.end(), 1);
  return keys;
}
// The fixed seed gives both sides the same keys. Each lies in 1 to kRows, so a Find on the filled
// large table hits a row; a key can occur more than once.
Keys RandomKeys(size_t count, size_t seed) {
  std::mt19937_64 random(seed);
  Keys keys(count);
  for (int64_t& key : keys) key = 1 + static_cast<int64_t>(random() % kRows);
  return keys;
}

// The first indexed_fields fields get an index each: 1 means only k, 3 means k, a and b. Only the
// index on k forbids duplicates, since the numbers in a and b repeat.
std::shared_ptr<TnxDataDictionary> Describe(int32_t indexed_fields) {
  auto dictionary = std::make_shared<TnxDataDictionary>();
  TnxFieldsDescriptor& fields = dictionary->FieldsDescriptor();
  for (const char* name : {"k", "a", "b"}) fields.AddField(name, "", {TnxFieldType::nxtInt64});
  fields.AddField("v", "", {TnxFieldType::nxtByteArray, kValueLength});
  // With indexed_fields 0 the loop adds nothing and the dictionary stays without an indices
  // descriptor, which is the form UseResult takes for its result set.
  dictionary->RemoveIndicesDescriptor();
  for (int32_t field = 0; field < indexed_fields; ++field) {
    TnxIndexDescriptor& index = dictionary->EnsureIndicesDescriptor().AddIndex(
        fields.FieldDescriptor(field).Name(), 0,
        field == 0 ? TnxIndexDups::idNone : TnxIndexDups::idAll, "");
    static_cast<TnxCompKeyDescriptor&>(index.KeyDescriptor()).Add(field);
  }
  dictionary->CheckValid(true);
  return dictionary;
}

struct Host {
  // The classes, the options and the journal kind are all set before Open, so that the engine
  // opens with them.
  Host() {
    RegisterServerClasses();
    engine.SetOptions(seoForceFailSafe);
    // As in our programs: only with this kind do the commits of several sessions share syncs.
    Tnx1xJournalEngine::SetJournalEngineClass("Tnx1xCommitJournalEngine");
    engine.SetMaxRAM(2048);
    engine.Open();
  }

  // Declared before the engine and so destroyed after it: the engine's files keep their folder
  // until the engine is gone.
  Folder folder;
  TnxServerEngine engine;
};

// A session with a cursor on one table, which it builds anew when told its indices.
class Ours {
 public:
  Ours(Host& host, const std::string& table, int32_t indices = 0) {
    constexpr uint32_t kTimeout = 600'000;
    std::shared_ptr<TnxAbstractSession> session;
    nxCheckErrorCode(host.engine.SessionOpen(session, "bench", "", "", kTimeout));
    session_ = session;
    nxCheckErrorCode(session->DatabaseOpen(database_, "Path", host.folder / "", nullptr,
                                           TnxOpenMode::omReadWrite, TnxShareMode::smShared,
                                           kTimeout));
    if (indices > 0)
      nxCheckErrorCode(database_->TableBuild(true, table, "", *Describe(indices),
                                             TnxTableScope::tsPersistent, false));
    // Opened after TableBuild, so that the cursor belongs to the new table and not to the one it
    // replaced.
    nxCheckErrorCode(database_->CursorOpen(cursor_, table, "", TnxOpenMode::omReadWrite,
                                           TnxShareMode::smShared, kTimeout, false));
  }

  void Begin() { nxCheckErrorCode(database_->TransactionStart(true, false)); }
  void Commit() { nxCheckErrorCode(database_->TransactionCommit()); }
  void Insert(int64_t key) {
    row_ = MakeRow(key);
    nxCheckErrorCode(cursor_->RecordInsert(TnxLockType::nxltNoLock, row_));
  }
  // row_ supplies the key and also receives the record, so the found row is left there for Change
  // to work on.
  void Find(int64_t key) {
    Store<int64_t>(row_, 0, key);
    nxCheckErrorCode(cursor_->RecordGetForKey({row_}, row_, true, true));
  }
  // Relies on Find having filled the whole of row_: only the first number is altered, and the rest
  // goes back as it was read.
  void Change(int64_t key) {
    Find(key);
    Store<int64_t>(row_, kFirst, Load<int64_t>(row_, kFirst) + 1);
    nxCheckErrorCode(cursor_->RecordModify(row_, true));
  }
  void ReadAll() { ReadAll(*cursor_); }

  // Fills a result set directly through its row list, without RecordInsert, and then reads it in
  // the same batches as a table. The cast needs the server's own database class, so this works
  // only with an engine in the same process.
  void UseResult(const Keys& keys) {
    const auto result = TnxServerTableCursor::CreateResultSet(
        static_cast<TnxServerDatabase&>(*database_), result_dictionary_, 0);
    for (const int64_t key : keys) std::ranges::copy(MakeRow(key), result->LightRows()->Append());
    ReadAll(*result);
    nxCheckErrorCode(result->Close());
  }

 private:
  // Two codes matter here. The returned one has to pass nxCheckErrorCode on every turn, while the
  // one at the start of batch_ ends the loop as soon as it is not kSuccess. The batch is therefore
  // fetched before the first test.
  void ReadAll(TnxAbstractCursor& cursor) {
    nxCheckErrorCode(cursor.SetToBegin());
    do {
      nxCheckErrorCode(cursor.RecordGetBatch(INT32_MAX, {}, batch_, 100, true));
    } while (Load<ErrorCode>(batch_.Memory()) == ErrorCode::kSuccess);
  }

  // First of the three handles, so the cursor and the database are released before the session
  // they came from.
  Owned<TnxAbstractSession> session_;
  std::shared_ptr<TnxAbstractDatabase> database_;
  std::shared_ptr<TnxAbstractCursor> cursor_;
  const std::shared_ptr<const TnxDataDictionary> result_dictionary_ = Describe(0);
  Row row_{};
  TnxMemoryStream batch_;
};

// A connection to a file with that one table.
class Theirs : public Peer {
 public:
  // Build is called in the initializer of insert_, the first member, because t and r must exist
  // before the statements that name them are made. In WAL mode, synchronous = FULL syncs the log
  // at each commit, which matches what is asked of the other side.
  Theirs(Host& host, const std::string& file, int32_t indices = 0)
      : Peer(host.folder / file.c_str(),
             {"busy_timeout = 600000", "journal_mode = WAL", "synchronous = FULL",
              "cache_size = -500000", "mmap_size = 2000000000", "temp_store = MEMORY"}),
        insert_(Build(indices), "INSERT INTO t VALUES(?, ?, ?, ?)") {}

  void Begin() { Run("BEGIN"); }
  void Commit() { Run("COMMIT"); }
  void Insert(int64_t key) { Insert(insert_, key); }
  void Find(int64_t key) {
    find_.Bind(1, key).Run([&](sqlite3_stmt* row) { Take(row); });
  }
  void Change(int64_t key) { change_.Bind(1, key).Run(); }
  void ReadAll() {
    all_.ForEach([&](sqlite3_stmt* row) { Take(row); });
  }

  // Its table is only emptied, which spares it a change of the schema.
  void UseResult(const Keys& keys) {
    // One transaction covers filling, reading and emptying; without it each INSERT would be a
    // transaction of its own.
    Begin();
    for (const int64_t key : keys) Insert(insert_result_, key);
    result_.ForEach([&](sqlite3_stmt* row) { Take(row); });
    clear_result_.Run();
    Commit();
  }

 private:
  // With 0 the table t is left alone, 1 creates it with its primary key only, and 3 adds the
  // indices on a and b. The temporary table r belongs to one connection, so every client needs its
  // own, whatever the count.
  Peer& Build(int32_t indices) {
    if (indices > 0)
      Run("DROP TABLE IF EXISTS t; CREATE TABLE t(k INTEGER PRIMARY KEY, a INT, b INT, v BLOB)");
    if (indices > 1) Run("CREATE INDEX ta ON t(a); CREATE INDEX tb ON t(b)");
    Run("CREATE TEMP TABLE r(k INT, a INT, b INT, v BLOB)");
    return *this;
  }
  // Parameters count from 1 and offsets from 0: parameters 1, 2 and 3 come from bytes 0, 8 and 16,
  // and parameter 4 is the 80 bytes from 24.
  void Insert(Statement& statement, int64_t key) {
    row_ = MakeRow(key);
    for (size_t i = 0; i < 3; ++i)
      statement.Bind(static_cast<int>(i) + 1, Load<int64_t>(row_, 8 * i));
    statement.Bind(4, Bytes(row_).subspan(kValue, kValueLength)).Run();
  }
  // Copies every column into row_, so that a row costs a copy here as well. The memcpy expects a
  // blob of at least kValueLength bytes, which holds because Insert always binds that many.
  void Take(sqlite3_stmt* row) {
    for (size_t i = 0; i < 3; ++i)
      Store<int64_t>(row_, 8 * i, sqlite3_column_int64(row, static_cast<int>(i)));
    std::memcpy(&row_[kValue], sqlite3_column_blob(row, 3), kValueLength);
    Keep(row_);
  }

  Statement insert_;
  Statement find_{*this, "SELECT * FROM t WHERE k = ?"};
  Statement change_{*this, "UPDATE t SET a = a + 1 WHERE k = ?"};
  Statement all_{*this, "SELECT * FROM t ORDER BY k"};
  Statement insert_result_{*this, "INSERT INTO r VALUES(?, ?, ?, ?)"};
  Statement result_{*this, "SELECT * FROM r"};
  Statement clear_result_{*this, "DELETE FROM r"};
  Row row_{};
};

// One client of each side for each thread.
struct Clients {
  // Both deques grow together, so the same index stands for the same table on both sides, "large"
  // here and "large.db" there.
  void Add(Host& host, const std::string& table, int32_t indices) {
    ours.emplace_back(host, table, indices);
    theirs.emplace_back(host, table + ".db", indices);
  }
  // `work` gets the clients of one side.
  template <typename Work>
  void Compare(Bench& bench, std::string_view name, size_t amount, Work work) {
    bench.Compare(
        name, static_cast<double>(amount), [&] { work(ours); }, [&] { work(theirs); }, 3);
  }

  // A deque leaves its elements in place as it grows. The statements of Theirs are made from the
  // address of their client, which a growing vector would move.
  std::deque<Ours> ours;
  std::deque<Theirs> theirs;
};

template <typename Work>
void OnThreads(size_t count, Work work) {
  // The destructors of the threads join them, so the function returns only when all work is done,
  // and callers may capture their locals by reference.
  std::vector<std::jthread> threads;
  for (size_t i = 0; i < count; ++i) threads.emplace_back(work, i);
}

template <typename Client>
void InsertAll(Client& client, const Keys& keys) {
  client.Begin();
  for (const int64_t key : keys) client.Insert(key);
  client.Commit();
}

void CompareOnLargeTable(Bench& bench, Host& host) {
  Clients clients;
  clients.Add(host, "large", 1);
  InsertAll(clients.ours[0], KeysUpTo(kRows));
  InsertAll(clients.theirs[0], KeysUpTo(kRows));
  // Moves the million new rows from the log into the database file and empties the log, so that
  // the reads below find them in the file. It runs while this is the only connection.
  clients.theirs[0].Run("PRAGMA wal_checkpoint(TRUNCATE)");
  std::vector<Keys> keys;
  for (size_t i = 0; i < kThreads; ++i) {
    // Client 0 has built and filled the table by now, so the others pass 0; any other count would
    // replace it.
    if (i > 0) clients.Add(host, "large", 0);
    keys.push_back(RandomKeys(kChanges, i));
  }
  // Thread i uses client i and key list i alone, so no client is shared between threads. The count
  // may not exceed kChanges, the length of each list.
  const auto read = [&](auto& side, size_t threads, size_t count = kChanges) {
    OnThreads(threads, [&](size_t i) {
      for (const int64_t key : std::span(keys[i]).first(count)) side[i].Find(key);
    });
  };

  clients.Compare(bench, "server.read.point", kChanges, [&](auto& side) { read(side, 1); });
  clients.Compare(bench, "server.read.point.8", kThreads * kChanges,
                  [&](auto& side) { read(side, kThreads); });
  clients.Compare(bench, "server.read.batch", kRows, [](auto& side) { side[0].ReadAll(); });
  // All changes share one transaction, so the cost of its single commit is spread over 100,000 of
  // them.
  clients.Compare(bench, "server.update", kChanges, [&](auto& side) {
    side[0].Begin();
    for (const int64_t key : keys[0]) side[0].Change(key);
    side[0].Commit();
  });

  // The peer's readers would map their file anew after each commit.
  for (Theirs& client : clients.theirs) client.Run("PRAGMA mmap_size = 0");
  constexpr size_t kMixedReads = 30'000;
  // Only reads are counted, 7 * 30,000 = 210,000 of them. Clients 0 to 6 read while the last one,
  // with its own keys, writes.
  clients.Compare(bench, "server.mixed", (kThreads - 1) * kMixedReads, [&](auto& side) {
    // Writes for as long as the readers run: when read returns, the destructor of this jthread
    // requests the stop and joins. There is no Begin, so each change is a transaction of its own.
    const std::jthread writer([&](const std::stop_token& stop) {
      for (size_t i = 0; !stop.stop_requested(); ++i) side.back().Change(keys.back()[i % kChanges]);
    });
    read(side, kThreads - 1, kMixedReads);
  });
}

// Each round begins with an empty table.
template <typename Client>
double TimeInserts(Host& host, const std::string& table) {
  const Keys keys = KeysUpTo(kChanges);
  double best = std::numeric_limits<double>::infinity();
  for (int round = 0; round < 5; ++round) {
    // Building the table and opening the client stay outside the timed part. The client ends with
    // its round, before the next one replaces the table.
    Client client(host, table, 3);
    best = std::min(best, Bench::Time([&] { InsertAll(client, keys); }));
  }
  return best / kChanges;
}

void CompareOnSmallTables(Bench& bench, Host& host) {
  if (bench.Wants("server.insert"))
    bench.Report("server.insert", TimeInserts<Ours>(host, "new"),
                 TimeInserts<Theirs>(host, "new.db"));

  Clients clients;
  // A table for each thread, so the threads don't meet on rows; on the other side even the files
  // are separate.
  for (size_t i = 0; i < kThreads; ++i) clients.Add(host, fmt::format("own{}", i), 1);
  constexpr size_t kCommits = 100;
  // Shared by the threads, both sides and all repetitions. A run uses 800 keys, so the next one
  // starts at 801 and never meets a key that is already in a table.
  std::atomic<int64_t> last_key = 0;
  clients.Compare(bench, "server.commit.8", kThreads * kCommits, [&](auto& side) {
    OnThreads(kThreads, [&](size_t i) {
      // Without Begin, every insert has its own commit, which is what this line measures.
      for (size_t n = 0; n < kCommits; ++n) side[i].Insert(++last_key);
    });
  });

  constexpr size_t kResults = 100;
  const Keys rows = KeysUpTo(1000);
  clients.Compare(bench, "server.result", kResults * rows.size(), [&](auto& side) {
    for (size_t n = 0; n < kResults; ++n) side[0].UseResult(rows);
  });
}

}  // namespace

void server_bench(nx::Bench& bench) {
  const auto wants = [&](std::initializer_list<std::string_view> names) {
    return std::ranges::any_of(names, [&](std::string_view name) { return bench.Wants(name); });
  };
  // The Host lives until the end of the statement that makes it, so the first engine is closed
  // before the second one opens.
  if (wants({"server.read.point.8", "server.read.batch", "server.update", "server.mixed"}))
    CompareOnLargeTable(bench, *std::make_unique<Host>());
  if (wants({"server.insert", "server.commit.8", "server.result"}))
    CompareOnSmallTables(bench, *std::make_unique<Host>());
}
