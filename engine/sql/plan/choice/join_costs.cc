#include "engine/sql/plan/choice/join_costs.h"

#include <algorithm>
#include <array>

#include "engine/base/thread/thread_context.h"
#include "engine/sql/condition/comparison.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/access/costs.h"
#include "engine/sql/plan/choice/filter_range.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

// The share of rows between two values of an outer row, as in "b.at BETWEEN a.at AND a.at + 3".
constexpr double kAssumedShareBetween = 0.005;
// Popular values are so much more frequent than the average one.
constexpr double kSkew = 4;

bool IsUnique(const TnxSqlFieldProxy& column) {
  return HasIndexWithinFields(column.Table(), std::array{column.Number()},
                              /*also_unique_but_for_nulls=*/true);
}

bool ComparesConstant(TnxSqlContext& context, const TnxSqlCondFactor& factor) {
  const TnxSqlCPSimple* comparison = factor.Comparison();
  return comparison != nullptr && comparison->left->GetFieldProxy(context) != nullptr &&
         comparison->right->IsConstant(context);
}

}  // namespace

JoinCosts::JoinCosts(TnxSqlContext& context, SampledTables& samples, const JoinTerm& common,
                     std::span<const JoinTerm> terms, Care care)
    : context_(context),
      run_{context, no_log_},
      samples_(samples),
      common_(common),
      terms_(terms),
      repeated_(common.repeated),
      care_(care) {
  for (const JoinTerm::Table& table : common.tables)
    tables_.push_back({table, static_cast<double>(table.proxy->GetRecordCount(/*estimate=*/true))});
  for (const JoinTerm::Factor& factor : common.factors) AddFactor(factor);
  for (size_t place = 0; place < tables_.size(); ++place) {
    for (const JoinTerm::Key& key : tables_[place].common.keys) AddKey(place, key);
    for (const auto& [factor, column] : tables_[place].common.hashed) {
      Link& link = LinkOf(place, factor->factor);
      link.hashed = true;
      if (link.column == nullptr) AddColumn(place, *factor, column);
    }
  }
  for (size_t place = 0; place < tables_.size(); ++place) {
    Table& table = tables_[place];
    for (Link& link : table.links)
      link.asks_query = (link.column == nullptr || link.other == nullptr) &&
                        !ComparesConstant(context_, *link.factor) &&
                        link.factor->HasCorrelatedSubquery(context_);
    std::ranges::stable_partition(table.links, [](const Link& link) { return link.others.none(); });
    for (const JoinTerm& term : terms) table.terms.push_back(term.tables[place].own);
  }
}

void JoinCosts::AddFactor(const JoinTerm::Factor& factor) {
  Tables named;
  for (const size_t place : factor.tables) named.set(place);
  for (const size_t place : factor.tables) {
    Link& link = tables_[place].links.emplace_back(Link{factor.factor, named});
    link.others.reset(place);
    link.joins = factor.varies || link.others.any();
    tables_[place].neighbours |= link.others;
  }
}

JoinCosts::Link& JoinCosts::LinkOf(size_t place, const TnxSqlCondFactor* factor) {
  return *std::ranges::find(tables_[place].links, factor, &Link::factor);
}

void JoinCosts::AddKey(size_t own_place, const JoinTerm::Key& key) {
  if (key.IsLowBound() || key.IsHighBound()) LinkOf(own_place, key.factor).bound = &key;
  if (key.operation != SqlOperator::kEqual || key.matches_null) return;
  AddColumn(own_place, *key.source, key.column);
  Link& link = LinkOf(own_place, key.factor);
  link.indexed = &key;
  // For "v.pupil = p.id" in a subquery, its runs for all pupils together find a row of v once. On
  // average, a pupil has few of them, even if one has half.
  auto* value = key.source->varies ? dynamic_cast<TnxSqlSimpleExpression*>(key.argument) : nullptr;
  const TnxSqlFieldProxy* around = value != nullptr ? value->GetFieldProxy(context_) : nullptr;
  if (around != nullptr && IsUnique(*around)) link.most_share = 1 / kRunsOfSubquery;
}

void JoinCosts::AddColumn(size_t own_place, const JoinTerm::Factor& factor,
                          const TnxSqlFieldProxy* column) {
  LinkOf(own_place, factor.factor).column = column;
  for (const size_t place : factor.tables) {
    if (place == own_place) continue;
    Link& link = LinkOf(place, factor.factor);
    link.other = column;
    link.other_place = own_place;
  }
}

bool JoinCosts::Link::Serves(const TnxSqlIndexSegmentInfo& segment) const {
  return indexed != nullptr && column->Number() == segment.field &&
         (indexed->same_case || segment.ignore_case);
}

bool JoinCosts::HasOneRow(size_t place, const Tables& outer) const {
  const Table& table = tables_[place];
  const auto is_fixed = [&](const TnxSqlIndexSegmentInfo& segment) {
    return std::ranges::any_of(table.links, [&](const Link& link) {
      return link.Serves(segment) && (link.others & ~outer).none();
    });
  };
  return std::ranges::any_of(table.common.proxy->Indices(), [&](const IndexInfo& index) {
    return index.dups != TnxIndexDups::idAll && HoldsAllRows(index) &&
           std::ranges::all_of(index.segments, is_fixed);
  });
}

JoinCosts::Joined JoinCosts::Add(const Joined& outer, size_t place) {
  Table& table = tables_[place];
  Joined joined = outer;
  joined.tables.set(place);
  if (outer.chance == 0) return joined;  // nothing is read behind a table without a row
  if (outer.tables.none() && !repeated_) {
    joined.rows = std::max(PassingRows(table), 1.0);
    joined.chance = std::min(PassingRows(table), 1.0);
    joined.cost =
        CostOfReading(table) + joined.rows * (kCostOfPair + CostOfTesting(table, outer.tables));
    return joined;
  }
  const Partners& partners = PartnersIn(table, outer.tables);
  const double searches = outer.rows * (kCostOfSearch + kCostOfFoundRow * partners.searched);
  const bool few =
      care_ != Care::kAllSamples && partners.one_at_most && !IsFarCheaper(kCostOfSample, searches);
  const double passing = few ? RangeRows(table) : PassingRows(table);
  const double found = partners.measured.value_or(passing * partners.share);
  const double probes = outer.rows * (1 + kCostOfPair * passing * partners.hashed);
  // What a repeated query has read is kept for all its runs.
  const double keeping = (CostOfReading(table) + kCostOfKeptRow * passing) /
                         (repeated_ && partners.hashed < 1 ? kRunsOfSubquery : 1);
  joined.rows = outer.rows * found;
  // Estimates aren't good enough to tell that there is no row at all. But a trial may show that,
  // and a look at one row by its key does no harm.
  if (repeated_ || (!partners.measured && !partners.one_at_most))
    joined.rows = std::max(joined.rows, std::min(outer.rows, 1.0));
  joined.chance = std::min(outer.chance, joined.rows);
  joined.cost += outer.chance * (joined.rows * (kCostOfPair + CostOfTesting(table, outer.tables)) +
                                 (partners.kept ? std::min(searches, keeping + probes) : searches));
  return joined;
}

void JoinCosts::BeMoreCareful(Care care) {
  if (care_ == Care::kIndices) {
    for (Table& table : tables_) {
      table.partners.clear();
      if (!table.outermost_tried) table.passing.reset();
      for (Link& link : table.links) link.share = 0;
    }
  }
  care_ = care;
}

void JoinCosts::NotePartners(const Tables& outer, size_t place, double found, double passing) {
  Table& table = tables_[place];
  if (outer.none()) {
    table.passing = passing;
    table.outermost_tried = true;
    return;
  }
  Partners partners = PartnersIn(table, outer);
  partners.searched = found;
  partners.measured = passing;
  partners.hashed = std::clamp(passing / std::max(PassingRows(table), 1.0), partners.hashed, 1.0);
  auto links = LinksTo(table, outer);
  std::erase_if(table.tried, [&](const Trial& one) { return one.links == links; });
  table.tried.push_back({std::move(links), partners});
}

std::vector<const JoinCosts::Link*> JoinCosts::LinksTo(const Table& table, const Tables& outer) {
  std::vector<const Link*> links;
  for (const Link& link : table.links) {
    if (!link.joins || (link.others & ~outer).any()) continue;
    // For "c.town = t.id AND c.town = m.town", a row of t has the same partners as one of m.
    const Link* first = link.column == nullptr
                            ? &link
                            : &*std::ranges::find(table.links, link.column, &Link::column);
    if (std::ranges::count(links, first) == 0) links.push_back(first);
  }
  std::ranges::sort(links);
  return links;
}

double JoinCosts::CostOfTesting(const Table& table, const Tables& outer) const {
  return kCostOfSubquery *
         static_cast<double>(std::ranges::count_if(table.links, [&](const Link& link) {
           return link.asks_query && (link.others & ~outer).none();
         }));
}

bool JoinCosts::SearchesBeatHashing(size_t outer_place, std::optional<uint64_t> wanted) {
  Table& outer = tables_[outer_place];
  Table& inner = tables_[1 - outer_place];
  // Either way may end when it has the share of the combinations that is wanted. But a hash join
  // reads the whole smaller table before its first combination.
  const auto cost_of_hashing = [](double one, double other, double share) {
    const auto [smaller, larger] = std::minmax(one, other);
    return kCostOfHashJoin + kCostOfKeptRow * smaller + share * larger;
  };
  if (!IsFarCheaper(kCostOfSample, cost_of_hashing(outer.rows, inner.rows, 1))) return false;
  const double reading = CostOfReading(outer);
  const auto beats_hashing = [&, other = CostOfReading(inner)](double cost, double share) {
    return IsFarCheaper(share * cost, cost_of_hashing(reading, other, share));
  };
  // Reading the outer table may cost too much already. That is known without samples of the rows.
  if (!wanted && !beats_hashing(reading, 1)) return false;
  const double passing = PassingRows(outer);
  const double share =
      wanted ? std::min(static_cast<double>(*wanted) / std::max(passing, 1.0), 1.0) : 1;
  if (!beats_hashing(reading + passing * kCostOfSearch, share)) return false;
  const auto beats_with = [&](double partners) {
    return beats_hashing(reading + passing * (kCostOfSearch + kCostOfFoundRow * partners), share);
  };
  // From "c.id = 17 AND o.customer = c.id" follows "o.customer = 17". So an index tells how many
  // orders there are, without a sample.
  if (!inner.common.own.empty() && beats_with(RangeRows(inner))) return true;
  Tables only_outer;
  only_outer.set(outer_place);
  const double partners = PartnersIn(inner, only_outer).searched;
  return partners <= inner.rows && beats_with(partners);
}

const JoinCosts::Partners& JoinCosts::PartnersIn(Table& table, const Tables& outer) {
  if (!table.tried.empty()) {
    const auto tried = std::ranges::find(table.tried, LinksTo(table, outer), &Trial::links);
    if (tried != table.tried.end()) return tried->partners;
  }
  const Tables neighbours = outer & table.neighbours;
  const auto known = table.partners.find(neighbours);
  if (known != table.partners.end()) return known->second;
  return table.partners.emplace(neighbours, FindPartners(table, neighbours)).first->second;
}

JoinCosts::Partners JoinCosts::FindPartners(Table& table, const Tables& outer) {
  Partners partners;
  std::vector<Link*> equal;  // one for each column
  std::vector<const Link*> bounded;
  for (Link& link : table.links) {
    if ((link.others & ~outer).any()) continue;
    if (link.bound != nullptr) bounded.push_back(&link);
    const auto same = std::ranges::find(equal, link.column, &Link::column);
    if (link.column != nullptr && same != equal.end()) {
      // For "c.town = t.id AND c.town = m.town", the outer rows of t and m have the same town. So
      // only one of these equalities leaves out rows of c.
      if ((*same)->others.none() || ShareOf(table, link) <= ShareOf(table, **same)) continue;
      partners.share /= ShareOf(table, **same);
      *same = &link;
    } else if (link.column != nullptr) {
      equal.push_back(&link);
    }
    if (link.joins) partners.share *= ShareOf(table, link);
  }
  for (Link* link : equal) {
    if (link->joins && link->hashed) partners.hashed *= ShareOf(table, *link);
  }
  for (const IndexInfo& index : table.common.proxy->Indices())
    TryIndex(table, index, equal, bounded, partners);
  // The columns of a key depend on each other: most pairs of an item and a maker have no offer, but
  // those in an order do.
  if (partners.one_at_most)
    partners.share = std::max(partners.share, 1 / std::max(table.rows, 1.0));
  return partners;
}

void JoinCosts::TryIndex(Table& table, const IndexInfo& index, const std::vector<Link*>& equal,
                         const std::vector<const Link*>& bounded, Partners& partners) {
  // Nothing beats a unique key, so no sample is read for the other indices.
  if (partners.one_at_most || !HoldsAllRows(index)) return;
  double rows = table.rows;
  size_t depth = 0;
  bool joins = false;
  for (; depth < index.segments.size(); ++depth) {
    const auto link = std::ranges::find_if(
        equal, [&](const Link* one) { return one->Serves(index.segments[depth]); });
    if (link == equal.end()) break;
    rows *= ShareOf(table, **link);
    joins |= (*link)->joins;
  }
  // An index may know better than a sample how many rows the constants leave.
  if (depth > 0 && !joins) rows = std::max(rows, PassingRows(table));
  // Where other columns are equal, a hash finds the partners. Only a range with two ends may have
  // fewer.
  const bool hashed = depth == 0 && std::ranges::any_of(equal, [](const Link* link) {
                        return link->joins && link->hashed;
                      });
  if (depth < index.segments.size()) {
    double share = 1;
    bool low = false;
    bool high = false;
    for (const Link* link : bounded) {
      if (link->bound->column->Number() != index.segments[depth].field) continue;
      share *= kAssumedShare;
      if (!link->joins) continue;
      (link->bound->IsLowBound() ? low : high) = true;
      partners.kept = partners.kept && hashed;
    }
    if (depth == 0 && (hashed ? !low || !high : !low && !high)) return;
    rows *= low && high ? std::min(share, kAssumedShareBetween) : share;
  } else if (index.dups != TnxIndexDups::idAll) {
    rows = 1;
    partners.one_at_most = true;
  }
  partners.searched = std::min(partners.searched, rows);
}

double JoinCosts::CostOfReading(Table& table) {
  return std::min(table.rows, kCostOfSearch + kCostOfFoundRow * RangeRows(table));
}

double JoinCosts::RangeRows(Table& table) {
  if (!table.range)
    table.range = table.common.own.empty()
                      ? table.rows
                      : EstimateRange(run_, *table.common.proxy, table.common.own);
  return *table.range;
}

bool JoinCosts::IsNarrow(Table& table) {
  return RangeRows(table) < table.rows &&
         !IsFarCheaper(kCostOfSample, kCostOfFoundRow * RangeRows(table));
}

bool JoinCosts::MaySample(const Table& table) const {
  constexpr double kSmallTable = 200;
  return care_ != Care::kIndices || table.rows <= kSmallTable;
}

bool JoinCosts::RangeIsExact(Table& table) {
  const Factors& own = table.common.own;
  if (table.terms.size() > 1 || RangeRows(table) >= table.rows) return false;
  const auto relation = FindFilterRange(context_, no_log_, *table.common.proxy, own);
  return relation &&
         std::ranges::all_of(own, [&](const auto* factor) { return relation->Has(*factor); });
}

double JoinCosts::PassingRows(Table& table) {
  if (!table.passing) {
    table.passing = RangeRows(table);
    TnxSqlTableProxy& proxy = *table.common.proxy;
    if (MaySample(table) && std::ranges::none_of(table.terms, &Factors::empty) &&
        !IsNarrow(table) && !RangeIsExact(table))
      table.passing = std::min(
          *table.passing, table.rows * PassingShare(run_, proxy, samples_.Of(proxy), table.terms));
  }
  return *table.passing;
}

double JoinCosts::ShareOf(Table& table, Link& link) {
  if (link.share > 0) return link.share;
  if (link.column == nullptr && link.other == nullptr) return link.share = kAssumedShare;
  if (link.column == nullptr)
    return link.share = EqualShare(tables_[link.other_place], *link.other);
  // A row that refers to a unique key has one partner. Without a unique key, the side with more
  // different values is assumed to have every value of the other side.
  const bool unique = IsUnique(*link.column);
  const bool other_unique = link.other != nullptr && IsUnique(*link.other);
  double share = 1;
  if (unique || !other_unique) share = EqualShare(table, *link.column);
  if (link.other != nullptr && (other_unique || !unique))
    share = std::min(share, EqualShare(tables_[link.other_place], *link.other));
  return link.share = std::min(share, link.most_share);
}

double JoinCosts::EqualShare(Table& table, const TnxSqlFieldProxy& column) {
  if (table.rows <= 1) return 1;
  double share = 1 / table.rows;
  if (IsUnique(column)) return share;
  bool refers = false;
  // A column that refers to a unique key has no more different values than that key.
  for (const Link& link : table.links) {
    if (link.column != &column || link.other == nullptr || !IsUnique(*link.other)) continue;
    share = std::max(share, 1 / std::max(tables_[link.other_place].rows, 1.0));
    refers = true;
  }
  if (!MaySample(table)) return refers ? std::min(kSkew * share, 1.0) : kAssumedShare;
  return IsNarrow(table) ? share
                         : std::max(share, samples_.Of(*table.common.proxy).EqualShare(column));
}

}  // namespace nx
