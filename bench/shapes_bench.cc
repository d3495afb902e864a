/*
 * Runs a list of named queries on both engines over equal data. Nothing is created unless one of
 * the names is wanted; then Fill loads three tables, adds indices and views, and CompareEach goes
 * through the list. An entry with one text uses it for both sides, and a second text is SQLite's
 * where the dialects differ, as with TOP and LIMIT.
 */
#include <fmt/format.h>

#include <string>

#include "bench/both_sides.h"

// Queries beside SQLite's that want few rows, or compare many by an equality, each written as
// people write it: through a view, with OR, a page of a join, a subquery beside a subquery.

namespace {

using namespace nx;
using namespace nx::peer;

// Also the number of loans, since Fill writes one loan for each person.
constexpr int32_t kPeople = 200'000;

constexpr std::string_view kTables = R"(
CREATE TABLE town (id INTEGER PRIMARY KEY, name TEXT(20), region INTEGER);
CREATE TABLE person (id INTEGER PRIMARY KEY, town INTEGER, class INTEGER, born INTEGER,
                     name TEXT(20), mark DOUBLE PRECISION);
CREATE TABLE loan (id INTEGER PRIMARY KEY, person INTEGER, book INTEGER, due INTEGER))";

// Kept apart from the tables because Fill runs it after the rows are in, so the indices are built
// once over full tables.
constexpr std::string_view kIndices = R"(
CREATE INDEX of_class ON person (class, born);
CREATE INDEX of_town ON person (town);
CREATE INDEX by_name ON person (name);
CREATE INDEX of_person ON loan (person);
CREATE INDEX of_book ON loan (book, due);
CREATE VIEW people AS SELECT id, name AS nick, town, class FROM person;
CREATE VIEW townsfolk AS SELECT p.id, p.name, t.name AS town FROM person p JOIN town t ON t.id = p.town;
CREATE VIEW sizes AS SELECT class, COUNT(*) AS size FROM person GROUP BY class;
CREATE VIEW everyone AS SELECT id, name FROM person WHERE born < 2000
  UNION ALL SELECT id, name FROM person WHERE born >= 2000;
CREATE VIEW cards AS SELECT p.id, p.name, l.book, l.due FROM person p LEFT JOIN loan l ON l.person = p.id)";

// The data of Fill decides how much each query finds: class 77 is the 20 people 1540 to 1559, and
// book 17 has 200,000 / 5000 = 40 loans, of which first_behind_equal wants 10. In "all", SQLite's
// text compares with MAX instead of ALL; the two agree because the subquery has rows and due is
// never NULL.
constexpr NamedQuery kShapes[] = {
    {"view", "SELECT nick FROM people WHERE id = 4711"},
    {"view_or", "SELECT nick FROM people WHERE id = 4711 OR id = 17"},
    {"view_of_join", "SELECT name, town FROM townsfolk WHERE id IN (5, 4711)"},
    {"joined_view",
     "SELECT l.id, v.nick FROM loan l JOIN people v ON v.id = l.person WHERE l.book = 17"},
    {"grouped_view", "SELECT size FROM sizes WHERE class = 77"},
    {"union_view", "SELECT name FROM everyone WHERE id = 4711"},
    {"outer_chain", R"(
SELECT p.name, l.due, t.name FROM person p LEFT JOIN loan l ON l.person = p.id
LEFT JOIN town t ON t.id = p.town WHERE p.id = 4711 OR p.id = 17)"},
    {"outer_missing", R"(
SELECT p.name FROM person p LEFT JOIN loan l ON l.person = p.id AND l.due > 300
WHERE p.class = 77 AND l.id IS NULL)"},
    {"outer_or", R"(
SELECT COUNT(l.id) FROM town t LEFT JOIN loan l ON l.id = t.id OR l.person = t.region)"},
    {"page_of_join", R"(
SELECT TOP 20 p.id, t.name FROM person p JOIN town t ON t.id = p.town ORDER BY p.id DESC)",
     R"(
SELECT p.id, t.name FROM person p JOIN town t ON t.id = p.town ORDER BY p.id DESC LIMIT 20)"},
    {"page_of_cards", "SELECT TOP 20 name, book FROM cards ORDER BY id",
     "SELECT name, book FROM cards ORDER BY id LIMIT 20"},
    {"last_two_columns", "SELECT TOP 10 id FROM person ORDER BY class DESC, born DESC",
     "SELECT id FROM person ORDER BY class DESC, born DESC LIMIT 10"},
    {"first_behind_equal", "SELECT TOP 10 id FROM loan WHERE book = 17 ORDER BY due DESC",
     "SELECT id FROM loan WHERE book = 17 ORDER BY due DESC LIMIT 10"},
    {"repetitions",
     "SELECT COUNT(*) FROM person a, person b WHERE a.name = b.name AND a.id < b.id"},
    {"equals_expression", "SELECT COUNT(*) FROM town t JOIN person p ON p.mark = t.region + 0.5"},
    {"in_beside_correlation", R"(
SELECT COUNT(*) FROM person p WHERE p.class < 20 AND EXISTS
  (SELECT * FROM loan l WHERE l.book IN (SELECT id FROM town) AND l.person = p.id))"},
    {"all", "SELECT COUNT(*) FROM loan WHERE due >= ALL (SELECT due FROM loan WHERE book < 900)",
     "SELECT COUNT(*) FROM loan WHERE due >= (SELECT MAX(due) FROM loan WHERE book < 900)"},
    {"far_outer", R"(
SELECT COUNT(*) FROM town t WHERE EXISTS (SELECT * FROM person p WHERE p.town = t.id
  AND p.mark > 490 + (SELECT AVG(born) - 2000 FROM person x WHERE x.town = t.id)))"},
};

// Every value is computed from the id, so both sides and all runs see the same rows.
void Fill(BothSides& sides) {
  sides.Run(kTables);
  sides.Run("START TRANSACTION");
  Prepared town(sides, "INSERT INTO town VALUES (?, ?, ?)");
  for (int32_t id = 0; id < 1000; ++id) town.Both({id, fmt::format("town{}", id), id % 10});
  Prepared person(sides, "INSERT INTO person VALUES (?, ?, ?, ?, ?, ? * 0.5)");
  Prepared loan(sides, "INSERT INTO loan VALUES (?, ?, ?, ?)");
  for (int32_t id = 0; id < kPeople; ++id) {
    // The factor is 64 bits wide, so the product is too: 199,999 * 104,729 would not fit in 32.
    // The remainder does. For id 30, 237,570 % 1000 gives town 570.
    const auto scattered = [id](int64_t factor, int64_t below) {
      return static_cast<int32_t>(id * factor % below);
    };
    // Names come from 150,000 possible ones, so id and id + 150,000 share a name, which gives
    // "repetitions" its 50,000 pairs. The mark is halved in the statement and runs from 0 to
    // 499.5.
    person.Both({id, scattered(7919, 1000), id / 20, 1990 + id % 30,
                 fmt::format("p{}", scattered(31337, 150'000)), id % 1000});
    // 104,729 and 200,000 have no common factor, so each person gets exactly one loan. What
    // "outer_missing" finds is therefore due to the condition on due, not to people without loans.
    loan.Both({id, scattered(104'729, kPeople), id % 5000, id % 365});
  }
  sides.Run("COMMIT");
  sides.Run(kIndices);
  // Has to follow the indices, as it collects the statistics about them that SQLite's planner
  // uses.
  sides.theirs.Run("ANALYZE");
}

}  // namespace

void shapes_bench(Bench& bench) {
  if (!WantsAny(bench, "sql.shapes", kShapes)) return;
  BothSides sides;
  Fill(sides);
  CompareEach(bench, sides, "sql.shapes", kShapes);
}
