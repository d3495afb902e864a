/*
 * Compares this engine over TCP with PostgreSQL: finding a row by key, inserting, reading a
 * million rows and processing orders. Servers holds both connections for the whole run. Fill has
 * to come before the measurements, since Find and Result read the pupils it writes and Insert uses
 * a table it creates. The orders go through the Client interface instead, for which PostgresClient
 * translates placeholders, values and error codes.
 */
#include <fmt/format.h>

#include <filesystem>
#include <map>

#include "bench/bench.h"
#include "bench/order_entry.h"
#include "bench/peer.h"
#include "bench/postgres.h"
#include "engine/host/connection.h"
#include "engine/host/query.h"
#include "engine/interface/abstract_cursor.h"
#include "engine/protocol/client/network_engine.h"
#include "engine/protocol/server/network_server.h"
#include "engine/sql/host/embedded_engine.h"
#include "engine/sql/host/order_entry_testing.h"

namespace {

namespace order_entry = nx::order_entry;
using nx::Variant;

constexpr int32_t kPupils = 100'000;
// Has to be ten times kPupils: Result pairs each pupil with ten numbers and throws at any other
// count of rows.
constexpr int32_t kGrades = 1'000'000;
constexpr order_entry::Scale kShop = {};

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
  // The first client, which fills the tables, works in the server's process: that takes seconds in
  // place of minutes.
  std::unique_ptr<order_entry::Client> ConnectToShop(uint32_t timeout) {
    // create_directory returns true only for the call that makes the folder, so only the first
    // client gets the direct way; later ones reach the same folder over the network.
    if (std::filesystem::create_directory(folder_ / "shop"))
      return order_entry::ConnectTo(engine_.Server(), folder_ / "shop", timeout);
    return order_entry::ConnectTo(client_.Server(), folder_ / "shop", timeout);
  }

 private:
  // Members are built in this order and destroyed in reverse. The order matters: client_ asks
  // server_ for the port that the system chose, and ours connects through client_.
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
  // PostgreSQL makes the rows itself, by the same formulas. generate_series includes its end, so
  // the last id is 99,999, as in the loop above.
  servers.theirs.Run(fmt::format(
      "INSERT INTO pupils SELECT i, i % 100, 'Jana Nováková', i % 7 FROM generate_series(0, {}) i",
      kPupils - 1));
  servers.Run("COMMIT");
}

// A key is found by one trip of a cursor, and by a prepared SELECT there.
void Find(nx::Bench& bench, Servers& servers) {
  constexpr int kTimes = 2000;
  servers.theirs.Prepare("find", "SELECT * FROM pupils WHERE id = $1");
  // Both sides draw from this one sequence. 7919 and 100,000 have no common divisor, so no id
  // comes twice within 100,000 draws: 7919, 15838 and, at the thirteenth, 102,947 - 100,000 =
  // 2947.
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
  // Copied for its size, so that key and record are separate buffers.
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
          // Ids stay below kPupils, so the row has to exist; after a miss the measured time would
          // mean nothing.
          if (!select.Next()) std::abort();
        }
      },
      theirs);
}

void Insert(nx::Bench& bench, Servers& servers) {
  constexpr int kTimes = 2000;
  servers.theirs.Prepare("insert", "INSERT INTO inserted VALUES ($1, 7, 'Jana', 3)");
  nx::Query insert(servers.ours.Database(), "INSERT INTO inserted VALUES (?, 7, 'Jana', 3)");
  // Kept outside the functions, so that another run goes on with new ids and does not break the
  // primary key.
  int32_t ours = 0;
  int32_t theirs = 0;
  bench.Compare(
      "remote.insert", kTimes,
      [&] {
        // The 2000 inserts share one transaction, so the time is mostly that of the inserts and
        // not of 2000 commits.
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
        // libpq collects the million rows in memory before Execute returns; the Result frees them
        // at the end of the function.
        const auto result = servers.theirs.Execute("result");
        const int rows = PQntuples(result.get());
        // Column 2 is the name, of which the first byte will do; the others are numbers and have
        // to be parsed, since libpq gives them as text.
        for (int row = 0; row < rows; ++row)
          for (int column = 0; column < 5; ++column)
            nx::Keep(column == 2 ? int64_t(PQgetvalue(result.get(), row, column)[0])
                                 : std::atol(PQgetvalue(result.get(), row, column)));
        check(rows);
      },
      3);
}

// Transactions see one moment and are refused when another one was faster, since the workload's
// statements lock no rows by themselves.
class PostgresClient final : public order_entry::Client {
 public:
  explicit PostgresClient(uint32_t timeout) {
    Guarded([&] { connection_.Run(fmt::format("SET lock_timeout = {}", timeout)); });
  }

  order_entry::Rows Run(const char* sql, const order_entry::Row& parameters) override {
    // Found by the address of the SQL, not by its text. An empty name means that this connection
    // has not prepared the statement yet.
    std::string& name = names_[sql];
    if (name.empty()) {
      std::string text;
      // Numbers the placeholders: a = ? AND b = ? becomes a = $1 AND b = $2. Quotes are not looked
      // at, so the SQL must hold no question mark inside a literal.
      for (int count = 0; const char c : std::string_view(sql))
        text += c == '?' ? fmt::format("${}", ++count) : std::string(1, c);
      // The lookup above has already added the entry, so the first name is s1.
      name = fmt::format("s{}", names_.size());
      connection_.Prepare(name.c_str(), text.c_str());
    }
    // Sized in advance, since values points into these strings. A parameter that is neither number
    // nor text keeps a null pointer, which libpq sends as NULL.
    std::vector<std::string> texts(parameters.size());
    std::vector<const char*> values(parameters.size());
    for (size_t i = 0; i < parameters.size(); ++i) {
      const auto* const number = std::get_if<int64_t>(&parameters[i]);
      const auto* const text = std::get_if<std::string>(&parameters[i]);
      if (number != nullptr) texts[i] = std::to_string(*number);
      if (text != nullptr) texts[i] = *text;
      if (number != nullptr || text != nullptr) values[i] = texts[i].c_str();
    }
    order_entry::Rows rows;
    Guarded([&] { rows = RowsOf(*connection_.Execute(name.c_str(), values)); });
    return rows;
  }
  void Begin(bool writes) override {
    connection_.Run(writes ? "BEGIN ISOLATION LEVEL REPEATABLE READ"
                           : "BEGIN ISOLATION LEVEL REPEATABLE READ READ ONLY");
  }
  void Commit() override {
    Guarded([&] { connection_.Run("COMMIT"); });
  }
  // Needs no check for an open transaction: PostgreSQL answers a ROLLBACK outside of one with a
  // warning, not an error.
  void Rollback() override { connection_.Run("ROLLBACK"); }

 private:
  static order_entry::Rows RowsOf(const PGresult& result) {
    // Columns of other types are read as whole numbers, so a query of the workload may return only
    // these two kinds.
    constexpr Oid kVarchar = 1043;
    order_entry::Rows rows(static_cast<size_t>(PQntuples(&result)));
    for (int row = 0; row < PQntuples(&result); ++row) {
      for (int column = 0; column < PQnfields(&result); ++column) {
        order_entry::Value& value = rows[static_cast<size_t>(row)].emplace_back();
        const char* const text = PQgetvalue(&result, row, column);
        if (PQgetisnull(&result, row, column) != 0) continue;
        PQftype(&result, column) == kVarchar ? void(value = std::string(text))
                                             : void(value = int64_t{std::atol(text)});
      }
    }
    return rows;
  }
  template <typename Work>
  static void Guarded(Work work) {
    try {
      work();
    } catch (const nx::peer::Postgres::Failure& failure) {
      const std::string& state = failure.state;
      // 55P03 is a lock that was not had in time, 40001 a failed serialization and 40P01 a
      // deadlock. Other errors go on unchanged.
      if (state == "55P03") throw order_entry::Conflict{true};
      if (state == "40001" || state == "40P01") throw order_entry::Conflict{false};
      throw;
    }
  }

  nx::peer::Postgres connection_;
  std::map<const char*, std::string> names_;
};

void Orders(nx::Bench& bench, Servers& servers) {
  if (!bench.Wants("remote.orders.1") && !bench.Wants("remote.orders.200")) return;
  order_entry::Shop ours([&](uint32_t timeout) { return servers.ConnectToShop(timeout); }, kShop);
  order_entry::Shop theirs(
      [](uint32_t timeout) { return std::make_unique<PostgresClient>(timeout); }, kShop);
  for (const int clients : {1, 200})
    if (const std::string name = fmt::format("remote.orders.{}", clients); bench.Wants(name))
      bench.Report(name, nx::MeasureOrders(name, ours, clients),
                   nx::MeasureOrders(name + " of the peer", theirs, clients));
}

}  // namespace

void remote_bench(nx::Bench& bench) {
  bool wanted = false;
  for (const char* name : {"remote.find", "remote.point", "remote.insert", "remote.result",
                           "remote.orders.1", "remote.orders.200"})
    wanted |= bench.Wants(name);
  if (!wanted) return;
  // Reached only when a remote line is wanted, so other benchmarks run without a PostgreSQL
  // server.
  Servers servers;
  Fill(servers);
  Find(bench, servers);
  Insert(bench, servers);
  Result(bench, servers);
  Orders(bench, servers);
}
