#include "engine/sql/text/syntax_hints.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <optional>

#include "engine/base/error.h"
#include "engine/base/text.h"
#include "engine/sql/text/passwords.h"
#include "engine/sql/text/tokenizer.h"

namespace nx {
namespace {

bool Has(const TokenSet& tokens, TokenCode code) { return tokens[static_cast<size_t>(code)]; }

// Where the text before the token begins, if it has more than one line. It may have lost its
// closing quote, and ends with the next one.
std::string LongText(TTokenRecord token) {
  if (token.index == 0) return {};
  const TTokenRecord before = token.list->GetTokenRecord(token.index - 1);
  const bool is_long =
      token.list->GetTokenType(before.index) == Token("<character_string_literal>") &&
      TokenText(before).find('\n') != std::string_view::npos;
  return is_long ? fmt::format(". The text before it begins{}", TokenPosText(before)) : "";
}

bool IsName(TokenCode code) { return code == Token("<identifier>") || code >= Token("#B"); }

bool BeginsStatement(const TTokenList& tokens, size_t index) {
  if (index == 0) return true;
  switch (tokens.GetTokenType(index - 1)) {
    case Token(";"):
    case Token("BEGIN"):
    case Token("ATOMIC"):
    case Token("THEN"):
    case Token("ELSE"):
    case Token("DO"):
    case Token("TRY"):
    case Token("REPEAT"):
      return true;
    case Token("+"):
    case Token("-"):
    case Token("<unsigned_integer_literal>"):  // the end of a switch: "#L+", "#T 500"
      return index > 1 && tokens.GetTokenText(index - 2).starts_with('#');
    default:
      return false;
  }
}

// Finds the first word of "SELCT name FROM pupils". The grammar takes it for a table, since
// "a JOIN b" is a statement, and finds nothing wrong before the FROM.
std::optional<size_t> FindWrongBeginning(const TTokenList& tokens, size_t error,
                                         const TokenSet& expected) {
  size_t first = error;
  while (first > 0 && IsName(tokens.GetTokenType(first - 1))) --first;
  if (first == error || !Has(expected, Token("JOIN")) || !BeginsStatement(tokens, first))
    return std::nullopt;
  // "USE 'a'" and "#L SELECT 1" begin well.
  const bool is_unknown = tokens.GetTokenType(first) == Token("<identifier>");
  const bool is_late_switch =
      tokens.GetTokenText(first).starts_with('#') && !Has(expected, Token("+"));
  return is_unknown || is_late_switch ? std::optional(first) : std::nullopt;
}

// Whether the grammar gets beyond the error if the word stands in quotes, as a name. In "SELECT
// day, hour FROM plan" it soon stops at a word of the same kind. That gets quotes too, but no third
// one does, so that a long text is read only a few times.
bool WouldDoAsName(const TTokenList& tokens, size_t word, size_t error, Reach* reach,
                   bool is_first = true) {
  const std::string_view written = tokens.GetTokenText(word);
  std::string text(tokens.Text());
  const auto start = static_cast<size_t>(written.data() - tokens.Text().data());
  text.insert(start + written.size(), 1, '"').insert(start, 1, '"');
  TTokenList quoted(text);
  if (!Tokenize(quoted)) return false;
  const size_t reached = reach(quoted);
  constexpr size_t kByChance = 2;  // "FROM a, ON b = 1" would have a table ON with the new name b
  if (reached == quoted.Count() || reached > error + kByChance) return true;
  const auto is_second = [&](size_t next) {
    return next > error && IsReservedWord(quoted.GetTokenText(next)) &&
           WouldDoAsName(quoted, next, error, reach, /*is_first=*/false);
  };
  return is_first && reached > error && (is_second(reached) || is_second(reached - 1));
}

// Finds the first "date" of "CREATE TABLE t (date DATE)", or that of "SELECT date FROM t", where
// the grammar misses the text of a date literal.
std::optional<size_t> FindReservedName(const TTokenList& tokens, size_t error,
                                       const TokenSet& expected, Reach* reach) {
  const TokenCode found = tokens.GetTokenType(error);
  const auto is_meant_as_name = [&](size_t word) {
    return IsReservedWord(tokens.GetTokenText(word)) && WouldDoAsName(tokens, word, error, reach);
  };
  if (Has(expected, Token("<quoted_name>"))) {
    if (!is_meant_as_name(error)) return std::nullopt;
    // "SELECT name, FROM pupils" has a comma too many, "SELECT TOP 3 DISTINCT name" another order,
    // and "SELECT YEAR(born)" means a function. Columns of CREATE TABLE may have such names.
    constexpr std::array kClauses = {Token("FROM"), Token("WHERE"), Token("ON"), Token("DISTINCT")};
    const bool begins_clause =
        std::ranges::count(kClauses, found) > 0 && !Has(expected, Token("CHECK"));
    const bool is_function =
        Has(expected, Token("CASE")) && tokens.GetTokenType(error + 1) == Token("(");
    return begins_clause || is_function ? std::nullopt : std::optional(error);
  }
  const bool misses_argument =
      Has(expected, Token("(")) || Has(expected, Token("<character_string_literal>"));
  const bool is_cut = misses_argument && expected.count() == 1 && found != Token("(");
  return is_cut && !IsName(found) && is_meant_as_name(error - 1) ? std::optional(error - 1)
                                                                 : std::nullopt;
}

// Whether the word before the error is another name for what stands before it, as LIMIT is in
// "SELECT * FROM pupils LIMIT 5".
bool StandsBehindNewName(const TTokenList& tokens, size_t error) {
  if (error < 2 || tokens.GetTokenType(error - 1) != Token("<identifier>")) return false;
  const TokenCode before = tokens.GetTokenType(error - 2);
  return before == Token("<identifier>") || before == Token("<quoted_name>") ||
         before == Token(")");
}

// What to write here for a word of other databases; empty if that isn't known.
std::string_view WrittenHere(std::string_view word) {
  constexpr std::string_view kCounter = "the type AUTOINC";
  constexpr std::pair<std::string_view, std::string_view> kWords[] = {
      {"AUTOINCREMENT", kCounter},    {"AUTO_INCREMENT", kCounter},
      {"SERIAL", kCounter},           {"SEQUENCE", kCounter},
      {"LIMIT", "SELECT TOP 10 ..."}, {"WITHOUT", "TIME or TIMESTAMP alone"}};
  const auto* const known = std::ranges::find_if(
      kWords, [&](const auto& entry) { return EqualIgnoringAsciiCase(entry.first, word); });
  return known != std::end(kWords) ? known->second : "";
}

// "BEGIN;", "BEGIN TRANSACTION;" or "BEGIN IMMEDIATE", as other databases have them.
bool BeginsTransactionElsewhere(const TTokenList& tokens, size_t error) {
  constexpr std::array kBehind = {Token(";"), Token("<eof>"), Token("IMMEDIATE")};
  const bool is_near = error == 1 || (error == 2 && IsName(tokens.GetTokenType(1)));
  return is_near && tokens.GetTokenType(0) == Token("BEGIN") &&
         std::ranges::count(kBehind, tokens.GetTokenType(error)) > 0;
}

// "ORDER BY COUNT(*)", "ORDER BY class, UPPER(name)" or "ORDER BY a + b".
bool OrdersByExpression(const TTokenList& tokens, size_t error) {
  constexpr std::array kItems = {Token(","), Token("."), Token("ASC"), Token("DESC"),
                                 Token("<quoted_name>")};
  const auto is_item = [&](TokenCode code) {
    return IsName(code) || std::ranges::count(kItems, code) > 0;
  };
  size_t first = error;
  while (first > 0 && is_item(tokens.GetTokenType(first - 1))) --first;
  if (first < 2 || tokens.GetTokenType(first - 1) != Token("BY") ||
      tokens.GetTokenType(first - 2) != Token("ORDER"))
    return false;
  constexpr std::array kSigns = {Token("("), Token("+"),  Token("-"),   Token("*"),
                                 Token("/"), Token("||"), Token("CASE")};
  const TokenCode found = tokens.GetTokenType(error);
  if (std::ranges::count(kSigns, found) > 0) return true;
  const bool begins_item = first == error || tokens.GetTokenType(error - 1) == Token(",");
  return begins_item && found != Token("<eof>") && tokens.GetTokenType(error + 1) == Token("(");
}

}  // namespace

std::string QuotedToken(TTokenRecord token) {
  constexpr int kMostCharacters = 100;
  const std::string_view text = TokenText(token);
  const std::string_view whole = token.list->Text();
  if (!text.empty() && PasswordMayFollow({whole.data(), text.data()}))
    return std::string(kHiddenPassword);
  int characters = 0;
  const auto end = std::ranges::find_if(text, [&](char c) {
    const bool begins_character = (c & 0xC0) != 0x80;
    return begins_character && ++characters > kMostCharacters;
  });
  return BreakMarks({text.begin(), end});
}

std::string ProbableCause(TTokenRecord found, const TokenSet& expected, Reach* reach) {
  const auto about = [&](size_t word, std::string_view problem) {
    const TTokenRecord token = found.list->GetTokenRecord(word);
    return fmt::format(". \"{}\"{}{}", QuotedToken(token), TokenPosText(token), problem);
  };
  if (const auto word = FindWrongBeginning(*found.list, found.index, expected))
    return about(*word, kBeginsNoStatement);
  if (const auto word = FindReservedName(*found.list, found.index, expected, reach))
    return about(*word, kIsReservedWord);
  if (OrdersByExpression(*found.list, found.index))
    return ". Name the expression in the SELECT, and order by that name";
  if (BeginsTransactionElsewhere(*found.list, found.index))
    return ". START TRANSACTION begins a transaction, which can't have CREATE, ALTER or DROP";
  const bool follows_name = StandsBehindNewName(*found.list, found.index);
  std::string_view instead = WrittenHere(TokenText(found));
  if (instead.empty() && follows_name)
    instead = WrittenHere(found.list->GetTokenText(found.index - 1));
  if (!instead.empty()) return fmt::format(". Write {} instead", instead);
  if (follows_name) {
    const TTokenRecord name = found.list->GetTokenRecord(found.index - 1);
    return fmt::format(". \"{}\" before it is taken for a name", QuotedToken(name));
  }
  return LongText(found);
}

}  // namespace nx
