#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/sql/text/syntax_error.h"
#include "engine/sql/text/token_list.h"

namespace nx {

// A text that was recognised as a script: its tokens, and the way that it takes through the
// grammar.
//
// Owns the text. Never changes once it is made.
class TnxSQLParser {
 public:
  // Tokenizes and parses, in linear time. Throws EnxInternalSQLException when the text is no
  // script, or nests more than 350 productions deep: that is 40 brackets around an expression, or
  // 110 JOINs in a chain. The tree of nodes becomes about as deep, and whatever walks it must be
  // able to.
  TnxSQLParser(std::string text, SyntaxErrorForm form);

  [[nodiscard]] const TTokenList& Tokens() const { return tokens_; }

  // The choices made, in the order of the tokens, for whoever walks the grammar again to build
  // nodes.
  //
  //   A | B | C   0, 1 or 2, then what the alternative holds; nothing at all when every alternative
  //               is a single token, which tells by itself
  //   [ A ]       1 and what A holds, or 0
  //   { A }       1 and what A holds for each round, then 0
  [[nodiscard]] std::span<const uint8_t> Choices() const { return choices_; }

 private:
  const std::string text_;
  TTokenList tokens_{text_};
  std::vector<uint8_t> choices_;
};

// How far a statement is that comes in parts, and may be mistyped.
struct Progress {
  TokenCode word{};      // the first; START for "BEGIN;" and the like, as other databases have them
  int blocks = 0;        // that have begun and not ended: those with END alone
  int named_blocks = 0;  // and those with END IF, END REPEAT or END WHILE
  bool is_mistyped = false;

  [[nodiscard]] bool IsWhole() const { return blocks + named_blocks <= 0; }
};

// Reads the next part, up to a ";". A block begins where the grammar can read on, also behind a
// mistake, and ends with an END where the grammar can't:
//
//   CREATE TRIGGER t ON pupils AFTER INSERT BEGIN DELETE FROM marks;   mistyped, begins a block
void ReadPart(std::string_view text, Progress& statement);

}  // namespace nx
