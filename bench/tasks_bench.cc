/*
 * Times pack, reindex, recover and restructure on one large table, which both sides fill with the
 * same rows before the first measurement. Row derives a whole row from its number, so nothing has
 * to be stored or passed between the two Fill functions. The cases run one after another on the
 * same tables, and restructure comes last because it changes the layout.
 */
#include <fmt/format.h>

#include <vector>

#include "bench/bench.h"
#include "bench/peer.h"
#include "engine/server/tables_testing.h"

// Work on whole tables, beside SQLite's: rows with three indices, every twentieth with a BLOB. Both
// sides have them in memory, and are safe from a power cut.

namespace {

using namespace nx;
using namespace nx::peer;
using enum TnxFieldType;

constexpr size_t kBlobSize = 500;
constexpr int kRounds = 3;

struct Row {
  // Row 1 gets group 2919, code 2654435761 and no blob; row 20 is the next after row 0 to have
  // one. The product stays far within 64 bits even for ten million rows, but codes can exceed 32
  // bits, hence nxtInt64 in Describe.
  explicit Row(int64_t number)
      : id(number),
        group(number * 7919 % 5000),
        code(number * 2654435761 % 4294967291),
        name(fmt::format("Pupil {}", code)),
        has_blob(number % 20 == 0) {}
  // Members are initialized in this order, and name is made from code, so code has to stay before
  // it.
  int64_t id, group, code;
  std::string name;
  bool has_blob;
};

void Describe(TestLayout& layout, bool wider) {
  TestLayout::Add(layout, {{"id", {nxtInt32}},
                           {"grp", {wider ? nxtInt64 : nxtInt32}},
                           {"code", {nxtInt64}},
                           {"name", {nxtNullString, 30}},
                           {"photo", {nxtBlob}}});
  if (wider) TestLayout::Add(layout, {{"added", {nxtInt32}}});
  // Leaves exactly the three indices below, as on SQLite's side. Groups repeat after 5000 rows, so
  // grp has to allow duplicates.
  layout.IndicesDescriptor()->Clear();
  layout.Index({"id"}, TnxIndexDups::idNone);
  layout.Index({"grp"}, TnxIndexDups::idAll);
  layout.Index({"code"}, TnxIndexDups::idAll);
}

void Fill(const TestTables& ours, int64_t rows) {
  TestLayout layout({});
  Describe(layout, false);
  ours.Build("t", layout);
  const Owned<TnxAbstractCursor> cursor = ours.Open("t");
  const Variant photo{Bytes(std::vector<std::byte>(kBlobSize))};
  std::vector<std::byte> record = cursor->RecordBufferAlloc();
  nxCheckErrorCode(ours.Database().TransactionStart(false, false));
  for (int64_t number = 0; number < rows; ++number) {
    const Row row(number);
    // Without this, row 21 would still have the photo set for row 20, because rows without a blob
    // don't touch that field.
    cursor->RecordBufferClear(record);
    int32_t field = 0;
    // The loop sets fields 0 to 3 and leaves field at 4, the photo, so the order here has to be
    // that of Describe.
    for (const Variant& value :
         {Variant(row.id), Variant(row.group), Variant(row.code), Variant(ToUtf16(row.name))})
      cursor->acSetFieldValue(record.data(), field++, value);
    if (row.has_blob) cursor->acSetFieldValue(record.data(), field, photo);
    nxCheckErrorCode(cursor->RecordInsert(TnxLockType::nxltNoLock, record));
  }
  nxCheckErrorCode(ours.Database().TransactionCommit());
}

constexpr const char* kTheirIndices =
    "CREATE UNIQUE INDEX by_id ON t(id); CREATE INDEX by_grp ON t(grp);"
    "CREATE INDEX by_code ON t(code);";

void Fill(Peer& theirs, int64_t rows) {
  theirs.Run("BEGIN; CREATE TABLE t(id, grp, code, name, photo)");
  // The name is bound as bytes, so CAST makes it a text. For a row without a photo zeroblob(0)
  // equals x'', and nullif turns it into NULL.
  Statement insert(theirs,
                   "INSERT INTO t VALUES (?, ?, ?, CAST(? AS TEXT), nullif(zeroblob(?), x''))");
  for (int64_t number = 0; number < rows; ++number) {
    const Row row(number);
    insert.Bind(1, row.id)
        .Bind(2, row.group)
        .Bind(3, row.code)
        .Bind(4, std::as_bytes(std::span(row.name)));
    insert.Bind(5, row.has_blob ? int64_t{kBlobSize} : 0).Run();
  }
  theirs.Run(fmt::format("{} COMMIT", kTheirIndices));
}

void Check(const TnxTaskStatus& status) { nxCheckErrorCode(status.tsErrorCode); }

}  // namespace

void tasks_bench(Bench& bench) {
  if (!bench.Wants("tasks.pack") && !bench.Wants("tasks.restructure") &&
      !bench.Wants("tasks.reindex") && !bench.Wants("tasks.recover"))
    return;
  const int64_t rows = bench.Large() ? 10'000'000 : 1'000'000;
  const auto work = static_cast<double>(rows);
  const Folder folder;
  const TestTables ours(folder / "");
  Peer theirs(folder / "theirs", {"cache_size = -2000000", "synchronous = FULL"});
  Fill(ours, rows);
  Fill(theirs, rows);
  TestTables::Task task;

  const auto pack = [&] { Check(ours.Pack("t")); };
  bench.Compare(
      "tasks.pack", work, pack, [&] { theirs.Run("VACUUM"); }, kRounds);

  const auto reindex = [&] {
    // The names are those of the indexed fields in Describe. Each rebuild is awaited before the
    // next starts.
    for (const char* index : {"id", "grp", "code"})
      Check(TestTables::Await(ours.Database().TableRebuildIndex("t", "", index, 0, task), task));
  };
  bench.Compare(
      "tasks.reindex", work, reindex, [&] { theirs.Run("REINDEX"); }, kRounds);

  const auto recover = [&] {
    Check(TestTables::Await(ours.Database().TableRecover("t", "", task), task));
  };
  // Here the second time is that of our own pack, not of SQLite.
  bench.Compare("tasks.recover", work, recover, pack, kRounds);

  // There and back again, so that each round has a column to convert.
  bool wider = false;
  const auto restructure = [&] {
    TestLayout layout({});
    // The flag flips within the call: the first round widens grp and adds a column, the second
    // takes both back. Groups stay below 5000, so they fit into 32 bits again.
    Describe(layout, wider = !wider);
    Check(ours.Restructure("t", layout, ours.ByName("t", layout)));
  };
  const auto refill = [&] {
    // Naming the five columns makes this work whether or not t already has added. DROP TABLE
    // removes the old indices too, which frees their names for kTheirIndices.
    theirs.Run(
        fmt::format("BEGIN; CREATE TABLE n(id, grp, code, name, photo, added);"
                    "INSERT INTO n SELECT id, grp, code, name, photo, NULL FROM t;"
                    "DROP TABLE t; ALTER TABLE n RENAME TO t; {} COMMIT",
                    kTheirIndices));
  };
  bench.Compare("tasks.restructure", work, restructure, refill, kRounds);
}
