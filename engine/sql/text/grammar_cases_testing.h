#pragma once

#include <fstream>
#include <string>
#include <vector>

#include "engine/base/text.h"

namespace nx {

struct GrammarCase {
  std::string statement;
  std::string message;  // that refuses it; empty if none does
};

// The file has a statement on a line of its own, and the message that refuses it indented on the
// next.
inline std::vector<GrammarCase> ReadGrammarCases() {
  std::ifstream file("text/grammar_cases.txt");
  std::vector<GrammarCase> cases;
  for (std::string line; std::getline(file, line);) {
    if (line.starts_with("-- ")) continue;
    if (line.starts_with("  "))
      cases.back().message = Trim(line);
    else
      cases.push_back({line, ""});
  }
  return cases;
}

}  // namespace nx
