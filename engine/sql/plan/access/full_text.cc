#include "engine/sql/plan/access/full_text.h"

#include "engine/base/locale/collator.h"
#include "engine/base/scope_exit.h"
#include "engine/dictionary/fulltext/token_key_descriptor.h"
#include "engine/server/cursor/table_cursor.h"
#include "engine/sql/condition/contains_predicate.h"
#include "engine/sql/plan/access/ref_nr_set.h"
#include "engine/sql/plan/access/rows_found_first.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/key_interval.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/storage/fulltext/fulltext_table_engine.h"

namespace nx {
namespace {

// One factor of a CONTAINS with the value of its expression.
struct Word {
  std::u16string text;
  bool negated;
  bool starts_with;
};
using Term = std::vector<Word>;

// Evaluates the expressions before the index is read, since they may change the table.
std::vector<Term> Evaluate(TnxSqlContext& context, TnxSqlCPContains& predicate) {
  std::vector<Term> terms;
  for (const auto& term : predicate.terms) {
    Term& words = terms.emplace_back();
    for (const auto& factor : term->factors) {
      words.push_back(
          {factor->word->GetValue(context).ToText(), factor->negated, factor->starts_with});
    }
  }
  return terms;
}

void AddRowsInRange(TnxSqlTableProxy& table, TnxSqlRefNrSet& rows) {
  table.IterateRefNrs([&](std::span<const RefNr> refs) {
    for (const RefNr ref : refs) rows.Add(ref);
  });
}

// The tokens that stand for a word in the table's active index, or the beginnings of tokens.
std::vector<std::u16string> TokensFor(TnxSqlTableProxy& table, const Word& word) {
  const IndexInfo& index = *table.ActiveIndex();
  const TnxFulltextTableEngine* const fulltext = table.Cursor().Table().FulltextEngine();
  std::vector tokens =
      fulltext == nullptr ? std::vector{word.text} : fulltext->SpellingsOf(word.text, index.name);
  const auto& key = static_cast<const TokenKeyDescriptor&>(index.descriptor->KeyDescriptor());
  if (word.starts_with && key.Locale != 0) {
    for (std::u16string& longer : Collator::For(key.Locale, key.Flags).Completions(word.text))
      tokens.push_back(std::move(longer));
  }
  return tokens;
}

TnxSqlRefNrSet RowsWithWord(TnxSqlTableProxy& table, const Word& word) {
  const ScopeExit reset([&] { table.ResetRange(); });
  TnxSqlRefNrSet rows(table.Database().Cache());
  for (const std::u16string& token : TokensFor(table, word)) {
    table.SetRange(
        {}, {.low = Variant(token), .high = Variant(word.starts_with ? token + u'\uFFFF' : token)});
    AddRowsInRange(table, rows);
  }
  return rows;
}

TnxSqlRefNrSet RowsInRange(TnxSqlTableProxy& table) {
  TnxSqlRefNrSet rows(table.Database().Cache());
  AddRowsInRange(table, rows);
  return rows;
}

TnxSqlRefNrSet RowsOfTerm(TnxSqlTableProxy& table, const Term& term) {
  TnxSqlRefNrSet rows(table.Database().Cache());
  for (size_t i = 0; i < term.size(); ++i) {
    const TnxSqlRefNrSet found = RowsWithWord(table, term[i]);
    if (i == 0) term[i].negated ? rows.UnionWith(RowsInRange(table)) : rows.UnionWith(found);
    if (i > 0 || term[i].negated) rows.Filter(found, term[i].negated);
  }
  return rows;
}

// Checked right after the search: a row that is missing now shows that the index is damaged. A row
// that is missing later was deleted by the statement itself.
void CheckRowExists(TnxSqlTableProxy& table, RefNr ref, std::string_view index_name) {
  if (table.ReadRecordByRefNr(ref)) return;
  throw EnxBaseException(
      ErrorCode::kCorruptIndex,
      fmt::format("{} The full-text index \"{}\" has words of a record that does not exist. "
                  "Packing the table builds it anew.",
                  kStandardMessageMark, BreakMarks(index_name)));
}

}  // namespace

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
  const std::vector<Term> terms = Evaluate(run.context, predicate);
  // Reads all words and rows as of one moment.
  const TnxServerTableCursor::Reading reading(table.Cursor());
  TnxSqlRefNrSet found(table.Database().Cache());
  for (const Term& term : terms) found.UnionWith(RowsOfTerm(table, term));

  table.SetIndex({});
  found.ForEach([&](RefNr ref) {
    CheckRowExists(table, ref, name);
    return true;
  });
  RowsFoundFirst rows(run, table);
  found.ForEach([&](RefNr ref) {
    CheckThreadTimeout();
    return rows.HandOut(ref, [&](const RowBatch& batch) {
      ++run.rows_read;
      return sink(batch, FirstRows(1));
    });
  });
}

}  // namespace nx
