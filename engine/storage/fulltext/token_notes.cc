/*
 * Gathers the tokens of many records in memory and gives them back sorted by word and then by
 * reference number. TokenNumbers maps each spelling to a number through a hash table over one
 * shared text. TokenNotes keeps these numbers in one list, and for each record the state before it
 * was added, so that the latest records can be dropped again. InOrder ranks the spellings,
 * distributes the tokens by rank and then puts each word's records in order.
 */
#include "engine/storage/fulltext/token_notes.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "engine/base/locale/character_category.h"
#include "engine/dictionary/fulltext/token_key_engine.h"
#include "engine/storage/fulltext/tokenizer.h"

namespace nx {
namespace {

uint32_t Hash(std::u16string_view token) {
  return static_cast<uint32_t>(std::hash<std::u16string_view>()(token));
}

}  // namespace

std::u16string_view TokenNumbers::Units(uint32_t number) const {
  const char16_t* const length = &text_[starts_[number]];
  return {length + 1, *length};
}

// Includes the unit that holds the length: a token of 3 units gives 8 bytes.
Bytes TokenNumbers::Token(uint32_t number) const {
  return std::as_bytes(std::span(&text_[starts_[number]], 1 + Units(number).size()));
}

// Counts four slots for a token, as many as there are right after growing: 32 tokens make 64 slots
// grow to 128.
size_t TokenNumbers::BytesFrom(uint32_t number) const {
  if (number == Count()) return 0;
  return (text_.size() - starts_[number]) * sizeof(char16_t) +
         (Count() - number) * (sizeof(size_t) + 4 * sizeof(Slot));
}

// Probes slot after slot and wraps around by the mask. It ends because at least half of the slots
// are free.
TokenNumbers::Slot& TokenNumbers::SlotOf(std::u16string_view token, uint32_t hash) {
  for (size_t at = hash;; ++at) {
    Slot& slot = slots_[at & (slots_.size() - 1)];
    if (slot.number == kFree || (slot.hash == hash && Units(slot.number) == token)) return slot;
  }
}

uint32_t TokenNumbers::NumberOf(std::u16string_view token) {
  // Comes before the search, since growing would invalidate the slot found. It also makes the
  // first 64 slots.
  if (2 * starts_.size() >= slots_.size()) Grow();
  const uint32_t hash = Hash(token);
  Slot& slot = SlotOf(token, hash);
  if (slot.number != kFree) return slot.number;
  const size_t start = text_.size();
  text_.push_back(static_cast<char16_t>(token.size()));
  text_.insert(text_.end(), token.begin(), token.end());
  starts_.push_back(start);
  slot = {hash, Count() - 1};
  return slot.number;
}

void TokenNumbers::Grow() {
  slots_ = LargeVector<Slot>(std::max<size_t>(2 * slots_.size(), 64));
  for (uint32_t number = 0; number < Count(); ++number) {
    const uint32_t hash = Hash(Units(number));
    SlotOf(Units(number), hash) = {hash, number};
  }
}

// Goes from the last token backwards. The slot is cleared before the text is cut, because finding
// it compares the text.
void TokenNumbers::CutAt(uint32_t number) {
  for (; Count() > number; starts_.pop_back()) {
    const std::u16string_view last = Units(Count() - 1);
    SlotOf(last, Hash(last)) = {};
    text_.resize(starts_.back());
  }
}

void TokenNotes::Add(const Tokens& tokens, const TokenKeyEngine& keys, RefNr ref,
                     uint32_t location) {
  // Noted before the tokens are added, so that CutAt can return to this state.
  records_.push_back({ref, location, spellings_.Count(), tokens_.size()});
  for (const Tokens::Token& token : tokens.list)
    tokens_.push_back(spellings_.NumberOf(Truncate(tokens.TextOf(token), keys.MaxTokenSize())));
}

// If record 0 has "a b" and record 1 has "b c", cutting at 1 forgets the spelling "c" but keeps
// "b", which record 0 still uses.
void TokenNotes::CutAt(size_t first) {
  if (first == records_.size()) return;
  spellings_.CutAt(records_[first].spellings_before);
  tokens_.resize(records_[first].first_token);
  records_.resize(first);
}

size_t TokenNotes::BytesFrom(size_t first) const {
  if (first == records_.size()) return 0;
  return spellings_.BytesFrom(records_[first].spellings_before) +
         (tokens_.size() - records_[first].first_token) * (sizeof(uint32_t) + sizeof(Entry)) +
         (records_.size() - first) * sizeof(Record);
}

// Gives each spelling of these tokens the rank of its word, and returns how many words there are.
// Costs nothing for the spellings that aren't among them.
uint32_t TokenNotes::RankSpellings(size_t first_token, const TokenKeyEngine& keys) {
  // Old ranks needn't be cleared. A leftover value counts only if the list of used spellings has
  // this very spelling at that place.
  ranks_.resize(spellings_.Count());
  LargeVector<uint32_t> used;  // for now, a rank is a place in here
  for (const uint32_t spelling : std::span(tokens_).subspan(first_token)) {
    uint32_t& place = ranks_[spelling];
    if (place < used.size() && used[place] == spelling) continue;
    place = static_cast<uint32_t>(used.size());
    used.push_back(spelling);
  }
  const auto before = [&](uint32_t a, uint32_t b) {
    return keys.CompareTokens(spellings_.Token(a).data(), spellings_.Token(b).data()) < 0;
  };
  std::ranges::stable_sort(used, before);  // which needs the fewest comparisons
  uint32_t words = 0;
  for (size_t i = 0; i < used.size(); ++i) {
    // A spelling that doesn't sort after its neighbour is the same word and shares its rank. If
    // case is ignored, Ant, ant, bee get 0, 0, 1, and 2 is returned.
    if (i == 0 || before(used[i - 1], used[i])) ++words;
    ranks_[used[i]] = words - 1;
  }
  return words;
}

// A counting sort: counts the tokens of each word, and then puts every token into its word's range.
void TokenNotes::InOrder(size_t first, const TokenKeyEngine& keys, Taker take) {
  if (first == records_.size()) return;
  const size_t first_token = records_[first].first_token;
  LargeVector<size_t> places(RankSpellings(first_token, keys));  // by word
  for (const uint32_t spelling : std::span(tokens_).subspan(first_token))
    ++places[ranks_[spelling]];
  // Turns counts into starts: 2, 3, 1 become 0, 2, 5. Filling the ranges moves them on to 2, 5, 6,
  // the ends that the last loop needs.
  std::exclusive_scan(places.begin(), places.end(), places.begin(), size_t{0});

  LargeVector<Entry> entries(tokens_.size() - first_token);
  // Records without tokens share their first token's place with the next record. With starts 0, 3,
  // 3, token 3 belongs to the last of the three.
  for (size_t record = first, token = first_token; token < tokens_.size(); ++token) {
    while (record + 1 < records_.size() && records_[record + 1].first_token == token) ++record;
    entries[places[ranks_[tokens_[token]]]++] = {tokens_[token], static_cast<uint32_t>(record)};
  }
  for (size_t start = 0; const size_t end : places)
    TakeWord({entries.data() + std::exchange(start, end), entries.data() + end}, take);
}

// Sorts only if necessary, since new records mostly come in the order of their numbers.
void TokenNotes::TakeWord(std::span<Entry> entries, Taker take) const {
  const auto ref = [this](const Entry& entry) { return records_[entry.record].ref; };
  // Must be stable, so that a record's tokens stay in their order and its first spelling is the
  // one given.
  if (!std::ranges::is_sorted(entries, {}, ref)) std::ranges::stable_sort(entries, {}, ref);
  // The start value 0 stands for no record, so reference numbers have to be above 0. For 7, 7, 9
  // the taker is called once for 7 and once for 9.
  for (RefNr last = 0; const Entry& entry : entries) {
    const Record& record = records_[entry.record];
    if (std::exchange(last, record.ref) != record.ref)
      take(spellings_.Token(entry.spelling), record.ref, record.location);
  }
}

}  // namespace nx
