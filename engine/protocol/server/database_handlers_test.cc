/*
 * Sends hand-written requests to the database handlers and compares the codes and bytes that come
 * back. Most operations are tried in two layouts, one with fixed-size fields such as Short and one
 * with tagged values such as Str and Wide. The rows of a Check run in order on the same server, so
 * a row often relies on what earlier ones built, renamed or closed.
 */
#include <gmock/gmock.h>

#include <thread>

#include "engine/base/hex_testing.h"
#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/protocol/server/exchange_testing.h"

namespace nx {
namespace {

using enum ErrorCode;
using testing::HasSubstr;
using testing::StartsWith;

// A database with the table "T": a counter "Id" with an index, and an integer "V".
class DatabaseHandlersTest : public ExchangeTest {
 protected:
  // Neither row names an Id, so the counter hands out 1 and 2. Later tests rely on this: the
  // counter is expected at 2, and the restructured table shows 1 and 2.
  DatabaseHandlersTest() {
    Sql("CREATE TABLE T (Id AUTOINC PRIMARY KEY, V INT); INSERT INTO T (V) VALUES (10), (20)");
  }

  // Of a table as this server sends it.
  std::string Dictionary(std::string_view table) { return Send(0x222, db + Short(table)); }
  // Starts a task, and waits until it has finished. Returns its error.
  std::string RunTask(uint32_t number, std::string_view request) {
    const std::string task = Send(number, request);
    // A started task is answered with its four-byte ID, which is 8 digits. A failure comes as
    // "code: digits", is longer, and is returned as it is.
    if (task.size() != 8) return task;
    for (;; std::this_thread::yield()) {
      const std::string status = Send(0x501, task);
      // A status has 26 bytes, or 52 digits. Its last byte turns 01 at the end of the work, and
      // digits 40 to 47 are bytes 20 to 23, the task's error: "00000000" for success. A failed
      // status request has another length and ends the loop.
      if (status.size() != 52) return status;
      if (status.ends_with("01")) return status.substr(40, 8);
    }
  }

  // Must be declared before db and tagged, which are made from it. These members are also ready
  // before the constructor's body creates the table.
  const uint32_t id = OpenDatabaseID();
  const std::string db = U32(id), tagged = Int(id);
};

TEST_F(DatabaseHandlersTest, TransactionsOfTheDatabase) {
  const std::string opened = Send(0x232, tagged + Str("T") + Wide("") + "0202 0201 0200");
  // The reply begins with the cursor's ID as a tagged integer: the tag 04 and four bytes, together
  // 10 digits. Kept with its tag, it can be pasted into the requests below.
  const std::string cursor = opened.substr(0, 10);
  // Two starts need two ends: after 0x205 the commit 0x203 is refused, 0x204 ends one level, and
  // 0x203 then ends the other. In 0x202 a count precedes the handles: 0201 is one, 0202 is two, of
  // which the database is no cursor, and 0478563412 is 0x12345678, refused as a count.
  Check({{0x201, db + "01 00", kSuccess, ""},
         {0x201, db + "01 00", kSuccess, ""},
         {0x206, db, kSuccess, "01000000"},
         {0x205, db, kSuccess, ""},
         {0x203, db, kTransactionCorrupted, ""},
         {0x204, db, kSuccess, ""},
         {0x203, db, kSuccess, ""},
         {0x206, db, kNoTransaction, Zeros(4)},
         {0x202, tagged + "09 08 0201" + cursor, kSuccess, ""},
         {0x204, db, kSuccess, ""},
         {0x202, tagged + "09 08 0202" + cursor + tagged, kInvalidHandle, ""},
         {0x202, tagged + "09 08 0478563412", kInvalidParameter, ""},
         {0x206, U32(client), kInvalidHandle, Zeros(4)}});
}

TEST_F(DatabaseHandlersTest, QuestionsAboutTables) {
  // A missing table is no error for 0x221, which succeeds with 00, but it is one for 0x224 and
  // 0x222. Numbers are little-endian: 02000000 is 2, and 0000004000000000 is 2 to the power of 30.
  // Asking with the client's session ID fails, as that isn't a database.
  Check({{0x221, db + Short("T"), kSuccess, "01"},
         {0x221, db + Short("U"), kSuccess, "00"},
         {0x721, tagged + Str("T") + Wide(""), kSuccess, "01"},
         {0x223, db, kSuccess, "01" + Str("T") + "00"},
         {0x223, U32(client), kInvalidHandle, "0100"},
         {0x226, db, kSuccess, "0100"},
         {0x224, tagged + Str("T"), kSuccess, "02000000"},
         {0x224, Wide("pw") + tagged + Str("T"), kSuccess, "02000000"},
         {0x224, Wide("pw") + tagged + Str("U"), kTableDoesNotExist, Zeros(4)},
         {0x222, db + Short("U"), kTableDoesNotExist, ""},
         {0x252, db, kSuccess, Ascii("/db/")},
         {0x253, db, kSuccess, "2f00 6400 6200 2f00"},
         {0x253, U32(client), kInvalidHandle, ""},
         {0x251, db, kSuccess, "0000004000000000"}});
  const std::string dictionary = Dictionary("T");
  EXPECT_EQ(Send(0x722, tagged + Str("T") + Wide("")), dictionary);
  const std::string opened = Send(0x231, db + Short("T") + "02 01 00000000");
  EXPECT_THAT(opened, testing::EndsWith("0201" + dictionary));
}

TEST_F(DatabaseHandlersTest, OldClientsGetOldDictionaries) {
  BuildPairs(*database, "P");
  const std::string dictionary = Dictionary("P");
  // Overwrites client and makes the new session the one that Send uses. The handle in db belongs
  // to the first session, so the database is opened again below.
  ASSERT_EQ(transport->SessionOpen(0, {.client_version = 19999}, client, transport->server_version),
            kSuccess);
  const std::string old = Send(0x222, U32(OpenDatabaseID()) + Short("P"));
  EXPECT_NE(old, dictionary);
  const std::vector<std::byte> bytes = hex::Read(old);
  TnxMemoryStream stream;
  stream.Write(bytes);
  // Writing left the position at the end, and reading starts from the current position.
  stream.Seek(0, TnxStream::Origin::kStart);
  TnxDataDictionary read;
  read.ReadFromStream(stream, "P");
  EXPECT_EQ(read.FieldsDescriptor().FieldCount(), 2);
}

TEST_F(DatabaseHandlersTest, TablesAreBuiltWithAndWithoutAScope) {
  const std::string dictionary = Dictionary("T");
  // The table wanders through the rows: built as U, renamed to W and then X, emptied twice, and
  // deleted once, so that the second deletion finds nothing. The last row has the integer 9 where
  // a dictionary belongs, which fails while the request is read.
  Check({{0x211, tagged + "08" + Str("U") + dictionary, kSuccess, ""},
         {0x211, tagged + "08" + Str("U") + dictionary, kTableExists, ""},
         {0x211, tagged + "08 0201" + Wide("") + Str("<G>") + dictionary, kSuccess, ""},
         {0x217, db + Short("U") + Short("W"), kSuccess, ""},
         {0x717, tagged + Str("W") + Str("X") + Wide(""), kSuccess, ""},
         {0x219, db + Short("X"), kSuccess, ""},
         {0x719, tagged + Str("X") + Wide(""), kSuccess, ""},
         {0x21B, tagged + Str("X") + Wide("") + Wide(""), kNotSupported, ""},
         {0x218, db + Short("X"), kSuccess, ""},
         {0x718, tagged + Str("X") + Wide(""), kTableDoesNotExist, ""},
         {0x211, tagged + "08" + Str("Y") + "0209", kUnexpectedException, ""}});
}

TEST_F(DatabaseHandlersTest, AnIndexIsAddedWithItsPasswordFirstOrWithoutOne) {
  TnxMemoryStream stream;
  TnxWriter writer(stream);
  const auto index =
      TnxIndexDescriptor::CreateStandalone(1, "ByV", 0, TnxCompKeyDescriptor::kClass);
  // Fields count from 0, so 1 is "V".
  dynamic_cast<TnxCompKeyDescriptor&>(index->KeyDescriptor()).Add(1);
  index->SaveStandalone(writer, nxEngineVersion);
  // The stream has the complete descriptor only after the writer's buffer is flushed.
  writer.FlushBuffer();
  const std::string descriptor = hex::Of(stream.Memory());
  // The second row fails because the first has added the same index. Both removals give the ID -1,
  // once as FFFFFFFF and once as 02FF, so the name has to find the index; the second comes too
  // late.
  Check({{0x215, Wide("") + "08" + tagged + Str("T") + descriptor, kSuccess, ""},
         {0x215, tagged + Str("T") + descriptor, kIndexExists, ""},
         {0x216, db + Short("T") + Short("ByV") + "FFFFFFFF", kSuccess, ""},
         {0x716, tagged + Str("T") + Wide("") + Str("ByV") + "02FF", kIndexDoesNotExist, ""}});
}

TEST_F(DatabaseHandlersTest, LongWorkRunsAsATask) {
  const std::string none = Zeros(4);
  EXPECT_EQ(RunTask(0x212, db + Short("T")), none);
  EXPECT_EQ(RunTask(0x712, tagged + Str("T") + Wide("")), none);
  EXPECT_EQ(RunTask(0x213, db + Short("T") + Short("") + Zeros(4)), none);
  EXPECT_EQ(RunTask(0x713, tagged + Str("T") + Wide("") + Str("") + "0200"), none);
  // Refused at the start, yet the reply still has its task ID, which is 0.
  EXPECT_EQ(RunTask(0x21D, tagged + Str("T") + Wide("") + "08 08"), "12289: " + none);
  EXPECT_EQ(RunTask(0x71A, tagged + Str("T") + Wide("")), none);
  const std::string other = Int(OpenDatabaseID("/other/"));
  EXPECT_EQ(RunTask(0x21C, tagged + Str("T") + Wide("") + other), none);
  // The session's ID names no database, so Backup returns before it starts a task.
  EXPECT_EQ(RunTask(0x21C, tagged + Str("T") + Wide("") + Int(client)), "9990: 00000000");
  // "V" gets the old "Id", and "Id" nothing.
  Sql("CREATE TABLE U (Id INT, V INT)");
  EXPECT_EQ(
      RunTask(0x214, tagged + Str("T") + Dictionary("U") + "01" + Str("V=Id") + Str("Id") + "00"),
      none);
  EXPECT_EQ(Sql("SELECT * FROM T"), "-,1; -,2");

  const std::string task = Send(0x212, db + Short("T"));
  // The task may have finished before 0x502 arrives, and success is expected either way. Once
  // 0x5FF has closed it, its ID is invalid and the status is all zeros.
  Check({{0x502, task, kSuccess, ""},
         {0x5FF, task, kSuccess, ""},
         {0x501, task, kInvalidHandle, Zeros(26)}});
  EXPECT_THAT(Send(0x21A, db + Short("T")), StartsWith("12289: "));
  EXPECT_THAT(GetLastConvertedException().message, HasSubstr("use nxnmDatabaseTableRecover2"));
}

TEST_F(DatabaseHandlersTest, AClosedObjectIsGone) {
  // Two databases are needed, because 0x2FF and 0x21FF both close one and the first use ends db.
  const std::string second = U32(OpenDatabaseID()), context = Send(0x151, U32(0));
  Check({{0x901, context + "00 00", kSuccess, ""},
         {0x906, context, kSuccess, "00000000"},
         {0x904, context, kSuccess, ""},
         {0x9F0, context + U32(7), kSuccess, ""},
         {0x9FF, context, kSuccess, ""},
         {0x906, context, kInvalidHandle, Zeros(4)},
         {0x2FF, db, kSuccess, ""},
         {0x2FF, db, kInvalidHandle, ""},
         {0x21FF, second, kSuccess, ""},
         {0x253, second, kInvalidHandle, ""}});
}

}  // namespace
}  // namespace nx
