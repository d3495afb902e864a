// Any text is tokenized and recognised. What a script chose on its way through the grammar must
// lead there again, past every token.

#include <cstdint>
#include <cstdlib>

#include "engine/sql/text/grammar.h"
#include "engine/sql/text/parser.h"

namespace {

void Require(bool holds) {
  if (!holds) std::abort();
}

// Walks the grammar from its root, led by the parser's recorded choices instead of by the tokens.
// The constructor does the whole check: tokens and choices must both be used up, neither sooner
// nor later than the grammar ends.
class Replay {
 public:
  Replay(const nx::TTokenList& tokens, std::span<const uint8_t> choices)
      : tokens_(tokens), choices_(choices) {
    Walk(nx::Script());
    Require(token_ == tokens_.Count() && choices_.empty());
  }

 private:
  uint8_t ReadChoice() {
    Require(!choices_.empty());
    const uint8_t choice = choices_.front();
    choices_ = choices_.subspan(1);
    return choice;
  }

  void Walk(const nx::Construct& construct) {
    switch (construct.kind) {
      case nx::Construct::Kind::kToken:
        Require(construct.starts[static_cast<size_t>(tokens_.GetTokenType(token_++))]);
        return;
      case nx::Construct::Kind::kSequence:
      case nx::Construct::Kind::kProduction:
        for (const nx::Construct& part : construct.Parts()) Walk(part);
        return;
      case nx::Construct::Kind::kAlternatives:
        // Here the choice is an index into the parts; for options and repetitions it only says
        // whether to go in.
        Walk(construct.parts[ReadChoice()]);
        return;
      case nx::Construct::Kind::kOption:
        if (ReadChoice() != 0) Walk(construct.parts[0]);
        return;
      // A choice stands before each round and a zero behind the last, so two rounds take three
      // choices, such as 1, 1, 0.
      case nx::Construct::Kind::kRepetition:
        while (ReadChoice() != 0) Walk(construct.parts[0]);
        return;
    }
  }

  const nx::TTokenList& tokens_;
  std::span<const uint8_t> choices_;
  size_t token_ = 0;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  try {
    const nx::TnxSQLParser parser({reinterpret_cast<const char*>(data), size},
                                  nx::SyntaxErrorForm::kWithFoundToken);
    // Replay keeps a reference and a span into the parser, so it must not outlive it; as a
    // temporary it ends with this statement.
    Replay(parser.Tokens(), parser.Choices());
  } catch (const nx::EnxInternalSQLException& error) {
    // Text that is refused is a normal outcome, but only with an error that carries no infos.
    Require(error.Infos().empty());
  }
  return 0;
}
