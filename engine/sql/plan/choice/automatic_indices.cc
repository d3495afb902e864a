#include "engine/sql/plan/choice/automatic_indices.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <ranges>

#include "engine/sql/condition/condition.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

bool CanCarryAutomaticIndex(TnxFieldType type) {
  using enum TnxFieldType;
  return (type >= nxtChar && type <= nxtAutoInc) || IsDateTimeFieldType(type) ||
         (type >= nxtShortString && type <= nxtGuid);
}

// The columns that are compared by "=" come before those with IN.
std::vector<const TnxSqlFieldProxy*> CandidateColumns(StatementLog& log, size_t place,
                                                      std::span<const JoinTerm> terms) {
  std::vector<const TnxSqlFieldProxy*> columns;
  for (const JoinTerm& term : terms) {
    for (const JoinTerm::Key& key : term.tables[place].keys) {
      if (log.Verbose()) {
        log.Log("Relation:");
        log.Log("Column name, operator, arg expression, same case");
        log.Log("{}, {}, {}, {:d}", key.column->GetName(), OperatorText(key.operation),
                key.argument->GetSqlText(), key.same_case);
      }
      if (!CanCarryAutomaticIndex(key.column->GetType()) || key.matches_null ||
          std::ranges::count(columns, key.column) > 0)
        continue;
      if (key.operation == SqlOperator::kEqual) columns.insert(columns.begin(), key.column);
      if (key.operation == SqlOperator::kIn) columns.push_back(key.column);
    }
  }
  return columns;
}

}  // namespace

bool AutomaticIndices::AddJoinIndexes(PlanRun& run, size_t place, std::span<const JoinTerm> terms) {
  CheckThreadTimeout();
  TnxSqlTableProxy& table = *terms.front().tables[place].proxy;
  run.log.LogVerbose("Table:{}", TableDisplayName(table));
  if (table.GetRecordCount(/*estimate=*/true) < 2) {
    run.log.LogVerbose("Table too small");
    return false;
  }
  const std::vector<const TnxSqlFieldProxy*> columns = CandidateColumns(run.log, place, terms);
  const size_t before = indices_.size();
  if (columns.size() >= 4) {
    for (size_t i = 0; i < std::min<size_t>(columns.size(), 6); ++i)
      AddJoinIndex(run.log, table, Columns(columns).subspan(i, 1));
  } else {
    for (const TnxSqlFieldProxy* first : columns) {
      for (const TnxSqlFieldProxy* second : columns) {
        if (first != second) AddJoinIndex(run.log, table, std::array{first, second});
      }
    }
  }
  return indices_.size() > before;
}

void AutomaticIndices::AddJoinIndex(StatementLog& log, const TnxSqlTableProxy& table,
                                    Columns columns) {
  const Ticks start = NowTicks();
  std::vector<int32_t> fields;
  std::vector<std::string_view> names;
  log.LogVerbose("Suggested key:");
  for (const TnxSqlFieldProxy* column : columns) {
    const StatementLog::Indent indent(log);
    log.LogVerbose("{}:{}", fields.size(), column->GetName());
    fields.push_back(column->Number());
    names.push_back(column->GetName());
  }
  log.LogVerbose(" Adding index to table {} ({})", TableDisplayName(table), fmt::join(names, ", "));
  if (IsWorthTemporaryIndex(table, fields)) {
    Index& index = indices_.emplace_back(Index{&table, UniqueAutoIndexName(table), {}});
    index.info = DescribeAutomaticIndex(index.name, columns);
  } else {
    log.LogVerbose(" rejected as redundant or sub-optimal");
  }
  log.LogVerbose(" elapsed:{}", NowTicks() - start);
}

std::string AutomaticIndices::UniqueAutoIndexName(const TnxSqlTableProxy& table) const {
  const std::vector<const IndexInfo*> indices = AllOf(table);
  for (int number = 1;; ++number) {
    std::string name = fmt::format("$AUTO_JOIN_INDEX#{}", number);
    const auto has_it = [&](const IndexInfo* index) {
      return EqualIgnoringAsciiCase(index->name, name);
    };
    if (std::ranges::none_of(indices, has_it)) return name;
  }
}

std::vector<const IndexInfo*> AutomaticIndices::AllOf(const TnxSqlTableProxy& table) const {
  std::vector<const IndexInfo*> all;
  for (const IndexInfo& index : table.Indices()) all.push_back(&index);
  for (const Index& index : indices_) {
    if (index.table == &table) all.push_back(&index.info);
  }
  return all;
}

std::vector<const IndexInfo*> AutomaticIndices::Serving(const KeyFactor& key) const {
  const IndexWanted wanted{.ignore_case = !key.same_case,
                           .nulls = key.matches_null,
                           .no_locale_text = key.operation != SqlOperator::kEqual};
  std::vector<const IndexInfo*> found = GetIndexNamesForColumn(*key.column, wanted);
  for (const Index& index : indices_ | std::views::reverse) {
    const TnxSqlIndexSegmentInfo& first = index.info.segments.front();
    if (index.table == &key.column->Table() && first.field == key.column->Number() &&
        !wanted.ignore_case && !(wanted.no_locale_text && first.IsCaseSensitiveLocaleText()))
      found.insert(found.begin(), &index.info);
  }
  return found;
}

TnxSqlKeyRelation AutomaticRelation(const KeyFactor& key) {
  // Loops of other terms may search the same table by other columns, so the name has the column's
  // number.
  const std::string name = fmt::format("$AUTO_JOIN_COLUMN#{}", key.column->Number());
  TnxSqlKeyRelation relation(DescribeAutomaticIndex(name, {&key.column, 1}));
  relation.segments.push_back({key});
  return relation;
}

}  // namespace nx
