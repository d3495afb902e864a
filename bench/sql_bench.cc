/*
 * Times this engine's parser on one SELECT beside SQLite's prepare of the same text, and then
 * checks how the parser's cost grows with length. The second comparison has no SQLite in it: one
 * script of about ten million characters stands against a short one parsed again and again.
 */
#include <sqlite3.h>

#include <cstdlib>
#include <string>
#include <string_view>

#include "bench/bench.h"
#include "engine/sql/text/parser.h"

namespace {

// Only SQLite needs these: its prepare looks up the tables and columns, and would fail without
// them.
constexpr std::string_view kTables =
    "CREATE TABLE students (id INTEGER, name TEXT, class_id INTEGER, born DATE);"
    "CREATE TABLE grades (student_id INTEGER, subject_id INTEGER, grade INTEGER, given DATE);"
    "CREATE TABLE subjects (id INTEGER, title TEXT, teacher TEXT);";

constexpr std::string_view kStatement = R"(
SELECT s.name, u.title, AVG(g.grade) AS average, COUNT(*) AS grades
FROM students s JOIN grades g ON g.student_id = s.id JOIN subjects u ON u.id = g.subject_id
WHERE s.class_id = 2017 AND (g.given BETWEEN '2024-09-01' AND '2025-01-31') AND g.grade >= 1
GROUP BY s.name, u.title ORDER BY average DESC)";
static_assert(kStatement.size() == 300);

// The constructor does the parsing. The copy of the text is part of the measured time.
void Recognise(std::string_view text) {
  const nx::TnxSQLParser parser(std::string(text), nx::SyntaxErrorForm::kShort);
}

// Appends whole statements of 301 characters, so the result can exceed the size: 10,000 gives 34
// statements and 10,234 characters.
std::string Script(size_t size) {
  std::string script;
  while (script.size() < size) script.append(kStatement).append(";");
  return script;
}

}  // namespace

void sql_bench(nx::Bench& bench) {
  sqlite3* database = nullptr;
  if (sqlite3_open(":memory:", &database) != SQLITE_OK ||
      sqlite3_exec(database, kTables.data(), nullptr, nullptr, nullptr) != SQLITE_OK)
    std::abort();
  constexpr int kTimes = 2000;
  bench.Compare(
      "sql.recognise", kTimes,
      [] {
        for (int i = 0; i < kTimes; ++i) Recognise(kStatement);
      },
      [&] {
        for (int i = 0; i < kTimes; ++i) {
          sqlite3_stmt* statement = nullptr;
          if (sqlite3_prepare_v2(database, kStatement.data(), static_cast<int>(kStatement.size()),
                                 &statement, nullptr) != SQLITE_OK)
            std::abort();
          sqlite3_finalize(statement);
        }
      });
  sqlite3_close(database);

  // Each character of a long script against each of a short one.
  const std::string large = Script(10'000'000);
  const std::string small = Script(10'000);
  bench.Compare(
      "sql.recognise.growth", static_cast<double>(large.size()), [&] { Recognise(large); },
      [&] {
        // Repeats until at least as many characters are parsed as the large script has, here 978
        // times.
        for (size_t done = 0; done < large.size(); done += small.size()) Recognise(small);
      });
}
