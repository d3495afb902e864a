// Every kind of query within its memory and its deadline. docs/design/queries.md tells how to run
// these tests with millions of rows.

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <malloc.h>
#include <sys/resource.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <ctime>
#include <filesystem>
#include <functional>
#include <future>
#include <optional>
#include <stop_token>
#include <thread>

#include "engine/base/setting_testing.h"
#include "engine/base/thread/thread_context.h"
#include "engine/sql/host/sql_testing.h"
#include "engine/storage/file/buffer_manager.h"

namespace nx {
namespace {

using Milliseconds = std::chrono::duration<double, std::milli>;

// Times, addresses, and the rows that a loop has really read.
constexpr std::array kVaryingLines = {"lapsed", "Prep-time", "#INTERNAL_", "Rows read"};

// What a query takes for its plan, its batches, the blocks that its sorts and results read, and the
// rows that its client gets at a time.
constexpr int64_t kWhateverTheRows = 1 << 20;

struct Kind {
  std::string_view name;
  std::string sql;
};

// In `big`, the columns id, k and i have each number below the count of rows once, in different
// orders; id and i have an index. `few` has the numbers below 1000.
std::vector<Kind> Kinds() {
  const std::string no_hash = "SET \"$SQL$NO_HASH_JOIN\" = 1; ";
  return {
      {"order", "SELECT * FROM big ORDER BY k"},
      {"order by texts", "SELECT name, id FROM big ORDER BY half, name DESC"},
      {"order with top", "SELECT TOP 60 PERCENT name FROM big ORDER BY k"},
      {"groups", "SELECT name, COUNT(*), MAX(name) FROM big GROUP BY name"},
      {"groups of numbers", "SELECT k, SUM(id), MED(i) FROM big GROUP BY k"},
      {"groups by an index", "SELECT i, COUNT(*) FROM big GROUP BY i"},
      {"distinct", "SELECT DISTINCT k / 2, name FROM big"},
      {"distinct values", "SELECT COUNT(DISTINCT name), SUM(DISTINCT k / 2) FROM big"},
      {"distinct values of groups", "SELECT half, AVG(DISTINCT k / 3.0) FROM big GROUP BY half"},
      {"median", "SELECT MED(k * 1.5 - id), MED(MOD(k, 4) * 1.0), MED(-k * 1.0) FROM big"},
      {"medians of groups", "SELECT half, MED(k * 0.5), MED(i * 1.0) FROM big GROUP BY half"},
      {"lists", "SELECT k FROM big GROUP BY k HAVING LIST(name) = LIST(DISTINCT name)"},
      {"union", "SELECT k / 2, name FROM big UNION SELECT id, name FROM big"},
      {"except", "SELECT k / 3 FROM big EXCEPT ALL SELECT id / 2 FROM big"},
      {"intersect", "SELECT k, name FROM big INTERSECT SELECT k, name FROM big WHERE half = 1"},
      {"unique", "SELECT n FROM few WHERE UNIQUE (SELECT id, name FROM big)"},
      {"hash join", "SELECT x.name, y.name FROM big x, big y WHERE x.name = y.name"},
      {"full hash join", "SELECT x.name, y.id FROM big x FULL JOIN big y ON x.third = y.k"},
      {"full hash join, turned", "SELECT x.id, y.id FROM big x FULL JOIN big y ON x.k = y.third"},
      {"merge join", no_hash + "SELECT x.name, n FROM big x JOIN big y ON x.k = y.id "
                               "LEFT JOIN few ON n = x.id"},
      {"automatic index", no_hash + "SELECT x.name, y.id FROM big x, big y WHERE x.k = y.k"},
      {"automatic index of texts",
       no_hash + "SELECT x.id, y.id FROM big x, big y WHERE x.name = y.name"},
      {"index join", "SELECT x.name, y.name FROM big x LEFT JOIN big y ON x.k + 0 = y.id"},
      {"plain outer join", "#I- SELECT id, n FROM big LEFT JOIN few ON third = n OR third = n"},
      {"full plain join",
       "SELECT id, m FROM big FULL JOIN (SELECT 5 AS m FROM few WHERE n = 0) d "
       "ON k > m"},
      {"or", "SELECT id FROM big WHERE id > 100 OR i > 100 OR id < 10"},
      {"or in a join", "SELECT x.id, y.id FROM big x, big y WHERE x.k = y.id OR x.i = y.i"},
      {"in as a set", "SELECT id FROM big WHERE k + 0 NOT IN (SELECT id * 2 FROM big)"},
      {"in as a set of texts", "SELECT id FROM big WHERE name IN (SELECT name || '' FROM big)"},
      {"in as a key", "SELECT k FROM big WHERE i IN (SELECT k * 0.5 FROM big)"},
      {"in as an order", "SELECT k FROM big WHERE i IN (SELECT k * 2 FROM big) ORDER BY i DESC"},
      {"match", "SELECT id FROM big WHERE k MATCH UNIQUE (SELECT id / 2 + half FROM big)"},
      {"exists",
       "SELECT id FROM big x WHERE EXISTS (SELECT * FROM big WHERE id = x.k AND k > x.i)"},
      {"large objects", "SELECT CAST(name AS CLOB) FROM big ORDER BY k"},
      {"update", "START TRANSACTION; UPDATE big SET half = 1 - half; ROLLBACK"},
      {"delete", "START TRANSACTION; DELETE FROM big WHERE k > 5; ROLLBACK"},
  };
}

// Those whose names hold NX_QUERY_KIND, if that is set.
std::vector<Kind> Chosen(std::vector<Kind> kinds) {
  const char* const wanted = std::getenv("NX_QUERY_KIND");
  std::erase_if(kinds, [&](const Kind& kind) {
    return wanted != nullptr && kind.name.find(wanted) == std::string_view::npos;
  });
  return kinds;
}

// 0 under sanitizers, which have a heap of their own.
int64_t HeapInUse() {
  const auto heap = mallinfo2();
  return static_cast<int64_t>(heap.uordblks + heap.hblkhd);
}

Milliseconds Now(clockid_t clock) {
  timespec now{};
  clock_gettime(clock, &now);
  return std::chrono::seconds(now.tv_sec) + std::chrono::nanoseconds(now.tv_nsec);
}

// On the real disk, so that the temporary storage takes nothing of the heap.
class QueryBounds : public testing::Test {
 protected:
  // What a client can see of a query.
  struct Answer {
    int64_t count = 0;
    size_t digest = 0;  // of all values in their order
    std::string log;
  };

  void Fill(uint32_t rows, uint32_t name_length) {
    Run(NumbersSql("few", 3) +
        fmt::format("CREATE TABLE big(id INT PRIMARY KEY, k INT, i INT, third INT, half INT, "
                    "name VARCHAR({}))",
                    name_length));
    const std::string filling = fmt::format(
        "INSERT INTO big SELECT id, k, {0} - 1 - k, NULLIF(k / 3, 7), MOD(id, 2), "
        "'Procházková ' || CAST(k / 2 AS VARCHAR(9)) || '{1}' "
        "FROM (SELECT ? + n AS id, MOD(CAST(? + n AS BIGINT) * 7919, {0}) AS k FROM few) d",
        rows, std::string(name_length - 21, 'x'));
    Query insert(connection_.Database(), filling);
    for (int32_t first = 0; std::cmp_less(first, rows); first += 1000)
      insert.Execute({Variant(first), Variant(first)});
    Run("CREATE INDEX by_i ON big(i)");
  }

  Answer Run(const std::string& sql) { return Run(connection_, sql); }
  static Answer Run(const Connection& connection, const std::string& sql) {
    Query query(connection.Database(), "#L+ " + sql);
    query.Execute();
    Answer answer{.count = query.RowsAffected(), .log = {}};
    for (; query.HasRows() && query.Next(); ++answer.count) {
      for (size_t i = 0; i < query.Columns().size(); ++i)
        answer.digest = answer.digest * 31 + std::hash<std::u16string>()(query.Value(i).ToText());
    }
    for (const std::string& line : query.Log()) {
      const auto has = [&](const char* word) { return line.find(word) != std::string::npos; };
      if (std::ranges::none_of(kVaryingLines, has))
        answer.log += line.substr(line.find(']')) + "\n";
    }
    return answer;
  }

  // The most that the heap grows meanwhile.
  static int64_t HeapFor(FunctionRef<void()> work, Ticks interval) {
    const int64_t before = HeapInUse();
    int64_t most = before;
    const ThreadProgress look([&] { most = std::max(most, HeapInUse()); }, interval);
    work();
    return most - before;
  }

  BlockCache& Cache() {
    return static_cast<TnxServerDatabase&>(connection_.Database()).BufferManager().Cache();
  }

  const TestFolder folder_;
  EmbeddedEngine engine_{[this](TnxServerEngine& server, TnxSqlEngine&) {
    std::filesystem::create_directory(folder_ / "db");
    server.SetMaxRAM(256);
    server.SetTempStorePath(folder_ / "");
  }};
  const Connection connection_{engine_.Server(), folder_ / "db"};
};

TEST_F(QueryBounds, ATinyCacheGivesTheSameAnswersFromLittleMemory) {
  constexpr int64_t kTiny = 128 << 10;
  Fill(8000, 24);
  for (const auto& [name, sql] : Chosen(Kinds())) {
    SCOPED_TRACE(name);
    Cache().SetBudget(256 << 20);
    const Answer in_memory = Run(sql);
    Cache().SetBudget(kTiny);
    Answer spilled;
    const int64_t heap = HeapFor([&, &text = sql] { spilled = Run(text); }, 0);
    EXPECT_GT(spilled.count + sql.starts_with("START"), 0);
    EXPECT_EQ(spilled.count, in_memory.count);
    EXPECT_EQ(spilled.digest, in_memory.digest);
    EXPECT_EQ(spilled.log, in_memory.log);
    EXPECT_LT(heap, kTiny / 2 + kWhateverTheRows);
    EXPECT_EQ(Cache().Shared(), 0U);
  }
}

TEST_F(QueryBounds, ALargeObjectIsCopiedAndMeasuredInLittleMemory) {
  std::vector<std::byte> film(12 << 20);
  for (size_t i = 0; i < film.size(); ++i) film[i] = static_cast<std::byte>(i * 7919 >> 8);
  Run("CREATE TABLE films (film BLOB)");
  Query(connection_.Database(), "INSERT INTO films VALUES (?)")
      .Execute({{Variant(Bytes(film)), TnxFieldType::nxtBlob}});
  Run(fmt::format("CREATE ALIAS tuesday FROM '{}' ENFORCE", folder_ / "tuesday"));
  Cache().SetBudget(1 << 20);
  const auto memory_for = [&](const char* sql) {
    const auto in_use = [&] { return HeapInUse() + static_cast<int64_t>(Cache().Taken()); };
    const int64_t before = in_use();
    int64_t most = before;
    std::jthread look([&](const std::stop_token& stop) {
      while (!stop.stop_requested()) most = std::max(most, in_use());
    });
    Query(connection_.Database(), sql).Execute();
    look.request_stop();
    look.join();
    return most - before;
  };
  for (const char* const sql :
       {"SELECT * INTO copies FROM films", "INSERT INTO copies SELECT film FROM films",
        "SELECT * INTO tuesday.copies FROM copies", "SELECT OCTET_LENGTH(film) FROM films",
        "UPDATE films SET film = film"})
    EXPECT_LT(memory_for(sql), 4 << 20) << sql;
  Query copies(connection_.Database(), "SELECT film FROM tuesday.copies");
  copies.Execute();
  for (int i = 0; i < 2; ++i) {
    ASSERT_TRUE(copies.Next());
    EXPECT_TRUE(std::ranges::equal(copies.Value(0).ByteArray(), film));
  }

  // An expression needs all of one film, but not of several at once.
  for (int i = 0; i < 2; ++i) Run("INSERT INTO copies SELECT film FROM copies");
  EXPECT_LT(memory_for("SELECT MAX(SUBSTRING(film FROM 1 FOR 9)) FROM copies"), 40 << 20);

  // It is refused where the machine hasn't got the memory.
  const Connection hasty(engine_.Server(), folder_ / "db", 200);
  const char* const lengthen = "UPDATE films SET film = film || film";
  Cache().SetBudget(uint64_t{1} << 50, 0);
  EXPECT_EQ(CodeOf([&] { Run(hasty, lengthen); }), ErrorCode::kOutOfMemory);
  Cache().SetBudget(1 << 20);
  EXPECT_EQ(Run(lengthen).count, 1);
}

TEST_F(QueryBounds, ThreadsOfManySessionsShareTheMemory) {
  const uint32_t sessions = TestSetting("NX_SESSIONS", 8);
  const int64_t budget = int64_t{sessions} * 328 << 10;
  Fill(TestSetting("NX_SESSION_ROWS", 8000), 24);
  std::vector<Kind> kinds = Kinds();
  std::erase_if(kinds, [](const Kind& kind) { return kind.sql.starts_with("START"); });
  const auto sql_of = [&](size_t session) { return kinds[session * 5 % kinds.size()].sql; };
  std::vector<size_t> digests;
  while (digests.size() < std::min<size_t>(sessions, kinds.size()))
    digests.push_back(Run(sql_of(digests.size())).digest);

  Cache().SetBudget(static_cast<uint64_t>(budget));
  const int64_t before = HeapInUse();
  std::vector<std::future<size_t>> running;
  for (size_t i = 0; i < sessions; ++i) {
    running.push_back(std::async(std::launch::async, [&, i] {
      return Run(Connection(engine_.Server(), folder_ / "db"), sql_of(i)).digest;
    }));
  }
  int64_t heap = 0;
  for (size_t i = 0; i < sessions; ++i) {
    while (running[i].wait_for(std::chrono::milliseconds(5)) != std::future_status::ready) {
      heap = std::max(heap, HeapInUse() - before);
      EXPECT_LE(static_cast<int64_t>(Cache().Shared()), budget / 2);
    }
    EXPECT_EQ(running[i].get(), digests[i % digests.size()]) << sql_of(i);
  }
  RecordProperty("heap_kilobytes", static_cast<int>(heap >> 10));
  EXPECT_LT(heap, budget / 2 + sessions * kWhateverTheRows);
}

TEST_F(QueryBounds, ALargeTableTakesLittleMemory) {
  const uint32_t rows = TestSetting("NX_LARGE_TABLE_MB", 0) * 1000;
  if (rows == 0) GTEST_SKIP();
  Cache().SetBudget(64 << 20);
  Fill(rows, 980);
  for (const auto& [name, sql] : Chosen(Kinds())) {
    const Milliseconds start = Now(CLOCK_MONOTONIC);
    int64_t count = 0;
    const int64_t heap = HeapFor([&, &text = sql] { count = Run(text).count; }, 10);
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    fmt::print("{:28}{:9} rows{:5.0f} s{:5} MB of heap{:5} MB in all so far\n", name, count,
               (Now(CLOCK_MONOTONIC) - start).count() / 1000, heap >> 20, usage.ru_maxrss >> 10);
    std::fflush(stdout);
    EXPECT_LT(heap >> 20, 64) << name;
    // The cache, the shares, what the process keeps for the next query, and what the heap wastes.
    EXPECT_LT(usage.ru_maxrss >> 10, 350) << name;
  }
}

// Deadlines

struct Timing {
  Milliseconds whole{};
  Milliseconds longest_gap{};  // between two looks at the deadline, or the last one and the end
  uint64_t looks = 0;
  uint64_t longest_before = 0;
};

// Lets the deadline pass just before the look with the given number, if there are so many.
Timing Time(const Connection& connection, const std::string& sql, clockid_t clock,
            uint64_t last_look = UINT64_MAX) {
  Timing timing;
  const Milliseconds start = Now(clock);
  Milliseconds last = start;
  const auto note = [&] {
    const Milliseconds now = Now(clock);
    const Milliseconds gap = now - std::exchange(last, now);
    if (gap > timing.longest_gap) timing.longest_before = timing.looks;
    timing.longest_gap = std::max(timing.longest_gap, gap);
    timing.whole = now - start;
    if (++timing.looks == last_look) ForceThreadTimeout(1);
  };
  const ThreadProgress look(note, 0);
  const bool live = sql.starts_with("/* live */");
  std::optional<Query> query;
  const ErrorCode code = CodeOf([&] {
    query.emplace(connection.Database(), sql);
    if (live) query->AskForLiveResult();
    query->Execute();
    if (live) (void)query->Next();
  });
  // In a slow build the filter of a live result runs out of its own time first.
  if (code != ErrorCode::kFilterTimeout) {
    EXPECT_EQ(code, timing.looks >= last_look ? ErrorCode::kTimeout : ErrorCode::kSuccess);
  }
  note();
  return timing;
}

std::vector<Kind> KindsWithDeadlines(int tables) {
  std::string chain = "SELECT COUNT(*) FROM big t0";
  std::string condition = " WHERE t0.id = 1";
  for (int i = 1; i < tables; ++i) {
    chain += fmt::format(", big t{}", i);
    condition += fmt::format(" AND t{}.k = t{}.id", i - 1, i);
  }
  std::vector<Kind> kinds = Kinds();
  kinds.push_back({"many tables", chain + condition});
  kinds.push_back({"live", "/* live */ SELECT id, k + 1 FROM big WHERE k + i < 0"});
  kinds.push_back({"all", "SELECT n FROM few WHERE n < 3 AND -n <= ALL (SELECT k FROM big)"});
  return kinds;
}

// By the thread's processor time and as a part of the whole, so that neither a busy machine nor a
// slow build matters. A loop that is long with millions of rows takes its part with these few, too.
TEST_F(QueryBounds, NoLongPartOfAQueryIsWithoutALookAtTheDeadline) {
  constexpr Milliseconds kFirstTouchOfMemory(3);
  Fill(40'000, 24);
  for (const auto& [name, sql] : Chosen(KindsWithDeadlines(60))) {
    SCOPED_TRACE(name);
    const auto is_dense = [&](const Timing& timing) {
      return timing.longest_gap < std::max(timing.whole / 4, kFirstTouchOfMemory);
    };
    Timing timing = Time(connection_, sql, CLOCK_THREAD_CPUTIME_ID);
    for (int again = 0; again < 4 && !is_dense(timing); ++again)
      timing = Time(connection_, sql, CLOCK_THREAD_CPUTIME_ID);
    EXPECT_TRUE(is_dense(timing)) << timing.longest_gap.count() << " ms of " << timing.whole.count()
                                  << " before look " << timing.longest_before;
    Time(connection_, sql, CLOCK_THREAD_CPUTIME_ID, timing.looks / 2);
    EXPECT_EQ(Cache().Shared(), 0U);
  }
}

TEST_F(QueryBounds, MillionsOfRowsEndWithinATenthOfASecond) {
  const uint32_t rows = TestSetting("NX_DEADLINE_ROWS", 0);
  if (rows == 0) GTEST_SKIP();
  Cache().SetBudget(uint64_t{TestSetting("NX_DEADLINE_CACHE_MB", 2048)} << 20);
  // Only the clock sees waits, but it needs a machine that does nothing else.
  const clockid_t clock =
      TestSetting("NX_DEADLINE_BY_CLOCK", 0) != 0 ? CLOCK_MONOTONIC : CLOCK_THREAD_CPUTIME_ID;
  Fill(rows, TestSetting("NX_DEADLINE_TEXT", 24));
  for (const auto& [name, sql] : Chosen(KindsWithDeadlines(300))) {
    const Timing full = Time(connection_, sql, clock);
    const Timing cut = Time(connection_, sql, clock, full.looks * 7 / 10);
    fmt::print("{:28}{:7.0f} ms, longest gap{:5.0f} ms before look {} of {}; cut short{:5.0f} ms\n",
               name, full.whole.count(), full.longest_gap.count(), full.longest_before, full.looks,
               cut.longest_gap.count());
    std::fflush(stdout);
    EXPECT_LT(std::max(full.longest_gap, cut.longest_gap).count(), 100) << name;
  }
}

}  // namespace
}  // namespace nx
