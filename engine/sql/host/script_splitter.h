#pragma once

#include <cstddef>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/text.h"
#include "engine/sql/text/parser.h"

namespace nx {

// Splits SQL that comes line by line into statements.
//
// A ";" ends a statement, unless the grammar has come into a block, such as BEGIN … END. Then all
// up to the END belongs to it. The same holds for mistyped statements, which the engine refuses
// whole. What may still be the body of a mistyped routine is marked.
//
// Variables last for one text only. So a DECLARE becomes one text with all that follows it, up to
// the last statement that names a variable. That is known at the end of the input.
class ScriptSplitter {
 public:
  struct Statement {
    std::string text;
    int line;    // on which it begins
    int column;  // and where in that line
    int last_line;
    // As in Progress. For a DECLARE the last START, COMMIT or ROLLBACK in the text, if there is
    // one.
    TokenCode word;
    bool is_body;  // may belong to the mistyped CREATE before it, so it mustn't run
  };

  // The statements that the line completes.
  std::vector<Statement> AddLine(std::string_view line);
  // What is left at the end of the input, unless that is only blanks and comments.
  std::vector<Statement> Finish();
  // Whether a statement has begun and has no ";" yet.
  [[nodiscard]] bool IsInStatement() const { return begun_; }
  // Whether that is known to be mistyped.
  [[nodiscard]] bool IsInMistyped() const { return progress_.is_mistyped; }
  // Whether the last line has ended inside a text or a quoted name.
  [[nodiscard]] bool IsInQuotes() const { return open_ == "'" || open_ == "\""; }

 private:
  static constexpr size_t kLongestText = 0x7FFFFFFF;  // The engine refuses a longer one.

  void EndPart(std::vector<Statement>& statements);
  void EndStatement(std::vector<Statement>& statements);
  void Keep(Statement statement);

  int line_ = 0;
  bool begun_ = false;
  Statement statement_{};
  Progress progress_;
  size_t part_ = 0;              // where the text behind the last ";" begins
  size_t body_ = kLongestText;   // and where a foreign body in that does
  std::string open_;             // what ends the open text or comment
  bool has_escapes_ = false;     // whether texts have "\'" for an apostrophe, as those of MySQL do
  bool in_rows_ = false;         // those behind a COPY of PostgreSQL
  Statement mistyped_{};         // the last statement, if that is a mistyped CREATE
  std::vector<Statement> kept_;  // from the first DECLARE on
  std::map<std::string, size_t, LessIgnoringAsciiCase> variables_;  // and their texts in `kept_`
};

// The message of an error in the statement, with places in the script in place of those in the
// statement: "… at line 12, pos 5".
std::string MessageInScript(std::string_view message, const ScriptSplitter::Statement& statement);

// For a terminal with so many columns: the line of the statement to which the message of its error
// points, with a mark below the place.
//
//   SELECT id name born FROM pupils
//                  ^ can't stand here
//
// Empty if the message names no place in this text, or if the statement has a password.
std::string ShowPlace(std::string_view message, std::string_view statement, size_t width);

}  // namespace nx
