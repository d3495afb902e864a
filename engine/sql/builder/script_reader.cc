#include "engine/sql/builder/script_reader.h"

#include <algorithm>
#include <cassert>
#include <string>

#include "engine/sql/tree/position_behind.h"

namespace nx {

const Construct& GrammarWalk::Next() {
  for (;;) {
    const Construct& next = *ahead_.back();
    ahead_.pop_back();
    if (next.kind != Construct::Kind::kSequence && next.kind != Construct::Kind::kProduction)
      return next;
    for (size_t i = next.count; i-- > 0;) ahead_.push_back(&next.parts[i]);
  }
}

bool GrammarWalk::Pass(TokenCode token, size_t count) {
  const Construct& next = Next();
  return next.kind == Construct::Kind::kToken && next.starts[static_cast<size_t>(token)] &&
         (count == 0 || count == next.expected.count());
}

bool GrammarWalk::Choose(Construct::Kind kind, uint8_t choice) {
  const Construct& next = Next();
  if (next.kind != kind) return false;
  if (kind == Construct::Kind::kAlternatives) {
    ahead_.push_back(&next.parts[choice]);
  } else if (choice == 1) {
    if (kind == Construct::Kind::kRepetition) ahead_.push_back(&next);
    ahead_.push_back(next.parts);
  }
  return true;
}

size_t ScriptReader::PassToken([[maybe_unused]] size_t count) {
  assert(grammar_.Pass(tokens_.GetTokenType(next_), count));
  return next_++;
}

void ScriptReader::Pass(Word first, Word second, Word third) {
  for (const Word& word : {first, second, third}) {
    if (word == Word()) return;
    assert(tokens_.GetTokenType(next_) == word.code);
    PassToken(1);
  }
}

size_t ScriptReader::PassOneOf(std::initializer_list<Word> words) {
  const auto none = static_cast<size_t>(std::count(words.begin(), words.end(), Word()));
  const TokenCode code = tokens_.GetTokenType(PassToken(words.size() - none));
  const auto* word =
      std::find_if(words.begin(), words.end(), [&](const Word& one) { return one.code == code; });
  assert(word != words.end());
  return static_cast<size_t>(word - words.begin());
}

WrittenText ScriptReader::PassWritten() {
  const TextPosition position = Position();
  const TTokenRecord token = tokens_.GetTokenRecord(PassToken());
  const std::string_view text = TokenUnquotedText(token);
  return WrittenText(std::string(text), text.size() < TokenText(token).size(), position);
}

std::string ScriptReader::PassString() {
  const std::string_view written = TokenUnquotedText(tokens_.GetTokenRecord(PassToken()));
  std::string text;
  for (size_t i = 0; i < written.size(); i += written[i] == '\'' ? 2 : 1) text += written[i];
  return text;
}

int32_t ScriptReader::PassInt32() { return TokenInteger(tokens_.GetTokenRecord(PassToken())); }

int64_t ScriptReader::PassInt64(bool negative) {
  return TokenInt64(tokens_.GetTokenRecord(PassToken()), negative);
}

uint8_t ScriptReader::Choose([[maybe_unused]] Construct::Kind kind) {
  const uint8_t choice = choices_.front();
  assert(grammar_.Choose(kind, choice));
  choices_ = choices_.subspan(1);
  return choice;
}

bool ScriptReader::Option(Word first, Word second, Word third) {
  const bool there = Choose(Construct::Kind::kOption) == 1;
  if (there) Pass(first, second, third);
  return there;
}

bool ScriptReader::Again(Word first, Word second, Word third) {
  const bool there = Choose(Construct::Kind::kRepetition) == 1;
  if (there) Pass(first, second, third);
  return there;
}

// Counts on from the last position that was asked for: the text is gone through only once.
TextPosition ScriptReader::Position() {
  const std::string_view text = tokens_.Text();
  const auto offset = static_cast<size_t>(tokens_.GetTokenText(next_).data() - text.data());
  position_ = PositionBehind(position_, text.substr(position_offset_, offset - position_offset_));
  position_offset_ = offset;
  return position_;
}

}  // namespace nx
