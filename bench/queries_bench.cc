/*
 * Fills a made-up school into both databases and times queries on it: single scans, groupings,
 * sorts and joins from kLines, then lookups by primary key, then the longer reports of kReports.
 * School does the filling in its constructor, and nothing writes to the tables after that. It
 * sends its rows through BothSides and Prepared, so that the two databases hold the same data.
 * Nothing is filled unless at least one of the benchmarks is wanted.
 */
#include <fmt/format.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "bench/both_sides.h"

// Queries beside SQLite's, on a school with a million results of about 100 bytes.

namespace {

using namespace nx;
using namespace nx::peer;

// The sizes hang together: 20,000 pupils in 800 classes make 25 each, and a million results make
// 50 for each pupil on average.
constexpr int32_t kResults = 1'000'000;
constexpr int32_t kPupils = 20'000;
constexpr int32_t kCourses = 10'000;
constexpr int32_t kClasses = 800;
constexpr int32_t kTeachers = 1200;
constexpr int32_t kSubjects = 30;

constexpr std::string_view kTables = R"(
CREATE TABLE subjects (id INTEGER PRIMARY KEY, title TEXT(20));
CREATE TABLE teachers (id INTEGER PRIMARY KEY, name TEXT(30), town TEXT(20));
CREATE TABLE classes (id INTEGER PRIMARY KEY, grade INTEGER, teacher INTEGER, title TEXT(20));
CREATE TABLE pupils (id INTEGER PRIMARY KEY, class INTEGER, born INTEGER, name TEXT(30), town TEXT(20));
CREATE TABLE courses (id INTEGER PRIMARY KEY, class INTEGER, teacher INTEGER, subject INTEGER,
                      hours INTEGER);
CREATE TABLE results (id INTEGER PRIMARY KEY, pupil INTEGER, course INTEGER, given INTEGER,
                      points INTEGER, weight INTEGER, bonus INTEGER, minutes DOUBLE PRECISION,
                      kind TEXT(20), task TEXT(40)))";

// Made after the rows are in, so that the inserts have no indices to maintain. of_pupil holds
// given behind pupil, so the largest given of one pupil, as sql.latest asks, can be read from the
// index alone.
constexpr std::string_view kIndices = R"(
CREATE INDEX by_class ON pupils (class);
CREATE INDEX of_class ON courses (class);
CREATE INDEX of_teacher ON courses (teacher);
CREATE INDEX of_pupil ON results (pupil, given);
CREATE INDEX of_course ON results (course);
CREATE VIEW timetable AS SELECT c.id, c.class, c.hours, s.title, t.name
  FROM courses c JOIN subjects s ON s.id = c.subject JOIN teachers t ON t.id = c.teacher;
CREATE VIEW totals AS SELECT pupil, SUM(points * weight) AS total, COUNT(*) AS marks
  FROM results GROUP BY pupil)";

struct Line {
  const char* name;
  const char* sql;
  // How many rows the time is divided by: the million results by default, but 20,000 for
  // sql.latest, which gives one row for each pupil.
  int32_t work = kResults;
};

// The number in a grouping's name is the size of the word list behind its column: 100 for kind,
// 100,000 for task. In sql.filter AND binds tighter than OR, so a task that starts with ab counts
// whatever its points and weight are.
constexpr Line kLines[] = {
    {"sql.filter",
     "SELECT COUNT(*) FROM results WHERE points > 90 AND weight < 3 OR task LIKE 'ab%'"},
    {"sql.sum", "SELECT SUM(points * weight + bonus), AVG(minutes) FROM results WHERE points > 10"},
    {"sql.group.100", "SELECT kind, COUNT(*), SUM(points) FROM results GROUP BY kind"},
    {"sql.group.100000", "SELECT task, COUNT(*), SUM(points) FROM results GROUP BY task"},
    {"sql.order.text", "SELECT id, task FROM results ORDER BY task"},
    {"sql.order.integer", "SELECT id, bonus FROM results ORDER BY bonus"},
    {"sql.join.sum",
     "SELECT SUM(r.points * c.hours) FROM results r JOIN courses c ON c.id = r.course"},
    {"sql.join.rows",
     "SELECT r.id, r.points, c.subject FROM results r JOIN courses c ON c.id = r.course"},
    {"sql.result", "SELECT id, pupil, points, minutes, kind FROM results"},
    {"sql.latest",
     "SELECT p.id, (SELECT MAX(given) FROM results r WHERE r.pupil = p.id) FROM pupils p", kPupils},
};

// The limits depend on the ranges that FillResults writes: given from 0 to 300, points from 0 to
// 100, weight from 1 to 5. In at_risk, for example, 10 of the 101 possible points lie below 10, so
// about 5 of a pupil's 50 results match, and asking for more than 8 leaves a minority of the
// pupils.
constexpr NamedQuery kReports[] = {
    {"class_sheet", R"(
SELECT p.name, s.title, r.given, r.points FROM pupils p JOIN results r ON r.pupil = p.id
JOIN courses c ON c.id = r.course JOIN subjects s ON s.id = c.subject
WHERE p.class = 17 ORDER BY p.name, s.title, r.given)"},
    {"subjects_by_grade", R"(
SELECT k.grade, s.title, AVG(r.points), COUNT(*) FROM results r JOIN courses c ON c.id = r.course
JOIN classes k ON k.id = c.class JOIN subjects s ON s.id = c.subject
GROUP BY k.grade, s.title ORDER BY k.grade, s.title)"},
    {"teachers_marking", R"(
SELECT t.id, t.name, COUNT(*) AS marks FROM teachers t, courses c, results r
WHERE c.teacher = t.id AND r.course = c.id AND r.given BETWEEN 100 AND 130
GROUP BY t.id, t.name ORDER BY marks DESC)"},
    {"towns", R"(
SELECT p.town, k.grade, SUM(r.points * r.weight), SUM(r.weight) FROM results r, pupils p, classes k
WHERE p.id = r.pupil AND k.id = p.class GROUP BY p.town, k.grade)"},
    {"at_risk", R"(
SELECT k.title, p.id, p.name, COUNT(*) FROM results r JOIN pupils p ON p.id = r.pupil
JOIN classes k ON k.id = p.class WHERE r.points < 10
GROUP BY k.title, p.id, p.name HAVING COUNT(*) > 8 ORDER BY k.title, p.name)"},
    {"spread", R"(
SELECT s.title, SUM(CASE WHEN r.points >= 85 THEN 1 ELSE 0 END),
  SUM(CASE WHEN r.points BETWEEN 50 AND 84 THEN 1 ELSE 0 END),
  SUM(CASE WHEN r.points < 50 THEN 1 ELSE 0 END)
FROM results r JOIN courses c ON c.id = r.course JOIN subjects s ON s.id = c.subject
GROUP BY s.title)"},
    {"full_marks", R"(
SELECT p.name, k.title, t.name FROM pupils p JOIN classes k ON k.id = p.class
JOIN teachers t ON t.id = k.teacher
WHERE EXISTS (SELECT * FROM results r WHERE r.pupil = p.id AND r.points = 100) ORDER BY p.name)"},
    {"absent_lately", R"(
SELECT p.name, k.title, t.name FROM pupils p, classes k, teachers t
WHERE k.id = p.class AND t.id = k.teacher
  AND NOT EXISTS (SELECT * FROM results r WHERE r.pupil = p.id AND r.given > 285))"},
    {"unmarked_courses", R"(
SELECT c.id, s.title, t.name FROM courses c, subjects s, teachers t
WHERE s.id = c.subject AND t.id = c.teacher
  AND c.id NOT IN (SELECT course FROM results WHERE given > 295))"},
    {"above_average", R"(
SELECT p.name, r.points FROM classes k JOIN pupils p ON p.class = k.id
JOIN results r ON r.pupil = p.id
WHERE k.teacher < 30 AND r.points > 30 + (SELECT SUM(points) / COUNT(*) FROM results x
                                          WHERE x.course = r.course) + 0.999)"},
    {"timetables", R"(
SELECT k.title, v.title, v.name, v.hours FROM timetable v JOIN classes k ON k.id = v.class
WHERE k.grade = 5 ORDER BY k.title, v.title)"},
    {"ranking", R"(
SELECT k.title, p.name, v.total FROM totals v JOIN pupils p ON p.id = v.pupil
JOIN classes k ON k.id = p.class WHERE v.marks > 40 ORDER BY v.total DESC)"},
    {"one_teacher", R"(
SELECT s.title, k.title, p.name, MIN(r.points), MAX(r.points)
FROM teachers t, courses c, subjects s, classes k, results r, pupils p
WHERE t.id < 20 AND c.teacher = t.id AND s.id = c.subject AND k.id = c.class AND r.course = c.id
  AND p.id = r.pupil GROUP BY s.title, k.title, p.name)"},
    {"same_town", R"(
SELECT t.town, COUNT(*), AVG(r.minutes) FROM results r, pupils p, courses c, teachers t
WHERE p.id = r.pupil AND c.id = r.course AND t.id = c.teacher AND t.town = p.town GROUP BY t.town)"},
    {"pupils_reached", R"(
SELECT s.title, COUNT(DISTINCT r.pupil) FROM subjects s JOIN courses c ON c.subject = s.id
JOIN results r ON r.course = c.id WHERE r.weight = 5 GROUP BY s.title)"},
    {"workload", R"(
SELECT t.id, t.name, COUNT(c.id), SUM(c.hours), MAX(k.grade) FROM teachers t
LEFT JOIN courses c ON c.teacher = t.id LEFT JOIN classes k ON k.id = c.class
GROUP BY t.id, t.name ORDER BY t.name)"},
    {"tasks_like", R"(
SELECT DISTINCT p.name, s.title FROM results r JOIN pupils p ON p.id = r.pupil
JOIN courses c ON c.id = r.course JOIN subjects s ON s.id = c.subject WHERE r.task LIKE '%ab%')"},
    {"best_of_class", R"(
SELECT k.title, MAX(x.total) FROM classes k JOIN pupils p ON p.class = k.id
JOIN (SELECT pupil, SUM(points) AS total FROM results WHERE given <= 150 GROUP BY pupil) x
  ON x.pupil = p.id GROUP BY k.title)"},
    {"letters", R"(
SELECT p.name, p.town FROM pupils p JOIN classes k ON k.id = p.class
WHERE k.grade IN (1, 9) AND p.id IN (SELECT pupil FROM results WHERE points < 2 AND weight > 3)
UNION SELECT t.name, t.town FROM teachers t JOIN classes k ON k.teacher = t.id WHERE k.grade = 9)"},
    {"term", R"(
SELECT k.grade, s.title, r.kind, COUNT(*), SUM(r.points * r.weight)
FROM results r, pupils p, classes k, courses c, subjects s
WHERE p.id = r.pupil AND k.id = p.class AND c.id = r.course AND s.id = c.subject
  AND r.given > 150 AND p.born > 2012 AND (r.weight > 3 OR r.points > 95)
GROUP BY k.grade, s.title, r.kind ORDER BY k.grade, s.title)"},
};

class School {
 public:
  explicit School(BothSides& sides) : sides_(sides) {
    sides.Run(kTables);
    // One transaction around the whole filling: without it, each of the million inserts would be
    // committed on its own.
    sides.Run("START TRANSACTION");
    FillPeople();
    FillResults();
    sides.Run("COMMIT");
    sides.Run(kIndices);
    // Gives SQLite's planner statistics about tables and indices, so it has to come after both.
    sides.theirs.Run("ANALYZE");
  }

 private:
  // From 0 to bound - 1. A bound of 0 would divide by zero, so OneOf needs a list with words in
  // it.
  int32_t Below(size_t bound) { return static_cast<int32_t>(random_() % bound); }
  std::string Word() {
    // 6 to 17 letters, which fits the shortest text columns, those of 20.
    std::string word(6 + static_cast<size_t>(Below(12)), ' ');
    for (char& letter : word) letter = static_cast<char>('a' + Below(26));
    return word;
  }
  std::vector<std::string> Words(size_t count) {
    std::vector<std::string> words(count);
    std::ranges::generate(words, [&] { return Word(); });
    return words;
  }
  const std::string& OneOf(const std::vector<std::string>& words) {
    return words[static_cast<size_t>(Below(words.size()))];
  }

  void FillPeople() {
    // Pupils and teachers draw from the same 40 towns, without which same_town would hardly find a
    // pair.
    const std::vector<std::string> towns = Words(40);
    Prepared subject(sides_, "INSERT INTO subjects VALUES (?, ?)");
    for (int32_t id = 0; id < kSubjects; ++id) subject.Both({id, Word()});
    Prepared teacher(sides_, "INSERT INTO teachers VALUES (?, ?, ?)");
    for (int32_t id = 0; id < kTeachers; ++id) teacher.Both({id, Word(), OneOf(towns)});
    Prepared one_class(sides_, "INSERT INTO classes VALUES (?, ?, ?, ?)");
    for (int32_t id = 0; id < kClasses; ++id)
      one_class.Both({id, 1 + Below(9), Below(kTeachers), Word()});
    Prepared pupil(sides_, "INSERT INTO pupils VALUES (?, ?, ?, ?, ?)");
    // Pupils go round the classes: 17, 817 and 1617 are all in class 17.
    for (int32_t id = 0; id < kPupils; ++id)
      pupil.Both({id, id % kClasses, 2008 + Below(10), Word(), OneOf(towns)});
    Prepared course(sides_, "INSERT INTO courses VALUES (?, ?, ?, ?, ?)");
    // Courses go round as well, so classes 0 to 399 get thirteen of them and the others twelve.
    for (int32_t id = 0; id < kCourses; ++id)
      course.Both({id, id % kClasses, Below(kTeachers), Below(kSubjects), 1 + Below(5)});
  }

  // In the order of their days, each for one of the courses of the pupil's class.
  void FillResults() {
    const std::vector<std::string> kinds = Words(100);
    const std::vector<std::string> tasks = Words(100'000);
    // Minutes are sent as an integer and halved in SQL, so they run from 0 to 89.5 in steps of a
    // half.
    Prepared result(sides_, "INSERT INTO results VALUES (?, ?, ?, ?, ?, ?, ?, ? * 0.5, ?, ?)");
    for (int32_t id = 0; id < kResults; ++id) {
      const int32_t pupil = Below(kPupils);
      // Follows the round of the courses, so that course and pupil share a class: pupil 1617 is in
      // class 17, and a draw of 3 gives course 17 + 800 * 3 = 2417. The division yields 12, so
      // draws end at 11 and courses from 9,600 on stay without results.
      const int32_t course = pupil % kClasses + kClasses * Below(kCourses / kClasses);
      // The day is the id divided by 3333, so it never falls as ids grow: 3332 is day 0, 3333 is
      // day 1 and 999,999 is day 300.
      result.Both({id, pupil, course, id / (kResults / 300), Below(101), 1 + Below(5),
                   Below(1'000'000), Below(180), OneOf(kinds), OneOf(tasks)});
    }
  }

  BothSides& sides_;
  // Seeded by default, so each run draws the same numbers. The draws for a row stand inside
  // braces, which C++ evaluates from left to right, so their order is fixed too.
  std::mt19937 random_;
};

void ComparePoints(Bench& bench, BothSides& sides) {
  Prepared point(sides, "SELECT pupil, points, task FROM results WHERE id = ?");
  constexpr int64_t kTimes = 200'000;
  // Spreads the lookups over the table: 0, 435761, 871522, 307283 and so on. The factor shares no
  // divisor with a million, so the 200,000 ids are all different. The product reaches about
  // 5.3e14, which needs the 64-bit i.
  const auto id = [](int64_t i) { return static_cast<int32_t>(i * 2654435761 % kResults); };
  bench.Compare(
      "sql.point", kTimes,
      [&] {
        for (int64_t i = 0; i < kTimes; ++i) point.Ours({id(i)});
      },
      [&] {
        for (int64_t i = 0; i < kTimes; ++i) point.Theirs({id(i)});
      });
}

}  // namespace

void queries_bench(Bench& bench) {
  const auto line = [&](const Line& one) { return bench.Wants(one.name); };
  if (std::ranges::none_of(kLines, line) && !WantsAny(bench, "sql.reports", kReports) &&
      !bench.Wants("sql.point"))
    return;

  BothSides sides;
  const School school(sides);
  for (const Line& one : kLines) {
    if (!line(one)) continue;
    // The time of the whole query is divided by the line's rows, so that lines with different
    // amounts of work can be compared.
    const auto [ours, theirs] = Prepared(sides, one.sql).Time();
    bench.Report(one.name, ours / one.work, theirs / one.work);
  }
  ComparePoints(bench, sides);
  CompareEach(bench, sides, "sql.reports", kReports);
}
