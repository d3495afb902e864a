#include <fmt/format.h>

#include "bench/bench.h"
#include "bench/peer.h"
#include "bench/postgres.h"
#include "engine/host/connection.h"
#include "engine/host/query.h"
#include "engine/interface/abstract_cursor.h"
#include "engine/protocol/client/network_engine.h"
#include "engine/protocol/server/network_server.h"
#include "engine/sql/host/embedded_engine.h"

namespace {

using nx::Variant;

constexpr int32_t kPupils = 100'000;
constexpr int32_t kGrades = 1'000'000;

// A server of this engine on loopback, and a client of it beside one of PostgreSQL.
class Servers {
 public:
  Servers()
      : engine_([](nx::TnxServerEngine& server, nx::TnxSqlEngine&) { server.SetMaxRAM(1024); }),
        server_(engine_.Server(), {.port = 0, .any_folder = true}),
        client_(fmt::format("127.0.0.1:{}", server_.Port())),
        ours(client_.Server(), folder_ / "") {}

  // The same text for both sides.
  void Run(const std::string& sql) {
    nx::Query(ours.Database(), sql).Execute();
    theirs.Run(sql);
  }

 private:
  nx::peer::Folder folder_;
  nx::EmbeddedEngine engine_;
  nx::NetworkServer server_;
  nx::NetworkEngine client_;

 public:
  nx::Connection ours;
  nx::peer::Postgres theirs;
};

void Fill(Servers& servers) {
  servers.Run("CREATE TABLE pupils (id INT PRIMARY KEY, class INT, name VARCHAR(40), points INT)");
  servers.Run(
      "CREATE TABLE inserted (id INT PRIMARY KEY, class INT, name VARCHAR(40), points INT)");
  nx::Query insert(servers.ours.Database(), "INSERT INTO pupils VALUES (?, ?, ?, ?)");
  servers.Run("START TRANSACTION");
  for (int32_t id = 0; id < kPupils; ++id)
    insert.Execute({Variant(id), Variant(id % 100), Variant(u"Jana Nováková"), Variant(id % 7)});
  servers.theirs.Run(fmt::format(
      "INSERT INTO pupils SELECT i, i % 100, 'Jana Nováková', i % 7 FROM generate_series(0, {}) i",
      kPupils - 1));
  servers.Run("COMMIT");
}

// A key is found by one trip of a cursor, and by a prepared SELECT there.
void Find(nx::Bench& bench, Servers& servers) {
  constexpr int kTimes = 2000;
  servers.theirs.Prepare("find", "SELECT * FROM pupils WHERE id = $1");
  int32_t next = 0;
  const auto id = [&] { return next = (next + 7919) % kPupils; };
  const auto theirs = [&] {
    for (int i = 0; i < kTimes; ++i)
      nx::Keep(servers.theirs.Execute("find", {std::to_string(id()).c_str()}));
  };

  std::shared_ptr<nx::TnxAbstractCursor> cursor;
  nxCheckErrorCode(servers.ours.Database().CursorOpen(
      cursor, "pupils", "", nx::TnxOpenMode::omReadOnly, nx::TnxShareMode::smShared,
      nx::Connection::kTimeout, false));
  nxCheckErrorCode(cursor->SwitchToIndex("", 1, false));
  std::vector<std::byte> key = cursor->RecordBufferAlloc();
  std::vector<std::byte> record = key;
  bench.Compare(
      "remote.find", kTimes,
      [&] {
        for (int i = 0; i < kTimes; ++i) {
          cursor->acSetFieldValue(key.data(), 0, Variant(id()));
          nxCheckErrorCode(cursor->RecordGetForKey({key}, record, true, true));
        }
      },
      theirs);

  nx::Query select(servers.ours.Database(), "SELECT * FROM pupils WHERE id = ?");
  bench.Compare(
      "remote.point", kTimes,
      [&] {
        for (int i = 0; i < kTimes; ++i) {
          select.Execute({Variant(id())});
          if (!select.Next()) std::abort();
        }
      },
      theirs);
}

void Insert(nx::Bench& bench, Servers& servers) {
  constexpr int kTimes = 2000;
  servers.theirs.Prepare("insert", "INSERT INTO inserted VALUES ($1, 7, 'Jana', 3)");
  nx::Query insert(servers.ours.Database(), "INSERT INTO inserted VALUES (?, 7, 'Jana', 3)");
  int32_t ours = 0;
  int32_t theirs = 0;
  bench.Compare(
      "remote.insert", kTimes,
      [&] {
        nxCheckErrorCode(servers.ours.Database().TransactionStart(false, false));
        for (int i = 0; i < kTimes; ++i) insert.Execute({Variant(++ours)});
        nxCheckErrorCode(servers.ours.Database().TransactionCommit());
      },
      [&] {
        servers.theirs.Run("BEGIN");
        for (int i = 0; i < kTimes; ++i)
          (void)servers.theirs.Execute("insert", {std::to_string(++theirs).c_str()});
        servers.theirs.Run("COMMIT");
      });
}

void Result(nx::Bench& bench, Servers& servers) {
  // Ten rows for each pupil.
  servers.Run("CREATE TABLE tens (n INT)");
  servers.Run("INSERT INTO tens VALUES (0), (1), (2), (3), (4), (5), (6), (7), (8), (9)");
  constexpr const char* kSql = "SELECT id, class, name, points, n FROM pupils, tens";
  nx::Query select(servers.ours.Database(), kSql);
  servers.theirs.Prepare("result", kSql);
  const auto check = [](int64_t rows) {
    if (rows != kGrades) throw std::runtime_error(fmt::format("{} rows", rows));
  };
  bench.Compare(
      "remote.result", kGrades,
      [&] {
        int64_t rows = 0;
        for (select.Execute(); select.Next(); ++rows)
          for (size_t column = 0; column < 5; ++column) nx::Keep(select.Value(column));
        check(rows);
      },
      [&] {
        const auto result = servers.theirs.Execute("result");
        const int rows = PQntuples(result.get());
        for (int row = 0; row < rows; ++row)
          for (int column = 0; column < 5; ++column)
            nx::Keep(column == 2 ? int64_t(PQgetvalue(result.get(), row, column)[0])
                                 : std::atol(PQgetvalue(result.get(), row, column)));
        check(rows);
      },
      3);
}

}  // namespace

void remote_bench(nx::Bench& bench) {
  bool wanted = false;
  for (const char* name : {"remote.find", "remote.point", "remote.insert", "remote.result"})
    wanted |= bench.Wants(name);
  if (!wanted) return;
  Servers servers;
  Fill(servers);
  Find(bench, servers);
  Insert(bench, servers);
  Result(bench, servers);
}
