#pragma once

#include <bitset>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "engine/sql/text/token_code.h"

namespace nx {

using TokenSet = std::bitset<std::size(SqlTokenNames)>;

// A production or a piece of one, as the parser walks it.
struct Construct {
  enum class Kind : uint8_t {
    kToken,         // one token out of a set
    kSequence,      // A B
    kAlternatives,  // A | B
    kOption,        // [ A ]
    kRepetition,    // { A }
    kProduction,    // a name; its part is the body of that production
  };

  TokenSet starts;  // the tokens that it can begin with; every token when it may be empty
  const Construct* parts = nullptr;
  uint16_t count = 0;
  Kind kind = Kind::kToken;
  bool required = false;  // { A }+
  uint8_t nests = 0;      // { A }^3
  TokenSet expected;      // what to name in a message when none of `starts` is there

  [[nodiscard]] std::span<const Construct> Parts() const { return {parts, count}; }
  [[nodiscard]] bool MayBeEmpty() const { return starts.all(); }
};

// The production of a whole script. Compiled from the notation at the first call.
const Construct& Script();
const Construct& Production(std::string_view name);

}  // namespace nx
