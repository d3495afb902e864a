#include "engine/storage/file/replication_log.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <stdexcept>

#include "engine/base/bytes.h"
#include "engine/server/server_testing.h"
#include "engine/sql/host/sql_testing.h"
#include "engine/storage/file/block_format.h"
#include "engine/storage/file/buffer_manager.h"
#include "engine/storage/journal/journal.h"

namespace nx {
namespace {

struct ReplicatedServer : WithSqlEngine, TestServer {
  explicit ReplicatedServer(Disk content, std::unique_ptr<TnxBaseReplicationLog> log = nullptr)
      : TestServer(std::move(content), seoForceFailSafe, &sql_engine) {
    engine.BufferManager().SetReplicationLog(std::move(log));
  }
  std::string Sql(std::string_view text) { return RunSql(*Connect(), text); }
};

Disk WithTwoTables() {
  ReplicatedServer server(Disk{});
  server.Sql(
      "CREATE TABLE a (n INT, t VARCHAR(100)); CREATE TABLE b (n INT);"
      "INSERT INTO b VALUES (0), (1), (2), (3), (4), (5), (6), (7), (8), (9), (10)");
  server.engine.Close();
  return server.disk.Now();
}

// Keeps a copy of a disk.
class Copier final : public TnxBaseReplicationLog {
 public:
  Copier(Disk& copy, int& commits) : copy_(copy), commits_(commits) {}

  void BeginTrans(TnxLSN lsn) override {
    EXPECT_GT(lsn, last_);
    last_ = lsn;
  }
  void EndTrans(bool complete) override {
    EXPECT_TRUE(complete);
    ++commits_;
  }
  void BeginFile(std::string_view file, size_t block_size) override {
    file_ = &copy_.at(std::string(file));
    block_size_ = block_size;
  }
  void EndFile() override { file_ = nullptr; }
  void WriteBlock(TnxBlockNumber number, TnxLSN old_lsn, Bytes block) override {
    ASSERT_EQ(block.size(), block_size_);
    const size_t start = number * block_size_;
    if (file_->size() < start + block_size_) file_->resize(start + block_size_);
    EXPECT_EQ(Load<TnxLSN>(file_->data() + start + block_header::kLsn), old_lsn);
    std::ranges::copy(block, file_->begin() + static_cast<ptrdiff_t>(start));
  }

 private:
  Disk& copy_;
  int& commits_;
  TnxLSN last_ = 0;
  std::vector<std::byte>* file_ = nullptr;
  size_t block_size_ = 0;
};

TEST(ReplicationLogTest, ACopyFollowsEachCommit) {
  for (const char* const journals : {"Tnx1xCommitJournalEngine", "Tnx1xRollbackJournalEngine"}) {
    Tnx1xJournalEngine::SetJournalEngineClass(journals);
    Disk copy = WithTwoTables();
    int commits = 0;
    ReplicatedServer server(copy, std::make_unique<Copier>(copy, commits));
    const auto commits_of = [&](std::string_view text) {
      commits = 0;
      server.Sql(text);
      return commits;
    };
    EXPECT_EQ(commits_of("START TRANSACTION; INSERT INTO b VALUES (1); ROLLBACK"), 0);
    EXPECT_EQ(
        commits_of("START TRANSACTION; INSERT INTO a VALUES (1, 'x'); DELETE FROM b WHERE n = 3;"
                   "COMMIT"),
        1);
    // More than a shared journal takes.
    EXPECT_EQ(commits_of("INSERT INTO a SELECT w.n, '" + std::string(100, 'y') +
                         "' FROM b w, b x, b y, b z"),
              1);
    EXPECT_EQ(commits_of("UPDATE a SET n = n + 1 WHERE n = 10"), 1);
    constexpr std::string_view kSums =
        "SELECT SUM(n), COUNT(*), MAX(t) FROM a "
        "UNION ALL SELECT SUM(n), COUNT(*), '' FROM b";
    EXPECT_EQ(ReplicatedServer(copy).Sql(kSums), server.Sql(kSums));
  }
}

TEST(ReplicationLogTest, ACommitStandsWhateverTheLogThrows) {
  struct Failing final : TnxBaseReplicationLog {
    explicit Failing(std::string& log) : calls(log) {}
    void BeginTrans(TnxLSN) override { calls += "begin "; }
    void EndTrans(bool complete) override {
      calls += complete ? "complete" : "incomplete";
      throw std::runtime_error("no network");
    }
    void BeginFile(std::string_view, size_t) override { throw std::runtime_error("no network"); }
    void EndFile() override {}
    void WriteBlock(TnxBlockNumber, TnxLSN, Bytes) override {}
    std::string& calls;
  };
  std::string calls;
  ReplicatedServer server(WithTwoTables(), std::make_unique<Failing>(calls));
  server.Sql("DELETE FROM b WHERE n > 0");
  EXPECT_EQ(calls, "begin incomplete");
  EXPECT_EQ(server.Sql("SELECT n FROM b"), "0");
}

}  // namespace
}  // namespace nx
