#include "engine/sql/text/parser.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cassert>
#include <set>
#include <unordered_map>
#include <utility>

#include "engine/base/text.h"
#include "engine/sql/text/grammar.h"
#include "engine/sql/text/syntax_hints.h"
#include "engine/sql/text/tokenizer.h"

namespace nx {
namespace {

constexpr int kDeepest = 350;

struct NestedTooDeeply {
  size_t position;
};

// A result that took fewer productions is found again faster than it is remembered.
constexpr size_t kWorthRemembering = 64;

// Stands in a choice record for the choices of a remembered result, whose address follows.
constexpr uint8_t kRemembered = 0xFF;

// One walk through the grammar: ordered choice, and back to the last choice where a token doesn't
// fit. With kExplain it also notes the tokens that would have fitted.
//
// Several alternatives may try the same production at the same token. The result is always the
// same, so a costly one is remembered: otherwise each level of nesting could double the time.
template <bool kExplain>
class Walk {
 public:
  explicit Walk(const TTokenList& tokens, size_t start = 0) : tokens_(tokens), position_(start) {}

  bool Run(const Construct& whole = Script()) {
    if (!kExplain) choices_.reserve(5 * tokens_.Count());  // seldom too few
    return Match(whole);
  }

  std::vector<uint8_t> TakeChoices() { return std::move(choices_); }
  size_t Furthest() const { return furthest_; }
  const TokenSet& Expected() const { return expected_; }

 private:
  struct Key {
    const Construct* production;
    size_t position;
    bool operator==(const Key&) const = default;
  };
  struct KeyHash {
    size_t operator()(const Key& key) const {
      return std::hash<const void*>()(key.production) + key.position * 0x9E3779B97F4A7C15;
    }
  };
  struct Result {
    bool matched;
    size_t end;
    int height;  // productions below it, at the deepest place
    std::vector<uint8_t> choices;
  };

  // What a production made of a single token, having looked at that and at the next one only: the
  // same two tokens will always give the same, in later texts too. Most expressions are such, as in
  // VALUES (1, 'a').
  struct SingleToken {
    static constexpr size_t kMostChoices = 15;

    const Construct* production = nullptr;
    TokenCode first{};
    TokenCode next{};
    int height = 0;
    uint8_t count = 0;
    std::array<uint8_t, kMostChoices> choices;
  };
  using SingleTokens = std::array<SingleToken, 256>;

  static SingleTokens& SingleTokensOfThread() {
    thread_local SingleTokens known;
    return known;
  }

  // Whether the next token can begin the construct.
  bool Begins(const Construct& construct) {
    if (construct.starts[static_cast<size_t>(tokens_.GetTokenType(position_))]) return true;
    if constexpr (kExplain) {
      if (position_ > furthest_) expected_.reset();
      if (position_ >= furthest_) expected_ |= construct.expected;
      furthest_ = std::max(furthest_, position_);
    }
    return false;
  }

  // Tries a part that needn't match; when it doesn't, everything is as it was before. A walk
  // consists of little else, and takes a third longer where GCC doesn't inline it.
  [[gnu::always_inline]] bool Try(const Construct& part, uint8_t choice) {
    if (!Begins(part)) return false;
    const size_t position = position_;
    const size_t choices = choices_.size();
    choices_.push_back(choice);
    if (Match(part)) return true;
    position_ = position;
    choices_.resize(choices);
    return false;
  }

  // Whoever can do without the construct goes back when it doesn't match.
  bool Match(const Construct& construct) {
    switch (construct.kind) {
      case Construct::Kind::kToken:
        if (!Begins(construct)) return false;
        ++position_;
        seen_ = std::max(seen_, position_);
        return true;
      case Construct::Kind::kSequence:
        for (const Construct& part : construct.Parts()) {
          if (!Match(part)) return false;
        }
        return true;
      case Construct::Kind::kAlternatives:
        assert(construct.count <= kRemembered);
        for (uint8_t i = 0; i < construct.count; ++i) {
          if (Try(construct.parts[i], i)) return true;
        }
        return false;
      case Construct::Kind::kOption:
        if (!Try(construct.parts[0], 1)) choices_.push_back(0);
        return true;
      case Construct::Kind::kRepetition: {
        const size_t start = position_;
        while (Try(construct.parts[0], 1)) Reach(deepest_ + construct.nests);
        choices_.push_back(0);
        return !construct.required || position_ > start;
      }
      case Construct::Kind::kProduction:
        return MatchProduction(construct.parts[0]);
    }
    return false;
  }

  bool MatchProduction(const Construct& production) {
    const Key key = {&production, position_};
    if (position_ <= last_remembered_) {
      const auto known = results_.find(key);
      if (known != results_.end()) return Recall(known->second);
    }
    if (!kExplain && position_ != unknown_single_) {
      const SingleToken& single = SingleTokenFor(production, position_);
      if (single.production == &production) return Recall(single);
      unknown_single_ = position_;
    }

    const size_t first_choice = choices_.size();
    const size_t seen_outside = std::exchange(seen_, position_);
    const size_t effort = effort_++;
    const int deepest_outside = std::exchange(deepest_, 0);
    Reach(++depth_);
    const bool matched = Match(production);
    if (depth_ == 1) {
      Forget(first_choice);
    } else if (effort_ - effort >= kWorthRemembering) {
      Remember(key, matched, first_choice);
      effort_ = effort + 1;
    }
    if (matched && position_ == key.position + 1 && seen_ <= position_)
      Remember(SingleTokenFor(production, key.position), production, first_choice);
    seen_ = std::max(seen_, seen_outside);
    --depth_;
    deepest_ = std::max(deepest_, deepest_outside);
    return matched;
  }

  // The place for what the production makes of the token. It is there if that production stands in
  // it.
  SingleToken& SingleTokenFor(const Construct& production, size_t token) {
    const TokenCode first = tokens_.GetTokenType(token);
    const TokenCode next = tokens_.GetTokenType(std::min(token + 1, tokens_.Count() - 1));
    const size_t hash = reinterpret_cast<uintptr_t>(&production) / sizeof(Construct) +
                        static_cast<size_t>(first) * 31 + static_cast<size_t>(next) * 7;
    SingleToken& single = single_tokens_[hash % single_tokens_.size()];
    if (single.first != first || single.next != next) {
      single.production = nullptr;
      single.first = first;
      single.next = next;
    }
    return single;
  }

  void Remember(SingleToken& single, const Construct& production, size_t first_choice) {
    const std::span choices = std::span(choices_).subspan(first_choice);
    if (choices.size() > single.choices.size() ||
        std::ranges::find(choices, kRemembered) != choices.end())
      return;
    single.production = &production;
    single.height = deepest_ - depth_;
    single.count = static_cast<uint8_t>(choices.size());
    std::ranges::copy(choices, single.choices.begin());
  }

  bool Recall(const SingleToken& single) {
    ++effort_;
    Reach(depth_ + 1 + single.height);
    seen_ = std::max(seen_, ++position_);
    choices_.insert(choices_.end(), single.choices.begin(), single.choices.begin() + single.count);
    return true;
  }

  void Reach(int depth) {
    deepest_ = std::max(deepest_, depth);
    if (deepest_ > kDeepest) throw NestedTooDeeply{position_};
  }

  void Remember(const Key& key, bool matched, size_t first_choice) {
    Result& result = results_[key];
    result = {matched, position_, deepest_ - depth_, {}};
    last_remembered_ = std::max(last_remembered_, key.position);
    if (matched) {
      const auto choices = choices_.begin() + static_cast<ptrdiff_t>(first_choice);
      result.choices.assign(choices, choices_.end());
      choices_.erase(choices, choices_.end());
      ReferTo(&result);
    }
  }

  bool Recall(const Result& result) {
    ++effort_;
    seen_ = tokens_.Count();  // maybe
    if (!result.matched) return false;
    Reach(depth_ + 1 + result.height);
    position_ = result.end;
    ReferTo(&result);
    return true;
  }

  using Address = std::array<uint8_t, sizeof(const Result*)>;

  void ReferTo(const Result* result) {
    const auto address = std::bit_cast<Address>(result);
    choices_.push_back(kRemembered);
    choices_.insert(choices_.end(), address.begin(), address.end());
  }

  // A statement of the script is done, and no other way through it will be tried.
  void Forget(size_t first_choice) {
    if (results_.empty()) return;
    const auto choices = choices_.begin() + static_cast<ptrdiff_t>(first_choice);
    const std::vector<uint8_t> statement(choices, choices_.end());
    choices_.erase(choices, choices_.end());
    AppendChoices(statement);
    results_ = {};
    last_remembered_ = 0;
  }

  void AppendChoices(const std::vector<uint8_t>& choices) {
    for (auto from = choices.begin();;) {
      const auto reference = std::find(from, choices.end(), kRemembered);
      choices_.insert(choices_.end(), from, reference);
      if (reference == choices.end()) return;
      Address address;
      std::copy_n(reference + 1, address.size(), address.begin());
      AppendChoices(std::bit_cast<const Result*>(address)->choices);
      from = reference + 1 + address.size();
    }
  }

  const TTokenList& tokens_;
  size_t position_ = 0;
  std::vector<uint8_t> choices_;
  int depth_ = 0;      // of the production under way
  int deepest_ = 0;    // that it reached so far
  size_t effort_ = 0;  // productions that would have to be tried to get here again
  size_t seen_ = 0;    // the furthest token that was looked at
  SingleTokens& single_tokens_ = SingleTokensOfThread();
  size_t unknown_single_ = SIZE_MAX;  // where the outermost production wasn't found among them
  std::unordered_map<Key, Result, KeyHash> results_;
  size_t last_remembered_ = 0;

  size_t furthest_ = 0;
  TokenSet expected_;
};

// "'(', FROM or WHERE"
std::string GetExpectedText(const TokenSet& expected) {
  std::set<std::string, LessIgnoringAsciiCase> names;
  for (size_t code = 0; code < expected.size(); ++code) {
    const std::string_view name = SqlTokenNames[code];
    if (expected[code])
      names.insert(name.size() == 1 ? fmt::format("'{}'", name) : std::string(name));
  }
  const std::string last = *names.rbegin();
  names.erase(last);
  return names.empty() ? last : fmt::format("{} or {}", fmt::join(names, ", "), last);
}

// How far the grammar gets from a token on; the count of tokens if it gets to the end.
size_t FurthestToken(const TTokenList& tokens, size_t start, const Construct& whole) {
  try {
    Walk<true> walk(tokens, start);
    return walk.Run(whole) ? tokens.Count() : walk.Furthest();
  } catch (const NestedTooDeeply& nested) {
    return nested.position;
  }
}

[[noreturn]] void RaiseSyntaxError(TTokenRecord found, std::string expected, SyntaxErrorForm form,
                                   std::string_view cause = {}) {
  const bool is_long = form == SyntaxErrorForm::kWithFoundToken;
  if (is_long && expected.find("SUBSTRING") != std::string::npos)
    expected.insert(0, "<builtin_function>, <stored_function>, ");
  throw EnxInternalSQLException(fmt::format("Syntax error at line {} pos {}: {} expected{}{}",
                                            TokenStartLine(found), TokenStartPos(found), expected,
                                            is_long ? ": " + QuotedToken(found) : "", cause));
}

// "BEGIN;", "BEGIN TRANSACTION;" or "BEGIN IMMEDIATE TRANSACTION;", as other databases have them.
bool BeginsForeignTransaction(const TTokenList& tokens) {
  return tokens.GetTokenType(0) == Token("BEGIN") &&
         FurthestToken(tokens, 0, Production("foreign_transaction")) == tokens.Count();
}

}  // namespace

TnxSQLParser::TnxSQLParser(std::string text, SyntaxErrorForm form) : text_(std::move(text)) {
  if (!Tokenize(tokens_)) throw EnxInternalSQLException(InvalidTokenText(tokens_));
  try {
    Walk<false> walk(tokens_);
    if (walk.Run()) {
      choices_ = walk.TakeChoices();
      return;
    }
    Walk<true> explanation(tokens_);
    (void)explanation.Run();
    const TTokenRecord found = tokens_.GetTokenRecord(explanation.Furthest());
    const TokenSet& expected = explanation.Expected();
    RaiseSyntaxError(found, GetExpectedText(expected), form,
                     ProbableCause(found, expected, [](const TTokenList& tokens) {
                       return FurthestToken(tokens, 0, Script());
                     }));
  } catch (const NestedTooDeeply& nested) {
    RaiseSyntaxError(tokens_.GetTokenRecord(nested.position), "less nesting", form);
  }
}

void ReadPart(std::string_view text, Progress& statement) {
  static const TokenSet& block_words = Production("block").starts;
  TTokenList tokens(text);
  const bool is_sql = TokenizeAnything(tokens);
  const size_t end = tokens.Count() - 1;
  const auto is = [&](size_t i, TokenCode code) { return tokens.GetTokenType(i) == code; };
  const auto may_begin_block = [&](size_t i) {
    return block_words[static_cast<size_t>(tokens.GetTokenType(i))];
  };
  const bool is_first = statement.word == TokenCode{};
  if (is_first) statement.word = tokens.GetTokenType(0);
  if (is_first && BeginsForeignTransaction(tokens)) {
    statement.word = Token("START");
    return;
  }
  const size_t stop = FurthestToken(tokens, 0, is_first ? Script() : Production("next_part"));
  const bool ends_block = stop < end && is(stop, Token("END"));
  statement.is_mistyped |= !is_sql || (stop < end && !ends_block);

  std::vector<TokenCode>& blocks = statement.open_blocks;
  size_t mistake = stop;
  for (size_t i = 0; i < end; ++i) {
    if (!may_begin_block(i)) continue;
    const size_t reach = FurthestToken(tokens, i, Script());
    // Other databases write "IF a = 1 BEGIN b(); END;". That is one block.
    const bool is_block = reach >= end || (reach == mistake && !is(mistake, Token("BEGIN")));
    // The word is a name in "SELECT begin FROM t" and "CREATE TABEL t (id SERIAL, begin DATE)".
    const bool in_list = i > 0 && (is(i - 1, Token("(")) || is(i - 1, Token(",")));
    const bool is_body = is(i, Token("BEGIN")) && reach > i + 1 && !in_list;
    if (!is_block && !is_body) continue;
    blocks.insert(blocks.begin(), tokens.GetTokenType(i));
    mistake = reach;
  }
  if (!ends_block) return;
  // "END IF" ends an IF, and a bare END the innermost block.
  const auto ended = may_begin_block(stop + 1)
                         ? std::ranges::find(blocks, tokens.GetTokenType(stop + 1))
                         : blocks.begin();
  if (ended != blocks.end()) blocks.erase(ended);
}

}  // namespace nx
