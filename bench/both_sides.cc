/*
 * Runs SQL through the engine's statements and cursors and through SQLite, and makes both step
 * over every row, so that their times can be compared. Prepare and ReadRows are the engine's path;
 * ReadColumns fetches the values on SQLite's. BothSides holds the two databases, and Prepared
 * holds one statement for each of them with the buffers that its runs use again. CompareEach makes
 * a Prepared for each wanted query and turns its best times into reports and means.
 */
#include "bench/both_sides.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <regex>

#include "engine/interface/abstract_cursor.h"
#include "engine/interface/abstract_statement.h"

namespace nx::peer {
namespace {

// Copies the value into the descriptor. A text gets a zero byte at its end, so "ab" becomes 61 62
// 00; a number is its four bytes as they lie in memory.
void SetParameter(TnxSqlParamDesc& parameter, const Value& value) {
  const auto* number = std::get_if<int32_t>(&value);
  parameter.piDataType = number ? TnxFieldType::nxtInt32 : TnxFieldType::nxtNullString;
  const Bytes bytes = number ? std::as_bytes(std::span(number, 1))
                             : std::as_bytes(std::span(std::get<std::string_view>(value)));
  parameter.piData.assign(bytes.begin(), bytes.end());
  if (number == nullptr) parameter.piData.emplace_back();
}

Owned<TnxAbstractStatement> Prepare(TnxAbstractDatabase& database, std::string_view sql) {
  std::shared_ptr<TnxAbstractStatement> statement;
  nxCheckErrorCode(database.StatementAlloc(statement, Connection::kTimeout));
  nxCheckErrorCode(statement->Prepare(TnxStatementType::stQuery, sql, nullptr));
  return statement;
}

int64_t ReadRows(TnxAbstractStatement& statement, std::vector<std::byte>& record) {
  std::shared_ptr<TnxAbstractCursor> result;
  nxCheckErrorCode(statement.Exec(result, TnxOpenMode::omReadOnly, nullptr));
  // Statements without a result, such as an INSERT, leave no cursor and count as no rows.
  if (result == nullptr) return 0;
  const Owned<TnxAbstractCursor> cursor = std::move(result);
  // Only the first run finds the buffer empty. Later ones use it again, so a buffer must stay with
  // one statement, whose rows it was made for.
  if (record.empty()) record = cursor->RecordBufferAlloc();
  int64_t rows = 0;
  while (cursor->RecordGetNext(TnxLockType::nxltNoLock, record) == ErrorCode::kSuccess) ++rows;
  return rows;
}

// Like a program that knows its columns, it asks for the type of each only until it has a value.
void ReadColumns(sqlite3_stmt* row, std::vector<int>& types) {
  // SQLITE_NULL here means "not known yet": a column that has held only NULL is asked again at the
  // next row. Once a type is known, all later values of the column are fetched as that type. Blobs
  // are not fetched at all.
  if (types.empty()) types.assign(static_cast<size_t>(sqlite3_column_count(row)), SQLITE_NULL);
  for (int column = 0; int& type : types) {
    if (type == SQLITE_NULL) type = sqlite3_column_type(row, column);
    if (type == SQLITE_TEXT) Keep(sqlite3_column_text(row, column));
    if (type == SQLITE_FLOAT) Keep(sqlite3_column_double(row, column));
    if (type == SQLITE_INTEGER) Keep(sqlite3_column_int64(row, column));
    ++column;
  }
}

}  // namespace

// Members are built in the order of their declaration, so the folder is there before the databases
// in it and goes after them. LIKE in SQLite ignores the case of ASCII letters unless
// case_sensitive_like is on.
BothSides::BothSides()
    : engine_([](TnxServerEngine& server, TnxSqlEngine&) { server.SetMaxRAM(1024); }),
      ours(engine_.Server(), folder_ / ""),
      theirs(folder_ / "peer.db",
             {"mmap_size = 2000000000", "locking_mode = EXCLUSIVE", "case_sensitive_like = ON"}) {}

void BothSides::Run(std::string_view sql) {
  // The group takes the brackets along with the number: "name TEXT(40)" becomes "name VARCHAR(40)
  // CODEPAGE 1250 LOCALE 1029".
  static const std::regex kText(R"(TEXT(\(\d+\)))");
  const std::string text(sql);
  std::shared_ptr<TnxAbstractCursor> none;
  nxCheckErrorCode(Prepare(ours.Database(),
                           std::regex_replace(text, kText, "VARCHAR$1 CODEPAGE 1250 LOCALE 1029"))
                       ->Exec(none, TnxOpenMode::omReadOnly, nullptr));
  // TEXT(40) can stay here, since SQLite accepts a length after a type and ignores it.
  theirs.Run(std::regex_replace(text, std::regex("START TRANSACTION"), "BEGIN"));
}

int64_t BothSides::QueryOurs(const std::string& sql) {
  std::vector<std::byte> record;
  return ReadRows(*Prepare(ours.Database(), sql), record);
}

int64_t BothSides::QueryTheirs(const std::string& sql) {
  int64_t rows = 0;
  std::vector<int> types;
  Statement(theirs, sql.c_str()).ReadAll([&](sqlite3_stmt* row) {
    ReadColumns(row, types);
    ++rows;
  });
  return rows;
}

Prepared::Prepared(BothSides& sides, const std::string& ours, const std::string& theirs)
    : ours_(Prepare(sides.ours.Database(), ours)), theirs_(sides.theirs, theirs.c_str()) {}

int64_t Prepared::Ours(Values parameters) {
  // The descriptors stay from run to run, so a repeated statement refills them and does not build
  // the list anew.
  parameters_.resize(parameters.size());
  for (size_t i = 0; const Value& value : parameters) SetParameter(parameters_[i++], value);
  nxCheckErrorCode(ours_->SetParams(parameters_, nullptr));
  return ReadRows(*ours_, record_);
}

int64_t Prepared::Theirs(Values parameters) {
  // SQLite numbers its parameters from 1, hence the increment before the use.
  for (int place = 0; const Value& value : parameters)
    std::visit([&](auto one) { theirs_.Bind(++place, one); }, value);
  int64_t rows = 0;
  theirs_.ReadAll([&](sqlite3_stmt* row) {
    ReadColumns(row, their_types_);
    ++rows;
  });
  return rows;
}

// Runs both statements without parameters, in turns. The check compares how many rows came, not
// what they hold: a SELECT COUNT(*) gives one row on both sides whatever the count.
Prepared::Times Prepared::Time() {
  Times best{std::numeric_limits<double>::infinity(), std::numeric_limits<double>::infinity()};
  for (int round = 0; round < 3; ++round) {
    int64_t here = 0;
    int64_t there = 0;
    best.ours = std::min(best.ours, Bench::Time([&] { here = Ours(); }));
    best.theirs = std::min(best.theirs, Bench::Time([&] { there = Theirs(); }));
    if (here != there) throw std::runtime_error(fmt::format("{} rows here, {} there", here, there));
  }
  return best;
}

// LINE itself needs no test: if it begins with the wanted prefix, so does each LINE.NAME.
bool WantsAny(const Bench& bench, std::string_view line, std::span<const NamedQuery> queries) {
  return std::ranges::any_of(queries, [&](const NamedQuery& query) {
    return bench.Wants(fmt::format("{}.{}", line, query.name));
  });
}

void CompareEach(Bench& bench, BothSides& sides, std::string_view line,
                 std::span<const NamedQuery> queries) {
  Prepared::Times logarithms{};
  for (const NamedQuery& query : queries) {
    const std::string name = fmt::format("{}.{}", line, query.name);
    if (!bench.Wants(name)) continue;
    const auto [ours, theirs] =
        Prepared(sides, query.sql, query.theirs != nullptr ? query.theirs : query.sql).Time();
    bench.Report(name, ours / 1000, theirs / 1000);
    // Adding logarithms and taking exp of their mean gives the geometric mean: 4 and 9
    // microseconds make exp((ln 4 + ln 9) / 2) = 6.
    logarithms.ours += std::log(ours / 1000) / static_cast<double>(queries.size());
    logarithms.theirs += std::log(theirs / 1000) / static_cast<double>(queries.size());
  }
  // If LINE is wanted, every LINE.NAME was too. So no query was skipped, and the division by
  // queries.size() above holds for the whole sum.
  if (bench.Wants(line)) bench.Report(line, std::exp(logarithms.ours), std::exp(logarithms.theirs));
}

}  // namespace nx::peer
