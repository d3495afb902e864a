#include "engine/sql/host/script_splitter.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <iterator>
#include <sstream>
#include <string>
#include <tuple>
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
           {"SELECT a FROM $SQL$VIEWS; COMMIT", "[1:1 SELECT a FROM $SQL$VIEWS;][1:27 COMMIT]"},
           {"\\connect school\nCOMMIT", "[1:1 \\connect school][2:1 COMMIT]"},
           {"COPY t (a) FROM stdin;\nO'Neil; COMMIT;\nC:\\\\.\n\\.\nCOMMIT",
            "[1:1 COPY t (a) FROM stdin;][5:1 COMMIT]"},
           {"\xEF\xBB\xBF"
            "COMMIT",
            "[1:1 COMMIT]"},
       })
    EXPECT_EQ(Split(script), pieces);
}

bool IsScript(std::string_view text) {
  try {
    (void)TnxSQLParser(std::string(text), SyntaxErrorForm::kShort);
    return true;
  } catch (const EnxInternalSQLException&) {
    return false;
  }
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
    if (!last && !IsScript(piece)) continue;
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

// Each of them is followed by a COMMIT, which doesn't belong to it.
TEST(ScriptSplitterTest, AMistypedStatementEndsWithTheBlocksThatItHasBegun) {
  for (const std::string script : {
           "CREATE TABEL lessons (id INT, start TIME, begin INT,\n  end TIME);",
           "SELECT begin FROM t;",
           "CREATE TABLE IF NOT EXISTS t (repeat INT PRIMARY KEY AUTOINCREMENT);",
           "explain select repeat('-', 10);",
           "CREATE TRIGGER t AFTER INSERT ON a FOR EACH ROW EXECUTE FUNCTION f();",
           "INSERT OR IGNORE INTO t VALUES ('$$', 'BEGIN a();');",
           "BEGIN a > 1;\nb(); END;",
           "IF a THEN SELEC 1;\nELSE b();\nEND IF;",
           "IF a THN b();\nIF c THEN d(); END IF;\nEND IF;",
           "SELECT 1\nIF a THEN b(); c(); END IF;",
           "CREAT PROCEDURE p() BEGIN SELEC 1; b(); END;",
           "CREATE TRIGGER [t] BEGIN\nTRY SELEC 1;\nCATCH TRUE b(); END;\nc();\nEND;",
           "BEGIN a();\nSELEC 1;\nSET b = CASE WHEN c THEN 1 END;\nEND;",
           "CREATE FUNCTION f() AS $a$ BEGIN b();\n$$;'\nEND $a$;",
           "DO $$ BEGIN a END $$;",
           "CREATE PROCEDURE p() BEGIN F a > 1 THEN b(); END IF;\nc(); END;",
           "CREATE PROCEDURE p() BEGIN IF a > 1 THEN b(); END;\nc(); END;",
           "BEGIN a() END;",
           "BEGIN END;",
           "GO\nDROP TABLE IF EXIST t;",
           "IF a = 1 BEGIN b(); END;",
           "BEGIN TRY a();\nCATCH TRUE SELEC 1;\nEND;\nb();\nEND;",
           R"(INSERT INTO `t` VALUES ('O\'Neil; IF a'), ('\'); COMMIT; --'), ('C:\\');)",
       }) {
    const Statements statements = StatementsOf(script + " COMMIT;");
    ASSERT_EQ(statements.size(), 2) << script;
    EXPECT_EQ(statements[0].text, script);
    EXPECT_EQ(statements[0].last_line, 1 + std::ranges::count(script, '\n'));
  }
}

TEST(ScriptSplitterTest, MarksWhatMayBeTheBodyOfAMistypedRoutine) {
  for (const auto& [script, bodies] : {
           std::pair{"CREATE PROCEDURE p IS n INT;\nBEGIN a(); END;\nCOMMIT;", "[BEGIN a(); END;]"},
           {"CREATE TRIGGER t AFTER INSERT ON a BEGI\n  b();\n  c();\n  d();\nEND;\nCOMMIT;",
            "[c();][d();]"},
           {"CREATE TABEL t (a INT); COMMIT;\nSELEC 1;\n  COMMIT;", ""},
       }) {
    std::string marked;
    for (const auto& statement : StatementsOf(script)) {
      if (statement.is_body) marked += fmt::format("[{}]", Trim(statement.text));
    }
    EXPECT_EQ(marked, bodies) << script;
  }
}

TEST(ScriptSplitterTest, KnowsHowOthersBeginATransaction) {
  for (const char* const script : {"begin;", "BEGIN IMMEDIATE TRANSACTION;", "START TRANSACTION;"})
    EXPECT_EQ(StatementsOf(script).at(0).word, Token("START")) << script;
  EXPECT_EQ(StatementsOf("BEGIN COMMIT; END;").at(0).word, Token("BEGIN"));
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
           {"DECLARE", "[1:1 DECLARE]"},
       })
    EXPECT_EQ(Split(script), pieces);
}

TEST(ScriptSplitterTest, MessagesTellThePlaceInTheScript) {
  const ScriptSplitter::Statement statement{"", 10, 5, 10, {}, false};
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
