#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "engine/sql/text/grammar.h"
#include "engine/sql/text/token_list.h"

namespace nx {

// Recognises the script in a token list. Tells which way through the grammar it took or, where no
// way led on, what was expected.
class TnxSQLParser {
 public:
  // The list was tokenized without an error and outlives the parser.
  explicit TnxSQLParser(const TTokenList& tokens) : tokens_(tokens) {}

  // False when the tokens don't make up a script, or nest more than 350 productions deep: that is
  // 40 brackets around an expression, or 110 JOINs in a chain. The tree of nodes becomes about as
  // deep, and whatever walks it must be able to. Takes linear time.
  [[nodiscard]] bool Parse();

  // After success: the choices made, in the order of the tokens, for whoever walks the grammar
  // again to build nodes.
  //
  //   A | B | C   0, 1 or 2, then what the alternative holds; nothing at all when every alternative
  //               is a single token, which tells by itself
  //   [ A ]       1 and what A holds, or 0
  //   { A }       1 and what A holds for each round, then 0
  [[nodiscard]] std::span<const uint8_t> Choices() const { return choices_; }

  // After failure: the furthest token that didn't fit, and what would have: "'(', FROM or WHERE".
  [[nodiscard]] TTokenRecord Furthest() const { return tokens_.GetTokenRecord(furthest_); }
  [[nodiscard]] std::string GetExpectedText() const;
  // Both in one message: "Syntax error at line 1 pos 8: INTO expected: t".
  [[nodiscard]] std::string ErrorText() const;

 private:
  const TTokenList& tokens_;
  std::vector<uint8_t> choices_;
  size_t furthest_ = 0;
  TokenSet expected_;  // none when the text nests too deeply
};

}  // namespace nx
