#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "engine/sql/text/token_code.h"

namespace nx {

// Splits SQL that comes line by line into statements. A ";" ends one unless it stands in a block,
// such as BEGIN … END or IF … END IF. Whether the SQL is right doesn't matter, so a block with a
// typing error stays whole.
//
// Variables last for one text only. So a DECLARE becomes one text with all that follows it, up to
// the last statement that names a variable. That is known at the end of the input.
class ScriptSplitter {
 public:
  // What a statement does with the explicit transaction. kDepends: it has a START TRANSACTION,
  // COMMIT or ROLLBACK inside a block, which may not run.
  enum class Transaction { kStays, kBegins, kEnds, kDepends };

  struct Statement {
    std::string text;
    int line;    // on which it begins
    int column;  // and where in that line
    Transaction transaction;
    // It has an END without a beginning. The block began in a statement before it, but with a
    // typing error.
    bool ends_unknown_block;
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
  [[nodiscard]] bool IsInQuotes() const { return open_ == '\'' || open_ == '"'; }

 private:
  size_t BehindGap(std::string_view line, size_t at);
  size_t BehindToken(std::string_view line, size_t at);
  void StartAt(std::string_view line, size_t position);
  void ReadWord(std::string_view word);
  bool StandsInList();
  void Cut(std::vector<Statement>& statements);
  [[nodiscard]] size_t EndOfVariables(size_t declare) const;

  int line_ = 0;
  // Up to where the line was measured, and the column there: a dump may be one line with 100,000
  // statements.
  size_t measured_ = 0;
  int column_ = 1;
  Statement statement_{};
  bool begun_ = false;
  char open_ = 0;          // the quote that ends the open text, or "*" in a comment
  int word_count_ = 0;     // of the statement that has begun
  bool is_plain_ = false;  // it has neither blocks nor START TRANSACTION, COMMIT or ROLLBACK
  // The words with which the open blocks began. THEN stands for an IF whose statements have begun.
  std::vector<TokenCode> blocks_;
  TokenCode last_word_{};        // none if something else followed it
  bool block_ended_ = false;     // by the last word; IF, WHILE or REPEAT may belong to it
  std::vector<Statement> kept_;  // from the first DECLARE on
};

// True if the text has a syntax error.
bool IsMistyped(std::string_view text);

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
