// The code of docs/guide/embedding.md, word for word.

#include <gmock/gmock.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <functional>
#include <future>
#include <iterator>
#include <latch>
#include <memory>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "engine/base/process_settings.h"
#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/descriptor/table_descriptor.h"
#include "engine/dictionary/fulltext/fulltext_descriptor.h"
#include "engine/dictionary/fulltext/token_key_descriptor.h"
#include "engine/host/connection.h"
#include "engine/host/query.h"
#include "engine/interface/abstract_task_info.h"
#include "engine/server/table/waiting_testing.h"
#include "engine/sql/host/embedded_engine.h"
#include "engine/sql/table/function_resolver.h"
#include "engine/storage/file/buffer_manager.h"
#include "engine/storage/file/replication_log.h"

namespace {

using testing::ElementsAre;

// Runs `change` as a whole or not at all. After a deadlock with others it runs again.
void RunTransaction(nx::TnxAbstractDatabase& database, const std::function<void()>& change) {
  constexpr int kAttempts = 45;
  for (int attempt = 1;; ++attempt) {
    try {
      nx::Query::RunOnce(database, "START TRANSACTION");
      change();
      nx::Query::RunOnce(database, "COMMIT");
      return;
    } catch (const std::exception& error) {
      (void)database.TransactionRollback();  // refused if the error has undone all
      const auto* refusal = dynamic_cast<const nx::EnxBaseException*>(&error);
      const bool deadlock = refusal != nullptr && refusal->Code() == nx::ErrorCode::kDeadlock;
      if (!deadlock || attempt == kAttempts) throw;
      // Whoever stays away for two seconds loses his turn.
      std::this_thread::sleep_for(std::chrono::milliseconds(std::min(200 * attempt, 1500)));
    }
  }
}

void Pay(const nx::Connection& school, const nx::Variant& pupil, const nx::Variant& amount) {
  nx::Query::RunOnce(school.Database(),
                     "BEGIN ATOMIC"
                     " UPDATE pupils SET debt = debt - ? WHERE id = ?;"
                     " INSERT INTO payments VALUES (?, ?);"
                     "END",
                     {amount, pupil, pupil, amount});
}

// Repeats each commit in copies of the tables: /copies/school/pupils.nx1 is that of
// /school/pupils.nx1.
class Copier final : public nx::TnxBaseReplicationLog {
 public:
  explicit Copier(std::string copies) : copies_(std::move(copies)) {}

  void BeginTrans(nx::TnxLSN) override {}
  void BeginFile(std::string_view file, size_t block_size) override {
    copy_ =
        std::fstream(copies_ + std::string(file), std::ios::in | std::ios::out | std::ios::binary);
    block_size_ = block_size;
    blocks_.clear();
  }
  void WriteBlock(nx::TnxBlockNumber number, nx::TnxLSN old_lsn, nx::Bytes block) override {
    const auto* const bytes = reinterpret_cast<const char*>(block.data());
    blocks_.emplace_back(number * block_size_, std::string(bytes, block.size()));
    last_commit_ = old_lsn;  // block 0 comes last
  }
  void EndFile() override {
    nx::TnxLSN last_commit = 0;
    copy_.seekg(8).read(reinterpret_cast<char*>(&last_commit), sizeof last_commit);
    if (last_commit != last_commit_) return;  // the copy has missed something
    for (const auto& [place, block] : blocks_) copy_.seekp(place).write(block.data(), block.size());
    copy_.flush();
  }
  void EndTrans(bool) override {}

 private:
  const std::string copies_;
  std::fstream copy_;
  size_t block_size_ = 0;
  std::vector<std::pair<size_t, std::string>> blocks_;
  nx::TnxLSN last_commit_ = 0;
};

// Gives up what was changed in a record, and reads it again.
void CancelEdit(nx::TnxAbstractCursor& cursor, std::vector<std::byte>& record) {
  const auto table = cursor.Description();
  const nx::TnxFieldsDescriptor& fields = table->FieldsDescriptor();
  for (const int32_t field : fields.HasBlobFields()) {
    const std::byte* blob = fields.GetRecordField(field, record.data());
    if (blob != nullptr) nx::nxCheckErrorCode(cursor.BlobFree(field, nx::Load<int64_t>(blob)));
  }
  nx::nxCheckErrorCode(cursor.RecordGet(nx::TnxLockType::nxltNoLock, record));
}

class EmbeddingGuide : public testing::Test {
 protected:
  ~EmbeddingGuide() override { std::filesystem::remove_all(folder); }

  // The values of the only column.
  std::vector<std::string> Ask(std::string_view text) {
    std::vector<std::string> values;
    for (nx::Query query = nx::Query::RunOnce(school.Database(), text); query.Next();)
      values.push_back(nx::FullText(query.Value(0), query.Columns()[0].type));
    return values;
  }

  const std::string folder = [] {
    std::string path = testing::TempDir() + "embedding_guide_XXXXXX";
    return std::string(mkdtemp(path.data()));
  }();
  nx::EmbeddedEngine engine{
      [](nx::TnxServerEngine& server, nx::TnxSqlEngine&) { server.SetMaxRAM(512); }};
  const nx::Connection school{engine.Server(), folder};
};

TEST_F(EmbeddingGuide, NeedsAFolderThatExists) {
  const std::string missing = folder + "/missing";
  EXPECT_THAT([&] { const nx::Connection none(engine.Server(), missing); },
              testing::ThrowsMessage<nx::EnxBaseException>(testing::HasSubstr(missing)));
  EXPECT_FALSE(std::filesystem::exists(missing));
}

TEST_F(EmbeddingGuide, GivesParametersTheirTypes) {
  Ask("CREATE TABLE pupils (class INT, name NVARCHAR(9));"
      "CREATE TABLE terms (begins TIMESTAMP);"
      "CREATE TABLE photos (photo BLOB);"
      "CREATE PROCEDURE enrol(begins TIMESTAMP) MODIFIES SQL DATA BEGIN"
      " INSERT INTO terms VALUES (begins); END");
  nx::Query pupils(school.Database(), "INSERT INTO pupils VALUES (?, ?)");
  const std::vector<nx::Variant> values = {nx::Variant(8), nx::Variant(u"Petr")};
  nx::Query enrol(school.Database(), "CALL enrol(?)");
  nx::Query photos(school.Database(), "INSERT INTO photos VALUES (?)");
  const nx::VariantDate start{45537};
  const std::vector<std::byte> photo(3);
  pupils.Execute({nx::Variant(7), nx::Variant(u"Jana")});
  pupils.Execute(values);  // a std::vector<nx::Variant>, or any other list
  enrol.Execute({{nx::Variant(start), nx::TnxFieldType::nxtDateTime}});  // else midnight is a DATE
  photos.Execute(
      {{nx::Variant(nx::Bytes(photo)), nx::TnxFieldType::nxtBlob}});  // a std::vector<std::byte>
  EXPECT_THAT(Ask("SELECT name FROM pupils WHERE class > 6"), ElementsAre("Jana", "Petr"));
  EXPECT_THAT(Ask("SELECT begins FROM terms"), ElementsAre("2024-09-02 00:00:00"));
  EXPECT_THAT(Ask("SELECT OCTET_LENGTH(photo) FROM photos"), ElementsAre("3"));
}

TEST_F(EmbeddingGuide, ReadsRows) {
  Ask("CREATE TABLE pupils (name NVARCHAR(9), class INT, born DATE);"
      "INSERT INTO pupils VALUES ('Čeněk', 7, DATE '2014-03-15'), ('Eva', NULL, DATE "
      "'2013-11-02')");
  std::string list;
  nx::Query pupils(school.Database(), "SELECT name, class, born FROM pupils");
  for (pupils.Execute(); pupils.Next();) {
    list += nx::ToUtf8(pupils.Value(0).ToText()) + " ";
    if (!pupils.Value(1).IsEmptyOrNull()) list += std::to_string(pupils.Value(1).ToInt64()) + " ";
    list += nx::FullText(pupils.Value(2), pupils.Columns()[2].type) + "\n";  // 2014-03-15
  }
  EXPECT_EQ(list, "Čeněk 7 2014-03-15\nEva 2013-11-02\n");
}

TEST_F(EmbeddingGuide, ReadsAPhoto) {
  Ask("CREATE TABLE cards (photo BLOB); INSERT INTO cards VALUES (X'4A61')");
  nx::Query cards = nx::Query::RunOnce(school.Database(), "SELECT photo FROM cards");
  ASSERT_TRUE(cards.Next());
  const nx::Variant photo = cards.Value(0);
  const nx::Bytes bytes = photo.IsNull() ? nx::Bytes() : photo.ByteArray();
  EXPECT_THAT(bytes, ElementsAre(std::byte{0x4A}, std::byte{0x61}));
}

TEST_F(EmbeddingGuide, MakesATableWhoseTextsAreSearchedByTheirWords) {
  nx::Query::RunOnce(school.Database(), "CREATE TABLE notes (id AUTOINC PRIMARY KEY, note NCLOB)");
  nx::TnxDataDictionary notes;
  nx::nxCheckErrorCode(school.Database().TableGetDictionary("notes", "", notes));
  notes.AddLocaleDescriptor().SetLocale(0x0405);  // Czech; without a locale, "Exam" isn't "exam"
  const nx::TnxIndexDescriptor& words = notes.IndicesDescriptor()->AddIndex(
      "words", 0, nx::TnxIndexDups::idAll, "", nx::TnxMainIndexTokenKeyDescriptor::kClass);
  nx::TnxFulltextIndexDescriptor& index =
      nx::TnxFulltextDescriptor::AddTo(notes).AddFulltextIndex();
  index.TokenExtractorHub().AddFieldTokenExtractor(notes.GetFieldFromName("note"));
  index.TokenFilterHub().AddTokenFilter("", nx::TnxCategorySeparatorTokenFilterDescriptor::kClass);
  index.TokenIndexHub().AddTokenIndex<nx::TnxMainIndexTokenIndexDescriptor>("").SetMainIndexNumber(
      words.Number());
  nx::nxCheckErrorCode(school.Database().TableBuild(  // replaces the table, with its rows
      true, "notes", "", notes, nx::TnxTableScope::tsPersistent, false));
  Ask("INSERT INTO notes (note) VALUES ('Exam on Monday'), ('A trip')");
  EXPECT_THAT(Ask("SELECT note FROM notes WHERE CONTAINS(words, 'exam')"),
              ElementsAre("Exam on Monday"));
}

TEST_F(EmbeddingGuide, GivesUpTheDraftsOfAForm) {
  Ask("CREATE TABLE pupils (class INT, note CLOB, photo BLOB);"
      "INSERT INTO pupils VALUES (7, 'stored', NULL)");
  std::shared_ptr<nx::TnxAbstractCursor> opened;
  nx::nxCheckErrorCode(school.Database().CursorOpen(
      opened, "pupils", "", nx::TnxOpenMode::omReadWrite, nx::TnxShareMode::smShared, 0, false));
  const nx::Opened<nx::TnxAbstractCursor> pupils(std::move(opened));
  std::vector<std::byte> record = pupils->RecordBufferAlloc();
  nx::nxCheckErrorCode(pupils->RecordGetNext({}, record));
  for (const bool cancels : {true, false}) {
    pupils->acSetFieldValue(record.data(), 1, nx::Variant(u"a draft"));
    pupils->acSetFieldValue(record.data(), 2, nx::Variant(nx::Bytes(std::vector<std::byte>(9))));
    cancels ? CancelEdit(*pupils, record)
            : nx::nxCheckErrorCode(pupils->RecordGet({}, record));  // which doesn't help
    pupils->acSetFieldValue(record.data(), 0, nx::Variant(8));
    nx::nxCheckErrorCode(pupils->RecordModify(record, true));
    EXPECT_THAT(Ask("SELECT note FROM pupils WHERE class = 8 AND photo IS NULL"),
                ElementsAre(cancels ? "stored" : "a draft"));
  }
}

TEST_F(EmbeddingGuide, AddsAFunctionToSql) {
  nx::RegisterInternalFunction({.name = "result_of",
                                .parameters = {nx::TnxFieldType::nxtInt32},
                                .type = nx::TnxFieldType::nxtWideString,
                                .size = 6,
                                .body = [](const nx::HostCall& call) {
                                  const bool passed = call[0].value.ToInt64() >= 50;
                                  return nx::Variant(passed ? u"passed" : u"failed");
                                }});
  Ask("CREATE TABLE tests (points INT); INSERT INTO tests VALUES (49), (50), (NULL)");
  EXPECT_THAT(Ask("SELECT COALESCE(result_of(points), 'ill') FROM tests"),
              ElementsAre("failed", "passed", "ill"));
  nx::DropInternalFunction("result_of");
  EXPECT_THROW(Ask("SELECT result_of(points) FROM tests"), nx::EnxBaseException);
}

TEST_F(EmbeddingGuide, RepeatsATransactionWhenAnotherIsInTheWay) {
  Ask("CREATE TABLE a (n INT); CREATE TABLE b (n INT); INSERT INTO a VALUES (0);"
      "INSERT INTO b VALUES (0)");
  std::latch both_have_one(2);
  std::atomic<int> attempts = 0;
  const auto count = [&](const std::string& first, const std::string& second) {
    const nx::Connection own(engine.Server(), folder);
    bool again = false;
    RunTransaction(own.Database(), [&] {
      ++attempts;
      nx::Query::RunOnce(own.Database(), "UPDATE " + first + " SET n = n + 1");
      if (!std::exchange(again, true)) both_have_one.arrive_and_wait();
      nx::Query::RunOnce(own.Database(), "UPDATE " + second + " SET n = n + 1");
    });
  };
  {
    const std::jthread other([&] { count("b", "a"); });
    count("a", "b");
  }
  EXPECT_THAT(Ask("SELECT n FROM a UNION ALL SELECT n FROM b"), ElementsAre("2", "2"));
  EXPECT_GT(attempts, 2);
}

// Both read before they write. Without pauses, their attempts are over within a second.
TEST_F(EmbeddingGuide, RepeatsATransactionUntilALongReportIsOver) {
  Ask("CREATE TABLE t (n INT); INSERT INTO t VALUES (0); START TRANSACTION; SELECT n FROM t");
  const auto count = [&] {
    const nx::Connection own(engine.Server(), folder, 8'000);
    RunTransaction(own.Database(), [&] {
      nx::Query::RunOnce(own.Database(), "SELECT n FROM t");
      nx::Query::RunOnce(own.Database(), "UPDATE t SET n = n + 1");
    });
  };
  auto one = std::async(std::launch::async, count);
  auto other = std::async(std::launch::async, count);
  std::this_thread::sleep_for(std::chrono::seconds(3));
  Ask("COMMIT");
  one.get();
  other.get();
  EXPECT_THAT(Ask("SELECT n FROM t"), ElementsAre("2"));
}

TEST_F(EmbeddingGuide, SendsATransactionAsOneText) {
  Ask("CREATE TABLE pupils (id INT PRIMARY KEY, debt INT); INSERT INTO pupils VALUES (7, 100);"
      "CREATE TABLE payments (pupil INT, amount INT CHECK (amount > 0))");
  Pay(school, nx::Variant(7), nx::Variant(30));
  EXPECT_THROW(Pay(school, nx::Variant(7), nx::Variant(-30)), nx::EnxBaseException);
  EXPECT_EQ(school.Database().TransactionRollback(), nx::ErrorCode::kNoTransaction);
  EXPECT_THAT(Ask("SELECT debt FROM pupils"), ElementsAre("70"));
}

TEST_F(EmbeddingGuide, GivesATransactionUpAfterACancelOrItsTime) {
  Ask("CREATE TABLE t (n INT); INSERT INTO t VALUES (0); START TRANSACTION; UPDATE t SET n = 1");
  int attempts = 0;
  const auto error_of_change = [&](const nx::Connection& own) {
    try {
      RunTransaction(own.Database(), [&] {
        ++attempts;
        nx::Query::RunOnce(own.Database(), "UPDATE t SET n = 2");
      });
    } catch (const nx::EnxBaseException& error) {
      return error.Code();
    }
    return nx::ErrorCode::kSuccess;
  };
  const nx::Connection patient(engine.Server(), folder);
  auto error = nx::StartWaiting([&] { return error_of_change(patient); });
  patient.Cancel();
  EXPECT_EQ(error.get(), nx::ErrorCode::kTimeout);
  const nx::Connection hasty(engine.Server(), folder, 100);
  EXPECT_EQ(error_of_change(hasty), nx::ErrorCode::kLockTimeout);
  EXPECT_EQ(attempts, 2);
}

TEST_F(EmbeddingGuide, PacksATableAndCopiesItToAnotherFolder) {
  Ask("CREATE TABLE pupils (name NVARCHAR(9)); INSERT INTO pupils VALUES ('Jana')");
  nx::TnxAbstractDatabase::Task task;
  nx::nxCheckErrorCode(school.Database().TablePack("pupils", "", task));  // no password
  nx::TnxTaskStatus status;
  for (bool completed = false; !completed;) {
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    nx::nxCheckErrorCode(task->GetStatus(completed, status));
  }
  nx::nxCheckErrorCode(status.tsErrorCode);

  nx::nxCheckErrorCode(school.Session().AliasAdd("monday", folder + "/monday", true));  // makes it
  std::shared_ptr<nx::TnxAbstractDatabase> monday;
  nx::nxCheckErrorCode(school.Session().DatabaseOpen(
      monday, nx::Connection::kAlias, "monday", nullptr, nx::TnxOpenMode::omReadWrite,
      nx::TnxShareMode::smShared, nx::Connection::kTimeout));
  nx::nxCheckErrorCode(school.Database().TableBackup("pupils", "", *monday, task));
  for (bool completed = false; !completed;)
    nx::nxCheckErrorCode(task->GetStatus(completed, status));
  EXPECT_EQ(status.tsErrorCode, nx::ErrorCode::kSuccess);
  EXPECT_THAT(Ask("SELECT name FROM monday.pupils"), ElementsAre("Jana"));
}

TEST(CopierTest, RepeatsCommitsUntilATableIsReplaced) {
  const std::string folder = testing::TempDir() + "copier_" + std::to_string(getpid());
  const std::string copies = folder + "_copies";
  std::filesystem::create_directories(folder);
  std::filesystem::create_directories(copies + folder);
  const auto run = [&](const std::string& in, std::string_view text) {
    nx::EmbeddedEngine engine;
    engine.Server().BufferManager().SetReplicationLog(std::make_unique<Copier>(copies));
    const nx::Connection school(engine.Server(), in);
    std::string values;
    for (nx::Query query = nx::Query::RunOnce(school.Database(), text); query.Next();)
      values += nx::FullText(query.Value(0), query.Columns()[0].type) + " ";
    return values;
  };
  const auto copy_all = [&] {
    using enum std::filesystem::copy_options;
    std::filesystem::copy(folder, copies + folder, recursive | overwrite_existing);
  };
  constexpr std::string_view kSums = "SELECT SUM(n) FROM a UNION ALL SELECT SUM(n) FROM b";
  run(folder, "CREATE TABLE a (n INT); CREATE TABLE b (n INT)");
  copy_all();
  run(folder,
      "INSERT INTO a VALUES (1); INSERT INTO b VALUES (2); ALTER TABLE a ADD COLUMN more INT;"
      "INSERT INTO a VALUES (4, 0); INSERT INTO b VALUES (8)");
  EXPECT_EQ(run(copies + folder, kSums), "1 10 ");
  copy_all();
  EXPECT_EQ(run(copies + folder, kSums), "5 10 ");
  std::filesystem::remove_all(folder);
  std::filesystem::remove_all(copies);
}

std::string WithoutBlanks(const std::filesystem::path& path) {
  std::ifstream file(path);
  std::string text(std::istreambuf_iterator<char>(file), {});
  std::erase_if(text, [](char letter) { return letter == ' ' || letter == '\n'; });
  return text;
}

// Runs in the project's folder.
TEST(GuidesTest, HaveOnlyCodeThatRuns) {
  constexpr std::string_view kBegin = "```cpp", kEnd = "```";
  std::string code;
  for (const char* file : {"embedding_test.cc", "remote_objects_test.cc", "hand_in_testing.cc"})
    code += WithoutBlanks(std::filesystem::path("examples") / file);
  for (const char* guide : {"embedding.md", "remote_objects.md"}) {
    const std::string page = WithoutBlanks(std::filesystem::path("docs/guide") / guide);
    int blocks = 0;
    for (size_t begin = page.find(kBegin); begin != page.npos; begin = page.find(kBegin, begin)) {
      begin += kBegin.size();
      const std::string block = page.substr(begin, page.find(kEnd, begin) - begin);
      EXPECT_NE(code.find(block), code.npos) << block;
      ++blocks;
    }
    EXPECT_GT(blocks, 0);
  }
}

}  // namespace

int main(int argc, char** argv) {
  const std::string key(64, 'k');
  nx::SetProcessSettings({.system_locale = 0x0405, .ansi_code_page = 1250, .login_key = key});
  testing::InitGoogleMock(&argc, argv);
  return RUN_ALL_TESTS();
}
