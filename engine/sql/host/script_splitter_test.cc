#include "engine/sql/host/script_splitter.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <sstream>
#include <string>

#include "engine/base/text.h"

namespace nx {
namespace {

// Each statement with the line on which it begins and the one that completed it.
std::string Split(const std::string& script) {
  ScriptSplitter splitter;
  std::string pieces;
  int number = 0;
  const auto note = [&](const std::vector<ScriptSplitter::Statement>& statements) {
    for (const auto& [text, line] : statements)
      pieces += fmt::format("[{}-{} {}]", line, number, Trim(text));
  };
  std::istringstream lines(script);
  for (std::string line; std::getline(lines, line);) {
    ++number;
    note(splitter.AddLine(line));
  }
  note(splitter.Finish());
  return pieces;
}

TEST(ScriptSplitterTest, AStatementEndsWithTheSemicolonThatCompletesIt) {
  for (const auto& [script, pieces] : {
           std::pair{"SELECT 1; SELECT\n2;\nCOMMIT", "[1-1 SELECT 1;][1-2 SELECT\n2;][3-3 COMMIT]"},
           {"SELECT ';\n;' /* ; */ -- ;\n;", "[1-3 SELECT ';\n;' /* ; */ -- ;\n;]"},
           {"BEGIN\nCOMMIT;\nEND;\n-- the end", "[1-3 BEGIN\nCOMMIT;\nEND;]"},
           {"DECLARE a INT; SET a = 1;\nCOMMIT;", "[1-1 DECLARE a INT; SET a = 1;][2-2 COMMIT;]"},
           {"nonsense; COMMIT;", "[1-1 nonsense;][1-1 COMMIT;]"},
       })
    EXPECT_EQ(Split(script), pieces);
}

}  // namespace
}  // namespace nx
