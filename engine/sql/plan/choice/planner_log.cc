#include "engine/sql/plan/choice/planner_log.h"

#include <array>
#include <string>

#include "engine/sql/condition/condition.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

void LogIndex(StatementLog& log, const TnxSqlTableProxy& table, size_t number,
              const IndexInfo& index) {
  constexpr std::array kDuplicates = {"Unique", "Unique (ignore nulls)", "Allow Dups"};
  log.Log("ix#:{} ({}), {}, {}, segments:{}", number, index.name,
          kDuplicates[static_cast<size_t>(index.dups)],
          index.has_filter ? "Filtered" : "Unfiltered", index.segments.size());
  const StatementLog::Indent indent(log);
  if (index.segments.empty()) log.Log("no segments");
  for (size_t i = 0; const TnxSqlIndexSegmentInfo& segment : index.segments) {
    log.Log("seg#:{}, {}, {}, {}, {}", i++, table.GetField(segment.field).GetName(),
            segment.ascending ? "ascending" : "descending",
            segment.ignore_case ? "case-insensitive" : "case-sensitive",
            NullBehaviourText(segment.null_behaviour));
  }
}

void LogSegments(StatementLog& log, const TnxSqlKeyRelation& relation) {
  const auto line = [&](std::string_view rank, const KeyFactor& key) {
    log.Log("{} relation:{} {} {}", rank, key.column->GetName(), OperatorText(key.operation),
            key.argument->GetSqlText());
  };
  for (const auto& [primary, secondary] : relation.segments) {
    line("Primary", primary);
    if (secondary) line("Secondary", *secondary);
  }
}

std::string ArgumentText(std::string_view rank, const KeyFactor& key) {
  return fmt::format(" {} argument expression:{} Operator:{}", rank, key.argument->GetSqlText(),
                     OperatorText(key.operation));
}

// Indents each table more than the one around it.
void LogLoops(StatementLog& log, std::span<const PlannedTable> path) {
  if (path.empty()) return;
  const StatementLog::Indent indent(log);
  const PlannedTable& outermost = path.back();
  log.Log("Table:{} (Estimated records: {})", TableDisplayName(*outermost.table),
          outermost.estimate.value_or(0));
  if (outermost.relation) {
    log.Log("Index name:{}", outermost.relation->index_name);
    LogSegments(log, *outermost.relation);
  } else {
    log.Log("no relation");
  }
  log.Log("");
  LogLoops(log, path.first(path.size() - 1));
}

}  // namespace

void LogIndices(StatementLog& log, std::span<TnxSqlTableProxy* const> tables,
                const AutomaticIndices& automatic) {
  if (!log.Verbose()) return;
  log.Log("Indices");
  log.Log("-------");
  for (const TnxSqlTableProxy* table : tables) {
    log.Log("Table: {}", TableDisplayName(*table));
    const std::vector<const IndexInfo*> indices = automatic.AllOf(*table);
    const StatementLog::Indent indent(log);
    log.Log("{}", indices.empty() ? "No indices" : "Indices:");
    for (size_t number = 0; number < indices.size(); ++number)
      LogIndex(log, *table, number, *indices[number]);
  }
  log.Log("=======");
}

void LogKeyFactor(StatementLog& log, const KeyFactor& key,
                  std::span<const IndexInfo* const> indices) {
  if (!log.Verbose()) return;
  log.Log("Relation found:{}", key.factor->GetSqlText());
  log.Log("Column:{}", key.column->GetName());
  log.Log("Is same case?:{:d}", key.same_case);
  log.Log("Operator:{}", OperatorText(key.operation));
  log.Log("Argument expression:{}", key.argument->GetSqlText());
  log.Log("Looking for indexes on that column");
  log.Log("{} found", indices.empty() ? "none" : std::to_string(indices.size()));
  for (size_t number = 0; const IndexInfo* index : indices) {
    log.Log("Index#{}: Dups?:{} Segments:{}", number++, static_cast<int>(index->dups),
            index->segments.size());
    std::string columns;
    for (const TnxSqlIndexSegmentInfo& segment : index->segments)
      columns += fmt::format("{} ", key.column->Table().GetField(segment.field).GetName());
    log.Log("({})", columns);
  }
}

void LogRelation(StatementLog& log, const TnxSqlKeyRelation& relation) {
  if (!log.Verbose()) return;
  log.Log("---------------");
  log.Log("Conditional factor:{}", relation.SourceFactor()->GetSqlText());
  log.Log("Index name:{}", relation.index_name);
  log.Log("Columns in the key:{}", relation.key.size());
  log.Log("Columns in the relation:{}", relation.segments.size());
  LogSegments(log, relation);
  log.Log("===============");
}

void LogOrderedList(StatementLog& log, std::string_view title, const AccessPath& path) {
  if (!log.Verbose()) return;
  log.Log("{} TRUE", title);
  const StatementLog::Indent indent(log);
  for (const PlannedTable& planned : path) {
    log.Log("{}", TableDisplayName(*planned.table));
    if (!planned.relation) {
      log.Log("No relation found");
      continue;
    }
    std::string segments;
    for (const auto& [primary, secondary] : planned.relation->segments) {
      segments += fmt::format(" Column name:{}{}{}", primary.column->GetName(),
                              ArgumentText("Primary", primary),
                              secondary ? ArgumentText("Secondary", *secondary) : "");
    }
    log.Log("Number of columns in relation: {}", planned.relation->segments.size());
    log.Log("({})", segments);
    log.Log("Index name:{}", planned.relation->index_name);
  }
}

void LogAccessPath(StatementLog& log, const AccessPath& path) {
  if (!log.Logging()) return;
  log.Log("");
  log.Log("Using access path:");
  log.Log("");
  LogLoops(log, path);
  log.Log("{:-<60}", "");
}

}  // namespace nx
