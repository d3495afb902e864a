/*
 * Makes up texts from an invented language, indexes them on both sides and then looks up single
 * words. The two Index functions build the table from nothing, so they can run once in each round,
 * and the last round leaves the tables that the searches use. The two Find functions must agree on
 * the number of entries before they are timed. The random numbers start from the default seed, so
 * a run with the same library works on the same texts.
 */
#include <cmath>
#include <random>
#include <stdexcept>
#include <vector>

#include "bench/bench.h"
#include "bench/peer.h"
#include "engine/dictionary/fulltext/token_key_engine.h"
#include "engine/server/cursor/table_cursor.h"
#include "engine/server/fulltext_testing.h"

// Short texts beside SQLite's FTS5, which is told to keep no positions either. Both sides lower the
// case of each word, order words by their bytes, and commit once, safe from a power cut.

namespace {

using namespace nx;
using namespace nx::peer;

constexpr size_t kVocabulary = 50'000;
constexpr size_t kWordsInText = 10;
constexpr size_t kSearches = 5000;

// The word of rank n comes about 1/n as often as the first one, and rare words are longer.
class Language {
 public:
  Language() {
    for (size_t rank = 1; rank <= kVocabulary; ++rank) {
      std::string& word = words_.emplace_back();
      // The limit is drawn anew before each letter. Rank 1 gets 2 to 4 letters; rank 50,000, whose
      // bit width is 16, gets 2 + 5 and up to two more, 7 to 9.
      while (word.size() < 2 + std::bit_width(rank) / 3 + random_() % 3)
        word += static_cast<char>('a' + random_() % 26);
    }
  }

  // Draws the logarithm of the rank evenly, so rank n has the chance ln((n + 1) / n) / ln(50,000):
  // about 6.4% for rank 1 and 0.9% for rank 10. first_rank must lie between 1 and kVocabulary, as
  // the rank less one is the index.
  const std::string& Word(double first_rank = 1) {
    std::uniform_real_distribution<double> logarithm(std::log(first_rank), std::log(kVocabulary));
    return words_[static_cast<size_t>(std::exp(logarithm(random_))) - 1];
  }
  // The capital, the comma before the sixth word and the full stop give both sides case to lower
  // and marks to split at. Ten words of at most 9 letters make no more than 101 characters, which
  // fits the field of 120.
  std::string Text() {
    std::string text = Word();
    text[0] = static_cast<char>(text[0] - 'a' + 'A');
    for (size_t i = 1; i < kWordsInText; ++i) text += (i == 5 ? ", " : " ") + Word();
    return text + '.';
  }

 private:
  std::mt19937 random_;
  std::vector<std::string> words_;
};

void Index(const TestTables& ours, const std::vector<std::string>& texts) {
  SearchableLayout layout(0, 0, {TnxFieldType::nxtNullString, 120});
  // The filter has to be in the layout before Build makes the table from it.
  layout.fulltext.TokenFilterHub().AddTokenFilter("Low", SpellingTokenFilterDescriptor::kLowercase);
  ours.Build("t", layout);
  const Owned<TnxAbstractCursor> cursor = ours.Open("t");
  std::vector<std::byte> record = cursor->RecordBufferAlloc();
  nxCheckErrorCode(ours.Database().TransactionStart(false, false));
  for (uint32_t id = 0; const std::string& text : texts) {
    cursor->acSetFieldValue(record.data(), 0, Variant(++id));
    cursor->acSetFieldValue(record.data(), 1, Variant(AnsiText(std::as_bytes(std::span(text)))));
    nxCheckErrorCode(cursor->RecordInsert(TnxLockType::nxltNoLock, record));
  }
  nxCheckErrorCode(ours.Database().TransactionCommit());
}

void Index(Peer& theirs, const std::vector<std::string>& texts) {
  theirs.Run(
      "DROP TABLE IF EXISTS t; CREATE VIRTUAL TABLE t USING fts5(text, detail = none); BEGIN");
  // The text is bound as bytes, and the cast makes text of them.
  Statement insert(theirs, "INSERT INTO t VALUES (CAST(? AS TEXT))");
  for (const std::string& text : texts) insert.Bind(1, std::as_bytes(std::span(text))).Run();
  theirs.Run("COMMIT");
}

// Both go through the entries of each word, and return how many there were.
int64_t Find(TnxServerTableCursor& cursor, const std::vector<std::string>& words) {
  // The cast is unchecked: the cursor must stand on the word index, as the one opened with "Words"
  // does.
  const auto& keys =
      static_cast<const TnxMainIndexTokenKeyEngine&>(cursor.IndexPath().IndexEngine()->KeyEngine());
  std::vector<std::byte> key(keys.KeyLength());
  int64_t found = 0;
  for (const std::string& word : words) {
    keys.InternalBuildKey(ToUtf16(word), 0, key.data());
    // Both ends are the same key and belong to the range, so it holds just the entries of this
    // word.
    nxCheckErrorCode(cursor.RangeSet({{key, true}}, {{key, true}}));
    const auto count = [&](RecordBatch& batch) { return (found += batch.Count()) > 0; };
    cursor.stcWalk(true, count, {.keys_only = true});
  }
  return found;
}

int64_t Find(Peer& theirs, const std::vector<std::string>& words) {
  // MATCH takes a query, not a plain word. The words are only small letters, and the operators of
  // FTS5 are written in capitals, so a word such as "or" is still sought as a word.
  Statement count(theirs, "SELECT count(*) FROM t WHERE t MATCH CAST(? AS TEXT)");
  int64_t found = 0;
  for (const std::string& word : words)
    count.Bind(1, std::as_bytes(std::span(word))).Run([&](sqlite3_stmt* row) {
      found += sqlite3_column_int64(row, 0);
    });
  return found;
}

}  // namespace

void fulltext_bench(Bench& bench) {
  if (!bench.Wants("fulltext.index") && !bench.Wants("fulltext.find")) return;
  Language language;
  std::vector<std::string> texts(bench.Large() ? 1'000'000 : 100'000);
  for (std::string& text : texts) text = language.Text();
  std::vector<std::string> words(kSearches);
  for (std::string& word : words) word = language.Word(100);  // nobody looks for the commonest

  const Folder folder;
  const TestTables ours(folder / "");
  // A negative cache_size counts KiB, so this is about 2 GB.
  Peer theirs(folder / "theirs", {"cache_size = -2000000", "synchronous = FULL"});
  const auto index_ours = [&] { Index(ours, texts); };
  const auto index_theirs = [&] { Index(theirs, texts); };
  bench.Compare("fulltext.index", static_cast<double>(texts.size()), index_ours, index_theirs, 3);
  if (!bench.Wants("fulltext.find")) return;
  // The comparison above did nothing if it was not wanted, so the tables are built here, once.
  if (!bench.Wants("fulltext.index")) {
    index_ours();
    index_theirs();
  }

  const Owned<TnxAbstractCursor> cursor = ours.Open("t", "Words");
  auto& inside = dynamic_cast<TnxServerTableCursor&>(*cursor);
  // SQLite counts texts, so the sums agree only if the engine has one entry for a word in a text,
  // even where the word comes twice.
  if (Find(inside, words) != Find(theirs, words))
    throw std::runtime_error("Other texts were found");
  bench.Compare(
      "fulltext.find", kSearches, [&] { Keep(Find(inside, words)); },
      [&] { Keep(Find(theirs, words)); });
}
