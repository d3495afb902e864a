#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "engine/sql/host/sql_testing.h"
#include "engine/sql/register_classes.h"
#include "engine/sql/routine/script.h"
#include "engine/sql/tree/parse.h"

namespace nx {
namespace {

using std::string;

const string kNo(1, '\0');
const string kYes = "\1";
const string kEngineVersion("\x7C\x79\0\0", 4);

template <typename... Numbers>
string Ints(Numbers... numbers) {
  return (StoredInt(static_cast<char>(numbers)) + ...);
}

string Ansi(const string& text) { return Ints(text.size()) + text; }

string Wide(const string& text) {
  string units = Ints(text.size());
  for (const char c : text) units += {c, '\0'};
  return units;
}

string Node(const string& name, char version = 1) { return StoredNode("TnxSql" + name, version); }

string Block(const string& statement, const string& atomic = kNo) {
  return Node("StatementBlock") + Ints(1) + statement + atomic;
}

std::unique_ptr<TnxSqlBlock> Parse(const string& text) {
  RegisterSqlClasses();
  return ParseSqlText(text, SyntaxErrorForm::kShort);
}

// The first node of the class in the text. Expressions and queries have their own tests.
string PartOf(const string& text, const string& name) {
  string code;
  const auto look = [&](TnxSqlNode& node) {
    if (code.empty() && node.ClassName() == "TnxSql" + name) code = Stored(node);
  };
  Parse(text)->ForEachNode(look, true);
  EXPECT_NE(code, "") << name;
  return code;
}

class StoredStatementsTest : public testing::Test {
 protected:
  struct Case {
    string text;
    string code;
  };

  const string x = PartOf("SIGNAL x", "SimpleExpression");
  const string c = PartOf("RETURN c", "CondExp");
  const string query = PartOf("SELECT * FROM t", "SELECT");
  const string leave = Node("BreakStatement");
  const string iterate = Node("ContinueStatement");
  // Character set, collation, locale, code page.
  const string no_locale = Ints(0, 0, 0, 0);
  // Behind the name: type, decimals and units; behind the locale: the kind of default, no literal.
  const string today = Ansi("d") + Ints(15, 0, 0) + no_locale + Ints(3) + kNo;
  const string cursor = Ansi("k") + Ints(0, 0, 0) + no_locale + Ints(0) + kNo;

  static void Check(const std::vector<Case>& cases) {
    for (const auto& [text, code] : cases) {
      EXPECT_EQ(Stored(Parse(text)->statements[0]), code) << text;
      EXPECT_EQ(Stored(*Loaded(code)), code) << text;
    }
  }
};

TEST_F(StoredStatementsTest, Changes) {
  const string table = PartOf("DELETE FROM t", "TableRef");
  const string item = Node("ValueItem");
  Check({
      {"INSERT INTO d.t (a) VALUES (DEFAULT, NULL, x)",
       Node("INSERT", 2) + Ansi("d") + Ansi("t") + kNo + kYes + Node("NodeList") + Ints(1) +
           Node("InsertItem") + Wide("a") + kNo + kYes + Node("ValueListList") + Ints(1) +
           Node("ValueList") + Ints(3) + item + kYes + kNo + item + kNo + kNo + item + kNo + kYes +
           x},
      {"INSERT INTO t SELECT * FROM t",
       Node("INSERT", 2) + Ansi("") + Ansi("t") + kNo + kNo + kYes +
           PartOf("INSERT INTO t SELECT * FROM t", "TableExp") + kNo},
      {"UPDATE t SET a = x, b = DEFAULT WHERE c",
       Node("UPDATE") + table + Node("UpdateList") + Ints(2) + Node("UpdateItem") + Ansi("a") +
           kNo + kYes + x + Node("UpdateItem") + Ansi("b") + kYes + kNo + kYes + c},
      {"DELETE FROM t WHERE c", Node("DELETE") + table + kYes + c},
      {"START TRANSACTION SNAPSHOT", Node("BeginTransaction", 2) + kYes},
      {"COMMIT WORK", Node("CommitTransaction")},
      {"ROLLBACK", Node("RollbackTransaction")},
  });
}

TEST_F(StoredStatementsTest, ControlFlow) {
  Check({
      {"BEGIN ATOMIC LEAVE; END", Block(leave, kYes)},
      {"IF c THEN LEAVE; ELSEIF c THEN LEAVE; ELSE ITERATE; END IF",
       Node("IfStatement") + c + kYes + Block(leave) + kYes + Block(iterate) + Ints(1) +
           Node("ElseIfBlock") + c + Block(leave)},
      {"WHILE c DO LEAVE; END WHILE", Node("WHILE") + c + Block(leave)},
      {"REPEAT LEAVE; UNTIL c END REPEAT", Node("REPEAT") + c + Block(leave)},
      {"TRY SIGNAL x; CATCH c LEAVE; CATCH c END", Node("TRY") + Block(Node("THROW") + x) +
                                                       Ints(2) + Node("CatchBlock") + c + kYes +
                                                       Block(leave) + Node("CatchBlock") + c + kNo},
      {"ASSERT TABLE a = TABLE b IGNORE ORDER", Node("Assertion") + Ansi("a") + Ansi("b") + kYes},
      {"EXECUTE IMMEDIATE x", Node("ExecuteStatement") + x},
      {"LOGMESSAGE(x, x)", Node("LogStatement") + Ints(2) + x + x},
      {"SET PASSWORDS REMOVE 'p'", Node("SetPasswords") + Ints(2, 1) + Ansi("p")},
  });
}

TEST_F(StoredStatementsTest, VariablesAndCursors) {
  const string declare = Node("DECLAREStatement") + "\xFD\xFF\xFF\xFF" + Ints(1);
  Check({
      {"DECLARE d DATE DEFAULT CURRENT_DATE", declare + today + kNo},
      {"DECLARE n DECIMAL(6, 2) DEFAULT 1", declare + Ansi("n") + Ints(28, 2, 6) + no_locale +
                                                Ints(1) + kYes +
                                                PartOf("SIGNAL 1", "IntegerLiteral") + kNo},
      {"DECLARE k CURSOR FOR SELECT * FROM t", declare + cursor + kYes + query},
      {"SET v = c", Node("SETStatement") + Ansi("v") + Ints(2) + kYes + c + kNo + Ansi("")},
      {"SET q.v = DEFAULT", Node("SETStatement") + Ansi("v") + Ints(1) + kNo + kYes + Ansi("q")},
      {"RETURN c", Node("RETURN") + Ints(0) + c},
      {"RETURN SELECT 1", Node("RETURN") + Ints(1) + PartOf("RETURN SELECT 1", "SELECT")},
      {"RETURN", Node("RETURN") + Ints(2)},
      {"\nOPEN k", Node("OpenStatement") + Ansi("k") + Ints(2)},
      {"CLOSE k", Node("CloseStatement") + Ansi("k")},
      {"FETCH RELATIVE x FROM k INTO a, b",
       Node("FetchStatement") + Ansi("k") + "\6" + kYes + x + Ints(2) + Ansi("a") + Ansi("b")},
  });
}

TEST_F(StoredStatementsTest, Routines) {
  const string function =
      "CREATE FUNCTION f(a DECIMAL(6, 2)) RETURNS DECIMAL(5, 1) DETERMINISTIC READS SQL DATA "
      "RETURNS NULL ON NULL INPUT RETURN c;";
  const string procedure = "CREATE PROCEDURE p(OUT a DECIMAL(6, 2)) DESCRIPTION 'about' LEAVE;";
  const string trigger =
      "CREATE TRIGGER d.g AFTER UPDATE OF a, DELETE ON t REFERENCING NEW n OLD o WHEN (c) LEAVE;";
  Check({
      {function, Node("CREATEFUNC") + kEngineVersion + Ansi("f") + Wide("") + Ints(1) + Ansi("a") +
                     Ints(28, 6, 2) + no_locale + Ints(28, 5, 1) + kNo + kYes + c + kNo +
                     Wide(function) + Ints(1, 2) + kYes},
      {procedure, Node("CREATEPROC", 2) + kEngineVersion + Ints(0) + Ansi("p") + Wide("about") +
                      Ints(1) + Ansi("a") + Ints(28, 6, 2, 1) + no_locale + Block(leave) +
                      Wide(procedure) + Ints(0, 1)},
      {trigger, Node("CREATETRIGGER", 2) + kEngineVersion + Ints(0) + Ansi("g") + Ansi("d") +
                    Ansi("t") + Wide("") + Ints(6, 1) + Block(leave) + Wide(trigger) + kYes +
                    Node("NodeList") + Ints(1) + Node("InsertItem") + Wide("a") + Ansi("o") +
                    Ansi("n") + kYes + c},
      {"CALL d.p(x)", Node("ExecStatement") + Ansi("d") + Ansi("p") + Ints(1) + x + kNo},
      {"DROP FUNCTION IF EXISTS d.f NORESTRICT",
       Node("DROPROUTINE") + Ansi("d") + Ansi("f") + kYes + kNo},
      {"DROP TRIGGER IF EXISTS d.g", Node("DROPTRIGGER") + Ansi("g") + Ansi("d") + kYes},
      {"CREATE NET ASSEMBLY a FROM 'b'",
       StoredNode("TnxsqlCREATEASSEMBLY") + Wide("NET") + Wide("a") + Wide("b")},
      {"DROP ASSEMBLY IF EXISTS a", StoredNode("TnxsqlDROPASSEMBLY") + Wide("a")},
  });
}

TEST_F(StoredStatementsTest, OlderVersionsAreRead) {
  const string procedure = Ansi("p") + Wide("") + Ints(0) + Block(leave) + Wide("s") + Ints(0, 3);
  const string trigger = Ansi("g") + Ansi("") + Ansi("t") + Wide("") + Ints(1, 0) + Block(leave) +
                         Wide("s") + kNo + Ansi("") + Ansi("") + kNo;
  const string declare = Node("DECLAREStatement");
  const string now = declare + "\xFD\xFF\xFF\xFF" + Ints(1);
  const std::pair<string, string> versions[] = {
      {Node("BeginTransaction"), Node("BeginTransaction", 2) + kNo},
      {Node("CREATEPROC") + Ints(1) + procedure,
       Node("CREATEPROC", 2) + kEngineVersion + Ints(0) + procedure},
      {Node("CREATETRIGGER") + Ints(1) + trigger,
       Node("CREATETRIGGER", 2) + kEngineVersion + Ints(0) + trigger},
      {declare + Ints(1) + today, now + today + kNo},
      {declare + "\xFE\xFF\xFF\xFF" + Ints(1) + cursor + kYes + query, now + cursor + kYes + query},
  };
  for (const auto& [old, current] : versions) EXPECT_EQ(Stored(*Loaded(old)), current);
}

}  // namespace
}  // namespace nx
