// Clients that do whatever comes to mind, with buffers, bookmarks and BLOB numbers that are stale,
// another table's, or made up. Whatever they are refused, the tables stay sound.

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <array>
#include <random>
#include <set>

#include "engine/dictionary/descriptor/table_descriptor.h"
#include "engine/host/connection.h"
#include "engine/protocol/client/remote_engine_testing.h"
#include "engine/sql/host/sql_testing.h"

namespace nx {
namespace {

using enum ErrorCode;
using enum TnxLockType;
using enum TnxOpenMode;

constexpr std::array kTables = {"a", "b", "c"};
constexpr int32_t kIds = 30;

// The indices have the same records as the table, and every BLOB is there and has one owner.
void ExpectSound(TnxAbstractDatabase& database, std::string_view table) {
  SCOPED_TRACE(table);
  const Owned cursor = OpenCursor(database, table, TnxShareMode::smShared, omReadOnly);
  const auto description = cursor->Description();
  const auto walk = [&](int32_t index) {
    nxCheckErrorCode(cursor->SwitchToIndex("", index, false));
    std::multiset<std::vector<std::byte>> records;
    std::vector<std::byte> record = cursor->RecordBufferAlloc();
    ErrorCode moved;
    while ((moved = cursor->RecordGetNext(nxltNoLock, record)) == kSuccess) records.insert(record);
    EXPECT_EQ(moved, kEndOfTable);
    return records;
  };
  const auto records = walk(-1);
  for (int32_t index = 0; index < description->IndicesDescriptor()->IndexCount(); ++index)
    EXPECT_EQ(walk(index), records) << "index " << index;
  uint32_t count = 0;
  EXPECT_EQ(cursor->GetRecordCount(count, false), kSuccess);
  EXPECT_EQ(count, records.size());

  std::set<int64_t> owned;
  for (const auto& record : records) {
    for (const int32_t field : description->FieldsDescriptor().HasBlobFields()) {
      const FieldSlot slot = description->FieldsDescriptor().SlotAt(field);
      if (slot.IsNull(record.data())) continue;
      const auto blob = Load<int64_t>(slot.Value(record.data()));
      EXPECT_TRUE(owned.insert(blob).second) << "has two owners: " << blob;
      TnxMemoryStream content;
      EXPECT_EQ(cursor->BlobRead(field, blob, 0, INT32_MAX, content, false), kSuccess);
    }
  }
}

class Crowd {
  template <typename Things>
  auto& Any(Things& things) {
    return things[random_() % std::size(things)];
  }

 public:
  Crowd(TnxBaseServerEngine& clients_engine, TnxServerEngine& server, uint32_t seed)
      : clients_engine_(clients_engine), server_(server), random_(seed) {
    for (auto& buffer : buffers_) buffer.resize(512);
  }

  // One call, or a few that belong together.
  void Step() {
    Seat& seat = Any(seats_);
    try {
      if (seat.database == nullptr || seat.database->Ended()) return Connect(seat);
      if (seat.cursor == nullptr || seat.cursor->Ended()) return Open(seat);
      (this->*Any(kActions))(seat);
    } catch (const EnxBaseException&) {
      // Refused, which is for the engine to decide.
    }
  }

 private:
  struct Seat {
    std::shared_ptr<TnxAbstractSession> session;
    std::shared_ptr<TnxAbstractDatabase> database;
    std::shared_ptr<TnxAbstractCursor> cursor;
  };
  struct Result {
    std::unique_ptr<Query> query;
    TextRows rows;  // as they were when it was made
  };
  using Buffer = std::vector<std::byte>;

  int32_t Pick(int32_t bound) { return static_cast<int32_t>(random_() % bound); }
  bool Rarely() { return Pick(10) == 0; }
  std::u16string Text() {
    return ToUtf16(fmt::format("{} ", ++texts_)) + std::u16string(Rarely() ? 9000 : Pick(40), u'x');
  }
  int64_t Blob() {
    constexpr int64_t kMadeUp[] = {0, 1, -1, 1 << 20, INT64_MAX};
    return blobs_.empty() || Rarely() ? Any(kMadeUp) : Any(blobs_);
  }
  FieldSlot BlobSlot(const Seat& seat) {
    const auto description = seat.cursor->Description();
    const std::vector<int32_t> fields = description->FieldsDescriptor().HasBlobFields();
    return description->FieldsDescriptor().SlotAt(Any(fields));
  }
  KeyValue Key() { return {Any(buffers_)}; }

  void Connect(Seat& seat) {
    seat = {};
    nxCheckErrorCode(clients_engine_.SessionOpen(seat.session, "anybody", "", "", 0));
    nxCheckErrorCode(seat.session->DatabaseOpen(seat.database, "Path", "/db/", nullptr, omReadWrite,
                                                TnxShareMode::smShared, 0));
  }

  void Open(Seat& seat) {
    if (seat.cursor != nullptr) (void)seat.cursor->Close();
    seat.cursor = nullptr;
    if (Pick(3) > 0)
      return nxCheckErrorCode(seat.database->CursorOpen(seat.cursor, Any(kTables), "", omReadWrite,
                                                        TnxShareMode::smShared, 0, false));
    TnxStatementExecDirectPhase phase{};
    const std::string text = fmt::format("SELECT * FROM {} WHERE v > {}", Any(kTables), Pick(3));
    (void)seat.database->StatementExecDirect({.text = text, .open_mode = omReadWrite}, seat.cursor,
                                             phase);
  }

  void Move(Seat& seat) {
    const TnxLockType lock = Rarely() ? nxltWriteLock : nxltNoLock;
    Buffer& buffer = Any(buffers_);
    switch (Pick(8)) {
      case 0:
        return (void)seat.cursor->SetToBegin();
      case 1:
        return (void)seat.cursor->RecordGetPrior(lock, buffer);
      case 2:
        return (void)seat.cursor->RecordGet(lock, buffer);
      case 3:
        return (void)seat.cursor->RecordGetForKey(Key(), buffer, Pick(2) == 0, Pick(2) == 0);
      default:
        if (seat.cursor->RecordGetNext(lock, buffer) == kSuccess)
          blobs_.push_back(Load<int64_t>(buffer.data() + BlobSlot(seat).offset));
    }
  }

  void Place(Seat& seat) {
    switch (Pick(5)) {
      case 0:
        return (void)seat.cursor->SwitchToIndex("", Pick(3) - 1, Pick(2) == 0);
      case 1:
        return (void)seat.cursor->RangeSet({Key()}, {Key()});
      case 2:
        return (void)seat.cursor->RangeReset();
      case 3:
        return (void)seat.cursor->GetBookmark(bookmark_);
      default:
        if (Rarely()) Any(bookmark_) = static_cast<std::byte>(Pick(256));
        (void)seat.cursor->SetToBookmark(bookmark_);
    }
  }

  void Fill(Seat& seat) {
    Buffer& buffer = Any(buffers_);
    if (Pick(3) == 0) seat.cursor->RecordBufferClear(buffer);
    seat.cursor->acSetFieldValue(buffer.data(), 0, Variant(Pick(kIds)));
    seat.cursor->acSetFieldValue(buffer.data(), 1, Variant(Pick(5)));
    if (Pick(2) == 0)
      seat.cursor->acSetFieldValue(buffer.data(), 2,
                                   Pick(4) == 0 ? Variant::Null() : Variant(Text()));
    if (Pick(2) == 0) (void)seat.cursor->RecordInsert({}, buffer);
  }

  void Spoil(Seat& seat) {
    Buffer& buffer = Any(buffers_);
    if (Rarely()) Any(buffer) = static_cast<std::byte>(Pick(256));
    const FieldSlot slot = BlobSlot(seat);
    Store<int64_t>(buffer.data() + slot.offset, Blob());
    slot.SetNull(buffer.data(), false);
  }

  void Insert(Seat& seat) { (void)seat.cursor->RecordInsert({}, Any(buffers_)); }
  void Modify(Seat& seat) { (void)seat.cursor->RecordModify(Any(buffers_), Pick(2) == 0); }
  void Delete(Seat& seat) {
    (void)(Pick(20) == 0 ? seat.cursor->DeleteRecords() : seat.cursor->RecordDelete({}));
  }

  void EditBlob(Seat& seat) {
    const int32_t field = 2 + Pick(2);
    int64_t blob = Blob();
    const std::u16string text = Text();
    switch (Pick(6)) {
      case 0:
        if (seat.cursor->BlobCreate(field, blob) == kSuccess) blobs_.push_back(blob);
        return;
      case 1:
        return (void)seat.cursor->BlobDelete(field, blob);
      case 2:
        return (void)seat.cursor->BlobFree(field, blob);
      case 3:
        return (void)seat.cursor->BlobTruncate(field, blob, Pick(30));
      default:
        (void)seat.cursor->BlobWrite(field, blob, Pick(3), std::as_bytes(std::span(text)));
    }
  }

  void Transact(Seat& seat) {
    switch (Pick(5)) {
      case 0:
        return (void)seat.database->TransactionRollback();
      case 1:
        return (void)seat.database->TransactionCommit();
      case 2:
        return (void)(Rarely() ? seat.database->TransactionCorrupted() : kSuccess);
      case 3:
        return (void)seat.database->TransactionStart(Pick(2) == 0, Rarely());
      default:
        while (seat.database->TransactionCommit() == kSuccess) continue;
        while (seat.database->TransactionRollback() == kSuccess) continue;
    }
  }

  void Copy(Seat& seat) {
    if (Pick(2) == 0) {
      Owned<TnxAbstractCursor> target = OpenCursor(*seat.database, Any(kTables));
      const auto mode = static_cast<TnxBlobCopyMode>(Pick(2));
      return (void)seat.cursor->CopyRecords(*target, mode, Pick(3));
    }
    if (Pick(2) == 0)
      return (void)seat.cursor->RecordGetBatch(INT32_MAX, {.gboBlobs = true}, batch_, Pick(4),
                                               Pick(2) == 0);
    if (Rarely() && !batch_.Memory().empty())
      batch_.Memory()[random_() % batch_.Memory().size()] = static_cast<std::byte>(Pick(256));
    (void)seat.cursor->RecordInsertBatch(batch_);
  }

  void Sql(Seat& seat) {
    const std::string table = Any(kTables);
    const std::string other = Any(kTables);
    const std::string text = ToUtf8(Text());
    const int32_t id = Pick(kIds);
    const std::string statements[] = {
        fmt::format("UPDATE {} SET memo = '{}' WHERE id = {}", table, text, id),
        fmt::format("UPDATE {} SET id = id + 1, v = v - 1 WHERE id = {}", table, id),
        fmt::format("INSERT INTO {} (id, v, memo) VALUES ({}, 1, '{}')", table, id, text),
        fmt::format("INSERT INTO {} (id, v, memo) SELECT id + 1, v, memo FROM {} WHERE id = {}",
                    table, other, id),
        fmt::format("DELETE FROM {} WHERE id = {}", table, id),
        fmt::format("UPDATE {} SET memo = NULL, picture = NULL WHERE v = {}", table, id),
    };
    RunSql(*seat.database, Any(statements));
  }

  // A result shows its rows as they were, or gives an error.
  void Ask(Seat& seat) {
    Result& result = Any(results_);
    if (Result old = std::exchange(result, {}); old.query != nullptr) {
      const TextRows rows = RowsOf(*old.query);
      EXPECT_EQ(rows, old.rows);
    }
    const std::string table = Any(kTables);
    auto query = std::make_unique<Query>(*seat.database,
                                         fmt::format("SELECT id, memo FROM {} ORDER BY id", table));
    query->Execute();
    Query copy(*seat.database, fmt::format("SELECT id, memo || '' FROM {} ORDER BY id", table));
    copy.Execute();
    result.rows = RowsOf(copy);
    result.query = std::move(query);
  }

  void Disturb(Seat& seat) {
    switch (Pick(10)) {
      case 0:
        return seat.session->Failed(true);
      case 1:
        return (void)seat.session->CloseInactiveTables();
      case 2: {
        const auto sessions = server_.Sessions();
        return Any(sessions)->Failed(true);
      }
      case 3:
        return (void)seat.database->Close();
      case 4:
        return seat.session->Failed(false);
      default:
        return;
    }
  }

  using Action = void (Crowd::*)(Seat&);
  static constexpr Action kActions[] = {
      &Crowd::Move,     &Crowd::Move,   &Crowd::Move,   &Crowd::Move,    &Crowd::Move,
      &Crowd::Place,    &Crowd::Fill,   &Crowd::Fill,   &Crowd::Fill,    &Crowd::Spoil,
      &Crowd::Insert,   &Crowd::Modify, &Crowd::Modify, &Crowd::Modify,  &Crowd::Delete,
      &Crowd::EditBlob, &Crowd::Copy,   &Crowd::Sql,    &Crowd::Sql,     &Crowd::Transact,
      &Crowd::Transact, &Crowd::Ask,    &Crowd::Open,   &Crowd::Disturb,
  };

  TnxBaseServerEngine& clients_engine_;
  TnxServerEngine& server_;
  std::mt19937 random_;
  std::array<Seat, 4> seats_;
  // They share all that follows.
  std::array<Buffer, 6> buffers_;
  Buffer bookmark_ = Buffer(64);
  std::vector<int64_t> blobs_;
  TnxMemoryStream batch_;
  std::array<Result, 3> results_;
  int32_t texts_ = 0;
};

class RandomClientsTest : public testing::TestWithParam<bool> {
 protected:
  // By somebody whom nobody has kicked yet.
  static void ExpectAllSound(TnxServerEngine& engine) {
    const Connection judge(engine, "/db/", 0);
    for (const char* table : kTables) ExpectSound(judge.Database(), table);
  }
};

// CLIENT_SEED and CLIENT_SEEDS choose other runs than the usual ones, and more. With CLIENT_PAUSE=1
// a failure names the very step that caused it.
TEST_P(RandomClientsTest, LeaveRecordsIndicesAndBlobsSound) {
  const uint32_t first = TestSetting("CLIENT_SEED", 1);
  const uint32_t end = first + TestSetting("CLIENT_SEEDS", 4);
  const uint32_t pause = TestSetting("CLIENT_PAUSE", 50);
  for (uint32_t seed = first; seed < end && !HasFailure(); ++seed) {
    SCOPED_TRACE(fmt::format("CLIENT_SEED={}", seed));
    TnxSqlEngine sql;
    TestServer server({}, {}, &sql);
    std::optional<RemoteFront> front;
    if (GetParam()) front.emplace(server.engine);
    for (const std::string table : kTables) {
      RunSql(
          *server.Connect(),
          fmt::format("CREATE TABLE {0} (id INT PRIMARY KEY, v INT, memo NCLOB, picture BLOB{1});"
                      "CREATE INDEX by_v ON {0} (v, id)",
                      table, table == "c" ? ", serial AUTOINC, changes RECREV" : ""));
    }
    {
      Crowd crowd(front ? front->remote : static_cast<TnxBaseServerEngine&>(server.engine),
                  server.engine, seed);
      for (uint32_t step = 1; step <= 2000 && !HasFailure(); ++step) {
        SCOPED_TRACE(fmt::format("step {}", step));
        crowd.Step();
        if (step % pause == 0) ExpectAllSound(server.engine);
      }
    }
    ExpectAllSound(server.engine);
  }
}

INSTANTIATE_TEST_SUITE_P(Engines, RandomClientsTest, testing::Values(false, true),
                         [](const auto& engine) { return engine.param ? "Remote" : "Embedded"; });

}  // namespace
}  // namespace nx
