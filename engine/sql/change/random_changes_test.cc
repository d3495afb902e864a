// Random changes of three tables that refer to each other, beside a naive model of them.
// NX_CHANGE_SEEDS says how many series are run.

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <functional>
#include <map>
#include <optional>
#include <random>
#include <string>
#include <vector>

#include "engine/sql/host/sql_testing.h"

namespace nx {
namespace {

using Cell = std::optional<int>;
using Arguments = std::array<Cell, 3>;
constexpr size_t kTables = 3;

// The first table is its own master, and each other one has the table before it.
size_t MasterOf(size_t table) { return table == 0 ? 0 : table - 1; }

enum Rule { kCascade, kSetNull, kSetDefault, kRestrict };
constexpr std::array kRuleWords = {"CASCADE", "SET NULL", "SET DEFAULT", "RESTRICT"};
constexpr const char* kTableSql =
    "CREATE TABLE t{} (id INT PRIMARY KEY, up INT DEFAULT 1 REFERENCES t{} (id) ON UPDATE {} "
    "ON DELETE {}, code INT UNIQUE, size TINYINT DEFAULT 3 NOT NULL CHECK (size < 15), note TEXT, "
    "nr AUTOINC)";

struct Row {
  Cell id, up = 1, code = {}, size = 3, note = {};
  int nr = 0;
  bool operator==(const Row&) const = default;
};

// A number stands for a text, of a few letters or of several blocks.
std::string NoteOf(int number) {
  return std::string(static_cast<size_t>(1 + number * number * 90),
                     static_cast<char>('a' + number));
}

struct Refused {
  bool spoils_transaction = false;
};

struct Model {
  using Table = std::map<int, Row>;  // by counter
  bool operator==(const Model&) const = default;

  [[nodiscard]] std::vector<Row> Where(size_t t,
                                       const std::function<bool(const Row&)>& test) const {
    std::vector<Row> rows;
    for (const auto& [nr, row] : tables[t])
      if (test(row)) rows.push_back(row);
    std::ranges::sort(rows, {}, &Row::id);
    return rows;
  }

  void Store(size_t t, const Row& row) {
    const auto clashes = [&](const Row& other) {
      return other.nr != row.nr && (other.id == row.id || (row.code && other.code == row.code));
    };
    if (!row.size || row.size < 0 || row.size >= 15 || !Where(t, clashes).empty()) throw Refused();
    tables[t][row.nr] = row;
  }

  void RequireMaster(size_t t, Cell up) const {
    if (up && Where(MasterOf(t), [&](const Row& row) { return row.id == up; }).empty())
      throw Refused{true};
  }

  void Insert(size_t t, Row row) {
    row.nr = counters[t] + 1;
    Store(t, row);
    ++counters[t];
    RequireMaster(t, row.up);
  }

  void Update(size_t t, Row row) {
    const Row old = tables[t].at(row.nr);
    // The row's own reference to it goes along with its key.
    if (t == 0 && row.id != old.id && row.up == old.id)
      row.up = Followed(on_update[t], old.id, row.id);
    Store(t, row);
    if (row.id != old.id) Follow(t, old.id, row.id);
    if (row.up != old.up) RequireMaster(t, row.up);
  }

  void Delete(size_t t, const Row& row) {
    if (tables[t].erase(row.nr) > 0) Follow(t, row.id, {});
  }

  // What becomes of a reference when the key changes or goes.
  static Cell Followed(Rule rule, Cell from, Cell to) {
    // The default is the key 1, and may be the one that changes or goes.
    if (rule == kRestrict || (rule == kSetDefault && from == 1)) throw Refused();
    return rule == kCascade ? to : rule == kSetDefault ? Cell(1) : Cell();
  }

  // What becomes of the details when a key changes or goes.
  void Follow(size_t master, Cell from, Cell to) {
    for (size_t t = kTables; t-- > 0;) {
      if (MasterOf(t) != master) continue;
      const Rule rule = (to ? on_update : on_delete)[t];
      for (Row row : Where(t, [&](const Row& detail) { return detail.up == from; })) {
        row.up = Followed(rule, from, to);
        rule == kCascade && !to ? Delete(t, row) : Update(t, row);
      }
    }
  }

  std::array<Table, kTables> tables;
  std::array<int, kTables> counters{};
  std::array<Rule, kTables> on_update{}, on_delete{};
};

// A statement, and what it does to the model. Only an INSERT has rows to add, only an UPDATE sets.
struct Form {
  const char* sql;
  std::string_view arguments;  // k for a key, v for one or NULL, n for a note or NULL
  std::function<std::vector<Row>(const Model&, size_t, Arguments)> added = {};
  std::function<bool(const Model&, size_t, const Row&, Arguments)> where = {};
  std::function<void(Row&, Arguments)> set = {};
};

bool Between(Cell value, Cell low, Cell high) { return value && value >= low && value <= high; }

const Form kForms[] = {
    {"INSERT INTO t# (id, up, note) VALUES (?, ?, ?)", "kvn",
     [](auto&, auto, auto a) {
       return std::vector<Row>{{a[0], a[1], {}, 3, a[2]}};
     }},
    {"INSERT INTO t# (id, up, code, size, note) "
     "VALUES (?, NULL, NULL, DEFAULT, 'a'), (?, DEFAULT, ?, 4, 'a')",
     "kkv",
     [](auto&, auto, auto a) {
       return std::vector<Row>{{a[0], {}, {}, 3, 0}, {a[1], 1, a[2], 4, 0}};
     }},
    {"INSERT INTO t# (id, up, size, note) "
     "SELECT id + ?, up, size + 1, note FROM t# WHERE id BETWEEN ? AND ? ORDER BY id",
     "kkk",
     [](const Model& model, size_t t, auto a) {
       auto rows = model.Where(t, [&](auto& row) { return Between(row.id, a[1], a[2]); });
       for (Row& row : rows) row = {*row.id + *a[0], row.up, {}, *row.size + 1, row.note};
       return rows;
     }},
    {.sql = "UPDATE t# SET id = id + ? - 6 WHERE id BETWEEN ? AND ?",
     .arguments = "kkk",
     .where = [](auto&, auto, auto& row, auto a) { return Between(row.id, a[1], a[2]); },
     .set = [](Row& row, auto a) { *row.id += *a[0] - 6; }},
    {.sql = "UPDATE t# SET up = ?, note = ? WHERE id > ?",
     .arguments = "vnk",
     .where = [](auto&, auto, auto& row, auto a) { return row.id > a[2]; },
     .set = [](Row& row, auto a) { row.up = a[0], row.note = a[1]; }},
    {.sql = "UPDATE t# SET code = size + ?, size = COALESCE(code, ?) WHERE up = ?",
     .arguments = "kkk",
     .where = [](auto&, auto, auto& row, auto a) { return row.up == a[2]; },
     .set = [](Row& row,
               auto a) { row.code = *std::exchange(row.size, row.code.value_or(*a[1])) + *a[0]; }},
    {.sql = "UPDATE t# SET note = ?, size = size + 3 - ? WHERE id < ?",
     .arguments = "nkk",
     .where = [](auto&, auto, auto& row, auto a) { return row.id < a[2]; },
     .set = [](Row& row, auto a) { row.note = a[0], *row.size += 3 - *a[1]; }},
    {.sql = "UPDATE t# SET up = DEFAULT, size = DEFAULT, code = NULL WHERE code IN (?, ?, ?)",
     .arguments = "kkk",
     .where = [](auto&, auto, auto& row, auto a) { return std::ranges::count(a, row.code) > 0; },
     .set = [](Row& row, auto) { row.up = 1, row.size = 3, row.code = {}; }},
    {.sql = "DELETE FROM t# WHERE id = ? OR id > ? + ? + 6",
     .arguments = "kkk",
     .where = [](auto&, auto, auto& row,
                 auto a) { return row.id == a[0] || row.id > *a[1] + *a[2] + 6; }},
    {.sql = "DELETE FROM t# WHERE id < ? AND EXISTS "
            "(SELECT * FROM t# x WHERE x.up = t#.id AND x.id BETWEEN ? AND ?)",
     .arguments = "kkk",
     .where =
         [](const Model& model, size_t t, auto& row, auto a) {
           const auto refers = [&](auto& x) { return x.up == row.id && Between(x.id, a[1], a[2]); };
           return row.id < a[0] && !model.Where(t, refers).empty();
         }},
};

struct Outcome {
  Model model;  // as far as it came
  std::optional<Refused> refused = {};
  std::optional<int> count = 0;  // none where it depends on the order
};

Outcome Apply(Outcome outcome, const Form& form, size_t t, Arguments arguments,
              const std::vector<Row>& rows) try {
  Model& model = outcome.model;
  for (const Row& found : rows) {
    if (form.added) {
      model.Insert(t, found);
    } else if (!model.tables[t].contains(found.nr)) {
      continue;
    } else if (Row row = model.tables[t][found.nr]; form.set) {
      form.set(row, arguments);
      model.Update(t, row);
    } else {
      model.Delete(t, row);
    }
    ++*outcome.count;
  }
  return outcome;
} catch (const Refused& refused) {
  outcome.refused = refused;
  return outcome;
}

class RandomChangesTest : public SqlTest, public testing::WithParamInterface<uint32_t> {
 protected:
  enum Way { kPlain, kTry, kAtomic, kCall, kWays };

  RandomChangesTest() {
    for (size_t t = 0; t < kTables; ++t) {
      model_.on_update[t] = static_cast<Rule>(Below(4));
      model_.on_delete[t] = static_cast<Rule>(Below(4));
      Sql(fmt::format(kTableSql, t, MasterOf(t), kRuleWords[model_.on_update[t]],
                      kRuleWords[model_.on_delete[t]]));
    }
  }

  int Below(size_t limit) { return static_cast<int>(random_() % limit); }

  // Statements stay prepared through all that happens.
  Query& Prepared(const std::string& sql) {
    return prepared_.try_emplace(sql, *database, sql).first->second;
  }

  // None when the order in which the rows are found makes a difference.
  std::optional<Outcome> Predict(const Form& form, size_t t, Arguments arguments) {
    if (form.added) return Apply({model_}, form, t, arguments, form.added(model_, t, arguments));
    auto rows = model_.Where(t, [&](auto& row) { return form.where(model_, t, row, arguments); });
    Outcome first = Apply({model_}, form, t, arguments, rows);
    std::ranges::reverse(rows);
    for (size_t i = 0; i < 8 * rows.size(); ++i, std::ranges::shuffle(rows, random_)) {
      const Outcome other = Apply({model_}, form, t, arguments, rows);
      if (other.refused.has_value() != first.refused.has_value()) return std::nullopt;
      if (!first.refused && other.model != first.model) return std::nullopt;
      if (other.count != first.count) first.count.reset();
    }
    return first;
  }

  std::string TextOf(const Form& form, size_t t, Way way) {
    std::string sql = form.sql;
    std::ranges::replace(sql, '#', static_cast<char>('0' + t));
    if (way == kTry) return fmt::format("TRY {}; CATCH TRUE SELECT 0; END", sql);
    if (way == kAtomic && !explicit_) return fmt::format("BEGIN ATOMIC {}; END", sql);
    if (way != kCall) return sql;
    const std::string name = fmt::format("p{}_{}", &form - kForms, t);
    const std::string call = fmt::format("CALL {}(?, ?, ?)", name);
    if (prepared_.contains(call)) return call;
    if (explicit_ || !client_levels_.empty()) return sql;
    std::vector<std::string> parameters;
    for (char letter = 'a'; const char kind : form.arguments) {
      sql[sql.find('?')] = letter;
      parameters.push_back(fmt::format("{} {}", letter++, kind == 'n' ? "TEXT" : "INT"));
    }
    Sql(fmt::format("CREATE PROCEDURE {}({}) MODIFIES SQL DATA {}", name,
                    fmt::join(parameters, ", "), sql));
    return call;
  }

  // The message of what the operation throws. None when a deadline has passed meanwhile: then
  // nothing stays of it, and nothing of the explicit transaction after a ROLLBACK.
  std::optional<std::string> Attempt(const std::function<void()>& operation) {
    std::string error = MessageOf([&] {
      const DeadlineAtLook deadline(Below(20));
      operation();
    });
    if (error.find("allotted time") == std::string::npos) return error;
    std::ignore = MessageOf([&] { Sql("ROLLBACK"); });
    if (explicit_) model_ = *std::exchange(explicit_, {});
    return std::nullopt;
  }

  void Change() {
    const Form& form = kForms[Below(3) == 0 ? 0 : Below(std::size(kForms))];
    const auto t = static_cast<size_t>(Below(kTables));
    Arguments arguments;
    std::array<Variant, 3> values{Variant::Null(), Variant::Null(), Variant::Null()};
    for (size_t i = 0; i < 3; ++i) {
      if (form.arguments[i] != 'k' && Below(3) == 0) continue;
      const int number = *(arguments[i] = Below(12));
      values[i] = form.arguments[i] == 'n' ? Variant(ToUtf16(NoteOf(number))) : Variant(number);
    }
    const std::optional<Outcome> outcome = Predict(form, t, arguments);
    if (!outcome) return;
    const auto way = static_cast<Way>(Below(kWays));
    const std::string sql = TextOf(form, t, way);
    last_ = fmt::format("{} with {} {} {}", sql, arguments[0].value_or(-1),
                        arguments[1].value_or(-1), arguments[2].value_or(-1));
    Query& query = Prepared(sql);
    const auto error = Attempt([&] { query.Execute({values[0], values[1], values[2]}); });
    if (!error) return;
    ASSERT_EQ(!error->empty() || query.HasRows(), outcome->refused.has_value()) << last_ << *error;
    if (outcome->refused) return FollowRefusal(form, *outcome, way);
    model_ = outcome->model;
    EXPECT_EQ(query.RowsAffected(), outcome->count.value_or(query.RowsAffected())) << last_;
  }

  // Only a refused INSERT of VALUES leaves the explicit transaction open.
  void FollowRefusal(const Form& form, const Outcome& outcome, Way way) {
    if (!explicit_) return;
    const std::string_view sql = form.sql;
    const bool has_values = sql.find("VALUES") != std::string_view::npos;
    const bool has_level = way == kTry || sql.find("), (") != std::string_view::npos;
    if (has_values && (has_level || !outcome.refused->spoils_transaction)) return;
    EXPECT_EQ(MessageOf([&] { Sql("ROLLBACK"); }).empty(), has_values) << last_;
    model_ = *std::exchange(explicit_, {});
  }

  // The explicit transaction lies inside those of the client.
  void StartOrEndTransaction() {
    const bool commit = Below(3) > 0;
    last_ = commit ? "a commit" : "a rollback";
    if (explicit_) {
      const auto error = Attempt([&] { Prepared(commit ? "COMMIT" : "ROLLBACK").Execute(); });
      if (!error) return;
      EXPECT_EQ(*error, "");
      if (!commit) model_ = *explicit_;
      explicit_.reset();
    } else if (Below(2) == 0) {
      Prepared("START TRANSACTION").Execute();
      explicit_ = model_;
    } else if (Below(3) == 0) {
      nxCheckErrorCode(database->TransactionStart(false, false));
      client_levels_.push_back(model_);
    } else if (!client_levels_.empty()) {
      nxCheckErrorCode(commit ? database->TransactionCommit() : database->TransactionRollback());
      if (!commit) model_ = client_levels_.back();
      client_levels_.pop_back();
    }
  }

  // Through the index on one of the columns.
  void Compare(size_t t) {
    constexpr std::array kColumns = {"id", "up", "code"};
    const auto column = static_cast<size_t>(Below(kColumns.size()));
    const auto has_key = [&](auto& row) { return std::array{row.id, row.up, row.code}[column]; };
    const auto text = [](Cell cell) { return cell ? std::to_string(*cell) : "-"; };
    TextRows wanted;
    for (const Row& row : model_.Where(t, [&](auto& row) { return has_key(row).has_value(); })) {
      wanted.push_back(fmt::format("{},{},{},{},{},{}", *row.id, text(row.up), text(row.code),
                                   *row.size, row.note ? NoteOf(*row.note) : "-", row.nr));
    }
    Query& query =
        Prepared(fmt::format("SELECT * FROM t{} WHERE {} > -999 ORDER BY id", t, kColumns[column]));
    query.Execute();
    ASSERT_EQ(RowsOf(query), wanted) << "t" << t << " after " << last_;
  }

  std::mt19937 random_{GetParam()};
  Model model_;
  // As the model was when they began.
  std::optional<Model> explicit_;
  std::vector<Model> client_levels_;
  std::map<std::string, Query> prepared_;
  std::string last_;
};
INSTANTIATE_TEST_SUITE_P(Seeds, RandomChangesTest,
                         testing::Range(0U, TestSetting("NX_CHANGE_SEEDS", 4)));

TEST_P(RandomChangesTest, TheTablesFollowTheModel) {
  for (int step = 0; step < 400 && !HasFailure(); ++step) {
    Below(6) == 0 ? StartOrEndTransaction() : Change();
    for (size_t t = 0; t < kTables && !HasFailure(); ++t) Compare(t);
  }
}

}  // namespace
}  // namespace nx
