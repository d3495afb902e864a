/*
 * Checks how a table with a password behaves: who is refused, when a new password begins to count,
 * and what of the text reaches the disk. The fixture builds one such table, and the tests open it
 * through Open, which throws when the cursor can't be had. GoodPasswords tries the passwords from
 * sessions of its own, so it shows what others see while the test's session may be in a
 * transaction. Several checks are repeated after Restart, so that they don't rest on a table that
 * was already open.
 */
#include <gmock/gmock.h>

#include <algorithm>

#include "engine/server/cursor/cursor_testing.h"

namespace nx {
namespace {

using enum ErrorCode;

constexpr std::u16string_view kSecret = u"Novak has failed";

class EncryptedTableTest : public ServerTest {
 protected:
  EncryptedTableTest() {
    nxCheckErrorCode(database->TableBuild(false, "Marks", "old-password", *DescribeNotes(),
                                          TnxTableScope::tsPersistent, false));
  }

  static std::shared_ptr<TnxAbstractCursor> Open(TnxAbstractDatabase& in,
                                                 std::string_view password) {
    std::shared_ptr<TnxAbstractCursor> cursor;
    nxCheckErrorCode(in.CursorOpen(cursor, "Marks", password, TnxOpenMode::omReadWrite,
                                   TnxShareMode::smShared, 0, false));
    return cursor;
  }

  // Those that let another session in.
  std::string GoodPasswords() {
    std::string good;
    for (const std::string_view password : {"", "old-password", "new-password"}) {
      const ErrorCode code = CodeOf([&] { Client client(Open(*Connect(), password)); });
      // Only kInvalidPassword counts as a refusal. Another error leaves a mark, such as
      // "[old-password]!", so a comparison with "[old-password]" fails instead of hiding it.
      if (code != kInvalidPassword)
        good += fmt::format("[{}]{}", password, IsError(code) ? "!" : "");
    }
    return good;
  }
};

TEST_F(EncryptedTableTest, AWrongPasswordIsAClearErrorThatShowsNoPassword) {
  const auto expect_refusal = [&] {
    try {
      Open(*database, "wrong-password");
      ADD_FAILURE();
    } catch (const EnxBaseException& error) {
      EXPECT_EQ(error.Code(), kInvalidPassword);
      EXPECT_THAT(error.what(), testing::HasSubstr("Invalid password given."));
      // The passwords for the table and the session end in "-password", as does the wrong one, so
      // one search covers them.
      EXPECT_THAT(error.what(), testing::Not(testing::HasSubstr("-password")));
    }
  };
  Restart();
  // The session now has a password of its own, which doesn't open this table either; the message
  // mustn't show it.
  ASSERT_EQ(session->PasswordAdd("session-password"), kSuccess);
  expect_refusal();
  // The second refusal meets a table that is already open with the right password, which must not
  // let the wrong one in.
  const Client keeps_it_open(Open(*database, "old-password"));
  expect_refusal();
}

TEST_F(EncryptedTableTest, ANewPasswordCountsFromTheOutermostCommitOn) {
  {
    Client marks(Open(*database, "old-password"));
    marks.Fill({1, 2});
    // In the first round the inner transaction rolls back and the outer one commits; in the second
    // it is the other way round. Either rollback must undo the change, so the old password has to
    // hold after both rounds.
    for (const bool inner_commits : {false, true}) {
      ASSERT_EQ(database->TransactionStart(false, false), kSuccess);
      ASSERT_EQ(database->TransactionStart(false, false), kSuccess);
      ASSERT_EQ(marks->ChangePassword("new-password"), kSuccess);
      ASSERT_EQ(inner_commits ? database->TransactionCommit() : database->TransactionRollback(),
                kSuccess);
      // The outer transaction is still open here, so even after an inner commit the other sessions
      // must get in with the old password only.
      EXPECT_EQ(GoodPasswords(), "[old-password]");
      ASSERT_EQ(inner_commits ? database->TransactionRollback() : database->TransactionCommit(),
                kSuccess);
      EXPECT_EQ(GoodPasswords(), "[old-password]");
    }
    // The same cursor must still be able to write after two password changes that came to nothing.
    // The last line of the test looks for this record.
    marks.Fill({3});
  }
  Restart();
  EXPECT_EQ(GoodPasswords(), "[old-password]");

  ASSERT_EQ(database->TableChangePassword("Marks", "old-password", "new-password"), kSuccess);
  EXPECT_EQ(GoodPasswords(), "[new-password]");
  Restart();
  EXPECT_EQ(GoodPasswords(), "[new-password]");
  EXPECT_THAT(Client(Open(*database, "new-password")).All(), testing::ElementsAre(1, 2, 3));
}

TEST_F(EncryptedTableTest, OnlyWhoKnowsThePasswordCanEmptyTheTable) {
  Client(Open(*database, "old-password")).Fill({1, 2});
  EXPECT_EQ(database->TableEmpty("Marks", "wrong-password"), kInvalidPassword);  // still open
  ASSERT_EQ(database->TableChangePassword("Marks", "old-password", "new-password"), kSuccess);
  EXPECT_EQ(database->TableEmpty("Marks", "old-password"), kInvalidPassword);
  Restart();
  EXPECT_EQ(database->TableEmpty("Marks", ""), kInvalidPassword);
  // Three refused attempts, with a wrong, a former and an empty password, must have left both
  // records in place.
  EXPECT_THAT(Client(Open(*database, "new-password")).All(), testing::ElementsAre(1, 2));
  EXPECT_EQ(database->TableEmpty("Marks", "new-password"), kSuccess);
  EXPECT_EQ(GoodPasswords(), "[new-password]");
}

// Forty records fill enough neighbouring blocks to be coded side by side.
TEST_F(EncryptedTableTest, NeitherTableNorJournalEverShowsItsTextThoughThreadsCodeIt) {
  // Taken before the notes are written, so the search below covers the disk from here on.
  const size_t first_step = disk.Steps();
  std::u16string note;
  while (note.size() < 1500) note += kSecret;
  {
    Client marks(Open(*database, "old-password"));
    ASSERT_EQ(database->TransactionStart(true, false), kSuccess);
    for (int32_t id = 0; id < 40; ++id) ASSERT_EQ(marks.New(id).SetNote(note).Insert(), kSuccess);
    ASSERT_EQ(database->TransactionCommit(), kSuccess);
  }
  // The search is for bytes, and a UTF-16 character has two: the 16 characters make 32 bytes.
  const std::string_view secret(reinterpret_cast<const char*>(kSecret.data()), 2 * kSecret.size());
  size_t journals = 0;
  // Looks at the disk after each step and not just at the end, so text that was there only for a
  // moment is found too. Unsynced writes are kept, since they may reach the disk as well.
  for (size_t step = first_step; step <= disk.Steps(); ++step) {
    for (const auto& [name, bytes] : disk.CutPower(step, RecordingFileSystem::Unsynced::kKept)) {
      const std::string_view content(reinterpret_cast<const char*>(bytes.data()), bytes.size());
      // A note has 94 * 16 = 1504 characters, so a journal counts from 60161 bytes on. That is
      // about half of the 120320 bytes that the forty notes take, and more than a journal without
      // them should need.
      journals += name.ends_with(".n$2") && content.size() > 40 * note.size();
      for (const std::string_view clear : {secret, std::string_view("-password")})
        ASSERT_EQ(content.find(clear), std::string_view::npos) << name << " at step " << step;
    }
  }
  // Without a large journal among the files, the search would have proved nothing about journals.
  EXPECT_GT(journals, 0u);

  Restart();
  // The notes must also come back whole, or a table that had lost them would pass the search.
  Client marks(Open(*database, "old-password"));
  for (int32_t id = 0; id < 40; ++id) {
    ASSERT_EQ(marks.Next(), kSuccess);
    ASSERT_TRUE(marks.Note() == note);
  }
}

}  // namespace
}  // namespace nx
