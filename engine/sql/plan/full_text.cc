#include "engine/sql/plan/full_text.h"

#include <algorithm>

#include "engine/base/scope_exit.h"
#include "engine/sql/condition/contains_predicate.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

TnxSqlRefNrSet RowsInRange(TnxSqlTableProxy& table) {
  TnxSqlRefNrSet rows;
  table.IterateRefNrs([&](std::span<const RefNr> refs) {
    for (const RefNr ref : refs) rows.Add(ref);
  });
  return rows;
}

TnxSqlRefNrSet RowsWithWord(TnxSqlContext& context, TnxSqlTableProxy& table,
                            TnxSqlFullTextSearchFactor& factor) {
  const std::u16string word = factor.word->GetValue(context).ToText();
  const Variant low(word);
  const Variant high(factor.starts_with ? word + u'\uFFFF' : word);
  table.SetRange({{&low, 1}}, {{&high, 1}});
  const ScopeExit reset([&] { table.ResetRange(); });
  return RowsInRange(table);
}

TnxSqlRefNrSet RowsOfTerm(TnxSqlContext& context, TnxSqlTableProxy& table,
                          TnxSqlFullTextSearchTerm& term) {
  TnxSqlRefNrSet rows;
  for (size_t i = 0; i < term.factors.Count(); ++i) {
    TnxSqlFullTextSearchFactor& factor = term.factors[i];
    const TnxSqlRefNrSet found = RowsWithWord(context, table, factor);
    if (i == 0) rows.UnionWith(factor.negated ? RowsInRange(table) : found);
    if (i > 0 || factor.negated) rows.Filter(found, factor.negated);
  }
  return rows;
}

}  // namespace

void TnxSqlRefNrSet::Add(RefNr ref) {
  if (members_.insert(ref).second) refs_.push_back(ref);
}

void TnxSqlRefNrSet::UnionWith(const TnxSqlRefNrSet& other) {
  for (const RefNr ref : other.InOrder()) Add(ref);
}

void TnxSqlRefNrSet::Filter(const TnxSqlRefNrSet& other, bool remove_contained) {
  const auto goes = [&](RefNr ref) { return other.Contains(ref) == remove_contained; };
  std::erase_if(refs_, goes);
  std::erase_if(members_, goes);
}

std::vector<RefNr> TnxSqlRefNrSet::InOrder() const {
  std::vector<RefNr> ordered(refs_.rbegin(), refs_.rend());
  std::ranges::stable_sort(ordered, {}, [](RefNr ref) { return ref % 16381; });
  return ordered;
}

void IterateFullText(PlanRun& run, TnxSqlTableProxy& table, TnxSqlCPContains& predicate,
                     RowSink sink) {
  const std::string name = predicate.index_name.Text();
  table.SetIndex(name);
  if (table.ActiveIndex() == nullptr || !table.ActiveIndex()->HoldsTokens()) {
    throw EnxInternalSQLException(
        fmt::format("The index \"{}\" is not a full-text index. Only full-text "
                    "indices can be used in a CONTAINS clause",
                    name));
  }
  TnxSqlRefNrSet found;
  for (const auto& term : predicate.terms) found.UnionWith(RowsOfTerm(run.context, table, *term));

  table.SetIndex({});
  for (const RefNr ref : found.InOrder()) {
    CheckThreadTimeout();
    if (!table.ReadRecordByRefNr(ref)) continue;
    ++run.rows_read;
    const std::byte* const record = table.record;
    const RowBatch::Source source{&table, &record, &ref};
    if (!sink({{&source, 1}, 1}, FirstRows(1))) break;
  }
}

}  // namespace nx
