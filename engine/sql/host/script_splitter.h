#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "engine/sql/text/token_list.h"

namespace nx {

// Splits SQL that comes line by line into statements. A ";" ends one if the grammar takes the text
// up to there for a whole statement, or if nothing that follows can make it one.
//
// Variables last for one text only. So a DECLARE becomes one text with all that follows it, up to
// the last statement that names a variable. That is known at the end of the input.
class ScriptSplitter {
 public:
  enum class Kind {
    kPlain,  // neither a block nor a transaction, such as INSERT or CREATE TABLE
    kStartsTransaction,
    kEndsTransaction,
    kDeclare,
    kBlock,        // such as BEGIN or IF
    kRoutine,      // CREATE PROCEDURE, FUNCTION or TRIGGER
    kRestOfBlock,  // such as "END IF;", where the beginning of the block is mistyped
    kUnknown,      // such as "BEGN COMMIT;", which is a block, and "EXPLAIN a;", which isn't
  };

  struct Statement {
    std::string text;
    int line;    // on which it begins
    int column;  // and where in that line
    Kind kind;
    bool may_go_on;  // it is mistyped, and what follows may belong to its block
  };

  // The statements that the line completes.
  std::vector<Statement> AddLine(std::string_view line);
  // What is left at the end of the input, unless that is only blanks and comments.
  std::vector<Statement> Finish();
  // Whether there is something of which AddLine() and Finish() haven't given the statement yet.
  [[nodiscard]] bool HasRest() const { return begun_ || !kept_.empty(); }
  // Whether a statement has begun and has no ";" yet.
  [[nodiscard]] bool IsInStatement() const { return begun_; }
  // Whether the last line has ended inside a text or a quoted name.
  [[nodiscard]] bool IsInQuotes() const { return !open_.empty() && open_ != kEndOfComment; }

 private:
  static constexpr std::string_view kEndOfComment = "*/";

  size_t BehindGap(std::string_view line, size_t at);
  void StartAt(std::string_view line, size_t position);
  bool IsWhole();
  bool Classify(const TTokenList& tokens, bool mistyped);
  void Cut(std::vector<Statement>& statements);
  [[nodiscard]] size_t EndOfVariables(size_t declare) const;

  int line_ = 0;
  // Up to where the line was measured, and the column there: a dump may be one line with 100,000
  // statements.
  size_t measured_ = 0;
  int column_ = 1;
  Statement statement_{};
  bool begun_ = false;
  std::string open_;  // what ends the open text or comment
  // Where the open blocks begin in the text, from the outermost to the innermost, and the last
  // statement in them.
  std::vector<size_t> parts_ = {0};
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
std::string ShowPlace(std::string_view message, const ScriptSplitter::Statement& statement,
                      size_t width);

}  // namespace nx
