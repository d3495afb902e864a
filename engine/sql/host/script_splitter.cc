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

bool IsDigit(char c) { return c >= '0' && c <= '9'; }

bool IsDeclare(std::string_view statement) {
  constexpr std::string_view kWord = "DECLARE";
  return EqualIgnoringAsciiCase(statement.substr(0, kWord.size()), kWord) &&
         (statement.size() == kWord.size() || !IsInWord(statement[kWord.size()]));
}

// What begins a transaction elsewhere. Here it is an error, but not the beginning of a block.
bool IsForeignBegin(std::string_view statement) {
  constexpr std::array<std::string_view, 7> kForms = {
      "BEGIN;",           "BEGIN TRANSACTION;", "BEGIN WORK;",    "BEGIN TRAN;",
      "BEGIN IMMEDIATE;", "BEGIN EXCLUSIVE;",   "BEGIN DEFERRED;"};
  return std::ranges::any_of(
      kForms, [&](std::string_view form) { return EqualIgnoringAsciiCase(statement, form); });
}

// Whether the first or second word shows that the statement has no blocks and no transaction. In
// "CREATE TABLE lessons (start TIME, end TIME)", these words are names that lack their quotes.
bool TellsPlainStatement(int position, TokenCode word) {
  constexpr std::array kFirst = {Token("SELECT"), Token("INSERT"), Token("UPDATE"),
                                 Token("DELETE")};
  constexpr std::array kSecond = {Token("TABLE"), Token("INDEX"), Token("VIEW")};
  return position == 1 ? std::ranges::count(kFirst, word) > 0
                       : std::ranges::count(kSecond, word) > 0;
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
std::string_view ReasonFor(std::string_view message, std::string_view statement, bool at_end) {
  if (message.find("Syntax error at") == message.npos) return "";
  if (IsForeignBegin(statement)) return " a transaction begins with START TRANSACTION";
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
    if (const size_t token = BehindGap(line, i); token != i) {
      i = token;
      continue;
    }
    if (!std::exchange(begun_, true)) {
      StartAt(line, i);
      start = i;
    }
    const char c = line[i];
    i = BehindToken(line, i);
    if (c == ';' && statement_.text.empty() && IsForeignBegin(line.substr(start, i - start))) {
      blocks_.clear();
      statement_.transaction = Transaction::kBegins;
    }
    if (c == ';' && !StandsInList()) {
      statement_.text += line.substr(start, i - start);
      start = i;
      Cut(statements);
    }
  }
  if (begun_) statement_.text.append(line.substr(start)).append("\n");
  return statements;
}

// Passes over a piece of the line that has no meaning for the structure of the SQL: the rest of an
// open quote or comment, a new comment, or a blank. Returns `at` if there is none.
size_t ScriptSplitter::BehindGap(std::string_view line, size_t at) {
  if (open_ != 0) {
    const size_t end = line.find(open_ == '*' ? "*/" : std::string_view(&open_, 1), at);
    if (end == line.npos) return line.size();
    return end + (std::exchange(open_, 0) == '*' ? 2 : 1);
  }
  const std::string_view two = line.substr(at, 2);
  if (two == "--" || two == "//") return std::min(line.find('\r', at), line.size());
  if (two == "/*") {
    open_ = '*';
    if (!begun_) StartAt(line, at);
    return at + 2;
  }
  const char c = line[at];
  return c == ' ' || c == '\t' || c == '\r' || (c == ';' && !begun_) ? at + 1 : at;
}

size_t ScriptSplitter::BehindToken(std::string_view line, size_t at) {
  const char c = line[at];
  size_t end = at + 1;
  if (IsInWord(c) && !IsDigit(c)) {
    while (end < line.size() && IsInWord(line[end])) ++end;
    ReadWord(line.substr(at, end - at));
  } else {
    last_word_ = {};
    block_ended_ = false;
    if (c == '\'' || c == '"') open_ = c;
  }
  return end;
}

void ScriptSplitter::StartAt(std::string_view line, size_t position) {
  column_ += static_cast<int>(Utf16Length(line.substr(measured_, position - measured_)));
  measured_ = position;
  statement_.line = line_;
  statement_.column = column_;
}

void ScriptSplitter::ReadWord(std::string_view word) {
  const TokenCode before = std::exchange(last_word_, FindWord(word));
  const bool belongs_to_end = std::exchange(block_ended_, false);
  const bool is_switch = word.starts_with('#');
  if (!is_switch && ++word_count_ <= 2) is_plain_ |= TellsPlainStatement(word_count_, last_word_);
  const bool may_be_case =
      last_word_ == Token("CASE") || (last_word_ == Token("END") && !blocks_.empty());
  if (is_plain_ && !may_be_case) return;
  switch (last_word_) {
    case Token("IF"):
    case Token("WHILE"):
    case Token("REPEAT"):
      if (!belongs_to_end) blocks_.push_back(last_word_);
      break;
    case Token("CASE"):
      if (before != Token("IGNORE")) blocks_.push_back(last_word_);
      break;
    case Token("BEGIN"):
    case Token("TRY"):
      blocks_.push_back(last_word_);
      break;
    case Token("THEN"):
      if (!blocks_.empty() && blocks_.back() == Token("IF")) blocks_.back() = last_word_;
      break;
    case Token("END"):
      if (blocks_.empty()) {
        statement_.ends_unknown_block = block_ended_ = true;
      } else {
        block_ended_ = blocks_.back() != Token("CASE");
        blocks_.pop_back();
      }
      break;
    case Token("START"):
    case Token("COMMIT"):
    case Token("ROLLBACK"):
      statement_.transaction = !blocks_.empty()               ? Transaction::kDepends
                               : last_word_ == Token("START") ? Transaction::kBegins
                                                              : Transaction::kEnds;
      break;
    default:
      break;
  }
}

// Whether a ";" that comes now ends a statement inside a block. It can't stand in a CASE, nor in an
// IF before its THEN: one of these that is still open is "DROP TABLE IF EXISTS t" or has no end.
bool ScriptSplitter::StandsInList() {
  while (!blocks_.empty() && (blocks_.back() == Token("CASE") || blocks_.back() == Token("IF")))
    blocks_.pop_back();
  return !blocks_.empty();
}

void ScriptSplitter::Cut(std::vector<Statement>& statements) {
  const bool keep = !kept_.empty() || IsDeclare(statement_.text);
  (keep ? kept_ : statements).push_back(std::exchange(statement_, {}));
  blocks_.clear();
  begun_ = false;
  word_count_ = 0;
  is_plain_ = false;
}

std::vector<ScriptSplitter::Statement> ScriptSplitter::Finish() {
  std::vector<Statement> statements;
  // A comment without an end has swallowed what follows it. As a statement it is an error.
  if (open_ == '*' && !std::exchange(begun_, true)) statement_.text = "/*";
  if (begun_) Cut(statements);
  for (size_t i = 0; i < kept_.size();) {
    const size_t end = IsDeclare(kept_[i].text) ? EndOfVariables(i) : i + 1;
    Statement& text = statements.emplace_back(kept_[i]);
    int line = text.line;
    while (++i < end) {
      line += static_cast<int>(std::ranges::count(kept_[i - 1].text, '\n'));
      const bool same_line = line == kept_[i].line;
      text.text.append(static_cast<size_t>(kept_[i].line - line), '\n');
      text.text.append(same_line ? 1 : static_cast<size_t>(kept_[i].column - 1), ' ');
      text.text += kept_[i].text;
      if (kept_[i].transaction != Transaction::kStays) text.transaction = kept_[i].transaction;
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
    if (IsDeclare(kept_[i].text)) {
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

bool IsMistyped(std::string_view text) {
  try {
    const TnxSQLParser parser(std::string(text), SyntaxErrorForm::kShort);
    return false;
  } catch (const EnxInternalSQLException&) {
    return true;
  }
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

std::string ShowPlace(std::string_view message, std::string_view statement, size_t width) {
  if (IsAboutOtherText(message) || HidePasswords(statement) != statement) return {};
  std::optional<Place> place = FindPlace(message);
  if (!place || place->pos == 0) return {};
  place = FindPlace(CauseIn(message)).value_or(*place);
  const std::u16string whole = ToUtf16(statement);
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
