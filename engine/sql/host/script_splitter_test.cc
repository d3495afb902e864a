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
#include "engine/sql/text/parser.h"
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
           {"nonsense; COMMIT;", "[1:1 nonsense;][1:11 COMMIT;]"},
           {"DROP TABLE IF EXISTS t; COMMIT", "[1:1 DROP TABLE IF EXISTS t;][1:25 COMMIT]"},
           {"TRY a(); CATCH CASE WHEN a THEN b ELSE 1END IF x THEN c(); END IF; END; COMMIT",
            "[1:1 TRY a(); CATCH CASE WHEN a THEN b ELSE 1END IF x THEN c(); END IF; END;]"
            "[1:73 COMMIT]"},
           {"IF a THEN b(); ELSEIF c THEN REPEAT d(); UNTIL e END REPEAT; ELSE f(); END IF; COMMIT",
            "[1:1 IF a THEN b(); ELSEIF c THEN REPEAT d(); UNTIL e END REPEAT; ELSE f(); END IF;]"
            "[1:80 COMMIT]"},
           {"CREATE FUNCTION f() AS $a$ a;\n$$;'$a$; COMMIT",
            "[1:1 CREATE FUNCTION f() AS $a$ a;\n$$;'$a$;][2:10 COMMIT]"},
           {"SELECT a AS $$; COMMIT", "[1:1 SELECT a AS $$;][1:17 COMMIT]"},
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
    TTokenList piece_tokens(piece);
    EXPECT_TRUE(Tokenize(piece_tokens));
    if (!last && ProgressOf(piece_tokens) != Progress::kComplete) continue;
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

TEST(ScriptSplitterTest, TellsWhatMayBelongToAMistypedStatement) {
  constexpr std::string_view kKinds[] = {"plain", "starts",  "ends", "declare",
                                         "block", "routine", "rest", "unknown"};
  for (const auto& [script, kinds] : {
           std::pair{"SELECT 1; START TRANSACTION; ROLLBACK; IF a THEN COMMIT; END IF",
                     "plain starts ends block"},
           {"CREATE TABEL lessons (start TIME, trigger INT, begin INT);", "plain"},
           {"CREATE TABLE songs (repeat INT, try INT, end TIME); SELECT begin FROM t",
            "plain plain"},
           {"CREATE SEQUENCE s START WITH 1; INSERT INTO t (commit) VALUES (1);", "plain plain"},
           {"explain select repeat('-', 10); | SELECT 1", "unknown! unknown!"},
           {"begin; BEGIN IMMEDIATE TRANSACTION; BEGIN a(); END", "starts! starts! block"},
           {"BEGIN a; COMMIT; END;", "block! ends rest!"},
           {"IF a THEN SELEC 1; ELSE b(); END IF;", "block! unknown! rest!"},
           {"IF a THN b(); c(); END IF", "block! unknown rest!"},
           {"BEGN a(); CATCH TRUE END;", "unknown! rest!"},
           {"CREAT PROCEDURE p() BEGIN a(); END", "block! rest!"},
           {"DROP VIEW v CREATE PROCEDURE p() BEGIN a(); END", "block! rest!"},
           {"CREATE OR REPLACE PROCEDURE p IS n INT; BEGIN a(); END", "routine! block"},
           {"CREATE PROCEDURE p() DECLARE n INT; BEGIN a(); END", "routine! block"},
           {"CREATE PROCEDURE p() BEGIN DECLARE n INT; END; BEGIN a(); END", "routine block"},
           {"DO $$ BEGIN a(); END $$; COMMIT", "plain ends"},
       }) {
    std::string found;
    for (const auto& statement : StatementsOf(script))
      found += fmt::format(" {}{}", kKinds[static_cast<size_t>(statement.kind)],
                           statement.may_go_on ? "!" : "");
    EXPECT_EQ(Trim(found), kinds) << script;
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
  const ScriptSplitter::Statement statement{"", 10, 5, {}, {}};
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
    EXPECT_EQ(ShowPlace(message, {std::string(statement), 1, 1, {}, {}}, 20), shown) << message;
}

}  // namespace
}  // namespace nx
