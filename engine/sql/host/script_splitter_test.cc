#include "engine/sql/host/script_splitter.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <iterator>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

#include "engine/base/text.h"
#include "engine/sql/text/grammar_cases_testing.h"
#include "engine/sql/text/tokenizer.h"

namespace nx {
namespace {

using Statements = std::vector<ScriptSplitter::Statement>;

Statements StatementsOf(const std::string& script) {
  ScriptSplitter splitter;
  Statements statements;
  const auto add = [&](Statements more) {
    std::ranges::move(more, std::back_inserter(statements));
  };
  std::istringstream lines(script);
  for (std::string line; std::getline(lines, line);) add(splitter.AddLine(line));
  add(splitter.Finish());
  return statements;
}

// Each statement with the place where it begins.
std::string Split(const std::string& script) {
  std::string pieces;
  for (const auto& statement : StatementsOf(script))
    pieces += fmt::format("[{}:{} {}]", statement.line, statement.column, Trim(statement.text));
  return pieces;
}

TEST(ScriptSplitterTest, AStatementEndsWithTheSemicolonThatCompletesIt) {
  for (const auto& [script, pieces] : {
           std::pair{"SELECT 1; SELECT\n2;\nCOMMIT",
                     "[1:1 SELECT 1;][1:11 SELECT\n2;][3:1 COMMIT]"},
           {"SELECT ';\n;' /* ; */ -- ;\n;", "[1:1 SELECT ';\n;' /* ; */ -- ;\n;]"},
           {"/* a\n; */ BEGIN\nCOMMIT;\nEND;\n-- the end", "[2:6 BEGIN\nCOMMIT;\nEND;]"},
           {"COMMIT; /* a; COMMIT;\nCOMMIT", "[1:1 COMMIT;][1:9 /*]"},
           {"begin; BEGIN TRANSACTION; BEGIN a; END;",
            "[1:1 begin;][1:8 BEGIN TRANSACTION;][1:27 BEGIN a; END;]"},
           {"nonsense; COMMIT;", "[1:1 nonsense;][1:11 COMMIT;]"},
           {"DROP TABLE IF EXISTS t; COMMIT", "[1:1 DROP TABLE IF EXISTS t;][1:25 COMMIT]"},
           {"\xEF\xBB\xBF"
            "COMMIT",
            "[1:1 COMMIT]"},
       })
    EXPECT_EQ(Split(script), pieces);
}

// The grammar's answer to the same question: a ";" ends a statement if the text up to there is one.
std::string SplitByGrammar(const std::string& script) {
  TTokenList tokens(script);
  EXPECT_TRUE(Tokenize(tokens));
  std::string pieces;
  size_t first = 0;
  for (size_t i = 0; i + 1 < tokens.Count(); ++i) {
    const bool last = tokens.GetTokenType(i + 1) == Token("<eof>");
    if (tokens.GetTokenType(i) != Token(";") && !last) continue;
    const std::string_view piece = tokens.GetTokenRangeText(first, i);
    if (!last && IsMistyped(piece)) continue;
    if (piece != ";") pieces += fmt::format("[{}]", piece);
    first = i + 1;
  }
  return pieces;
}

TEST(ScriptSplitterTest, StatementsEndWhereTheGrammarEndsThem) {
  const std::vector<GrammarCase> cases = ReadGrammarCases();
  ASSERT_FALSE(cases.empty());
  for (const auto& [statement, message] : cases) {
    if (statement.empty() || statement.starts_with("DECLARE") || !message.empty()) continue;
    const std::string script = statement + "; COMMIT; ROLLBACK";
    std::string pieces;
    for (const auto& piece : StatementsOf(script)) pieces += fmt::format("[{}]", Trim(piece.text));
    EXPECT_EQ(pieces, SplitByGrammar(script));
  }
}

TEST(ScriptSplitterTest, ABlockStaysWholeWhateverIsWrongInIt) {
  for (const std::string script : {
           "IF x THEN SELEC 1; ELSE a; END IF;",
           "IF EXISTS (SELECT 1) THEN a; END IF;",
           "WHILE CASE a WHEN 1 THEN 2 END DO REPEAT a; UNTIL b END REPEAT; END WHILE;",
           "TRY end_date; CATCH CASE WHEN a THEN b ELSE 1END IF x THEN c; END IF; END;",
           "CREATE PROCEDURE p() BEGIN ATOMIC DECLARE x INTEGR; DROP VIEW IF EXISTS v; \"END\"; "
           "END;",
       })
    EXPECT_EQ(Split(script + "COMMIT;"),
              fmt::format("[1:1 {}][1:{} COMMIT;]", script, script.size() + 1));
  EXPECT_TRUE(StatementsOf("BEGN a; END;").at(1).ends_unknown_block);
}

TEST(ScriptSplitterTest, ColumnsThatLackTheirQuotesBeginNoBlockAndNoTransaction) {
  for (const std::string statement :
       {"CREATE TABLE songs (repeat INT, try INT);", "#L+ SELECT s.begin, while FROM songs s;",
        "CREATE TABLE lessons (start TIME, end TIME);", "INSERT INTO t (commit) VALUES (1);"}) {
    const Statements statements = StatementsOf(statement + "SELECT 1");
    ASSERT_EQ(statements.size(), 2u) << statement;
    EXPECT_EQ(statements[0].transaction, ScriptSplitter::Transaction::kStays) << statement;
    EXPECT_FALSE(statements[0].ends_unknown_block) << statement;
  }
}

TEST(ScriptSplitterTest, VariablesLastAsLongAsTheyAreUsed) {
  for (const auto& [script, pieces] : {
           std::pair{"DECLARE a, b INT;\n\n  SET b = 1;\nCOMMIT; SELECT b; COMMIT;",
                     "[1:1 DECLARE a, b INT;\n\n  SET b = 1;\nCOMMIT; SELECT b;][4:19 COMMIT;]"},
           {"DECLARE a INT; COMMIT; DECLARE b INT; SET a = 1; SET b = 1; DECLARE a INT; SET A = 2;",
            "[1:1 DECLARE a INT; COMMIT; DECLARE b INT; SET a = 1; SET b = 1;]"
            "[1:61 DECLARE a INT; SET A = 2;]"},
           {"DECLARE a INT; DECLARE c CURSOR FOR SELECT a; SET a = 1; OPEN c; COMMIT;",
            "[1:1 DECLARE a INT; DECLARE c CURSOR FOR SELECT a; SET a = 1; OPEN c;][1:66 COMMIT;]"},
       })
    EXPECT_EQ(Split(script), pieces);
}

TEST(ScriptSplitterTest, MessagesTellThePlaceInTheScript) {
  const ScriptSplitter::Statement statement{"", 10, 5, {}, false};
  for (const auto& [message, in_script] : {
           std::pair{"Syntax error at line 1 pos 2: x", "Syntax error at line 10 pos 6: x"},
           {"Unknown a at line 3, pos 2", "Unknown a at line 12, pos 2"},
           {"in line 2: c", "in line 11: c"},
           {"see line 5", "see line 5"},
       })
    EXPECT_EQ(MessageInScript(message, statement), in_script);
}

TEST(ScriptSplitterTest, ShowsThePlaceOfAnErrorInOneLineOfTheTerminal) {
  const struct {
    std::string_view message, statement, shown;
  } cases[] = {
      {"Unknown \"b\" at line 2, pos 7", "SELECT a,\n'žž\t' b\nFROM t", "'žž\\t' b\n       ^"},
      {"Syntax error at line 1 pos 7: INTO expected: x", "INSERT x",
       "INSERT x\n      ^ can't stand here"},
      {"Syntax error at line 3 pos 1: FROM expected: ", "SELECT\na\n", "a\n ^ can't end here"},
      {"a at line 1, pos 21", "aaaaaaaaaaaaaaaaaaaabbbbbbbbbbbbbb",
       "…aaaaaaaaabbbbbbbbbb\n          ^"},
      {"a at line 1, pos 9", "a", "a\n ^"},
      {"Table already exists", "CREATE TABLE t (a INT)", ""},
      {"a at line 1, pos 8 (in the text of EXECUTE IMMEDIATE)", "EXECUTE IMMEDIATE 'SELECT a'", ""},
      {"Invalid token: error at line 1 pos 3. The text at line 2, pos 2", "a\n('b", "('b\n ^"},
      {"a at line 1, pos 3", "SET PASSWORDS ADD 'secret'", ""},
      {"Syntax error at line 1 pos 9: x expected: FROM. \"SELCT\" at line 1, pos 1 begins no "
       "statement",
       "SELCT a FROM t", "SELCT a FROM t\n^ begins no statement"},
  };
  for (const auto& [message, statement, shown] : cases)
    EXPECT_EQ(ShowPlace(message, statement, 20), shown) << message;
}

}  // namespace
}  // namespace nx
