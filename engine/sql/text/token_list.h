#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/sql/text/token_code.h"

namespace nx {

class TTokenList;

// One token as the nodes of a statement keep it, for as long as its list lives. Without a list it
// stands for something that wasn't written, such as an optional name: its texts are empty.
struct TTokenRecord {
  const TTokenList* list = nullptr;
  size_t index = 0;
};

// The tokens of a statement text, blanks and comments left out, "<eof>" at the end.
//
// Points into the text, which stays where it is for as long as the list and its records are used.
class TTokenList {
 public:
  explicit TTokenList(std::string_view text);
  TTokenList(const TTokenList&) = delete;
  TTokenList& operator=(const TTokenList&) = delete;

  // False when the token has more than 4,194,303 characters or ends beyond 2 GiB of text.
  [[nodiscard]] bool AddToken(TokenCode code, size_t start, size_t end);

  [[nodiscard]] std::string_view Text() const { return text_; }
  [[nodiscard]] size_t Count() const { return entries_.size(); }
  [[nodiscard]] TokenCode GetTokenType(size_t index) const { return entries_[index].Code(); }
  [[nodiscard]] std::string_view GetTokenText(size_t index) const {
    return GetTokenRangeText(index, index);
  }
  // From the start of one token to the end of another, with everything between them.
  [[nodiscard]] std::string_view GetTokenRangeText(size_t first, size_t last) const;
  [[nodiscard]] TTokenRecord GetTokenRecord(size_t index) const { return {this, index}; }

 private:
  // Start (31 bits), length (24) and code (9). In bytes: the longest token has three for each
  // character.
  struct Entry {
    uint64_t bits;
    [[nodiscard]] size_t Start() const { return bits & 0x7FFFFFFF; }
    [[nodiscard]] size_t Length() const { return bits >> 31 & 0xFFFFFF; }
    [[nodiscard]] TokenCode Code() const { return static_cast<TokenCode>(bits >> 55); }
  };

  std::string_view text_;
  std::vector<Entry> entries_;
};

std::string_view TokenText(TTokenRecord token);
// A name or a literal without the quotes around it. Doubled quotes inside stay as they are.
std::string_view TokenUnquotedText(TTokenRecord token);

// The value of an integer literal. Throws EnxBaseException (kNumberOutOfRange) when it doesn't fit.
int32_t TokenInteger(TTokenRecord token);
// With the minus that stands before it, since the lowest number has no positive counterpart.
int64_t TokenInt64(TTokenRecord token, bool negative = false);

// The same characters, letter case included. A token that wasn't written equals none.
bool TokensEqual(TTokenRecord a, TTokenRecord b);

// Where a token stands: lines count from 1, and so do the UTF-16 units of a line. Counted from the
// start of the text at each call, so for messages only.
int TokenStartLine(TTokenRecord token);
int TokenStartPos(TTokenRecord token);
int TokenEndLine(TTokenRecord token);
// Two past the last character; three past it when the token began on an earlier line.
int TokenEndPos(TTokenRecord token);
// " at line 1, pos 8"
std::string TokenPosText(TTokenRecord token);

}  // namespace nx
