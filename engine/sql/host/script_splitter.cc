#include "engine/sql/host/script_splitter.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <iterator>
#include <regex>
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

bool IsBlankOrComment(std::string_view piece) {
  return Trim(piece).empty() || piece.starts_with("--") || piece.starts_with("//") ||
         piece.starts_with("/*");
}

// Other databases put the body of a routine between "$$" and "$$", or between "$a$" and "$a$".
// Gives such a mark if there is one, but not for a name like $SQL$VIEWS.
std::string_view QuoteMark(std::string_view line, size_t at) {
  if (line[at] != '$' || (at > 0 && IsInWord(line[at - 1]))) return "";
  const std::string_view rest = line.substr(at);
  const std::string_view word = {rest.begin(), std::ranges::find_if_not(rest, IsInWord)};
  if (word.starts_with("$$")) return word.substr(0, 2);
  return word.size() > 1 && word.ends_with('$') ? word : "";
}

// MySQL writes rows as "INSERT INTO `pupils` VALUES (1, 'O\'Neil');". Here no table can have such a
// name.
bool IsNameOfMySql(std::string_view line, size_t at) {
  if (line[at] != '`') return false;
  const std::string_view before = Trim(line.substr(0, at));
  const std::string_view word = before.substr(before.find_last_of(' ') + 1);
  return EqualIgnoringAsciiCase(word, "INTO") || EqualIgnoringAsciiCase(word, "UPDATE");
}

// Passes over the character behind each backslash.
size_t FindUnescaped(std::string_view text, std::string_view mark) {
  size_t at = 0;
  while (at < text.size() && !text.substr(at).starts_with(mark)) at += text[at] == '\\' ? 2 : 1;
  return at < text.size() ? at : text.npos;
}

// Keeps the places of the statement in the script, also for the messages about its errors.
void Append(const ScriptSplitter::Statement& statement, ScriptSplitter::Statement& text) {
  constexpr std::array kWords = {Token("START"), Token("COMMIT"), Token("ROLLBACK")};
  const auto lines = static_cast<size_t>(statement.line - text.last_line);
  const auto blanks = static_cast<size_t>(lines > 0 ? statement.column - 1 : 1);
  text.text.append(lines, '\n').append(blanks, ' ').append(statement.text);
  text.last_line = statement.last_line;
  if (std::ranges::count(kWords, statement.word) > 0) text.word = statement.word;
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
  std::vector<Statement> statements;
  if (in_rows_) {
    if (Trim(line) == "\\.") EndStatement(statements);
    return statements;
  }
  size_t taken = 0;  // of the line
  int column = 1;    // behind that
  const auto take = [&](size_t end) {
    const std::string_view next = line.substr(taken, end - taken);
    if (begun_ && statement_.text.size() < kLongestText) statement_.text += next;
    column += static_cast<int>(Utf16Length(next));
    taken = end;
  };
  const auto begin_body = [&](size_t at) {
    take(at);
    body_ = std::min(body_, statement_.text.size());
  };
  for (std::string_view rest = line; !rest.empty();) {
    if (!open_.empty()) {
      const size_t end = has_escapes_ ? FindUnescaped(rest, open_) : rest.find(open_);
      rest.remove_prefix(end == rest.npos ? rest.size() : end + std::exchange(open_, {}).size());
      continue;
    }
    const size_t at = line.size() - rest.size();
    const std::string_view piece = TakePiece(rest);
    const char c = piece[0];
    if (c == '\'' || c == '"') {
      if (has_escapes_) rest = line.substr(at + 1);
      if (has_escapes_ || std::ranges::count(piece, c) % 2 != 0) open_ = c;
    }
    if (piece.starts_with("/*") && piece.find("*/", 2) == piece.npos) open_ = "*/";
    bool ends = c == ';' && begun_;
    if (!begun_) {
      take(at);
      statement_.line = line_;
      statement_.column = column;
      begun_ = c != ';' && !IsBlankOrComment(piece);
      ends = c == '\\';  // "\connect school", a command of another program, ends with its line
      if (ends) rest = {};
    }
    if (const std::string_view mark = QuoteMark(line, at); !mark.empty()) {
      open_ = mark;
      rest.remove_prefix(mark.size() - 1);
      begin_body(at);
    }
    if (IsNameOfMySql(line, at)) {
      has_escapes_ = true;
      begin_body(at);
    }
    if (!ends) continue;
    take(line.size() - rest.size());
    EndPart(statements);
  }
  take(line.size());
  if (begun_) statement_.text += '\n';
  return statements;
}

// At a ";", which ends the statement too unless that has open blocks.
void ScriptSplitter::EndPart(std::vector<Statement>& statements) {
  ReadPart(std::string_view(statement_.text).substr(part_, body_ - part_), progress_);
  part_ = statement_.text.size();
  body_ = kLongestText;
  has_escapes_ = false;
  // The rows of a "COPY pupils (id, name) FROM stdin;" follow, up to a line "\.".
  in_rows_ = progress_.is_mistyped && statement_.text.starts_with("COPY ") &&
             statement_.text.ends_with(" FROM stdin;");
  if (progress_.open_blocks.empty() && !in_rows_) EndStatement(statements);
}

void ScriptSplitter::EndStatement(std::vector<Statement>& statements) {
  statement_.last_line = line_;
  statement_.word = progress_.word;
  // Behind a mistyped CREATE, a block or what is indented further may be the body of its routine:
  // "CREATE PROCEDURE p IS n INT; BEGIN DELETE FROM t; END;".
  const bool is_block = statement_.word == Token("BEGIN");
  const bool is_indented =
      statement_.line > mistyped_.last_line && statement_.column > mistyped_.column;
  statement_.is_body = mistyped_.line > 0 && (is_block || is_indented);
  const bool may_go_on = progress_.is_mistyped && statement_.word == Token("CREATE");
  if (!statement_.is_body) mistyped_ = may_go_on ? statement_ : Statement{};
  progress_ = {};
  part_ = 0;
  begun_ = false;
  in_rows_ = false;
  open_.clear();
  if (statement_.is_body || (kept_.empty() && statement_.word != Token("DECLARE")))
    statements.push_back(std::move(statement_));
  else
    Keep(std::move(statement_));
  statement_ = {};
}

// A statement that names a variable joins the text that declares it, with all between them.
void ScriptSplitter::Keep(Statement statement) {
  TTokenList tokens(statement.text);
  TokenizeAnything(tokens);
  size_t text = kept_.size();
  size_t declared = statement.word == Token("DECLARE") ? 1 : 0;  // in "DECLARE a, b INT" 1 and 3
  for (size_t i = 1; i + 1 < tokens.Count(); ++i) {
    const std::string name(tokens.GetTokenText(i));
    if (i == declared) {
      variables_[name] = kept_.size();
      if (tokens.GetTokenType(i + 1) == Token(",")) declared += 2;
    } else if (const auto known = variables_.find(name); known != variables_.end()) {
      text = std::min(text, known->second);
    }
  }
  for (auto& [name, where] : variables_) where = std::min(where, text);
  kept_.push_back(std::move(statement));
  for (size_t i = text + 1; i < kept_.size(); ++i) Append(kept_[i], kept_[text]);
  kept_.resize(text + 1);
}

std::vector<ScriptSplitter::Statement> ScriptSplitter::Finish() {
  std::vector<Statement> statements;
  // A comment without an end has swallowed what follows it. As a statement it is an error.
  if (open_ == "*/" && !std::exchange(begun_, true)) statement_.text = "/*";
  if (begun_) EndPart(statements);
  if (begun_) EndStatement(statements);
  std::ranges::move(kept_, std::back_inserter(statements));
  kept_.clear();
  variables_.clear();
  return statements;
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
  // The last sentence may tell the cause. Before it stands where reading the text has stopped.
  Place place;
  const bool has_cause =
      FindPlace(message.substr(std::min(message.rfind(". "), message.size())), place);
  if ((!has_cause && !FindPlace(message, place)) || !place[2].matched) return {};
  const std::u16string text = ToUtf16(statement);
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
  const std::string reason = has_cause                                      ? place.suffix().str()
                             : message.find("Syntax error") == message.npos ? ""
                             : at_end                                       ? " can't end here"
                                                                            : " can't stand here";
  return fmt::format("{}{}\n{}^{}", ToUtf8(before), ToUtf8(behind.substr(0, width - before.size())),
                     std::string(before.size(), ' '), reason);
}

}  // namespace nx
