#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "engine/sql/text/token_list.h"

namespace nx {

// Splits SQL that comes line by line into statements.
//
// At each ";" the grammar tells whether the text up to there is a whole statement, has only begun,
// or is mistyped. A mistyped statement ends there too, unless it has begun a block: then all up to
// the END of that block belongs to it.
//
// Variables last for one text only. So a DECLARE becomes one text with all that follows it, up to
// the last statement that names a variable. That is known at the end of the input.
class ScriptSplitter {
 public:
  struct Statement {
    std::string text;
    int line;    // on which it begins
    int column;  // and where in that line
    // Its first word. START also for "BEGIN;" and the like, with which other databases start a
    // transaction. For a DECLARE the last START, COMMIT or ROLLBACK in the text, if there is one.
    TokenCode word;
    int end_line;  // of a mistyped block, whose text stops at the mistake; else 0
  };

  // The statements that the line completes.
  std::vector<Statement> AddLine(std::string_view line);
  // What is left at the end of the input, unless that is only blanks and comments.
  std::vector<Statement> Finish();
  // Whether a statement has begun and has no ";" yet.
  [[nodiscard]] bool IsInStatement() const { return begun_; }
  // Whether that is known to be mistyped.
  [[nodiscard]] bool IsInMistyped() const { return mistyped_; }
  // Whether the last line has ended inside a text or a quoted name.
  [[nodiscard]] bool IsInQuotes() const { return open_ == "'" || open_ == "\""; }

 private:
  void StartAt(std::string_view line, size_t position);
  bool EndsStatement();
  void OpenBlocks(const TTokenList& tokens);
  void Cut(std::vector<Statement>& statements);
  [[nodiscard]] size_t EndOfVariables(size_t declare) const;

  int line_ = 0;
  // Up to where the line was measured, and the column there: a dump may be one line with 100,000
  // statements.
  size_t measured_ = 0;
  int column_ = 1;
  Statement statement_{};
  bool begun_ = false;
  std::string piece_;  // of the statement, since its last ";"
  std::string open_;   // what ends the open text or comment
  // The open blocks of the statement, the innermost last: for each a text that begins such a block.
  std::vector<std::string> blocks_;
  bool mistyped_ = false;
  std::vector<Statement> kept_;  // from the first DECLARE on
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
