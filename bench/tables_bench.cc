/*
 * Times inserts, point reads, scans, updates, durable commits and blobs on a table of a 64-bit key
 * and a value, in our engine without a server and in SQLite. tables_bench chooses the cases, and
 * each Compare function gives Bench one piece of work for either side, with the same keys in the
 * same order. An Ours lays record, blob and index engines over one file and borrows an Engine,
 * which has to outlive it. The read cases and then the update case share one pair of filled
 * tables.
 */
#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <deque>
#include <memory>
#include <numeric>
#include <random>
#include <stdexcept>
#include <thread>
#include <vector>

#include "bench/bench.h"
#include "bench/peer.h"
#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/register_classes.h"
#include "engine/storage/file/storage_testing.h"
#include "engine/storage/index/index_bulk_builder.h"
#include "engine/storage/index/indices_engine.h"
#include "engine/storage/register_classes.h"
#include "engine/storage/table/blob_testing.h"

// Tables beside those of SQLite: the same rows, all in memory, one transaction for each piece of
// work, and nobody waits for the disk but where the name says "durable".

namespace {

using namespace nx;
using namespace nx::peer;

constexpr uint32_t kCacheMegabytes = 2048;
// A record of ours is the key in bytes 0 to 7 and then the value, so offset 8 in the code below is
// the value's first byte.
constexpr int32_t kValueLength = 100;
constexpr size_t kThreads = 8;

// The peer's table, like ours below.
class TheirTable : public Peer {
 public:
  // SQLite reads a negative cache_size as KiB, so this is about 2 GB, close to kCacheMegabytes. IF
  // NOT EXISTS lets CompareReads open more connections to a file that already has its table.
  explicit TheirTable(const std::string& path)
      : Peer(path, {"page_size = 4096", "cache_size = -2000000", "journal_mode = MEMORY",
                    "synchronous = OFF"}) {
    Run("CREATE TABLE IF NOT EXISTS t(k INTEGER PRIMARY KEY, v BLOB)");
  }
};

// What our tables of one folder share.
struct Engine {
  explicit Engine(const Folder& folder) : transactions(folder / "") {
    manager.SetMaxRAM(kCacheMegabytes);
  }

  TnxBufferManager manager{"/tmp"};
  TnxBaseTransactionMgr transactions;
};

// One of our tables, without a server: a key with a unique index, and a value.
struct Ours {
  // Describes the table first, because the engines are created from the descriptors. The table
  // gets a pointer to the Engine's transactions, and manager is a reference into it.
  Ours(Engine& engine, const std::string& path)
      : manager(engine.manager), table(manager, path, {.transactions = &engine.transactions}) {
    RegisterDictionaryClasses();
    RegisterStorageClasses();
    dictionary.FieldsDescriptor().AddField("k", "", {TnxFieldType::nxtInt64});
    dictionary.FieldsDescriptor().AddField("v", "", {TnxFieldType::nxtByteArray, kValueLength});
    dictionary.AddBlobDescriptor();
    TnxMainIndicesDescriptor& described = *dictionary.IndicesDescriptor();
    // After Clear the index on k has number 0, on which Index() and InsertInBulk rely. Add(0)
    // means the field k, which was added first.
    described.Clear();
    TnxIndexDescriptor& index = described.AddIndex("k", 0, TnxIndexDups::idNone, "");
    static_cast<TnxCompKeyDescriptor&>(index.KeyDescriptor()).Add(0);
    dictionary.CheckValid(true);
    const TnxFileDescriptor& file = dictionary.FilesDescriptor().FileDescriptor(0);
    table.file.SetGrowth(static_cast<uint32_t>(file.fdInitialSize),
                         static_cast<uint32_t>(file.fdGrowSize));

    const BlockScope scope;
    TestTransaction transaction(manager);
    TnxBlockAccess* const files[] = {&table.access};
    records = TnxBaseRecordEngine::CreateEngine(*dictionary.RecordDescriptor(), files, transaction);
    blobs = TnxBaseBlobEngine::CreateEngine(*dictionary.BlobDescriptor(), files, transaction);
    indices = TnxSimpleIndicesEngine::CreateEngine(described, files, records.get(), transaction);
    transaction.Commit();
    // The length is known once the record engine exists. resize fills with zeros, so new rows have
    // the same value as in SQLite's Insert.
    record.resize(records->RecordLength());
  }

  // A record with this key.
  const std::byte* Record(int64_t key) {
    // Changes the key in the shared buffer and leaves the value bytes alone. The next call
    // overwrites what the returned pointer shows, so threads must not share this method of one
    // Ours.
    Store<int64_t>(record, 0, key);
    return record.data();
  }
  RefNr AddRecord(TnxBaseTransaction& transaction, int64_t key) {
    return records->AddRecord(transaction, Record(key));
  }
  const TnxStaticKeyBstarTreeIndexEngine& Index() const { return indices->Index(0); }

  TnxBufferManager& manager;
  TnxDataDictionary dictionary;
  TestTable table;
  std::unique_ptr<TnxBaseRecordEngine> records;
  std::unique_ptr<TnxBaseBlobEngine> blobs;
  std::unique_ptr<TnxSimpleIndicesEngine> indices;
  std::vector<std::byte> record;
};

// Members are destroyed from the bottom up: both tables go before the engine, and the folder goes
// last.
struct Tables {
  Folder folder;
  Engine engine{folder};
  Ours ours{engine, folder / "ours.nx1"};
  TheirTable theirs{folder / "theirs"};
};

using Keys = std::vector<int64_t>;
Keys KeysUpTo(int64_t rows) {
  Keys keys(static_cast<size_t>(rows));
  std::iota(keys.begin(), keys.end(), 1);
  return keys;
}
Keys Shuffled(Keys keys) {
  // The fixed seed gives the same order for the same keys, so both sides can be filled from
  // separate calls. The argument is a copy, and the caller's keys keep their order.
  std::shuffle(keys.begin(), keys.end(), std::mt19937_64(1));
  return keys;
}

void Insert(Ours& ours, const Keys& keys) {
  TestTransaction transaction(ours.manager);
  for (const int64_t key : keys) {
    const BlockScope scope;
    // The record goes in first because its index entry needs the RefNr. AddRecord leaves the key
    // in ours.record, which InsertKeys then gets.
    const RefNr ref = ours.AddRecord(transaction, key);
    nxCheckErrorCode(ours.indices->InsertKeys(transaction, ref, ours.record.data()));
  }
  transaction.Commit();
}

void InsertInBulk(Ours& ours, const Keys& keys) {
  TestTransaction transaction(ours.manager);
  TnxBaseBulkBuilder builder;
  // The builder takes the place of indices->InsertKeys. Finalize works within the transaction, so
  // it has to come before Commit.
  builder.AddIndex(transaction, ours.indices->Index(0));
  for (const int64_t key : keys) {
    const BlockScope scope;
    const RefNr ref = ours.AddRecord(transaction, key);
    nxCheckErrorCode(builder.InsertKey(ref, ours.record.data()));
  }
  builder.Finalize(transaction);
  transaction.Commit();
}

void Insert(Peer& theirs, const Keys& keys) {
  const std::vector<std::byte> value(kValueLength);
  Statement insert(theirs, "INSERT INTO t VALUES(?, ?)");
  theirs.Run("BEGIN");
  for (const int64_t key : keys) insert.Bind(1, key).Bind(2, value).Run();
  theirs.Run("COMMIT");
}

struct Times {
  double ours;
  double theirs;
};

// Takes each side's best round.
void CompareTimes(Bench& bench, std::string_view name, double work, int rounds,
                  FunctionRef<Times()> round) {
  if (!bench.Wants(name)) return;
  // One round runs whatever the count, so 3 leaves two for the loop. The best is taken for each
  // side by itself: rounds of {5, 9} and {6, 7} give {5, 7}.
  Times best = round();
  while (--rounds > 0) {
    const Times times = round();
    best = {std::min(best.ours, times.ours), std::min(best.theirs, times.theirs)};
  }
  bench.Report(name, best.ours / work, best.theirs / work);
}

// Each round fills new tables.
void CompareInserts(Bench& bench, std::string_view name, const Keys& keys,
                    void (*insert)(Ours&, const Keys&)) {
  // The index on k is unique, so the same keys could not go into the same tables again. Building
  // the tables is outside Bench::Time and doesn't count.
  CompareTimes(bench, name, static_cast<double>(keys.size()), bench.Large() ? 1 : 3, [&] {
    Tables tables;
    return Times{Bench::Time([&] { insert(tables.ours, keys); }),
                 Bench::Time([&] { Insert(tables.theirs, keys); })};
  });
}

void ReadAtRandom(const Ours& ours, std::span<const int64_t> keys) {
  TestTransaction transaction(ours.manager);
  const TnxStaticKeyBstarTreeIndexEngine& index = ours.Index();
  TnxBaseIndexPath path(index);
  // Own copies of the buffers, because several threads read through one Ours at once and would
  // overwrite each other's keys in ours.record.
  std::vector<std::byte> record = ours.record;
  std::vector<std::byte> key(index.KeyEngine().KeyLength());
  uint64_t sum = 0;
  for (const int64_t k : keys) {
    const BlockScope scope;
    Store<int64_t>(record, 0, k);
    nxCheckErrorCode(index.KeyEngine().BuildKey(record.data(), 0, key.data()));
    // The index yields a RefNr, and that leads to the record. A missing key throws, so that no
    // time is reported for less work.
    if (!index.FindKey(&transaction, {.key = key.data()}, TnxSearchKeyAction::skaEqualFirst,
                       nullptr, path))
      throw std::runtime_error("a key is missing");
    sum += Load<uint8_t>(ours.records->ReadRecord(&transaction, path.RefNr(), record.data()) + 8);
  }
  Keep(sum);
}

void ReadAtRandom(Peer& theirs, std::span<const int64_t> keys) {
  Statement select(theirs, "SELECT v FROM t WHERE k = ?");
  uint64_t sum = 0;
  theirs.Run("BEGIN");
  for (const int64_t key : keys)
    select.Bind(1, key).Run([&](sqlite3_stmt* row) {
      sum += *static_cast<const uint8_t*>(sqlite3_column_blob(row, 0));
    });
  theirs.Run("COMMIT");
  Keep(sum);
}

template <typename Work>
void OnThreads(Work work, size_t count = kThreads) {
  // The vector's destructor joins the threads, so the function returns when the last one is done,
  // and a time taken around it covers them all. Each thread has its own copy of work.
  std::vector<std::jthread> threads;
  for (size_t i = 0; i < count; ++i) threads.emplace_back([=] { work(i); });
}

void CompareReads(Bench& bench, Tables& tables, const Keys& keys) {
  const auto rows = static_cast<double>(keys.size());
  const Keys random = Shuffled(keys);
  Ours& ours = tables.ours;
  Peer& theirs = tables.theirs;
  bench.Compare(
      "storage.read.point", rows, [&] { ReadAtRandom(ours, random); },
      [&] { ReadAtRandom(theirs, random); }, 3);

  if (bench.Wants("storage.read.point.8")) {
    // Threads on one SQLite connection would wait for each other, so each gets its own, opened
    // before the timed part.
    std::vector<std::unique_ptr<TheirTable>> connections;
    for (size_t i = 0; i < kThreads; ++i)
      connections.push_back(std::make_unique<TheirTable>(tables.folder / "theirs"));
    // Both sizes in use divide evenly, so rows is also the number of keys read: of a million keys
    // each thread gets 125,000, and thread 2 starts at 250,000.
    const size_t share = random.size() / kThreads;
    const auto keys_of = [&](size_t thread) {
      return std::span(random).subspan(thread * share, share);
    };
    bench.Compare(
        "storage.read.point.8", rows,
        [&] { OnThreads([&](size_t i) { ReadAtRandom(ours, keys_of(i)); }); },
        [&] { OnThreads([&](size_t i) { ReadAtRandom(*connections[i], keys_of(i)); }); }, 5);
  }
}

// Goes through all rows, in batches as SQL does. The peer's rows always lie in the order of the
// key.
void CompareSums(Bench& bench, std::string_view name, Tables& tables, size_t rows, bool by_key) {
  const Ours& ours = tables.ours;
  TestTransaction transaction(ours.manager);
  int64_t total = 0;
  const auto add = [&](RecordBatch& batch) {
    int64_t sum = 0;
    for (const std::byte* record : batch.Records()) sum += Load<int64_t>(record);
    total += sum;
    return true;
  };
  const auto our_sum = [&] {
    TnxBaseIndexPath path(ours.Index());
    // By key, the index decides the order in which records are visited; otherwise the record
    // engine goes through them in its own order. SQLite runs the same statement in both cases.
    if (by_key) {
      ours.Index().IterateBatches(&transaction, {}, true, path, add);
    } else {
      ours.records->IterateBatches(&transaction, {}, add);
    }
  };
  tables.theirs.Run("BEGIN");
  Statement sum(tables.theirs, "SELECT sum(k) FROM t");
  bench.Compare(name, static_cast<double>(rows), our_sum,
                [&] { sum.Run([](sqlite3_stmt* row) { Keep(sqlite3_column_int64(row, 0)); }); });
  tables.theirs.Run("COMMIT");
  Keep(total);
}

// The whole span is one transaction, so CompareDurableCommits passes one key at a time to get a
// commit for each row. ours.record is the working buffer, so an Ours takes one Update at a time.
void Update(Ours& ours, std::span<const int64_t> keys, bool fail_safe = false) {
  TestTransaction transaction(ours.manager, {.fail_safe = fail_safe});
  const TnxStaticKeyBstarTreeIndexEngine& index = ours.Index();
  TnxBaseIndexPath path(index);
  std::vector<std::byte> key(index.KeyEngine().KeyLength());
  std::vector<std::byte> old(ours.record.size());
  for (const int64_t k : keys) {
    const BlockScope scope;
    // Gives each row another value than the one before. The cast keeps the low eight bits, so 255
    // is followed by 0.
    ours.record[8] = static_cast<std::byte>(std::to_integer<int>(ours.record[8]) + 1);
    nxCheckErrorCode(index.KeyEngine().BuildKey(ours.Record(k), 0, key.data()));
    if (!index.FindKey(&transaction, {.key = key.data()}, TnxSearchKeyAction::skaEqualFirst,
                       nullptr, path))
      throw std::runtime_error("a key is missing");
    const RefNr ref = path.RefNr();
    // old receives the former record, which UpdateKeys needs beside the new one. The row keeps its
    // RefNr, hence ref twice.
    ours.records->UpdateRecord(transaction, ref, ours.record.data(), old.data());
    nxCheckErrorCode(
        ours.indices->UpdateKeys(transaction, ref, old.data(), ref, ours.record.data()));
  }
  transaction.Commit();
}

void Update(Peer& theirs, std::span<const int64_t> keys) {
  std::vector<std::byte> value(kValueLength);
  Statement update(theirs, "UPDATE t SET v = ? WHERE k = ?");
  theirs.Run("BEGIN");
  for (const int64_t key : keys) {
    value[0] = static_cast<std::byte>(std::to_integer<int>(value[0]) + 1);
    update.Bind(1, value).Bind(2, key).Run();
  }
  theirs.Run("COMMIT");
}

void CompareUpdates(Bench& bench, std::string_view name, Tables& tables, const Keys& keys) {
  const Keys random = Shuffled(keys);
  const auto changed = std::span(random).first(std::min<size_t>(random.size(), 100'000));
  CompareTimes(bench, name, static_cast<double>(changed.size()), 5, [&] {
    return Times{Bench::Time([&] { Update(tables.ours, changed); }),
                 Bench::Time([&] { Update(tables.theirs, changed); })};
  });
}

// Each session changes one row of its own table at a time, and waits until that is durable. SQLite
// has a database for each, with its usual journal and syncs.
void CompareDurableCommits(Bench& bench, std::string_view name, size_t sessions) {
  if (!bench.Wants(name)) return;
  // The total stays the same: one session makes 4000 commits, eight make 500 each. It must not
  // exceed the number of keys, since each session takes the first ones of random.
  const size_t commits = 4000 / sessions;  // of each
  const Keys keys = KeysUpTo(10'000);
  const Keys random = Shuffled(keys);
  Tnx1xJournalEngine::SetJournalEngineClass("Tnx1xCommitJournalEngine");
  const Folder folder;
  Engine engine(folder);
  // A deque leaves its elements in place as it grows. That matters for Ours, whose engines were
  // created with the address of its own table.
  std::deque<Ours> ours;
  std::deque<TheirTable> theirs;
  for (size_t i = 0; i < sessions; ++i) {
    Insert(ours.emplace_back(engine, folder / fmt::format("ours{}.nx1", i)), keys);
    Insert(theirs.emplace_back(folder / fmt::format("theirs{}", i)), keys);
    // Set after the filling, which thus goes without syncs. SQLite refuses these changes inside a
    // transaction, and Insert has committed.
    theirs.back().Run("PRAGMA journal_mode = DELETE; PRAGMA synchronous = FULL");
  }
  const auto our_session = [&](size_t i) {
    for (const int64_t& key : std::span(random).first(commits)) Update(ours[i], {&key, 1}, true);
    // Runs inside the session, so it counts in our time.
    engine.transactions.Settle(ours[i].table.file.Name());  // leaves no work for later
  };
  // Shared by the threads and not reset between rounds, so later rounds write new values too.
  std::atomic<int64_t> number = 0;  // SQLite doesn't write a row that stays the same
  const auto their_session = [&](size_t i) {
    // There is no BEGIN, so SQLite commits after each UPDATE.
    Statement update(theirs[i], "UPDATE t SET v = ? WHERE k = ?");
    std::vector<std::byte> value(kValueLength);
    for (const int64_t key : std::span(random).first(commits)) {
      Store<int64_t>(value, 0, ++number);
      update.Bind(1, value).Bind(2, key).Run();
    }
  };
  bench.Compare(
      name, static_cast<double>(sessions * commits), [&] { OnThreads(our_session, sessions); },
      [&] { OnThreads(their_session, sessions); }, 3);
}

void WriteAndReadBlobs(Ours& ours, int count, Bytes content) {
  TnxBaseBlobEngine& engine = *ours.blobs;
  std::vector<RefNr> blobs(static_cast<size_t>(count));
  TestTransaction transaction(ours.manager);
  for (RefNr& blob : blobs) {
    const BlockScope scope;
    blob = engine.AddBlob(transaction);
    engine.Write(transaction, blob, 0, content);
  }
  transaction.Commit();
  NoLinks links;
  for (const RefNr blob : blobs) {
    const BlockScope scope;
    TnxMemoryStream stream;
    nxCheckErrorCode(engine.Read(nullptr, blob, 0, UINT32_MAX, links, stream));
    Keep(stream);
  }
}

void WriteAndReadBlobs(Peer& theirs, int count, Bytes content) {
  Statement insert(theirs, "INSERT INTO t VALUES(?, ?)");
  Statement select(theirs, "SELECT v FROM t WHERE k = ?");
  theirs.Run("BEGIN");
  for (int key = 0; key < count; ++key) insert.Bind(1, key).Bind(2, content).Run();
  theirs.Run("COMMIT");
  theirs.Run("BEGIN");
  for (int key = 0; key < count; ++key)
    select.Bind(1, key).Run([](sqlite3_stmt* row) {
      const auto* bytes = static_cast<const std::byte*>(sqlite3_column_blob(row, 0));
      // SQLite's pointer holds only until the statement moves on. The copy matches our side, which
      // reads into a stream.
      const std::vector<std::byte> copy(bytes, bytes + sqlite3_column_bytes(row, 0));
      Keep(copy);
    });
  theirs.Run("COMMIT");
}

void CompareBlobs(Bench& bench, std::string_view name) {
  if (!bench.Wants(name)) return;
  constexpr int kBlobs = 10'000;
  // 10,000 of these are 500 MB, which fits into either side's cache. The fixed seed makes the
  // content the same in each run.
  std::vector<std::byte> content(50'000);
  std::mt19937 random(1);
  for (std::byte& byte : content) byte = static_cast<std::byte>(random());
  CompareTimes(bench, name, kBlobs, 3, [&] {
    Tables tables;
    return Times{Bench::Time([&] { WriteAndReadBlobs(tables.ours, kBlobs, content); }),
                 Bench::Time([&] { WriteAndReadBlobs(tables.theirs, kBlobs, content); })};
  });
}

}  // namespace

void tables_bench(Bench& bench) {
  const Keys keys = KeysUpTo(bench.Large() ? 10'000'000 : 1'000'000);
  // The parameter's type picks our Insert from the two overloads; CompareInserts calls SQLite's
  // itself.
  CompareInserts(bench, "storage.insert.ordered", keys, Insert);
  CompareInserts(bench, "storage.insert.random", Shuffled(keys), Insert);
  CompareInserts(bench, "storage.insert.bulk", Shuffled(keys), InsertInBulk);
  constexpr std::string_view kOnFilledTables[] = {"storage.read.point", "storage.read.point.8",
                                                  "storage.read.scan", "storage.read.order",
                                                  "storage.update.random"};
  // The tables are filled once, and only if one of these cases is wanted. Updates come last, so
  // the reads meet the rows as inserted.
  if (std::ranges::any_of(kOnFilledTables, [&](auto name) { return bench.Wants(name); })) {
    Tables tables;
    Insert(tables.ours, keys);
    Insert(tables.theirs, keys);
    CompareReads(bench, tables, keys);
    CompareSums(bench, "storage.read.scan", tables, keys.size(), false);
    CompareSums(bench, "storage.read.order", tables, keys.size(), true);
    CompareUpdates(bench, "storage.update.random", tables, keys);
  }
  if (constexpr std::string_view kName = "storage.read.order.random"; bench.Wants(kName)) {
    Tables tables;
    Insert(tables.ours, Shuffled(keys));
    Insert(tables.theirs, Shuffled(keys));
    CompareSums(bench, kName, tables, keys.size(), true);
  }
  CompareBlobs(bench, "storage.blob");
  CompareDurableCommits(bench, "storage.commit.durable", 1);
  CompareDurableCommits(bench, "storage.commit.durable.8", kThreads);
}
