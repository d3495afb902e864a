#include "engine/sql/host/script_splitter.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <optional>
#include <set>
#include <utility>

#include "engine/base/text.h"
#include "engine/host/result_printer.h"
#include "engine/interface/names.h"
#include "engine/sql/routine/dynamic_sql.h"
#include "engine/sql/text/parser.h"
#include "engine/sql/text/passwords.h"
#include "engine/sql/text/syntax_hints.h"
#include "engine/sql/text/tokenizer.h"

namespace nx {
namespace {

using Names = std::set<std::string, LessIgnoringAsciiCase>;

// The place of the first such token, or the number of tokens.
size_t Find(const TTokenList& tokens, TokenCode code) {
  size_t i = 0;
  while (i < tokens.Count() && tokens.GetTokenType(i) != code) ++i;
  return i;
}

// What begins a transaction elsewhere. Here it is an error.
bool IsForeignBegin(const TTokenList& tokens) {
  constexpr std::array<std::string_view, 9> kSecond = {";",        "TRANSACTION", "TRAN",
                                                       "WORK",     "IMMEDIATE",   "EXCLUSIVE",
                                                       "DEFERRED", "READ",        "ISOLATION"};
  return tokens.Count() > 1 && std::ranges::any_of(kSecond, [&](std::string_view word) {
           return EqualIgnoringAsciiCase(tokens.GetTokenText(1), word);
         });
}

bool CreatesRoutine(const TTokenList& tokens) {
  constexpr std::array kRoutines = {Token("PROCEDURE"), Token("FUNCTION"), Token("TRIGGER")};
  const size_t bracket = Find(tokens, Token("("));
  return std::ranges::any_of(kRoutines, [&](auto word) { return Find(tokens, word) < bracket; });
}

bool BeginsBlock(TokenCode word) {
  constexpr std::array kWords = {Token("BEGIN"), Token("IF"), Token("WHILE"), Token("REPEAT"),
                                 Token("TRY")};
  return std::ranges::count(kWords, word) > 0;
}

// Whether the last block begins well, behind what is mistyped: "SELECT 1 IF a THEN COMMIT;".
bool EndsInBlock(const TTokenList& tokens) {
  size_t i = tokens.Count();
  while (i > 0 && !BeginsBlock(tokens.GetTokenType(i - 1))) --i;
  if (i < 2 || tokens.GetTokenType(i - 2) == Token("END")) return false;
  TTokenList block(tokens.GetTokenRangeText(i - 1, tokens.Count() - 1));
  return Tokenize(block) && ProgressOf(block) == Progress::kBegun;
}

ScriptSplitter::Kind KindOf(const TTokenList& tokens, bool mistyped) {
  using enum ScriptSplitter::Kind;
  const auto begins = [&](auto... words) {
    return tokens.Count() > 0 && ((tokens.GetTokenType(0) == words) || ...);
  };
  if (begins(Token("START"))) return kStartsTransaction;
  if (begins(Token("COMMIT"), Token("ROLLBACK"))) return kEndsTransaction;
  if (begins(Token("DECLARE"))) return kDeclare;
  if (begins(Token("CREATE")) && CreatesRoutine(tokens)) return kRoutine;
  if (begins(Token("BEGIN")) && mistyped && IsForeignBegin(tokens)) return kStartsTransaction;
  if (tokens.Count() > 0 && BeginsBlock(tokens.GetTokenType(0))) return kBlock;
  if (mistyped && EndsInBlock(tokens)) return kBlock;
  if (begins(Token("SELECT"), Token("INSERT"), Token("UPDATE"), Token("DELETE"), Token("CREATE"),
             Token("ALTER"), Token("DROP"), Token("SET")))
    return kPlain;
  return Find(tokens, Token("END")) < tokens.Count() ? kRestOfBlock : kUnknown;
}

// Other databases put the body of a routine between "$$" and "$$", or between "$a$" and "$a$".
// Gives the first such mark; empty if there is none.
std::string_view ForeignQuote(std::string_view text) {
  for (std::string_view rest = text; !rest.empty();) {
    const char* const at = rest.data();
    if (TakePiece(rest) != "$" || (at != text.data() && IsInWord(at[-1]))) continue;
    const size_t size = rest.find('$');
    if (size != rest.npos && std::ranges::all_of(rest.substr(0, size), IsInWord))
      return {at, size + 2};
  }
  return {};
}

// The names of the variables that a DECLARE with these tokens defines.
Names DeclaredNames(const TTokenList& tokens) {
  Names names;
  for (size_t i = 1; i < tokens.Count(); i += 2) {
    names.emplace(tokens.GetTokenText(i));
    if (i + 1 == tokens.Count() || tokens.GetTokenType(i + 1) != Token(",")) break;
  }
  return names;
}

bool HasAny(const TTokenList& tokens, const Names& names) {
  for (size_t i = 0; i < tokens.Count(); ++i) {
    if (names.contains(tokens.GetTokenText(i))) return true;
  }
  return false;
}

// "line 12, pos 5", "line 12 pos 5" or "line 12: " in a message, where the position is 0.
struct Place {
  int line = 0;
  int pos = 0;
  std::string_view line_digits;
  std::string_view pos_digits;
};

// Whether the places in the message are those in a text that the statement runs.
bool IsAboutOtherText(std::string_view message) {
  return message.find(kInImmediateText) != message.npos;
}

// What the message says of a word that is probably wrong; empty if it names none.
std::string_view FindProblem(std::string_view message) {
  for (const std::string_view problem : {kBeginsNoStatement, kIsReservedWord}) {
    if (const size_t at = message.rfind(problem); at != message.npos)
      return message.substr(at, problem.size());
  }
  return {};
}

// The sentence with the place of such a word, or of a token that isn't closed. An earlier place is
// where reading the text has stopped.
std::string_view CauseIn(std::string_view message) {
  const std::string_view problem = FindProblem(message);
  if (problem.empty() && !message.starts_with("Invalid token")) return {};
  const std::string_view before(message.begin(), problem.empty() ? message.end() : problem.begin());
  return message.substr(problem.empty() ? before.find(". ") : before.rfind(". "));
}

// What to write behind the mark at the place of an error.
std::string_view ReasonFor(std::string_view message, const ScriptSplitter::Statement& statement,
                           bool at_end) {
  if (message.find("Syntax error at") == message.npos) return "";
  const bool is_start = AsciiUpper(statement.text[0]) == 'S';
  if (statement.kind == ScriptSplitter::Kind::kStartsTransaction && !is_start)
    return " a transaction begins with START TRANSACTION";
  const std::string_view problem = FindProblem(message);
  return !problem.empty() ? problem : at_end ? " can't end here" : " can't stand here";
}

// The first one in the message.
std::optional<Place> FindPlace(std::string_view message) {
  const auto take_number = [&](int& number) {
    const char* const end =
        std::from_chars(message.data(), message.data() + message.size(), number).ptr;
    const std::string_view digits(message.data(), end);
    message.remove_prefix(digits.size());
    return digits;
  };
  constexpr std::string_view kLine = " line ";
  for (size_t found; (found = message.find(kLine)) != message.npos;) {
    message.remove_prefix(found + kLine.size());
    Place place;
    place.line_digits = take_number(place.line);
    if (place.line <= 0) continue;
    const std::string_view before_pos = message.starts_with(", pos ") ? ", pos " : " pos ";
    if (message.starts_with(before_pos)) {
      message.remove_prefix(before_pos.size());
      place.pos_digits = take_number(place.pos);
      return place;
    }
    if (message.starts_with(": ")) return place;
  }
  return std::nullopt;
}

}  // namespace

std::vector<ScriptSplitter::Statement> ScriptSplitter::AddLine(std::string_view line) {
  constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
  if (++line_ == 1 && line.starts_with(kByteOrderMark)) line.remove_prefix(kByteOrderMark.size());
  measured_ = 0;
  column_ = 1;
  std::vector<Statement> statements;
  size_t start = 0;  // where the part of the line begins that isn't in the statement's text yet
  for (size_t i = 0; i < line.size();) {
    if (const size_t behind = BehindGap(line, i); behind != i) {
      i = behind;
      continue;
    }
    if (!std::exchange(begun_, true)) {
      StartAt(line, i);
      start = i;
    }
    const char c = line[i++];
    if (c == '\'' || c == '"') open_ = c;
    if (c != ';') continue;
    statement_.text += line.substr(start, i - start);
    start = i;
    if (IsWhole()) Cut(statements);
  }
  if (begun_) statement_.text.append(line.substr(start)).append("\n");
  return statements;
}

// Passes over a piece of the line in which no ";" counts: the rest of an open text or comment, a
// new comment, or a blank. Returns `at` if there is none.
size_t ScriptSplitter::BehindGap(std::string_view line, size_t at) {
  if (!open_.empty()) {
    const size_t end = line.find(open_, at);
    return end == line.npos ? line.size() : end + std::exchange(open_, {}).size();
  }
  const std::string_view two = line.substr(at, 2);
  if (two == "--" || two == "//") return std::min(line.find('\r', at), line.size());
  if (two == "/*") {
    open_ = kEndOfComment;
    if (!begun_) StartAt(line, at);
    return at + 2;
  }
  const char c = line[at];
  return c == ' ' || c == '\t' || c == '\r' || (c == ';' && !begun_) ? at + 1 : at;
}

void ScriptSplitter::StartAt(std::string_view line, size_t position) {
  column_ += static_cast<int>(Utf16Length(line.substr(measured_, position - measured_)));
  measured_ = position;
  statement_.line = line_;
  statement_.column = column_;
}

// Whether the ";" that was read last ends the statement.
//
// Inside a block, each statement is parsed by itself. Only if it is none, as "END IF;" is, the
// block around it is parsed again. So a long routine takes linear time.
bool ScriptSplitter::IsWhole() {
  for (;; parts_.pop_back()) {
    const bool in_block = parts_.size() > 1;
    TTokenList tokens(std::string_view(statement_.text).substr(parts_.back()));
    const Progress progress = Tokenize(tokens) ? ProgressOf(tokens) : Progress::kWrong;
    if (progress == Progress::kWrong && in_block) continue;
    if (progress != Progress::kBegun && !in_block)
      return Classify(tokens, progress == Progress::kWrong);
    if (progress == Progress::kComplete) parts_.pop_back();
    parts_.push_back(statement_.text.size());
    return false;
  }
}

// Notes what is known of a statement that is complete or mistyped. False if its ";" stands in what
// another database takes for a text.
bool ScriptSplitter::Classify(const TTokenList& tokens, bool mistyped) {
  const std::string_view quote = mistyped ? ForeignQuote(tokens.Text()) : "";
  if (!quote.empty() && tokens.Text().find(quote) == tokens.Text().rfind(quote)) {
    open_ = quote;
    return false;
  }
  statement_.kind = quote.empty() ? KindOf(tokens, mistyped) : Kind::kPlain;
  // The block behind "CREATE PROCEDURE p() DECLARE n INT;" was meant as the body.
  const bool lacks_body = statement_.kind == Kind::kRoutine &&
                          Find(tokens, Token("DECLARE")) < Find(tokens, Token("BEGIN"));
  statement_.may_go_on = lacks_body || (mistyped && statement_.kind != Kind::kPlain);
  return true;
}

void ScriptSplitter::Cut(std::vector<Statement>& statements) {
  const bool keep = !kept_.empty() || statement_.kind == Kind::kDeclare;
  (keep ? kept_ : statements).push_back(std::exchange(statement_, {}));
  begun_ = false;
  parts_ = {0};
}

std::vector<ScriptSplitter::Statement> ScriptSplitter::Finish() {
  std::vector<Statement> statements;
  // A comment without an end has swallowed what follows it. As a statement it is an error.
  if (open_ == kEndOfComment && !std::exchange(begun_, true)) statement_.text = "/*";
  if (begun_) {
    (void)IsWhole();
    Cut(statements);
  }
  for (size_t i = 0; i < kept_.size();) {
    const size_t end = kept_[i].kind == Kind::kDeclare ? EndOfVariables(i) : i + 1;
    Statement& text = statements.emplace_back(kept_[i]);
    int line = text.line;
    while (++i < end) {
      line += static_cast<int>(std::ranges::count(kept_[i - 1].text, '\n'));
      const bool same_line = line == kept_[i].line;
      text.text.append(static_cast<size_t>(kept_[i].line - line), '\n');
      text.text.append(same_line ? 1 : static_cast<size_t>(kept_[i].column - 1), ' ');
      text.text += kept_[i].text;
      text.may_go_on |= kept_[i].may_go_on;
      if (kept_[i].kind == Kind::kStartsTransaction || kept_[i].kind == Kind::kEndsTransaction)
        text.kind = kept_[i].kind;
      line = kept_[i].line;
    }
  }
  kept_.clear();
  return statements;
}

size_t ScriptSplitter::EndOfVariables(size_t declare) const {
  Names names;
  Names later_names;  // of a DECLARE that may come to stand in the same text
  size_t end = declare + 1;
  for (size_t i = declare; i < kept_.size(); ++i) {
    TTokenList tokens(kept_[i].text);
    (void)Tokenize(tokens);
    const bool uses_any = HasAny(tokens, names);
    if (kept_[i].kind == Kind::kDeclare) {
      Names declared = DeclaredNames(tokens);
      if (std::ranges::any_of(declared, [&](const auto& name) { return names.contains(name); }))
        break;  // another variable of the same name
      (i == declare ? names : later_names).merge(declared);
    }
    if (uses_any) {
      end = i + 1;
      names.merge(later_names);
    }
  }
  return end;
}

std::string MessageInScript(std::string_view message, const ScriptSplitter::Statement& statement) {
  if (IsAboutOtherText(message)) return std::string(message);
  std::string changed;
  const auto replace = [&](std::string_view digits, int number) {
    changed.append(message.data(), digits.data()).append(std::to_string(number));
    message = {digits.end(), message.end()};
  };
  while (const std::optional<Place> place = FindPlace(message)) {
    replace(place->line_digits, place->line + statement.line - 1);
    if (place->pos > 0)
      replace(place->pos_digits, place->pos + (place->line == 1 ? statement.column - 1 : 0));
  }
  return changed.append(message);
}

std::string ShowPlace(std::string_view message, const ScriptSplitter::Statement& statement,
                      size_t width) {
  if (IsAboutOtherText(message) || HidePasswords(statement.text) != statement.text) return {};
  std::optional<Place> place = FindPlace(message);
  if (!place || place->pos == 0) return {};
  place = FindPlace(CauseIn(message)).value_or(*place);
  const std::u16string whole = ToUtf16(statement.text);
  const std::u16string_view text = whole;
  size_t at = 0;
  for (int line = 1; line < place->line; ++line) at = text.find(u'\n', at) + 1;
  at = std::min(at + static_cast<size_t>(place->pos) - 1, text.size());
  constexpr std::u16string_view kBlanks = u" \t\r\n";
  const bool at_end = text.find_first_not_of(kBlanks, at) == text.npos;
  if (at_end) at = text.find_last_not_of(kBlanks) + 1;

  const auto visible = [](std::u16string_view part) { return ToUtf16(VisibleText(ToUtf8(part))); };
  const size_t begin = text.substr(0, at).rfind(u'\n') + 1;
  std::u16string before = visible(text.substr(begin, at - begin));
  if (before.size() > width / 2) before.replace(0, before.size() - width / 2 + 1, u"…");
  const std::u16string behind = visible(text.substr(at, text.find(u'\n', at) - at));
  return fmt::format("{}{}\n{}^{}", ToUtf8(before), ToUtf8(behind.substr(0, width - before.size())),
                     std::string(before.size(), ' '), ReasonFor(message, statement, at_end));
}

}  // namespace nx
