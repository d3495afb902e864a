/*
 * Runs a mix of five kinds of order-entry transactions against a database and checks afterwards
 * that its tables agree. Shop creates and fills the tables over a connection of its own. Work then
 * starts a thread for each client, which draws a kind from kMix, runs it as a Terminal and begins
 * again after a Conflict. FindContradictions, called when the threads are done, compares pairs of
 * queries with each other and the numbers of rows with what the threads have counted. The
 * transactions know only the interface Client, which OurClient implements for this engine.
 */
#include "engine/sql/host/order_entry_testing.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <ctime>
#include <numeric>
#include <random>
#include <set>
#include <thread>
#include <unordered_map>

#include "engine/host/connection.h"
#include "engine/host/query.h"

namespace nx::order_entry {
namespace {

using Clock = std::chrono::steady_clock;

// The time-out of the connection that fills and checks the tables.
constexpr uint32_t kPatience = 600'000;

int64_t Int(const Value& value) { return std::get<int64_t>(value); }
const std::string& Text(const Value& value) { return std::get<std::string>(value); }

class OurClient final : public Client {
 public:
  OurClient(TnxBaseServerEngine& engine, const std::string& folder, uint32_t timeout)
      : connection_(engine, folder, timeout) {}

  Rows Run(const char* sql, const Row& parameters) override {
    // After a deadlock, a session may wait for half its time-out before it gets a lock (see Turns),
    // and be refused then.
    const auto late = Clock::now() + std::chrono::milliseconds(
                                         uint64_t{connection_.Database().Timeout()} * 9 / 10);
    try {
      // Each text is prepared once per connection. The arguments are evaluated also when the query
      // is known already, so Unknown gives an empty text then.
      Query& query = queries_.try_emplace(sql, connection_.Database(), Unknown(sql)).first->second;
      Execute(query, parameters);
      Rows rows;
      while (query.HasRows() && query.Next()) {
        Row& row = rows.emplace_back();
        for (size_t i = 0; i < query.Columns().size(); ++i) row.push_back(ValueOf(query.Value(i)));
      }
      return rows;
    } catch (const EnxBaseException& error) {
      using enum ErrorCode;
      // These codes mean that others held what the statement needed. They become a Conflict, which
      // the caller answers with another attempt. It counts as timed out only when nine tenths of
      // the time-out have passed, 54 of 60 seconds for example. Other errors pass on unchanged.
      for (const ErrorCode code : {kDeadlock, kLockTimeout, kRecordLocked, kRecordLockFailed,
                                   kFileLocked, kTimeout, kFilterTimeout})
        if (error.Code() == code) throw Conflict{Clock::now() > late};
      throw;
    }
  }
  void Begin(bool /*writes*/) override { Run("START TRANSACTION", {}); }
  void Commit() override { Run("COMMIT", {}); }
  // Goes on until a rollback is refused, so it doesn't matter how many transactions were open,
  // also none. The error code ends the loop and isn't reported.
  void Rollback() override {
    while (connection_.Database().TransactionRollback() == ErrorCode::kSuccess) continue;
  }

 private:
  // The text of a query that isn't prepared yet; empty for a known one.
  std::string_view Unknown(const char* sql) const { return queries_.contains(sql) ? "" : sql; }

  // A query takes its parameters only as a list in braces.
  template <typename... Done>
  static void Execute(Query& query, const Row& row, const Done&... done) {
    // Turns a row, whose length is known only at run time, into a list in braces by moving one
    // more value into `done` with each call: a row of three is executed in the fourth call. The
    // bound of 16 ends the recursion for the compiler, so a row may have at most 16 values.
    if (sizeof...(done) == row.size()) return query.Execute({done...});
    if constexpr (sizeof...(done) < 16)
      Execute(query, row, done..., VariantOf(row[sizeof...(done)]));
  }

  static Variant VariantOf(const Value& value) {
    if (value.index() == 0) return Variant::Null();
    return value.index() == 1 ? Variant(Int(value)) : Variant(ToUtf16(Text(value)));
  }
  static Value ValueOf(const Variant& value) {
    if (value.IsNull()) return {};
    if (value.GetKind() == Variant::Kind::kText) return ToUtf8(value.Text());
    return value.ToInt64();
  }

  Connection connection_;
  // The key is the address of the text, not its letters, so callers must pass literals or
  // constants that stay in place. Declared after the connection, the queries are destroyed before
  // it.
  std::unordered_map<const char*, Query> queries_;
};

// The data

constexpr int64_t kDistricts = 10;

class Random {
 public:
  explicit Random(uint64_t seed) : engine_(seed) {}

  int64_t operator()(int64_t low, int64_t high) {
    return std::uniform_int_distribution(low, high)(engine_);
  }
  // The bitwise OR favours numbers with many bits set, so some rows are wanted far more often than
  // others. The remainder brings the result into the range from `low` to `high`. With mask 255 and
  // the range 0 to 999, draws of 5 and 600 give 605, and 85 more make 690.
  int64_t Skewed(int64_t mask, int64_t low, int64_t high) {
    return (((*this)(0, mask) | (*this)(low, high)) + mask / 3) % (high - low + 1) + low;
  }
  std::string Letters(int64_t shortest, int64_t longest) {
    std::string text(static_cast<size_t>((*this)(shortest, longest)), ' ');
    for (char& c : text) c = static_cast<char>('a' + engine_() % 26);
    return text;
  }
  void Shuffle(std::vector<int64_t>& numbers) { std::ranges::shuffle(numbers, engine_); }

 private:
  std::mt19937_64 engine_;
};

// One syllable for each of the last three digits: 371 gives PRICALLYOUGHT. There are a thousand
// names, of at most 15 letters, which fit in c_last.
std::string LastName(int64_t number) {
  static const std::array<std::string, 10> kSyllables = {"BAR", "OUGHT", "ABLE",  "PRI",   "PRES",
                                                         "ESE", "ANTI",  "CALLY", "ATION", "EING"};
  const auto syllable = [](int64_t digit) {
    return kSyllables.at(static_cast<size_t>(digit % 10));
  };
  return syllable(number / 100) + syllable(number / 10) + syllable(number);
}

int64_t Now() { return std::time(nullptr); }

// Addresses, and the ten districts' texts of a stock, are one column each, of the full width.
constexpr std::array kSchema = {
    "CREATE TABLE warehouse (w_id INT, w_name VARCHAR(10), w_address VARCHAR(71), w_tax INT, "
    "w_ytd BIGINT, PRIMARY KEY (w_id))",
    "CREATE TABLE district (d_w_id INT, d_id INT, d_name VARCHAR(10), d_address VARCHAR(71), "
    "d_tax INT, d_ytd BIGINT, d_next_o_id INT, PRIMARY KEY (d_w_id, d_id))",
    "CREATE TABLE customer (c_w_id INT, c_d_id INT, c_id INT, c_first VARCHAR(16), "
    "c_last VARCHAR(16), c_address VARCHAR(89), c_since BIGINT, c_credit VARCHAR(2), "
    "c_credit_lim BIGINT, c_discount INT, c_balance BIGINT, c_ytd_payment BIGINT, "
    "c_payment_cnt INT, c_delivery_cnt INT, c_data VARCHAR(500), "
    "PRIMARY KEY (c_w_id, c_d_id, c_id))",
    "CREATE TABLE history (h_c_w_id INT, h_c_d_id INT, h_c_id INT, h_w_id INT, h_d_id INT, "
    "h_date BIGINT, h_amount INT, h_data VARCHAR(24))",
    "CREATE TABLE orders (o_w_id INT, o_d_id INT, o_id INT, o_c_id INT, o_entry_d BIGINT, "
    "o_carrier_id INT, o_ol_cnt INT, o_all_local INT, PRIMARY KEY (o_w_id, o_d_id, o_id))",
    "CREATE TABLE new_order (no_w_id INT, no_d_id INT, no_o_id INT, "
    "PRIMARY KEY (no_w_id, no_d_id, no_o_id))",
    "CREATE TABLE order_line (ol_w_id INT, ol_d_id INT, ol_o_id INT, ol_number INT, ol_i_id INT, "
    "ol_supply_w_id INT, ol_delivery_d BIGINT, ol_quantity INT, ol_amount INT, "
    "ol_dist_info VARCHAR(24), PRIMARY KEY (ol_w_id, ol_d_id, ol_o_id, ol_number))",
    "CREATE TABLE item (i_id INT, i_im_id INT, i_name VARCHAR(24), i_price INT, "
    "i_data VARCHAR(50), PRIMARY KEY (i_id))",
    "CREATE TABLE stock (s_w_id INT, s_i_id INT, s_quantity INT, s_dists VARCHAR(240), s_ytd INT, "
    "s_order_cnt INT, s_remote_cnt INT, s_data VARCHAR(50), PRIMARY KEY (s_w_id, s_i_id))",
    "CREATE INDEX by_name ON customer (c_w_id, c_d_id, c_last, c_first)",
    "CREATE INDEX by_customer ON orders (o_w_id, o_d_id, o_c_id, o_id)",
};
constexpr const char* kAddHistory = "INSERT INTO history VALUES (?, ?, ?, ?, ?, ?, ?, ?)";
constexpr const char* kAddOrder = "INSERT INTO orders VALUES (?, ?, ?, ?, ?, ?, ?, ?)";
constexpr const char* kAddNewOrder = "INSERT INTO new_order VALUES (?, ?, ?)";
constexpr const char* kAddLine = "INSERT INTO order_line VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)";

// Every customer has ordered once; the last three in ten orders weren't delivered yet.
void LoadDistrict(Client& db, Random& random, const Scale& scale, int64_t w, int64_t d) {
  // The totals must agree with the rows added below: one payment of 1000 per customer makes 20,000
  // for 20 customers, and the orders 1 to 20 make 21 the next number.
  db.Run("INSERT INTO district VALUES (?, ?, ?, ?, ?, ?, ?)",
         {w, d, random.Letters(6, 10), random.Letters(41, 71), random(0, 2000),
          1000 * scale.customers, scale.customers + 1});
  std::vector<int64_t> buyers(static_cast<size_t>(scale.customers));
  std::iota(buyers.begin(), buyers.end(), 1);
  random.Shuffle(buyers);
  for (int64_t n = 1; n <= scale.customers; ++n) {
    // The first thousand customers get the names 0 to 999 in turn, so that each name a transaction
    // may ask for exists. The balance of -1000 and the payments of 1000 add up to zero, which
    // FindContradictions relies on.
    db.Run("INSERT INTO customer VALUES (?, ?, ?, ?, ?, ?, ?, ?, 5000000, ?, -1000, 1000, 1, 0, ?)",
           {w, d, n, random.Letters(8, 16),
            LastName(n <= 1000 ? n - 1 : random.Skewed(255, 0, 999)), random.Letters(59, 89), Now(),
            random(1, 10) == 1 ? "BC" : "GC", random(0, 5000), random.Letters(300, 500)});
    db.Run(kAddHistory, {w, d, n, w, d, Now(), 1000, random.Letters(12, 24)});
    // With 20 customers the orders 15 to 20 are open. Their lines have an amount but no date of
    // delivery. Delivered lines have the amount 0, so that the customer's balance is right without
    // them.
    const bool open = n > scale.customers * 7 / 10;
    const int64_t lines = random(5, 15);
    db.Run(kAddOrder, {w, d, n, buyers[static_cast<size_t>(n - 1)], Now(),
                       open ? Value() : random(1, 10), lines, 1});
    if (open) db.Run(kAddNewOrder, {w, d, n});
    for (int64_t line = 1; line <= lines; ++line) {
      db.Run(kAddLine, {w, d, n, line, random(1, scale.items), w, open ? Value() : Now(), 5,
                        open ? random(1, 999'999) : 0, random.Letters(24, 24)});
    }
  }
}

void Load(Client& db, const Scale& scale) {
  Random random(1);
  for (const char* sql : kSchema) db.Run(sql);
  db.Begin(true);
  for (int64_t i = 1; i <= scale.items; ++i) {
    db.Run("INSERT INTO item VALUES (?, ?, ?, ?, ?)",
           {i, random(1, 10'000), random.Letters(14, 24), random(100, 10'000),
            random.Letters(26, 50)});
  }
  for (int64_t w = 1; w <= scale.warehouses; ++w) {
    db.Run("INSERT INTO warehouse VALUES (?, ?, ?, ?, ?)",
           {w, random.Letters(6, 10), random.Letters(41, 71), random(0, 2000),
            1000 * kDistricts * scale.customers});
    for (int64_t i = 1; i <= scale.items; ++i) {
      db.Run("INSERT INTO stock VALUES (?, ?, ?, ?, 0, 0, 0, ?)",
             {w, i, random(10, 100), random.Letters(240, 240), random.Letters(26, 50)});
    }
    for (int64_t d = 1; d <= kDistricts; ++d) LoadDistrict(db, random, scale, w, d);
  }
  db.Commit();
}

// The transactions

// One attempt at one of them. A retry gets the same random numbers.
struct Terminal {
  Client& db;
  Random random;
  const Scale& scale;
  const int64_t w;
  // Drawn from `random`, which has to be declared before it, as members are initialised in the
  // order of their declaration.
  const int64_t d = random(1, kDistricts);

  int64_t OtherWarehouse() {
    if (scale.warehouses == 1) return w;
    // Doesn't give `w` itself: of three warehouses, 2 leads to 3 with a draw of 0 and to 1 with a
    // draw of 1.
    return (w + random(0, scale.warehouses - 2)) % scale.warehouses + 1;
  }

  int64_t SomeCustomer(int64_t c_w, int64_t c_d) {
    if (random(1, 100) > 60) return random.Skewed(1023, 1, scale.customers);
    // Sixty in a hundred look a customer up by name. The names are limited to those that loading
    // gave out, else the list could be empty and `at` would throw. Of several namesakes the middle
    // one is taken, of four the second.
    const int64_t names = std::min<int64_t>(scale.customers, 1000);
    const Rows namesakes = db.Run(
        "SELECT c_id FROM customer WHERE c_w_id = ? AND c_d_id = ? AND c_last = ? ORDER BY c_first",
        {c_w, c_d, LastName(random.Skewed(255, 0, names - 1))});
    return Int(namesakes.at((namesakes.size() - 1) / 2)[0]);
  }

  // False for the one in a hundred that names an unknown item, and is rolled back.
  bool NewOrder() {
    const int64_t c = random.Skewed(1023, 1, scale.customers);
    std::set<std::pair<int64_t, int64_t>> wanted;  // item and supplier, in the order of locking
    // The set drops duplicates, so this draws until there are enough different pairs; with one
    // warehouse that takes at least 15 items. As it is sorted, all clients change the rows of
    // stock in the same order and can't wait for each other in a circle there.
    for (const auto count = static_cast<size_t>(random(5, 15)); wanted.size() < count;) {
      wanted.emplace(random.Skewed(8191, 1, scale.items),
                     random(1, 100) == 1 ? OtherWarehouse() : w);
    }
    // The unknown item has the highest number and sorts last, so the rollback has the work of all
    // the other lines to undo.
    if (random(1, 100) == 1) wanted.emplace(scale.items + 1, w);
    const bool local = std::ranges::all_of(wanted, [&](auto one) { return one.second == w; });

    db.One(
        "SELECT c_discount, c_last, c_credit, w_tax FROM customer, warehouse "
        "WHERE w_id = ? AND c_w_id = w_id AND c_d_id = ? AND c_id = ?",
        {w, d, c});
    const int64_t o = Int(
        db.One("SELECT d_next_o_id, d_tax FROM district WHERE d_w_id = ? AND d_id = ?", {w, d})[0]);
    // The next number is written in the same transaction that takes this one, so a rollback gives
    // it back and the numbers have no gaps. FindContradictions relies on that when it compares the
    // highest number with the count.
    db.Run("UPDATE district SET d_next_o_id = ? WHERE d_w_id = ? AND d_id = ?", {o + 1, w, d});
    db.Run(kAddOrder, {w, d, o, c, Now(), {}, std::ssize(wanted), local ? 1 : 0});
    db.Run(kAddNewOrder, {w, d, o});
    for (int64_t line = 0; const auto& [i, supplier] : wanted) {
      const Rows item = db.Run("SELECT i_price, i_name, i_data FROM item WHERE i_id = ?", {i});
      if (item.empty()) return false;
      const Row stock =
          db.One("SELECT s_quantity, s_dists, s_data FROM stock WHERE s_w_id = ? AND s_i_id = ?",
                 {supplier, i});
      const int64_t quantity = random(1, 10);
      // What falls below 10 is filled up by 91: 12 less 5 leaves 7 and becomes 98. As at most 10
      // are taken, the quantity stays between 10 and 100.
      const int64_t left = Int(stock[0]) - quantity;
      db.Run(
          "UPDATE stock SET s_quantity = ?, s_ytd = s_ytd + ?, s_order_cnt = s_order_cnt + 1, "
          "s_remote_cnt = s_remote_cnt + ? WHERE s_w_id = ? AND s_i_id = ?",
          {left < 10 ? left + 91 : left, quantity, supplier == w ? 0 : 1, supplier, i});
      // s_dists holds ten texts of 24 letters one after the other; that of district 3 begins at
      // 48.
      const auto text_of_district = static_cast<size_t>(24 * (d - 1));
      db.Run(kAddLine, {w,
                        d,
                        o,
                        ++line,
                        i,
                        supplier,
                        {},
                        quantity,
                        quantity * Int(item[0][0]),
                        Text(stock[1]).substr(text_of_district, 24)});
    }
    return true;
  }

  bool Payment() {
    const int64_t amount = random(100, 500'000);
    // Fifteen in a hundred pay for a customer of another warehouse, if there is one. The amount is
    // still booked to this warehouse and district, and the history records both places.
    const bool remote = random(1, 100) > 85;
    const int64_t c_w = remote ? OtherWarehouse() : w;
    const int64_t c_d = remote ? random(1, kDistricts) : d;
    db.Run("UPDATE warehouse SET w_ytd = w_ytd + ? WHERE w_id = ?", {amount, w});
    const Row warehouse = db.One("SELECT w_name, w_address FROM warehouse WHERE w_id = ?", {w});
    db.Run("UPDATE district SET d_ytd = d_ytd + ? WHERE d_w_id = ? AND d_id = ?", {amount, w, d});
    const Row district =
        db.One("SELECT d_name, d_address FROM district WHERE d_w_id = ? AND d_id = ?", {w, d});
    const int64_t c = SomeCustomer(c_w, c_d);
    const Row customer = db.One(
        "SELECT c_balance, c_credit, c_data, c_first, c_last, c_address, c_since, c_credit_lim, "
        "c_discount FROM customer WHERE c_w_id = ? AND c_d_id = ? AND c_id = ?",
        {c_w, c_d, c});
    db.Run(
        "UPDATE customer SET c_balance = ?, c_ytd_payment = c_ytd_payment + ?, "
        "c_payment_cnt = c_payment_cnt + 1 WHERE c_w_id = ? AND c_d_id = ? AND c_id = ?",
        {Int(customer[0]) - amount, amount, c_w, c_d, c});
    if (Text(customer[1]) == "BC") {
      // The newest payment goes in front, and the cut to the column's 500 characters drops the
      // oldest.
      const std::string data =
          fmt::format("{} {} {} {} {} {}|{}", c, c_d, c_w, d, w, amount, Text(customer[2]));
      db.Run("UPDATE customer SET c_data = ? WHERE c_w_id = ? AND c_d_id = ? AND c_id = ?",
             {data.substr(0, 500), c_w, c_d, c});
    }
    db.Run(kAddHistory,
           {c_w, c_d, c, w, d, Now(), amount, Text(warehouse[0]) + "    " + Text(district[0])});
    return true;
  }

  bool OrderStatus() {
    const int64_t c = SomeCustomer(w, d);
    db.One(
        "SELECT c_balance, c_first, c_last FROM customer "
        "WHERE c_w_id = ? AND c_d_id = ? AND c_id = ?",
        {w, d, c});
    const Value o =
        db.One("SELECT MAX(o_id) FROM orders WHERE o_w_id = ? AND o_d_id = ? AND o_c_id = ?",
               {w, d, c})[0];
    const Row order = db.One(
        "SELECT o_ol_cnt, o_entry_d, o_carrier_id FROM orders "
        "WHERE o_w_id = ? AND o_d_id = ? AND o_id = ?",
        {w, d, o});
    const Rows lines = db.Run(
        "SELECT ol_i_id, ol_supply_w_id, ol_quantity, ol_amount, ol_delivery_d FROM order_line "
        "WHERE ol_w_id = ? AND ol_d_id = ? AND ol_o_id = ?",
        {w, d, o});
    // The number of lines is written in the same transaction as the lines, so a difference means
    // that this one saw another half done. The exception counts as a failure and isn't followed by
    // another attempt.
    if (std::ssize(lines) != Int(order[0])) throw std::runtime_error("saw a part of an order");
    return true;
  }

  bool Delivery() {
    const int64_t carrier = random(1, 10);
    for (int64_t district = 1; district <= kDistricts; ++district) {
      const Value o = db.One("SELECT MIN(no_o_id) FROM new_order WHERE no_w_id = ? AND no_d_id = ?",
                             {w, district})[0];
      // MIN over no rows is NULL: this district has nothing left to deliver.
      if (o.index() == 0) continue;
      const Value buyer =
          db.One("SELECT o_c_id FROM orders WHERE o_w_id = ? AND o_d_id = ? AND o_id = ?",
                 {w, district, o})[0];
      db.Run("DELETE FROM new_order WHERE no_w_id = ? AND no_d_id = ? AND no_o_id = ?",
             {w, district, o});
      db.Run("UPDATE orders SET o_carrier_id = ? WHERE o_w_id = ? AND o_d_id = ? AND o_id = ?",
             {carrier, w, district, o});
      db.Run(
          "UPDATE order_line SET ol_delivery_d = ? "
          "WHERE ol_w_id = ? AND ol_d_id = ? AND ol_o_id = ?",
          {Now(), w, district, o});
      // The total goes to the customer's balance in the same transaction that dates the lines, so
      // balance plus payments stays equal to the sum of the delivered amounts.
      const Value sum = db.One(
          "SELECT SUM(ol_amount) FROM order_line "
          "WHERE ol_w_id = ? AND ol_d_id = ? AND ol_o_id = ?",
          {w, district, o})[0];
      db.Run(
          "UPDATE customer SET c_balance = c_balance + ?, c_delivery_cnt = c_delivery_cnt + 1 "
          "WHERE c_w_id = ? AND c_d_id = ? AND c_id = ?",
          {sum, w, district, buyer});
    }
    return true;
  }

  bool StockLevel() {
    const int64_t next =
        Int(db.One("SELECT d_next_o_id FROM district WHERE d_w_id = ? AND d_id = ?", {w, d})[0]);
    // Looks at the last 20 orders, 1 to 20 when the next number is 21. The count isn't used: the
    // query is there for its reading.
    db.One(
        "SELECT COUNT(DISTINCT s_i_id) FROM order_line, stock WHERE ol_w_id = ? AND ol_d_id = ? "
        "AND ol_o_id >= ? AND ol_o_id < ? AND s_w_id = ? AND s_i_id = ol_i_id AND s_quantity < ?",
        {w, d, next - 20, next, w, random(10, 20)});
    return true;
  }
};

struct Kind {
  int up_to;  // of a hundred
  bool writes;
  bool (Terminal::*work)();
};
// The bounds add up the shares 45, 43, 4, 4 and 4. lower_bound takes the first that isn't below
// the draw, so 45 is a NewOrder and 46 a Payment. They must rise and end at 100, or a draw might
// find none.
constexpr std::array<Kind, 5> kMix = {{{45, true, &Terminal::NewOrder},
                                       {88, true, &Terminal::Payment},
                                       {92, false, &Terminal::OrderStatus},
                                       {96, true, &Terminal::Delivery},
                                       {100, false, &Terminal::StockLevel}}};

struct Tally : Shop::Result {
  int64_t orders = 0;
  int64_t payments = 0;
};

void WorkAlone(Client& db, const Scale& scale, int64_t warehouse, Clock::time_point end,
               Tally& tally) {
  Random random(std::random_device{}());
  for (auto start = Clock::now(); start < end; start = Clock::now()) {
    const Kind& kind = *std::ranges::lower_bound(kMix, random(1, 100), {}, &Kind::up_to);
    const auto seed = static_cast<uint64_t>(random(0, INT64_MAX));
    // Once the time is up, a transaction that met a conflict is given up and is in no count of
    // committed ones.
    for (bool done = false; !done && Clock::now() < end;) {
      try {
        db.Begin(kind.writes);
        Terminal terminal{db, Random(seed), scale, warehouse};
        const bool commits = (terminal.*kind.work)();
        // A NewOrder with an unknown item is rolled back as planned and counts as committed, but
        // not among `orders`, which must match the rows in the table. The counts rise only after
        // this line, so a conflict during the commit adds nothing to them.
        commits ? db.Commit() : db.Rollback();
        done = true;
        ++tally.committed;
        if (commits && kind.work == &Terminal::NewOrder) ++tally.orders;
        if (kind.work == &Terminal::Payment) ++tally.payments;
      } catch (const Conflict& conflict) {
        ++(conflict.timed_out ? tally.timed_out : tally.refused);
        db.Rollback();
      } catch (const std::exception& error) {
        tally.failures.emplace_back(error.what());
        db.Rollback();
        done = true;
      }
    }
    tally.longest = std::max<decltype(tally.longest)>(tally.longest, Clock::now() - start);
  }
}

// Pairs of queries that must give the same rows if the tables are consistent.
constexpr std::pair<const char*, const char*> kConditions[] = {
    {"SELECT w_id, w_ytd FROM warehouse",
     "SELECT d_w_id, SUM(d_ytd) FROM district GROUP BY d_w_id"},
    {"SELECT w_id, w_ytd FROM warehouse",
     "SELECT h_w_id, SUM(h_amount) FROM history GROUP BY h_w_id"},
    {"SELECT d_w_id, d_id, d_ytd FROM district",
     "SELECT h_w_id, h_d_id, SUM(h_amount) FROM history GROUP BY h_w_id, h_d_id"},
    {"SELECT d_w_id, d_id, d_next_o_id - 1, d_next_o_id - 1 FROM district",
     "SELECT o_w_id, o_d_id, MAX(o_id), COUNT(*) FROM orders GROUP BY o_w_id, o_d_id"},
    {"SELECT o_w_id, o_d_id, o_id FROM orders WHERE o_carrier_id IS NULL",
     "SELECT no_w_id, no_d_id, no_o_id FROM new_order"},
    {"SELECT o_w_id, o_d_id, o_id, o_ol_cnt, CASE WHEN o_carrier_id IS NULL THEN 0 ELSE o_ol_cnt "
     "END FROM orders",
     "SELECT ol_w_id, ol_d_id, ol_o_id, COUNT(*), COUNT(ol_delivery_d) FROM order_line "
     "GROUP BY ol_w_id, ol_d_id, ol_o_id"},
    {"SELECT c_w_id, c_d_id, c_id, c_ytd_payment, c_payment_cnt FROM customer",
     "SELECT h_c_w_id, h_c_d_id, h_c_id, SUM(h_amount), COUNT(*) FROM history "
     "GROUP BY h_c_w_id, h_c_d_id, h_c_id"},
    {"SELECT c_w_id, c_d_id, c_id, c_balance + c_ytd_payment FROM customer "
     "WHERE c_balance + c_ytd_payment <> 0",
     "SELECT o_w_id, o_d_id, o_c_id, SUM(ol_amount) FROM orders, order_line "
     "WHERE ol_w_id = o_w_id AND ol_d_id = o_d_id AND ol_o_id = o_id AND ol_delivery_d IS NOT NULL "
     "AND ol_amount > 0 GROUP BY o_w_id, o_d_id, o_c_id"},
};

}  // namespace

std::unique_ptr<Client> ConnectTo(TnxBaseServerEngine& engine, const std::string& folder,
                                  uint32_t timeout) {
  return std::make_unique<OurClient>(engine, folder, timeout);
}

// The expected numbers begin with what Load writes, one order and one payment per customer: 400
// for two warehouses with 20 customers in each district. `own_` is made by calling `connect_`,
// which must be initialised before it.
Shop::Shop(Connect connect, const Scale& scale)
    : connect_(std::move(connect)),
      scale_(scale),
      own_(connect_(kPatience)),
      orders_(scale.warehouses * kDistricts * scale.customers),
      payments_(orders_) {
  Load(*own_, scale_);
}

Shop::Result Shop::Work(int clients, std::chrono::milliseconds time, uint32_t timeout) {
  std::vector<std::unique_ptr<Client>> connections(static_cast<size_t>(clients));
  // All connections exist before the clock starts, so making them takes nothing from the time.
  std::ranges::generate(connections, [&] { return connect_(timeout); });
  std::vector<Tally> tallies(connections.size());
  {
    const auto end = Clock::now() + time;
    // The threads are joined at the end of this block, before the tallies are read. Until then
    // each writes only its own element, so no lock is needed.
    std::vector<std::jthread> threads;
    for (size_t i = 0; i < connections.size(); ++i) {
      threads.emplace_back([&, i] {
        WorkAlone(*connections[i], scale_, static_cast<int64_t>(i) % scale_.warehouses + 1, end,
                  tallies[i]);
      });
    }
  }
  Result result;
  for (Tally& one : tallies) {
    result.committed += one.committed;
    result.refused += one.refused;
    result.timed_out += one.timed_out;
    result.longest = std::max(result.longest, one.longest);
    std::ranges::move(one.failures, std::back_inserter(result.failures));
    orders_ += one.orders;
    payments_ += one.payments;
  }
  return result;
}

std::vector<std::string> Shop::FindContradictions() {
  std::vector<std::string> found;
  for (const auto& [one, other] : kConditions) {
    Rows rows = own_->Run(one);
    Rows same_rows = own_->Run(other);
    std::ranges::sort(rows);
    std::ranges::sort(same_rows);
    if (rows != same_rows) found.emplace_back(other);
  }
  // Finds commits that were reported but lost, or that took effect without being reported, which
  // tables that agree with each other wouldn't show.
  if (own_->One("SELECT COUNT(*) FROM orders") != Row{orders_}) found.emplace_back("orders");
  if (own_->One("SELECT COUNT(*) FROM history") != Row{payments_}) found.emplace_back("payments");
  return found;
}

}  // namespace nx::order_entry
