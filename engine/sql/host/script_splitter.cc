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
  const size_t end = line.find('$', at + 1) + 1;
  const std::string_view mark = line.substr(at, end > 0 ? end - at : 0);
  const bool is_name =
      end < line.size() && IsInWord(line[end]) && std::ranges::any_of(mark, IsAsciiLetter);
  return !is_name && std::ranges::all_of(mark, IsInWord) ? mark : "";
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
  measured_ = 0;
  column_ = 1;
  std::vector<Statement> statements;
  size_t start = 0;  // where the rest of the line begins that isn't in `part_` yet
  const auto take = [&](size_t end) {
    part_ += line.substr(start, end - start);
    start = end;
  };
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
      take(line.size());
      part_ += ';';
      EndPart(statements);
      return statements;
    }
    if (const std::string_view mark = QuoteMark(line, at); !mark.empty()) {
      open_ = mark;
      rest.remove_prefix(mark.size() - 1);
      take(at);
      body_ = std::min(body_, part_.size());
    }
    if (c != ';') continue;
    take(at + 1);
    EndPart(statements);
  }
  if (begun_ && part_.size() < kLongestText) {
    take(line.size());
    part_ += '\n';
  }
  return statements;
}

void ScriptSplitter::StartAt(std::string_view line, size_t position) {
  column_ += static_cast<int>(Utf16Length(line.substr(measured_, position - measured_)));
  measured_ = position;
  statement_.line = line_;
  statement_.column = column_;
}

// At a ";", which ends the statement too unless that has open blocks.
void ScriptSplitter::EndPart(std::vector<Statement>& statements, bool is_last) {
  ReadPart(std::string_view(part_).substr(0, body_), progress_);
  if (statement_.text.size() < kLongestText) statement_.text += part_;
  part_.clear();
  body_ = kLongestText;
  if (!progress_.IsWhole() && !is_last) return;
  statement_.last_line = line_;
  statement_.word = std::exchange(progress_, {}).word;
  begun_ = false;
  open_.clear();
  if (kept_.empty() && statement_.word != Token("DECLARE"))
    statements.push_back(std::exchange(statement_, {}));
  else
    Keep(std::exchange(statement_, {}));
}

// A statement that names a variable joins the text that declares it, with all between them.
void ScriptSplitter::Keep(Statement statement) {
  TTokenList tokens(statement.text);
  TokenizeAnything(tokens);
  size_t text = kept_.size();
  std::vector<std::string> declared;
  size_t next = statement.word == Token("DECLARE") ? 1 : 0;  // in "DECLARE a, b INT" 1 and 3
  for (size_t i = 1; i + 1 < tokens.Count(); ++i) {
    const std::string name(tokens.GetTokenText(i));
    if (i == next) {
      declared.push_back(name);
      if (tokens.GetTokenType(i + 1) == Token(",")) next += 2;
    } else if (const auto known = variables_.find(name); known != variables_.end()) {
      text = std::min(text, known->second);
    }
  }
  for (const std::string& name : declared) variables_[name] = text;
  for (auto& [name, where] : variables_) where = std::min(where, text);
  kept_.push_back(std::move(statement));
  for (size_t i = text + 1; i < kept_.size(); ++i) Append(kept_[i], kept_[text]);
  kept_.resize(text + 1);
}

std::vector<ScriptSplitter::Statement> ScriptSplitter::Finish() {
  std::vector<Statement> statements;
  // A comment without an end has swallowed what follows it. As a statement it is an error.
  if (open_ == "*/" && !std::exchange(begun_, true)) part_ = "/*";
  if (begun_) EndPart(statements, /*is_last=*/true);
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
