/*
 * Runs the same SQL on our engine and on SQLite, for two kinds of joins. Trader fills eight
 * related tables with generated rows, on which CompareQueries times each query of kQueries.
 * CompareChains makes 64 tables of ten rows and times queries that link 20 to 64 of them. Both
 * build their data through BothSides, so the two engines hold equal rows, and both return before
 * the filling if their cases are not wanted.
 */
#include <fmt/format.h>

#include <algorithm>
#include <limits>
#include <numeric>
#include <random>
#include <string>
#include <vector>

#include "bench/both_sides.h"

// Joins of many tables beside SQLite's: analytic queries over eight tables of a wholesale trader,
// and chains of up to 64 small tables.

namespace {

using namespace nx;
using namespace nx::peer;

constexpr int32_t kTowns = 1000;
constexpr int32_t kDepots = 1000;
constexpr int32_t kMakers = 2000;
constexpr int32_t kCustomers = 30'000;
constexpr int32_t kItems = 40'000;
// Has to be four times kItems: FillItems takes the item from id / 4 and its maker from id % 4.
constexpr int32_t kOffers = 160'000;
constexpr int32_t kOrders = 150'000;
// Has to be a multiple of kOrders, since the quotient, here 4, is the number of parcels in each
// order and also spaces their ids.
constexpr int32_t kParcels = 600'000;
constexpr int32_t kDays = 2400;

constexpr std::string_view kTables = R"(
CREATE TABLE towns (id INTEGER PRIMARY KEY, region INTEGER, name TEXT(20));
CREATE TABLE depots (id INTEGER PRIMARY KEY, town INTEGER, size INTEGER);
CREATE TABLE makers (id INTEGER PRIMARY KEY, town INTEGER, rating INTEGER, name TEXT(20));
CREATE TABLE customers (id INTEGER PRIMARY KEY, town INTEGER, credit INTEGER, trade TEXT(12),
                        name TEXT(20));
CREATE TABLE items (id INTEGER PRIMARY KEY, size INTEGER, kind TEXT(12), box TEXT(8), name TEXT(40));
CREATE TABLE offers (item INTEGER, maker INTEGER, price INTEGER, stock INTEGER,
                     PRIMARY KEY (item, maker));
CREATE TABLE orders (id INTEGER PRIMARY KEY, customer INTEGER, depot INTEGER, placed INTEGER,
                     quarter INTEGER, urgency TEXT(12));
CREATE TABLE parcels (id INTEGER PRIMARY KEY, ordered INTEGER, item INTEGER, maker INTEGER,
                      amount INTEGER, price INTEGER, sent INTEGER, received INTEGER, way TEXT(8),
                      returned TEXT(4)))";

// Created after the rows are in, so that the filling doesn't have to maintain them.
constexpr std::string_view kIndices = R"(
CREATE INDEX of_town ON customers (town);
CREATE INDEX made_in ON makers (town);
CREATE INDEX of_customer ON orders (customer);
CREATE INDEX of_order ON parcels (ordered);
CREATE INDEX of_item ON parcels (item, maker))";

// The constants in the queries depend on the ranges that Trader draws from, so change them
// together. Regions go from 0 to 24, so one region is a 25th of the towns. An item name has two
// colours out of twelve, so '%green%' matches about 23 of 144 items. A parcel travels 1 to 30
// days, so received > sent + 27 leaves the three longest times. Where a query orders by a total,
// an id or name follows to settle ties.
constexpr NamedQuery kQueries[] = {
    // A circle: the customer and the maker are in one town.
    {"neighbours", R"(
SELECT t.name, SUM(p.price * p.amount) FROM customers c, orders o, parcels p, makers m, towns t
WHERE c.id = o.customer AND p.ordered = o.id AND p.maker = m.id AND c.town = m.town
  AND m.town = t.id AND t.region = 7 AND o.placed BETWEEN 300 AND 1400 GROUP BY t.name)"},
    // A star whose only filter is on a text.
    {"profit", R"(
SELECT t.region, o.quarter, SUM(p.price * p.amount - f.price * p.amount)
FROM items i, makers m, parcels p, offers f, orders o, towns t
WHERE m.id = p.maker AND f.maker = p.maker AND f.item = p.item AND i.id = p.item
  AND o.id = p.ordered AND m.town = t.id AND i.name LIKE '%green%' GROUP BY t.region, o.quarter)"},
    {"share", R"(
SELECT o.quarter, SUM(CASE WHEN h.region = 3 THEN p.price * p.amount ELSE 0 END), COUNT(*)
FROM items i, makers m, parcels p, orders o, customers c, towns t, towns h
WHERE i.id = p.item AND m.id = p.maker AND o.id = p.ordered AND c.id = o.customer AND t.id = c.town
  AND h.id = m.town AND t.region IN (3, 4, 5) AND i.kind = 'kind 17' GROUP BY o.quarter)"},
    // Each branch of the OR repeats the join.
    {"discounts", R"(
SELECT SUM(p.price) FROM parcels p, items i
WHERE (i.id = p.item AND i.box IN ('box 1', 'box 2') AND i.kind = 'kind 3' AND p.amount < 11)
   OR (i.id = p.item AND i.box IN ('box 3', 'box 4') AND i.kind = 'kind 4' AND p.amount > 9)
   OR (i.id = p.item AND i.box IN ('box 5', 'box 6') AND i.kind = 'kind 5' AND i.size < 9))"},
    {"between_regions", R"(
SELECT t.region, h.region, SUM(p.price) FROM makers m, parcels p, orders o, customers c, towns t,
  towns h
WHERE m.id = p.maker AND o.id = p.ordered AND c.id = o.customer AND t.id = m.town AND h.id = c.town
  AND (t.region = 2 AND h.region = 9 OR t.region = 9 AND h.region = 2) GROUP BY t.region, h.region)"},
    {"open_orders", R"(
SELECT o.id, o.placed, SUM(p.price * p.amount) AS total FROM customers c, orders o, parcels p
WHERE c.trade = 'trade 2' AND c.id = o.customer AND p.ordered = o.id AND o.placed < 1200
  AND p.sent > 1200 GROUP BY o.id, o.placed ORDER BY total DESC, o.id)"},
    {"ways", R"(
SELECT p.way, SUM(CASE WHEN o.urgency IN ('urgency 1', 'urgency 2') THEN 1 ELSE 0 END), COUNT(*)
FROM orders o, parcels p WHERE o.id = p.ordered AND p.way IN ('way 3', 'way 5')
  AND p.received > p.sent + 20 AND p.received BETWEEN 700 AND 1064 GROUP BY p.way)"},
    {"returns", R"(
SELECT c.id, c.name, t.name, SUM(p.price * p.amount) AS lost FROM customers c, orders o, parcels p,
  towns t
WHERE c.id = o.customer AND p.ordered = o.id AND o.placed BETWEEN 1000 AND 1090
  AND p.returned = 'yes' AND c.town = t.id GROUP BY c.id, c.name, t.name ORDER BY lost DESC, c.id)"},
    {"quiet_customers", R"(
SELECT c.trade, COUNT(*), SUM(c.credit) FROM customers c
WHERE c.credit > (SELECT SUM(credit) / COUNT(*) FROM customers WHERE credit > 0)
  AND NOT EXISTS (SELECT * FROM orders o WHERE o.customer = c.id AND o.placed > 1500)
GROUP BY c.trade)"},
    {"late_makers", R"(
SELECT m.name, COUNT(*) AS late FROM makers m, parcels p, orders o, towns t
WHERE m.id = p.maker AND o.id = p.ordered AND p.received > p.sent + 27 AND m.town = t.id
  AND t.region = 11
  AND EXISTS (SELECT * FROM parcels q WHERE q.ordered = p.ordered AND q.maker <> p.maker)
  AND NOT EXISTS (SELECT * FROM parcels q WHERE q.ordered = p.ordered AND q.maker <> p.maker
                                            AND q.received > q.sent + 27)
GROUP BY m.name ORDER BY late DESC, m.name)"},
    {"cheapest_offers", R"(
SELECT m.name, i.id, f.price FROM items i, offers f, makers m, towns t
WHERE i.id = f.item AND m.id = f.maker AND m.town = t.id AND t.region = 5 AND i.size = 15
  AND f.price = (SELECT MIN(g.price) FROM offers g WHERE g.item = i.id) ORDER BY m.name, i.id)"},
    {"depots", R"(
SELECT h.region, i.kind, SUM(p.amount) FROM depots d, orders o, parcels p, items i, towns h,
  customers c, makers m, offers f
WHERE o.depot = d.id AND p.ordered = o.id AND i.id = p.item AND h.id = d.town AND c.id = o.customer
  AND m.id = p.maker AND f.item = p.item AND f.maker = p.maker AND f.stock < 40 AND m.rating = 5
  AND c.trade <> 'trade 1' AND d.size > 90 GROUP BY h.region, i.kind)"},
};

class Trader {
 public:
  // The tables have to exist before the rows, which go in as one transaction. ANALYZE gives
  // SQLite's planner its statistics once rows and indices are there. The three Fill methods draw
  // from one generator, so another order of calls would give other data.
  explicit Trader(BothSides& sides) : sides_(sides) {
    sides.Run(kTables);
    sides.Run("START TRANSACTION");
    FillPlaces();
    FillItems();
    FillOrders();
    sides.Run("COMMIT");
    sides.Run(kIndices);
    sides.theirs.Run("ANALYZE");
  }

 private:
  // Gives 0 to bound - 1, so bound has to be positive.
  int32_t Below(int32_t bound) {
    return static_cast<int32_t>(random_() % static_cast<uint32_t>(bound));
  }
  // OneOf("box", 40) gives "box 0" to "box 39".
  std::string OneOf(std::string_view what, int32_t count) {
    return fmt::format("{} {}", what, Below(count));
  }

  void FillPlaces() {
    Prepared town(sides_, "INSERT INTO towns VALUES (?, ?, ?)");
    // Spreads the towns evenly: 25 regions of 40 towns each.
    for (int32_t id = 0; id < kTowns; ++id) town.Both({id, id % 25, fmt::format("town {}", id)});
    Prepared depot(sides_, "INSERT INTO depots VALUES (?, ?, ?)");
    for (int32_t id = 0; id < kDepots; ++id) depot.Both({id, Below(kTowns), Below(100)});
    Prepared maker(sides_, "INSERT INTO makers VALUES (?, ?, ?, ?)");
    for (int32_t id = 0; id < kMakers; ++id)
      maker.Both({id, Below(kTowns), 1 + Below(10), fmt::format("maker {}", id)});
    Prepared customer(sides_, "INSERT INTO customers VALUES (?, ?, ?, ?, ?)");
    for (int32_t id = 0; id < kCustomers; ++id) {
      // Credit runs from -1000 to 9999, so some customers fail the credit > 0 in quiet_customers.
      customer.Both({id, Below(kTowns), Below(11'000) - 1000, OneOf("trade", 5),
                     fmt::format("customer {}", id)});
    }
  }

  void FillItems() {
    const std::vector<std::string> colours = {"red",   "green", "blue",  "white", "black", "brown",
                                              "amber", "coral", "ivory", "olive", "peach", "plum"};
    // The bound has to equal the number of colours above. Both colours of a name can be the same.
    const auto colour = [&] { return colours[static_cast<size_t>(Below(12))]; };
    Prepared item(sides_, "INSERT INTO items VALUES (?, ?, ?, ?, ?)");
    for (int32_t id = 0; id < kItems; ++id) {
      item.Both({id, 1 + Below(50), OneOf("kind", 150), OneOf("box", 40),
                 fmt::format("{} {} {}", colour(), colour(), id)});
    }
    Prepared offer(sides_, "INSERT INTO offers VALUES (?, ?, ?, ?)");
    // Offer 7 belongs to item 1 and is its fourth, so the maker is (1 + 3 * 501) % 2000 = 1504.
    for (int32_t id = 0; id < kOffers; ++id)
      offer.Both({id / 4, MakerOf(id / 4, id % 4), 1 + Below(1000), Below(1000)});
  }

  // Each item has four.
  static int32_t MakerOf(int32_t item, int32_t which) { return (item + which * 501) % kMakers; }

  void FillOrders() {
    Prepared order(sides_, "INSERT INTO orders VALUES (?, ?, ?, ?, ?, ?)");
    Prepared parcel(sides_, "INSERT INTO parcels VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)");
    for (int32_t id = 0; id < kOrders; ++id) {
      // Days go from 0 to 2399, and placed / 91 makes quarters 0 to 26 of them. The customer is a
      // multiple of 3 plus 0 or 1: draws of 5 and 1 give customer 16, while ids such as 17, with
      // remainder 2, don't occur.
      const int32_t placed = Below(kDays);
      // A third of the customers never orders.
      order.Both({id, Below(kCustomers / 3) * 3 + Below(2), Below(kDepots), placed, placed / 91,
                  OneOf("urgency", 5)});
      for (int32_t number = 0; number < kParcels / kOrders; ++number) {
        // Kept in a variable because the maker has to be one of this item's four.
        const int32_t item = Below(kItems);
        // A parcel leaves 1 to 120 days after the order, so sent can lie beyond kDays.
        const int32_t sent = placed + 1 + Below(120);
        // The ids are dense and unique: order 10 has parcels 40 to 43.
        parcel.Both({id * (kParcels / kOrders) + number, id, item, MakerOf(item, Below(4)),
                     1 + Below(50), 1 + Below(1000), sent, sent + 1 + Below(30), OneOf("way", 7),
                     Below(10) == 0 ? "yes" : "no"});
      }
    }
  }

  BothSides& sides_;
  // Has the default seed, so each run fills the same data.
  std::mt19937 random_;
};

void CompareQueries(Bench& bench) {
  if (!WantsAny(bench, "sql.warehouse", kQueries)) return;
  BothSides sides;
  // Wanted for what its constructor does; the queries then go to sides directly.
  const Trader trader(sides);
  CompareEach(bench, sides, "sql.warehouse", kQueries);
}

// Each row of a table leads to one of the next; tables and conditions are written in any order.
std::string ChainSql(std::mt19937& random, int32_t length) {
  // Takes length different tables out of the 64 that CompareChains creates. length has to be from
  // 1 to 64: a larger one would make resize append zeros and so name t0 twice.
  std::vector<int32_t> tables(64);
  std::iota(tables.begin(), tables.end(), 0);
  std::ranges::shuffle(tables, random);
  tables.resize(static_cast<size_t>(length));
  // Fixes one row in a table anywhere in the chain, not necessarily at an end, so a planner has to
  // follow the links in both directions from there.
  std::vector<std::string> conditions = {
      fmt::format("t{}.id = 7", tables[random() % tables.size()])};
  // Links neighbours in the present order: tables 5, 9, 2 give t5.next = t9.id and t9.next =
  // t2.id. This has to happen before tables is shuffled again.
  for (size_t i = 1; i < tables.size(); ++i)
    conditions.push_back(fmt::format("t{}.next = t{}.id", tables[i - 1], tables[i]));
  std::ranges::shuffle(conditions, random);
  // From here the order matters only for the FROM list and for the table whose name is selected;
  // the links are already written down.
  std::ranges::shuffle(tables, random);
  return fmt::format("SELECT t{}.name FROM t{} WHERE {}", tables.front(), fmt::join(tables, ", t"),
                     fmt::join(conditions, " AND "));
}

// The time to prepare a chain and to run it once.
void CompareChains(Bench& bench) {
  if (!bench.Wants("sql.chain")) return;
  BothSides sides;
  std::mt19937 random;
  for (int table = 0; table < 64; ++table) {
    // next is a permutation of the ids 0 to 9, so each row has exactly one successor and is the
    // successor of exactly one row. Fixing one row therefore fixes a row in each table of a chain,
    // and the result has one row. The id 7 in ChainSql has to be among these ten.
    std::vector<int> nexts(10);
    std::iota(nexts.begin(), nexts.end(), 0);
    std::ranges::shuffle(nexts, random);
    std::vector<std::string> rows;
    for (size_t id = 0; id < nexts.size(); ++id)
      rows.push_back(fmt::format("({}, {}, 'row {} of {}')", id, nexts[id], id, table));
    sides.Run(
        fmt::format("CREATE TABLE t{0} (id INTEGER PRIMARY KEY, next INTEGER, name TEXT(20));"
                    "INSERT INTO t{0} VALUES {1}",
                    table, fmt::join(rows, ", ")));
  }
  std::vector<std::string> texts;
  // Twelve queries, of 20, 24 and so on up to 64 tables. They are written before the timing, so
  // both sides and all rounds get the same texts.
  for (int32_t length = 20; length <= 64; length += 4) texts.push_back(ChainSql(random, length));
  // side is a pointer to a member function of BothSides, so one loop serves both engines. A count
  // other than 1 means a wrong join and ends the benchmark with the query's text.
  const auto run = [&](auto side) {
    for (const std::string& text : texts) {
      if ((sides.*side)(text) != 1) throw std::runtime_error("another number of rows: " + text);
    }
  };
  bench.Compare(
      "sql.chain", static_cast<double>(texts.size()), [&] { run(&BothSides::QueryOurs); },
      [&] { run(&BothSides::QueryTheirs); });
}

}  // namespace

void warehouse_bench(Bench& bench) {
  CompareQueries(bench);
  CompareChains(bench);
}
