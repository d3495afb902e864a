#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/sql/text/grammar.h"
#include "engine/sql/text/token_list.h"
#include "engine/sql/tree/written_text.h"

namespace nx {

// Goes the way through the grammar that a choice record describes, one token or choice at a time.
class GrammarWalk {
 public:
  // False when something else comes next. `count` says how many different tokens would do as well
  // as this one, itself included; 0 for any number.
  bool Pass(TokenCode token, size_t count);
  bool Choose(Construct::Kind kind, uint8_t choice);

 private:
  const Construct& Next();

  std::vector<const Construct*> ahead_{&Script()};  // the nearest last
};

// A token by its name in the grammar, or none.
struct GrammarWord {
  constexpr GrammarWord() = default;
  consteval GrammarWord(const char* name) : code(Token(name)) {}  // NOLINT: converts on purpose
  friend bool operator==(const GrammarWord&, const GrammarWord&) = default;

  TokenCode code{std::size(SqlTokenNames)};
};

// Reads a recognised script for whoever makes nodes of it, token by token and choice by choice.
// Code that does so looks like the production it stands for:
//
//   like_predicate = LIKE expression [ ESCAPE expression ] [ IGNORE CASE ]
//
//   script.Pass("LIKE");
//   like->pattern = BuildExpression(script);
//   if (script.Option("ESCAPE")) like->escape = BuildExpression(script);
//   like->ignore_case = script.Option("IGNORE", "CASE");
//
// In builds with assertions a GrammarWalk comes along and stops whoever takes another way.
class ScriptReader {
 public:
  using Word = GrammarWord;

  // Both outlive the reader. Only the views that it returns need them.
  ScriptReader(const TTokenList& tokens, std::span<const uint8_t> choices)
      : tokens_(tokens), choices_(choices) {}

  void Pass(Word first, Word second = {}, Word third = {});
  // Passes one token, which must be one of the words. Returns its place in the list.
  template <typename Enum = size_t>
  Enum PassOne(std::initializer_list<Word> words) {
    return static_cast<Enum>(PassOneOf(words));
  }
  // A name or a literal.
  WrittenText PassWritten();
  // name [ "." name ]: the last one is the name, and one before it the qualifier.
  template <typename Qualifier>
  void PassQualified(Qualifier& qualifier, WrittenText& name) {
    name = PassWritten();
    if (Option(".")) qualifier = std::exchange(name, PassWritten());
  }
  // Any token, as it was written.
  std::string_view PassRaw() { return tokens_.GetTokenText(PassToken()); }
  // A character string literal: without its quotes, and with single ones for those doubled inside.
  std::string PassString();
  int32_t PassInt32();
  int64_t PassInt64(bool negative = false);  // whether a minus stood before it

  // [ A ]: whether it is there. If so, passes the words with which it begins.
  bool Option(Word first = {}, Word second = {}, Word third = {});
  // { A }: whether another round is there; passes words likewise.
  bool Again(Word first = {}, Word second = {}, Word third = {});
  // A | B | C: 0, 1 or 2. Tokens alone make no choice, see PassOne.
  uint8_t Alternative() { return Choose(Construct::Kind::kAlternatives); }

  // Of the next token, for messages.
  TextPosition Position();
  // The number of the next token, and the text from one token to another, both included.
  [[nodiscard]] size_t Mark() const { return next_; }
  [[nodiscard]] std::string_view Text(size_t first, size_t last) const {
    return tokens_.GetTokenRangeText(first, last);
  }
  [[nodiscard]] bool NextIs(Word word, size_t ahead = 0) const {
    return next_ + ahead < tokens_.Count() && tokens_.GetTokenType(next_ + ahead) == word.code;
  }

  // Counts a marker of a parameter and returns its number, from 0.
  int32_t NewParameter() { return parameter_count_++; }
  [[nodiscard]] int32_t ParameterCount() const { return parameter_count_; }

  // Everything was passed.
  [[nodiscard]] bool AtEnd() const { return next_ == tokens_.Count() && choices_.empty(); }

 private:
  uint8_t Choose(Construct::Kind kind);
  size_t PassOneOf(std::initializer_list<Word> words);
  // Passes the next token and returns its index.
  size_t PassToken(size_t count = 0);

  const TTokenList& tokens_;
  size_t next_ = 0;
  std::span<const uint8_t> choices_;  // that are left
  GrammarWalk grammar_;               // moves in assertions only
  int32_t parameter_count_ = 0;
  TextPosition position_{1, 1};
  size_t position_offset_ = 0;  // up to which the text was counted
};

}  // namespace nx
