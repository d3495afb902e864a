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
  TokenCode word{};  // the first; START for "BEGIN;" and the like, as other databases have them
  std::vector<TokenCode> open_blocks;  // their first words, that of the innermost block in front
  bool is_mistyped = false;
};

// Reads the next part, up to a ";". A word such as IF begins a block if the grammar comes as far
// from there as from the beginning of the part. Behind a mistake, a BEGIN does so too:
//
//   CREATE TRIGGER t ON pupils AFTER INSERT BEGIN DELETE FROM marks;
void ReadPart(std::string_view text, Progress& statement);

}  // namespace nx
