#include <fmt/format.h>
#include <gmock/gmock.h>

#include "engine/base/hex_testing.h"
#include "engine/interface/abstract_cursor.h"
#include "engine/interface/engine_extender.h"
#include "engine/protocol/server/exchange_testing.h"

namespace nx {
namespace {

using enum ErrorCode;
using testing::StartsWith;

// A cursor on the table "T": a counter "Id" with an index, and an integer "V". Records have twelve
// bytes, bookmarks 29. There are the rows (1, 10) and (2, 20).
class CursorHandlersTest : public ExchangeTest {
 protected:
  CursorHandlersTest() {
    Sql("CREATE TABLE T (Id AUTOINC PRIMARY KEY, V INT); INSERT INTO T (V) VALUES (10), (20)");
    Open("T");
  }

  // Opens another cursor for the next requests.
  void Open(std::string_view table) {
    std::vector<std::byte> reply =
        hex::Read(Send(0x232, Int(database_id) + Str(table) + Wide("") + "0202 0201 0200"));
    TnxStaticMemoryStream stream(reply);
    const auto id = static_cast<uint32_t>(TnxReader(stream).ReadInteger());
    cursor = U32(id);
    tagged = Int(id);
  }
  // A filter in its stored form: the name of its class, a version, a text.
  static std::string Filter(std::string_view condition) {
    std::string filter = "16" + Ascii("TnxSqlFilterDescriptor") + "02" +
                         U32(static_cast<uint32_t>(condition.size()));
    for (const char c : condition) filter += Ascii(std::string_view(&c, 1)) + "00";
    return filter;
  }
  // One of several answers in one reply.
  static std::string Part(uint32_t number, std::string_view body, ErrorCode code = kSuccess) {
    const std::string digits = Digits(body);
    return U32(number) + U32(static_cast<uint32_t>(12 + digits.size() / 2)) +
           U32(static_cast<uint32_t>(code)) + digits;
  }

  const uint32_t database_id = OpenDatabaseID();
  const std::string database_of_session = U32(database_id);
  std::string cursor, tagged;  // its ID in packed and in tagged bodies
  const std::string first = "01000000 0A000000 FC000000", second = "02000000 14000000 FC000000";
};

TEST_F(CursorHandlersTest, PositionsIndicesAndCounts) {
  const std::string other = cursor, foreign = database_of_session;
  Open("T");
  Check({{0x303, cursor, kSuccess, ""},
         {0x323, cursor + "00 0C00 0000", kSuccess, second},
         {0x302, other + cursor, kSuccess, ""},
         {0x321, other + "00 0C00 0000", kSuccess, second},
         {0x302, other + foreign, kInvalidHandle, ""},
         {0x301, cursor, kSuccess, ""},
         {0x321, cursor + "00 0C00 0000", kBeginningOfTable, ""},
         {0x317, cursor + "01000000 FF", kSuccess, ""},
         {0x316, cursor + "00", kSuccess, "02000000"},
         {0x316, cursor + "FF", kSuccess, "01000000"},
         {0x316, foreign + "FF", kInvalidHandle, "00000000"},

         {0x371, cursor + Short("") + "FFFFFFFF 00", kSuccess, "FFFFFFFF"},
         {0x372, cursor, kSuccess, "FFFFFFFF"},
         {0x378, tagged + Str("") + "0200 08", kSuccess, "0200"},
         {0x371, cursor + Short("None") + "00000000 00", kIndexDoesNotExist, "00000000"},
         {0x378, tagged + Str("None") + "0200 08", kIndexDoesNotExist, ""},

         {0x3D1, cursor, kSuccess, "02000000"},
         {0x3D3, cursor + "81", kSuccess, "02000000"},
         {0x3D3, cursor + "05", kInvalidParameter, "00000000"},
         {0x3D4, cursor + "81", kInvalidParameter, "00000000"},
         {0x351, cursor, kSuccess, "02000000"},
         {0x352, cursor + "09000000", kSuccess, ""},
         {0x351, cursor, kSuccess, "09000000"},
         {0x351, foreign, kInvalidHandle, "00000000"}});
  for (const std::string& task : {Send(0x3D2, cursor), Send(0x3D4, cursor + "02")}) {
    EXPECT_EQ(task.size(), 8);
    EXPECT_EQ(Send(0x5FF, task), "");
  }
}

TEST_F(CursorHandlersTest, Locks) {
  Check({{0x3B1, cursor + "02", kSuccess, "00"},
         {0x3B2, cursor + "02", kSuccess, ""},
         {0x3B1, cursor + "02", kSuccess, "01"},
         {0x3B3, cursor + "02 01", kSuccess, ""},
         {0x3B1, cursor + "02", kSuccess, "00"},
         {0x322, cursor + "02 0000 0000", kSuccess, ""},
         {0x341, cursor + "02", kSuccess, "01"},
         {0x342, cursor + "01", kSuccess, ""},
         {0x341, cursor + "02", kSuccess, "00"},
         {0x341, cursor + "03", kInvalidParameter, "00"}});
}

TEST_F(CursorHandlersTest, FiltersTravelWithTheirClass) {
  const std::string filter = Send(0x361, cursor + Filter("V>10"));
  Check({{0x363, cursor + filter, kSuccess, ""},
         {0x3D1, cursor, kSuccess, "01000000"},
         {0x364, cursor + filter, kSuccess, ""},
         {0x3D1, cursor, kSuccess, "02000000"},
         {0x365, cursor + filter, kSuccess, ""},
         {0x363, cursor + filter, kInvalidFilterHandle, ""},
         {0x362, cursor + "E8030000", kSuccess, ""},
         {0x361, cursor + "16", kInvalidParameter, "00000000"},
         {0x361, cursor + "01 58", kNotSupported, "00000000"}});
  const std::string on_keys = Send(0x36A, cursor + Filter("Id=2"));
  Check({{0x36B, cursor + on_keys, kSuccess, ""},
         {0x301, cursor, kSuccess, ""},
         {0x322, cursor + "00 0C00 0000", kSuccess, second},
         {0x36C, cursor + on_keys, kSuccess, ""},
         {0x36D, cursor + on_keys, kSuccess, ""},
         {0x36D, cursor + on_keys, kInvalidFilterHandle, ""},

         // Backward, and forward where the direction is missing.
         {0x304, cursor + Filter("V>0") + "00", kSuccess, ""},
         {0x321, cursor + "00 0C00 0000", kSuccess, second},
         {0x304, cursor + Filter("V>0"), kSuccess, ""},
         {0x321, cursor + "00 0C00 0000", kSuccess, first}});
}

TEST_F(CursorHandlersTest, ARecordComesWithItsBookmark) {
  const std::string reply = Send(0x322, cursor + "00 0C00 1D00");
  EXPECT_EQ(transport->answer.number, kMultipart);
  const std::string bookmark = reply.substr(2 * (24 + 12));
  ASSERT_EQ(bookmark.size(), 2 * 29);
  EXPECT_EQ(reply, Part(0x322, first) + Part(0x311, bookmark));
  Check({{0x311, cursor + "1D000000", kSuccess, bookmark},
         {0x311, cursor + "1C000000", kInvalidParameter, Zeros(28)},
         {0x311, database_of_session + "1D000000", kInvalidHandle, ""},
         {0x321, cursor + "00 0000 1D00", kSuccess, Part(0x321, "") + Part(0x311, bookmark)},
         {0x322, cursor + "00 0C00 0000", kSuccess, second},
         {0x322, cursor + "00 0C00 1D00", kEndOfTable, ""},
         {0x313, tagged + "021D 01" + bookmark + "00", kSuccess, ""},
         {0x321, cursor + "00 0C00 0000", kSuccess, first},
         {0x313, tagged + "021D 01" + Zeros(29) + "00", kBookmarkMismatch, ""}});
  ASSERT_EQ(Send(0x322, cursor + "00 0000 0000"), "");
  const std::string next = Send(0x311, cursor + "1D000000");
  Check({{0x312, tagged + "021D 01" + bookmark + "00 01" + next + "00", kSuccess, "FF"},
         {0x312, tagged + "021D 01" + next + "00 01" + bookmark + "00", kSuccess, "01"},
         {0x312, tagged + "021D 01" + Zeros(29) + "00 01" + next + "00", kBookmarkMismatch, "00"}});
}

TEST_F(CursorHandlersTest, AChangeBringsTheStoredRecordAndItsBookmark) {
  const std::string stored = "03000000 1E000000 FC000000";
  Check({{0x331, tagged + "0200 020C 01 00000000 1E000000 FD000000 00 0200", kSuccess,
          Part(0x331, "") + Part(0x321, stored) + Part(0x311, "", kInvalidParameter)},
         {0x331, tagged + "0200 020C 01" + stored + "00 021D", kKeyViolation, ""}});
  const std::string changed = "03000000 28000000 FC000000";
  const std::string reply = Send(0x332, tagged + "09 020C 01" + changed + "00 021D");
  EXPECT_THAT(reply, StartsWith(Part(0x332, "") + Part(0x321, changed) + "1103000029000000"));
  EXPECT_EQ(reply.size(), 2 * (12 + 24 + 12 + 29));
  Check({{0x333, cursor + "0C00", kSuccess, changed},
         {0x333, cursor + "0C00", kRecordDeleted, Zeros(12)},
         {0x333, database_of_session + "0C00", kInvalidHandle, ""}});
}

TEST_F(CursorHandlersTest, ARangeAlwaysHasTwoAnswers) {
  // The records with an Id from 2 on.
  const std::string range = "01000000 00000000 0C000000 01 00  00000000 00000000 00000000 00 FF";
  const std::string key = "02 02000000";  // of the index
  Check({{0x376, cursor + range + second, kSuccess, Part(0x376, "") + Part(0x301, "")},
         {0x322, cursor + "00 0C00 0000", kSuccess, second},
         {0x376, database_of_session + range + second, kSuccess,
          Part(0x376, "", kInvalidHandle) + Part(0x301, "", kInvalidHandle)},
         {0x375, cursor, kSuccess, ""},
         {0x373, cursor + "01000000 00000000 00 00" + second, kSuccess, ""},
         {0x322, cursor + "00 0C00 0000", kSuccess, second},
         {0x374, cursor + "01000000 00000000 01 01 0C00 0000 00" + first, kSuccess, first},
         {0x374, cursor + "01000000 00000000 01 00 0C00 0000 00" + first, kRecordNotFound, ""},
         {0x377, cursor + "01000000 00000000 0C000000 00 0C000000 00" + first + second, kSuccess,
          "FF"},
         {0x377, cursor + "01000000 00000000 0C000000 00 0C000000 00" + second + first, kSuccess,
          "01"},
         {0x377, cursor + "01000000 00000000 00000000 00 0B000000 00" + Zeros(11),
          kInvalidParameter, "00"}});
}

TEST_F(CursorHandlersTest, ManyRecordsInOneMessage) {
  const std::string both = "0C000000" + first + "0C000000" + second;
  // A cut-off from 2^31 on means no limit.
  Check({{0x381, cursor + "FFFFFFFF 00", kSuccess, "02220000 02000000" + both + "0C000000"},
         {0x381, cursor + "FFFFFF7F 04", kSuccess,
          "01220000 02000000 0C000000" + second + "0C000000" + first + "0C000000"},
         {0x385, cursor + "FFFFFFFF 01000000 00", kSuccess, "00000000 01000000 0C000000" + first},
         {0x385, cursor + "FFFFFFFF 01000000 08", kInvalidParameter, ""}});
  const std::string source = cursor;
  Sql("CREATE TABLE U (Id AUTOINC PRIMARY KEY, V INT)");
  Open("U");
  Check({{0x382, cursor + "02000000" + both, kSuccess, ""},
         {0x3D1, cursor, kSuccess, "02000000"},
         {0x384, cursor, kSuccess, ""},
         {0x383, source + cursor + "01 00000000", kSuccess, ""},
         {0x3D1, cursor, kSuccess, "02000000"},
         {0x386, source + cursor + "01 00000000 00", kKeyViolation, ""},
         {0x383, source + database_of_session + "01 00000000", kInvalidHandle, ""}});
}

TEST_F(CursorHandlersTest, ADuplicateHasAnIDOfItsOwn) {
  const std::string reply = Send(0x3C1, cursor + "02");
  ASSERT_EQ(reply.size(), 2 * 8);
  EXPECT_EQ(reply.substr(8), Send(0x372, cursor));
  Check({{0x3D1, reply.substr(0, 8), kSuccess, "02000000"},
         {0x3FF, reply.substr(0, 8), kSuccess, ""},
         {0x3C1, reply.substr(0, 8) + "02", kInvalidHandle, Zeros(8)}});
}

TEST_F(CursorHandlersTest, BlobsInBothGenerations) {
  Sql("CREATE TABLE B (B CLOB); INSERT INTO B VALUES ('hello')");
  Open("B");
  const std::string blob = Send(0x322, cursor + "00 0C00 0000").substr(0, 16);
  const std::string nr = Int(Load<int64_t>(hex::Read(blob).data()));
  Check({{0x398, cursor + blob, kSuccess, "05000000"},
         {0x39A, cursor + blob + "01", kSuccess, "05000000"},
         {0x89A, tagged + "0200" + nr + "08", kSuccess, "05000000"},
         {0x395, cursor + blob + "01000000 FFFFFFFF", kSuccess, "04000000" + Ascii("ello")},
         {0x895, tagged + "0200" + nr + "0201 0202 08", kSuccess, Ascii("el")},
         {0x895, tagged + "0200 02FF 0200 0202 08", kBlockNumberOutOfRange, ""}});

  // Both ways to make one, to change it and to get rid of it.
  const std::string old_one = Send(0x391, cursor), new_one = Send(0x891, tagged + "0200");
  ASSERT_EQ(old_one.size(), 16);
  ASSERT_EQ(new_one.size(), 16);
  const std::string new_nr = Int(Load<int64_t>(hex::Read(new_one).data()));
  Check({{0x396, cursor + old_one + "00000000 03000000" + Ascii("abc"), kSuccess, ""},
         {0x397, cursor + old_one + "02000000", kSuccess, ""},
         {0x395, cursor + old_one + "00000000 09000000", kSuccess, "02000000" + Ascii("ab")},
         {0x393, cursor + old_one, kSuccess, ""},
         {0x896, tagged + "0200" + new_nr + "0200 0203" + Ascii("xyz"), kSuccess, ""},
         {0x897, tagged + "0200" + new_nr + "0201", kSuccess, ""},
         {0x895, tagged + "0200" + new_nr + "0200 0209 08", kSuccess, Ascii("x")},
         {0x894, tagged + "0200" + new_nr, kSuccess, ""},
         {0x394, cursor + new_one, kSuccess, ""},
         {0x893, tagged + "0200" + new_nr, kSuccess, ""},
         {0x396, cursor + blob + "00000000 04000000" + Ascii("abc"), kInvalidParameter, ""}});
}

TEST_F(CursorHandlersTest, StreamsOfTheTablesFile) {
  Check({{0x3A2, tagged + Str("Memo") + "0202 0102", kSuccess, ""},
         {0x3A1, cursor, kSuccess, Ascii("Memo\r\nDICT\r\n")},
         {0x3A7, cursor, kSuccess, "01" + Str("Memo") + Str("DICT") + "00"},
         {0x3A3, cursor + Short("Memo"), kSuccess, "0102"},
         {0x3A6, tagged + Str("Memo"), kSuccess, "0102"},
         {0x3A2, tagged + Str("Memo") + "0203 0102", kInvalidParameter, ""},
         {0x3A4, cursor + Short("Memo"), kSuccess, ""},
         {0x3A2, tagged + Str("Memo") + "0201 03", kSuccess, ""},
         {0x3A5, tagged + Str("Memo"), kSuccess, ""},
         {0x3A1, cursor, kSuccess, Ascii("DICT\r\n")},
         {0x3A7, database_of_session, kInvalidHandle, ""}});
}

TEST_F(CursorHandlersTest, LyingRequestsAreRefused) {
  Check({{0x322, cursor + "00 0C00 1D", kInvalidParameter, ""},
         {0x322, cursor + "03 0C00 1D00", kInvalidParameter, ""},
         {0x322, cursor + "00 0B00 1D00", kInvalidParameter, ""},
         {0x311, cursor + "FFFFFFFF", kInvalidParameter, ""},
         {0x331, tagged + "0200 02FF 01 00 0200", kInvalidParameter, ""},
         {0x331, tagged + "0200 020C 01" + Zeros(13) + "02FF", kInvalidParameter, ""},
         {0x331, tagged + "09", kUnexpectedException, ""},
         {0x374, cursor + Zeros(8) + "01 01 0C00 0000 00 02", kInvalidParameter, ""},
         {0x382, cursor + "FFFFFFFF 0C000000", kInvalidParameter, ""}});
  const std::string range = Send(0x376, cursor + Zeros(8) + "FFFFFF7F" + Zeros(16));
  EXPECT_THAT(range,
              testing::AnyOf(StartsWith("9986: "), StartsWith(Part(0x376, "", kInvalidParameter))));
}

// Clients look at the answer of the insert alone. It must neither become a failure nor use up a
// cancel that is meant for the next call.
TEST_F(CursorHandlersTest, ACancelDuringAnAnswerInAdvanceIsForTheNextCall) {
  struct Canceller : TnxBaseEngineExtender {
    explicit Canceller(TnxAbstractCursor& of)
        : TnxBaseEngineExtender(nullptr, of, ActionSet(TnxEngineAction::eaRecordGet)),
          session(*of.asoSession()) {}
    ErrorCode Notify(TnxEngineAction, bool, std::span<const std::any>) override {
      session.Failed(false);
      return kSuccess;
    }
    TnxAbstractSession& session;
  };
  std::shared_ptr<TnxAbstractCursor> here;
  ASSERT_EQ(TnxAbstractCursor::LookupByID(client, Load<Handle>(hex::Read(cursor).data()), here),
            kSuccess);
  here->AttachExtender(std::make_shared<Canceller>(*here));
  const std::string stored = "03000000 1E000000 FC000000";
  Check({{0x331, tagged + "0200 020C 01" + stored + "00 021D", kSuccess,
          Part(0x331, "") + Part(0x321, stored, kTimeout) + Part(0x311, Zeros(29), kTimeout)},
         {0x301, cursor, kTimeout, ""},
         {0x301, cursor, kSuccess, ""}});
}

}  // namespace
}  // namespace nx
