#pragma once

#include <bitset>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

#include "engine/sql/plan/access/costs.h"
#include "engine/sql/plan/choice/join_term.h"
#include "engine/sql/plan/choice/table_sample.h"

namespace nx {

struct IndexInfo;

// Estimates what it costs to join the tables of one term in some order. Goes by the sizes of the
// tables and of ranges of their indices, by unique keys and by samples of the rows. access/costs.h
// has the unit.
//
// Made for one run. Each fact is asked for only once.
class JoinCosts {
 public:
  static constexpr size_t kMostTables = 256;
  using Tables = std::bitset<kMostTables>;  // by their places

  // How much may be read for the estimates.
  enum class Care : uint8_t {
    kIndices,     // only indices and small tables; all else is taken to cost more than on average
    kSamples,     // also samples of the other tables, where they may show much
    kAllSamples,  // wherever they may show anything
  };

  // For kMostTables tables at most. All arguments must outlive the object.
  JoinCosts(TnxSqlContext& context, SampledTables& samples, const JoinTerm& term,
            Care care = Care::kSamples)
      : JoinCosts(context, samples, term, {&term, 1}, care) {}
  // For all terms at once. `common` has the factors that are in each of them.
  JoinCosts(TnxSqlContext& context, SampledTables& samples, const JoinTerm& common,
            std::span<const JoinTerm> terms, Care care = Care::kSamples);

  // What the constructor got.
  [[nodiscard]] const JoinTerm& Common() const { return common_; }
  [[nodiscard]] std::span<const JoinTerm> Terms() const { return terms_; }
  [[nodiscard]] SampledTables& Samples() { return samples_; }
  // Without a log.
  [[nodiscard]] PlanRun& Run() { return run_; }

  [[nodiscard]] size_t Count() const { return tables_.size(); }
  // The tables that some factor names together with this table.
  [[nodiscard]] const Tables& NeighboursOf(size_t place) const { return tables_[place].neighbours; }
  // How many rows pass the factors that name only this table.
  double PassingRows(size_t place) { return PassingRows(tables_[place]); }
  // True if the table has one row at most for each combination of the outer tables, by a unique
  // key.
  [[nodiscard]] bool HasOneRow(size_t place, const Tables& outer) const;

  // Some tables that are joined.
  struct Joined {
    Tables tables;
    double rows = 1;
    double cost = 0;
    // That they have any row. If they have none, the other tables aren't read. So it is worth a lot
    // to join those first that may well have none.
    double chance = 1;
  };
  // Joins one more table, inside the others.
  [[nodiscard]] Joined Add(const Joined& outer, size_t place);

  // What the query costs that has this join, if one run costs so much.
  [[nodiscard]] double OfAllRuns(double cost) const {
    return repeated_ ? kRunsOfSubquery * cost : cost;
  }

  // Reads more from now on. What trials have found out remains.
  void BeMoreCareful(Care care);
  // Replaces the estimates for the partners that one combination of the outer tables has in this
  // one: an index finds so many rows, and so many of them pass. Without outer tables, these are the
  // rows of the outermost one.
  void NotePartners(const Tables& outer, size_t place, double found, double passing);

  // For two tables. True if it costs far less to search the partners of the outer rows by an index
  // than to read both tables and hash one. If `wanted` is given, so many combinations are enough.
  bool SearchesBeatHashing(size_t outer_place, std::optional<uint64_t> wanted);

 private:
  // A factor from the point of view of one of its tables.
  struct Link {
    TnxSqlCondFactor* factor;
    Tables others;
    bool joins = false;  // the table with others, or with the row around a repeated query
    // In an equality such as "own.x = 3", "own.x = other.y" or "own.x * 2 = other.y + 1". One of
    // the two columns may be missing.
    const TnxSqlFieldProxy* column = nullptr;  // the own one
    const JoinTerm::Key* indexed = nullptr;    // what an index can serve of the equality
    bool hashed = false;                       // a hash finds the partners
    const TnxSqlFieldProxy* other = nullptr;
    size_t other_place = 0;                // of its table
    const JoinTerm::Key* bound = nullptr;  // of the own column in "own.x < other.y"
    bool asks_query = false;               // the factor has a correlated subquery, run for each row
    double most_share = 1;                 // of the own rows that can be partners on average
    double share = 0;                      // of the pairs of rows that pass; 0 until it is needed

    // True if the equality gives a value to this segment of an index.
    [[nodiscard]] bool Serves(const TnxSqlIndexSegmentInfo& segment) const;
  };
  // The partners of one outer row in a table. For "b.x = a.x", these are the rows of b with that x.
  struct Partners {
    double share = 1;  // of the table's rows that are partners
    bool one_at_most = false;
    double hashed = 1;  // the share that a hash table finds; 1 without a hash table
    bool kept = true;   // false if each outer row searches a range, as for "b.id > a.id"
    double searched = std::numeric_limits<double>::infinity();  // rows that an index finds
    std::optional<double> measured = std::nullopt;              // how many partners pass
  };
  // What NotePartners was told.
  struct Trial {
    std::vector<const Link*> links;
    Partners partners;
  };
  struct Table {
    const JoinTerm::Table& common;
    double rows;
    std::vector<Factors> terms = {};  // the factors of each term that name no other table
    std::vector<Link> links = {};     // those with constants first
    Tables neighbours = {};
    std::unordered_map<Tables, Partners> partners = {};  // of rows of these neighbours
    std::vector<Trial> tried = {};
    std::optional<double> range = std::nullopt;  // rows of the best range for the own factors
    std::optional<double> passing = std::nullopt;
    bool outermost_tried = false;  // so `passing` is known from a trial
  };

  void AddFactor(const JoinTerm::Factor& factor);
  Link& LinkOf(size_t place, const TnxSqlCondFactor* factor);
  void AddKey(size_t own_place, const JoinTerm::Key& key);
  // The factor is an equality about the column.
  void AddColumn(size_t own_place, const JoinTerm::Factor& factor, const TnxSqlFieldProxy* column);
  // What testing the factors of this table costs for one row, or for one combination with rows of
  // the other tables.
  [[nodiscard]] double CostOfTesting(const Table& table, const Tables& outer) const;
  // Many orders join a table behind the same neighbours, whose partners are found out only once.
  const Partners& PartnersIn(Table& table, const Tables& outer);
  // What joins the table with these. Equalities of the same column count as one.
  static std::vector<const Link*> LinksTo(const Table& table, const Tables& outer);
  Partners FindPartners(Table& table, const Tables& outer);
  // Finds out what searches of this index cost, if these factors serve it.
  void TryIndex(Table& table, const IndexInfo& index, const std::vector<Link*>& equal,
                const std::vector<const Link*>& bounded, Partners& partners);
  double RangeRows(Table& table);
  double PassingRows(Table& table);
  // True if an index narrows the table to so few rows that no sample of it is needed.
  bool IsNarrow(Table& table);
  // True if the estimates are worth reading some rows of the table, or all of a small one.
  [[nodiscard]] bool MaySample(const Table& table) const;
  // True if the range of an index has just the rows that pass the factors of the table.
  bool RangeIsExact(Table& table);
  double CostOfReading(Table& table);
  double ShareOf(Table& table, Link& link);
  double EqualShare(Table& table, const TnxSqlFieldProxy& column);

  TnxSqlContext& context_;
  StatementLog no_log_;
  PlanRun run_;
  SampledTables& samples_;
  const JoinTerm& common_;
  const std::span<const JoinTerm> terms_;
  const bool repeated_;
  Care care_;
  std::vector<Table> tables_;
};

}  // namespace nx
