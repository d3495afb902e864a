#include "engine/sql/host/script_splitter.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <regex>
#include <set>
#include <utility>

#include "engine/base/text.h"
#include "engine/host/result_printer.h"
#include "engine/interface/names.h"
#include "engine/sql/routine/dynamic_sql.h"
#include "engine/sql/text/parser.h"
#include "engine/sql/text/passwords.h"
#include "engine/sql/text/tokenizer.h"

namespace nx {
namespace {

using Names = std::set<std::string, LessIgnoringAsciiCase>;

constexpr size_t kLongestText = size_t{1} << 31;  // The engine refuses a longer one.

constexpr std::array kTransactionWords = {Token("START"), Token("COMMIT"), Token("ROLLBACK")};

// How other databases begin a transaction: "BEGIN;", "BEGIN TRANSACTION;", "BEGIN IMMEDIATE;".
bool IsForeignStart(const TTokenList& tokens) {
  const auto has = [&](size_t i, auto... codes) {
    return i < tokens.Count() && ((tokens.GetTokenType(i) == codes) || ...);
  };
  return has(0, Token("BEGIN")) && (has(1, Token(";"), Token("TRANSACTION"), Token("WORK")) ||
                                    has(2, Token(";"), Token("TRANSACTION")));
}

bool IsBlankOrComment(std::string_view piece) {
  return Trim(piece).empty() || piece.starts_with("--") || piece.starts_with("//") ||
         piece.starts_with("/*");
}

// Other databases put the body of a routine between "$$" and "$$", or between "$a$" and "$a$".
// Gives such a mark if the text begins with one, but not for a name like $SQL$VIEWS.
std::string_view QuoteMark(std::string_view text) {
  const size_t size = text.starts_with('$') ? text.find('$', 1) + 1 : 0;
  const std::string_view mark = text.substr(0, size);
  const bool is_name =
      size < text.size() && IsInWord(text[size]) && std::ranges::any_of(mark, IsAsciiLetter);
  return !is_name && std::ranges::all_of(mark, IsInWord) ? mark : "";
}

bool NamesAny(const ScriptSplitter::Statement& statement, const Names& names) {
  TTokenList tokens(statement.text);
  (void)Tokenize(tokens);
  size_t i = 0;
  while (i < tokens.Count() && !names.contains(tokens.GetTokenText(i))) ++i;
  return i < tokens.Count();
}

// The names of the variables that the statement defines, if it is a DECLARE.
Names DeclaredNames(const ScriptSplitter::Statement& statement) {
  TTokenList tokens(statement.text);
  if (statement.word != Token("DECLARE") || !Tokenize(tokens)) return {};
  Names names;
  size_t i = 1;
  do names.emplace(tokens.GetTokenText(i));
  while (tokens.GetTokenType(i + 1) == Token(",") && (i += 2) + 1 < tokens.Count());
  return names;
}

using Place = std::match_results<std::string_view::const_iterator>;

// Finds the first "line 12, pos 5", "line 12 pos 5" or "line 12: " in a message. The numbers are
// the parts 1 and 2 of the place.
bool FindPlace(std::string_view message, Place& place) {
  static const std::regex pattern(R"( line ([1-9]\d{0,8})(?:,? pos ([1-9]\d{0,8})|: ))");
  return std::regex_search(message.begin(), message.end(), place, pattern);
}

}  // namespace

std::vector<ScriptSplitter::Statement> ScriptSplitter::AddLine(std::string_view line) {
  constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
  if (++line_ == 1 && line.starts_with(kByteOrderMark)) line.remove_prefix(kByteOrderMark.size());
  measured_ = 0;
  column_ = 1;
  std::vector<Statement> statements;
  const auto add = [&](std::string_view text) {
    piece_ += text;
    if (EndsStatement()) Cut(statements);
  };
  size_t start = 0;  // where the part of the line begins that isn't in `piece_` yet
  for (std::string_view rest = line; !rest.empty();) {
    if (!open_.empty()) {
      const size_t end = rest.find(open_);
      rest.remove_prefix(end == rest.npos ? rest.size() : end + std::exchange(open_, {}).size());
      continue;
    }
    const size_t at = line.size() - rest.size();
    const std::string_view piece = TakePiece(rest);
    const char c = piece[0];
    if ((c == '\'' || c == '"') && std::ranges::count(piece, c) % 2 != 0) open_ = c;
    if (piece.starts_with("/*") && piece.find("*/", 2) == piece.npos) open_ = "*/";
    if (!begun_) {
      StartAt(line, start = at);
      begun_ = c != ';' && !IsBlankOrComment(piece);
      if (c != '\\') continue;
      // A command of another program, such as "\connect school", ends with the line.
      start = line.size();
      add(std::string(line.substr(at)) + ";");
      break;
    }
    if (c != ';') continue;
    add(line.substr(std::exchange(start, at + 1), at + 1 - start));
  }
  if (begun_ && piece_.size() < kLongestText) piece_.append(line.substr(start)).append("\n");
  return statements;
}

void ScriptSplitter::StartAt(std::string_view line, size_t position) {
  column_ += static_cast<int>(Utf16Length(line.substr(measured_, position - measured_)));
  measured_ = position;
  statement_.line = line_;
  statement_.column = column_;
}

// Whether the statement ends with the piece that ends here.
//
// A whole statement inside a block changes nothing. Any other piece is read behind the beginning of
// the block that it belongs to: "END IF;" behind "IF a THEN b();". So a long routine takes linear
// time.
bool ScriptSplitter::EndsStatement() {
  const std::string piece = std::exchange(piece_, {});
  if (mistyped_) {
    statement_.end_line = line_;
    if (blocks_.empty()) return true;  // behind the closing "$$"
  } else {
    std::string_view rest = piece;
    if (statement_.text.empty()) statement_.word = FindWord(TakePiece(rest));
    if (statement_.text.size() < kLongestText) statement_.text += piece;
  }
  const Progress alone = ProgressOf(piece);
  if (alone == Progress::kBegun) blocks_.push_back(piece);
  if (alone != Progress::kWrong) return blocks_.empty();
  // A word that begins no statement, such as END or ELSE, may go on with a block.
  TTokenList tokens(piece);
  TokenizeAnything(tokens);
  const bool goes_on = tokens.Count() > 0 && ProgressOf(tokens.GetTokenText(0)) == Progress::kWrong;
  for (size_t i = goes_on ? blocks_.size() : 0; i-- > 0;) {
    std::string block = blocks_[i] + piece;
    Progress progress = ProgressOf(block);
    // The CATCH of a TRY may be missing, or be mistyped itself.
    if (progress == Progress::kWrong)
      progress = ProgressOf(block = blocks_[i] + "CATCH TRUE a();" + piece);
    if (progress == Progress::kWrong) continue;
    blocks_.resize(i);
    if (progress == Progress::kBegun) blocks_.push_back(block);
    return blocks_.empty();
  }
  mistyped_ = true;
  if (blocks_.empty() && IsForeignStart(tokens)) {
    statement_.word = Token("START");
  } else {
    OpenBlocks(tokens);
  }
  return blocks_.empty() && open_.empty();
}

// Notes the blocks that a mistyped text has begun, or a body in foreign quotes.
//
// A block begins with the first word of a line. BEGIN and TRY may stand further on, if a statement
// can follow: "CREATE PROCEDURE p( BEGIN SELEC 1;" has a block, but "SELECT begin FROM t;" hasn't.
void ScriptSplitter::OpenBlocks(const TTokenList& tokens) {
  constexpr std::pair<TokenCode, std::string_view> kBlocks[] = {{Token("BEGIN"), "BEGIN a();"},
                                                                {Token("TRY"), "TRY a();"},
                                                                {Token("IF"), "IF a THEN a();"},
                                                                {Token("WHILE"), "WHILE a DO a();"},
                                                                {Token("REPEAT"), "REPEAT a();"}};
  constexpr std::array kRoutines = {Token("PROCEDURE"), Token("FUNCTION"), Token("TRIGGER")};
  const size_t before_text = blocks_.size();
  bool in_routine = false;
  for (size_t i = 0; i + 1 < tokens.Count(); ++i) {
    const std::string_view rest(tokens.GetTokenText(i).begin(), tokens.Text().end());
    if (const std::string_view mark = QuoteMark(rest); !mark.empty()) {
      if (rest.find(mark, mark.size()) == rest.npos) open_ = mark;
      blocks_.resize(before_text);
      return;
    }
    const TokenCode word = tokens.GetTokenType(i);
    const TokenCode before = i > 0 ? tokens.GetTokenType(i - 1) : Token(";");
    if (before == Token("(") || before == Token(",")) continue;
    in_routine |=
        tokens.GetTokenType(0) == Token("CREATE") && std::ranges::count(kRoutines, word) > 0;
    const bool begins_line = i == 0 || tokens.GetTokenRangeText(i - 1, i).find('\n') != rest.npos;
    const bool begins_statement =
        ProgressOf(tokens.GetTokenRangeText(i, i + 1)) != Progress::kWrong;
    const auto* const block =
        std::ranges::find(kBlocks, word, [](const auto& known) { return known.first; });
    if (block != std::end(kBlocks)) {
      if (begins_line || (block < kBlocks + 2 && (in_routine || begins_statement)))
        blocks_.emplace_back(block->second);
      continue;
    }
    // The word that begins the block may be missing or mistyped: "F a = 1 THEN COMMIT;", "BEGN".
    if (blocks_.size() > before_text || !begins_statement || word == Token("RETURN") ||
        !IsReservedWord(tokens.GetTokenText(i)))
      continue;
    if (in_routine || (i == 1 && begins_line && before == Token("<identifier>")))
      blocks_.emplace_back(kBlocks[0].second);
    if (before == Token("THEN")) blocks_.emplace_back(kBlocks[2].second);
  }
}

void ScriptSplitter::Cut(std::vector<Statement>& statements) {
  const bool keep = !kept_.empty() || statement_.word == Token("DECLARE");
  (keep ? kept_ : statements).push_back(std::exchange(statement_, {}));
  begun_ = mistyped_ = false;
  blocks_.clear();
  open_.clear();
}

std::vector<ScriptSplitter::Statement> ScriptSplitter::Finish() {
  std::vector<Statement> statements;
  // A comment without an end has swallowed what follows it. As a statement it is an error.
  if (open_ == "*/" && !std::exchange(begun_, true)) piece_ = "/*";
  if (begun_) {
    (void)EndsStatement();
    Cut(statements);
  }
  for (size_t i = 0; i < kept_.size();) {
    const size_t end = kept_[i].word == Token("DECLARE") ? EndOfVariables(i) : i + 1;
    Statement& text = statements.emplace_back(kept_[i]);
    int line = text.line;
    while (++i < end) {
      line += static_cast<int>(std::ranges::count(kept_[i - 1].text, '\n'));
      const bool same_line = line == kept_[i].line;
      text.text.append(static_cast<size_t>(kept_[i].line - line), '\n');
      text.text.append(same_line ? 1 : static_cast<size_t>(kept_[i].column - 1), ' ');
      text.text += kept_[i].text;
      text.end_line = std::max(text.end_line, kept_[i].end_line);
      if (std::ranges::count(kTransactionWords, kept_[i].word) > 0) text.word = kept_[i].word;
      line = kept_[i].line;
    }
  }
  kept_.clear();
  return statements;
}

// The place behind the last statement that names a variable of the DECLARE, or one that is declared
// before that statement. Another variable of the same name begins a text of its own.
size_t ScriptSplitter::EndOfVariables(size_t declare) const {
  size_t end = declare + 1;
  for (size_t i = declare; i < end; ++i) {
    Names names = DeclaredNames(kept_[i]);
    for (size_t use = i + 1; use < kept_.size() && !names.empty(); ++use) {
      for (const std::string& again : DeclaredNames(kept_[use])) names.erase(again);
      if (NamesAny(kept_[use], names)) end = std::max(end, use + 1);
    }
  }
  return end;
}

std::string MessageInScript(std::string_view message, const ScriptSplitter::Statement& statement) {
  if (message.find(kInImmediateText) != message.npos) return std::string(message);
  std::string changed;
  for (Place place; FindPlace(message, place); message = {place[0].second, message.end()}) {
    const int line = std::stoi(place[1]);
    changed.append(message.begin(), place[1].first) += std::to_string(line + statement.line - 1);
    changed.append(place[1].second, place[2].matched ? place[2].first : place[0].second);
    if (place[2].matched)
      changed += std::to_string(std::stoi(place[2]) + (line == 1 ? statement.column - 1 : 0));
  }
  return changed.append(message);
}

std::string ShowPlace(std::string_view message, std::string_view statement, size_t width) {
  const bool is_elsewhere = message.find(kInImmediateText) != message.npos;
  if (is_elsewhere || HidePasswords(statement) != statement) return {};
  Place place;
  if (!FindPlace(message, place) || !place[2].matched) return {};
  // The last sentence may tell the cause. Before it stands where reading the text has stopped.
  Place cause;
  const bool has_cause =
      FindPlace(message.substr(std::min(message.rfind(". "), message.size())), cause);
  if (has_cause) place = cause;
  const std::u16string whole = ToUtf16(statement);
  const std::u16string_view text = whole;
  size_t at = 0;
  for (int line = std::stoi(place[1]); line > 1; --line) at = text.find(u'\n', at) + 1;
  at = std::min(at + std::stoul(place[2]) - 1, text.size());
  constexpr std::u16string_view kBlanks = u" \t\r\n";
  const bool at_end = text.find_first_not_of(kBlanks, at) == text.npos;
  if (at_end) at = text.find_last_not_of(kBlanks) + 1;

  const auto visible = [](std::u16string_view part) { return ToUtf16(VisibleText(ToUtf8(part))); };
  const size_t begin = text.substr(0, at).rfind(u'\n') + 1;
  std::u16string before = visible(text.substr(begin, at - begin));
  if (before.size() > width / 2) before.replace(0, before.size() - width / 2 + 1, u"…");
  const std::u16string behind = visible(text.substr(at, text.find(u'\n', at) - at));
  const std::string reason = has_cause                                      ? cause.suffix().str()
                             : message.find("Syntax error") == message.npos ? ""
                             : at_end                                       ? " can't end here"
                                                                            : " can't stand here";
  return fmt::format("{}{}\n{}^{}", ToUtf8(before), ToUtf8(behind.substr(0, width - before.size())),
                     std::string(before.size(), ' '), reason);
}

}  // namespace nx
